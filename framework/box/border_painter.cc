#include "framework/box/border_painter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <vector>

#include "tarnwell/common/line_width.h"

namespace framework {

namespace {

using enum tarnwell::EBorderStyle;

bool HidesWhatIsUnderIt(const BorderLine& line) {
  return line.style == kSolid && line.width > 0 && line.color.alpha() == 255;
}

struct Side {
  const BorderLine& line;
  float width;
  // Where it meets its neighbours, outside and inside, clockwise.
  ui::Point outer_start, outer_end, inner_end, inner_start;

  bool IsSeen() const { return width > 0 && line.color.alpha() > 0; }
  bool LooksLike(const Side& other) const {
    return line.style == other.line.style && line.color == other.line.color;
  }
};

// Between two corners, as many marks as fit best, the first and the last one at the ends.
double Step(double length, double mark, double gap, bool is_closed) {
  const double marks =
      std::max(is_closed ? 1.0 : 2.0, std::round((length + (is_closed ? 0 : gap)) / (mark + gap)));
  return is_closed ? length / marks : (length - mark) / (marks - 1);
}

// Dashes or dots along a path.
void PaintMarks(ui::Ref<ui::Canvas> canvas, ui::Ref<ui::Path> path, const Side& side,
                uint32_t color, bool is_closed) {
  const auto measure = ui::Make<ui::PathMeasure>();
  ui::PathMeasure_Create(measure);
  ui::PathMeasure_setPath(measure, path, false);
  const double length = ui::PathMeasure_getLength(measure, 0);
  const bool is_dotted = side.line.style == kDotted;
  const double mark = is_dotted ? side.width : side.width * 2;
  const double step = Step(length, mark, side.width, is_closed);
  if (!(step > 0) || length / step > 20'000) return;
  const ui::Paint fill{.color = color};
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

// A little way along a line; nowhere on one that is too short for it.
ui::Point Along(ui::Point from, ui::Point to) {
  constexpr double kWay = 1;
  const double x = to.x - from.x, y = to.y - from.y, length = std::hypot(x, y);
  if (length < 2 * kWay) return from;
  return {from.x + x / length * kWay, from.y + y / length * kWay};
}

ui::Ref<ui::Path> StartOf(const Side& side) {
  return Polygon({side.outer_start, Along(side.outer_start, side.outer_end),
                  Along(side.inner_start, side.inner_end), side.inner_start});
}
ui::Ref<ui::Path> EndOf(const Side& side) {
  return Polygon({side.inner_end, Along(side.inner_end, side.inner_start),
                  Along(side.outer_end, side.outer_start), side.outer_end});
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

// Clockwise from the top.
std::array<Side, 4> SidesOf(const Border& border, const ui::RRect& box, const ui::RRect& inner,
                            const EdgeInsets& widths) {
  const ui::Rect out = RectOf(box), in = RectOf(inner);
  const ui::Point out_tl{out.left, out.top}, out_tr{out.right, out.top},
      out_br{out.right, out.bottom}, out_bl{out.left, out.bottom};
  const ui::Point in_tl = EndOfParting(out_tl, {in.left, in.top}, inner.radii[0], in),
                  in_tr = EndOfParting(out_tr, {in.right, in.top}, inner.radii[1], in),
                  in_br = EndOfParting(out_br, {in.right, in.bottom}, inner.radii[2], in),
                  in_bl = EndOfParting(out_bl, {in.left, in.bottom}, inner.radii[3], in);
  return {{{border.top, widths.top, out_tl, out_tr, in_tr, in_tl},
           {border.right, widths.right, out_tr, out_br, in_br, in_tr},
           {border.bottom, widths.bottom, out_br, out_bl, in_bl, in_br},
           {border.left, widths.left, out_bl, out_tl, in_tl, in_bl}}};
}

// The sides that are painted as one.
using Shape = std::vector<const Side*>;

// In the order in which they are painted: last those that hide what is under them. Sides of one
// look are one shape, or a seam would show where two of them meet. Only marks that follow a round
// corner, each at its own width, have to end there.
std::vector<Shape> ShapesOf(const std::array<Side, 4>& sides, bool is_round) {
  std::vector<Shape> shapes;
  for (const Side& side : sides) {
    if (!side.IsSeen()) continue;
    const auto found = std::ranges::find_if(shapes, [&](const Shape& shape) {
      return shape.front()->LooksLike(side) && (side.line.style == kSolid || !is_round);
    });
    found == shapes.end() ? shapes.push_back({&side}) : found->push_back(&side);
  }
  std::ranges::stable_partition(
      shapes, [](const Shape& shape) { return !HidesWhatIsUnderIt(shape.front()->line); });
  return shapes;
}

// Between two sides with soft edges, what lies behind the box would shine through. So a side goes
// on a little under a neighbour that comes later and hides it.
ui::Ref<ui::Path> OutlineOf(const Shape& shape, std::span<const Shape> later,
                            const std::array<Side, 4>& sides) {
  const auto outline = ui::Make<ui::Path>();
  ui::Path_Create(outline);
  const auto add = [&](ui::Ref<ui::Path> part) { ui::Path_addPath(outline, part, {0, 0}); };
  const auto is_covered_by = [&](const Side& neighbour) {
    return HidesWhatIsUnderIt(neighbour.line) &&
           std::ranges::any_of(later, [&](const Shape& other) {
             return std::ranges::count(other, &neighbour) > 0;
           });
  };
  for (const Side* side : shape) {
    add(Polygon({side->outer_start, side->outer_end, side->inner_end, side->inner_start}));
    const size_t index = side - sides.data();
    const Side &previous = sides[(index + 3) % 4], &next = sides[(index + 1) % 4];
    if (is_covered_by(previous)) add(EndOf(previous));
    if (is_covered_by(next)) add(StartOf(next));
  }
  return outline;
}

}  // namespace

EdgeInsets BorderWidths(const Border& border, double pixel_ratio) {
  const auto width = [&](const BorderLine& line) {
    return line.style == kNone ? 0 : tarnwell::LineWidth(line.width, pixel_ratio);
  };
  return {width(border.left), width(border.top), width(border.right), width(border.bottom)};
}

bool HidesEdge(const Border& border) {
  return std::ranges::all_of(std::array{&border.left, &border.top, &border.right, &border.bottom},
                             [](const BorderLine* line) { return HidesWhatIsUnderIt(*line); });
}

void PaintBorder(ui::Ref<ui::Canvas> canvas, const Border& border, const ui::RRect& box,
                 const EdgeInsets& widths) {
  const ui::RRect inner = Inset(box, widths);
  const std::array<Side, 4> sides = SidesOf(border, box, inner, widths);
  const bool is_round = HasRadii(box);
  const Side* const first = std::ranges::find_if(sides, &Side::IsSeen);
  if (first == sides.end()) return;
  const bool has_one_look = std::ranges::all_of(
      sides, [&](const Side& side) { return side.width == 0 || side.LooksLike(*first); });
  if (has_one_look && first->line.style == kSolid) {
    return ui::Canvas_drawPath(canvas, Between(box, inner), {.color = first->line.color.argb()});
  }
  // The middle of the line all around, for marks that follow round corners.
  const EdgeInsets half{widths.left / 2, widths.top / 2, widths.right / 2, widths.bottom / 2};
  const bool is_uniform = has_one_look && std::ranges::all_of(sides, [&](const Side& side) {
                            return side.width == first->width;
                          });
  if (is_uniform && is_round) {
    return PaintMarks(canvas, Outline(Inset(box, half)), *first, first->line.color.argb(), true);
  }

  const std::vector<Shape> shapes = ShapesOf(sides, is_round);
  for (size_t i = 0; i < shapes.size(); ++i) {
    const auto outline = OutlineOf(shapes[i], std::span(shapes).subspan(i + 1), sides);
    const BorderLine& line = shapes[i].front()->line;
    const uint32_t color = line.color.argb();
    if (line.style == kSolid && !is_round) {
      ui::Canvas_drawPath(canvas, outline, {.color = color});
      continue;
    }
    ui::Canvas_save(canvas);
    ui::Canvas_clipPath(canvas, outline, true);
    if (line.style == kSolid) {
      ui::Canvas_drawPath(canvas, Between(box, inner), {.color = color});
    } else {
      // Marks of two sides lie on each other in the corners. One sees through both as through one.
      ui::Canvas_saveLayer(canvas, RectOf(box), {.color = color & 0xff000000});
      for (const Side* part : shapes[i]) {
        PaintMarks(canvas, is_round ? Outline(Inset(box, half)) : MiddleOf(*part), *part,
                   color | 0xff000000, is_round);
      }
      ui::Canvas_restore(canvas);
    }
    ui::Canvas_restore(canvas);
  }
}

}  // namespace framework
