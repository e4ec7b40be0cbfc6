#include "tarnwell/shadow/binding_base.h"

namespace tarnwell::qp {

BindingBase::~BindingBase() {
  if (!wrapper_) return;
  wrapper_functions_->adjust_external_memory(wrapper_, -external_memory_);
  wrapper_functions_->release(wrapper_);
}

void BindingBase::SetWrapper(void* wrapper, const WrapperFunctions& functions) {
  wrapper_ = wrapper;
  wrapper_functions_ = &functions;
  wrapper_functions_->adjust_external_memory(wrapper_, external_memory_);
}

void BindingBase::SetFinalized() {
  if (finalized_) return;
  finalized_ = true;
  OnFinalized();
}

void BindingBase::AdjustAmountOfExternalAllocatedMemory(int32_t change) {
  external_memory_ += change;
  if (wrapper_) wrapper_functions_->adjust_external_memory(wrapper_, change);
}

}  // namespace tarnwell::qp
