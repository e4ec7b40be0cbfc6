#pragma once

#include <cstdint>

#include "tarnwell/base/ref_counted.h"

namespace tarnwell::binding {
struct ScriptClass;
}

namespace tarnwell::qp {

// A native object that scripts can hold. The script's own object for it, the wrapper, belongs to
// the script bindings: here it is an opaque pointer, so that documents need no JavaScript engine.
class BindingBase : public base::RefCountedThreadSafe<BindingBase> {
 public:
  // What the bindings do for a wrapper.
  struct WrapperFunctions {
    void (*adjust_external_memory)(void* wrapper, int64_t change);
    // The script's object keeps that of another one alive, until it is dropped.
    void (*hold)(void* wrapper, const BindingBase& other);
    void (*drop)(void* wrapper, const BindingBase& other);
    // After the last reference: deletes the object on the thread of its scripts.
    void (*destroy)(void* wrapper, const BindingBase* object);
    void (*release)(void* wrapper);
  };

  BindingBase() = default;
  BindingBase(const BindingBase&) = delete;
  BindingBase& operator=(const BindingBase&) = delete;
  virtual ~BindingBase();

  // An object that scripts have known ends on their thread, wherever its last reference goes.
  void Release() const;

  // What scripts can call; null: they never get to see it.
  virtual const binding::ScriptClass* script_class() const { return nullptr; }

  // Once at most. The wrapper is released together with this object; what it was told of external
  // memory adds up to 0 by then.
  void SetWrapper(void* wrapper, const WrapperFunctions& functions);
  void* wrapper() const { return wrapper_; }

  // Called by the bindings when there is an object for scripts, again after the first one was
  // collected.
  virtual void DidWrap() {}
  // Called by the bindings when the script's object has been collected. There is none any more, but
  // native owners may go on using this one.
  virtual void OnFinalized() {}

  // Whatever scripts have put on the other one's object stays as long as they hold this one's.
  void Hold(const BindingBase& other) const;
  void Drop(const BindingBase& other) const;

  // Tells the garbage collector how much native memory hangs on the script's object.
  void AdjustAmountOfExternalAllocatedMemory(int32_t change);

 private:
  void* wrapper_ = nullptr;
  const WrapperFunctions* wrapper_functions_ = nullptr;
  int64_t external_memory_ = 0;
};

}  // namespace tarnwell::qp
