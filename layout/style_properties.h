#pragma once
// Every style property of a layout node, one row each. The style groups, their defaults, the
// exported setters and the debugging text all follow from these rows.
//
//   LENGTH(Name, field, default)           five setters: points, Percentage, Auto, None, CalcHandle
//   KEYWORD(Name, field, type, default)    one setter that takes a BOKeywordValue
//   NUMBER(Name, field, type, default)     one setter that takes the number
//   OTHER(Name, field, type, default)      no setter made from the row
//
// Each group is stored as one block that a node shares with all others until it changes a property
// in it, so what is usually set together stands together. The smallest lies in the node itself.

#define BO_BOX_STYLE(LENGTH, KEYWORD, NUMBER, OTHER) \
  KEYWORD(Display, display, Display, Block)          \
  KEYWORD(BoxSizing, box_sizing, BoxSizing, ContentBox)

#define BO_SIZE_STYLE(LENGTH, KEYWORD, NUMBER, OTHER) \
  LENGTH(Width, width, Auto())                        \
  LENGTH(Height, height, Auto())

#define BO_SIZE_LIMIT_STYLE(LENGTH, KEYWORD, NUMBER, OTHER) \
  LENGTH(MinWidth, min_width, Auto())                       \
  LENGTH(MinHeight, min_height, Auto())                     \
  LENGTH(MaxWidth, max_width, Auto())                       \
  LENGTH(MaxHeight, max_height, Auto())

#define BO_FLEX_STYLE(LENGTH, KEYWORD, NUMBER, OTHER)                 \
  NUMBER(Order, order, int32_t, 0)                                    \
  NUMBER(FlexGrow, flex_grow, float, 0)                               \
  NUMBER(FlexShrink, flex_shrink, float, 1)                           \
  KEYWORD(FlexDirection, flex_direction, FlexDirection, Row)          \
  KEYWORD(FlexWrap, flex_wrap, FlexWrap, NoWrap)                      \
  KEYWORD(JustifyContent, justify_content, JustifyContent, FlexStart) \
  KEYWORD(AlignContent, align_content, AlignContent, Stretch)         \
  KEYWORD(AlignItems, align_items, AlignItems, Stretch)               \
  KEYWORD(AlignSelf, align_self, AlignSelf, Auto)                     \
  LENGTH(FlexBasis, flex_basis, Auto())

#define BO_POSITION_STYLE(LENGTH, KEYWORD, NUMBER, OTHER) \
  KEYWORD(Position, position, Position, Relative)         \
  LENGTH(Left, left, Auto())                              \
  LENGTH(Right, right, Auto())                            \
  LENGTH(Top, top, Auto())                                \
  LENGTH(Bottom, bottom, Auto())

#define BO_MARGIN_STYLE(LENGTH, KEYWORD, NUMBER, OTHER) \
  LENGTH(MarginLeft, margin_left, Points(0))            \
  LENGTH(MarginRight, margin_right, Points(0))          \
  LENGTH(MarginTop, margin_top, Points(0))              \
  LENGTH(MarginBottom, margin_bottom, Points(0))

#define BO_BORDER_STYLE(LENGTH, KEYWORD, NUMBER, OTHER) \
  LENGTH(BorderLeft, border_left, Undefined())          \
  LENGTH(BorderRight, border_right, Undefined())        \
  LENGTH(BorderTop, border_top, Undefined())            \
  LENGTH(BorderBottom, border_bottom, Undefined())

#define BO_PADDING_STYLE(LENGTH, KEYWORD, NUMBER, OTHER) \
  LENGTH(PaddingLeft, padding_left, Undefined())         \
  LENGTH(PaddingRight, padding_right, Undefined())       \
  LENGTH(PaddingTop, padding_top, Undefined())           \
  LENGTH(PaddingBottom, padding_bottom, Undefined())

#define BO_OTHER_STYLE(LENGTH, KEYWORD, NUMBER, OTHER)          \
  OTHER(Direction, direction, Direction, Direction::LTR)        \
  KEYWORD(WritingMode, writing_mode, WritingMode, HorizontalTb) \
  KEYWORD(OverflowX, overflow_x, Overflow, Visible)             \
  KEYWORD(OverflowY, overflow_y, Overflow, Visible)             \
  KEYWORD(TextAlign, text_align, TextAlign, Start)              \
  OTHER(AspectRatio, aspect_ratio, std::optional<float>, std::nullopt)

// GROUP(type, member of Style, rows)
#define BO_STYLE_GROUPS(GROUP)                           \
  GROUP(BoxStyle, box, BO_BOX_STYLE)                     \
  GROUP(SizeStyle, size, BO_SIZE_STYLE)                  \
  GROUP(SizeLimitStyle, size_limit, BO_SIZE_LIMIT_STYLE) \
  GROUP(FlexStyle, flex, BO_FLEX_STYLE)                  \
  GROUP(PositionStyle, position, BO_POSITION_STYLE)      \
  GROUP(MarginStyle, margin, BO_MARGIN_STYLE)            \
  GROUP(BorderStyle, border, BO_BORDER_STYLE)            \
  GROUP(PaddingStyle, padding, BO_PADDING_STYLE)         \
  GROUP(OtherStyle, other, BO_OTHER_STYLE)

#define BO_SKIP_STYLE_ROW(...)
