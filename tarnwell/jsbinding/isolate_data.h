#pragma once

#include <v8.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/closure.h"
#include "tarnwell/base/lru_cache.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/base/task_runner.h"
#include "tarnwell/base/weak_ptr.h"
#include "tarnwell/shadow/script_class.h"

namespace tarnwell {
class WorkletBridge;
}

namespace tarnwell::qp {

// The isolate's own slot for it.
inline constexpr uint32_t kTarnwellSlot = 3;

// What the renderer keeps of an isolate: its classes, its texts, and the way to its thread. From
// End() on nothing here touches V8, so whoever still holds one of our objects may let it go at any
// time; what is left of documents belongs to the system then.
class IsolateData : public base::RefCountedThreadSafe<IsolateData> {
 public:
  // Entered, with this context. `in_node`: it is one of the host's.
  static IsolateData& Create(v8::Local<v8::Context> context, bool in_node);
  static IsolateData* Of(v8::Isolate* isolate) {  // Null after the end.
    return static_cast<IsolateData*>(isolate->GetData(kTarnwellSlot));
  }
  ~IsolateData();

  // First scripts aren't called any more (any thread), then all handles go.
  void StopScripts() { runs_scripts_ = false; }
  void End();
  bool runs_scripts() const { return runs_scripts_; }
  bool ended() const { return ended_; }

  void KeepUntilEnd(v8::Local<v8::Value> value) { kept_.emplace_back(isolate_, value); }

  v8::Isolate* isolate() const { return isolate_; }
  bool in_node() const { return in_node_; }
  v8::Local<v8::Context> context() const { return context_.Get(isolate_); }
  // `this` of callbacks: one empty object for all.
  v8::Local<v8::Object> receiver() const { return receiver_.Get(isolate_); }

  void SetRunner(base::RefPtr<base::TaskRunner> runner) { runner_ = std::move(runner); }
  // Any thread: at once if this is the isolate's. Nothing runs after the end.
  void RunOnThread(base::Closure task) const;

  // Isolate's thread: how often a ScriptScope was opened while there was none, what scripts held
  // beside the heap then, and how many visits had to be ended that led to this one, each by what it
  // had asked for. Not for the host's.
  mutable uint64_t visits = 0;
  mutable int64_t bytes_before_visit = 0;
  mutable int ends_before_visit = 0;
  // What scripts hold beside the heap by now: the bytes of arrays, and our objects.
  int64_t BytesBesideHeap() const { return isolate_->AdjustAmountOfExternalAllocatedMemory(0); }

  // What is ended for good isn't called from outside again: a mapper would hold up all windows with
  // each frame. What it has asked for, the next frame or a timer, still comes, for it may move
  // others as well; but if that has to be ended, too, nothing more does.
  void EndRunningScript(bool for_good);
  // Before each call that was asked for in that visit, whose ends count for this one, too. False:
  // it doesn't come any more.
  bool GoesOnFrom(uint64_t visit) const;
  // After each call: whether it had to be ended for good. Only the innermost one hears of it.
  bool TakeEnd() { return std::exchange(ended_visit_, std::nullopt) == visits; }

  base::WeakPtr<Runtime> runtime;
  std::shared_ptr<WorkletBridge> worklets;  // Null without worklets.

  // --- Classes ---

  v8::Local<v8::Function> ConstructorOf(const binding::ScriptClass& script_class);

  // --- Objects ---

  // The script's object, made anew if the last one was collected. Undefined for what scripts never
  // get to see.
  v8::Local<v8::Value> ObjectOf(BindingBase& native);
  // What stands behind a value; null for everything that isn't ours.
  BindingBase* NativeOf(v8::Local<v8::Value> value) const;
  // Gives an object that was made by `new` its native one.
  void Bind(BindingBase& native, v8::Local<v8::Object> object);
  // Its object has been collected. Some collections come at once, also in a script that a page
  // calls while it is updated: what ends by them, maybe that page, ends in a task of its own.
  void LetGoLater(BindingBase& native);

  // --- Texts ---

  // Long ones are copied once, not for each script that asks.
  v8::Local<v8::String> TextOf(const base::AtomString& text);

 private:
  struct Class {
    v8::Global<v8::FunctionTemplate> function_template;
    v8::Global<v8::Function> constructor;
  };

  IsolateData(v8::Local<v8::Context> context, bool in_node);
  Class& ClassOf(const binding::ScriptClass& script_class);

  v8::Isolate* const isolate_;
  const bool in_node_;
  std::atomic<bool> runs_scripts_{true};
  std::atomic<bool> ended_{false};
  base::RefPtr<base::TaskRunner> runner_;
  v8::Global<v8::Context> context_;
  v8::Global<v8::Object> receiver_;
  std::vector<v8::Global<v8::Value>> kept_;
  v8::Global<v8::FunctionTemplate> root_;  // All of ours inherit from it.
  std::unordered_map<const binding::ScriptClass*, Class> classes_;
  base::HashingLRUCache<base::AtomString, v8::Global<v8::String>> texts_{1000};
  std::optional<uint64_t> ended_visit_;  // Until its innermost caller has heard of it.
  // How many ends led to each, with its own. They are few, for each has held up all windows.
  std::unordered_map<uint64_t, int> ended_visits_;
  std::vector<BindingBase*> collected_;  // Each still has the reference of its object.
};

// Opens the isolate to V8's functions, on its thread, when no script has called. The host's is open
// already.
class ScriptScope {
 public:
  explicit ScriptScope(const IsolateData& data) {
    if (!data.in_node()) {
      if (!data.isolate()->IsInUse()) {
        ++data.visits;
        data.bytes_before_visit = data.BytesBesideHeap();
        data.ends_before_visit = 0;
      }
      isolate_scope_.emplace(data.isolate());
    }
    handle_scope_.emplace(data.isolate());
    if (!data.ended()) context_scope_.emplace(data.context());
  }

 private:
  std::optional<v8::Isolate::Scope> isolate_scope_;
  std::optional<v8::HandleScope> handle_scope_;
  std::optional<v8::Context::Scope> context_scope_;
};

// Keeps a value for its owner, which isn't kept by it: the collector sees that the owner's object
// holds it. Any thread may hold and drop one.
class KeptValue {
 public:
  // Isolate's thread. `owner`: one of our objects; empty: kept as long as this is.
  KeptValue(IsolateData& data, v8::Local<v8::Object> owner, v8::Local<v8::Value> value);
  ~KeptValue();
  KeptValue(const KeptValue&) = delete;
  KeptValue& operator=(const KeptValue&) = delete;

  IsolateData& data() const { return *data_; }
  // Isolate's thread. Undefined when the owner has gone.
  v8::Local<v8::Value> Get() const;
  // Isolate's thread. From now on this owner keeps it, beside others that do, and nobody else.
  void HandOver(v8::Local<v8::Object> owner) const;

 private:
  struct Handles;
  const base::RefPtr<IsolateData> data_;
  std::unique_ptr<Handles> handles_;
};

}  // namespace tarnwell::qp
