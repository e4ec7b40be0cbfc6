/*
 * Holds what all contexts share: their construction from a script's arguments and the table of
 * members that scripts can call on them. The constructor takes the window and the feature flags
 * from the runtime and makes itself known to the document's tree as its page. A script then
 * creates nodes for that tree, hands a root to "attach" and calls "startRender". How the result
 * gets on the screen is left to the virtual StartRender and ShowNewRoots of the concrete context.
 */
#include "tarnwell/shadow/context.h"

#include <atomic>
#include <string>
#include <utility>

#include "tarnwell/base/logging.h"
#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/components/text_shadow_node.h"
#include "tarnwell/shadow/context_members.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/style/selector_filter.h"

namespace tarnwell::binding {

namespace {

// Throws instead of returning null, so the constructor's initializers can use the result without a
// check. StartRender below asks the call for its runtime directly, because there a missing one is
// no error.
Runtime& RuntimeOf(const ScriptCall& call) {
  Runtime* runtime = call.runtime();
  if (!runtime) throw ScriptError{"the runtime has ended"};
  return *runtime;
}

// Of a context: the runtime's, unless there are options. A missing key clears its flag.
FeatureFlags FlagsOf(ScriptCall& call) {
  FeatureFlags flags = RuntimeOf(call).feature_flags();
  if (call.Kind(2) != ValueKind::kObject) return flags;
  const auto options = call.Argument<UnreadArgument>(2);
  flags.default_block_layout = options["defaultBlockLayout"].ToBoolean();
  flags.default_content_box = options["defaultContentBox"].ToBoolean();
  flags.enable_image_preload = options["enableImagePreload"].ToBoolean();
  const double isolation = options["tagNameStyleIsolation"].ToNumber();
  // Unlike the three flags above, this one keeps the runtime's setting unless the number is
  // exactly 0 or 1: 1 shares the rules, 0 doesn't, and 2 or NaN changes nothing.
  if (isolation == 0 || isolation == 1) flags.share_tag_rules = isolation == 1;
  return flags;
}

}  // namespace

// The members are initialized in the order of their declaration, and that order matters: window_
// is looked up with window_id_, and document_ is built on window_. The first argument is not read
// here; the derived contexts take it as their id.
ContextBinding::ContextBinding(Kind kind, ScriptCall& call)
    : kind_(kind),
      window_id_(call.Argument<int32_t>(1)),
      runtime_(RuntimeOf(call).GetWeakPtr()),
      window_(RuntimeOf(call).WindowForPage(window_id_)),
      document_(RuntimeOf(call), window_, FlagsOf(call)) {
  document_.tree().page = this;
  AdjustAmountOfExternalAllocatedMemory(2 * SelectorFilter::kMemory);
}

namespace {

// --- Elements ---

base::RefPtr<Node> CreateElement(ContextBinding& self, const base::AtomString& first,
                                 const base::AtomString& second) {
  // The same two strings are read in two ways, depending on what the script has set as
  // "frameworkType". A number without a case here yields null instead of an error.
  switch (self.framework_type) {
    case ContextBinding::kKindAndTag:
      return NodeFactory::Create(first, second, self.document().tree());
    case ContextBinding::kElementAndTag:
      return NodeFactory::CreateNamed(first, second, self.document().tree());
    default:
      return nullptr;
  }
}

base::RefPtr<Node> CreateFragment(ContextBinding& self) {
  static const auto kFragment = base::AtomString::FromUtf8("fragment");
  return NodeFactory::Create(kFragment, {}, self.document().tree());
}

base::RefPtr<Node> CreateTextNode(ContextBinding& self, const std::string& text) {
  static const auto kText = base::AtomString::FromUtf8("text");
  base::RefPtr<Node> node = NodeFactory::Create(kText, {}, self.document().tree());
  // The cast is unchecked and relies on the factory making a TextShadowNode for the kind "text".
  static_cast<TextShadowNode&>(*node).SetText(text);
  return node;
}

// --- Showing it ---

void Attach(ContextBinding& self, ScriptCall& call) {
  const base::RefPtr root(call.Argument<ShadowNode*>(0));
  if (!root) throw ScriptError{"context.attach expects first parameter to be a valid Node"};
  // The argument is read a second time, now as the script's own value, so that "getRootNode" can
  // hand back what was attached. The reference above keeps the native node alive during the call.
  self.root = call.Argument<ScriptFunctionPtr>(0);
  // With three or more arguments the root is only remembered; the host and the tree stay as they
  // were.
  if (call.count() > 2) return;
  if (call.count() == 2) self.host = call.Argument<ScriptFunctionPtr>(1);
  // With a single argument the tree is told that there is no host, though the host member keeps
  // what an earlier call put there.
  const base::RefPtr host(call.count() == 2 ? call.Argument<ShadowNode*>(1) : nullptr);
  const bool has_new_roots = self.document().tree().SetRoot(root, host, self.is_bar());
  if (has_new_roots) self.ShowNewRoots();
}

// Calls the script once, on its thread, whoever tells it how often. Until then the page is kept:
// a script that waits for the call may be the only one that knows it.
base::Closure CallOnce(ScriptFunctionPtr callback, ScriptFunctionPtr page,
                       base::RefPtr<base::TaskRunner> js_runner) {
  // All copies of the returned closure share this one record, which is why "once" holds across
  // copies and not just for each of them. The flag is atomic because the copies may be called on
  // different threads.
  struct Call {
    ScriptFunctionPtr callback, page;
    std::atomic<bool> is_made{false};
  };
  const std::shared_ptr<Call> call(new Call{std::move(callback), std::move(page)});
  return [call, js_runner = std::move(js_runner)] {
    // The exchange returns the old value, so when two threads get here together only the first one
    // sees false and goes on.
    if (call->is_made.exchange(true)) return;
    // Both pointers leave the shared record here and travel with the task, so they are let go
    // after the call instead of lasting as long as the closure. The page is captured only to be
    // held until then, also when there is no callback.
    base::TaskRunner::RunNowOrPostTask(
        js_runner, [callback = std::move(call->callback), page = std::move(call->page)] {
          if (callback) callback->Call({});
        });
  };
}

void StartRender(ContextBinding& self, ScriptCall& call) {
  const Runtime* runtime = call.runtime();
  if (!runtime) return;
  // The context remembers only the number of its window, which may no longer exist by now, so the
  // runtime's delegate is asked before any work starts.
  if (!runtime->delegate()->HasWindow(self.window_id())) {
    throw ScriptError{"window_id: " + std::to_string(self.window_id()) + " not found"};
  }
  // Without an argument the callback is null, but CallOnce is still needed: it keeps the page
  // until it is rendered.
  self.StartRender(CallOnce(call.count() == 1 ? call.Argument<ScriptFunctionPtr>(0) : nullptr,
                            call.Keep(self), runtime->task_runners().js));
}

void RecalcStyle(ContextBinding& self) {
  self.document().tree().MarkNeedsRecalcStyle();
  self.document().tree().Update();
}

// --- The rest ---

void Release(ContextBinding&) {
  TARNWELL_LOG(kInfo) << "ContextBinding::ReleaseBinding";  // It goes with its last reference.
}

}  // namespace

// Ties each script name to its function, where needed with the least number of arguments and the
// message for too few. "attach" and "startRender" give no number because they count their
// arguments themselves. The size is repeated in the header's declaration, so adding a member means
// changing both.
const ScriptMember kContextMembers[24] = {
    Method<&Release>("release"),
    Method<&CreateElement>("createElement", 2, "context.createElement requires 2 argument"),
    Method<&CreateFragment>("createFragment"),
    Method<&CreateTextNode>("createTextNode", 1, "context.createTextNode requires 1 argument"),
    Method<&AppendStyleSheet>("appendStyleSheet", 1, "AppendStyleSheet expects 1 or 2 parameters",
                              2),
    Method<&AppendStyleSheets>("appendStyleSheets", 1, "appendStyleSheets expects 1 argument"),
    Method<&AppendCompiledStyleSheets>("appendCompiledStyleSheets", 1,
                                       "appendCompiledStyleSheets expects 1 argument"),
    Method<&CreateStyleSheetIndexGroup>("createStyleSheetIndexGroup"),
    Method<&PreCompileStyleSheets>("preCompileStyleSheets", 1,
                                   "preCompileStyleSheets expects 1 argument"),
    Method<&AppendStyleSheetIndex>("appendStyleSheetIndex", 2,
                                   "appendStyleSheetIndex expects 2 parameter"),
    Method<&ClearStyleSheets>("clearStylesheets"),
    Method<&FinishStyleSheetsCompilation>("finishStyleSheetsCompilation"),
    Method<&Attach>("attach"),
    Method<&StartRender>("startRender"),
    Method<&RecalcStyle>("recalcStyle"),
    Accessor<[](ContextBinding& self) { return self.document().tree().viewport_size().width; }>(
        "clientWidth"),
    Accessor<[](ContextBinding& self) { return self.document().tree().viewport_size().height; }>(
        "clientHeight"),
    Method<&GetNodeFromPoint>("getNodeFromPoint", 3, "getNodeFromPoint expects 3 parameters"),
    Method<&GetComputedStyle>("getComputedStyle", 2, "getComptuedStyle requires 2 paramters"),
    Method<[](ContextBinding& self) { return self.root; }>("getRootNode"),
    Method<[](ContextBinding& self) { return self.host; }>("getHostNode"),
    Method<&LoadFontFace>("loadFontFace", 3, "loadFontFace expects 3 argument"),
    Method<[](ContextBinding& self) { return self.window_id(); }>("getWindowId"),
    Accessor<[](ContextBinding& self) { return self.framework_type; },
             [](ContextBinding& self, int32_t type) {
               // The number isn't checked here; CreateElement is where an unknown one shows, by
               // returning null.
               self.framework_type = static_cast<uint8_t>(type);
             }>("frameworkType"),
};

}  // namespace tarnwell::binding
