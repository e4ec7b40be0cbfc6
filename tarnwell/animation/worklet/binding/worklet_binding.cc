/*
 * Connects a page's script with the mappers, event handlers and values that live on the UI thread.
 * Calls from script adapt their arguments on the calling thread and post a task, which looks up
 * the worklets or the window again when it runs and does nothing if they have gone. WorkletBinding
 * also records, by view tag, which mappers move a node and whether it has a ref. The UI thread has
 * its own record of the same nodes, and attaching, inflating, detaching and forgetting keep the
 * two in step.
 */
#include "tarnwell/animation/worklet/binding/worklet_binding.h"

#include <algorithm>
#include <string>
#include <utility>

#include "tarnwell/animation/worklet/binding/worklet_functions.h"
#include "tarnwell/animation/worklet/binding/worklet_ids.h"
#include "tarnwell/animation/worklet/worklet_animation_controller.h"
#include "tarnwell/base/saturated_cast.h"
#include "tarnwell/jsbinding/binding_class.h"
#include "tarnwell/jsbinding/js_call.h"
#include "tarnwell/jsbinding/value_conversion.h"
#include "tarnwell/renderer/router.h"
#include "tarnwell/runtime/runtime.h"
#include "tarnwell/shadow/shadow_node.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/style/style_sink.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell::binding {

WorkletBinding::WorkletBinding(Runtime& runtime)
    : runtime_(runtime.GetWeakPtr()), environment_(runtime.worklet_environment()) {
  instance = this;
}

// A later binding may have taken the place already, and must not be cleared by the end of an
// earlier one.
WorkletBinding::~WorkletBinding() {
  if (instance == this) instance = nullptr;
}

