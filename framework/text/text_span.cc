/*
 * Holds the two kinds of spans that a paragraph is made of, words of one look and boxes among
 * them, and translates a style into the one that the UI engine takes. Scripts reach them through
 * the slots declared at the end, which create spans and store single values in them. Storing a
 * value neither builds nor lays out anything: the paragraph is told of the change separately.
 * Setters that leave the letters in their places announce this to RenderText beforehand.
 */
#include "framework/text/text_span.h"

#include <cmath>
#include <cstring>
#include <utility>

#include "framework/render/layout_node.h"
#include "framework/text/text.h"

namespace framework {

// The engine wants a sigma, which is half the blur: a blur of 8 becomes a sigma of 4.
TextShadow::TextShadow(Color color, double dx, double dy, double blur)
    : shadow{.color = color.argb(),
             .offset = {static_cast<float>(dx), static_cast<float>(dy)},
             .blur_sigma = static_cast<float>(blur / 2)} {}

engine::FontChoice FontOf(const TextStyle& style) {
  return {.families = style.font_families,
          .weight = static_cast<int>(style.font_weight),
          .slant = style.font_style == FontStyle::kItalic ? engine::FontSlant::kItalic
                                                          : engine::FontSlant::kNormal};
}

// A spacing of NaN becomes 0, as NaN would spread into the sums that it enters. The decoration
// style is cast by its number, so both enumerations have to count alike.
ui::TextStyle ToUiStyle(const TextStyle& style, const ListOf<TextShadow>& shadows) {
  ui::TextStyle result{
      .font = FontOf(style),
      .font_size = style.font_size,
      .letter_spacing = std::isnan(style.letter_spacing) ? 0 : style.letter_spacing,
      .word_spacing = std::isnan(style.word_spacing) ? 0 : style.word_spacing,
      .height = style.height,
      .half_leading = true,  // a line height lies evenly around the text
      .color = style.color.argb(),
      .background_color = style.background.argb(),
      .decoration = static_cast<uint8_t>(style.decoration_line),
      .decoration_style = static_cast<engine::DecorationStyle>(style.decoration_style),
      .decoration_color = style.decoration_color.argb(),
      .decoration_thickness = static_cast<float>(style.decoration_thickness)};
  for (const FontFeatureSetting& setting : style.font_features) {
    engine::FontFeature& feature = result.features.emplace_back();
    // The tag is copied as its bytes lie in memory, without turning them round, so the feature's
    // tag needs room for all of them.
    std::memcpy(feature.tag.data(), &setting.tag, sizeof(setting.tag));
    feature.value = setting.value;
  }
  for (const TextShadow* shadow : shadows) result.shadows.push_back(shadow->shadow);
  return result;
}

RenderTextSpan::RenderTextSpan(Peer peer, Utf8 text, const TextStyle& style,
                               const ListOf<TextShadow>& shadows, const Children& children)
    : text(text), style(style), shadows(shadows), peer_(peer) {
  SetChildren(children);
}

// The shadows are objects of the VM but no children of the span, so they are shown to the visitor
// here.
void RenderTextSpan::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  for (const TextShadow* shadow : shadows) visitor.Visit(shadow);
}

RenderWidgetSpan::RenderWidgetSpan(VerticalAlign alignment, RenderObject* child)
    : alignment(alignment) {
  AdoptChild(child);
}

// The child is laid out in the given width and put at the origin of the span, whose own size then
// takes in the margins. Without a child that is a layout node, the answer is an empty size, and
// the words flow as if no room were needed.
Size RenderWidgetSpan::Measure(float width) {
  auto* node = dynamic_cast<RenderLayoutNode*>(first_child());
  if (!node) return {};
  const float height = node->LayoutPart({.across = width});
  // Asked only after the layout; a child that is gone takes no room, not even for its margins.
  if (node->IsGone()) return {};
  node->PutAt({0, 0});
  SetSize({node->layout().width + node->Margins(true), height});
  return size();
}

// IsGone answers with this flag, so a change has to reach the layer. Setting the same value again
// marks nothing, and may be done at each layout.
void RenderWidgetSpan::SetCutOff(bool is_cut_off) {
  if (std::exchange(is_cut_off_, is_cut_off) != is_cut_off) MarkLayerChanged();
}

// ---- Slots ----------------------------------------------------------------------------------

