#pragma once

#include <optional>
#include <type_traits>
#include <vector>

#include "css/values/values.h"
#include "tarnwell/css/codec_support.h"
#include "tarnwell/css/codecs_keyword.h"
#include "tarnwell/css/css_apply_context.h"

// Transitions and animations: each property is a list. None of them can be read back.
namespace tarnwell::css {

// The values of a list in their order. Without any, the list has the one entry of a new style:
// whoever takes entry i of n by i % n relies on that.
template <typename Entry, typename ToEntry>
std::optional<std::vector<Entry>> ListToComputed(const CSSValue& value, Entry initial,
                                                 ToEntry to_entry) {
  auto* list = value.As<CSSValueList>();
  if (!list) return std::nullopt;
  std::vector<Entry> entries;
  for (const CSSValuePtr& item : list->value) entries.push_back(to_entry(*item));
  if (entries.empty()) entries.push_back(std::move(initial));
  return entries;
}

struct NotReadBack {
  static CSSValuePtr ToValue(const auto&) { return nullptr; }
};

struct TimesCodec : NotReadBack {
  static CSSValuePtr Parse(const bo::TransitionTimeType& value);
};
struct DelaysCodec : TimesCodec {
  static std::optional<std::vector<double>> ToComputed(const CSSApplyContext& context,
                                                       const CSSValue& value);
};
struct DurationsCodec : TimesCodec {
  static std::optional<std::vector<std::optional<double>>> ToComputed(
      const CSSApplyContext& context, const CSSValue& value);
};

struct TimingFunctionsCodec : NotReadBack {
  static CSSValuePtr Parse(const bo::TransitionTimingFnType& value);
  static std::optional<std::vector<TimingFunction::Ptr>> ToComputed(const CSSApplyContext& context,
                                                                    const CSSValue& value);
};
// Also for the easings of keyframes.
TimingFunction::Ptr MapAnimationTimingFunction(const CSSValue& value);

struct TransitionPropertyCodec : NotReadBack {
  static CSSValuePtr Parse(const bo::TransitionPropertyType& value);
  static std::optional<std::vector<CSSPropertyID>> ToComputed(const CSSApplyContext& context,
                                                              const CSSValue& value);
  static constexpr std::string_view kReport = "[ZTSS] unsupported transition-property type: ";
};

struct AnimationNamesCodec : NotReadBack {
  static CSSValuePtr Parse(const bo::AnimationNameType& value);
  static std::optional<std::vector<base::AtomString>> ToComputed(const CSSApplyContext& context,
                                                                 const CSSValue& value);
};

struct IterationCountsCodec : NotReadBack {
  static CSSValuePtr Parse(const bo::AnimationIterationCountType& value);
  static std::optional<std::vector<double>> ToComputed(const CSSApplyContext& context,
                                                       const CSSValue& value);
};

// A list of keywords. The first row of the table is the initial value, which also takes the place
// of a keyword that isn't in it.
template <const auto& kRows, typename Entry>
struct KeywordList : NotReadBack {
  template <typename List>
  static CSSValuePtr Parse(const bo::Declared<List>& value) {
    if (!value.is(List::List)) return nullptr;
    CSSValues keywords;
    for (auto item : value.template get<List::List>()) {
      keywords.push_back(ParseKeyword(kRows, static_cast<size_t>(item)));
    }
    return MakeValue<CSSValueList>(std::move(keywords));
  }
  static std::optional<std::vector<Entry>> ToComputed(const CSSApplyContext&,
                                                      const CSSValue& value) {
    return ListToComputed(value, Entry(), [](const CSSValue& item) {
      return static_cast<Entry>(KeywordToComputed(kRows, item).value_or(0));
    });
  }
};

using DirectionsCodec = KeywordList<kAnimationDirection, AnimationDirection>;

// Both tell the developer that they aren't supported everywhere, and work.
struct FillModesCodec : KeywordList<kAnimationFillMode, AnimationFillMode> {
  static CSSValuePtr Parse(const bo::AnimationFillModeType& value);
};
struct PlayStatesCodec : KeywordList<kAnimationPlayState, EAnimPlayState> {
  static CSSValuePtr Parse(const bo::AnimationPlayStateType& value);
};

// Not known to the stylesheet engine.
struct CompositionsCodec : NotReadBack {
  static std::optional<std::vector<CompositeOperation>> ToComputed(const CSSApplyContext& context,
                                                                   const CSSValue& value);
};

}  // namespace tarnwell::css
