#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <type_traits>

#include "css/values/keywords.h"
#include "css/values/values.h"
#include "tarnwell/css/codec_support.h"
#include "tarnwell/css/css_apply_context.h"

// Properties whose values are keywords: a table for each says which the stylesheet engine knows,
// what they are called as a value, and what a style stores.
namespace tarnwell::css {

struct KeywordRow {
  enum Direction : uint8_t {
    kParsed = 1,   // Supported in stylesheets.
    kApplied = 2,  // From a value to a style.
    kRead = 4,     // And back.
    kBothWays = kApplied | kRead,
    kAlways = kParsed | kBothWays
  };

  // The style stores the stylesheet engine's own number.
  template <typename EngineKeyword>
  constexpr KeywordRow(EngineKeyword engine, CSSValueID value, uint8_t directions = kAlways)
      : KeywordRow(engine, value, engine, directions) {}
  template <typename EngineKeyword, typename Computed>
  requires(std::is_enum_v<Computed> && !std::is_same_v<Computed, Direction>) constexpr KeywordRow(
      EngineKeyword engine, CSSValueID value, Computed computed, uint8_t directions = kAlways)
      : engine(static_cast<uint8_t>(engine)),
        value(value),
        computed(static_cast<uint8_t>(computed)),
        directions(directions) {}

