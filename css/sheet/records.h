#pragma once

// A compiled stylesheet. The parser fills these records, they are stored and loaded as they are,
// and the renderer reads them in place: the order of their fields is fixed, and so is their layout.

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "css/base/array.h"
#include "css/base/string_store.h"
#include "css/base/variant.h"
#include "css/values/keywords.h"
#include "css/values/property.h"
#include "css/values/values.h"

namespace bo {

// --- Selectors ---

struct SelectorFragment;

struct SelectorRelationTypeTags {
  enum Tag : uint32_t { None, Ancestor, DirectParent, NextSibling, SubsequentSibling };
};
struct SelectorRelationType
    : SelectorRelationTypeTags,
      Variant<SelectorRelationTypeTags::Tag, Unit, Box<SelectorFragment>, Box<SelectorFragment>,
              Box<SelectorFragment>, Box<SelectorFragment>> {
  using Variant::Variant;
};

// Every (step * n + offset)-th child, counted among those that match `of` if it is given.
struct NthChildArguments {
  int32_t step;
  int32_t offset;
  Nullable<Box<Array<SelectorFragment>>> of;
};
struct NthOfTypeArguments {
  int32_t step;
  int32_t offset;
};
struct PseudoClassesTypeTags {
  enum Tag : uint32_t {
    None,
    Host,
    FirstChild,
    LastChild,
    Empty,
    NotExpr,
    OnlyChild,
    NthChild,
    NthOfType
  };
};
struct PseudoClassesType
    : PseudoClassesTypeTags,
      Variant<PseudoClassesTypeTags::Tag, Unit, Unit, Unit, Unit, Unit, Array<SelectorFragment>,
              Unit, NthChildArguments, NthOfTypeArguments> {
  using Variant::Variant;
};

template <>
inline constexpr uint32_t first_stored_tag<SelectorRelationType> = 1;
template <>
inline constexpr uint32_t first_stored_tag<PseudoClassesType> = 1;
template <>
inline constexpr uint32_t first_stored_tag<PseudoElementsType> = 1;

// One compound selector with the one to its left, if there is any: "a > b" is b related to a.
struct SelectorFragment {
  StrRef tag_name;
  StrRef id;
  Array<StrRef> classes;
  SelectorRelationType relation;
  PseudoClassesType pseudo_classes;
  PseudoElementsType pseudo_elements = PseudoElementsType::None;

