#include "tarnwell/css/codecs_motion.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>

#include "tarnwell/css/css_property.h"

namespace tarnwell::css {

// --- Times ---

CSSValuePtr TimesCodec::Parse(const bo::TransitionTimeType& value) {
  CSSValues times;
  auto add = [&](const auto& milliseconds) {
    for (auto time : milliseconds) {
      times.push_back(MakeValue<CSSDurationValue>(static_cast<double>(time)));
    }
  };
  if (value.is(bo::TransitionTime::List)) {
    add(value.get<bo::TransitionTime::List>());
  } else if (value.is(bo::TransitionTime::ListI32)) {
    add(value.get<bo::TransitionTime::ListI32>());
  } else {
    return nullptr;
  }
  return MakeValue<CSSValueList>(std::move(times));
}

namespace {

double Seconds(const CSSValue& value) {
  auto* milliseconds = value.As<CSSDurationValue>();
  return milliseconds ? milliseconds->value / 1000 : 0;
}

}  // namespace

std::optional<std::vector<double>> DelaysCodec::ToComputed(const CSSApplyContext&,
                                                           const CSSValue& value) {
  return ListToComputed(value, 0.0, Seconds);
}

std::optional<std::vector<std::optional<double>>> DurationsCodec::ToComputed(
    const CSSApplyContext&, const CSSValue& value) {
  return ListToComputed(value, std::optional(0.0), [](const CSSValue& item) {
    return item.Is(CSSValueID::kAuto) ? std::nullopt : std::optional(Seconds(item));
  });
}

// --- Timing functions ---

namespace {

constexpr std::array kTimingKeywords = {
    CSSValueID::kLinear,    CSSValueID::kEase,      CSSValueID::kEaseIn, CSSValueID::kEaseOut,
    CSSValueID::kEaseInOut, CSSValueID::kStepStart, CSSValueID::kStepEnd};

TimingFunction::StepPosition GetStepPosition(bo::StepPosition position) {
  using To = TimingFunction::StepPosition;
  switch (position) {
    case bo::StepPosition::End:
      return To::End;
    case bo::StepPosition::JumpStart:
      return To::JumpStart;
    case bo::StepPosition::JumpEnd:
      return To::JumpEnd;
    case bo::StepPosition::JumpNone:
      return To::JumpNone;
    case bo::StepPosition::JumpBoth:
      return To::JumpBoth;
    case bo::StepPosition::Start:
      return To::Start;
  }
  return To::End;
}

}  // namespace

CSSValuePtr TimingFunctionsCodec::Parse(const bo::TransitionTimingFnType& value) {
  using Item = bo::TransitionTimingFnItem;
  if (!value.is(bo::TransitionTimingFn::List)) return nullptr;
  CSSValues functions;
  for (const Item& item : value.get<bo::TransitionTimingFn::List>()) {
    if (auto* steps = item.get_if<Item::Steps>()) {
      functions.push_back(MakeValue<CSSStepsTimingFunctionValue>(
          CSSSteps{steps->count, GetStepPosition(steps->position)}));
    } else if (auto* curve = item.get_if<Item::CubicBezier>()) {
      functions.push_back(MakeValue<CSSCubicBezierTimingFunctionValue>(
          CSSCubicBezier{curve->x1, curve->y1, curve->x2, curve->y2}));
    } else {
      functions.push_back(Identifier(kTimingKeywords[item.tag()]));
    }
  }
  return MakeValue<CSSValueList>(std::move(functions));
}

TimingFunction::Ptr MapAnimationTimingFunction(const CSSValue& value) {
  using EaseType = TimingFunction::EaseType;
  using StepPosition = TimingFunction::StepPosition;
  if (auto* steps = value.As<CSSStepsTimingFunctionValue>()) {
    return TimingFunction::Steps(steps->value.count, steps->value.position);
  }
  if (auto* curve = value.As<CSSCubicBezierTimingFunctionValue>()) {
    const auto& [x1, y1, x2, y2] = curve->value;
    return TimingFunction::CubicBezier(x1, y1, x2, y2);
  }
  if (value.Is(CSSValueID::kLinear)) return TimingFunction::Linear();
  if (value.Is(CSSValueID::kEaseIn)) return TimingFunction::Ease(EaseType::EaseIn);
  if (value.Is(CSSValueID::kEaseOut)) return TimingFunction::Ease(EaseType::EaseOut);
  if (value.Is(CSSValueID::kEaseInOut)) return TimingFunction::Ease(EaseType::EaseInOut);
  if (value.Is(CSSValueID::kStepStart)) return TimingFunction::Steps(1, StepPosition::Start);
  if (value.Is(CSSValueID::kStepEnd)) return TimingFunction::Steps(1, StepPosition::End);
  return TimingFunction::Ease(EaseType::Ease);
}

std::optional<std::vector<TimingFunction::Ptr>> TimingFunctionsCodec::ToComputed(
    const CSSApplyContext&, const CSSValue& value) {
  return ListToComputed(value, TimingFunction::Ease(TimingFunction::EaseType::Ease),
                        MapAnimationTimingFunction);
}

// --- What transitions ---

namespace {

// The stylesheet engine's names are those of the properties. Most shorthands aren't supported here,
// nor are two longhands.
constexpr CSSPropertyID TransitionedProperty(std::string_view name) {
  using enum CSSPropertyID;
  if (name == "LineHeight" || name == "BackgroundSize") return kInvalid;
#define LONGHAND(property, ...) \
  if (name == #property) return k##property;
#include "tarnwell/css/css_properties.inc"
  return name == "BackgroundPosition" ? kBackgroundPosition : kInvalid;
}

constexpr auto kTransitionedProperties = [] {
  constexpr auto& kNames = bo::enumerator_names<bo::TransitionPropertyItem>;
  std::array<CSSPropertyID, kNames.size()> properties;
  for (size_t i = 0; i < kNames.size(); ++i) properties[i] = TransitionedProperty(kNames[i]);
  return properties;
}();

}  // namespace

CSSValuePtr TransitionPropertyCodec::Parse(const bo::TransitionPropertyType& value) {
  using Item = bo::TransitionPropertyItem;
  using enum CSSPropertyID;
  if (!value.is(bo::TransitionProperty::List)) return nullptr;
  CSSValues properties;
  auto add = [&](std::initializer_list<CSSPropertyID> ids) {
    for (CSSPropertyID id : ids) {
      properties.push_back(MakeValue<CSSCustomIdentValue>(CSSCustomIdent{{}, id}));
    }
  };
  for (Item item : value.get<bo::TransitionProperty::List>()) {
    const auto index = static_cast<size_t>(item);
    if (item == Item::None) {
      properties.push_back(Identifier(CSSValueID::kNone));
    } else if (item == Item::All) {
      properties.push_back(Identifier(CSSValueID::kAll));
    } else if (item == Item::Mask) {
      add({kMaskSize, kMaskPositionX, kMaskPositionY});
    } else if (item == Item::MaskPosition) {
      add({kMaskPositionX, kMaskPositionY});
    } else if (kTransitionedProperties[index] != kInvalid) {
      add({kTransitionedProperties[index]});
    } else {
      ReportUnsupported(Join({kReport, bo::enumerator_names<Item>[index]}));
      properties.push_back(Identifier(CSSValueID::kNone));  // Keeps the times behind it in place.
    }
  }
  return MakeValue<CSSValueList>(std::move(properties));
}

std::optional<std::vector<CSSPropertyID>> TransitionPropertyCodec::ToComputed(
    const CSSApplyContext&, const CSSValue& value) {
  // An empty list stands for no transitions at all, as does one of nothing.
  return ListToComputed(value, CSSPropertyID::kInvalid, [](const CSSValue& item) {
    if (item.Is(CSSValueID::kAll)) return CSSPropertyID::kAll;
    auto* property = item.As<CSSCustomIdentValue>();
    return property ? property->value.property : CSSPropertyID::kInvalid;
  });
}

// --- Animations ---

CSSValuePtr AnimationNamesCodec::Parse(const bo::AnimationNameType& value) {
  if (!value.is(bo::AnimationName::List)) return nullptr;
  CSSValues names;
  for (const bo::AnimationNameItem& item : value.get<bo::AnimationName::List>()) {
    auto* name = item.get_if<bo::AnimationNameItem::CustomIdent>();
    names.push_back(name ? MakeValue<CSSCustomIdentValue>(CSSCustomIdent{ToAtom(*name)})
                         : Identifier(CSSValueID::kNone));
  }
  return MakeValue<CSSValueList>(std::move(names));
}

std::optional<std::vector<base::AtomString>> AnimationNamesCodec::ToComputed(
    const CSSApplyContext&, const CSSValue& value) {
  return ListToComputed(value, CSSAnimationData::InitialName(), [](const CSSValue& item) {
    auto* name = item.As<CSSCustomIdentValue>();
    return name ? name->value.name : CSSAnimationData::InitialName();
  });
}

CSSValuePtr IterationCountsCodec::Parse(const bo::AnimationIterationCountType& value) {
  if (!value.is(bo::AnimationIterationCount::List)) return nullptr;
  CSSValues counts;
  for (const auto& item : value.get<bo::AnimationIterationCount::List>()) {
    auto* count = item.get_if<bo::AnimationIterationCountItem::Number>();
    counts.push_back(count ? MakeValue<CSSNumericLiteralValue>(
                                 CSSNumericLiteral{*count, CSSNumericLiteral::Unit::kNumber})
                           : Identifier(CSSValueID::kInfinite));
  }
  return MakeValue<CSSValueList>(std::move(counts));
}

std::optional<std::vector<double>> IterationCountsCodec::ToComputed(const CSSApplyContext&,
                                                                    const CSSValue& value) {
  return ListToComputed(value, 1.0, [](const CSSValue& item) {
    if (item.Is(CSSValueID::kInfinite)) return std::numeric_limits<double>::infinity();
    auto* count = item.As<CSSNumericLiteralValue>();
    return count ? std::max<double>(count->value.value, 0) : 0;
  });
}

CSSValuePtr FillModesCodec::Parse(const bo::AnimationFillModeType& value) {
  using Item = bo::AnimationFillModeItem;
  if (value.is(bo::AnimationFillMode::List)) {
    for (Item item : value.get<bo::AnimationFillMode::List>()) {
      if (item != Item::None && item != Item::Backwards) continue;
      ReportUnsupported(
          Join({"[ZTSS] unsupported animation-fill-mode value: ", VariantName(value)}));
    }
  }
  return KeywordList::Parse(value);
}

CSSValuePtr PlayStatesCodec::Parse(const bo::AnimationPlayStateType& value) {
  ReportUnsupported("[ZTSS] unsupported css animation property: animation-play-state");
  return KeywordList::Parse(value);
}

std::optional<std::vector<CompositeOperation>> CompositionsCodec::ToComputed(
    const CSSApplyContext&, const CSSValue& value) {
  return ListToComputed(value, CompositeOperation::kReplace, [](const CSSValue& item) {
    return item.Is(CSSValueID::kAdd)          ? CompositeOperation::kAdd
           : item.Is(CSSValueID::kAccumulate) ? CompositeOperation::kAccumulate
                                              : CompositeOperation::kReplace;
  });
}

}  // namespace tarnwell::css
