#pragma once
// One pass of the layout. Compute() is the only way in which the algorithms ask a node for its size
// or its final layout: it answers from the node's cache, or runs the algorithm that the node's
// display selects.

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "layout/arena.h"
#include "layout/cache.h"
#include "layout/geometry.h"
#include "layout/node.h"

namespace bo::layout {

// Boxes that size themselves by their content and pad themselves by a percentage can double the
// work with every two levels. Past a generous amount of it, nodes that were asked over and over
// repeat what they answered last.
class WorkLimit {
 public:
  // Whether so many runs are too many for the tree. Its nodes are only counted when it matters, and
  // only as many as it takes.
  bool exceeded(uint64_t runs, const Node& root);
  // The last answer of a node that has run too often, else nothing.
  const Result* tired_answer(const Node& node) const;
  void remember(const Node& node, const Result& result);

 private:
  static constexpr uint64_t kFreeRuns = 20'000;
  static constexpr uint64_t kRunsPerNode = 8;
  static constexpr unsigned kRunsOfTiredNode = 64;

  struct LastAnswer {
    unsigned runs = 0;
    Result result;
  };

  uint64_t limit_ = kFreeRuns;
  bool all_nodes_counted_ = false;
  std::unordered_map<const Node*, LastAnswer> last_answers_;
};

// What all runs of one layout share. Every layout has its own, so layouts of other trees may run on
// other threads, and inside the callbacks of this one.
struct Pass {
  explicit Pass(Size viewport);

  Size viewport;
  Arena arena;
  WorkLimit work;
  const Node* root = nullptr;
  bool use_caches = true;       // off only to check the caches
  uint64_t runs = 0;            // of any algorithm
  uint64_t final_layouts = 0;   // boxes below the running nodes that were given their places
  uint64_t cut_answers = 0;     // given because the stack was used up
  unsigned open_size_runs = 0;  // above 0, boxes that are set now will be set again
  const char* stack_end;
};

// The edges and limits of a node under a parent of a known inner size.
struct Box {
  Edges margin;  // absent where it is "auto"
  Edges border;
  Edges padding_border;  // the sum of both
  Limits limits;
};

Box ResolveBox(const Node& node, Size parent_inner);
// The border box that width and height specify, absent where they don't.
Size SpecifiedSize(const Node& node, Size parent_inner, const Box& box);

// What a request leaves for a node's content.
struct ContentRoom {
  Size size;       // content box, absent where the node is free
  Size available;  // room for a content box that follows its content

  ContentRoom(const Request& request, const Box& box) {
    for (const Axis axis : kAxes) {
      const Length edges = box.padding_border.sum(axis);
      size[axis] = request.size[axis] - edges;
      available[axis] = box.limits.clamp(axis, request.available[axis]) - edges;
    }
  }
};

Result Compute(Pass& pass, Node& node, const Request& request);
Size LayoutRoot(Pass& pass, Node& root, Size available, Size containing);
// A root that is a row of a view that scrolls, whose align-items count.
void LayoutRow(Pass& pass, Node& row, Size available, Size view, AlignItems align_items);
void HideSubtree(Node& top);
void SetOrigin(Node& node, Point origin);
void SaveEdges(Node& node, const Box& box);

// The algorithms behind Compute().
Result LayoutLeaf(Pass& pass, Node& node, const Request& request, const Box& box);
Result LayoutFlow(Pass& pass, Node& node, const Request& request, const Box& box);
Result LayoutFlex(Pass& pass, Node& node, const Request& request, const Box& box);

// --- Shared by the algorithms ---

bool IsOutOfFlow(const Node& node);

// The axes of a flex container.
struct FlexAxes {
  explicit FlexAxes(const Node& container);
  Axis main;
  Axis cross;
  bool main_reversed;
};
AlignSelf ResolvedAlignSelf(const Node& child, AlignItems of_container);
bool IsStretch(AlignSelf align);
Length AlignSelfOffset(AlignSelf align, Length free);
// Where justify-content puts a single item in free space, measured from the side where the main
// axis starts.
Length JustifySingleItem(const Node& container, Length free);

struct Container {
  const Node& node;
  const Result& result;
  const Box& box;
};

// Among the children of `holder`, moves relative boxes, lays out and places the ones out of flow,
// and zeroes hidden subtrees. `holder` is the container itself or an inline box in its flow, which
// has its origin at `holder_origin` in the container.
void PlaceSpecialChildren(Pass& pass, const Container& container, const Node& holder,
                          Point holder_origin);

}  // namespace bo::layout
