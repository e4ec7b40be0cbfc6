#include "framework/box/border_painter.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "tarnwell/common/line_width.h"

namespace framework {

namespace {

using enum tarnwell::EBorderStyle;

struct Side {
  const BorderLine& line;
  float width;
  // Where it meets its neighbours, outside and inside, clockwise.
  ui::Point outer_start, outer_end, inner_end, inner_start;

  bool IsSeen() const { return width > 0 && line.color.alpha() > 0; }
};

// Between two corners, as many marks as fit best, the first and the last one at the ends.
double Step(double length, double mark, double gap, bool is_closed) {
  const double marks =
      std::max(is_closed ? 1.0 : 2.0, std::round((length + (is_closed ? 0 : gap)) / (mark + gap)));
  return is_closed ? length / marks : (length - mark) / (marks - 1);
}

// Dashes or dots along a path.
void PaintMarks(ui::Ref<ui::Canvas> canvas, ui::Ref<ui::Path> path, const Side& side,
                bool is_closed) {
  const auto measure = ui::Make<ui::PathMeasure>();
  ui::PathMeasure_Create(measure);
  ui::PathMeasure_setPath(measure, path, false);
  const double length = ui::PathMeasure_getLength(measure, 0);
  const bool is_dotted = side.line.style == kDotted;
  const double mark = is_dotted ? side.width : side.width * 2;
  const double step = Step(length, mark, side.width, is_closed);
  if (!(step > 0) || length / step > 20'000) return;
  const ui::Paint fill{.color = side.line.color.argb()};
  ui::Paint stroke = fill;
  stroke.style = engine::DlDrawStyle::kStroke;
  stroke.stroke_width = side.width;
  for (double at = 0; at + mark <= length + 0.01; at += step) {
    if (is_dotted) {
      const auto place = ui::PathMeasure_getPosTan(measure, 0, at + mark / 2);
      if (place.size() >= 3) {
        ui::Canvas_drawCircle(canvas, {place[1], place[2]}, side.width / 2, fill);
      }
    } else {
      const auto dash = ui::Make<ui::Path>();
      ui::PathMeasure_getSegment(measure, dash, 0, at, at + mark, true);
      ui::Canvas_drawPath(canvas, dash, stroke);
    }
  }
}

ui::Ref<ui::Path> Polygon(std::initializer_list<ui::Point> points) {
  const auto path = ui::Make<ui::Path>();
  ui::Path_Create(path);
  bool is_first = true;
  for (const ui::Point point : points) {
    if (std::exchange(is_first, false)) {
      ui::Path_moveTo(path, point);
    } else {
      ui::Path_lineTo(path, point);
    }
  }
  return path;
}

// From corner to corner, in the middle of the side's line.
ui::Ref<ui::Path> MiddleOf(const Side& side) {
  const double x = side.outer_end.x - side.outer_start.x, y = side.outer_end.y - side.outer_start.y;
  const double length = std::max(std::hypot(x, y), 1e-6);
  const double right = -y / length * side.width / 2, down = x / length * side.width / 2;
  return Polygon({{side.outer_start.x + right, side.outer_start.y + down},
                  {side.outer_end.x + right, side.outer_end.y + down}});
}

// Two sides part on the line through their corners, which goes on to where a round inner edge ends,
// but not past the box.
ui::Point EndOfParting(ui::Point outer, ui::Point inner, engine::Point radius,
                       const ui::Rect& box) {
  const double x = inner.x - outer.x, y = inner.y - outer.y;
  if (!(radius.x > 0 && radius.y > 0) || (x == 0 && y == 0)) return inner;
  const double way =
      std::min({1 / (std::abs(x) / radius.x + std::abs(y) / radius.y),
                (box.right - box.left) / std::abs(x), (box.bottom - box.top) / std::abs(y)});
  return {inner.x + x * way, inner.y + y * way};
}

}  // namespace

EdgeInsets BorderWidths(const Border& border, double pixel_ratio) {
  const auto width = [&](const BorderLine& line) {
    return line.style == kNone ? 0 : tarnwell::LineWidth(line.width, pixel_ratio);
  };
  return {width(border.left), width(border.top), width(border.right), width(border.bottom)};
}

// Between sides of two colours lies a soft edge. In square corners the box's own colour has to fill
// it.
bool HidesEdge(const Border& border, const ui::RRect& box) {
  const bool may_differ = HasRadii(box);
  return std::ranges::all_of(std::array{&border.left, &border.top, &border.right, &border.bottom},
                             [&](const BorderLine* line) {
                               return line->style == kSolid && line->width > 0 &&
                                      line->color.alpha() == 255 &&
                                      (may_differ || line->color == border.left.color);
                             });
}

void PaintBorder(ui::Ref<ui::Canvas> canvas, const Border& border, const ui::RRect& box,
                 const EdgeInsets& widths) {
  const ui::RRect inner = Inset(box, widths);
  const ui::Rect out = RectOf(box), in = RectOf(inner);
  const ui::Point out_tl{out.left, out.top}, out_tr{out.right, out.top},
      out_br{out.right, out.bottom}, out_bl{out.left, out.bottom};
  const ui::Point in_tl = EndOfParting(out_tl, {in.left, in.top}, inner.radii[0], in),
                  in_tr = EndOfParting(out_tr, {in.right, in.top}, inner.radii[1], in),
                  in_br = EndOfParting(out_br, {in.right, in.bottom}, inner.radii[2], in),
                  in_bl = EndOfParting(out_bl, {in.left, in.bottom}, inner.radii[3], in);
  const Side sides[] = {{border.top, widths.top, out_tl, out_tr, in_tr, in_tl},
                        {border.right, widths.right, out_tr, out_br, in_br, in_tr},
                        {border.bottom, widths.bottom, out_br, out_bl, in_bl, in_br},
                        {border.left, widths.left, out_bl, out_tl, in_tl, in_bl}};
  const bool is_round = HasRadii(box);
  const Side* const first = std::ranges::find_if(sides, &Side::IsSeen);
  if (first == std::end(sides)) return;
  const bool has_one_look = std::ranges::all_of(sides, [&](const Side& side) {
    return side.width == 0 ||
           (side.line.style == first->line.style && side.line.color == first->line.color);
  });
  if (has_one_look && first->line.style == kSolid) {
    return ui::Canvas_drawPath(canvas, Between(box, inner), {.color = first->line.color.argb()});
  }
  // The middle of the line all around, for marks that follow round corners.
  const EdgeInsets half{widths.left / 2, widths.top / 2, widths.right / 2, widths.bottom / 2};

  const bool is_uniform = has_one_look && std::ranges::all_of(sides, [&](const Side& side) {
                            return side.width == first->width;
                          });
  if (is_uniform && is_round) return PaintMarks(canvas, Outline(Inset(box, half)), *first, true);

  // Under a neighbour that is painted later and hides it a side goes on a little: where both have
  // soft edges, what lies behind the box would shine through.
  const auto shape_of = [&](const Side& side) {
    return std::ranges::find_if(sides, [&](const Side& other) {
      return &other == &side || (other.IsSeen() && side.line.style == kSolid &&
                                 other.line.style == kSolid && other.line.color == side.line.color);
    });
  };
  const auto outline = [&](const Side& side) {
    constexpr ui::Point kAlong[] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
    const size_t index = &side - sides, next = (index + 1) % 4, previous = (index + 3) % 4;
    const auto under = [&](size_t neighbour, double way) -> ui::Point {
      const Side& other = sides[neighbour];
      const bool is_hidden = side.line.style == kSolid && other.width > 0 &&
                             other.line.style == kSolid && other.line.color.alpha() == 255 &&
                             shape_of(other) > shape_of(side);
      return is_hidden ? ui::Point{kAlong[neighbour].x * way, kAlong[neighbour].y * way}
                       : ui::Point{};
    };
    const ui::Point after = under(next, 1), before = under(previous, -1);
    const auto moved = [](ui::Point point, ui::Point by, double part = 1) {
      return ui::Point{point.x + by.x * part, point.y + by.y * part};
    };
    // Where all sides meet in one point there is nothing to hide it.
    const double inside = in.right - in.left > 2 && in.bottom - in.top > 2 ? 1 : 0;
    return Polygon({side.outer_start, side.outer_end, moved(side.outer_end, after),
                    moved(side.inner_end, after, inside), side.inner_end, side.inner_start,
                    moved(side.inner_start, before, inside), moved(side.outer_start, before)});
  };

  for (const Side& side : sides) {
    const bool is_solid = side.line.style == kSolid;
    // Solid sides of one colour are one shape, or a seam would show where two of them meet.
    const auto belongs_to_shape = [&](const Side& other) {
      return other.IsSeen() && (&other == &side || (is_solid && other.line.style == kSolid &&
                                                    other.line.color == side.line.color));
    };
    if (std::ranges::find_if(sides, belongs_to_shape) != &side) continue;
    const auto shape = ui::Make<ui::Path>();
    ui::Path_Create(shape);
    for (const Side& part : sides) {
      if (!belongs_to_shape(part)) continue;
      ui::Path_addPath(shape, outline(part), {0, 0});
    }
    if (is_solid && !is_round) {
      ui::Canvas_drawPath(canvas, shape, {.color = side.line.color.argb()});
      continue;
    }
    ui::Canvas_save(canvas);
    // Marks of two sides lie on each other in the corners, which shows if one can see through them.
    if (!is_uniform || side.line.color.alpha() < 255) ui::Canvas_clipPath(canvas, shape, true);
    if (is_solid) {
      ui::Canvas_drawPath(canvas, Between(box, inner), {.color = side.line.color.argb()});
    } else if (is_round) {
      PaintMarks(canvas, Outline(Inset(box, half)), side, true);
    } else {
      PaintMarks(canvas, MiddleOf(side), side, false);
    }
    ui::Canvas_restore(canvas);
  }
}

}  // namespace framework
