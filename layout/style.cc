/*
 * Tells whether a node's border box along one axis can change with its parent's inner size, by
 * looking for percentages and calc handles among the edges, the size and its limits.
 */
#include "layout/style.h"

namespace bo::layout {
namespace {

template <class Group, class... Fields>
bool any_depends(const SharedGroup<Group>& group, Fields... fields) {
  // A shared group holds the initial values, none of them a percentage or a calc handle, so its
  // fields need no look.
  return group.is_private() && (((*group).*fields).depends_on_base() || ...);
}

}  // namespace

bool Style::depends_on_parent(Axis axis) const {
  // Percentages of all four margins, borders and paddings refer to one size of the parent.
  const Axis edges_base = is_horizontal() ? Axis::X : Axis::Y;
  // In a horizontal node a padding_top of 10% thus counts for X, not for Y.
  if (axis == edges_base &&
      (any_depends(margin, &MarginStyle::margin_left, &MarginStyle::margin_right,
                   &MarginStyle::margin_top, &MarginStyle::margin_bottom) ||
       any_depends(border, &BorderStyle::border_left, &BorderStyle::border_right,
                   &BorderStyle::border_top, &BorderStyle::border_bottom) ||
       any_depends(padding, &PaddingStyle::padding_left, &PaddingStyle::padding_right,
                   &PaddingStyle::padding_top, &PaddingStyle::padding_bottom)))
    return true;
  return axis == Axis::X
             ? any_depends(size, &SizeStyle::width) ||
                   any_depends(size_limit, &SizeLimitStyle::min_width, &SizeLimitStyle::max_width)
             : any_depends(size, &SizeStyle::height) ||
                   any_depends(size_limit, &SizeLimitStyle::min_height,
                               &SizeLimitStyle::max_height);
}

}  // namespace bo::layout
