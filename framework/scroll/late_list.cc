/*
 * Lays out lists and grids whose rows are mounted by index on request. LateChildren holds the
 * current rows, shown_ those of the last layout: Sync brings the second in line with the first,
 * and MakeRow mounts a row that is missing and makes it a child. A row that was mounted in between
 * has no parent until then. So the functions further down find its list by a search through the
 * tree, and repeat the layout until the rows around given objects have their place.
 */
#include "framework/scroll/late_list.h"

#include <utility>

#include "framework/render/layout_node.h"
#include "framework/window.h"

namespace framework {

namespace {

using Style = RenderSection::Style;

class LateList final : public RenderSection {
 public:
  LateList(Peer container, LateChildren::Mount mount, vm::Value rows, const Style& style)
      : RenderSection(style), late_(container, mount, rows) {
    SetChildren(ReadList<RenderObject>(rows));
  }

  void Visit(vm::Visitor& visitor) const override {
    RenderSection::Visit(visitor);
    late_.Visit(visitor);
    // shown_ can still hold rows that the list has already lost, so they are visited besides the
    // list.
    for (const RenderObject* row : shown_) visitor.Visit(row);
  }
  // Without the flag, Sync would overlook a row that has taken the place of another, for the
  // length is the same then.
  void Refresh() {
    has_changed_ = true;
    MarkNeedsLayout();
  }
  // Compares objects in the list as it is now, not in shown_, so it also finds a row that no
  // layout has seen yet.
  bool Has(const RenderObject& row) const {
    size_t index = 0;
    while (index < late_.size() && late_.At(index) != &row) ++index;
    return index < late_.size();
  }
  // Rows that are mounted, but have no place yet.
  void ListWaiting(std::vector<RenderObject*>& rows) const {
    for (size_t i = 0; i < late_.size(); ++i) {
      RenderObject* row = late_.At(i);
      if (row && !row->parent()) rows.push_back(row);
    }
  }

 private:
  void Sync(Rows& rows) override {
    // The exchange stands first, so the flag is cleared also when the lengths differ.
    if (!std::exchange(has_changed_, false) && rows.size() == late_.size()) return;
    shown_.resize(late_.size());
    Children children;
    for (size_t i = 0; i < shown_.size(); ++i) {
      shown_[i] = late_.At(i);
      // A row that was mounted outside MakeRow is noted in shown_, but isn't made a child here:
      // that happens when the layout asks for its index.
      if (shown_[i] && shown_[i]->parent() == this) children.push_back(shown_[i]);
    }
    Follow(rows, {shown_.begin(), shown_.end()});
    SetChildren(children);
  }
  RenderObject* MakeRow(size_t index) override {
    RenderObject* row = late_.Mounted(index);
    // Mounting can make the list longer, while shown_ keeps its length until the next Sync. A row
    // past that length has no slot here yet.
    if (!row || index >= shown_.size()) return nullptr;
    if (row->parent() != this) Insert(*row, nullptr);
    return shown_[index] = row;
  }
  RenderObject* RowAt(size_t index) const override {
    return index < shown_.size() ? shown_[index] : nullptr;
  }

