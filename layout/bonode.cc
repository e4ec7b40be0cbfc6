/*
 * Puts the plain C functions of the layout engine on top of Node: a NodePtr is the node itself, so
 * most functions are one call on it or one access to a field. A few helpers translate at the
 * border, sizes into ones that may be absent and tagged keyword values into enums. The style
 * setters are generated from the rows of BO_STYLE_GROUPS and end in node->set, which gets the
 * group, the field and the new value. All layout functions lead to node->layout or
 * node->layout_row, and the getters at the end read what the node's unit holds.
 */
#include "layout/bonode.h"

#include <cstdlib>
#include <cstring>
#include <optional>
#include <utility>

#include "layout/dump.h"
#include "layout/keyword_name.h"
#include "layout/node.h"

namespace {

using bo::layout::DefLength;
using bo::layout::Fatal;
using bo::layout::Size;
using bo::layout::Style;
using bo::layout::usable_or_absent;

// Keywords are numbered from kBOFirstKeywordTag on. With 0 to 5 as the tags without a keyword, tag
// 8 becomes enum value 2.
template <class Keyword>
std::optional<Keyword> KeywordIn(const BOKeywordValue& value) {
  // Has to come before the subtraction, which would turn a smaller tag into a number that belongs
  // to no keyword.
  if (value.tag < kBOFirstKeywordTag) return std::nullopt;
  const auto keyword = static_cast<Keyword>(value.tag - kBOFirstKeywordTag);
  // The cast accepts any number, so the name table decides whether the enum has such a value. A
  // keyword that is missing from that table is therefore refused here, and its setter has no
  // effect.
  if (bo::layout::KeywordName(keyword).empty()) return std::nullopt;
  return keyword;
}

// Both template types follow from the member pointers, so the field decides which enum the tag is
// read as. A value without a keyword leaves the style as it was.
template <class Group, class Keyword>
void SetKeyword(NodePtr node, bo::layout::SharedGroup<Group> Style::*group, Keyword Group::*field,
                const BOKeywordValue& value) {
  if (const auto keyword = KeywordIn<Keyword>(value)) node->set(group, field, *keyword);
}

// Used for available, containing and view sizes, where a length may be absent. Viewports are
// passed on as they come.
Size SizeOf(float width, float height) {
  return {usable_or_absent(width), usable_or_absent(height)};
}

BOLayoutSize ForHost(Size size) { return {size.width, size.height}; }

}  // namespace

// --- Nodes ---

NodePtr BONodeNew() { return new bo::layout::Node; }
void BONodeFree(NodePtr node) { delete node; }
void BONodeSetAsText(NodePtr node) { node->set_as_text(); }
// Null may be stored, but then counts as no host: the getter ends the process on it.
void BONodeSetExternalHost(NodePtr node, void* host) { node->external_host = host; }
void* BONodeGetExternalHost(NodePtr node) {
  if (!node->external_host) Fatal("[bo:: NodeGetExternalHost] external host is empty");
  return node->external_host;
}

char* BONodeToString(NodePtr node, bool recursive, bool layout, bool style) {
  // The dumped string is a temporary that dies with this statement, so the caller gets a copy of
  // its own. strdup takes it from malloc, which is why BOFreeString has to use free and not
  // delete.
  char* const text = strdup(DumpNode(*node, {recursive, layout, style}).c_str());
  if (!text) Fatal("[bo:: NodeToString] out of memory");
  return text;
}
void BOFreeString(char* text) { std::free(text); }

// --- Tree ---

void BONodeInsertChild(NodePtr parent, NodePtr child, size_t index) {
  parent->insert_child_at(*child, index);
}
void BONodeAppendChild(NodePtr parent, NodePtr child) { parent->append_child(*child); }
void BONodeInsertBefore(NodePtr parent, NodePtr child, NodePtr reference) {
  parent->insert_child_before(*child, *reference);
}
void BONodeRemoveChild(NodePtr parent, NodePtr child) { parent->remove_child(*child); }
void BONodeRemoveAllChildren(NodePtr parent) { parent->remove_all_children(); }
size_t BONodeGetChildCount(NodePtr parent) { return parent->children().size(); }
NodePtr BONodeGetChild(NodePtr parent, size_t index) {
  // An index equal to the count is already too large here, although a child may be inserted there.
  if (index >= parent->children().size()) Fatal("[bo:: NodeGetChild] Child is not found");
  return parent->children()[index];
}
NodePtr BONodeGetParent(NodePtr node) {
  // A root has no answer, so a host can't climb up with this until it gets null.
  if (!node->parent()) Fatal("[bo:: NodeGetParent] Parent is not found");
  return node->parent();
}

