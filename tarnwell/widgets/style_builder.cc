/*
 * Turns changed CSS properties into calls on layout nodes and on the widgets around an element. A
 * table built at compile time says which function shows which property. Apply first settles the
 * style to show, from the document, the worklets and, for words, the surrounding element, and
 * stores it in the chain. It then offers each property to the element's own widget before the
 * table's rows, links new widgets, asks for layout once and lets the words inside follow.
 */
#include "tarnwell/widgets/style_builder.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

#include "layout/bonode.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/css_property_id.h"
#include "tarnwell/widgets/decorated_box.h"
#include "tarnwell/widgets/style_widgets.h"
#include "tarnwell/widgets/text.h"
#include "tarnwell/widgets/widget_manager.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

// --- Values: of each longhand ---

#define LONGHAND(name, group, field, codec, flags)                                    \
  struct Value##name {                                                                \
    static const auto& Of(const ComputedStyle& style) { return style.group().field; } \
  };
#include "tarnwell/css/css_properties.inc"

// --- The layout engine's functions: one Set for each of its properties ---

// A kind of length that a property doesn't know changes nothing.
constexpr bool CanBeNone(std::string_view name) { return name.starts_with("Max"); }
// Padding has no automatic value, so `auto` leaves the node's padding as it was.
constexpr bool CanBeAuto(std::string_view name) { return !name.starts_with("Padding"); }

