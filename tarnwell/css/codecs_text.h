#pragma once

#include <optional>
#include <string>
#include <vector>

#include "css/values/values.h"
#include "tarnwell/css/codec_support.h"
#include "tarnwell/css/css_apply_context.h"

// Values that are names and texts.
namespace tarnwell::css {

// Generic families stand for a list of fonts.
struct FontFamilyCodec {
  using Families = std::vector<std::string>;

  static CSSValuePtr Parse(const bo::FontFamilyType& value);
  static std::optional<Families> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(const Families& families);
};

struct FontFeaturesCodec {
  using Features = std::vector<FontFeatureSetting>;

  static CSSValuePtr Parse(const bo::FontFeatureSettingsType& value);
  // What isn't a list of features means none of them.
  static std::optional<Features> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(const Features& features);
  static constexpr std::string_view kReport = "[ZTSS] unsupported font-feature-settings value:";
};

// "none" and "normal" are no text, which isn't the same as an empty one.
struct ContentCodec {
  using Content = std::optional<std::string>;

  static CSSValuePtr Parse(const bo::ContentType& value);
  static std::optional<Content> ToComputed(const CSSApplyContext& context, const CSSValue& value);
  static CSSValuePtr ToValue(const Content& content);
};

struct WillChangeCodec {
  static CSSValuePtr Parse(const bo::WillChangeType& value);
  static std::optional<WillChangeData> ToComputed(const CSSApplyContext& context,
                                                  const CSSValue& value);
  static CSSValuePtr ToValue(const WillChangeData& will_change);
};

}  // namespace tarnwell::css
