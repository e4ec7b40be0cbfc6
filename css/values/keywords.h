/*
 * Numbers the keywords from 0 in the order they are written. Some enums are the whole value of a
 * property, others are elements of the lists and records in values.h. keyword_text.h makes the CSS
 * words out of the enumerator names, so renaming one changes its text just as moving one changes
 * its number. Equal names in two enums often have different numbers, so convert between enums by
 * name and not by a cast.
 */
#pragma once

// The keyword values of CSS properties as plain enums. The order of the enumerators is part of the
// stored form and of the interfaces to the layout engine and the renderer: add new ones at the end.
// A declared keyword (css/values/values.h) carries the enumerator's value plus 6 as its tag.

#include <cstdint>

namespace bo {

// Flex is 2 here and has tag 2 + 6 = 8 as a declared value. Zero is None and isn't a default:
// initial values come from the property table.
enum class Display : uint32_t {
  None,
  Block,
  Flex,
  Inline,
  InlineBlock,
  Grid,
  FlowRoot,
  InlineFlex
};
enum class Position : uint32_t { Static, Relative, Absolute, Fixed, Sticky };
enum class Overflow : uint32_t { Visible, Hidden, Auto, Scroll };
enum class OverflowWrap : uint32_t { Normal, BreakWord };
// ZtRoot is spelled "root", by an exception in css_word().
enum class PointerEvents : uint32_t { Auto, None, ZtRoot };
enum class ZtEngineTouchEvent : uint32_t { Gesture, Click, None };
enum class Visibility : uint32_t { Visible, Hidden, Collapse };
enum class Float : uint32_t { None, Left, Right, InlineStart, InlineEnd };
enum class Resize : uint32_t { None, Both, Horizontal, Vertical, Block, Inline };
// ContentBox is 0 here, but 2 in BackgroundClipItem and BackgroundOriginItem.
enum class BoxSizing : uint32_t { ContentBox, PaddingBox, BorderBox };
enum class BorderStyle : uint32_t {
  None,
  Solid,
  Dotted,
  Dashed,
  Hidden,
  Double,
  Groove,
  Ridge,
  Inset,
  Outset
};
enum class Scrollbar : uint32_t { Auto, Hidden, AutoHide, AlwaysShow };

// Flex and grid boxes.
enum class FlexDirection : uint32_t { Row, RowReverse, Column, ColumnReverse };
enum class FlexWrap : uint32_t { NoWrap, Wrap, WrapReverse };
// Not the order of AlignSelf: Stretch is 0 here and 2 there, FlexStart 5 here and 8 there. An
// `align-self: auto` that takes the parent's value needs a mapping by name.
enum class AlignItems : uint32_t {
  Stretch,
  Normal,
  Center,
  Start,
  End,
  FlexStart,
  FlexEnd,
  SelfStart,
  SelfEnd,
  Baseline
};
enum class AlignSelf : uint32_t {
  Auto,
  Normal,
  Stretch,
  Center,
  Start,
  End,
  SelfStart,
  SelfEnd,
  FlexStart,
  FlexEnd,
  Baseline
};
// Center is 4 and FlexStart 5 here; in JustifyContent they are 0 and 1.
enum class AlignContent : uint32_t {
  Normal,
  Start,
  End,
  Stretch,
  Center,
  FlexStart,
  FlexEnd,
  SpaceBetween,
  SpaceAround,
  SpaceEvenly,
  Baseline
};
enum class JustifyContent : uint32_t {
  Center,
  FlexStart,
  FlexEnd,
  SpaceBetween,
  SpaceAround,
  SpaceEvenly,
  Start,
  End,
  Left,
  Right,
  Stretch,
  Baseline
};
enum class JustifyItems : uint32_t {
  Stretch,
  Center,
  Start,
  End,
  FlexStart,
  FlexEnd,
  SelfStart,
  SelfEnd,
  Left,
  Right
};

// Text.
enum class Direction : uint32_t { Auto, LTR, RTL };
enum class WritingMode : uint32_t { HorizontalTb, VerticalLr, VerticalRl };
enum class TextAlign : uint32_t {
  Left,
  Center,
  Right,
  Justify,
  JustifyAll,
  Start,
  End,
  MatchParent
};
// BreakWord is 0 here and 1 in OverflowWrap.
enum class WordBreak : uint32_t { BreakWord, BreakAll, KeepAll };
enum class WhiteSpace : uint32_t { Normal, NoWrap, Pre, PreWrap, PreLine, ZtPreEdit };
enum class TextOverflow : uint32_t { Clip, Ellipsis };
enum class VerticalAlign : uint32_t { Baseline, Top, Middle, Bottom, TextTop, TextBottom };
enum class TextDecorationStyle : uint32_t { Solid, Double, Dotted, Dashed, Wavy };
// Elements of TextDecorationLine::List. The absence of lines is a tag of that type, so this enum
// has no None.
enum class TextDecorationLineItem : uint32_t { Overline, LineThrough, Underline, Blink };
enum class ListStylePosition : uint32_t { Outside, Inside };

// Items of lists and parts of larger values.
enum class ContainKeyword : uint32_t { Size, Layout, Style, Paint };
// Repetition along one axis; RepeatPair joins two of them.
enum class BackgroundRepeatValue : uint32_t { Repeat, NoRepeat, Space, Round };
enum class BackgroundAttachmentItem : uint32_t { Scroll, Fixed, Local };
// The first three agree in number with BackgroundOriginItem; Text exists for clipping alone.
enum class BackgroundClipItem : uint32_t { BorderBox, PaddingBox, ContentBox, Text };
enum class BackgroundOriginItem : uint32_t { BorderBox, PaddingBox, ContentBox };
enum class MaskModeItem : uint32_t { MatchSource, Alpha, Luminance };
// LTR is 0 here but 1 in Direction, where Auto comes first.
enum class ImageTags : uint32_t { LTR, RTL };
enum class GradientShape : uint32_t { Ellipse, Circle };
enum class AnimationDirectionItem : uint32_t { Normal, Reverse, Alternate, AlternateReverse };
enum class AnimationFillModeItem : uint32_t { None, Forwards, Backwards, Both };
enum class AnimationPlayStateItem : uint32_t { Running, Paused };
// In CSS `start` means the same as `jump-start` and `end` the same as `jump-end`, yet they have
// separate numbers here. Code that places the steps has to treat both members of a pair alike.
enum class StepPosition : uint32_t { End, JumpStart, JumpEnd, JumpNone, JumpBoth, Start };
// A numbering of its own, unrelated to PropertyTag, whose order follows the rows of
// properties.inc. It also has entries for shorthands, such as Margin and Border, and the words
// None and All.
enum class TransitionPropertyItem : uint32_t {
  None,
  Transform,
  TransformOrigin,
  LineHeight,
  Opacity,
  All,
  Height,
  Width,
  MinHeight,
  MaxHeight,
  MinWidth,
  MaxWidth,
  MarginTop,
  MarginRight,
  MarginLeft,
  MarginBottom,
  Margin,
  PaddingTop,
  PaddingRight,
  PaddingBottom,
  PaddingLeft,
  Padding,
  Top,
  Right,
  Bottom,
  Left,
  FlexGrow,
  FlexShrink,
  FlexBasis,
  Flex,
  BorderTopWidth,
  BorderRightWidth,
  BorderBottomWidth,
  BorderLeftWidth,
  BorderTopColor,
  BorderRightColor,
  BorderBottomColor,
  BorderLeftColor,
  BorderTopLeftRadius,
  BorderTopRightRadius,
  BorderBottomLeftRadius,
  BorderBottomRightRadius,
  Border,
  BorderWidth,
  BorderColor,
  BorderRadius,
  BorderLeft,
  BorderTop,
  BorderRight,
  BorderBottom,
  Font,
  ZIndex,
  BoxShadow,
  BackdropFilter,
  Filter,
  Color,
  TextDecorationColor,
  TextDecorationThickness,
  FontSize,
  FontWeight,
  LetterSpacing,
  WordSpacing,
  BackgroundColor,
  BackgroundPosition,
  BackgroundSize,
  Background,
  BackgroundPositionX,
  BackgroundPositionY,
  Mask,
  MaskSize,
  MaskPositionX,
  MaskPositionY,
  MaskPosition
};

// Media queries, font faces and selectors.
enum class MediaType : uint32_t { None, All, Screen };
enum class MediaTypeDecorator : uint32_t { None, Not, Only };
// CSS defines portrait and landscape for this feature; None is an extra state, which keyword_texts
// would spell "none".
enum class Orientation : uint32_t { None, Portrait, Landscape };
enum class Theme : uint32_t { None, Light, Dark };
enum class FontDisplay : uint32_t { Auto, Block, Swap, Fallback, Optional };
enum class PseudoElementsType : uint32_t { None, Before, After };

}  // namespace bo
