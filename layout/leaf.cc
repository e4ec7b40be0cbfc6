// Nodes that their host measures: text, images, input fields.

#include <cmath>

#include "layout/compute.h"

namespace bo::layout {
namespace {

// Some sizes follow from the style alone.
Size SizeWithoutHost(const Node& node, Size size) {
  // The imposed size stands only if the style sets both width and height. Otherwise an aspect
  // ratio decides from one side, the height first: ratio 2 with a height of 50 gives 100 by 50,
  // even where a width was imposed too. An absent result sends the caller to the host.
  const Style& style = node.style();
  const bool specified =
      style.size->width != DefLength::Auto() && style.size->height != DefLength::Auto();
  if (specified && size.both_present()) return size;
  const Length ratio = style.aspect_ratio();
  if (present(ratio) && present(size.height)) return {size.height * ratio, size.height};
  if (present(ratio) && present(size.width)) return {size.width, size.width / ratio};
  return kFreeSize;
}

Size AskHost(Node& node, const MeasureRequest& ask) {
  struct Constraint {
    float size, min, room;
    MeasureMode mode;
  };
  const auto constraint = [&](Axis axis) {
    // An imposed size goes to the host as exact, with the minimum equal to it. A free one goes as
    // the maximum, possibly infinite, to stay at or below. An absent room is replaced by that same
    // size.
    const bool exact = present(ask.size[axis]);
    const Length size = exact ? ask.size[axis] : ask.max[axis];
    return Constraint{float(std::round(size)), float(std::round(exact ? size : ask.min[axis])),
                      float(std::round(or_else(ask.available[axis], size))),
                      exact ? MeasureMode::Exactly : MeasureMode::AtMost};
  };
  const Constraint x = constraint(Axis::X), y = constraint(Axis::Y);
  const BOLayoutSize answer =
      node.measure(&node, x.size, x.mode, y.size, y.mode, x.min, y.min, x.room, y.room);
  const Limits limits{ask.min, ask.max};
  // An answer that is NaN or unlimited counts as 0 before the limits apply, so a minimum of 10
  // still yields 10.
  return limits.clamp(Size{usable_or_zero(answer.width), usable_or_zero(answer.height)});
}

Size MeasuredSize(Pass& pass, Node& node, const MeasureRequest& ask) {
  const Size known = SizeWithoutHost(node, ask.size);
  if (known.both_present()) return known;
  TextCaches* const caches = node.text_caches();
  if (!caches) {
    // Hosts that measure by laying out a tree of their own leave it at the size they were last
    // asked for, so this counts as a final layout inside the ones that are running.
    ++pass.final_layouts;
    return AskHost(node, ask);
  }

  // The whole request has to match, with absent lengths equal to each other, so a change of the
  // available room alone asks the host again.
  const auto* remembered = caches->measurements.find(
      [&](const TextCaches::Measurement& old) { return old.request == ask; });
  if (remembered) return remembered->answer;
  const Size answer = AskHost(node, ask);
  caches->measurements.insert({ask, answer});
  return answer;
}

Length Baseline(Node& node, Size size) {
  TextCaches* const caches = node.text_caches();
  if (!caches) return node.baseline(&node, size.width, size.height);

  const auto* remembered =
      caches->baselines.find([&](const TextCaches::Baseline& old) { return same(old.size, size); });
  if (remembered) return remembered->answer;
  const Length answer = node.baseline(&node, size.width, size.height);
  caches->baselines.insert({size, answer});
  return answer;
}

}  // namespace

Result LayoutLeaf(Pass& pass, Node& node, const Request& request, const Box& box) {
  const ContentRoom room(request, box);
  MeasureRequest ask{room.size, room.available, {}, {}};
  for (const Axis axis : kAxes) {
    const Length edges = box.padding_border.sum(axis);
    ask.min[axis] = box.limits.min[axis] - edges;
    // An absent maximum stays NaN through the subtraction and only then turns infinite; a maximum
    // of 100 with edges of 20 leaves 80.
    ask.max[axis] = or_else(box.limits.max[axis] - edges, std::numeric_limits<Length>::infinity());
  }
  const Size content = MeasuredSize(pass, node, ask);
  // Without a baseline callback the baseline lies at the far edge of the content on both axes:
  // content of 40 by 20 with left and top edges of 5 gives {45, 25}.
  Point baseline{content.width, content.height};
  if (node.baseline) baseline = {0, Baseline(node, content)};
  baseline.x += box.padding_border.left;
  baseline.y += box.padding_border.top;

  Result result;
  for (const Axis axis : kAxes) result.size[axis] = content[axis] + box.padding_border.sum(axis);
  result.first_baseline = result.last_baseline = baseline;
  result.margin = box.margin.absent_as_zero();
  return result;
}

}  // namespace bo::layout
