#pragma once

#include <functional>
#include <vector>

#include "engine/ui/include/ui_library.h"
#include "framework/slots.h"
#include "tarnwell/base/time_point.h"
#include "tarnwell/base/transformation_matrix.h"

namespace framework {

using tarnwell::base::TimeDelta, tarnwell::base::TimePoint;
using ui::Point;

class DragTaker;
class Painter;
class RenderStickyHeader;
class ScrollPartner;
class Window;

// The objects under a point, innermost first, each with the point in its box.
class HitPath {
 public:
  struct Entry {
    const RenderObject* object;
    Point point;
  };

  void Add(const RenderObject& object, Point point) { entries_.push_back({&object, point}); }
  // With these two one takes back what was added, when nothing was hit after all.
  size_t size() const { return entries_.size(); }
  void Shrink(size_t size) { entries_.resize(size); }

  const std::vector<Entry>& entries() const { return entries_; }

 private:
  std::vector<Entry> entries_;
};

class RenderObject;

// What a window shows of an object. Lengths run along the way of scrolling, from the object's own
// start.
struct VisiblePart {
  float start = 0, length = 0;   // start < 0: the object begins further down
  float before = 0, behind = 0;  // how far around that everything has to be ready
  float across = 0;
  bool horizontal = false;
  bool only_places = false;   // rows of sections aren't measured yet
  bool reversed = false;      // the start is at the right, or at the bottom
  bool first_on_top = false;  // of what overlaps
  // Where the whole content begins, which the object is a part of: along the way of scrolling and
  // across it. Absolute rows lie in the first view of the content, whatever list they stand in.
  double content_start = 0, content_side = 0;
  // What the content has to hold beside the lengths of its rows: absolute ones along the way of
  // scrolling, all of them across it. They enter themselves.
  struct Held {
    float along = 0, across = 0;
    bool awaits_rows = false;  // scripts are building some that will be seen
  };
  Held* held = nullptr;
  // Who sticks to the edge of the window enters itself.
  std::vector<RenderStickyHeader*>* sticky = nullptr;
  // Of a list that is all of the content: its length in the view of the scripts, who are told the
  // first and the last row that is laid out. NaN: they don't know.
  const std::function<double(int32_t first, int32_t last)>* whole_length = nullptr;

  // The same, as a child has it that begins this much further down and to the side.
  VisiblePart For(double along, double beside) const {
    VisiblePart part = *this;
    part.start = static_cast<float>(start - along);
    part.content_start -= along;
    part.content_side -= beside;
    return part;
  }
  // How large a row of this length is.
  Size BoxOf(float length) const {
    return horizontal ? Size{length, across} : Size{across, length};
  }
  // In a box of this length: what lies `start` points from its start.
  Point PlaceOf(double start, double length, double box_length, double beside) const {
    const double along = reversed ? box_length - start - length : start;
    return horizontal ? Point{along, beside} : Point{beside, along};
  }
  // Puts a row there; an absolute one at its place in the first view of the content.
  void Put(RenderObject& row, double start, double length, double box_length, double beside) const;
  void PutInFirstView(RenderObject& row, double box_length) const;
  // A row has got its place in this box.
  void HoldAcross(const RenderObject& row) const;
};

// What stands behind the elements of a page and the widgets around them.
//
// The heap owns all objects; they point at each other plainly. A widget's handle holds one object,
// the pages hold the others, and who is in a tree keeps all of the tree alive. Who leaves it stays
// with the window until the next frame: a handler may take out the object that is being painted,
// and a collection would delete it with its method still running. So walks that call handlers use
// ForEachChild, or go over children(), a copy, and pass by who has left.
//
// Constructors and marks call nothing outside this module, for nobody visits an object that isn't
// in the heap yet. What marks ask for is told to the UI engine when the slot ends.
class RenderObject : public vm::NativeObject {
 public:
  RenderObject();

  Window& window() const { return window_; }
  RenderObject* parent() const { return parent_; }
  RenderObject* first_child() const { return first_child_; }
  RenderObject* last_child() const { return last_child_; }
  RenderObject* next_sibling() const { return next_sibling_; }
  RenderObject* previous_sibling() const { return previous_sibling_; }
  Children children() const;
  // Passes by who is taken out meanwhile.
  template <typename Visit>
  void ForEachChild(Visit&& visit) const {
    if (first_child_ == last_child_) {  // As in most objects: without a copy.
      if (first_child_) visit(*first_child_);
      return;
    }
    for (RenderObject* child : children()) {
      if (child->parent_ == this) visit(*child);
    }
  }
  // Whether it is part of a page or bar, as of the last frame.
  bool attached() const { return attached_; }
  bool IsIn(const RenderObject& other) const;