namespace {

using Environment = std::shared_ptr<WorkletEnvironment>;

// On the UI thread, if there are worklets.
void RunOnUI(const Environment& environment, std::function<void(WorkletUI&)> task) {
  // The task shares ownership of the environment, but environment->ui may go while the task waits,
  // so it is looked at only inside.
  base::TaskRunner::RunNowOrPostTask(
      environment->task_runners.ui, [environment, task = std::move(task)] {
        if (environment->ui && environment->ui->data().runs_scripts()) task(*environment->ui);
      });
}

// The window is found anew through weak pointers, so a waiting task keeps neither the runtime nor
// the window alive.
void WithController(const base::WeakPtr<Runtime>& runtime, int32_t window_id,
                    const std::function<void(WorkletAnimationController&)>& task) {
  const auto living = runtime.Lock();
  const auto window = living ? living->GetWindow(window_id).window.lock() : nullptr;
  if (window) task(window->worklets());
}

// --- Values ---

void MakeShareable(WorkletBinding&, ScriptCall& call) {
  // Adapting the value and turning it back gives script the shared form of what it passed in.
  WorkletBridge& bridge = WorkletBridge::Current();
  const auto& arguments = qp::V8Arguments(call);
  arguments.GetReturnValue().Set(bridge.GetValue(bridge.Adapt(arguments[0])));
}

// Goes through the script constructor, so makeMutable(x) and makeRemote(x) build their objects
// just as the constructors of those classes do.
template <const ScriptClass& script_class>
void MakeObject(WorkletBinding&, ScriptCall& call) {
  const auto& arguments = qp::V8Arguments(call);
  qp::IsolateData& data = WorkletBridge::Current().data();
  v8::Local<v8::Value> value = arguments[0];
  v8::Local<v8::Object> object;
  // An empty result means that the constructor threw; ScriptError unwinds the native call.
  if (!data.ConstructorOf(script_class)->NewInstance(data.context(), 1, &value).ToLocal(&object)) {
    throw ScriptError{};
  }
  arguments.GetReturnValue().Set(object);
}

// The capture is evaluated here, on the calling thread, as the script arguments are gone by the
// time a posted task runs.
void InstallCoreFunctions(WorkletBinding& self, ScriptCall& call) {
  RunOnUI(self.environment(), [core = WorkletBridge::Current().Adapt(qp::V8Arguments(call)[0])](
                                  WorkletUI& ui) { ui.core_function = core; });
}

// --- Mappers ---

uint32_t StartMapper(WorkletBinding& self, ScriptCall& call) {
  WorkletBridge& bridge = WorkletBridge::Current();
  const auto& arguments = qp::V8Arguments(call);
  const auto window_id = call.Argument<int32_t>(0);
  const auto functions = std::make_shared<ScriptFunctions>();
  // Adapt also collects in `functions` the script functions it meets in the worklet. The mapper
  // will own them, while DidStart gets only a weak pointer.
  const SharedValue worklet = bridge.Adapt(arguments[1], functions.get());
  auto mapper = std::make_shared<Mapper>();
  if (!functions->empty()) mapper->functions = functions;
  mapper->inputs = bridge.ExtractMutableValues(arguments[2]);
  mapper->outputs = bridge.ExtractMutableValues(arguments[3]);
  // The options may be left out. {immediate: true, flush: "sync"} sets both flags; any other flush
  // leaves is_sync false.
  if (call.Kind(4) == ValueKind::kObject) {
    const auto options = call.Argument<PlainJSValue>(4);
    mapper->dirty = options["immediate"].ToBoolean();
    const std::string* flush = options["flush"].As<std::string>();
    mapper->is_sync = flush && *flush == "sync";
  }
  mapper->id = NextWorkletId();
  mapper->window_id = window_id;
  // Lets AttachShadowNodeToMapper find the functions by id later, without waiting for the UI
  // thread.
  self.DidStart(mapper->id, mapper->functions);
  RunOnUI(self.environment(), [runtime = self.runtime(), mapper, worklet](WorkletUI& ui) {
    for (const auto& input : mapper->inputs) input->window_id = mapper->window_id;
    {
      const qp::ScriptScope scope(ui.data());
      const v8::Local<v8::Value> function = ui.bridge().GetValue(worklet);
      // Script gets its id all the same, but no mapper will be found under it.
      if (!function->IsFunction()) return;
      mapper->worklet = ui.bridge().Keep(function);
    }
    // Comes after the script scope has closed: the mapper now holds the kept function and no
    // longer needs the local handle.
    WithController(runtime, mapper->window_id,
                   [&](WorkletAnimationController& controller) { controller.StartMapper(mapper); });
  });
  return mapper->id;
}

void StopAll(WorkletBinding& self, int32_t window_id, std::vector<uint32_t> ids) {
  RunOnUI(self.environment(), [runtime = self.runtime(), window_id, ids](WorkletUI&) {
    WithController(runtime, window_id, [&](WorkletAnimationController& controller) {
      // All ids are stopped before a frame is asked for, so a long list leads to one request and
      // not to one for each mapper.
      for (const uint32_t id : ids) controller.mapper_registry().StopMapper(id);
      controller.MaybeRequestRender();
    });
  });
}

void StopMapper(WorkletBinding& self, int32_t window_id, uint32_t id) {
  StopAll(self, window_id, {id});
}

// Anything but a list gives no ids. Numbers too large are held at the limit and don't wrap round:
// 5000000000 becomes 4294967295.
std::vector<uint32_t> IdsOf(const PlainJSValue& value) {
  std::vector<uint32_t> ids;
  if (const auto* list = value.As<PlainJSValue::Array>()) {
    for (const PlainJSValue& id : *list) {
      ids.push_back(base::SaturatedCast<uint32_t>(id.ToNumber()));
    }
  }
  return ids;
}

void StopMappers(WorkletBinding& self, int32_t window_id, const PlainJSValue& ids) {
  StopAll(self, window_id, IdsOf(ids));
}

// Asks for no frame: the next one that comes shows what has changed meanwhile.
template <bool enabled>
void EnableMapper(WorkletBinding& self, int32_t window_id, uint32_t id) {
  RunOnUI(self.environment(), [runtime = self.runtime(), window_id, id](WorkletUI&) {
    WithController(runtime, window_id, [&](WorkletAnimationController& controller) {
      // A mapper that was stopped, or never started, isn't found, and the call changes nothing.
      if (Mapper* mapper = controller.mapper_registry().Find(id)) mapper->enabled = enabled;
    });
  });
}

// --- Events ---

// What a handler can call is kept until the handler is unregistered, and not by the elements that
// name it: they do so by a number, and the next one may come when all others have gone.
void RegisterEventHandler(WorkletBinding& self, ScriptCall& call) {
  RunOnUI(self.environment(),
          [key = call.Argument<std::string>(0),
           handler = WorkletBridge::Current().Adapt(qp::V8Arguments(call)[1])](WorkletUI& ui) {
            // Keeping the handler makes a script handle, which needs the scope of the UI thread's
            // isolate.
            const qp::ScriptScope scope(ui.data());
            ui.events().SetHandler(key, ui.bridge().Keep(ui.bridge().GetValue(handler)));
          });
}

void UnregisterEventHandler(WorkletBinding& self, ScriptCall& call) {
  // The member table gives no argument count for this method, so it is checked here, and a call
  // with any other count is ignored.
  if (call.count() != 1) return;
  RunOnUI(self.environment(),
          [key = call.Argument<std::string>(0)](WorkletUI& ui) { ui.events().RemoveHandler(key); });
}

PlainJSValue GetWindowIdByPage(WorkletBinding& self, int32_t page_id) {
  const auto runtime = self.runtime().Lock();
  if (!runtime) return PlainJSValue::Native();
  return runtime->router().GetWindowIdByPage(page_id);
}

constexpr ScriptMember kMembers[] = {
    Method<&MakeShareable>("makeShareable", 1,
                           "Failed to execute makeShareable : 1 argument required"),
    Method<&MakeObject<MutableValueBinding::kClass>>(
        "makeMutable", 1, "Failed to execute makeMutable : 1 argument required"),
    Method<&MakeObject<RemoteObjectBinding::kClass>>(
        "makeRemote", 1, "Failed to execute makeRemote : 1 argument required"),
    Method<&StartMapper>("startMapper"),
    Method<&StopMapper>("stopMapper", 2, "Failed to execute stopMapper : 2 argument required"),
    Method<&StopMappers>("stopMappers", 2, "Failed to execute stopMapper : 2 argument required"),
    Method<&EnableMapper<true>>("enableMapper", 2,
                                "Failed to execute enableMapper : 2 argument required"),
    Method<&EnableMapper<false>>("disableMapper", 2,
                                 "Failed to execute disableMapper : 2 argument required"),
    Method<&InstallCoreFunctions>("installCoreFunctions", 1,
                                  "Failed to execute installCoreFunctions : 1 argument required"),
    Method<&RegisterEventHandler>("registerEventHandler", 2,
                                  "Failed to execute registerEventHandler : 2 argument required"),
    Method<&UnregisterEventHandler>("unregisterEventHandler"),
    Method<&GetWindowIdByPage>("getWindowIdByPage", 1,
                               "Failed to execute getWindowIdByPage : 1 argument required"),
};

}  // namespace

