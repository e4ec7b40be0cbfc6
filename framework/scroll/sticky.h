#pragma once

#include "framework/scroll/section.h"

namespace framework {

// What begins below the edge of the window: a header that sticks there, and the body of a scroll
// view whose header scrolls away first.
class RenderBelowEdge : public RenderObject {
 public:
  void SetOffsetTop(float offset) {
    offset_top_ = offset;
    MarkNeedsLayout();
  }

 protected:
  explicit RenderBelowEdge(float offset_top) : offset_top_(offset_top) {}
  float offset_top() const { return std::isfinite(offset_top_) ? offset_top_ : 0; }

 private:
  float offset_top_;
};

// A part of a scroll view whose headers stay in sight as long as it does.
class RenderStickySection final : public RenderSection {
 public:
  RenderStickySection(bool pushes_header, EdgeInsets padding, const Children& rows)
      : RenderSection({.padding = padding}), pushes_header_(pushes_header) {
    SetChildren(rows);
  }
  void Visit(vm::Visitor& visitor) const override;

  // Whether its end takes the header with it; else the next header covers this one.
  bool pushes_header() const { return pushes_header_; }
  void SetPushesHeader(bool pushes) {
    pushes_header_ = pushes;
    MarkNeedsLayout();
  }

 private:
  void Sync(Rows& rows) override;
  bool IsExact() const override { return true; }
  RenderObject* MakeRow(size_t index) override { return RowAt(index); }
  RenderObject* RowAt(size_t index) const override {
    return index < shown_.size() ? shown_[index] : nullptr;
  }

  bool pushes_header_;
  Children shown_;  // as of the last layout
};

// Lies in a section, or in the scroll view itself, which is its section then. It moves with its
// section until the window's edge has reached it, and stays there. The scroll view places, paints
// and touches it, for it lies above all rows.
class RenderStickyHeader final : public RenderBelowEdge {
 public:
  RenderStickyHeader(Peer peer, EdgeInsets padding, float offset_top, OnPeerBool stuck,
                     RenderObject* child)
      : RenderBelowEdge(offset_top), peer_(peer), padding_(padding), on_stuck_(stuck) {
    AdoptChild(child);
  }

  float LayoutPart(const VisiblePart& part) override;
  void PutAt(Point start) override { own_place_ = start; }

  // The window begins `seen` points from the start of its section.
  void Stick(double seen, double section_length);
  // True: scripts have to hear of it.
  bool HasNews() const { return is_stuck_ != told_stuck_; }
  void Tell();

  void SetPadding(EdgeInsets padding) {
    padding_ = padding;
    MarkNeedsLayout();
  }
  void SetStuckCallback(OnPeerBool stuck) { on_stuck_ = stuck; }

 private:
  const Peer peer_;
  EdgeInsets padding_;
  OnPeerBool on_stuck_;
  Point own_place_;
  bool is_horizontal_ = false, is_reversed_ = false;
  bool is_stuck_ = false, told_stuck_ = false;
};

}  // namespace framework