  // The child leaves the place where it was. Null: at the end.
  void Insert(RenderObject& child, RenderObject* before);
  void Remove(RenderObject& child);
  void SetChildren(const Children& children);
  // The new child takes the place of the first one; null only takes that out.
  void AdoptChild(RenderObject* child);

  void Visit(vm::Visitor& visitor) const override;

  // All that it draws lies in here, counted from its place: who sees nothing of this needn't paint
  // it. Kept until something in it changes.
  const engine::Rect& Reach();

  // Its box: where it starts in its parent, and how large it is.
  Point place() const { return place_; }
  Size size() const { return size_; }
  void SetPlace(Point place);
  // A column's child begins here; margins lie before its box.
  virtual void PutAt(Point start) { SetPlace(start); }
  // The smallest upright rectangle in the parent that holds this one of its own.
  Rect InParent(const Rect& rect) const;
  // The smallest upright rectangle in the window, in points, that holds this one of its own.
  Rect InWindow(const Rect& rect) const;
  // Whether it draws something of its own: the layout node around it may be hidden.
  bool IsVisible() const;
  // The size in which it is drawn in a layer of its own.
  Size PixelSize() const;
  bool Contains(Point point) const {
    return point.x >= 0 && point.y >= 0 && point.x < size_.width && point.y < size_.height;
  }

  // --- What an element overrides ---

  // The size comes from outside. Here: the children get the same one.
  virtual void Layout(Size size);
  // What it leaves free of the box that its parent gives it. Here: what EdgesOfElement says, if it
  // is a host.
  virtual EdgeInsets Edges() const;
  // Its length in a column; here: that of its children, one behind the other, all laid out.
  virtual float LayoutPart(const VisiblePart& part);

  // An absolute row of a scroll view: it takes no room among the others, and stays when they move.
  virtual bool StandsApart() const { return false; }
  // Nor does a row that is hidden, also where it has never been laid out.
  virtual bool TakesPlace() const { return true; }

  // Its picture, which is on its way, will say how large it is.
  virtual bool AwaitsSize() const { return false; }

  // Neither painted nor touched, with all that is in it.
  virtual bool IsGone() const { return false; }
  // Its own pictures and its children; here: the children, in their order.
  virtual void Paint(Painter& painter);
  // Whether something is applied to its finished content. Then that is a layer of its own:
  virtual bool KeepsLayer() const { return false; }
  // Pushes clip, matrix, opacity and the like, and says how many it has pushed.
  virtual int PushLayer(ui::Ref<ui::SceneBuilder> /*scene*/) const { return 0; }
  // How much of its content PushLayer leaves to be seen, from 0 to 1.
  virtual double Opacity() const { return 1; }
  // The content, as far as it lies in this part; here: its pictures and the layers between them.
  virtual void AddLayers(ui::Ref<ui::SceneBuilder> scene, const engine::Rect& seen);
  // That part, if this one is seen around it, from its place.
  virtual engine::Rect SeenInside(const engine::Rect& seen) const;
  // Whether it shows something of what lies behind it. Then nothing around it can be put together
  // by itself.
  virtual bool ShowsGround() const { return false; }
  // What lies over its layer, and stays when that moves.
  virtual void AddInFront(ui::Ref<ui::SceneBuilder> /*scene*/) const {}

  // Multiplies the matrix by the way from its own coordinates to those of its parent.
  virtual void ToParent(TransformationMatrix& matrix) const;
  // Where a child begins as long as nobody has moved the content.
  virtual Point PlaceAtRest(const RenderObject& child) const { return child.place(); }
  // And by what this one does to the place of a child.
  virtual void PlaceChild(TransformationMatrix& /*matrix*/, const RenderObject& /*child*/) const {}
  TransformationMatrix ToWindow() const;
  Point FromWindow(Point point) const;
  Point WayFromWindow(Point way) const;  // the same for a distance
  // Whom touches of it are told to; null: who is around it.
  virtual Peer target() const { return nullptr; }
  // What is seen of its content, in its own coordinates; false: all of it.
  virtual bool ClipsTo(Rect& /*clip*/) const { return false; }
  // Whether the point, in its own coordinates, hits it or something in it. Here: the children, from
  // the front to the back.
  virtual bool HitTest(HitPath& path, Point point) const;
  // Those of its own who may want a drag that begins in it.
  virtual void ListDragTakers(std::vector<DragTaker*>& /*takers*/) {}
  // What a scroll view in it moves if it is tied to a container of this kind.
  virtual ScrollPartner* scroll_partner(AssociativeContainer /*kind*/) { return nullptr; }

