#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/common/length.h"

// What stands behind the calculated lengths: calc() expressions and their results.
namespace tarnwell {

// pixels + percent x reference size, with the percentage as a fraction.
struct PixelsAndPercent {
  float pixels = 0;
  float percent = 0;

  // Limited to what a float can hold; may be NaN.
  float Resolve(float reference_size) const;

  bool operator==(const PixelsAndPercent&) const = default;
};

// A node of a calc() expression. Immutable and shared.
class MathExpression : public base::RefCountedThreadSafe<MathExpression> {
 public:
  enum class NodeKind : uint8_t { Number = 0, Length = 1, Operator = 2 };

  virtual ~MathExpression() = default;

  // Nothing when the expression isn't a length, as 10px * 10px.
  virtual std::optional<PixelsAndPercent> ToPixelsAndPercent(
      const LengthConversionData& data) const = 0;
  // The value of a number; 0 for the others.
  virtual float ToFloatValue() const { return 0; }

  NodeKind node_kind() const { return node_kind_; }
  bool IsNumber() const { return node_kind_ == NodeKind::Number; }

 protected:
  explicit MathExpression(NodeKind node_kind) : node_kind_(node_kind) {}

 private:
  const NodeKind node_kind_;
};

class MathNumberExpression final : public MathExpression {
 public:
  explicit MathNumberExpression(float value) : MathExpression(NodeKind::Number), value_(value) {}
  std::optional<PixelsAndPercent> ToPixelsAndPercent(const LengthConversionData&) const override {
    return PixelsAndPercent{.pixels = value_};
  }
  float ToFloatValue() const override { return value_; }

 private:
  const float value_;
};

class MathLengthExpression final : public MathExpression {
 public:
  explicit MathLengthExpression(Length length)
      : MathExpression(NodeKind::Length), length_(std::move(length)) {}
  std::optional<PixelsAndPercent> ToPixelsAndPercent(
      const LengthConversionData& data) const override;

 private:
  const Length length_;
};

class MathBinaryExpression final : public MathExpression {
 public:
  enum class Operator : uint8_t { Add = 0, Subtract = 1, Multiply = 2, Divide = 3 };

  MathBinaryExpression(Operator op, base::RefPtr<MathExpression> left,
                       base::RefPtr<MathExpression> right)
      : MathExpression(NodeKind::Operator),
        operator_(op),
        left_(std::move(left)),
        right_(std::move(right)) {}
  ~MathBinaryExpression() override;

  std::optional<PixelsAndPercent> ToPixelsAndPercent(
      const LengthConversionData& data) const override;

 private:
  // `left` is the value of the left operand.
  std::optional<PixelsAndPercent> Apply(std::optional<PixelsAndPercent> left,
                                        const LengthConversionData& data) const;

  const Operator operator_;
  base::RefPtr<MathExpression> left_;
  const base::RefPtr<MathExpression> right_;
};

// The value of a calculated length: an expression as it was written, or its result. Immutable.
class CalculationValue : public base::RefCountedThreadSafe<CalculationValue> {
 public:
  explicit CalculationValue(PixelsAndPercent value) : value_(value) {}
  explicit CalculationValue(base::RefPtr<MathExpression> expression)
      : value_(std::move(expression)) {}

  // Null when the value is a result.
  const MathExpression* expression() const {
    auto* expression = std::get_if<base::RefPtr<MathExpression>>(&value_);
    return expression ? expression->get() : nullptr;
  }
  // Nothing as long as it is an expression.
  PixelsAndPercent pixels_and_percent() const {
    auto* result = std::get_if<PixelsAndPercent>(&value_);
    return result ? *result : PixelsAndPercent();
  }

  bool operator==(const CalculationValue& other) const { return value_ == other.value_; }

 private:
  const std::variant<PixelsAndPercent, base::RefPtr<MathExpression>> value_;
};

// Gives each value of a calculated length a small number, so that a Length stays a plain 8-byte
// value, and counts the lengths that hold it. Only Length changes these counts; the layout engine
// gives back what it got from Length::TakeCalculatedHandle.
//
// Styles are made on one thread while others are laid out on another: looking up and counting take
// no lock.
class CalculationValueHandleMap {
 public:
  // The handle is never 0. It comes with one reference.
  int32_t Insert(base::RefPtr<CalculationValue> value);

  void IncrementRef(int32_t handle);
  void DecrementRef(int32_t handle);

  // Stays as long as the caller holds a reference to the handle.
  const CalculationValue* Get(int32_t handle) const;
  // Nothing for an unknown handle: the layout engine may ask at any time.
  PixelsAndPercent GetPixelsAndPercent(int32_t handle) const;

 private:
  struct Entry {
    std::atomic<const CalculationValue*> value = nullptr;  // Owned; null when the handle is free.
    std::atomic<int32_t> lengths = 0;
  };

  // The entries lie in blocks that never move, each twice as large as the one before.
  static constexpr uint32_t kFirstBlock = 1024;
  static constexpr int kBlocks = 22;

  Entry* FindEntry(int32_t handle) const;
  Entry& GetEntry(int32_t handle) const;
  int32_t TakeFreeHandle();

  std::array<std::atomic<Entry*>, kBlocks> blocks_ = {};
  std::mutex mutex_;  // Guards the next two.
  std::vector<int32_t> free_handles_;
  int32_t last_handle_ = 0;
};

CalculationValueHandleMap& CalcHandles();

}  // namespace tarnwell
