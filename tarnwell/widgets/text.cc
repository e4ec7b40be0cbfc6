/*
 * Turns paragraphs, their spans and the boxes inside them into render objects, and sends later
 * changes by slot calls to those that are mounted. Text::Mount takes the object of its first
 * child, so that one has to exist by then. A mounted span that changes looks up the Text around it
 * and reports through Text::Changed, which marks the layout dirty if the size may differ. What
 * changes before the mount is only stored, for Mount reads it. Style properties come to the Text
 * first, which answers some itself and leaves the rest to its root span.
 */
#include "tarnwell/widgets/text.h"

#include <sstream>

#include "tarnwell/css/computed_style.h"
#include "tarnwell/renderer/dart_api_dl.h"
#include "tarnwell/widgets/text_style.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

// Null as long as it stands in none.
const Text* TextAround(const Widget& span) {
  // Starts at the widget itself and stops at the nearest Text, so spans of a paragraph in a box
  // within another paragraph report to their own and not to the outer one.
  const Widget* widget = &span;
  while (widget && widget->type() != WidgetType::kText) widget = widget->parent();
  return static_cast<const Text*>(widget);
}

TextSpan* RootSpan(const Widget& text) {
  // Null without a chain as well as without a first span in it, so callers have to check.
  return text.chain() ? text.chain()->GetAs<TextSpan>(WidgetIdentifier::kTextSpan) : nullptr;
}

}  // namespace

// --- Chains ---

void MakeParagraph(WidgetManager& chain, const TextProps& props) {
  const auto text = base::MakeRefCounted<Text>(chain, props);
  chain.layout_node()->SetWords(*text);
  chain.Set(WidgetIdentifier::kConcreteWidget, text);
  chain.Set(WidgetIdentifier::kTextSpan, base::MakeRefCounted<TextSpan>(chain));
}

void MakeSpan(WidgetManager& chain) {
  chain.Set(WidgetIdentifier::kConcreteWidget, base::MakeRefCounted<TextSpan>(chain));
}

// A root keeps its words in the first span of its chain, not in the Text, and RootSpan finds it
// there. Anything else is cast unchecked, so it must be a TextSpan, as MakeSpan makes it.
void SetWords(Widget& own_widget, const std::string& words) {
  TextSpan* span = own_widget.type() == WidgetType::kText ? RootSpan(own_widget)
                                                          : static_cast<TextSpan*>(&own_widget);
  if (span) span->SetWords(words);
}

// --- Text ---

std::string Text::Description() const {
  return std::string("Text (user-select=") + (props.user_select ? "1" : "0") + ")";
}

Dart_Handle Text::Mount() {
  // A copy, so that props keeps what the attributes say and OverflowOf can still tell an attribute
  // from the style later on.
  TextProps shown = props;
  shown.align = TextAlignOf(style());
  shown.direction = style().inherited().direction;
  shown.overflow = OverflowOf(style());
  shown.soft_wrap = style().inherited().white_space != WhiteSpaceType::kNowrap;
  const List spans = Dart_NewList_DL(1);
  Dart_ListSetAt_DL(spans, 0, first_child()->object());
  return slots().Call<Slot::kMountTextRenderObject>(
      this, shown, [](Peer text) { static_cast<const Text*>(text)->MarkDirty(); }, spans);
}

// The attribute comes first. The style counts where text can't be broken and is cut off.
TextOverflow Text::OverflowOf(const ComputedStyle& style) const {
  if (props.overflow != TextOverflow::kVisible) return props.overflow;
  const TextOverflow overflow = style.non_inherited().text_overflow;
  const bool is_cut_off = style.non_inherited().overflow == OverflowType::kHidden &&
                          style.inherited().white_space == WhiteSpaceType::kNowrap;
  // Words without an ellipsis run on to where the element around them ends.
  const bool is_done_by_element = chain()->is_words() && overflow == TextOverflow::kClip;
  // With hidden overflow and nowrap, an ellipsis in the style is used; once the text may wrap, the
  // same style gives kVisible. In a chain of mere words, kClip gives kVisible too, but an ellipsis
  // stays.
  return is_cut_off && !is_done_by_element ? overflow : TextOverflow::kVisible;
}

// Works the value out anew, since it rests on three style properties and an attribute: a change of
// any one of them can turn the ellipsis on or off.
void Text::SendOverflow(const ComputedStyle& style) const {
  if (IsMounted()) slots().Call<Slot::kUpdateTextOverflow>(object(), OverflowOf(style));
  Changed(/*changes_size=*/true, /*children_changed=*/false);
}

void Text::SendMaxLines() const {
  if (IsMounted()) slots().Call<Slot::kUpdateTextMaxLines>(object(), props.max_lines);
  Changed(/*changes_size=*/true, /*children_changed=*/false);
}

// False leaves the property to whatever else has use for it, which is why text-align is sent and
// still answered with false. The values come from the style that is passed in.
bool Text::ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) {
  switch (id) {
    case CSSPropertyID::kBackgroundColor:  // Of the box around it.
      return false;
    case CSSPropertyID::kTextAlign:
      if (IsMounted()) slots().Call<Slot::kUpdateTextAlign>(object(), TextAlignOf(style));
      return false;  // The layout engine has it as well.
    case CSSPropertyID::kDirection:
      if (IsMounted()) {
        slots().Call<Slot::kUpdateTextDirection>(object(), style.inherited().direction);
      }
      return true;
    case CSSPropertyID::kWhiteSpace:
      if (IsMounted()) {
        const bool soft_wrap = style.inherited().white_space != WhiteSpaceType::kNowrap;
        slots().Call<Slot::kUpdateTextSoftWrap>(object(), soft_wrap);
      }
      // An ellipsis needs nowrap, so it may come or go with this property. The call also marks the
      // text dirty, which the new wrapping needs.
      SendOverflow(style);
      return true;
    case CSSPropertyID::kTextOverflow:
      SendOverflow(style);
      return true;
    case CSSPropertyID::kOverflow:
      SendOverflow(style);
      return chain()->is_words();  // The element around them has the box.
    default:
      TextSpan* const span = RootSpan(*this);
      // What is left concerns the look of the words, so the root span decides; without one, nobody
      // here has handled it.
      return span && span->ApplyStyleProperty(id, style);
  }
}