  uint8_t engine;
  CSSValueID value;
  uint8_t computed;
  uint8_t directions;
};

CSSValuePtr ParseKeyword(std::span<const KeywordRow> rows, size_t engine);
std::optional<uint8_t> KeywordToComputed(std::span<const KeywordRow> rows, const CSSValue& value);
CSSValuePtr KeywordToValue(std::span<const KeywordRow> rows, uint8_t computed);

template <const auto& kRows>
struct Keyword {
  template <typename EngineKeyword>
  static CSSValuePtr Parse(const bo::Declared<EngineKeyword>& value) {
    return value.has_value() ? ParseKeyword(kRows, static_cast<size_t>(value.value_tag()))
                             : nullptr;
  }
  static std::optional<uint8_t> ToComputed(const CSSApplyContext&, const CSSValue& value) {
    return KeywordToComputed(kRows, value);
  }
  template <typename Field>
  static CSSValuePtr ToValue(const Field& field) {
    if constexpr (std::is_enum_v<Field>) {
      return KeywordToValue(kRows, static_cast<uint8_t>(field));
    } else {
      return KeywordToValue(kRows, field.byte());
    }
  }
};

// --- Tables ---

// clang-format off
inline constexpr KeywordRow kFlexDirection[] = {
    {bo::FlexDirection::Row, CSSValueID::kRow},
    {bo::FlexDirection::RowReverse, CSSValueID::kRowReverse},
    {bo::FlexDirection::Column, CSSValueID::kColumn},
    {bo::FlexDirection::ColumnReverse, CSSValueID::kColumnReverse}};
inline constexpr KeywordRow kJustifyContent[] = {
    {bo::JustifyContent::Center, CSSValueID::kCenter},
    {bo::JustifyContent::FlexStart, CSSValueID::kFlexStart},
    {bo::JustifyContent::FlexEnd, CSSValueID::kFlexEnd},
    {bo::JustifyContent::SpaceBetween, CSSValueID::kSpaceBetween},
    {bo::JustifyContent::SpaceAround, CSSValueID::kSpaceAround},
    {bo::JustifyContent::SpaceEvenly, CSSValueID::kSpaceEvenly},
    {bo::JustifyContent::Start, CSSValueID::kStart, KeywordRow::kApplied},
    {bo::JustifyContent::End, CSSValueID::kEnd, KeywordRow::kApplied},
    {bo::JustifyContent::Left, CSSValueID::kLeft, KeywordRow::kApplied},
    {bo::JustifyContent::Right, CSSValueID::kRight, KeywordRow::kApplied},
    {bo::JustifyContent::Stretch, CSSValueID::kStretch, KeywordRow::kApplied},
    {bo::JustifyContent::Baseline, CSSValueID::kBaseline, KeywordRow::kApplied}};
inline constexpr KeywordRow kAlignContent[] = {
    {bo::AlignContent::Normal, CSSValueID::kAuto},
    {bo::AlignContent::Start, CSSValueID::kStart, KeywordRow::kApplied},
    {bo::AlignContent::End, CSSValueID::kEnd, KeywordRow::kApplied},
    {bo::AlignContent::Stretch, CSSValueID::kStretch},
    {bo::AlignContent::Center, CSSValueID::kCenter},
    {bo::AlignContent::FlexStart, CSSValueID::kFlexStart},
    {bo::AlignContent::FlexEnd, CSSValueID::kFlexEnd},
    {bo::AlignContent::SpaceBetween, CSSValueID::kSpaceBetween},
    {bo::AlignContent::SpaceAround, CSSValueID::kSpaceAround},
    {bo::AlignContent::SpaceEvenly, CSSValueID::kSpaceEvenly, KeywordRow::kApplied},
    {bo::AlignContent::Baseline, CSSValueID::kBaseline, KeywordRow::kBothWays}};
inline constexpr KeywordRow kAlignItems[] = {
    {bo::AlignItems::Stretch, CSSValueID::kStretch},
    {bo::AlignItems::Normal, CSSValueID::kNormal},
    {bo::AlignItems::Center, CSSValueID::kCenter},
    {bo::AlignItems::Start, CSSValueID::kStart},
    {bo::AlignItems::End, CSSValueID::kEnd},
    {bo::AlignItems::FlexStart, CSSValueID::kFlexStart},
    {bo::AlignItems::FlexEnd, CSSValueID::kFlexEnd},
    {bo::AlignItems::SelfStart, CSSValueID::kSelfStart},
    {bo::AlignItems::SelfEnd, CSSValueID::kSelfEnd},
    {bo::AlignItems::Baseline, CSSValueID::kBaseline}};
inline constexpr KeywordRow kAlignSelf[] = {
    {bo::AlignSelf::Auto, CSSValueID::kAuto},
    {bo::AlignSelf::Normal, CSSValueID::kNormal, KeywordRow::kApplied},
    {bo::AlignSelf::Stretch, CSSValueID::kStretch},
    {bo::AlignSelf::Center, CSSValueID::kCenter},
    {bo::AlignSelf::Start, CSSValueID::kStart, KeywordRow::kApplied},
    {bo::AlignSelf::End, CSSValueID::kEnd, KeywordRow::kApplied},
    {bo::AlignSelf::SelfStart, CSSValueID::kSelfStart, KeywordRow::kApplied},
    {bo::AlignSelf::SelfEnd, CSSValueID::kSelfEnd, KeywordRow::kApplied},
    {bo::AlignSelf::FlexStart, CSSValueID::kFlexStart},
    {bo::AlignSelf::FlexEnd, CSSValueID::kFlexEnd},
    {bo::AlignSelf::Baseline, CSSValueID::kBaseline}};
inline constexpr KeywordRow kFlexWrap[] = {
    {bo::FlexWrap::NoWrap, CSSValueID::kNowrap},
    {bo::FlexWrap::Wrap, CSSValueID::kWrap},
    {bo::FlexWrap::WrapReverse, CSSValueID::kWrapReverse}};
inline constexpr KeywordRow kDisplay[] = {
    {bo::Display::None, CSSValueID::kNone},
    {bo::Display::Block, CSSValueID::kBlock},
    {bo::Display::Flex, CSSValueID::kFlex},
    {bo::Display::Inline, CSSValueID::kInline},
    {bo::Display::InlineBlock, CSSValueID::kInlineBlock},
    {bo::Display::InlineFlex, CSSValueID::kInlineFlex, KeywordRow::kParsed | KeywordRow::kApplied}};
inline constexpr KeywordRow kBoxSizing[] = {
    {bo::BoxSizing::ContentBox, CSSValueID::kContentBox},
    {bo::BoxSizing::BorderBox, CSSValueID::kBorderBox}};
inline constexpr KeywordRow kPosition[] = {
    {bo::Position::Static, CSSValueID::kStatic},
    {bo::Position::Relative, CSSValueID::kRelative},
    {bo::Position::Absolute, CSSValueID::kAbsolute},
    {bo::Position::Fixed, CSSValueID::kFixed}};
inline constexpr KeywordRow kOverflow[] = {
    {bo::Overflow::Visible, CSSValueID::kVisible, OverflowType::kVisible},
    {bo::Overflow::Hidden, CSSValueID::kHidden, OverflowType::kHidden}};
inline constexpr KeywordRow kTextOverflow[] = {
    {bo::TextOverflow::Clip, CSSValueID::kClip, TextOverflow::kClip},
    {bo::TextOverflow::Ellipsis, CSSValueID::kEllipsis, TextOverflow::kEllipsis},
    {bo::TextOverflow::Clip, CSSValueID::kFade, TextOverflow::kFade, KeywordRow::kBothWays},
    {bo::TextOverflow::Clip, CSSValueID::kVisible, TextOverflow::kVisible, KeywordRow::kRead}};
inline constexpr KeywordRow kVerticalAlign[] = {
    {bo::VerticalAlign::Baseline, CSSValueID::kBaseline, VerticalAlign::kBaseline},
    {bo::VerticalAlign::Top, CSSValueID::kTop, VerticalAlign::kTop},
    {bo::VerticalAlign::Middle, CSSValueID::kMiddle, VerticalAlign::kMiddle},
    {bo::VerticalAlign::Bottom, CSSValueID::kBottom, VerticalAlign::kBottom}};
inline constexpr KeywordRow kBorderStyle[] = {
    {bo::BorderStyle::None, CSSValueID::kNone, EBorderStyle::kNone},
    {bo::BorderStyle::Hidden, CSSValueID::kNone, EBorderStyle::kNone, KeywordRow::kParsed},
    {bo::BorderStyle::Solid, CSSValueID::kSolid, EBorderStyle::kSolid},
    {bo::BorderStyle::Dashed, CSSValueID::kDashed, EBorderStyle::kDashed},
    {bo::BorderStyle::Dotted, CSSValueID::kDotted, EBorderStyle::kDotted},
    {bo::BorderStyle::Double, CSSValueID::kDouble, EBorderStyle::kNone, KeywordRow::kParsed}};
inline constexpr KeywordRow kVisibility[] = {
    {bo::Visibility::Visible, CSSValueID::kVisible, Visibility::kVisible},
    {bo::Visibility::Hidden, CSSValueID::kHidden, Visibility::kHidden}};
inline constexpr KeywordRow kTextAlign[] = {
    {bo::TextAlign::Left, CSSValueID::kLeft},
    {bo::TextAlign::Center, CSSValueID::kCenter},
    {bo::TextAlign::Right, CSSValueID::kRight},
    {bo::TextAlign::Justify, CSSValueID::kJustify},
    {bo::TextAlign::Start, CSSValueID::kStart},
    {bo::TextAlign::End, CSSValueID::kEnd}};
inline constexpr KeywordRow kDirection[] = {
    {bo::Direction::LTR, CSSValueID::kLtr, TextDirection::kLtr},
    {bo::Direction::RTL, CSSValueID::kRtl, TextDirection::kRtl}};
inline constexpr KeywordRow kWhiteSpace[] = {
    {bo::WhiteSpace::Normal, CSSValueID::kNormal, WhiteSpaceType::kNormal},
    {bo::WhiteSpace::NoWrap, CSSValueID::kNowrap, WhiteSpaceType::kNowrap}};
inline constexpr KeywordRow kPointerEvents[] = {
    {bo::PointerEvents::Auto, CSSValueID::kAuto, PointerEvents::kAuto},
    {bo::PointerEvents::None, CSSValueID::kNone, PointerEvents::kNone}};
inline constexpr KeywordRow kFontStyle[] = {
    {bo::FontStyle::Normal, CSSValueID::kNormal, FontStyle::kNormal},
    {bo::FontStyle::Italic, CSSValueID::kItalic, FontStyle::kItalic},
    {bo::FontStyle::Oblique, CSSValueID::kOblique, FontStyle::kNormal, KeywordRow::kParsed}};
inline constexpr KeywordRow kTextDecorationLine[] = {
    {bo::TextDecorationLineItem::Underline, CSSValueID::kUnderline, TextDecorationLine::kUnderline},
    {bo::TextDecorationLineItem::Overline, CSSValueID::kOverline, TextDecorationLine::kOverline},
    {bo::TextDecorationLineItem::LineThrough, CSSValueID::kLineThrough, TextDecorationLine::kLineThrough},
    {bo::TextDecorationLineItem::Blink, CSSValueID::kBlink, TextDecorationLine::kNone, KeywordRow::kParsed},
    {bo::TextDecorationLine::None, CSSValueID::kNone, TextDecorationLine::kNone, KeywordRow::kBothWays}};
inline constexpr KeywordRow kTextDecorationStyle[] = {
    {bo::TextDecorationStyle::Solid, CSSValueID::kSolid, TextDecorationStyle::kSolid},
    {bo::TextDecorationStyle::Double, CSSValueID::kDouble, TextDecorationStyle::kDouble},
    {bo::TextDecorationStyle::Dotted, CSSValueID::kDotted, TextDecorationStyle::kDotted},
    {bo::TextDecorationStyle::Dashed, CSSValueID::kDashed, TextDecorationStyle::kDashed},
    {bo::TextDecorationStyle::Wavy, CSSValueID::kWavy, TextDecorationStyle::kWavy}};
inline constexpr KeywordRow kAnimationDirection[] = {
    {bo::AnimationDirectionItem::Normal, CSSValueID::kNormal, AnimationDirection::kNormal},
    {bo::AnimationDirectionItem::Reverse, CSSValueID::kReverse, AnimationDirection::kReverse},
    {bo::AnimationDirectionItem::Alternate, CSSValueID::kAlternate, AnimationDirection::kAlternate},
    {bo::AnimationDirectionItem::AlternateReverse, CSSValueID::kAlternateReverse, AnimationDirection::kAlternateReverse}};
inline constexpr KeywordRow kAnimationFillMode[] = {
    {bo::AnimationFillModeItem::None, CSSValueID::kNone, AnimationFillMode::kNone},
    {bo::AnimationFillModeItem::Forwards, CSSValueID::kForwards, AnimationFillMode::kForwards},
    {bo::AnimationFillModeItem::Backwards, CSSValueID::kBackwards, AnimationFillMode::kBackwards},
    {bo::AnimationFillModeItem::Both, CSSValueID::kBoth, AnimationFillMode::kBoth}};
inline constexpr KeywordRow kAnimationPlayState[] = {
    {bo::AnimationPlayStateItem::Running, CSSValueID::kRunning, EAnimPlayState::kRunning},
    {bo::AnimationPlayStateItem::Paused, CSSValueID::kPaused, EAnimPlayState::kPaused}};
// clang-format on

// --- Properties that differ in a step ---

// An unsupported alignment is a normal one, whatever a new style has.
struct AlignContentCodec : Keyword<kAlignContent> {
  static CSSValuePtr Unsupported() { return Identifier(CSSValueID::kAuto); }
};

// What isn't an ellipsis is cut off.
struct TextOverflowCodec : Keyword<kTextOverflow> {
  static CSSValuePtr Unsupported() { return Identifier(CSSValueID::kClip); }
  static constexpr std::string_view kReport = "";
};

struct FontStyleCodec : Keyword<kFontStyle> {
  static CSSValuePtr Parse(const bo::FontStyleType& value) {
    return value.has_value() ? ParseKeyword(kFontStyle, value.value_tag()) : nullptr;
  }
  static constexpr std::string_view kReport = "";
};

// One line at a time.
struct TextDecorationLineCodec : Keyword<kTextDecorationLine> {
  static CSSValuePtr Parse(const bo::TextDecorationLineType& value);
  static constexpr std::string_view kReport = "";
};

struct TextDecorationStyleCodec : Keyword<kTextDecorationStyle> {
  static constexpr std::string_view kReport = "";
};

}  // namespace tarnwell::css