namespace {

// A value of the style. What follows from it is told by NotifyTextChanged.
template <auto member, typename Value>
void Set(RenderTextSpan& span, Value value) {
  using Member = std::remove_reference_t<decltype(span.style.*member)>;
  // The cast takes the value in the type in which the slot passes it to the type of the member,
  // which may be a narrower one.
  span.style.*member = static_cast<Member>(value);
}
// The same for what leaves each letter in its place.
template <auto member, typename Value>
void SetLook(RenderTextSpan& span, Value value) {
  // Only for values that can't move a letter: the paragraph relies on the promise made here. A
  // font size set this way would leave the letters at their old places.
  Set<member>(span, value);
  RenderText::ExpectNewLook(span);
}
// The elements are copied into the style's own list and replace what was there; an empty list
// clears it.
template <auto member, typename Elements>
void SetList(RenderTextSpan& span, Elements elements) {
  (span.style.*member).assign(elements.begin(), elements.end());
}

}  // namespace

// Ties each slot to the function that serves it. Those that mount hand over a new object as a
// unique_ptr; those that update write to a span that exists already.
void DeclareTextSpan(Slots& slots) {
  using Style = TextStyle;
  slots.On<Slot::kCreateTextShadow, [](Color color, double dx, double dy, double blur) {
    return std::make_unique<TextShadow>(color, dx, dy, blur);
  }>();
  slots.On<Slot::kMountTextSpanRenderObject, [](Peer peer, Utf8 text, const TextStyle& style,
                                                ListOf<TextShadow> shadows, Children children) {
    return std::make_unique<RenderTextSpan>(peer, text, style, shadows, children);
  }>();
  slots.On<Slot::kUpdateTextSpanText, [](RenderTextSpan& span, Utf8 text) { span.text = text; }>();
  // The three colors are what goes through SetLook. Shadows and the other decoration values give
  // no such promise.
  slots.On<Slot::kUpdateTextSpanColor, SetLook<&Style::color, Color>>();
  slots.On<Slot::kUpdateTextSpanBackgroundColor, SetLook<&Style::background, Color>>();
  slots.On<Slot::kUpdateTextSpanShadows,
           [](RenderTextSpan& span, ListOf<TextShadow> shadows) { span.shadows = shadows; }>();
  slots.On<Slot::kUpdateTextSpanDecorationColor, SetLook<&Style::decoration_color, Color>>();
  // Four values arrive at once, the color among them, and it is stored without SetLook, since the
  // others come with it.
  slots.On<Slot::kUpdateTextSpanDecoration,
           [](RenderTextSpan& span, TextDecorationLine line, TextDecorationStyle style, Color color,
              double thickness) {
             span.style.decoration_line = line;
             span.style.decoration_style = style;
             span.style.decoration_color = color;
             span.style.decoration_thickness = thickness;
           }>();
  // The second template argument is the type in which the value arrives, and so a part of the
  // slot's signature.
  slots.On<Slot::kUpdateTextSpanDecorationStyle,
           Set<&Style::decoration_style, TextDecorationStyle>>();
  slots.On<Slot::kUpdateTextSpanDecorationThickness, Set<&Style::decoration_thickness, double>>();
  slots.On<Slot::kUpdateTextSpanFontFeatures, SetList<&Style::font_features, FontFeatures>>();
  slots.On<Slot::kUpdateTextSpanFontSize, Set<&Style::font_size, double>>();
  slots.On<Slot::kUpdateTextSpanFontWeight, Set<&Style::font_weight, FontWeight>>();
  slots.On<Slot::kUpdateTextSpanFontStyle, Set<&Style::font_style, FontStyle>>();
  slots.On<Slot::kUpdateTextSpanFontFamilies, SetList<&Style::font_families, Strings>>();
  slots.On<Slot::kUpdateTextSpanHeight, Set<&Style::height, double>>();
  slots.On<Slot::kUpdateTextSpanLetterSpacing, Set<&Style::letter_spacing, double>>();
  slots.On<Slot::kUpdateTextSpanWordSpacing, Set<&Style::word_spacing, double>>();

  slots.On<Slot::kMountWidgetSpanRenderObject, [](VerticalAlign alignment, RenderObject* child) {
    return std::make_unique<RenderWidgetSpan>(alignment, child);
  }>();
  slots.On<Slot::kUpdateWidgetSpanAlignment,
           [](RenderWidgetSpan& span, VerticalAlign alignment) { span.alignment = alignment; }>();
}

}  // namespace framework
