/*
 * Defines the typed values that declarations carry. A value type usually pairs a Tags struct with
 * a Variant that lists one payload per tag; inheriting the Tags struct is what lets callers write
 * Length::Px. Unit stands for a tag without data, and Keywords names just the tags that do have
 * some. Larger values are built out of smaller ones, with Box where a type would otherwise contain
 * itself and Array for lists. Moving a tag changes stored data, and changing a payload can move
 * what the renderer reads, which the asserts at the end guard in part.
 */
#pragma once

// The values of CSS properties. One declaration says all about a type: the order of the tags is the
// stored order, the payloads stand in the order of the tags. Keyword values are the enums of
// css/values/keywords.h. The renderer reads values in place, hence the asserts on their layout.
//
// A property's declaration holds the value as Declared<T> (css/base/variant.h), which has a name of
// its own for each type: LengthType is Declared<Length>.

#include <array>
#include <cstddef>
#include <cstdint>

#include "css/base/array.h"
#include "css/base/string_store.h"
#include "css/base/variant.h"
#include "css/values/keyword_value.h"
#include "css/values/keywords.h"

namespace bo {

// --- Numbers, angles and lengths ---

struct CalcExpr;
// Declared early because EnvLength refers to Length, while Length contains EnvLength through
// LengthExpr.
struct Length;

struct NumberTags {
  enum Tag : uint32_t { F32, I32, Calc };
};
// The expression lies behind a Box, so a plain number stays at 16 bytes.
struct Number : NumberTags, Variant<NumberTags::Tag, float, int32_t, Box<CalcExpr>> {
  using Variant::Variant;
  // Needed because the two constructors below suppress the implicit default constructor, and
  // `using Variant::Variant` doesn't bring one in.
  Number() = default;
  // The C++ type picks the tag: Number(2.0f) is an F32, Number(2) an I32.
  explicit Number(float value) : Variant(as<F32>, value) {}
  explicit Number(int32_t value) : Variant(as<I32>, value) {}
};

struct AngleTags {
  enum Tag : uint32_t { Deg, Grad, Rad, Turn, Calc };
};
struct Angle : AngleTags, Variant<AngleTags::Tag, float, float, float, float, Box<CalcExpr>> {
  using Variant::Variant;
};

// The parts of env(name, fallback). The fallback may be any Length, even another env(), hence the
// Box.
struct EnvLength {
  StrRef name;
  Box<Length> fallback;
};
struct LengthExprTags {
  enum Tag : uint32_t { Invalid, Env, Calc };
};
// EnvLength sets the size: 24 bytes of name and 8 of pointer, with 8 for the tag and its padding,
// make 40.
struct LengthExpr : LengthExprTags, Variant<LengthExprTags::Tag, Unit, EnvLength, Box<CalcExpr>> {
  using Variant::Variant;
};

// Ratio is a percentage as a fraction: 50% is 0.5.
struct LengthTags {
  // The order is the stored one, which is why Vmin and Vmax follow Expr instead of standing beside
  // Vw and Vh: putting a tag in the middle would renumber those after it.
  enum Tag : uint32_t { Undefined, Auto, Px, Vw, Vh, Rem, Rpx, Em, Ratio, Expr, Vmin, Vmax };
};
// The payloads must keep step with the twelve tags; LengthExpr is the tenth, as Expr is. It lies
// in place, so even a plain 3px takes 48 bytes.
struct Length : LengthTags,
                Variant<LengthTags::Tag, Unit, Unit, float, float, float, float, float, float,
                        float, LengthExpr, float, float> {
  using Variant::Variant;
};

// The sides can't be swapped: Sub and Div depend on which is left.
struct CalcOperands {
  Box<CalcExpr> left;
  Box<CalcExpr> right;
};
struct CalcExprTags {
  enum Tag : uint32_t { Length, Number, Angle, Plus, Sub, Mul, Div };
};
// A tree whose leaves are Length, Number and Angle and whose inner nodes are the four operators.
// calc(100% - 2 * 10px) is Sub with Length 100% on the left and Mul of Number 2 and Length 10px on
// the right. Precedence lies in the shape of the tree, so there is no node for brackets.
struct CalcExpr : CalcExprTags,
                  Variant<CalcExprTags::Tag, Box<Length>, Box<Number>, Box<Angle>, CalcOperands,
                          CalcOperands, CalcOperands, CalcOperands> {
  using Variant::Variant;
};

struct AngleOrPercentageTags {
  enum Tag : uint32_t { Angle, Percentage };
};
struct AngleOrPercentage : AngleOrPercentageTags,
                           Variant<AngleOrPercentageTags::Tag, Angle, float> {
  using Variant::Variant;
};

struct Lengths2 {
  Length x;
  Length y;
};
struct Lengths3 {
  Length x;
  Length y;
  Length z;
};

// --- Colours ---

struct Rgba {
  // Red is the first byte in memory. With four single bytes there is no padding, and Color fits in
  // 8 bytes with its tag.
  uint8_t red;
  uint8_t green;
  uint8_t blue;
  uint8_t alpha;
};
struct ColorTags {
  enum Tag : uint32_t { Undefined, CurrentColor, Specified };
};
// CurrentColor carries no channels, because CSS takes them from the element's `color`. Read an
// Rgba only when the tag is Specified.
struct Color : ColorTags, Variant<ColorTags::Tag, Unit, Unit, Rgba> {
  using Variant::Variant;
};

// --- Boxes ---

struct ZIndexTags {
  enum Tag : uint32_t { Auto, Num };
};
// Num holds a Number, so the index may be an integer, a float or a calc() that is still to be
// worked out.
struct ZIndex : ZIndexTags, Variant<ZIndexTags::Tag, Unit, Number> {
  using Variant::Variant;
};

// Both sides are kept and nothing is divided: 16 / 9 stays 16 and 9. Code that divides them has to
// deal with a height of 0 itself.
struct WidthToHeight {
  Number width;
  Number height;
};
struct AspectRatioTags {
  enum Tag : uint32_t { Auto, Ratio };
};
struct AspectRatio : AspectRatioTags, Variant<AspectRatioTags::Tag, Unit, WidthToHeight> {
  using Variant::Variant;
};

struct ContainTags {
  enum Tag : uint32_t { None, Strict, Content, Multiple };
};
// Strict and Content stay words of their own and aren't expanded into the keywords they imply in
// CSS. `contain: size paint` is Multiple with Size and Paint.
struct Contain : ContainTags, Variant<ContainTags::Tag, Unit, Unit, Unit, Array<ContainKeyword>> {
  using Variant::Variant;
};

struct ContentTags {
  enum Tag : uint32_t { None, Normal, Str, Url };
};
// Str and Url both hold a StrRef; the tag alone tells text from an address.
struct Content : ContentTags, Variant<ContentTags::Tag, Unit, Unit, StrRef, StrRef> {
  using Variant::Variant;
};

// Horizontal radius, then vertical.
struct BorderRadiusTags {
  enum Tag : uint32_t { Pos };
};
// Two Lengths are 96 bytes, more than the 56 that a Property keeps in place, so property.h puts
// this value behind a Box.
struct BorderRadius : BorderRadiusTags, Variant<BorderRadiusTags::Tag, Lengths2> {
  using Variant::Variant;
};

// Tags of the many values that are a list, alone or beside a keyword.
struct ListTags {
  enum Tag : uint32_t { List };
};
// List is 1 here and in AutoOrListTags but 0 in ListTags, so a raw tag number can't be compared
// across these types.
struct NoneOrListTags {
  enum Tag : uint32_t { None, List };
};
struct AutoOrListTags {
  enum Tag : uint32_t { Auto, List };
};

// One part of a shadow; a shadow holds them in the order in which they were written.
struct ShadowItemTypeTags {
  enum Tag : uint32_t { Inset, OffsetX, OffsetY, BlurRadius, SpreadRadius, Color };
};
// `inset 2px 3px red` is four items: Inset, OffsetX 2px, OffsetY 3px and Color red. A part that
// wasn't written has no item, so a reader must go by tags and not by index. bo::Color is the type;
// plain Color is also the name of a tag.
struct ShadowItemType
    : ShadowItemTypeTags,
      Variant<ShadowItemTypeTags::Tag, Unit, Length, Length, Length, Length, bo::Color> {
  using Variant::Variant;
};
struct BoxShadowItem : ListTags, Variant<ListTags::Tag, Array<ShadowItemType>> {
  using Variant::Variant;
};
// Lists within a list: the outer one has an entry for each shadow, the inner one the parts of that
// shadow.
struct BoxShadow : NoneOrListTags, Variant<NoneOrListTags::Tag, Unit, Array<BoxShadowItem>> {
  using Variant::Variant;
};

// --- Filters and transforms ---

struct DropShadow : ListTags, Variant<ListTags::Tag, Array<ShadowItemType>> {
  using Variant::Variant;
};
struct FilterFuncTags {
  enum Tag : uint32_t {
    Url,
    Blur,
    Brightness,
    Contrast,
    DropShadow,
    Grayscale,
    HueRotate,
    Invert,
    Opacity,
    Saturate,
    Sepia
  };
};
// Amounts such as that of Brightness are held as a Length, whose Ratio form can express 50% as
// 0.5. HueRotate has an Angle, and DropShadow a list of the same parts as a box shadow.
struct FilterFunc : FilterFuncTags,
                    Variant<FilterFuncTags::Tag, StrRef, Length, Length, Length, bo::DropShadow,
                            Length, Angle, Length, Length, Length, Length> {
  using Variant::Variant;
};
struct Filter : NoneOrListTags, Variant<NoneOrListTags::Tag, Unit, Array<FilterFunc>> {
  using Variant::Variant;
};
// The same shape as Filter but a separate type, so FilterType and BackdropFilterType are different
// types too.
struct BackdropFilter : NoneOrListTags, Variant<NoneOrListTags::Tag, Unit, Array<FilterFunc>> {
  using Variant::Variant;
};

// The axis is a direction, not a point, and isn't normalised here: (0, 0, 1) and (0, 0, 2)
// describe the same axis.
struct RotateAroundAxis {
  float x;
  float y;
  float z;
  Angle angle;
};
struct SkewAngles {
  Angle x;
  Angle y;
};
struct TransformItemTags {
  enum Tag : uint32_t {
    None,
    Matrix,
    Matrix3D,
    Translate2D,
    Translate3D,
    Scale2D,
    Scale3D,
    Rotate2D,
    Rotate3D,
    Skew,
    Perspective
  };
};
// Payloads lie in place, so the largest sets the size of all items: Lengths3 takes 3 * 48 = 144
// bytes, more than the 64 of a Matrix3D. The two matrices differ in their number of floats, 6 and
// 16.
struct TransformItem : TransformItemTags,
                       Variant<TransformItemTags::Tag, Unit, std::array<float, 6>,
                               std::array<float, 16>, Lengths2, Lengths3, std::array<float, 2>,
                               std::array<float, 3>, Angle, RotateAroundAxis, SkewAngles, Length> {
  using Variant::Variant;
};
struct TransformTags {
  enum Tag : uint32_t { Series };
};
// The order of the items is part of the value: a translation before a rotation gives another
// result than one after it.
struct Transform : TransformTags, Variant<TransformTags::Tag, Array<TransformItem>> {
  using Variant::Variant;
};

struct TransformOriginTags {
  enum Tag : uint32_t { LengthTuple, Left, Right, Center, Bottom, Top, Length };
};
// Only LengthTuple and Length carry data; the five edge words are bare tags. The tuple has x, y
// and z, and with its 144 bytes it makes a Property keep this value behind a Box.
struct TransformOrigin
    : TransformOriginTags,
      Keywords<TransformOriginTags::Tag, With<TransformOriginTags::LengthTuple, Lengths3>,
               With<TransformOriginTags::Length, bo::Length>> {
  using Variant::Variant;
};

// --- Images, backgrounds and masks ---

struct ColorAtLength {
  Color color;
  Length position;
};
struct ColorAtAngle {
  Color color;
  AngleOrPercentage position;
};
struct GradientColorItemTags {
  enum Tag : uint32_t { ColorHint, SimpleColorHint, AngleOrPercentageColorHint };
};
// `red 20%` is a ColorAtLength with Ratio 0.2, `red` alone a plain Color, and `red 90deg` a
// ColorAtAngle. The second has no position, so whoever draws the gradient has to work one out from
// its neighbours.
struct GradientColorItem : GradientColorItemTags,
                           Variant<GradientColorItemTags::Tag, ColorAtLength, Color, ColorAtAngle> {
  using Variant::Variant;
};

struct GradientSizeTags {
  enum Tag : uint32_t { FarthestCorner, ClosestSide, ClosestCorner, FarthestSide, Len };
};
// The four words depend on the box and the centre and so hold no numbers; Len has the horizontal
// and the vertical size. Lengths2 makes it 8 + 96 = 104 bytes, which the offsets asserted for
// RadialGradientItem rely on.
struct GradientSize : GradientSizeTags,
                      Variant<GradientSizeTags::Tag, Unit, Unit, Unit, Unit, Lengths2> {
  using Variant::Variant;
};
struct GradientPositionTags {
  enum Tag : uint32_t { Pos };
};
struct GradientPosition : GradientPositionTags, Variant<GradientPositionTags::Tag, Lengths2> {
  using Variant::Variant;
};

struct LinearGradientItem {
  Angle angle;
  Array<GradientColorItem> items;
};
// The renderer depends on the order of these fields: see the offsets asserted at the end.
struct RadialGradientItem {
  GradientShape shape;
  GradientSize size;
  GradientPosition position;
  Array<GradientColorItem> items;
};
struct ConicGradientItem {
  Angle angle;
  GradientPosition position;
  Array<GradientColorItem> items;
};
// Has to stand before the Variant below: a specialisation that follows the first use of the
// general template is an error in C++.
template <>
inline constexpr bool is_record_in_variant<ConicGradientItem> = true;

struct BackgroundImageGradientItemTags {
  enum Tag : uint32_t { LinearGradient, RadialGradient, ConicGradient };
};
struct BackgroundImageGradientItem
    : BackgroundImageGradientItemTags,
      Variant<BackgroundImageGradientItemTags::Tag, LinearGradientItem, RadialGradientItem,
              ConicGradientItem> {
  using Variant::Variant;
};

struct NoneOrUrlTags {
  enum Tag : uint32_t { None, Url };
};
struct ImageSource : NoneOrUrlTags, Variant<NoneOrUrlTags::Tag, Unit, StrRef> {
  using Variant::Variant;
};
// The source has an empty form, None, but `tags` has none: its zero is LTR.
struct ImageFunction {
  ImageTags tags;
  ImageSource source;
  Color color;
};
struct BackgroundImageItemTags {
  enum Tag : uint32_t { None, Url, Gradient, Image, Element };
};
// Url and Element both hold a StrRef, so only the tag tells them apart. The gradient payload makes
// an item 248 bytes, also for a layer that is just a URL.
struct BackgroundImageItem : BackgroundImageItemTags,
                             Variant<BackgroundImageItemTags::Tag, Unit, StrRef,
                                     BackgroundImageGradientItem, ImageFunction, StrRef> {
  using Variant::Variant;
};
// There is no None beside the list: `background-image: none` is a list whose one item is None, and
// a layer without an image keeps its place among the others.
struct BackgroundImage : ListTags, Variant<ListTags::Tag, Array<BackgroundImageItem>> {
  using Variant::Variant;
};

struct BackgroundSizeItemTags {
  enum Tag : uint32_t { Auto, Length, Cover, Contain };
};
// Auto here covers both axes. For `10px auto` the tag is Length, with Px 10 as x and Length::Auto
// as y.
struct BackgroundSizeItem : BackgroundSizeItemTags,
                            Variant<BackgroundSizeItemTags::Tag, Unit, Lengths2, Unit, Unit> {
  using Variant::Variant;
};
struct BackgroundSize : ListTags, Variant<ListTags::Tag, Array<BackgroundSizeItem>> {
  using Variant::Variant;
};

// An edge and the offset from it.
struct BackgroundPositionValueTags {
  enum Tag : uint32_t { Top, Bottom, Left, Right };
};
// The tag gives the edge, and with it the axis and the direction of the offset: `right 10px` is
// Right with Px 10, measured leftwards.
struct BackgroundPositionValue
    : BackgroundPositionValueTags,
      Variant<BackgroundPositionValueTags::Tag, Length, Length, Length, Length> {
  using Variant::Variant;
};
// The types don't stop a Top from landing in `horizontal`; whoever builds the pair keeps the
// order, as one_position() does with Left, then Top.
struct PositionPair {
  BackgroundPositionValue horizontal;
  BackgroundPositionValue vertical;
};
struct BackgroundPositionItemTags {
  enum Tag : uint32_t { Pos, Value };
};
// Pos places both axes, Value a single one. In initial_values.h one_position() makes the first
// form and one_edge() the second.
struct BackgroundPositionItem
    : BackgroundPositionItemTags,
      Variant<BackgroundPositionItemTags::Tag, PositionPair, BackgroundPositionValue> {
  using Variant::Variant;
};
struct BackgroundPosition : ListTags, Variant<ListTags::Tag, Array<BackgroundPositionItem>> {
  using Variant::Variant;
};

// The one-word forms of CSS have no tag here; they are written out as pairs: `repeat-x` is Repeat,
// NoRepeat.
struct RepeatPair {
  BackgroundRepeatValue horizontal;
  BackgroundRepeatValue vertical;
};
struct BackgroundRepeatItemTags {
  enum Tag : uint32_t { Pos };
};
struct BackgroundRepeatItem : BackgroundRepeatItemTags,
                              Variant<BackgroundRepeatItemTags::Tag, RepeatPair> {
  using Variant::Variant;
};
struct BackgroundRepeat : ListTags, Variant<ListTags::Tag, Array<BackgroundRepeatItem>> {
  using Variant::Variant;
};

// As with clip, origin and mask mode below, CSS matches entries to image layers by index and
// repeats a list that is too short. The lengths aren't compared here.
struct BackgroundAttachment : ListTags, Variant<ListTags::Tag, Array<BackgroundAttachmentItem>> {
  using Variant::Variant;
};
struct BackgroundClip : ListTags, Variant<ListTags::Tag, Array<BackgroundClipItem>> {
  using Variant::Variant;
};
struct BackgroundOrigin : ListTags, Variant<ListTags::Tag, Array<BackgroundOriginItem>> {
  using Variant::Variant;
};
struct MaskMode : ListTags, Variant<ListTags::Tag, Array<MaskModeItem>> {
  using Variant::Variant;
};

// --- Transitions and animations ---

struct TransitionProperty : ListTags, Variant<ListTags::Tag, Array<TransitionPropertyItem>> {
  using Variant::Variant;
};

// CSS asks for a positive count, but a signed integer can hold others, and nothing here checks it.
struct StepsTiming {
  int32_t count;
  StepPosition position;
};
// The two inner control points; CSS fixes the ends at (0, 0) and (1, 1). `ease` would be 0.25,
// 0.1, 0.25, 1.
struct CubicBezierTiming {
  float x1;
  float y1;
  float x2;
  float y2;
};
struct TransitionTimingFnItemTags {
  enum Tag : uint32_t {
    Linear,
    Ease,
    EaseIn,
    EaseOut,
    EaseInOut,
    StepStart,
    StepEnd,
    Steps,
    CubicBezier
  };
};
// Words keep their own tags even where CSS defines them by a function: StepStart isn't turned into
// Steps with count 1, so code that runs the timing has to handle both. No payload holds a pointer,
// so an item is 4 + 16 = 20 bytes.
struct TransitionTimingFnItem
    : TransitionTimingFnItemTags,
      Keywords<TransitionTimingFnItemTags::Tag,
               With<TransitionTimingFnItemTags::Steps, StepsTiming>,
               With<TransitionTimingFnItemTags::CubicBezier, CubicBezierTiming>> {
  using Variant::Variant;
};
struct TransitionTimingFn : ListTags, Variant<ListTags::Tag, Array<TransitionTimingFnItem>> {
  using Variant::Variant;
};

// Milliseconds: durations are a List, delays, which may be negative, a ListI32.
struct TransitionTimeTags {
  enum Tag : uint32_t { List, ListI32 };
};
// 1.5s is 1500 in either form, but a delay of -0.5s, which is -500, fits ListI32 alone. Check the
// tag before choosing the element type.
struct TransitionTime : TransitionTimeTags,
                        Variant<TransitionTimeTags::Tag, Array<uint32_t>, Array<int32_t>> {
  using Variant::Variant;
};

struct AnimationIterationCountItemTags {
  enum Tag : uint32_t { Number, Infinite };
};
// A float, as CSS allows 2.5 rounds. Infinite is a tag of its own, so no special number has to
// stand for it.
struct AnimationIterationCountItem : AnimationIterationCountItemTags,
                                     Variant<AnimationIterationCountItemTags::Tag, float, Unit> {
  using Variant::Variant;
};
struct AnimationIterationCount : ListTags,
                                 Variant<ListTags::Tag, Array<AnimationIterationCountItem>> {
  using Variant::Variant;
};
// This list, like the fill modes and play states below, is matched with the animation names by
// index in CSS.
struct AnimationDirection : ListTags, Variant<ListTags::Tag, Array<AnimationDirectionItem>> {
  using Variant::Variant;
};
struct AnimationFillMode : ListTags, Variant<ListTags::Tag, Array<AnimationFillModeItem>> {
  using Variant::Variant;
};
struct AnimationPlayState : ListTags, Variant<ListTags::Tag, Array<AnimationPlayStateItem>> {
  using Variant::Variant;
};

struct AnimationNameItemTags {
  enum Tag : uint32_t { None, CustomIdent };
};
// None is an item like any other: in `none, fade` the name fade stays at index 1, where the
// entries of the other animation lists expect it.
struct AnimationNameItem : AnimationNameItemTags,
                           Variant<AnimationNameItemTags::Tag, Unit, StrRef> {
  using Variant::Variant;
};
struct AnimationName : ListTags, Variant<ListTags::Tag, Array<AnimationNameItem>> {
  using Variant::Variant;
};

struct AnimateableFeatureTags {
  enum Tag : uint32_t { Contents, ScrollPosition, CustomIdent };
};
// Property names go into CustomIdent: `will-change: transform, contents` is CustomIdent
// "transform", then Contents.
struct AnimateableFeature : AnimateableFeatureTags,
                            Variant<AnimateableFeatureTags::Tag, Unit, Unit, StrRef> {
  using Variant::Variant;
};
struct WillChange : AutoOrListTags, Variant<AutoOrListTags::Tag, Unit, Array<AnimateableFeature>> {
  using Variant::Variant;
};

// --- Fonts and text ---

struct FontWeightTags {
  enum Tag : uint32_t { Normal, Bold, Bolder, Lighter, Num };
};
// Bold and Num 700 mean the same weight in CSS but have different tags. Bolder and Lighter can't
// become numbers here, as they depend on the parent's weight.
struct FontWeight : FontWeightTags, Variant<FontWeightTags::Tag, Unit, Unit, Unit, Unit, Number> {
  using Variant::Variant;
};

struct FontStyleTags {
  enum Tag : uint32_t { Normal, Italic, Oblique };
};
// Oblique comes with an Angle in any case, so a bare `oblique` needs one filled in by whoever
// builds the value.
struct FontStyle : FontStyleTags, Variant<FontStyleTags::Tag, Unit, Unit, Angle> {
  using Variant::Variant;
};

struct FontFamilyNameTags {
  enum Tag : uint32_t { Serif, SansSerif, Monospace, Cursive, Fantasy, Title, SystemUi };
};
// Title is the one tag with data, the name of a particular family; the others are generic
// families.
struct FontFamilyName : FontFamilyNameTags,
                        Keywords<FontFamilyNameTags::Tag, With<FontFamilyNameTags::Title, StrRef>> {
  using Variant::Variant;
};
struct FontFamilyTags {
  enum Tag : uint32_t { Names };
};
// The order counts: CSS tries the families from first to last.
struct FontFamily : FontFamilyTags, Variant<FontFamilyTags::Tag, Array<FontFamilyName>> {
  using Variant::Variant;
};

struct FeatureTag {
  StrRef opentype_tag;
  Number value;
};
struct FontFeatureSettingsTags {
  enum Tag : uint32_t { Normal, FeatureTags };
};
struct FontFeatureSettings : FontFeatureSettingsTags,
                             Variant<FontFeatureSettingsTags::Tag, Unit, Array<FeatureTag>> {
  using Variant::Variant;
};

struct LineHeightTags {
  enum Tag : uint32_t { Normal, Length, Num };
};
// Num and Length can't be merged: in CSS a child inherits the factor 1.5 itself and applies it to
// its own font size, but inherits the computed length of 1.5em.
struct LineHeight : LineHeightTags, Variant<LineHeightTags::Tag, Unit, bo::Length, Number> {
  using Variant::Variant;
};

struct NormalOrLengthTags {
  enum Tag : uint32_t { Normal, Length };
};
// Normal is kept apart from a length of 0, though both may look the same on screen.
struct LetterSpacing : NormalOrLengthTags, Variant<NormalOrLengthTags::Tag, Unit, bo::Length> {
  using Variant::Variant;
};
struct WordSpacing : NormalOrLengthTags, Variant<NormalOrLengthTags::Tag, Unit, bo::Length> {
  using Variant::Variant;
};

// Unlike a box shadow, the parts have fixed fields, so they are found by name and not by tag.
// Three Lengths and a Color make 3 * 48 + 8 = 152 bytes.
struct TextShadowParts {
  Length offset_x;
  Length offset_y;
  Length blur_radius;
  Color color;
};
struct TextShadowItemTags {
  enum Tag : uint32_t { TextShadowValue };
};
struct TextShadowItem : TextShadowItemTags, Variant<TextShadowItemTags::Tag, TextShadowParts> {
  using Variant::Variant;
};
struct TextShadow : NoneOrListTags, Variant<NoneOrListTags::Tag, Unit, Array<TextShadowItem>> {
  using Variant::Variant;
};

struct TextDecorationLineTags {
  enum Tag : uint32_t { None, SpellingError, GrammarError, List };
};
// `underline overline` is a List of Underline and Overline. None, SpellingError and GrammarError
// stand alone and can't be combined with lines.
struct TextDecorationLine
    : TextDecorationLineTags,
      Variant<TextDecorationLineTags::Tag, Unit, Unit, Unit, Array<TextDecorationLineItem>> {
  using Variant::Variant;
};

struct TextDecorationThicknessTags {
  enum Tag : uint32_t { Auto, FromFont, Length };
};
// FromFont holds no number, since the thickness is taken from the font's own data.
struct TextDecorationThickness : TextDecorationThicknessTags,
                                 Variant<TextDecorationThicknessTags::Tag, Unit, Unit, bo::Length> {
  using Variant::Variant;
};

struct ListStyleTypeTags {
  enum Tag : uint32_t {
    Disc,
    None,
    Circle,
    Square,
    Decimal,
    CjkDecimal,
    DecimalLeadingZero,
    LowerRoman,
    UpperRoman,
    LowerGreek,
    LowerAlpha,
    LowerLatin,
    UpperAlpha,
    UpperLatin,
    Armenian,
    Georgian,
    CustomIdent
  };
};
// Zero is Disc and None is 1, so a test against zero doesn't find `list-style-type: none`.
// LowerAlpha and LowerLatin number alike in CSS but are separate tags, as are UpperAlpha and
// UpperLatin.
struct ListStyleType
    : ListStyleTypeTags,
      Keywords<ListStyleTypeTags::Tag, With<ListStyleTypeTags::CustomIdent, StrRef>> {
  using Variant::Variant;
};
struct ListStyleImage : NoneOrUrlTags, Variant<NoneOrUrlTags::Tag, Unit, StrRef> {
  using Variant::Variant;
};

// --- Custom properties ---

struct NameAndText {
  StrRef name;
  StrRef text;
};
struct CustomPropertyTags {
  enum Tag : uint32_t { None, Expr };
};
// The value stays text: which type it must have is known only where a var() puts it into some
// property.
struct CustomProperty : CustomPropertyTags, Variant<CustomPropertyTags::Tag, Unit, NameAndText> {
  using Variant::Variant;
};

// --- Declared values ---

using AnimationFillModeType = Declared<AnimationFillMode>;
using AnimationIterationCountType = Declared<AnimationIterationCount>;
using AnimationNameType = Declared<AnimationName>;
using AnimationPlayStateType = Declared<AnimationPlayState>;
using AspectRatioType = Declared<AspectRatio>;
using BackdropFilterType = Declared<BackdropFilter>;
using BackgroundImageType = Declared<BackgroundImage>;
using BackgroundPositionType = Declared<BackgroundPosition>;
using BackgroundRepeatType = Declared<BackgroundRepeat>;
using BackgroundSizeType = Declared<BackgroundSize>;
using BorderRadiusType = Declared<BorderRadius>;
using BorderStyleType = Declared<BorderStyle>;
using BoxShadowType = Declared<BoxShadow>;
using ColorType = Declared<Color>;
using ContentType = Declared<Content>;
using CustomPropertyType = Declared<CustomProperty>;
using DirectionType = Declared<Direction>;
using DisplayType = Declared<Display>;
using FilterType = Declared<Filter>;
using FontFamilyType = Declared<FontFamily>;
using FontFeatureSettingsType = Declared<FontFeatureSettings>;
using FontStyleType = Declared<FontStyle>;
using FontWeightType = Declared<FontWeight>;
using LengthType = Declared<Length>;
using LetterSpacingType = Declared<LetterSpacing>;
using LineHeightType = Declared<LineHeight>;
using NumberType = Declared<Number>;
using OverflowType = Declared<Overflow>;
using TextDecorationLineType = Declared<TextDecorationLine>;
using TextDecorationThicknessType = Declared<TextDecorationThickness>;
using TextShadowType = Declared<TextShadow>;
using TransformOriginType = Declared<TransformOrigin>;
using TransformType = Declared<Transform>;
using TransitionPropertyType = Declared<TransitionProperty>;
using TransitionTimeType = Declared<TransitionTime>;
using TransitionTimingFnType = Declared<TransitionTimingFn>;
using WhiteSpaceType = Declared<WhiteSpace>;
using WillChangeType = Declared<WillChange>;
using WordSpacingType = Declared<WordSpacing>;
using ZIndexType = Declared<ZIndex>;

// --- Layout ---

static_assert(kBOFirstKeywordTag == kCommonCount);
static_assert(sizeof(Array<int>) == 16);
static_assert(sizeof(Number) == 16 && sizeof(Angle) == 16 && sizeof(Color) == 8);
// 8 bytes for tag and padding are added at both levels: 8 + 32 = 40 for the expression, 8 + 40 =
// 48 for the length.
static_assert(sizeof(LengthExpr) == 40 && sizeof(Length) == 48);
static_assert(Length::payload_offset() == 8 && Color::payload_offset() == 4);
// The payload of a Color starts at byte 4, that of a ColorType at byte 8, so the bytes of one
// can't be copied over the other.
static_assert(ColorType::payload_offset() == 8 && DisplayType::payload_offset() == 8);
// DisplayType has the size of BOKeywordValue with 8-byte pointers: 8 + 2 * 8 = 24. Declaring a
// Length adds nothing to its 48 bytes.
static_assert(sizeof(DisplayType) == 24 && sizeof(ColorType) == 24 && sizeof(LengthType) == 48);
static_assert(sizeof(ShadowItemType) == 56 && sizeof(BoxShadowItem) == 24);
static_assert(sizeof(TextShadowItem) == 160);
// ColorAtLength is 8 + 48 = 56, and 64 with the tag. The radial gradient is the largest of the
// three: 216 + 16 = 232, and 240 with the tag.
static_assert(sizeof(GradientColorItem) == 64 && sizeof(BackgroundImageGradientItem) == 240);
// The shape takes 4 bytes and 4 of padding, then size and position 104 each: 8 + 104 = 112, 112 +
// 104 = 216.
static_assert(offsetof(RadialGradientItem, size) == 8 &&
              offsetof(RadialGradientItem, position) == 112 &&
              offsetof(RadialGradientItem, items) == 216);
// An Angle of 16 bytes, then a position of 104: 16 + 104 = 120.
static_assert(offsetof(ConicGradientItem, position) == 16 &&
              offsetof(ConicGradientItem, items) == 120);
static_assert(sizeof(BackgroundImageItem) == 248);
static_assert(sizeof(TransitionTimingFnItem) == 20 && sizeof(AnimationNameItem) == 32);
static_assert(sizeof(AnimationIterationCountItem) == 8);

}  // namespace bo
