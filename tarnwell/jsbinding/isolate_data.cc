/*
 * Ties native objects to their script objects and settles how long both live. A script object
 * points to its native one through an internal field and owns a reference to it; the native one's
 * Wrapper points back weakly. When the collector takes the script object, LetGoLater returns that
 * reference. Links between script objects lie in a second field, where the collector can follow
 * them, and KeptValue uses the same field for values kept by native code. End clears the handles,
 * after which tasks are dropped.
 */
#include "tarnwell/jsbinding/isolate_data.h"

#include <malloc.h>

#include <algorithm>
#include <memory>
#include <tuple>
#include <utility>

#include "tarnwell/animation/worklet/binding/worklet_bridge.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/jsbinding/binding_class.h"

namespace tarnwell::qp {

namespace {

// An object of ours has two internal fields: its native one, and what it keeps.
enum Field : int { kNative, kKept, kFieldCount };

// TextOf compares with less-than: 63 units are copied each time, 64 are cached.
constexpr size_t kLongText = 64;  // Shorter ones are copied in the time of a look-up.

// What an object keeps, so that the collector sees who holds whom: nothing, one value, or a set of
// them. The values are objects of ours or arrays, never sets.
void Keep(IsolateData& data, v8::Local<v8::Object> object, v8::Local<v8::Value> value) {
  const auto kept = object->GetInternalField(kKept).As<v8::Value>();
  if (kept->IsUndefined()) return object->SetInternalField(kKept, value);
  if (kept == value) return;
  // A set here can only be one made below, as kept values are never sets. Keeping A and then B
  // gives a set of both, and letting A go leaves a set with B alone.
  if (kept->IsSet()) {
    std::ignore = kept.As<v8::Set>()->Add(data.context(), value);
    return;
  }
  const v8::Local<v8::Set> set = v8::Set::New(data.isolate());
  for (const auto& each : {kept, value}) std::ignore = set->Add(data.context(), each);
  object->SetInternalField(kKept, set);
}

// Nothing is counted: a value kept twice is gone after one call. For a value that isn't kept, this
// does nothing.
void LetGo(IsolateData& data, v8::Local<v8::Object> object, v8::Local<v8::Value> value) {
  const auto kept = object->GetInternalField(kKept).As<v8::Value>();
  if (kept == value) {
    object->SetInternalField(kKept, v8::Undefined(data.isolate()));
  } else if (kept->IsSet()) {
    std::ignore = kept.As<v8::Set>()->Delete(data.context(), value);
  }
}

// What a native object has for its script's one, as long as it lives itself. While there is an
// object for scripts, it owns a reference to the native one.
struct Wrapper {
  // Keeps the isolate's data alive as long as a wrapper is left, even after End.
  base::RefPtr<IsolateData> data;
  BindingBase* native;
  v8::Global<v8::Object> object;  // Weak.
};

void DidCollect(const v8::WeakCallbackInfo<Wrapper>& info) {
  // In the first pass V8 allows little more than resetting the handle; the rest waits for the
  // second. From here on ObjectOf sees an empty handle and may make a new object, while the old
  // one's reference still keeps the native object alive.
  info.GetParameter()->object.Reset();
  info.SetSecondPassCallback([](const v8::WeakCallbackInfo<Wrapper>& info) {
    info.GetParameter()->data->LetGoLater(*info.GetParameter()->native);
  });
}

// Has one script object keep that of the other, or let it go, while there are both.
template <void (*change)(IsolateData& data, v8::Local<v8::Object>, v8::Local<v8::Value>)>
void ChangeKept(void* wrapper, const BindingBase& other) {
  const auto& holder = *static_cast<Wrapper*>(wrapper);
  // The other object must have a wrapper already, as it is followed without a test.
  const auto& held = *static_cast<Wrapper*>(other.wrapper());
  // If either script object has been collected, there is no link to change.
  if (holder.data->ended() || holder.object.IsEmpty() || held.object.IsEmpty()) return;
  v8::Isolate* isolate = holder.data->isolate();
  const ScriptScope scope(*holder.data);
  change(*holder.data, holder.object.Get(isolate), held.object.Get(isolate));
}

constexpr BindingBase::WrapperFunctions kWrapperFunctions{
    .adjust_external_memory =
        [](void* wrapper, int64_t change) {
          IsolateData& data = *static_cast<Wrapper*>(wrapper)->data;
          if (change == 0 || data.ended()) return;
          data.isolate()->AdjustAmountOfExternalAllocatedMemory(change);
        },
    .hold = ChangeKept<Keep>,
    .drop = ChangeKept<LetGo>,
    .destroy =
        [](void* wrapper, const BindingBase* native) {
          // The deletion goes to the isolate's thread, whichever thread asks for it.
          static_cast<Wrapper*>(wrapper)->data->RunOnThread([native] { delete native; });
        },
    .release = [](void* wrapper) { delete static_cast<Wrapper*>(wrapper); },
};

}  // namespace

// --- Beginning and end ---

IsolateData::IsolateData(v8::Local<v8::Context> context, bool in_node)
    : isolate_(context->GetIsolate()),
      in_node_(in_node),
      context_(isolate_, context),
      receiver_(isolate_, v8::Object::New(isolate_)),
      root_(isolate_, v8::FunctionTemplate::New(isolate_)) {}

IsolateData& IsolateData::Create(v8::Local<v8::Context> context, bool in_node) {
  v8::Isolate* isolate = context->GetIsolate();
  // The slot holds one pointer, so a second Create for the same isolate stops the program until
  // End has emptied it.
  TARNWELL_CHECK(!isolate->GetData(kTarnwellSlot)) << "slot " << kTarnwellSlot << " has been taken";
  const v8::HandleScope scope(isolate);
  // The object holds itself until End drops that reference.
  auto* data = new IsolateData(context, in_node);
  isolate->SetData(kTarnwellSlot, data);
  return *data;
}

IsolateData::~IsolateData() = default;

void IsolateData::End() {
  // The flag is raised before anything is torn down, so whatever the lines below set off finds the
  // end already come, and a second call does nothing.
  if (ended_.exchange(true)) return;
  isolate_->SetData(kTarnwellSlot, nullptr);
  StopScripts();
  worklets = nullptr;
  kept_.clear();
  classes_.clear();
  texts_.Clear();
  root_.Reset();
  receiver_.Reset();
  context_.Reset();
  // Comes last, since it may delete this object.
  Release();
}

void IsolateData::RunOnThread(base::Closure task) const {
  if (ended_) return;
  // Without a runner, or on its thread, the task has run before this returns, so callers must be
  // ready for that.
  if (!runner_ || runner_->RunsTasksOnCurrentThread()) {
    task();
    return;
  }
  // The task holds the data alive while it waits, and looks at the flag again because End may have
  // come in between.
  runner_->PostTask([self = base::RefPtr(this), task = std::move(task)] {
    if (!self->ended_) task();
  });
}

void IsolateData::EndRunningScript(bool for_good) {
  if (for_good) {
    ended_visit_ = visits;
    // With ends_before_visit at 0, an end in visit 5 stores 1. GoesOnFrom(5) then raises the
    // counter to 1 and says yes. An end in a later visit stores 2, and for that one it says no.
    ended_visits_[visits] = ends_before_visit + 1;
  }
  isolate_->TerminateExecution();
}

bool IsolateData::GoesOnFrom(uint64_t visit) const {
  const auto found = ended_visits_.find(visit);
  if (found == ended_visits_.end()) return true;
  // Changes the counter although the method is const. A visit without an entry leaves it alone.
  ends_before_visit = std::max(ends_before_visit, found->second);
  return found->second < 2;
}

void IsolateData::LetGoLater(BindingBase& native) {
  collected_.push_back(&native);
  // Only the first of a batch sets off the task, which takes along those that come before it runs.
  if (collected_.size() > 1) return;
  const auto let_go = [self = base::RefPtr(this)] {
    if (self->ended_) return;
    const ScriptScope scope(*self);
    // The list is emptied before the loop, so objects added meanwhile start a new batch.
    // OnFinalized must come before Release, which may delete the object.
    for (BindingBase* native : std::exchange(self->collected_, {})) {
      native->OnFinalized();
      native->Release();
    }
  };
  if (runner_) {
    runner_->PostTask(let_go);
  } else {
    let_go();
  }
}

// --- Classes and objects ---

IsolateData::Class& IsolateData::ClassOf(const binding::ScriptClass& script_class) {
  // Found by the row's address, so a class must be passed as the same object each time, not as a
  // copy.
  Class& found = classes_[&script_class];
  if (found.constructor.IsEmpty()) {
    const v8::HandleScope scope(isolate_);
    const auto function_template = MakeClassTemplate(isolate_, script_class);
    // The common root is how NativeOf knows our objects. This and the field count must be set
    // before GetFunction, for V8 fixes a template once it is used.
    function_template->Inherit(root_.Get(isolate_));
    function_template->InstanceTemplate()->SetInternalFieldCount(kFieldCount);
    found.function_template.Reset(isolate_, function_template);
    found.constructor.Reset(isolate_, function_template->GetFunction(context()).ToLocalChecked());
  }
  return found;
}

v8::Local<v8::Function> IsolateData::ConstructorOf(const binding::ScriptClass& script_class) {
  return ClassOf(script_class).constructor.Get(isolate_);
}

v8::Local<v8::Value> IsolateData::ObjectOf(BindingBase& native) {
  // As long as the script object lives, scripts get that same one again, so comparing by identity
  // works.
  if (const auto* wrapper = static_cast<Wrapper*>(native.wrapper());
      wrapper && !wrapper->object.IsEmpty()) {
    return wrapper->object.Get(isolate_);
  }
  const binding::ScriptClass* script_class = native.script_class();
  // A native object without a class has no form for scripts and reads as undefined.
  if (!script_class) return v8::Undefined(isolate_);
  v8::EscapableHandleScope scope(isolate_);
  v8::Local<v8::Object> object;
  if (!ClassOf(*script_class)
           .function_template.Get(isolate_)
           ->InstanceTemplate()
           ->NewInstance(context())
           .ToLocal(&object)) {
    return v8::Undefined(isolate_);
  }
  Bind(native, object);
  return scope.Escape(object);
}

void IsolateData::Bind(BindingBase& native, v8::Local<v8::Object> object) {
  auto* wrapper = static_cast<Wrapper*>(native.wrapper());
  // The wrapper is made once and outlasts its script objects, so the memory is reported only once
  // too.
  if (!wrapper) {
    wrapper = new Wrapper{base::RefPtr(this), &native, {}};
    native.SetWrapper(wrapper, kWrapperFunctions);
    // malloc_usable_size needs the start of the allocation. The dynamic_cast finds it even if
    // BindingBase lies further inside the object.
    native.AdjustAmountOfExternalAllocatedMemory(
        static_cast<int32_t>(malloc_usable_size(dynamic_cast<void*>(&native))));
  }
  // The script object's own reference, returned by LetGoLater. The native object must have no live
  // script object at this point, for the wrapper has room for one handle only.
  native.Ref();
  object->SetAlignedPointerInInternalField(kNative, &native);
  // Construct leaves a null pointer in this field, which Keep would take for a kept value; it
  // looks for undefined.
  object->SetInternalField(kKept, v8::Undefined(isolate_));
  wrapper->object.Reset(isolate_, object);
  wrapper->object.SetWeak(wrapper, DidCollect, v8::WeakCallbackType::kParameter);
  native.DidWrap();
}

BindingBase* IsolateData::NativeOf(v8::Local<v8::Value> value) const {
  // The root is tested first, as only our objects have fields of this layout. The result is still
  // null for an object that a script made of a class without create.
  if (!value->IsObject() || !root_.Get(isolate_)->HasInstance(value)) return nullptr;
  const auto object = value.As<v8::Object>();
  if (object->InternalFieldCount() != kFieldCount) return nullptr;
  return static_cast<BindingBase*>(object->GetAlignedPointerFromInternalField(kNative));
}

v8::Local<v8::String> IsolateData::TextOf(const base::AtomString& text) {
  const auto copy = [&] {
    return text.impl()->VisitUnits([&](auto units) {
      const int length = static_cast<int>(units.size());
      if constexpr (sizeof(units[0]) == 1) {
        return v8::String::NewFromOneByte(isolate_, units.data(), v8::NewStringType::kNormal,
                                          length);
      } else {
        return v8::String::NewFromTwoByte(isolate_, reinterpret_cast<const uint16_t*>(units.data()),
                                          v8::NewStringType::kNormal, length);
      }
    });
  };
  if (text.impl()->length() < kLongText) {
    return copy().FromMaybe(v8::String::Empty(isolate_));
  }
  // The handles are weak, so an entry may be there and yet empty; the text is then copied again.
  v8::Global<v8::String>* known = texts_.Get(text);
  if (known && !known->IsEmpty()) return known->Get(isolate_);
  v8::Local<v8::String> result;
  if (!copy().ToLocal(&result)) return v8::String::Empty(isolate_);
  v8::Global<v8::String> handle(isolate_, result);
  // Without a callback V8 simply empties the handle when the string is collected.
  handle.SetWeak();
  texts_.Put(text, std::move(handle));
  return result;
}

// --- Kept values ---

struct KeptValue::Handles {  // All weak, if there are owners.
  std::vector<v8::Global<v8::Object>> owners;
  v8::Global<v8::Array> holder;  // One for each value: an owner may keep the same one twice.
};

KeptValue::KeptValue(IsolateData& data, v8::Local<v8::Object> owner, v8::Local<v8::Value> value)
    : data_(&data), handles_(std::make_unique<Handles>()) {
  const v8::HandleScope scope(data.isolate());
  // The handle is strong at first, so a value without an owner lives until the destructor.
  handles_->holder.Reset(data.isolate(), v8::Array::New(data.isolate(), &value, 1));
  if (!owner.IsEmpty()) HandOver(owner);
}

void KeptValue::HandOver(v8::Local<v8::Object> owner) const {
  if (data_->ended() || handles_->holder.IsEmpty()) return;
  const v8::HandleScope scope(data_->isolate());
  // The owner takes the array before the handle turns weak, so it is held throughout. With several
  // owners, any one that lives is enough.
  Keep(*data_, owner, handles_->holder.Get(data_->isolate()));
  handles_->holder.SetWeak();
  handles_->owners.emplace_back(data_->isolate(), owner).SetWeak();
}

KeptValue::~KeptValue() {
  // Shared, for closures are copied. After the end the handles are left to the isolate.
  std::shared_ptr<Handles> handles(handles_.release(), [data = data_](Handles* handles) {
    // construct_at puts empty handles over the old ones without resetting them, so the delete
    // below finds nothing to give back to V8.
    if (data->ended()) {
      for (auto& owner : handles->owners) std::construct_at(&owner);
      std::construct_at(&handles->holder);
    }
    delete handles;
  });
  data_->RunOnThread([data = data_, handles = std::move(handles)] {
    const ScriptScope scope(*data);
    for (const auto& owner : std::exchange(handles->owners, {})) {
      // An owner that was collected has dropped its link by itself.
      if (owner.IsEmpty() || handles->holder.IsEmpty()) continue;
      LetGo(*data, owner.Get(data->isolate()), handles->holder.Get(data->isolate()));
    }
    // Frees a value that never had an owner, whose handle is still strong.
    handles->holder.Reset();
  });
}

v8::Local<v8::Value> KeptValue::Get() const {
  v8::Local<v8::Value> value;
  // Undefined after the end, or once the owners are gone and the array with them.
  if (data_->ended() || handles_->holder.IsEmpty() ||
      !handles_->holder.Get(data_->isolate())->Get(data_->context(), 0).ToLocal(&value)) {
    return v8::Undefined(data_->isolate());
  }
  return value;
}

}  // namespace tarnwell::qp
