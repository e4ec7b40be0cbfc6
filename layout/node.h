#pragma once
// A node of the layout tree: links, style, callbacks of its host, and what the layout found out.
//
// Links own nothing. A node that changes is marked dirty together with its ancestors; the next
// layout of the tree looks at the marked nodes again and answers for all others from their caches.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <vector>

#include "layout/bonode.h"
#include "layout/cache.h"
#include "layout/geometry.h"
#include "layout/style.h"

namespace bo::layout {

struct Pass;

// Ends the process: the caller broke a rule that it could have kept.
[[noreturn]] void Fatal(const char* message);

// What the layout keeps about a node.
struct LayoutUnit {
  LayoutCache cache;
  Rect result;  // border box, relative to the parent's
  Edges margin;
  Edges padding;
  Edges border;
};

// What the host of a measured node is asked, all of it about the content without the edges.
struct MeasureRequest {
  Size size;       // imposed, absent where the content is free
  Size available;  // room for the content
  Size min, max;   // limits, the maximum infinite without one

  friend bool operator==(const MeasureRequest& a, const MeasureRequest& b) {
    return same(a.size, b.size) && same(a.available, b.available) && same(a.min, b.min) &&
           same(a.max, b.max);
  }
};

// The last measurements of a text node: asking the host to break text into lines is expensive.
struct TextCaches {
  struct Measurement {
    MeasureRequest request;
    Size answer;
  };
  struct Baseline {
    Size size;
    Length answer;
  };
  RecentEntries<Measurement, 3> measurements;
  RecentEntries<Baseline, 3> baselines;

  void clear() {
    measurements.clear();
    baselines.clear();
  }
};

class Node {
  // What a parent with thousands of children looks at in each of them comes first.
  Style style_;

 public:
  BOMeasureFunc measure = nullptr;
  BOResolveCalcFunc resolve_calc = nullptr;
  LayoutUnit unit;
  // Set while the node is being laid out: its children must not change then.
  bool busy = false;
  // The boxes of the children may have changed since the host last read them.
  bool has_new_layout = false;

  void* external_host = nullptr;
  BOBaselineFunc baseline = nullptr;
  BOFreeCalcHandleFunc free_calc_handle = nullptr;
  BODirtyFunc dirty_callback = nullptr;

  Node() = default;
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;
  // Takes the node out of its parent, leaves its children without one, gives calc handles back.
  ~Node();

  // --- Tree ---

  Node* parent() const { return parent_; }
  const std::vector<Node*>& children() const {
    if (has_gaps_) close_gaps();
    return children_;
  }
  void append_child(Node& child) { insert_child_at(child, children().size()); }
  void insert_child_at(Node& child, size_t index);
  void insert_child_before(Node& child, const Node& reference);
  void remove_child(Node& child);
  void remove_all_children();

  // --- Style ---

  const Style& style() const { return style_; }
  template <class Group, class Value>
  void set(SharedGroup<Group> Style::*group, Value Group::*field,
           const std::type_identity_t<Value>& value) {
    const Value old = (*(style_.*group)).*field;
    if constexpr (std::is_same_v<Value, DefLength>) take_calc_handle(old, value);
    if (old == value) return;
    (style_.*group).edit().*field = value;
    base_dependence_known_ = false;
    mark_dirty();
    if constexpr (std::is_same_v<Value, DefLength>) give_back_calc_handle(old);
  }
  // Whether the border box along an axis depends on the inner size of the parent there.
  bool depends_on_parent(Axis axis) const;

  // --- Dirty marks ---

  bool is_dirty() const { return dirty_; }
  void mark_dirty();
  void mark_subtree_dirty();

  // --- Layout ---

  // Lays out the tree below the node. Absent sizes are no constraint. A dry layout leaves the dirty
  // marks as they are.
  Size layout(Size available, Size containing, Size viewport, bool dry);
  Size layout(Pass& pass, Size available, Size containing, bool dry);
  // Lays it out as a row of a view that scrolls.
  void layout_row(Size available, Size view, Size viewport, AlignItems align_items);

  void set_as_text() { text_caches_ = std::make_unique<TextCaches>(); }
  TextCaches* text_caches() const { return text_caches_.get(); }
  void set_measure(BOMeasureFunc measure);

 private:
  void stop_if_busy() const;
  size_t index_of(const Node& child) const;  // gaps included
  void close_gaps() const;
  void clear_caches();
  void clear_caches_of_ancestors();
  void settle_marks(bool dry);
  void take_calc_handle(const DefLength& old, const DefLength& value);
  void give_back_calc_handle(const DefLength& old);

  bool dirty_ = true;
  // The caches of this node are empty and all of its ancestors know that.
  bool ancestors_know_ = true;
  mutable bool base_dependence_known_ = false;
  mutable bool depends_on_parent_[2] = {};
  mutable bool has_gaps_ = false;  // There are nulls among the children.
  Node* parent_ = nullptr;
  // Where the node stood among its siblings when it was last looked up.
  mutable size_t last_index_ = 0;
  // Where the child stood that was looked up last.
  mutable size_t last_found_ = 0;
  // Thousands of children may go one after the other: each leaves a null, until somebody asks for
  // them all. The last element is never null, so a node without children has an empty list.
  mutable std::vector<Node*> children_;
  std::unique_ptr<TextCaches> text_caches_;
  std::vector<int32_t> calc_handles_;  // one reference each, in the order in which they came
};

}  // namespace bo::layout