  // It has come into a window, or left it: told with the next frame, for who has really come or
  // gone.
  virtual void Attached() {}
  virtual void Detached() {}
  // After StartAnimating or AnimateAfter, at the beginning of a frame. True: again in the next one.
  // Who has left goes on when it comes back.
  virtual bool Animate(TimePoint /*now*/) { return false; }

  // --- And calls. A change asks for the least of them. ---

  void MarkNeedsLayout();     // something in it has another size
  void MarkNeedsPaint();      // its own pictures have to be drawn anew
  void MarkContentChanged();  // another child, order or place in it; the pictures stay as they are
  void MarkLayerChanged();    // only what PushLayer does
  void StartAnimating();
  void AnimateAfter(TimeDelta time);

 protected:
  // All that it draws, before PushLayer does something to it. Here: its box and its children. Who
  // draws beyond that has to say so.
  virtual engine::Rect FindReach();
  // It may have another reach or another place.
  virtual void ForgetReachOf(const RenderObject& /*child*/) {}
  virtual void ChildrenChanged();

  // What marks for layout meet on their way up.
  enum class LayoutRole : uint8_t {
    kWrapper,    // as large as the layout node above it
    kConnector,  // what is in it is laid out with the layout node above it
    kNode,       // a layout node
    kHost,       // lays out what is in it whenever asked: see LayOutAgain
  };
  explicit RenderObject(LayoutRole role);

  // The point is in the coordinates of this object.
  bool HitTestChild(HitPath& path, const RenderObject& child, Point point) const;
  // The matrix leads here from the coordinates of the child.
  bool HitTestAt(HitPath& path, const RenderObject& child, const TransformationMatrix& matrix,
                 Point point) const;
  // True if the size is another one.
  bool SetSize(Size size);
  // Gives the children their size. Also called for layout nodes and hosts when something in a
  // layout root below them has changed.
  virtual void LayOutAgain();
  // All of them the same one, but for their edges.
  void LayOutChildren(Size size);
  // Border and padding of the element that shows this one and nothing else; of others nothing.
  EdgeInsets EdgesOfElement() const;

 private:
  friend class Neighbours;
  friend class Painter;
  friend class Window;

  // What the last frames have made of it, for the next ones. Most of a long page is never in sight.
  struct Painted {
    struct Picture {
      vm::Value picture;
      int width = 0, height = 0;  // of the box, in pixels
    };
    // Something that is put together already, at least as far as it lies in this part.
    struct Finished {
      vm::Value layer;
      engine::Rect part;
      bool Shows(const engine::Rect& seen) const {
        return !layer.IsNull() && part.Join(seen) == part;
      }
    };

    std::vector<Picture> pictures;  // in the order in which Paint draws them
    Finished content;               // of who keeps a layer
    Point rest;                     // by how much that one begins behind the pixel of its layer
    Finished kept;                  // of others, which lie still in a layer that changes
    Point kept_at;
  };
  Painted& painted() {
    if (!painted_) painted_ = std::make_unique<Painted>();
    return *painted_;
  }
  Point rest() const { return painted_ ? painted_->rest : Point(); }

  void Link(RenderObject& child, RenderObject* before);
  void Unlink(RenderObject& child);
  TransformationMatrix FromPlace() const;

  Window& window_;
  RenderObject* parent_ = nullptr;
  RenderObject* first_child_ = nullptr;
  RenderObject* last_child_ = nullptr;
  RenderObject* next_sibling_ = nullptr;
  RenderObject* previous_sibling_ = nullptr;

  Point place_;
  Size size_;
  engine::Rect reach_;
  std::unique_ptr<Painted> painted_;  // null as long as nobody has seen it: see painted()

  uint32_t index_ = 0;  // in the list of Neighbours that holds it
  const LayoutRole role_;
  bool attached_ = false;
  bool has_left_ = false;   // and hasn't come back: it rests, and tells nothing
  bool is_visible_ = true;  // of layout nodes
  // Who has one of these marks has ancestors that have it, too, or will be told when it is
  // inserted.
  bool layout_changed_ = true;   // of layout nodes: boxes in it have to be read
  bool content_changed_ = true;  // the layer it is in has to be put together anew
  bool picture_changed_ = true;
  bool knows_reach_ = false;
  bool waits_for_layout_ = false;  // LayOutAgain is due
  bool is_animated_ = false;
  bool is_listed_ = false;  // in SetChildren

  friend class RenderLayoutNode;
};

}  // namespace framework
