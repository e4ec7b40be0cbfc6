#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/shadow/script_class.h"

// Members of every context that have files of their own.
namespace tarnwell {
class ShadowNode;
}

namespace tarnwell::binding {

class ContextBinding;

// --- context_stylesheets.cc ---

void AppendStyleSheet(ContextBinding& self, const std::string& text,
                      const std::optional<uint32_t>& scope);
void AppendStyleSheets(ContextBinding& self, const PlainJSValue& sheets);
void AppendCompiledStyleSheets(ContextBinding& self, const PlainJSValue& sheets);
PlainJSValue PreCompileStyleSheets(ContextBinding& self, const PlainJSValue& sheets);
// The result is what scripts pass on as `group` below and as "groupId" of a compiled sheet. It is
// 0 once the runtime has ended.
uint32_t CreateStyleSheetIndexGroup(ContextBinding& self);
void AppendStyleSheetIndex(ContextBinding& self, const std::string& path, uint32_t group);
void ClearStyleSheets(ContextBinding& self);
void FinishStyleSheetsCompilation(ContextBinding& self);

// --- context_queries.cc ---

void GetNodeFromPoint(ContextBinding& self, double x, double y, const ScriptFunctionPtr& callback);
// The callback comes unconverted, so that the function itself can decide which object keeps it.
void GetComputedStyle(ContextBinding& self, ShadowNode* node, const UnreadArgument& callback);
void LoadFontFace(ContextBinding& self, const std::string& family, const std::string& source,
                  int32_t request);

}  // namespace tarnwell::binding
