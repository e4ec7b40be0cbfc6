#include "layout/node.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "layout/compute.h"

namespace bo::layout {
namespace {

bool is_same_or_below(const Node* node, const Node& top) {
  while (node && node != &top) node = node->parent();
  return node != nullptr;
}

}  // namespace

void Fatal(const char* message) {
  std::fprintf(stderr, "%s\n", message);
  std::abort();
}

Node::~Node() {
  stop_if_busy();
  if (parent_) parent_->remove_child(*this);
  for (Node* child : children()) child->parent_ = nullptr;
  if (!calc_handles_.empty() && !free_calc_handle)
    Fatal("[bo:: NodeFree] calc handles are left, but no callback to free them");
  for (const int32_t handle : calc_handles_) free_calc_handle(handle);
}

// --- Tree ---

void Node::stop_if_busy() const {
  if (busy) Fatal("[bo:: Node] the tree was changed while it is being laid out");
}

size_t Node::index_of(const Node& child) const {
  // Siblings that came or went since the last look-up moved the child by a few places. If they were
  // thousands, then it stands beside the child that was looked up before it.
  const size_t last = children_.size() - 1;
  const size_t starts[] = {std::min(child.last_index_, last), std::min(last_found_, last)};
  for (size_t distance = 0;; ++distance) {
    for (const size_t start : starts) {
      for (const size_t index : {start - distance, start + distance}) {
        if (index > last || children_[index] != &child) continue;
        last_found_ = child.last_index_ = index;
        return index;
      }
    }
  }
}

void Node::close_gaps() const {
  std::erase(children_, nullptr);
  has_gaps_ = false;
}

void Node::insert_child_at(Node& child, size_t index) {
  stop_if_busy();
  if (index > children().size()) Fatal("[bo:: NodeInsertChild] The index is above the child count");
  // Only a node that has children can stand above its new parent.
  if (&child == this || (!child.children_.empty() && is_same_or_below(this, child)))
    Fatal("[bo:: NodeInsertChild] A node can't be put into itself");

  if (child.parent_ == this) {
    const size_t old_index = index_of(child);
    children_.erase(children_.begin() + static_cast<ptrdiff_t>(old_index));
    if (old_index < index) --index;
  } else if (child.parent_) {
    child.parent_->remove_child(child);
  }
  children_.insert(children_.begin() + static_cast<ptrdiff_t>(index), &child);
  child.parent_ = this;
  child.last_index_ = index;
  mark_dirty();
}

void Node::insert_child_before(Node& child, const Node& reference) {
  if (&child == &reference) return;
  if (reference.parent_ != this) return mark_dirty();
  if (has_gaps_) close_gaps();
  insert_child_at(child, index_of(reference));
}

void Node::remove_child(Node& child) {
  if (children_.empty()) return;
  stop_if_busy();
  if (child.parent_ == this) {
    children_[index_of(child)] = nullptr;
    has_gaps_ = true;
    child.parent_ = nullptr;
    while (!children_.empty() && !children_.back()) children_.pop_back();
  }
  mark_dirty();
}

void Node::remove_all_children() {
  stop_if_busy();
  for (Node* child : children()) child->parent_ = nullptr;
  children_.clear();
  mark_dirty();
}

// --- Style ---

bool Node::depends_on_parent(Axis axis) const {
  if (!base_dependence_known_) {
    for (const Axis each : kAxes)
      depends_on_parent_[static_cast<int>(each)] = style_.depends_on_parent(each);
    base_dependence_known_ = true;
  }
  return depends_on_parent_[static_cast<int>(axis)];
}

void Node::set_measure(BOMeasureFunc new_measure) {
  measure = new_measure;
  clear_caches();
  clear_caches_of_ancestors();
}

void Node::take_calc_handle(const DefLength& old, const DefLength& value) {
  if (value.kind() != DefLength::Kind::Custom) return;
  if (value == old && free_calc_handle)
    free_calc_handle(value.calc_handle());  // the node holds a reference to it already
  else
    calc_handles_.push_back(value.calc_handle());
}

void Node::give_back_calc_handle(const DefLength& old) {
  // Without a callback the handle waits until the node is freed.
  if (old.kind() != DefLength::Kind::Custom || !free_calc_handle) return;
  const auto found = std::find(calc_handles_.begin(), calc_handles_.end(), old.calc_handle());
  if (found == calc_handles_.end()) return;
  calc_handles_.erase(found);
  free_calc_handle(old.calc_handle());
}

// --- Dirty marks ---

void Node::clear_caches() {
  unit.cache.clear();
  if (text_caches_) text_caches_->clear();
}

// Ancestors that are being laid out asked for this themselves, through the callback of a measured
// node; what they found out in this pass stays true.
void Node::clear_caches_of_ancestors() {
  for (Node* node = parent_; node && !node->ancestors_know_ && !node->busy; node = node->parent_)
    node->clear_caches();
}

void Node::mark_dirty() {
  for (Node* node = this; node && !node->ancestors_know_;) {
    Node* const parent = node->parent_;
    node->clear_caches();
    node->ancestors_know_ = true;
    if (!node->dirty_) {
      node->dirty_ = true;
      if (node->dirty_callback) node->dirty_callback(node);
    }
    node = parent;
  }
}

void Node::mark_subtree_dirty() {
  clear_caches_of_ancestors();
  std::vector<Node*> open{this};
  while (!open.empty()) {
    Node* const node = open.back();
    open.pop_back();
    node->clear_caches();
    open.insert(open.end(), node->children().rbegin(), node->children().rend());
    if (!node->dirty_) {
      node->dirty_ = true;
      if (node->dirty_callback) node->dirty_callback(node);
    }
  }
}

// After a layout the caches are full again, so nobody may count as told any more.
void Node::settle_marks(bool dry) {
  const auto is_marked = [dry](const Node* node) {
    return dry ? node->ancestors_know_ : node->dirty_;
  };
  std::vector<Node*> open;
  if (is_marked(this)) open.push_back(this);
  while (!open.empty()) {
    Node* const node = open.back();
    open.pop_back();
    node->ancestors_know_ = false;
    if (!dry) node->dirty_ = false;
    std::copy_if(node->children().begin(), node->children().end(), std::back_inserter(open),
                 is_marked);
  }
}

// --- Layout ---

Size Node::layout(Size available, Size containing, Size viewport, bool dry) {
  Pass pass(viewport);
  return layout(pass, available, containing, dry);
}

Size Node::layout(Pass& pass, Size available, Size containing, bool dry) {
  if (busy) Fatal("[bo:: Node] a layout asked for itself");
  const Size size = LayoutRoot(pass, *this, available, containing);
  // The parent, if there is one, has not placed this box.
  if (parent_) {
    unit.cache.drop_position();
    clear_caches_of_ancestors();
  }
  settle_marks(dry);
  return size;
}

void Node::layout_row(Size available, Size view, Size viewport, AlignItems align_items) {
  if (busy) Fatal("[bo:: Node] a layout asked for itself");
  Pass pass(viewport);
  LayoutRow(pass, *this, available, view, align_items);
  settle_marks(/*dry=*/false);
}

}  // namespace bo::layout