// The checks are plain ifs, so the Auto and None functions must be declared for every length
// property, even where the check is false. A calculated handle is taken from a copy, as the
// style's length is const.
#define SET_LENGTH(Name, field, initial)                                                        \
  struct Layout##Name {                                                                         \
    static void Set(NodePtr node, const Length& length) {                                       \
      switch (length.kind()) {                                                                  \
        case Length::Kind::Fixed:                                                               \
          return BONodeStyleSet##Name(node, length.GetValue());                                 \
        case Length::Kind::Percent:                                                             \
          return BONodeStyleSet##Name##Percentage(node, length.GetValue());                     \
        case Length::Kind::Calculated:                                                          \
          return BONodeStyleSet##Name##CalcHandle(node, Length(length).TakeCalculatedHandle()); \
        case Length::Kind::Auto:                                                                \
          if (CanBeAuto(#Name)) BONodeStyleSet##Name##Auto(node);                               \
          return;                                                                               \
        case Length::Kind::Undefined:                                                           \
          if (CanBeNone(#Name)) BONodeStyleSet##Name##None(node);                               \
          return;                                                                               \
        default:                                                                                \
          return;                                                                               \
      }                                                                                         \
    }                                                                                           \
  };
// Set is a template so that the enum is deduced from the style's field; the engine gets the bare
// value.
#define SET_KEYWORD(Name, field, type, initial)                \
  struct Layout##Name {                                        \
    template <typename Enum>                                   \
    static void Set(NodePtr node, KeywordByte<Enum> keyword) { \
      BONodeStyleSet##Name(node, keyword.value());             \
    }                                                          \
  };
#define SET_NUMBER(Name, field, type, initial)                                         \
  struct Layout##Name {                                                                \
    static void Set(NodePtr node, type number) { BONodeStyleSet##Name(node, number); } \
  };
// Expands the engine's own lists of properties, so the structs above are named as its setters are,
// which is what LAYOUT rows rely on.
#define SETTERS(type, member, ROWS) ROWS(SET_LENGTH, SET_KEYWORD, SET_NUMBER, BO_SKIP_STYLE_ROW)
BO_STYLE_GROUPS(SETTERS)
#undef SET_LENGTH
#undef SET_KEYWORD
#undef SET_NUMBER
#undef SETTERS

// --- The rows ---

using Show = void (*)(WidgetManager& chain, const ComputedStyle& style);

// Joins a setter of the layout engine with the field that holds its value. Each pair is a function
// of its own, so a row needs no more than a pointer. A chain without a layout node is passed over.
template <typename Layout, typename Value>
void ShowLayout(WidgetManager& chain, const ComputedStyle& style) {
  if (const YogaNode* node = chain.layout_node()) Layout::Set(node->bo_node(), Value::Of(style));
}

// Takes methods with and without a style parameter; the choice is made at compile time, as the
// other call wouldn't compile. Properties that name the same method share one function pointer, by
// which Apply knows them as one call.
template <auto function>
void ShowOnNode(WidgetManager& chain, const ComputedStyle& style) {
  YogaNode* node = chain.layout_node();
  if (!node) return;
  if constexpr (std::is_invocable_v<decltype(function), YogaNode&, const ComputedStyle&>) {
    (node->*function)(style);
  } else {
    (node->*function)();
  }
}

// Makes the widget when a property first needs it and reuses it afterwards. The overflow check
// stands inside that first branch on purpose: a clip that exists already must still hear that
// overflow became visible again. The method gets no style, which Apply has stored in the chain by
// then.
template <class W, auto function>
void ShowOnWidget(WidgetManager& chain, const ComputedStyle& style) {
  if (!chain.layout_node()) return;
  if (!chain.Get(W::kPlace)) {
    // Only what is hidden needs a clip.
    if (std::is_same_v<W, ClipRRect> && style.non_inherited().overflow == OverflowType::kVisible) {
      return;
    }
    if (std::is_same_v<W, WidgetSpan>) return;             // Only boxes in text have one.
    chain.Set(W::kPlace, base::MakeRefCounted<W>(chain));  // Linked together with the others.
  }
  (chain.GetAs<W>(W::kPlace)->*function)();
}

// A property may have more than one row. `is_layout` makes Apply ask for layout afterwards, and
// keeps the row out of its list of calls already done.
struct Row {
  CSSPropertyID id;
  Show show;
  bool is_layout;
};

// NODE and STYLE_NODE make the same call, but only NODE asks Apply for layout. A method that
// changes sizes under STYLE_NODE would have to ask for it by itself.
constexpr Row kRows[] = {
#define LAYOUT(name) {CSSPropertyID::k##name, &ShowLayout<Layout##name, Value##name>, true},
#define NODE(name, function) {CSSPropertyID::k##name, &ShowOnNode<&YogaNode::function>, true},
#define STYLE_NODE(name, function) \
  {CSSPropertyID::k##name, &ShowOnNode<&YogaNode::function>, false},
#define WIDGET(name, Class, function) \
  {CSSPropertyID::k##name, &ShowOnWidget<Class, &Class::function>, false},
#include "tarnwell/widgets/style_rows.inc"
};

// Shorthands, whose longhands come as well; what comes as `border` or `overflow`; what only an
// element's own widget shows; what isn't shown, but has effects of its own.
using enum CSSPropertyID;
constexpr PropertySet kNotShown = {kAll,
                                   kMargin,
                                   kPadding,
                                   kFlex,
                                   kOverflowX,
                                   kOverflowY,
                                   kBorderLeft,
                                   kBorderTop,
                                   kBorderRight,
                                   kBorderBottom,
                                   kBorderWidth,
                                   kBorderLeftWidth,
                                   kBorderTopWidth,
                                   kBorderRightWidth,
                                   kBorderBottomWidth,
                                   kBorderColor,
                                   kBorderLeftColor,
                                   kBorderTopColor,
                                   kBorderRightColor,
                                   kBorderBottomColor,
                                   kBorderStyle,
                                   kBorderLeftStyle,
                                   kBorderTopStyle,
                                   kBorderRightStyle,
                                   kBorderBottomStyle,
                                   kBorderRadius,
                                   kBackground,
                                   kBackgroundPosition,
                                   kFontSize,
                                   kDirection,
                                   kTextOverflow,
                                   kColor,
                                   kTextDecoration,
                                   kTextDecorationColor,
                                   kTextDecorationLine,
                                   kTextDecorationStyle,
                                   kTextDecorationThickness,
                                   kTextShadow,
                                   kFont,
                                   kFontWeight,
                                   kFontStyle,
                                   kFontFamily,
                                   kFontFeatureSettings,
                                   kLineHeight,
                                   kLetterSpacing,
                                   kWordSpacing,
                                   kWhiteSpace,
                                   kTransition,
                                   kTransitionDelay,
                                   kTransitionDuration,
                                   kTransitionProperty,
                                   kTransitionTimingFunction,
                                   kAnimation,
                                   kAnimationComposition,
                                   kAnimationDelay,
                                   kAnimationDirection,
                                   kAnimationDuration,
                                   kAnimationFillMode,
                                   kAnimationIterationCount,
                                   kAnimationName,
                                   kAnimationPlayState,
                                   kAnimationTimingFunction,
                                   kContent,
                                   kVariable};

constexpr PropertySet ShownProperties() {
  PropertySet shown;
  for (const Row& row : kRows) shown.Add(row.id);
  return shown;
}

// Begins at 1, so id 0 isn't counted as a property, and ends at kVariable, which must stay the
// last one: ids behind it would escape the checks below.
constexpr PropertySet AllProperties() {
  PropertySet all;
  for (int id = 1; id <= static_cast<int>(kVariable); ++id) all.Add(static_cast<CSSPropertyID>(id));
  return all;
}
// With the next check this splits the properties in two: a new id stops the build until it has a
// row or stands in kNotShown.
static_assert((ShownProperties() | kNotShown) == AllProperties(),
              "A property without a row in style_rows.inc");
// A property in both sets would have a row and yet be listed as not shown, so the list couldn't be
// relied on.
static_assert((ShownProperties() & kNotShown).IsEmpty(), "A property with a row is shown");

// The rows of each property, for a direct look.
constexpr auto kRowsByProperty = [] {
  // Indexed by id, with room for two rows each, so a third row would take the place of the second.
  // An id of 128 or more fails to compile, as the table is a constant.
  std::array<std::array<const Row*, 2>, 128> rows{};
  for (const Row& row : kRows) {
    auto& own = rows[static_cast<size_t>(row.id)];
    // Filled from the front, so Apply can stop at the first null.
    own[own[0] ? 1 : 0] = &row;
  }
  return rows;
}();

// With the values that worklets wrote in place of the document's.
base::RefPtr<const ComputedStyle> WithWritten(const WidgetManager& chain,
                                              const ComputedStyle& style) {
  // Without written values the document's style is shared, not copied.
  if (chain.written.IsEmpty()) return base::RefPtr(&style);
  base::RefPtr<ComputedStyle> shown = style.Clone();
  // The written values live only in the style shown until now, so this must run before Apply
  // replaces it. They go into a clone, which leaves the document's style as it is.
  chain.written.ForEach(
      [&](CSSPropertyID id) { shown->SubsumeProperty(*chain.shown_style(), id); });
  return shown;
}

// What words have from the element around them, though elements don't inherit all of it.
constexpr PropertySet kOfWords =
    kInheritedProperties |
    PropertySet{kTextDecorationColor,     kTextDecorationLine, kTextDecorationStyle,
                kTextDecorationThickness, kOverflow,           kTextOverflow};

// The document knows nothing of what moves in the element around the words. What differs from
// `style` is marked as changed.
base::RefPtr<const ComputedStyle> LikeElement(const WidgetManager& words,
                                              const ComputedStyle& style,
                                              const PropertySet& changed) {
  const Widget* parent = words.head() ? words.head()->parent() : nullptr;
  const ComputedStyle* element =
      parent && parent->chain() ? parent->chain()->shown_style() : nullptr;
  // Between two elements they stay as in the last one, but for what has changed.
  const ComputedStyle& model = element ? *element : *words.shown_style();
  // Under an element, its values win even over changed ones. Between elements the model is the old
  // style, so changed properties are left out: if the color has just changed, it comes from
  // `style`, while the other properties stay as they were shown.
  const PropertySet taken = element ? kOfWords : kOfWords.Without(changed);
  const PropertySet differences = model.Differences(style) & taken;
  // Returning the very same object tells FollowElement that there is nothing to do.
  if (differences.IsEmpty()) return base::RefPtr(&style);
  const base::RefPtr<ComputedStyle> shown = style.Clone();
  differences.ForEach([&](CSSPropertyID id) { shown->SubsumeProperty(model, id); });
  // Comes after all values are copied, so that it works on the complete set.
  shown->AdjustStyle();
  return shown;
}

}  // namespace

void StyleBuilder::FollowElement(WidgetManager& words) {
  // Held by a reference, because Apply replaces the chain's style while this one may still be in
  // use.
  const base::RefPtr<const ComputedStyle> before(words.shown_style());
  if (!before) return;
  const base::RefPtr<const ComputedStyle> style = LikeElement(words, *before, {});
  // Compares pointers, not values. The copy has its differences marked as changed, so only those
  // are applied.
  if (style != before) Apply(words, *style, style->changed());
}

void StyleBuilder::Apply(WidgetManager& chain, const ComputedStyle& new_style,
                         const PropertySet& changed) {
  if (!chain.IsOpen()) return;
  // A new value from the document ends the worklet's hold on that property. If opacity and
  // transform were written and opacity changes, only transform stays written. This must come
  // before WithWritten, which would otherwise bring the old opacity back.
  chain.written = chain.written.Without(changed);
  // Stored before any row is called, since widget methods get no style passed to them.
  chain.set_shown_style(chain.is_words() ? LikeElement(chain, new_style, changed)
                                         : WithWritten(chain, new_style));
  // From here on the chain's style counts, not `new_style`, which lacks the values of worklets and
  // of the surrounding element.
  const ComputedStyle& style = *chain.shown_style();
  Widget* own_widget = chain.Get(WidgetIdentifier::kConcreteWidget);

  bool needs_layout = false;
  std::vector<Show> done;  // Several properties may go in one call.
  changed.ForEach([&](CSSPropertyID id) {
    // If the element's own widget takes the property, its rows are skipped, and so is the layout
    // they would ask for.
    if (own_widget && own_widget->ApplyStyleProperty(id, style)) return;
    for (const Row* row : kRowsByProperty[static_cast<size_t>(id)]) {
      if (!row) break;
      needs_layout |= row->is_layout;
      // Two properties shown by the same method are one call, which is enough because the style
      // already holds both values. Layout rows aren't remembered and run for each property.
      if (std::ranges::find(done, row->show) != done.end()) continue;
      row->show(chain, style);
      if (!row->is_layout) done.push_back(row->show);
    }
  });
  // Waits until all rows have run, so that widgets made by several of them are linked in one go.
  chain.InsertConnection();
  // One request covers all the setters above.
  if (needs_layout && chain.layout_node()) chain.layout_node()->NotifyNeedsLayout();

  // Words copy these values from the element, so they have to follow when one changes. Other
  // children are passed over. Words that differ go through Apply themselves, which takes the
  // change on to words inside them.
  if (!changed.HasAny(kOfWords) || !chain.tail()) return;
  for (Widget* child = chain.tail()->first_child(); child; child = child->next_sibling()) {
    if (child->chain() && child->chain()->is_words()) FollowElement(*child->chain());
  }
}

}  // namespace tarnwell