  LateChildren late_;
  // As of the last layout: what was seen then stays, also behind many new rows.
  Children shown_;
  bool has_changed_ = true;
};

}  // namespace

vm::Value NewLateList(Peer container, LateChildren::Mount mount, vm::Value rows,
                      const Style& style) {
  return ToHeap(std::make_unique<LateList>(container, mount, rows, style));
}

void RefreshLateList(RenderObject& list) {
  // Objects of other kinds are left alone, so AskForRow can pass whatever section it has found.
  if (auto* late = dynamic_cast<LateList*>(&list)) late->Refresh();
}

// ---- Rows around an object ------------------------------------------------------------------

namespace {

constexpr int kMostLevels = 20;  // of lists in lists

// The list that has this row, but no place for it yet. What lies in other rows like that is looked
// through last, for lists in lists are few.
LateList* ListOf(const RenderObject& row, RenderObject& below) {
  // `objects` is the stack of what is still to be looked at. `waiting` gathers the rows without a
  // parent, which the way over first_child() doesn't reach.
  std::vector<RenderObject*> objects{&below}, waiting;
  while (!objects.empty()) {
    RenderObject* next = objects.back();
    objects.pop_back();
    if (auto* list = dynamic_cast<LateList*>(next)) {
      if (list->Has(row)) return list;
      list->ListWaiting(waiting);
    }
    for (RenderObject* child = next->first_child(); child; child = child->next_sibling()) {
      objects.push_back(child);
    }
    // Waiting rows can contain lists with waiting rows of their own, so this swap may happen
    // several times. The search ends when both are empty.
    if (objects.empty()) std::swap(objects, waiting);
  }
  return nullptr;
}

// One step outwards: to the parent, or from a row without one to the list that holds it. Null if
// there is neither.
RenderObject* Around(const RenderObject& object, RenderObject& below) {
  return object.parent() ? object.parent() : ListOf(object, below);
}

// Has the outermost list that hasn't laid out the row with this object do so in the next layout.
// False: there is none, or none that is displayed, where rows would be measured without any width.
bool AskForRow(RenderObject& object, RenderObject& below) {
  RenderSection* outermost = nullptr;
  RenderObject* row = nullptr;
  // The way leads outwards and each hit replaces the one before, so the last is the outermost. If
  // a row of list A contains list B and neither has laid out its row, A is asked now, and B in the
  // next round.
  for (RenderObject* inner = &object; inner != &below;) {
    RenderObject* around = Around(*inner, below);
    if (!around) return false;  // It has left.
    auto* section = dynamic_cast<RenderSection*>(around);
    if (section && !section->HasLaidOut(*inner)) outermost = section, row = inner;
    inner = around;
  }
  if (!outermost || !IsDisplayed(*outermost, &below)) return false;
  // Without this parent the row may be missing from shown_, so the next Sync has to read the list
  // again, even at the same length.
  if (row->parent() != outermost) RefreshLateList(*outermost);
  outermost->AskFor(*row);
  return true;
}

}  // namespace

void LayOutRowsAround(const std::vector<RenderObject*>& objects, RenderObject& below) {
  Window& window = below.window();
  window.LayOut();
  // Each round settles one level: an object in three nested lists takes up to three rounds, and
  // one more that finds nothing left to ask for.
  for (int level = 0; level < kMostLevels && !window.is_laying_out(); ++level) {
    bool is_waiting = false;
    // `|=` evaluates its right side in any case, so all objects ask before the one layout that
    // serves them together.
    for (RenderObject* object : objects) is_waiting |= AskForRow(*object, below);
    if (!is_waiting) return;
    window.LayOut();
  }
}

bool IsPartOf(const RenderObject& object, RenderObject& below) {
  // An object counts as part of itself. The climb ends with null when a row belongs to no list
  // below.
  const RenderObject* around = &object;
  while (around && around != &below) around = Around(*around, below);
  return around;
}

// ---- Slots ----------------------------------------------------------------------------------

void DeclareLateLists(Slots& slots) {
  // The peer becomes the container that the mount export receives with each index.
  slots.On<Slot::kMountListView, [](Peer peer, EdgeInsets padding, Color color, vm::Value rows) {
    return std::make_unique<LateList>(peer, ListViewMountChild, rows,
                                      Style{.padding = padding, .background = color});
  }>();
  slots.On<Slot::kListViewRefreshLazyChildren, &LateList::Refresh>();
  DeclareStyle<Slot::kUpdateListViewPadding, &Style::padding>(slots);
  DeclareStyle<Slot::kUpdateListViewBackgroundColor, &Style::background>(slots);

  slots.On<Slot::kMountGridView, [](Peer peer, const GridProps& grid, vm::Value rows) {
    return std::make_unique<LateList>(peer, GridViewMountChild, rows, StyleOf(grid));
  }>();
  slots.On<Slot::kGridViewRefreshLazyChildren, &LateList::Refresh>();
  DeclareStyle<Slot::kUpdateGridViewType, &Style::masonry>(slots);
  DeclareStyle<Slot::kUpdateGridViewCrossAxisCount, &Style::columns>(slots);
  DeclareStyle<Slot::kUpdateGridViewMainAxisSpacing, &Style::gap>(slots);
  DeclareStyle<Slot::kUpdateGridViewCrossAxisSpacing, &Style::cross_gap>(slots);
  DeclareStyle<Slot::kUpdateGridViewMaxCrossAxisExtent, &Style::widest>(slots);
  DeclareStyle<Slot::kUpdateGridViewPadding, &Style::padding>(slots);
  DeclareStyle<Slot::kUpdateGridViewBackgroundColor, &Style::background>(slots);
}

}  // namespace framework