// --- Layout ---

void BONodeCalculateLayout(NodePtr node, float available_width, float available_height,
                           float viewport_width, float viewport_height) {
  // The available size is passed twice, the second time as the containing size: percentages of the
  // root refer to the room it is given.
  const Size available = SizeOf(available_width, available_height);
  node->layout(available, available, {viewport_width, viewport_height}, /*dry=*/false);
}

BOLayoutSize BONodeCalculateDryLayout(NodePtr node, float available_width, float available_height,
                                      float viewport_width, float viewport_height) {
  const Size available = SizeOf(available_width, available_height);
  return ForHost(
      node->layout(available, available, {viewport_width, viewport_height}, /*dry=*/true));
}

void BONodeCalculateLayoutWithContainingSize(NodePtr node, float available_width,
                                             float available_height, float viewport_width,
                                             float viewport_height, float containing_width,
                                             float containing_height) {
  node->layout(SizeOf(available_width, available_height),
               SizeOf(containing_width, containing_height), {viewport_width, viewport_height},
               /*dry=*/false);
}

// The containing size comes before the viewport here and behind it in the function above. All of
// them are floats, so the compiler doesn't notice when a caller swaps them.
BOLayoutSize BONodeCalculateDryLayoutWithContainingSize(
    NodePtr node, float available_width, float available_height, float containing_width,
    float containing_height, float viewport_width, float viewport_height) {
  return ForHost(node->layout(SizeOf(available_width, available_height),
                              SizeOf(containing_width, containing_height),
                              {viewport_width, viewport_height}, /*dry=*/true));
}

void BONodeCalculateRowLayout(NodePtr node, float available_width, float available_height,
                              float viewport_width, float viewport_height, float view_width,
                              float view_height, BOKeywordValue align_items) {
  using bo::AlignItems;
  // The view takes the place of the containing size. An align-items value without a keyword falls
  // back to Stretch, where a style setter would ignore it.
  node->layout_row(SizeOf(available_width, available_height), SizeOf(view_width, view_height),
                   {viewport_width, viewport_height},
                   KeywordIn<AlignItems>(align_items).value_or(AlignItems::Stretch));
}

void BONodeMarkDirty(NodePtr node) { node->mark_dirty(); }
void BONodeMarkDirtyAndPropagateToDescendants(NodePtr node) { node->mark_subtree_dirty(); }
bool BONodeIsDirty(NodePtr node) { return node->is_dirty(); }
void BONodeClearMeasureCache(NodePtr node) {
  // A node without text caches has nothing to forget. No mark is set here, so this alone asks for
  // no new layout.
  if (node->text_caches()) node->text_caches()->clear();
}

// --- Callbacks ---

void BONodeSetMeasureFunc(NodePtr node, BOMeasureFunc measure) { node->set_measure(measure); }
void BONodeClearMeasureFunc(NodePtr node) { node->set_measure(nullptr); }
bool BONodeHasMeasureFunc(NodePtr node) { return node->measure != nullptr; }
// Unlike the measure function, which goes through set_measure, this callback and those below are
// only stored in their fields. Nothing is marked by it.
void BONodeSetBaselineFunc(NodePtr node, BOBaselineFunc baseline) { node->baseline = baseline; }
void BONodeSetResolveCalc(NodePtr node, BOResolveCalcFunc resolve) { node->resolve_calc = resolve; }
// Should be set before a calc handle can be replaced, since the node gives handles back through
// it.
void BONodeSetFreeCalcHandle(NodePtr node, BOFreeCalcHandleFunc free_handle) {
  node->free_calc_handle = free_handle;
}
void BONodeSetDirtyCallback(NodePtr node, BODirtyFunc dirty) { node->dirty_callback = dirty; }
void BONodeClearDirtyCallback(NodePtr node) { node->dirty_callback = nullptr; }

// --- Style ---

