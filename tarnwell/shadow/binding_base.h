#pragma once

#include <cstdint>

#include "tarnwell/base/ref_counted.h"

namespace tarnwell::qp {

// A native object that scripts can hold. The script's own object for it, the wrapper, belongs to
// the script bindings: here it is an opaque pointer, so that documents need no JavaScript engine.
class BindingBase : public base::RefCountedThreadSafe<BindingBase> {
 public:
  // What the bindings do for a wrapper.
  struct WrapperFunctions {
    void (*adjust_external_memory)(void* wrapper, int64_t change);
    void (*release)(void* wrapper);
  };

  BindingBase() = default;
  BindingBase(const BindingBase&) = delete;
  BindingBase& operator=(const BindingBase&) = delete;
  virtual ~BindingBase();

  // Once at most. The wrapper is released together with this object; what it was told of external
  // memory adds up to 0 by then.
  void SetWrapper(void* wrapper, const WrapperFunctions& functions);
  void* wrapper() const { return wrapper_; }

  // Called by the bindings when the script's object has been collected. There is none any more, but
  // native owners may go on using this one.
  void SetFinalized();
  bool IsFinalized() const { return finalized_; }

  // Tells the garbage collector how much native memory hangs on the script's object.
  void AdjustAmountOfExternalAllocatedMemory(int32_t change);

 protected:
  virtual void OnFinalized() {}

 private:
  void* wrapper_ = nullptr;
  const WrapperFunctions* wrapper_functions_ = nullptr;
  int64_t external_memory_ = 0;
  bool finalized_ = false;
};

}  // namespace tarnwell::qp
