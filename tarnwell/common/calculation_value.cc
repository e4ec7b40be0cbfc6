#include "tarnwell/common/calculation_value.h"

#include <algorithm>
#include <limits>
#include <mutex>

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
  while (next && next->node_kind() == NodeKind::Operator && next->HasOneRef()) {
    next = std::move(static_cast<MathBinaryExpression*>(next.get())->left_);
  }
}

std::optional<PixelsAndPercent> MathBinaryExpression::ToPixelsAndPercent(
    const LengthConversionData& data) const {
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
      if (!left_->IsNumber() && !right_->IsNumber()) return std::nullopt;
      const float factor = left_->IsNumber() ? left_->ToFloatValue() : right_->ToFloatValue();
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
  std::lock_guard lock(mutex_);
  if (free_handles_.empty()) {
    entries_.emplace_back();
    free_handles_.push_back(static_cast<int32_t>(entries_.size()));
  }
  const int32_t handle = free_handles_.back();
  free_handles_.pop_back();
  Entry& entry = entries_[handle - 1];
  entry.value = std::move(value);
  entry.lengths = 1;
  return handle;
}

void CalculationValueHandleMap::IncrementRef(int32_t handle) {
  std::shared_lock lock(mutex_);
  GetEntry(handle).lengths.fetch_add(1, std::memory_order_relaxed);
}

void CalculationValueHandleMap::DecrementRef(int32_t handle) {
  // Outlives the lock: the value may hold an expression with calculated lengths of its own.
  base::RefPtr<CalculationValue> last;
  std::lock_guard lock(mutex_);
  Entry& entry = GetEntry(handle);
  if (--entry.lengths > 0) return;
  last = std::move(entry.value);
  free_handles_.push_back(handle);
}

const CalculationValue* CalculationValueHandleMap::Get(int32_t handle) const {
  std::shared_lock lock(mutex_);
  const Entry* entry = FindEntry(handle);
  TARNWELL_CHECK(entry) << "handle " << handle;
  return entry->value.get();
}

PixelsAndPercent CalculationValueHandleMap::GetPixelsAndPercent(int32_t handle) const {
  std::shared_lock lock(mutex_);
  const Entry* entry = FindEntry(handle);
  return entry ? entry->value->pixels_and_percent() : PixelsAndPercent();
}

const CalculationValueHandleMap::Entry* CalculationValueHandleMap::FindEntry(int32_t handle) const {
  if (handle < 1 || static_cast<size_t>(handle) > entries_.size()) return nullptr;
  const Entry& entry = entries_[handle - 1];
  return entry.value ? &entry : nullptr;
}

CalculationValueHandleMap::Entry& CalculationValueHandleMap::GetEntry(int32_t handle) {
  const Entry* entry = FindEntry(handle);
  TARNWELL_CHECK(entry) << "handle " << handle;
  return const_cast<Entry&>(*entry);
}

CalculationValueHandleMap& CalcHandles() {
  // Never destroyed: static objects may hold lengths.
  static auto& handle_map = *new CalculationValueHandleMap;
  return handle_map;
}

}  // namespace tarnwell