#define BO_DEFINE_LENGTH(Name, field, initial)                               \
  void BONodeStyleSet##Name(NodePtr node, float points) {                    \
    node->set(group, &Group::field, DefLength::Points(points));              \
  }                                                                          \
  void BONodeStyleSet##Name##Percentage(NodePtr node, float fraction) {      \
    node->set(group, &Group::field, DefLength::Percent(fraction));           \
  }                                                                          \
  void BONodeStyleSet##Name##Auto(NodePtr node) {                            \
    node->set(group, &Group::field, DefLength::Auto());                      \
  }                                                                          \
  void BONodeStyleSet##Name##None(NodePtr node) {                            \
    node->set(group, &Group::field, DefLength::Undefined());                 \
  }                                                                          \
  void BONodeStyleSet##Name##CalcHandle(NodePtr node, int32_t calc_handle) { \
    node->set(group, &Group::field, DefLength::Custom(calc_handle));         \
  }
// The rows hand the same kind of columns to whichever macro they get, so `type` and `initial` must
// be accepted though they aren't used. The enum is deduced from the field.
#define BO_DEFINE_KEYWORD(Name, field, type, initial)             \
  void BONodeStyleSet##Name(NodePtr node, BOKeywordValue value) { \
    SetKeyword(node, group, &Group::field, value);                \
  }
// Here `type` is used: it is the C type of the argument.
#define BO_DEFINE_NUMBER(Name, field, type, initial) \
  void BONodeStyleSet##Name(NodePtr node, type value) { node->set(group, &Group::field, value); }
// The functions have C names, so the namespace only keeps `Group` and `group` apart.
#define BO_DEFINE_SETTERS(type, member, ROWS)                                      \
  namespace type##Setters {                                                        \
    using Group = bo::layout::type;                                                \
    constexpr auto group = &Style::member;                                         \
    extern "C" {                                                                   \
    ROWS(BO_DEFINE_LENGTH, BO_DEFINE_KEYWORD, BO_DEFINE_NUMBER, BO_SKIP_STYLE_ROW) \
    }                                                                              \
  }
// The macro needs its own extern "C". Inside a namespace a function is a new one to C++, and only
// the C linkage makes it the same function as the one that the header declares globally.
BO_STYLE_GROUPS(BO_DEFINE_SETTERS)

void BONodeStyleSetAspectRatio(NodePtr node, float ratio) {
  node->set(&Style::other, &bo::layout::OtherStyle::aspect_ratio, ratio);
}
void BONodeStyleSetAspectRatioAuto(NodePtr node) {
  // The field is an optional, and no ratio is an empty one. A plain number couldn't express that.
  static constexpr std::optional<float> kNone;
  node->set(&Style::other, &bo::layout::OtherStyle::aspect_ratio, kNone);
}
// The reverse of KeywordIn: enum value 2 goes out as tag 8, so the answer can be handed to the
// setter again.
BOKeywordValue BONodeStyleGetFlexDirection(NodePtr node) {
  const auto direction = static_cast<uint32_t>(node->style().flex->flex_direction);
  return {kBOFirstKeywordTag + direction, {}};
}

// --- Results of the last layout ---

bool BONodeTakeNewLayout(NodePtr node) { return std::exchange(node->has_new_layout, false); }
// These getters compute nothing and start no layout. On a dirty node they answer what the unit
// holds at that moment.
float BONodeLayoutGetLeft(NodePtr node) { return node->unit.result.origin.x; }
float BONodeLayoutGetTop(NodePtr node) { return node->unit.result.origin.y; }
// The argument isn't read. A host that needs the right edge adds left and width: 10 and 30 give
// 40, measured from the parent's left edge.
float BONodeLayoutGetRight(NodePtr) { return 0; }
float BONodeLayoutGetBottom(NodePtr) { return 0; }
float BONodeLayoutGetWidth(NodePtr node) { return node->unit.result.size.width; }
float BONodeLayoutGetHeight(NodePtr node) { return node->unit.result.size.height; }
#define BO_DEFINE_EDGE_GETTERS(Name, member)                                           \
  float BONodeLayoutGet##Name##Left(NodePtr node) { return node->unit.member.left; }   \
  float BONodeLayoutGet##Name##Right(NodePtr node) { return node->unit.member.right; } \
  float BONodeLayoutGet##Name##Top(NodePtr node) { return node->unit.member.top; }     \
  float BONodeLayoutGet##Name##Bottom(NodePtr node) { return node->unit.member.bottom; }
// Makes BONodeLayoutGetMarginLeft, which reads unit.margin.left, and its three siblings. They get
// their C linkage from the declarations in the header, so a new edge group has to be declared
// there too.
BO_DEFINE_EDGE_GETTERS(Margin, margin)
BO_DEFINE_EDGE_GETTERS(Border, border)
BO_DEFINE_EDGE_GETTERS(Padding, padding)
