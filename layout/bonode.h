#pragma once
// The layout engine as the rest of the system sees it: a tree of styled nodes behind plain
// functions. Make a node with BONodeNew, set its host and callbacks, its style, link it into a
// tree, call BONodeCalculateLayout on the root and read every node's box.
//
// - A node lives until BONodeFree. Links own nothing: freeing a node takes it out of its parent
//   and leaves its children without one.
// - Separate trees may be used on separate threads at once, and a callback may lay out another
//   tree. Changing the tree that is being laid out ends the process.
// - Lengths are 32-bit floats in points, fractions for percentages (1 = 100 %).

#include <cstddef>
#include <cstdint>

#include "css/values/keyword_value.h"
#include "layout/style_properties.h"

namespace bo::layout {
class Node;
}
using NodePtr = bo::layout::Node*;

extern "C" {

struct BOLayoutSize {
  float width;
  float height;
};

// How a host has to read the width or height that a measure callback gets.
enum class MeasureMode : int32_t {
  Undefined = 0,  // no constraint
  Exactly = 1,    // the box will have this size; answer it unless the content insists
  AtMost = 2,     // the largest size that the box's own limits allow, infinite without one
};

// `max_width` and `max_height` are the room that there is: text wraps at max_width. All lengths are
// whole numbers or infinite, so an answer that isn't whole may come back smaller as an exact width:
// round text widths up.
using BOMeasureFunc = BOLayoutSize (*)(NodePtr node, float width, MeasureMode width_mode,
                                       float height, MeasureMode height_mode, float min_width,
                                       float min_height, float max_width, float max_height);
// Answers the distance from the top of the content to its baseline.
using BOBaselineFunc = float (*)(NodePtr node, float width, float height);
using BOResolveCalcFunc = float (*)(int32_t calc_handle, float percentage_base);
using BOFreeCalcHandleFunc = void (*)(int32_t calc_handle);
using BODirtyFunc = void (*)(NodePtr node);

// --- Nodes ---

NodePtr BONodeNew();
void BONodeFree(NodePtr node);
// Text nodes remember their last measurements until they become dirty.
void BONodeSetAsText(NodePtr node);
// An opaque pointer to whatever owns the node. Getting it when none is set ends the process.
void BONodeSetExternalHost(NodePtr node, void* host);
void* BONodeGetExternalHost(NodePtr node);

// A debugging text of the node, with its boxes, changed styles and descendants as asked. The caller
// releases it with BOFreeString.
char* BONodeToString(NodePtr node, bool recursive, bool layout, bool style);
void BOFreeString(char* text);

// --- Tree ---

// A child that has a parent already is taken out of it first. An index above the count ends the
// process; with a reference that isn't a child nothing is moved.
void BONodeInsertChild(NodePtr parent, NodePtr child, size_t index);
void BONodeAppendChild(NodePtr parent, NodePtr child);
void BONodeInsertBefore(NodePtr parent, NodePtr child, NodePtr reference);
void BONodeRemoveChild(NodePtr parent, NodePtr child);
void BONodeRemoveAllChildren(NodePtr parent);
size_t BONodeGetChildCount(NodePtr parent);
// These two end the process when there is no such node.
NodePtr BONodeGetChild(NodePtr parent, size_t index);
NodePtr BONodeGetParent(NodePtr node);

// --- Layout ---

// An available or containing size that isn't finite is no constraint. The viewport places fixed
// boxes. A dry layout answers the size and leaves the nodes dirty.
void BONodeCalculateLayout(NodePtr node, float available_width, float available_height,
                           float viewport_width, float viewport_height);
BOLayoutSize BONodeCalculateDryLayout(NodePtr node, float available_width, float available_height,
                                      float viewport_width, float viewport_height);
// The containing size is what the percentages of the root refer to. Mind the order of the
// arguments, which differs between these two.
void BONodeCalculateLayoutWithContainingSize(NodePtr node, float available_width,
                                             float available_height, float viewport_width,
                                             float viewport_height, float containing_width,
                                             float containing_height);
BOLayoutSize BONodeCalculateDryLayoutWithContainingSize(
    NodePtr node, float available_width, float available_height, float containing_width,
    float containing_height, float viewport_width, float viewport_height);

// A row of a view that scrolls. The host puts rows one behind the other itself; all else is as in a
// column with these align-items: automatic margins share the room that is left, a relative row is
// moved, and an absolute one lies in a box as large as the view. Insets and percentages refer to
// the view.
void BONodeCalculateRowLayout(NodePtr node, float available_width, float available_height,
                              float viewport_width, float viewport_height, float view_width,
                              float view_height, BOKeywordValue align_items);

// Marks the node and its ancestors, so that the next layout looks at the node again.
void BONodeMarkDirty(NodePtr node);
// Marks the node and everything below it, and leaves the marks of its ancestors alone.
void BONodeMarkDirtyAndPropagateToDescendants(NodePtr node);
bool BONodeIsDirty(NodePtr node);
void BONodeClearMeasureCache(NodePtr node);

// --- Callbacks ---

void BONodeSetMeasureFunc(NodePtr node, BOMeasureFunc measure);
void BONodeClearMeasureFunc(NodePtr node);
bool BONodeHasMeasureFunc(NodePtr node);
void BONodeSetBaselineFunc(NodePtr node, BOBaselineFunc baseline);
void BONodeSetResolveCalc(NodePtr node, BOResolveCalcFunc resolve);
// Every ...CalcHandle setter hands over one reference to its handle. The node gives it back through
// this callback once the value is replaced, at the latest when the node is freed.
void BONodeSetFreeCalcHandle(NodePtr node, BOFreeCalcHandleFunc free_handle);
// Called when the node becomes dirty, not again while it is.
void BONodeSetDirtyCallback(NodePtr node, BODirtyFunc dirty);
void BONodeClearDirtyCallback(NodePtr node);

// --- Style ---

// For every row of style_properties.h, for example BONodeStyleSetLeft,
// BONodeStyleSetLeftPercentage, BONodeStyleSetLeftAuto, BONodeStyleSetLeftNone and
// BONodeStyleSetLeftCalcHandle. An unchanged value costs nothing and marks nothing. Keyword values
// without a keyword (tags 0 to 5) are ignored.
#define BO_DECLARE_LENGTH(Name, field, initial)                        \
  void BONodeStyleSet##Name(NodePtr node, float points);               \
  void BONodeStyleSet##Name##Percentage(NodePtr node, float fraction); \
  void BONodeStyleSet##Name##Auto(NodePtr node);                       \
  void BONodeStyleSet##Name##None(NodePtr node);                       \
  void BONodeStyleSet##Name##CalcHandle(NodePtr node, int32_t calc_handle);
#define BO_DECLARE_KEYWORD(Name, field, type, initial) \
  void BONodeStyleSet##Name(NodePtr node, BOKeywordValue value);
#define BO_DECLARE_NUMBER(Name, field, type, initial) \
  void BONodeStyleSet##Name(NodePtr node, type value);
#define BO_DECLARE_SETTERS(type, member, ROWS) \
  ROWS(BO_DECLARE_LENGTH, BO_DECLARE_KEYWORD, BO_DECLARE_NUMBER, BO_SKIP_STYLE_ROW)
BO_STYLE_GROUPS(BO_DECLARE_SETTERS)
#undef BO_DECLARE_LENGTH
#undef BO_DECLARE_KEYWORD
#undef BO_DECLARE_NUMBER
#undef BO_DECLARE_SETTERS

// Width divided by height.
void BONodeStyleSetAspectRatio(NodePtr node, float ratio);
void BONodeStyleSetAspectRatioAuto(NodePtr node);
BOKeywordValue BONodeStyleGetFlexDirection(NodePtr node);

// --- Results of the last layout ---

// Whether the boxes of the node's children may be others than when this was last asked. A host that
// reads all boxes after a layout has to look below a node only then. The root's own box is told by
// nobody.
bool BONodeTakeNewLayout(NodePtr node);

// The border box, relative to the parent's. Right and bottom are 0 for every node.
float BONodeLayoutGetLeft(NodePtr node);
float BONodeLayoutGetTop(NodePtr node);
float BONodeLayoutGetRight(NodePtr node);
float BONodeLayoutGetBottom(NodePtr node);
float BONodeLayoutGetWidth(NodePtr node);
float BONodeLayoutGetHeight(NodePtr node);
float BONodeLayoutGetMarginLeft(NodePtr node);
float BONodeLayoutGetMarginRight(NodePtr node);
float BONodeLayoutGetMarginTop(NodePtr node);
float BONodeLayoutGetMarginBottom(NodePtr node);
float BONodeLayoutGetBorderLeft(NodePtr node);
float BONodeLayoutGetBorderRight(NodePtr node);
float BONodeLayoutGetBorderTop(NodePtr node);
float BONodeLayoutGetBorderBottom(NodePtr node);
float BONodeLayoutGetPaddingLeft(NodePtr node);
float BONodeLayoutGetPaddingRight(NodePtr node);
float BONodeLayoutGetPaddingTop(NodePtr node);
float BONodeLayoutGetPaddingBottom(NodePtr node);

}  // extern "C"
