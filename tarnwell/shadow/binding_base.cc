/*
 * Keeps the sum of external memory whether or not a wrapper exists, hands it over in SetWrapper
 * and takes it back in the destructor, just before the wrapper is released.
 */
#include "tarnwell/shadow/binding_base.h"

namespace tarnwell::qp {

BindingBase::~BindingBase() {
  if (!wrapper_) return;
  wrapper_functions_->adjust_external_memory(wrapper_, -external_memory_);
  wrapper_functions_->release(wrapper_);
}

void BindingBase::Release() const {
  if (!DropRef()) return;
  if (wrapper_) {
    // destroy may end the object on another thread, so nothing here may touch it afterwards.
    wrapper_functions_->destroy(wrapper_, this);
  } else {
    delete this;
  }
}

void BindingBase::SetWrapper(void* wrapper, const WrapperFunctions& functions) {
  wrapper_ = wrapper;
  wrapper_functions_ = &functions;
  wrapper_functions_->adjust_external_memory(wrapper_, external_memory_);
}

void BindingBase::Hold(const BindingBase& other) const {
  if (wrapper_ && other.wrapper_) wrapper_functions_->hold(wrapper_, other);
}

void BindingBase::Drop(const BindingBase& other) const {
  if (wrapper_ && other.wrapper_) wrapper_functions_->drop(wrapper_, other);
}

void BindingBase::AdjustAmountOfExternalAllocatedMemory(int32_t change) {
  // Counted even without a wrapper: 100 and then 50 reach SetWrapper as 150.
  external_memory_ += change;
  if (wrapper_) wrapper_functions_->adjust_external_memory(wrapper_, change);
}

}  // namespace tarnwell::qp
