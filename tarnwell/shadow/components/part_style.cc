/*
 * Works out the look of a part without a node: the inline text is parsed, and its declarations are
 * applied in order to a copy of the part's defaults.
 */
#include "tarnwell/shadow/components/part_style.h"

#include "tarnwell/css/css_property.h"
#include "tarnwell/css/developer_log.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/shadow/shadow_tree.h"

namespace tarnwell {

base::RefPtr<const ComputedStyle> ResolvePartStyle(ShadowTree& tree, const StyledPart& part,
                                                   const std::string& text, float font_size) {
  css::CSSApplyContext context = tree.ApplyContext();
  // Both sizes are set, so that 2em is 32 at a `font_size` of 16, whichever of the two a property
  // goes by.
  context.font_size = context.parent_font_size = font_size;

  const base::RefPtr<ComputedStyle> style = part.defaults->Clone();
  const auto declaration = tree.style_engine().ParseInlineStyle(base::String::FromUtf8(text));
  PropertySet declared;
  for (const CSSPropertyValue& value : declaration->values()) {
    // Noted ahead of the check, so declared() also names properties that the part can't show.
    declared.Add(value.name.id);
    if (part.properties.Has(value.name.id)) {
      // "initial", "inherit" and var() leave the default: there is nothing to take them from.
      css::GetProperty(value.name.id).ApplyValue(context, *style, *value.value);
    } else {
      css::ReportUnsupported(std::string(part.unsupported).append(EnumeratorName(value.name.id)));
    }
  }
  style->SetDeclared(declared);
  return style;
}

}  // namespace tarnwell