const ScriptClass WorkletBinding::kClass{"WorkletBinding", {kMembers}};

// --- Elements ---

namespace {

// Null if the node isn't made for a page in a window.
const WindowRef* WindowOf(const ShadowNode& node) {
  return node.tree() ? node.tree()->sink().window() : nullptr;
}

// The counted pointer keeps the widgets' manager alive while a task that captured it waits.
base::RefPtr<WidgetManager> ChainOf(ShadowNode& node) { return base::RefPtr(&node.widgets()); }

void AddOperationWidget(const WindowRef& window, ShadowNode& node) {
  window.RunInIsolate([view_tag = node.view_tag(), chain = ChainOf(node)](Window& window) {
    window.operation_widgets.insert_or_assign(view_tag, chain);
  });
}

void RemoveOperationWidget(const WindowRef& window, uint32_t view_tag) {
  window.RunInIsolate([view_tag](Window& window) { window.operation_widgets.erase(view_tag); });
}

// A mapper ends with the last node that it moves. What its worklet can call leads to the page, and
// would keep the node for ever if the worklet kept it.
void HandOver(const std::weak_ptr<const ScriptFunctions>& functions, ShadowNode& node) {
  // Only the mapper owns the functions. If it has gone, there is nothing to hand over.
  const auto living = functions.lock();
  if (!living) return;
  const auto object = WorkletBridge::Current().data().ObjectOf(node).As<v8::Object>();
  for (const auto& function : *living) {
    static_cast<const qp::JSCompanion&>(*function).HandOver(object);
  }
}

}  // namespace

void WorkletBinding::DidStart(uint32_t mapper_id, std::weak_ptr<const ScriptFunctions> functions) {
  // Clears out ended mappers at each start, so the map doesn't grow with every mapper there ever
  // was. A mapper without functions leaves an entry that has expired from the beginning, and goes
  // the same way.
  std::erase_if(functions_, [](const auto& entry) { return entry.second.expired(); });
  functions_.emplace(mapper_id, std::move(functions));
}

void WorkletBinding::AttachShadowNodeToMapper(ShadowNode& node, uint32_t mapper_id) {
  const WindowRef* window = WindowOf(node);
  if (!window) return;
  // An entry that CreateRef or an earlier mapper made is kept, with its ref mark and its other
  // mappers.
  Known& known = nodes_.emplace(node.view_tag(), Known{*window, &node.widgets()}).first->second;
  // Attaching the same pair again ends here, so the functions are handed over once for each node
  // and mapper.
  if (!known.mappers.insert(mapper_id).second) return;
  const auto functions = functions_.find(mapper_id);
  if (functions != functions_.end()) HandOver(functions->second, node);
  RunOnUI(environment_, [window = *window, mapper_id, view_tag = node.view_tag(),
                         chain = ChainOf(node)](WorkletUI& ui) {
    const auto living = window.window.lock();
    Mapper* mapper = living ? living->worklets().mapper_registry().Find(mapper_id) : nullptr;
    // The mapper may have been stopped since, and then the node isn't recorded for it on this
    // side.
    if (!mapper || std::ranges::find(mapper->nodes, view_tag) != mapper->nodes.end()) return;
    mapper->nodes.push_back(view_tag);
    // Mappers hold only tags, and the chain is kept once for all of them. With node 7 under
    // mappers 3 and 4, both list 7 and ui.nodes has one entry, so DidInflate has a single place to
    // change.
    ui.nodes[view_tag] = chain;
  });
}

