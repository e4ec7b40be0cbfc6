/*
 * Brings stylesheets into a document's style engine, as text or as compiled files that are parsed
 * asynchronously. Compiled sheets can also be started early, in which case the script gets an
 * object through which it sets their scope later, before they are applied. Index groups live in
 * the runtime's parser: a group is created, filled by path and then named by compiled sheets.
 * FinishStyleSheetsCompilation has the engine apply its sheets. Once the runtime has ended, the
 * work that needs its parser is left out.
 */
#include <memory>
#include <utility>

#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/context.h"
#include "tarnwell/shadow/context_members.h"

namespace tarnwell::binding {

namespace {

StyleEngine& EngineOf(ContextBinding& self) { return self.document().tree().style_engine(); }

// As members with numbers of their own get theirs: -1 is the largest one.
uint32_t UnsignedOf(const PlainJSValue& value) { return ToUint32(value.ToNumber()); }

// A value that holds nothing becomes empty text here and never reaches ToText.
std::string TextOf(const PlainJSValue& value) {
  return value.As<std::monostate>() ? std::string() : value.ToText();
}

// Elements that are no objects are skipped.
template <typename Visit>
void ForEachSheet(const PlainJSValue& list, Visit&& visit) {
  const auto* sheets = list.As<PlainJSValue::Array>();
  if (!sheets) return;
  for (size_t i = 0; i < sheets->size(); ++i) {
    // The index is the position in the script's own list, with skipped elements counted too.
    // PreCompileStyleSheets relies on this to line up its result.
    if ((*sheets)[i].As<PlainJSValue::Object>()) visit(i, (*sheets)[i]);
  }
}

std::shared_ptr<StyleEngine::AsyncStyleSheets> StartCompilation(ContextBinding& self,
                                                                Runtime& runtime,
                                                                const PlainJSValue& sheet) {
  // The engine gets its entry while the parse is still under way. The returned record is shared,
  // so its scope can be changed afterwards, as PreCompileStyleSheets and setScopeId do.
  return EngineOf(self).AddAsyncStylesheets(
      UnsignedOf(sheet["scopeId"]),
      runtime.css_parser()->ParseStyleSheetFromBinaryAsync(
          base::String::FromUtf8(TextOf(sheet["path"])), UnsignedOf(sheet["groupId"]),
          base::AtomString::FromUtf8(TextOf(sheet["prefix"]))));
}

// Sheets that were sent off before their scope was known.
class AsyncStylesheetsBinding final : public qp::BindingBase {
 public:
  explicit AsyncStylesheetsBinding(std::shared_ptr<StyleEngine::AsyncStyleSheets> sheets)
      : sheets_(std::move(sheets)) {}

  void SetScopeId(uint32_t scope) { sheets_->scope = scope; }  // Too late once they are applied.

  const ScriptClass* script_class() const override {
    // The members and the class are static because callers receive a bare pointer to the class,
    // which has to stay valid beyond this call.
    static constexpr ScriptMember kMembers[] = {
        Method<[](AsyncStylesheetsBinding& self, uint32_t scope) { self.SetScopeId(scope); }>(
            "setScopeId", 1, "expect scope_id", 1)};
    static const ScriptClass kClass{"AsyncStylesheets", {kMembers}};
    return &kClass;
  }

 private:
  const std::shared_ptr<StyleEngine::AsyncStyleSheets> sheets_;
};

}  // namespace

void AppendStyleSheet(ContextBinding& self, const std::string& text,
                      const std::optional<uint32_t>& scope) {
  // A sheet without a scope goes under scope 0.
  EngineOf(self).AddStylesheetFromString(scope.value_or(0), base::String::FromUtf8(text));
}

void AppendStyleSheets(ContextBinding& self, const PlainJSValue& sheets) {
  ForEachSheet(sheets, [&](size_t, const PlainJSValue& sheet) {
    // The scope passes through ToUint32, so a scopeId of -1 is added as 4294967295.
    AppendStyleSheet(self, TextOf(sheet["content"]), UnsignedOf(sheet["scopeId"]));
  });
}

void AppendCompiledStyleSheets(ContextBinding& self, const PlainJSValue& sheets) {
  const auto runtime = self.runtime().Lock();
  if (!runtime) return;
  ForEachSheet(sheets,
               [&](size_t, const PlainJSValue& sheet) { StartCompilation(self, *runtime, sheet); });
  // The mark is set once after the whole list, even when it held no sheet. PreCompileStyleSheets
  // sets none.
  self.document().tree().MarkNeedsRecalcStyle();
}

// The list has holes where there was no sheet.
PlainJSValue PreCompileStyleSheets(ContextBinding& self, const PlainJSValue& sheets) {
  PlainJSValue::Array result;
  const auto runtime = self.runtime().Lock();
  if (!runtime) return result;
  ForEachSheet(sheets, [&](size_t index, const PlainJSValue& sheet) {
    // Fills the gap up to this sheet's position. With sheets at 0 and 3 the result has one element
    // when 3 comes up; it grows to three, and the new object lands at 3. The size is never above
    // the index, so nothing is cut off. Skipped elements at the end leave the result shorter than
    // the list.
    result.resize(index, PlainJSValue::Native());
    auto compilation = StartCompilation(self, *runtime, sheet);
    // Overrides any "scopeId" in the sheet; it is 0 until the script calls setScopeId.
    compilation->scope = 0;
    result.emplace_back(base::MakeRefCounted<AsyncStylesheetsBinding>(std::move(compilation)));
  });
  return result;
}

uint32_t CreateStyleSheetIndexGroup(ContextBinding& self) {
  const auto runtime = self.runtime().Lock();
  return runtime ? runtime->css_parser()->CreateStyleSheetIndexGroup() : 0;
}

void AppendStyleSheetIndex(ContextBinding& self, const std::string& path, uint32_t group) {
  if (const auto runtime = self.runtime().Lock()) {
    runtime->css_parser()->AddStylesheetIndexAsync(base::String::FromUtf8(path), group);
  }
}

void ClearStyleSheets(ContextBinding& self) {
  EngineOf(self).ClearStylesheets();
  // The cache belongs to the runtime's parser and not to this document, so other documents of the
  // same runtime lose theirs as well.
  if (const auto runtime = self.runtime().Lock()) runtime->css_parser()->ClearStyleSheetCache();
}

void FinishStyleSheetsCompilation(ContextBinding& self) { EngineOf(self).ApplyStylesheets(); }

}  // namespace tarnwell::binding