// Callers needn't ask whether the text is mounted. A new shadow, for example, passes false for the
// size, and the layout is left alone.
void Text::Changed(bool changes_size, bool children_changed) const {
  if (!IsMounted()) return;
  if (changes_size) MarkDirty();
  slots().Call<Slot::kNotifyTextChanged>(object(), children_changed);
}

Size Text::MeasureContent(Size min, Size available, MeasureMode width_mode, MeasureMode,
                          Size room) {
  // Without a render object there is nothing to ask, and a negative size stands for that.
  if (!IsMounted()) return {-1, -1};
  const auto measure = [&](float least_width, float width) {
    return slots().Call<Slot::kMeasureTextRenderObject>(object(), Size{least_width, min.height},
                                                        Size{width, available.height});
  };
  // Words are broken where the room ends, also when nothing but the words makes the width.
  const float most = available.width;
  if (width_mode == MeasureMode::AtMost) available.width = std::min(most, room.width);
  const Size size = measure(min.width, available.width);
  if (size.width <= available.width) return size;
  // Something in it is wider, and makes room for more words in each line.
  const float width = std::min(size.width, most);
  // In AtMost mode, with 300 available, room for 200 and a word 250 wide, the first pass at 200
  // comes back as 250. This pass fixes the width at 250, so lines fill up to it instead of
  // breaking at 200. A word 400 wide would be held to 300.
  return measure(width, width);
}

float Text::GetDistanceToBaseline(float width, float height) {
  if (!IsMounted()) return 0;
  return slots().Call<Slot::kGetTextDistanceToBaseline>(object(), Size{width, height});
}

// --- TextSpan ---

std::string TextSpan::Description() const {
  std::ostringstream text;
  text << "TextSpan (value=" << words_;
  if (chain()) text << ", size=" << style().inherited().font_size.GetValue();
  text << ")";
  return text.str();
}

// A layout node in the chain marks a root. Later changes keep to the transparent background too,
// as Text::ApplyStyleProperty returns before the root span is asked about it.
Dart_Handle TextSpan::Mount() {
  TextStyle text_style = TextStyleOf(style());
  // That of a root belongs to its box.
  if (chain()->layout_node()) text_style.background = kTransparent;
  return slots().Call<Slot::kMountTextSpanRenderObject>(
      this, words_, text_style, CreateTextShadows(*this, style()), ChildrenList());
}

bool TextSpan::ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) {
  const std::optional<bool> changes_size = ChangesTextSize(id);
  // Tests whether there is an answer, not the answer itself: a property that leaves the size
  // alone, such as text-shadow, still has to be sent.
  if (!changes_size) return false;
  if (!IsMounted()) return true;  // Its mount reads the style.
  // Shadows go as a list of objects and have no row, so SendTextStyle would drop them.
  if (id == CSSPropertyID::kTextShadow) {
    slots().Call<Slot::kUpdateTextSpanShadows>(object(), CreateTextShadows(*this, style));
  } else {
    SendTextStyle(*this, TextReceiver::kSpan, id, style);
  }
  if (const Text* text = TextAround(*this)) text->Changed(*changes_size, false);
  return true;
}

void TextSpan::SetWords(const std::string& words) {
  // Stored before the check, since Mount sends these words if the span isn't mounted yet.
  words_ = words;
  if (!IsMounted()) return;
  slots().Call<Slot::kUpdateTextSpanText>(object(), words_);
  if (const Text* text = TextAround(*this)) text->Changed(/*changes_size=*/true, false);
}

// The framework takes all of them each time.
void TextSpan::SendChildren(const Widget& widget) {
  const auto& span = static_cast<const TextSpan&>(widget);
  const Text* const text = TextAround(span);
  // Before the Text has its object there is no paragraph to update; Mount hands over the children
  // by ChildrenList.
  if (!text || !text->IsMounted()) return;
  span.slots().Call<Slot::kUpdateTextSpanChildren>(text->object(), span.object(),
                                                   span.ChildrenList());
  text->Changed(/*changes_size=*/true, /*children_changed=*/true);
}

const ChildSlots& TextSpan::child_slots() const {
  static constexpr ChildSlots kSlots{
      [](const Widget& span, Object) { SendChildren(span); },
      [](const Widget& span, Object, Object) { SendChildren(span); },
      [](const Widget& span, Object) { SendChildren(span); },
      [](const Widget& span, List) { SendChildren(span); },
  };
  // Static, because a reference to it leaves the function.
  return kSlots;
}

// --- WidgetSpan ---

Dart_Handle WidgetSpan::Mount() {
  return slots().Call<Slot::kMountWidgetSpanRenderObject>(style().non_inherited().vertical_align,
                                                          FirstChildObject());
}

// Reads the widget's own style and not one passed in, so the new alignment has to be in there
// before the call.
void WidgetSpan::SendAlignment() const {
  if (!IsMounted()) return;
  slots().Call<Slot::kUpdateWidgetSpanAlignment>(object(), style().non_inherited().vertical_align);
  if (const Text* text = TextAround(*this)) text->Changed(/*changes_size=*/true, false);
}

}  // namespace tarnwell