void WorkletBinding::DetachShadowNodeFromMappers(ShadowNode& node,
                                                 std::vector<uint32_t> mapper_ids) {
  const WindowRef* window = WindowOf(node);
  const auto known = nodes_.find(node.view_tag());
  if (known != nodes_.end()) {
    std::set<uint32_t>& mappers = known->second.mappers;
    // An empty list stands for all mappers of the node.
    if (mapper_ids.empty()) mapper_ids.assign(mappers.begin(), mappers.end());
    for (const uint32_t id : mapper_ids) mappers.erase(id);
  }
  // If node 7 leaves mapper 3 but is still moved by 4, it isn't free and ui.nodes keeps it. The
  // entry in nodes_ stays either way until Forget, as it may carry a ref.
  const bool is_free = known == nodes_.end() || known->second.mappers.empty();
  if (window) Detach(node.view_tag(), *window, std::move(mapper_ids), is_free);
}

void WorkletBinding::Detach(uint32_t view_tag, const WindowRef& window,
                            std::vector<uint32_t> mapper_ids, bool is_free) {
  if (mapper_ids.empty()) return;
  // `window` is copied into the task, since Forget passes one that ends with its own call.
  RunOnUI(environment_, [window, view_tag, mapper_ids, is_free](WorkletUI& ui) {
    // Comes before the look at the window: ui.nodes belongs to all windows, and must let go of the
    // chain even if this one has closed.
    if (is_free) ui.nodes.erase(view_tag);
    const auto living = window.window.lock();
    if (!living) return;
    MapperRegistry& registry = living->worklets().mapper_registry();
    for (const uint32_t id : mapper_ids) {
      Mapper* mapper = registry.Find(id);
      if (!mapper) continue;
      std::erase(mapper->nodes, view_tag);
      if (mapper->nodes.empty()) registry.StopMapper(id);  // It has nothing to move any more.
    }
  });
}

base::RefPtr<qp::BindingBase> WorkletBinding::CreateRef(ShadowNode& node) {
  const WindowRef* window = WindowOf(node);
  if (!window) return nullptr;
  // The flag lets the node be registered once, though each call returns a new ref object for the
  // same tag and window.
  if (!node.HasFlag(ShadowNodeFlags::kHasRef)) {
    node.SetFlag(ShadowNodeFlags::kHasRef);
    nodes_.emplace(node.view_tag(), Known{*window, &node.widgets()}).first->second.has_ref = true;
    AddOperationWidget(*window, node);
  }
  return base::MakeRefCounted<AnimatedRefBinding>(AnimatedRef{node.view_tag(), *window});
}

void WorkletBinding::DidInflate(ShadowNode& node) {
  const WindowRef* window = WindowOf(node);
  const auto known = nodes_.find(node.view_tag());
  if (!window || known == nodes_.end()) return;
  // Stores the new chain and compares the old one in a single step; if the node still has the same
  // widgets, nothing has to follow.
  if (std::exchange(known->second.chain, &node.widgets()) == &node.widgets()) return;
  if (known->second.has_ref) {
    // Removed through the window known so far and added to the present one, so this has to come
    // before known.window is overwritten below.
    RemoveOperationWidget(known->second.window, node.view_tag());
    AddOperationWidget(*window, node);
  }
  known->second.window = *window;
  RunOnUI(environment_, [view_tag = node.view_tag(), chain = ChainOf(node)](WorkletUI& ui) {
    // Replaces the chain only where a mapper had put one. A node that has just a ref gets no entry
    // here.
    if (const auto moved = ui.nodes.find(view_tag); moved != ui.nodes.end()) moved->second = chain;
  });
}

// Works from the tag alone, so the node itself is not needed. A second call for the same tag finds
// nothing and returns.
void WorkletBinding::Forget(uint32_t view_tag) {
  // Takes the entry out of the map but keeps its contents for the calls below.
  const auto node = nodes_.extract(view_tag);
  if (node.empty()) return;
  const Known& known = node.mapped();
  Detach(view_tag, known.window, {known.mappers.begin(), known.mappers.end()}, /*is_free=*/true);
  if (known.has_ref) RemoveOperationWidget(known.window, view_tag);
}

}  // namespace tarnwell::binding
