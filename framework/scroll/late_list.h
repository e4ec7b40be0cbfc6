#pragma once

#include <vector>

#include "framework/scroll/late_children.h"
#include "framework/scroll/section.h"

namespace framework {

// A list whose rows the renderer mounts when it is asked for them.
vm::Value NewLateList(Peer container, LateChildren::Mount mount, vm::Value rows,
                      const RenderSection::Style& style);
// The renderer has changed its list.
void RefreshLateList(RenderObject& list);

// Lists lay out the rows near the window; those that are mounted in idle time have no place before.
// This brings all boxes up to date, and with them the rows in which these objects lie: of lists
// below the other object, at any depth, as far as they are displayed.
void LayOutRowsAround(const std::vector<RenderObject*>& objects, RenderObject& below);
// Also in such a row without a place.
bool IsPartOf(const RenderObject& object, RenderObject& below);

}  // namespace framework
