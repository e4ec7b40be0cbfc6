/*
 * Evaluates calc() expressions to a pair of pixels and percentage, and keeps the table that turns
 * handles into counted values. An expression is evaluated from its leftmost leaf outwards, and an
 * operand without a value leaves the whole expression without one. In the table, a mutex guards
 * handing out and taking back handles, while lookups go through atomics alone. An entry owns one
 * reference to its value from Insert() until the last DecrementRef().
 */
#include "tarnwell/common/calculation_value.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "tarnwell/base/logging.h"

namespace tarnwell {

float PixelsAndPercent::Resolve(float reference_size) const {
  constexpr float kMax = std::numeric_limits<float>::max();
  return std::clamp(pixels + percent * reference_size, -kMax, kMax);
}

std::optional<PixelsAndPercent> MathLengthExpression::ToPixelsAndPercent(
    const LengthConversionData& data) const {
  const Length resolved = length_.Resolve(data);
  switch (resolved.kind()) {
    case Length::Kind::Fixed:
      return PixelsAndPercent{.pixels = resolved.GetValue()};
    case Length::Kind::Percent:
      return PixelsAndPercent{.percent = resolved.GetValue()};
    default:
      return std::nullopt;
  }
}

// A long sum is a tree that is deep on its left side, as deep as the sum is long: that side is
// walked and freed with a loop. The right side is as deep as the parentheses, which the parser
// limits.

MathBinaryExpression::~MathBinaryExpression() {
  base::RefPtr<MathExpression> next = std::move(left_);
  // A node that somebody else holds too must keep its left side, so the loop stops there and only
  // drops its reference.
  while (next && next->node_kind() == NodeKind::Operator && next->HasOneRef()) {
    // The node is freed after its left side has been moved out, so its own destructor finds
    // nothing to walk.
    next = std::move(static_cast<MathBinaryExpression*>(next.get())->left_);
  }
}

std::optional<PixelsAndPercent> MathBinaryExpression::ToPixelsAndPercent(
    const LengthConversionData& data) const {
  // Collected from the outermost to the innermost and applied in reverse. For 1px + 2px + 3px the
  // inner sum gives 3px first, then the outer one 6px.
  std::vector<const MathBinaryExpression*> operators;
  const MathExpression* leftmost = this;
  while (leftmost->node_kind() == NodeKind::Operator) {
    operators.push_back(static_cast<const MathBinaryExpression*>(leftmost));
    leftmost = operators.back()->left_.get();
  }
  std::optional<PixelsAndPercent> value = leftmost->ToPixelsAndPercent(data);
  while (!operators.empty()) {
    value = operators.back()->Apply(value, data);
    operators.pop_back();
  }
  return value;
}

std::optional<PixelsAndPercent> MathBinaryExpression::Apply(
    std::optional<PixelsAndPercent> left, const LengthConversionData& data) const {
  switch (operator_) {
    case Operator::Add:
    case Operator::Subtract: {
      std::optional<PixelsAndPercent> right = right_->ToPixelsAndPercent(data);
      if (!left || !right) return std::nullopt;
      if (operator_ == Operator::Add) {
        return PixelsAndPercent{left->pixels + right->pixels, left->percent + right->percent};
      }
      return PixelsAndPercent{left->pixels - right->pixels, left->percent - right->percent};
    }
    case Operator::Multiply: {
      // IsNumber() asks for the kind of the node itself, so one side has to be a plain number.
      if (!left_->IsNumber() && !right_->IsNumber()) return std::nullopt;
      const float factor = left_->IsNumber() ? left_->ToFloatValue() : right_->ToFloatValue();
      // The left value is already there; the right side is evaluated only when it is the one to be
      // multiplied.
      std::optional<PixelsAndPercent> other =
          left_->IsNumber() ? right_->ToPixelsAndPercent(data) : left;
      if (!other) return std::nullopt;
      return PixelsAndPercent{other->pixels * factor, other->percent * factor};
    }
    case Operator::Divide: {
      if (!left || !right_->IsNumber()) return std::nullopt;
      const float divisor = right_->ToFloatValue();
      return PixelsAndPercent{left->pixels / divisor, left->percent / divisor};
    }
  }
  return std::nullopt;
}

int32_t CalculationValueHandleMap::Insert(base::RefPtr<CalculationValue> value) {
  const int32_t handle = TakeFreeHandle();
  Entry& entry = *FindEntry(handle);
  // Set before the pointer: the release store below publishes the count together with the value.
  entry.lengths.store(1, std::memory_order_relaxed);
  entry.value.store(value.LeakRef(), std::memory_order_release);
  return handle;
}

int32_t CalculationValueHandleMap::TakeFreeHandle() {
  std::lock_guard lock(mutex_);
  if (!free_handles_.empty()) {
    const int32_t handle = free_handles_.back();
    free_handles_.pop_back();
    return handle;
  }
  TARNWELL_CHECK(last_handle_ < std::numeric_limits<int32_t>::max());
  const int32_t handle = ++last_handle_;
  // Runs under the mutex, so two threads can't create the same block.
  if (!FindEntry(handle)) {
    // Handle 1024 is the last of block 0; handle 1025 has index 1024, which gives bit_width(2) - 1
    // = 1. The largest handle falls into block 21, the last one.
    const int block = std::bit_width(static_cast<uint32_t>(handle - 1) / kFirstBlock + 1) - 1;
    blocks_[block].store(new Entry[kFirstBlock << block], std::memory_order_release);
  }
  return handle;
}

void CalculationValueHandleMap::IncrementRef(int32_t handle) {
  // The caller must already hold a reference, so the count can't reach 0 meanwhile and needs no
  // stronger order.
  GetEntry(handle).lengths.fetch_add(1, std::memory_order_relaxed);
}

void CalculationValueHandleMap::DecrementRef(int32_t handle) {
  Entry& entry = GetEntry(handle);
  if (entry.lengths.fetch_sub(1, std::memory_order_acq_rel) > 1) return;
  // Emptied before the handle becomes free. Otherwise another thread could reuse the entry first
  // and lose its new value here.
  const CalculationValue* value = entry.value.exchange(nullptr, std::memory_order_relaxed);
  {
    std::lock_guard lock(mutex_);
    free_handles_.push_back(handle);
  }
  value->Release();  // Without the lock: it may hold an expression with calculated lengths.
}

const CalculationValue* CalculationValueHandleMap::Get(int32_t handle) const {
  return GetEntry(handle).value.load(std::memory_order_acquire);
}

PixelsAndPercent CalculationValueHandleMap::GetPixelsAndPercent(int32_t handle) const {
  const Entry* entry = FindEntry(handle);
  const CalculationValue* value = entry ? entry->value.load(std::memory_order_acquire) : nullptr;
  return value ? value->pixels_and_percent() : PixelsAndPercent();
}

// Null where there has never been one.
CalculationValueHandleMap::Entry* CalculationValueHandleMap::FindEntry(int32_t handle) const {
  if (handle < 1) return nullptr;
  const uint32_t index = static_cast<uint32_t>(handle - 1);
  const int block = std::bit_width(index / kFirstBlock + 1) - 1;
  // Pairs with the release store of the block, so its entries are seen fully constructed.
  Entry* entries = blocks_[block].load(std::memory_order_acquire);
  // The blocks before this one hold (1024 << block) - 1024 entries. Handle 3073 has index 3072, so
  // it is the first entry of block 2.
  return entries ? entries + (index - ((kFirstBlock << block) - kFirstBlock)) : nullptr;
}

CalculationValueHandleMap::Entry& CalculationValueHandleMap::GetEntry(int32_t handle) const {
  Entry* entry = FindEntry(handle);
  TARNWELL_CHECK(entry && entry->value.load(std::memory_order_relaxed)) << "handle " << handle;
  return *entry;
}

CalculationValueHandleMap& CalcHandles() {
  // Never destroyed: static objects may hold lengths.
  static auto& handle_map = *new CalculationValueHandleMap;
  return handle_map;
}

}  // namespace tarnwell