  // Unlike that of other records, the last two fields may be missing (css/base/stored.h).
  ReadStatus read(StoredReader& in);
};

// The compound to the left that this one is related to; null if there is none.
inline const SelectorFragment* related(const SelectorFragment& fragment) {
  return fragment.relation.visit([&](auto index) -> const SelectorFragment* {
    if constexpr (index == SelectorRelationType::None) {
      return nullptr;
    } else {
      return &*fragment.relation.payload(index);
    }
  });
}

inline SelectorFragment* related(SelectorFragment& fragment) {
  return const_cast<SelectorFragment*>(related(std::as_const(fragment)));
}

// The alternatives of a selector list.
struct Selector {
  Array<SelectorFragment> fragments;
  uint16_t max_weight = 0;
};

// --- Media ---

struct MediaExpressionTags {
  enum Tag : uint32_t {
    Unknown,
    MediaType,
    Orientation,
    Width,
    MinWidth,
    MaxWidth,
    Height,
    MinHeight,
    MaxHeight,
    Theme
  };
};
struct MediaExpression : MediaExpressionTags,
                         Variant<MediaExpressionTags::Tag, Unit, bo::MediaType, bo::Orientation,
                                 float, float, float, float, float, float, bo::Theme> {
  using Variant::Variant;
};
struct MediaQuery {
  MediaTypeDecorator decorator = MediaTypeDecorator::None;
  Array<MediaExpression> cond;
};
// A media block. A parent stands before its children in the sheet's table.
struct Media {
  Nullable<uint64_t> parent_index;
  Array<MediaQuery> media_queries;
};
template <>
inline constexpr bool is_record_in_variant<Media> = true;

// --- Declarations and rules ---

struct ImportantBitSetTags {
  enum Tag : uint32_t { None, Array };
};
// Which declarations of a list are "!important": the first is the highest bit of the first byte,
// and the bytes run no further than the last important one.
struct ImportantBitSet : ImportantBitSetTags,
                         Variant<ImportantBitSetTags::Tag, Unit, bo::Array<uint8_t>> {
  using Variant::Variant;

  void insert(size_t index) {
    if (is(None)) *this = ImportantBitSet(Array);
    bo::Array<uint8_t>& bytes = get<Array>();
    if (index / 8 >= bytes.size()) bytes.resize(index / 8 + 1);
    bytes[index / 8] |= 0x80 >> index % 8;
  }
  bool contains(size_t index) const {
    const bo::Array<uint8_t>* bytes = get_if<Array>();
    return bytes && index / 8 < bytes->size() && ((*bytes)[index / 8] & (0x80 >> index % 8));
  }
};

struct Rule {
  Selector selector;
  Array<Property> properties;
  Nullable<uint64_t> media_index;
  ImportantBitSet important;
};

// The declarations of a style attribute.
struct InlineRule {
  Array<Property> properties;
  ImportantBitSet important;
};

// --- Keyframes and font faces ---

struct KeyFrameTags {
  enum Tag : uint32_t { From, To, Ratio };
};
struct KeyFrame : KeyFrameTags, Variant<KeyFrameTags::Tag, Unit, Unit, float> {
  using Variant::Variant;
};
struct KeyFrameRule {
  Array<KeyFrame> keyframe;
  Array<Property> properties;
};
struct KeyFrames {
  StrRef ident;
  Array<KeyFrameRule> keyframes;
};

struct FontUrl {
  Box<StrRef> url;
  Nullable<Array<StrRef>> format;
};
template <>
inline constexpr bool is_record_in_variant<FontUrl> = true;

struct FontSrcTags {
  enum Tag : uint32_t { Local, Url };
};
struct FontSrc : FontSrcTags, Variant<FontSrcTags::Tag, FontFamilyName, FontUrl> {
  using Variant::Variant;
};
struct FontFace {
  FontFamilyName font_family;
  Array<FontSrc> src;
  Nullable<FontStyleType> font_style;
  Nullable<FontWeightType> font_weight;
  Nullable<FontDisplay> font_display;
};

// --- The sheet ---

struct StyleSheetV1 {
  StrBufferPtr buf;  // every text of the sheet
  Array<StrRef> imports;
  Array<Nullable<Media>> imports_media;  // one for each import
  Array<Rule> rules;
  Array<Media> media;
  Box<StrRef> version;  // of the stored form that the sheet was written in
  Array<FontFace> font_face;
  Array<KeyFrames> keyframes;
};
struct StyleSheetTags {
  enum Tag : uint32_t { None, V1 };
};
struct StyleSheet : StyleSheetTags, Variant<StyleSheetTags::Tag, Unit, StyleSheetV1> {
  using Variant::Variant;
};

// --- Warnings ---

// Lines count from 0, columns from 1 and in UTF-16 units.
struct Warning {
  StrRef message;
  uint32_t start_line = 0;
  uint32_t start_col = 0;
  uint32_t end_line = 0;
  uint32_t end_col = 0;
};

// What a parser hook learns about the property that was just parsed.
struct ParserHooksContext {
  std::vector<Warning>* warnings;
  uint32_t start_line;
  uint32_t start_col;
  uint32_t end_line;
  uint32_t end_col;
};

// Called once for every property, before it is stored; it may change the property.
struct CParserHooks {
  void (*parsed_property)(ParserHooksContext* context, Property* property);
};

// --- Layout ---

static_assert(sizeof(SelectorFragment) == 120 && offsetof(SelectorFragment, relation) == 64 &&
              offsetof(SelectorFragment, pseudo_classes) == 80 &&
              offsetof(SelectorFragment, pseudo_elements) == 112);
static_assert(offsetof(NthChildArguments, of) == 8);
static_assert(sizeof(Rule) == 80 && offsetof(Rule, properties) == 24 &&
              offsetof(Rule, media_index) == 40 && offsetof(Rule, important) == 56);
static_assert(sizeof(Media) == 32 && sizeof(MediaQuery) == 24 && sizeof(MediaExpression) == 8);
static_assert(sizeof(KeyFrame) == 8 && sizeof(KeyFrameRule) == 32 && sizeof(KeyFrames) == 40);
static_assert(sizeof(FontFace) == 120 && offsetof(FontFace, src) == 32 &&
              offsetof(FontFace, font_display) == 112 && sizeof(FontSrc) == 40);
static_assert(sizeof(StyleSheet) == 120 && StyleSheet::payload_offset() == 8 &&
              offsetof(StyleSheetV1, rules) == 40 && offsetof(StyleSheetV1, media) == 56 &&
              offsetof(StyleSheetV1, font_face) == 80 && offsetof(StyleSheetV1, keyframes) == 96);
static_assert(sizeof(Warning) == 40);

}  // namespace bo
