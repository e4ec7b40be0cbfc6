// Damaged compiled stylesheets on their way into the renderer: whatever the stylesheet engine
// accepts has to become rules whose values can be applied.

#include <cstdint>

#include "css/sheet/exports.h"
#include "tarnwell/css/computed_style.h"
#include "tarnwell/css/stylesheet_converter.h"

using namespace tarnwell;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static BOStyleSheetImportIndex index = BOStyleSheetImportIndexNew();
  BOStyleSheetImportIndexAddBincode(&index, "sheet", data, size, nullptr, nullptr, nullptr);
  const bo::StrRef path("sheet");
  const base::RefPtr<const CSSStyleSheet> sheet =
      css::CreateStyleSheet(*BOStyleSheetImportIndexGetStyleSheet(&index, &path));
  // The index is static and serves the next input too, so the sheet is taken out again. The rules
  // stay usable, for they need nothing of the records.
  BOStyleSheetImportIndexRemoveBincode(&index, "sheet");

  const css::CSSApplyContext context;
  // A clone, because the initial style is shared and must not be written to.
  const base::RefPtr<ComputedStyle> style = ComputedStyle::Initial({}).Clone();
  for (const base::RefPtr<const CSSRule>& rule : sheet->rules) {
    // The cast below holds for style rules alone.
    if (rule->GetType() != CSSRule::Type::kStyle) continue;
    for (const CSSPropertyValue& value :
         static_cast<const CSSStyleRule&>(*rule).declaration->values()) {
      const css::CSSProperty& property = css::GetProperty(value.name.id);
      property.ApplyValue(context, *style, *value.value);
      // The result is dropped: this only has to get through with whatever the value left in the
      // style.
      property.CSSValueFromComputedStyle(*style);
    }
  }
  return 0;
}
