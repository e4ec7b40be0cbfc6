/*
 * Converts font families, font features, content and will-change between the stylesheet engine's
 * variants, CSS values and the data kept in a style. Parse builds the CSS value, ToComputed
 * extracts the stored data from it, and ToValue rebuilds a CSS value from that data. In lists, an
 * entry that can't be used is dropped by itself and the rest stays, so a list may well end up
 * empty without counting as a failure. What reads back can differ from what was written, since the
 * stored data keeps less than the source.
 */
#include "tarnwell/css/codecs_text.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "tarnwell/base/saturated_cast.h"

namespace tarnwell::css {

// --- Fonts ---

namespace {

// The fonts of each platform that come nearest, in the order in which they are tried.
std::span<const std::string_view> GenericFamily(bo::FontFamilyName::Tag family) {
  // The arrays are static because the returned span only points at them and has to stay valid
  // after the call.
  static constexpr std::string_view kSerif[] = {
      "Times",     "Times New Roman",      "Noto Serif",   "Songti SC",
      "Songti TC", "Hiragino Mincho ProN", "AppleMyungjo", "Apple SD Gothic Neo"};
  static constexpr std::string_view kSansSerif[] = {"Helvetica", "Roboto", "PingFang SC",
                                                    "PingFang TC"};
  static constexpr std::string_view kMonospace[] = {"Courier", "Courier New", "DroidSansMono",
                                                    "Monaco",  "Heiti SC",    "Heiti TC"};
  static constexpr std::string_view kCursive[] = {"Snell Roundhand", "Apple Chancery",
                                                  "DancingScript", "Comic Sans MS"};
  static constexpr std::string_view kFantasy[] = {"Papyrus", "Impact"};
  switch (family) {
    case bo::FontFamilyName::Serif:
      return kSerif;
    case bo::FontFamilyName::SansSerif:
      return kSansSerif;
    case bo::FontFamilyName::Monospace:
      return kMonospace;
    case bo::FontFamilyName::Cursive:
      return kCursive;
    case bo::FontFamilyName::Fantasy:
      return kFantasy;
    default:
      // A title and system-ui end up here and get no fonts from the tables.
      return {};
  }
}

}  // namespace

CSSValuePtr FontFamilyCodec::Parse(const bo::FontFamilyType& value) {
  if (!value.is(bo::FontFamily::Names)) return nullptr;
  CSSValues families;
  for (const bo::FontFamilyName& name : value.get<bo::FontFamily::Names>()) {
    if (auto* title = name.get_if<bo::FontFamilyName::Title>()) {
      families.push_back(MakeValue<CSSStringValue>(ToString(*title)));
    } else if (name.is(bo::FontFamilyName::SystemUi)) {
      // Only reported: system-ui adds no entry. If it is the only name, the result is an empty
      // list and not null.
      ReportUnsupported(Join({"[ZTSS] unsupported font-family value: ", VariantName(name)}));
    }
    // Runs for a title too, with an empty span. A title followed by monospace thus gives 7
    // entries, the title and then the 6 fonts of the table, in the order of preference.
    for (std::string_view font : GenericFamily(name.tag())) {
      families.push_back(MakeValue<CSSStringValue>(std::string(font)));
    }
  }
  return MakeValue<CSSValueList>(std::move(families));
}

std::optional<FontFamilyCodec::Families> FontFamilyCodec::ToComputed(const CSSApplyContext&,
                                                                     const CSSValue& value) {
  auto* list = value.As<CSSValueList>();
  if (!list) return std::nullopt;
  Families families;
  for (const CSSValuePtr& item : list->value) {
    auto* name = item->As<CSSStringValue>();
    // A family without a name is none.
    if (name && !name->value.empty()) families.push_back(name->value);
  }
  // May be empty, which is still a value; only something other than a list gives nothing.
  return families;
}

CSSValuePtr FontFamilyCodec::ToValue(const Families& families) {
  CSSValues list;
  for (const std::string& family : families) list.push_back(MakeValue<CSSStringValue>(family));
  return MakeValue<CSSValueList>(std::move(list));
}

CSSValuePtr FontFeaturesCodec::Parse(const bo::FontFeatureSettingsType& value) {
  using bo::FontFeatureSettings;
  if (value.is(FontFeatureSettings::Normal)) return Identifier(CSSValueID::kNormal);
  if (!value.is(FontFeatureSettings::FeatureTags)) return nullptr;
  CSSValues features;
  for (const bo::FeatureTag& feature : value.get<FontFeatureSettings::FeatureTags>()) {
    // Leaves out this one feature and keeps the others. The check has to come before the number is
    // read below, where whatever isn't I32 is taken for F32.
    if (feature.value.is(bo::Number::Calc)) {
      ReportUnsupported(
          Join({"[ZTSS] unsupported font-feature-settings calc expression:", VariantName(value)}));
      continue;
    }
    auto* integer = feature.value.get_if<bo::Number::I32>();
    const int32_t number =
        integer ? *integer : base::SaturatedCast<int32_t>(feature.value.get<bo::Number::F32>());
    features.push_back(
        MakeValue<CSSFontFeatureValue>(CSSFontFeature{ToAtom(feature.opentype_tag), number}));
  }
  return MakeValue<CSSValueList>(std::move(features));
}

std::optional<FontFeaturesCodec::Features> FontFeaturesCodec::ToComputed(const CSSApplyContext&,
                                                                         const CSSValue& value) {
  Features features;
  auto* list = value.As<CSSValueList>();
  // "normal" arrives here as an identifier, so it gives the empty features and not a failure.
  if (!list) return features;
  for (const CSSValuePtr& item : list->value) {
    auto* feature = item->As<CSSFontFeatureValue>();
    if (!feature) continue;
    // The tag has to start as 0: a name shorter than the field leaves zero bytes at its end, by
    // which ToValue finds its length. A longer name is cut to the size of the field.
    FontFeatureSetting setting{.tag = 0, .value = feature->value.value};
    const std::string tag = feature->value.tag.Utf8();
    // The bytes are copied in memory order, and ToValue copies them back the same way. The text
    // therefore survives on any machine, while the tag as a number depends on the byte order.
    std::memcpy(&setting.tag, tag.data(), std::min(tag.size(), sizeof(setting.tag)));
    features.push_back(setting);
  }
  return features;
}

CSSValuePtr FontFeaturesCodec::ToValue(const Features& features) {
  CSSValues list;
  for (const FontFeatureSetting& setting : features) {
    char tag[sizeof(setting.tag)];
    std::memcpy(tag, &setting.tag, sizeof(tag));
    // A name that fills the whole field has no terminating zero, so the search has to be bounded
    // by the size. With "ab" in the field it stops at 2.
    const std::string_view text(tag, strnlen(tag, sizeof(tag)));
    list.push_back(MakeValue<CSSFontFeatureValue>(
        CSSFontFeature{base::AtomString::FromUtf8(text), setting.value}));
  }
  return MakeValue<CSSValueList>(std::move(list));
}

// --- Others ---

CSSValuePtr ContentCodec::Parse(const bo::ContentType& value) {
  if (value.is(bo::Content::None)) return Identifier(CSSValueID::kNone);
  if (value.is(bo::Content::Normal)) return Identifier(CSSValueID::kNormal);
  if (value.is(bo::Content::Str)) {
    return MakeValue<CSSStringValue>(ToString(value.get<bo::Content::Str>()));
  }
  if (!value.is(bo::Content::Url)) return nullptr;
  ReportUnsupported("[ZTSS] unsupported content url type");
  // Unlike the unknown types above, which give null, a URL yields a value, the unset keyword.
  return UnsetKeyword();
}

std::optional<ContentCodec::Content> ContentCodec::ToComputed(const CSSApplyContext&,
                                                              const CSSValue& value) {
  // The outer optional is set and the inner one is empty: the value was understood and means no
  // text. An outer optional without a value means that the value doesn't fit.
  if (value.Is(CSSValueID::kNone) || value.Is(CSSValueID::kNormal)) return Content();
  auto* text = value.As<CSSStringValue>();
  // An empty string also sets the inner optional, which keeps it apart from "none" and "normal".
  return text ? std::optional<Content>(text->value) : std::nullopt;
}

CSSValuePtr ContentCodec::ToValue(const Content& content) {
  // Both keywords were stored as no text, so "none" reads back as "normal" too.
  return content ? MakeValue<CSSStringValue>(*content) : Identifier(CSSValueID::kNormal);
}

CSSValuePtr WillChangeCodec::Parse(const bo::WillChangeType& value) {
  using bo::WillChange;
  if (value.is(WillChange::Auto)) return Identifier(CSSValueID::kAuto);
  if (!value.is(WillChange::List)) return nullptr;
  CSSValues features;
  // Features other than these two are skipped without a report. If nothing else was listed, the
  // list is empty, ToComputed sets neither flag and ToValue reads back "auto".
  for (const bo::AnimateableFeature& feature : value.get<WillChange::List>()) {
    if (feature.is(bo::AnimateableFeature::Contents)) {
      features.push_back(Identifier(CSSValueID::kContents));
    } else if (feature.is(bo::AnimateableFeature::ScrollPosition)) {
      features.push_back(Identifier(CSSValueID::kScrollPosition));
    }
  }
  return MakeValue<CSSValueList>(std::move(features));
}

std::optional<WillChangeData> WillChangeCodec::ToComputed(const CSSApplyContext&,
                                                          const CSSValue& value) {
  if (value.Is(CSSValueID::kAuto)) return WillChangeData();
  auto* list = value.As<CSSValueList>();
  if (!list) return std::nullopt;
  // Searches the whole list for one feature, so order and duplicates don't matter and are not
  // kept.
  auto has = [&](CSSValueID feature) {
    return std::ranges::any_of(list->value, [&](const auto& item) { return item->Is(feature); });
  };
  return WillChangeData{.contents = has(CSSValueID::kContents),
                        .scroll_position = has(CSSValueID::kScrollPosition)};
}

CSSValuePtr WillChangeCodec::ToValue(const WillChangeData& will_change) {
  CSSValues features;
  // The order is fixed here: "contents, scroll-position" reads back with scroll-position first.
  if (will_change.scroll_position) features.push_back(Identifier(CSSValueID::kScrollPosition));
  if (will_change.contents) features.push_back(Identifier(CSSValueID::kContents));
  if (features.empty()) return Identifier(CSSValueID::kAuto);
  return MakeValue<CSSValueList>(std::move(features));
}

}  // namespace tarnwell::css
