/*
 * Applies inline style text from a worklet straight to an element's widgets. UpdateNodeStyle
 * parses the text, applies the declarations to a clone of the shown style, lets StyleBuilder bring
 * the result to the widgets, and returns a command that carries the same style for the document.
 * Relative values are resolved against the window's metrics, the document's root font size and the
 * nearest parent element's style.
 */
#include "tarnwell/animation/worklet/animated_nodes.h"

#include "tarnwell/css/css_parser.h"
#include "tarnwell/css/css_property.h"
#include "tarnwell/css/css_value.h"
#include "tarnwell/renderer/window.h"
#include "tarnwell/widgets/style_builder.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

namespace {

// Null for the topmost element.
const ComputedStyle* ParentStyle(const WidgetManager& chain) {
  // One element may own several widgets in a row, so widgets of this same chain are passed over
  // until one belongs to another.
  for (const Widget* widget = chain.head(); widget; widget = widget->parent()) {
    const WidgetManager* other = widget->chain();
    if (other && other != &chain) return other->shown_style();
  }
  return nullptr;
}

css::CSSApplyContext ContextIn(const Window& window, const WidgetSurroundings& document,
                               const ComputedStyle* parent) {
  const Metrics metrics = window.data()->metrics();
  css::CSSApplyContext context;
  context.SetRoom(metrics.viewport, metrics.safe_area);
  context.root_font_size = document.root_font_size;
  context.feature_flags = document.feature_flags;
  // Without a parent the context keeps its own default size.
  if (parent) context.parent_font_size = parent->inherited().font_size.GetValue();
  return context;
}

}  // namespace

std::optional<SyncStyleCommand> UpdateNodeStyle(WidgetManager& chain, const std::string& text) {
  if (!chain.IsOpen() || !chain.shown_style()) return std::nullopt;
  const std::shared_ptr<Window> window = chain.surroundings()->window.window.lock();
  if (!window) return std::nullopt;

  const ComputedStyle* parent = ParentStyle(chain);
  css::CSSApplyContext context = ContextIn(*window, *chain.surroundings(), parent);
  const auto declaration =
      css::CSSParser::ParseInlineStyleWithoutCache(base::String::FromUtf8(text));
  // The shown style itself stays as it is, since the comparison below needs it.
  const base::RefPtr<ComputedStyle> style = chain.shown_style()->Clone();
  PropertySet written;
  // With "width:2em;font-size:20px" the first round sets only the font size and puts 20 in the
  // context, so the second makes the width 40px, whatever the order in the text.
  for (const bool font_size_first : {true, false}) {  // The others' lengths refer to it.
    for (const CSSPropertyValue& declared : declaration->values()) {
      const CSSPropertyID id = declared.name.id;
      // Variables are the document's.
      if (id == CSSPropertyID::kVariable || declared.value->As<CSSVariableReference>()) continue;
      if ((id == CSSPropertyID::kFontSize) != font_size_first) continue;
      css::GetProperty(id).Apply(context, *style, parent, *declared.value);
      written.Add(id);
    }
    context.font_size = style->inherited().font_size.GetValue();
  }
  if (written.IsEmpty()) return std::nullopt;

  style->CompareWith(*chain.shown_style());
  style->AdjustStyle();
  chain.surroundings()->window.RunInIsolate(
      [chain = base::RefPtr(&chain), style, written](Window&) {
        StyleBuilder::Apply(*chain, *style, style->changed());
        // Adds to what earlier calls wrote, so a property stays marked when a later text leaves it
        // out.
        chain->written |= written;
      });
  return SyncStyleCommand{.view_tag = chain.view_tag(),
                          .style = style,
                          .mutation = written,
                          .declaration = declaration,
                          .first_write = base::TimePoint::Now(),
                          .chain = base::RefPtr(&chain)};
}

}  // namespace tarnwell
