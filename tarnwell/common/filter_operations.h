/*
 * Compares filter lists by value although the functions are held by pointer. The list's operator==
 * goes through both in step: type tags first, then the virtual comparison, which casts to its own
 * class without a check. That works only while functions with equal tags share the class that
 * holds their data.
 */
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "tarnwell/base/ref_counted.h"
#include "tarnwell/common/length.h"
#include "tarnwell/common/style_keywords.h"

// A computed CSS filter: its functions in order, each an immutable object that styles, keyframes
// and widgets share.
namespace tarnwell {

class FilterOperation : public base::RefCountedThreadSafe<FilterOperation> {
 public:
  // The list points to the base class, so deleting through it needs this to reach the Length
  // inside a blur.
  virtual ~FilterOperation() = default;

  FilterType GetType() const { return type_; }
  bool IsSameType(const FilterOperation& other) const { return type_ == other.type_; }
  // Call it only after IsSameType has returned true: the overrides cast `other` unchecked.
  virtual bool IsEqualAssumingSameType(const FilterOperation& other) const = 0;

 protected:
  explicit FilterOperation(FilterType type) : type_(type) {}

 private:
  const FilterType type_;
};

class BlurFilterOperation final : public FilterOperation {
 public:
  explicit BlurFilterOperation(Length std_deviation)
      : FilterOperation(FilterType::kBlur), std_deviation_(std::move(std_deviation)) {}

  const Length& std_deviation() const { return std_deviation_; }
  bool IsEqualAssumingSameType(const FilterOperation& other) const override {
    return std_deviation_ == static_cast<const BlurFilterOperation&>(other).std_deviation_;
  }

 private:
  const Length std_deviation_;
};

// What is told by one number.
class AmountFilterOperation : public FilterOperation {
 public:
  double amount() const { return amount_; }
  bool IsEqualAssumingSameType(const FilterOperation& other) const override {
    return amount_ == static_cast<const AmountFilterOperation&>(other).amount_;
  }

 protected:
  // The type must not be kBlur, or a comparison with a real blur would cast to the wrong class.
  AmountFilterOperation(double amount, FilterType type) : FilterOperation(type), amount_(amount) {}

 private:
  const double amount_;
};

// Saturate, hue-rotate (in degrees), grayscale and sepia mix the channels.
class BasicColorMatrixFilterOperation final : public AmountFilterOperation {
 public:
  BasicColorMatrixFilterOperation(double amount, FilterType type)
      : AmountFilterOperation(amount, type) {}
};

// Brightness, contrast, invert and opacity change each channel by itself.
class BasicComponentTransferFilterOperation final : public AmountFilterOperation {
 public:
  BasicComponentTransferFilterOperation(double amount, FilterType type)
      : AmountFilterOperation(amount, type) {}
};

struct FilterOperations {
  bool operator==(const FilterOperations& other) const {
    return std::ranges::equal(operations, other.operations, [](const auto& a, const auto& b) {
      // The order of the two tests matters, as the second relies on the first. Lists of different
      // length are unequal, two empty ones equal.
      return a->IsSameType(*b) && a->IsEqualAssumingSameType(*b);
    });
  }

  // No element may be null: operator== dereferences them unchecked.
  std::vector<base::RefPtr<const FilterOperation>> operations;
};

}  // namespace tarnwell
