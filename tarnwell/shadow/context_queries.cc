/*
 * Answers a script's questions about what is on the page, and loads fonts for it. Hit tests and
 * fonts are handled in the window's isolate, and the answer of a hit test comes back to the script
 * thread as a number. Computed styles are left to SerializeComputedStyleAsync.
 */
#include <string>
#include <utility>

#include "tarnwell/css/stylesheet.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/computed_style_map.h"
#include "tarnwell/shadow/context.h"
#include "tarnwell/shadow/context_members.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/widgets/widget.h"

namespace tarnwell::binding {

void GetNodeFromPoint(ContextBinding& self, double x, double y, const ScriptFunctionPtr& callback) {
  if (!callback) return;
  // Only a point with both coordinates negative is answered at once: (-1, -1) gets null here,
  // while (-1, 5) still goes through the hit test.
  if (x < 0 && y < 0) return callback->Call({nullptr}, ScriptFunction::This::kGlobal);
  const auto runtime = self.runtime().Lock();
  if (!runtime) return;
  self.window().RunInIsolate(
      [x, y, callback, js_runner = runtime->task_runners().js](Window& window) {
        const Peer found = window.data()->slots.Call<Slot::kHitTest>(x, y);
        // Only the tag crosses to the script thread, where it is looked up again, because the node
        // may be gone by then. Zero means that nothing was hit.
        const uint32_t view_tag = found ? found->view_tag() : 0;
        base::TaskRunner::RunNowOrPostTask(js_runner, [view_tag, callback] {
          ShadowNode* node = view_tag ? ShadowNode::FromViewTag(view_tag) : nullptr;
          // What has gone meanwhile, and the page's own container, are nothing for scripts.
          if (!node || !node->script_class()) return callback->Call({nullptr});
          callback->Call({node});
        });
      });
}

// The element keeps the callback, and not the page: one that never gets a layout goes with it.
void GetComputedStyle(ContextBinding&, ShadowNode* node, const UnreadArgument& callback) {
  if (!node || callback.Kind() == ValueKind::kNull) return;
  SerializeComputedStyleAsync(*node,
                              [callback = callback.KeepFor(*node)](PlainJSValue::Object style) {
                                callback->Call({std::move(style)});
                              });
}

void LoadFontFace(ContextBinding& self, const std::string& family, const std::string& source,
                  int32_t request) {
  self.window().RunInIsolate([family, source, request](Window& window) {
    window.LoadFontFace(family, {source}, FontDisplay::kAuto, request);
  });
}

}  // namespace tarnwell::binding
