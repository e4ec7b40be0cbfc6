// Values half way, or so, as a browser has them.
#include <gtest/gtest.h>

#include <string>
#include <type_traits>
#include <variant>
#include <vector>

#include "tarnwell/animation/css/interpolation_types.h"
#include "tarnwell/animation/css/tests/browser_cases.h"
#include "tarnwell/common/calculation_value.h"
#include "tarnwell/css/css_property.h"
#include "tarnwell/style/tests/test_document.h"

namespace tarnwell {
namespace {

// The numbers that a value consists of.
class Numbers : public std::vector<double> {
 public:
  // Takes whatever has no overload of its own, so an enum adds nothing instead of failing to
  // compile.
  template <typename T>
  void Add(const T& value) {  // Words have none.
    if constexpr (std::is_arithmetic_v<T>) push_back(value);
  }
  // Alpha is scaled from 255 to 100, so 51 counts as 20.
  void Add(Color color) {
    for (const int part : {color.red(), color.green(), color.blue()}) Add(part);
    Add(100. * color.alpha() / 255);
  }
  // A length without a calculation, such as a keyword, adds -1 and -100. Both sides then still
  // have two numbers each, and a keyword doesn't pass for zero.
  void Add(const Length& length) {
    const auto calculation = length.AsCalculationValue();
    const PixelsAndPercent parts =
        calculation ? calculation->pixels_and_percent() : PixelsAndPercent{-1, -1};
    Add(parts.pixels);
    Add(100 * parts.percent);
  }
  void Add(const OffsetLength& lengths) {
    Add(lengths.x);
    Add(lengths.y);
  }
  // From the near edge.
  void Add(const EdgeOffset& position) {
    // offset[0] holds the pixels and offset[1] the percentage. 10px from the right become -10 and
    // 100, the same as calc(100% - 10px) from the left.
    Numbers offset;
    offset.Add(position.offset);
    const bool is_far = position.edge == CSSValueID::kRight || position.edge == CSSValueID::kBottom;
    Add(is_far ? -offset[0] : offset[0]);
    Add(is_far ? 100 - offset[1] : offset[1]);
  }
  void Add(const ShadowData& shadow) {
    Add(shadow.color);
    Add(shadow.offset);
    Add(shadow.blur);
    Add(shadow.spread);
  }
  template <typename T>
  void Add(const std::vector<T>& list) {
    for (const T& element : list) Add(element);
  }
  // Only the first of the pair is compared.
  template <typename T>
  void Add(const std::pair<T, T>& layers) {
    Add(layers.first);
  }
  template <typename... Forms>
  void Add(const std::variant<Forms...>& value) {
    std::visit([this](const auto& form) { Add(form); }, value);
  }
  void Add(const FilterOperations& filters) {
    for (const auto& filter : filters.operations) {
      if (filter->GetType() == FilterType::kBlur) {
        Add(static_cast<const BlurFilterOperation&>(*filter).std_deviation());
      } else {
        // The cast relies on every filter but blur being an AmountFilterOperation; a filter of
        // another class needs its own branch above.
        Add(static_cast<const AmountFilterOperation&>(*filter).amount());
      }
    }
  }
  // Lists of different functions can mean the same movement, so the matrices are compared.
  // Percentages are resolved against a box of 100 by 100, which makes translateX(50%) count as 50.
  void Add(const TransformOperations& operations) {
    TransformationMatrix matrix;
    operations.Apply(matrix, {100, 100});
    for (const auto& [row, column] : {std::pair(0, 0), {0, 1}, {1, 0}, {1, 1}, {3, 0}, {3, 1}}) {
      Add(matrix.m[row][column]);
    }
  }
};

// An id that isn't a longhand gives no numbers, which the test reports by its check for an empty
// list.
Numbers NumbersOf(const ComputedStyle& style, CSSPropertyID property) {
  Numbers numbers;
  switch (property) {
#define LONGHAND(name, group, field, codec, flags) \
  case CSSPropertyID::k##name:                     \
    numbers.Add(style.group().field);              \
    break;
#include "tarnwell/css/css_properties.inc"
    default:
      break;
  }
  return numbers;
}

// Counts down from the last id and ends at 0 if no property has that name.
CSSPropertyID PropertyOf(std::string_view name) {
  size_t id = kLastCSSPropertyID;
  while (id && css::GetProperty(static_cast<CSSPropertyID>(id)).GetPropertyName() != name) --id;
  return static_cast<CSSPropertyID>(id);
}

// The columns are property, start value, end value, progress and the expected value. Rows named
// "animation" belong to the test of CSSAnimations.
TEST(Interpolation, AgreesWithABrowser) {
  size_t count = 0;
  for (const auto& parts : ReadBrowserCases()) {
    if (parts[0] == "animation") continue;
    const std::string& name = parts[0];
    TestDocument document;
    const auto styled = [&](const std::string& value) {
      return &document.Add(document.root(), "view {" + name + ":" + value + "}");
    };
    const ShadowNode *from = styled(parts[1]), *to = styled(parts[2]), *expected = styled(parts[4]);
    document.Update();
    const CSSPropertyID property = PropertyOf(name);
    // The result begins as a copy of `from`, so a property that Apply failed to write would show
    // up as the start value.
    const auto result = from->style_data.computed->Clone();
    // The members left out keep their defaults: the part runs from 0 to 1 without easing, so
    // progress is used as it stands.
    InvalidatableInterpolation{property, from->style_data.computed, to->style_data.computed}.Apply(
        std::stod(parts[3]), gfx::TimingFunction::LimitDirection::Right, *result);

    const Numbers ours = NumbersOf(*result, property),
                  theirs = NumbersOf(*expected->style_data.computed, property);
    SCOPED_TRACE(name + ": " + parts[1] + " to " + parts[2] + " at " + parts[3] + " is " +
                 parts[4]);
    // Has to stop the test here, as the loop below indexes both lists by the size of one.
    ASSERT_EQ(ours.size(), theirs.size());
    EXPECT_FALSE(ours.empty());
    for (size_t i = 0; i < ours.size(); ++i) {
      // A browser rounds sizes to a 64th of a pixel, and colours to whole numbers.
      EXPECT_NEAR(ours[i], theirs[i], name.find("color") == std::string::npos ? 1. / 64 : .5);
    }
    ++count;
  }
  // Without this a missing or shortened file would pass with hardly a comparison made.
  EXPECT_GT(count, 150u);
}

}  // namespace
}  // namespace tarnwell
