/*
 * Finds which rectangles of the picture must be drawn again when one layer tree follows another.
 * Comparison walks both trees side by side, with a Reach carrying the transform and clip down to
 * each layer, and gathers the places of layers that differ, old and new alike. A second walk, over
 * the new tree alone, adds live layers; it has to come after the first, because a backdrop is
 * added only if a part gathered so far touches what it shows. Merge then turns the parts into a
 * few whole-pixel rectangles within the picture.
 */
#include "engine/layers/changed_parts.h"

#include <algorithm>
#include <span>

#include "engine/display_list/bounds.h"

namespace engine {
namespace {

constexpr int kDeepest = 500;     // layers; what lies deeper counts as a whole
constexpr int kSearchDepth = 6;   // for a layer among siblings that have moved up
constexpr size_t kMostParts = 8;  // more of them cost more than what lies between
constexpr float kMargin = 2;      // soft edges

template <typename T>
bool SameValue(const std::shared_ptr<const T>& a, const std::shared_ptr<const T>& b) {
  // The same object needs no look inside; two nulls are equal, and one null never equals a value.
  return a == b || (a && b && *a == *b);
}

// Tells whether two layers do the same by themselves; their children aren't looked at. A pair of
// different kinds ends up in the last overload, as would a new kind without one of its own, and so
// counts as changed.
struct SameKind {
  bool operator()(const layer::Container&, const layer::Container&) const { return true; }
  bool operator()(const layer::Transform& a, const layer::Transform& b) const {
    return a.matrix == b.matrix;
  }
  bool operator()(const layer::ClipRect& a, const layer::ClipRect& b) const {
    return a.rect == b.rect && a.anti_alias == b.anti_alias;
  }
  bool operator()(const layer::ClipPath& a, const layer::ClipPath& b) const {
    return a.path == b.path && a.anti_alias == b.anti_alias;
  }
  bool operator()(const layer::Opacity& a, const layer::Opacity& b) const {
    return a.alpha == b.alpha && a.offset == b.offset;
  }
  bool operator()(const layer::ColorFilter& a, const layer::ColorFilter& b) const {
    return SameValue(a.filter, b.filter);
  }
  bool operator()(const layer::ImageFilter& a, const layer::ImageFilter& b) const {
    return SameValue(a.filter, b.filter) && a.offset == b.offset;
  }
  bool operator()(const layer::BackdropFilter& a, const layer::BackdropFilter& b) const {
    return SameValue(a.filter, b.filter) && a.blend_mode == b.blend_mode;
  }
  bool operator()(const layer::ShaderMask& a, const layer::ShaderMask& b) const {
    return a.shader == b.shader && a.rect == b.rect && a.blend_mode == b.blend_mode;
  }
  bool operator()(const layer::Picture& a, const layer::Picture& b) const {
    // Compares which list it is, not what it draws: lists built apart differ even with equal
    // contents.
    return a.list == b.list && a.offset == b.offset;
  }
  bool operator()(const layer::Texture& a, const layer::Texture& b) const {
    return a.id == b.id && a.rect == b.rect && a.quality == b.quality;
  }
  bool operator()(const auto&, const auto&) const { return false; }
};

// ---- Where layers lie -----------------------------------------------------------------------

// What a layer makes of the place and the extent of what is in it.
struct Reach {
  // Leads from the coordinates in the layer to those of the picture, while `clip` is already in
  // the picture's.
  PlaneMatrix plane;
  Rect clip = Rect::Largest();

  void Enter(const layer::Transform& transform) {
    // The inner matrix goes on the right, so that it is applied first.
    plane = plane * PlaneMatrix::Of(transform.matrix);
  }
  void Enter(const layer::ClipRect& layer) { Clip(layer.rect); }
  void Enter(const layer::ClipPath& layer) { Clip(layer.path.Bounds()); }
  void Enter(const layer::Opacity& opacity) { Move(opacity.offset); }
  void Enter(const layer::ImageFilter& filter) { Move(filter.offset); }
  // The other kinds neither move nor clip their children.
  void Enter(const auto&) {}

  Rect Map(const Rect& rect) const { return plane.MapBounds(rect).Intersect(clip); }

 private:
  // Map cuts with the old clip as well, so a clip can only shrink. With a plane that moves by 10
  // and a clip from 0 to 30, a layer's clip from 0 to 50 becomes 10 to 30.
  void Clip(const Rect& rect) { clip = Map(rect); }
  void Move(Point offset) { plane = plane * PlaneMatrix::Translate(offset.x, offset.y); }
};

Rect BoundsOf(const Layer& layer, int depth);

Rect BoundsOfChildren(const Layer& layer, int depth) {
  // What isn't looked into counts as being everywhere, so no change is missed; clips further out
  // still cut it down.
  if (depth > kDeepest) return Rect::Largest();
  Rect bounds;
  for (const auto& child : layer.children()) {
    if (child) bounds = bounds.Join(BoundsOf(*child, depth + 1));
  }
  return bounds;
}

// In the coordinates around the layer.
Rect BoundsOf(const Layer& layer, int depth) {
  struct Visitor {
    const Layer& layer;
    int depth;

    // Called only by kinds whose place depends on their children, so pictures, textures and
    // backdrops cost no walk.
    Rect Inside() const { return BoundsOfChildren(layer, depth); }
    Rect operator()(const layer::Container&) const { return Inside(); }
    Rect operator()(const layer::Transform& transform) const {
      return PlaneMatrix::Of(transform.matrix).MapBounds(Inside());
    }
    Rect operator()(const layer::ClipRect& clip) const { return Inside().Intersect(clip.rect); }
    Rect operator()(const layer::ClipPath& clip) const {
      return Inside().Intersect(clip.path.Bounds());
    }
    Rect operator()(const layer::Opacity& opacity) const { return Inside().Shift(opacity.offset); }
    Rect operator()(const layer::ImageFilter& filter) const {
      // The filter spreads what is inside first, and the result is then moved.
      return filter.filter ? FilteredBounds(*filter.filter, Inside()).Shift(filter.offset)
                           : Inside().Shift(filter.offset);
    }
    Rect operator()(const layer::ColorFilter& filter) const {
      // A filter that gives colour to transparent pixels draws even where no child does, as far as
      // the clip lets it.
      return filter.filter && !KeepsTransparent(*filter.filter) ? Rect::Largest() : Inside();
    }
    Rect operator()(const layer::BackdropFilter&) const { return Rect::Largest(); }
    Rect operator()(const layer::ShaderMask& mask) const { return Inside().Join(mask.rect); }
    Rect operator()(const layer::Picture& picture) const {
      return picture.list ? picture.list->bounds().Shift(picture.offset) : Rect();
    }
    Rect operator()(const layer::Texture& texture) const { return texture.rect; }
  };
  return std::visit(Visitor{layer, depth}, layer.kind());
}

// ---- Comparing ------------------------------------------------------------------------------

class Comparison {
 public:
  void Compare(const Layer* before, const Layer* now, const Reach& around, int depth) {
    // A subtree shared by both frames ends the walk here, which keeps small changes cheap. Live
    // layers in it are left to AddLive.
    if (before == now) return;
    if (!before || !now || depth > kDeepest ||
        !std::visit(SameKind(), before->kind(), now->kind())) {
      // The old place must be cleared and the new one drawn, and the two may lie apart.
      Add(before, around, depth);
      Add(now, around, depth);
      return;
    }
    Reach inside = around;
    // Either layer would do, as SameKind found their settings equal.
    std::visit([&](const auto& kind) { inside.Enter(kind); }, now->kind());
    if (!ChangesAsWhole(*now))
      return CompareChildren(before->children(), now->children(), inside, depth);
    // Adds with `around` rather than `inside`, because BoundsOf already counts the layer's own
    // transform or filter; `inside` would apply it twice.
    if (Differ(before->children(), now->children(), depth)) {
      Add(before, around, depth);
      Add(now, around, depth);
    }
  }

  // What changes by itself, and what shows a changed part of what is behind it. From back to front.
  void AddLive(const Layer* layer, const Reach& around, int depth) {
    if (!layer || !layer->is_live() || depth > kDeepest) return;
    // New content can arrive under the same id and rectangle, which the comparison doesn't see.
    if (std::holds_alternative<layer::Texture>(layer->kind())) return Add(layer, around, depth);
    if (const auto* backdrop = std::get_if<layer::BackdropFilter>(&layer->kind())) {
      // Filtering a single point at the origin shows how far the filter reaches. If it comes back
      // as -6 to 6, then at a scale of 2 the clip grows by 6 * 2 + 2 = 14 pixels.
      const Rect point{0, 0, 0, 0};
      const Rect reach = backdrop->filter ? FilteredBounds(*backdrop->filter, point) : point;
      const Point scale = around.plane.Stretch();
      const Rect seen =
          around.clip.Outset(reach.right * scale.x + kMargin, reach.bottom * scale.y + kMargin);
      const auto touches = [&](const Rect& part) { return !part.Intersect(seen).IsEmpty(); };
      // BoundsOf makes a backdrop endless, so this adds the whole clip. Parts outside the clip
      // count as well, if the filter can draw them in.
      if (std::ranges::any_of(parts_, touches)) Add(layer, around, depth);
    }
    Reach inside = around;
    std::visit([&](const auto& kind) { inside.Enter(kind); }, layer->kind());
    for (const auto& child : layer->children()) AddLive(child.get(), inside, depth + 1);
  }

  const std::vector<Rect>& parts() const { return parts_; }

 private:
  using Layers = std::vector<std::shared_ptr<const Layer>>;

  // One changed pixel may change many, or those where nothing was. And what is turned in space is
  // drawn at a size that depends on all of it.
  static bool ChangesAsWhole(const Layer& layer) {
    const auto* transform = std::get_if<layer::Transform>(&layer.kind());
    return (transform && !PlaneMatrix::Of(transform->matrix).IsAffine()) ||
           std::holds_alternative<layer::ColorFilter>(layer.kind()) ||
           std::holds_alternative<layer::ImageFilter>(layer.kind()) ||
           std::holds_alternative<layer::BackdropFilter>(layer.kind()) ||
           std::holds_alternative<layer::ShaderMask>(layer.kind());
  }

  // Tells whether anything differs, not where. The inner comparison starts without a clip and
  // stops at the first part found. A changed layer that draws nothing leaves no part and so
  // doesn't count.
  static bool Differ(const Layers& before, const Layers& now, int depth) {
    if (before.size() != now.size()) return true;
    Comparison inside;
    for (size_t i = 0; i < now.size() && inside.parts_.empty(); ++i) {
      inside.Compare(before[i].get(), now[i].get(), {}, depth + 1);
    }
    return !inside.parts_.empty();
  }

  // Looks for equal content in layers that were made anew. At the depth limit, separate objects
  // count as different, which costs some drawing but loses no change.
  static bool IsSame(const Layer* a, const Layer* b, int search_depth) {
    if (a == b) return true;
    return a && b && search_depth < kSearchDepth && std::visit(SameKind(), a->kind(), b->kind()) &&
           std::ranges::equal(a->children(), b->children(), [&](const auto& c, const auto& d) {
             return IsSame(c.get(), d.get(), search_depth + 1);
           });
  }

  // It does nothing but hold others.
  static bool IsPlain(const Layer* layer) {
    // Null isn't plain, and neither is a Container; only a transform that changes nothing is.
    const auto* transform = layer ? std::get_if<layer::Transform>(&layer->kind()) : nullptr;
    return transform && transform->matrix == Matrix();
  }

  // What was kept as a whole in one frame may be put together anew in the next, with nothing
  // changed but one of the layers in it. So those in plain layers take the place of these.
  static void AddOpened(const std::shared_ptr<const Layer>& layer, int depth,
                        std::vector<const Layer*>& opened) {
    // Nulls are kept in the row too; Compare and Add can take them.
    if (depth > kDeepest || !IsPlain(layer.get())) return opened.push_back(layer.get());
    for (const auto& child : layer->children()) AddOpened(child, depth + 1, opened);
  }

  void CompareChildren(const Layers& before, const Layers& now, const Reach& inside, int depth) {
    const auto fit = [](const auto& a, const auto& b) {
      return a == b || IsPlain(a.get()) == IsPlain(b.get());
    };
    // Equal counts, with plain layers facing plain ones, mean the children can be compared in
    // pairs as they stand.
    if (std::ranges::equal(before, now, fit)) {
      for (size_t i = 0; i < now.size(); ++i) {
        Compare(before[i].get(), now[i].get(), inside, depth + 1);
      }
      return;
    }
    // Otherwise shared layers at the start are skipped and the rest is opened. If a plain layer
    // holding A and B gives way to a new A and the same B, the rows become A, B and new A, B, and
    // only A's place is added.
    const auto [first_before, first_now] = std::ranges::mismatch(before, now);
    std::vector<const Layer*> opened_before, opened_now;
    for (auto at = first_before; at != before.end(); ++at) AddOpened(*at, depth, opened_before);
    for (auto at = first_now; at != now.end(); ++at) AddOpened(*at, depth, opened_now);
    CompareOpened(opened_before, opened_now, inside, depth);
  }

  void CompareOpened(std::span<const Layer* const> before, std::span<const Layer* const> now,
                     const Reach& inside, int depth) {
    // With layers added or removed, equal ones are taken off both ends first. From A, B, C to A, C
    // only B is left, so C isn't drawn again for having moved up.
    if (before.size() != now.size()) {
      const auto is_same = [](const Layer* a, const Layer* b) { return IsSame(a, b, 0); };
      const size_t start = std::ranges::mismatch(before, now, is_same).in1 - before.begin();
      before = before.subspan(start);
      now = now.subspan(start);
      // Stops when either row runs out, so no layer is matched twice: from A, A to A, one A
      // remains as removed.
      while (!before.empty() && !now.empty() && IsSame(before.back(), now.back(), 0)) {
        before = before.first(before.size() - 1);
        now = now.first(now.size() - 1);
      }
    }
    if (before.size() == now.size()) {
      for (size_t i = 0; i < now.size(); ++i) Compare(before[i], now[i], inside, depth + 1);
      return;
    }
    // Both rows lost equally many, so their counts still differ and no pairs can be told. All that
    // is left is added, old and new.
    for (const Layer* layer : before) Add(layer, inside, depth + 1);
    for (const Layer* layer : now) Add(layer, inside, depth + 1);
  }

  void Add(const Layer* layer, const Reach& around, int depth) {
    if (!layer) return;
    // The clip bounds even endless layers, and what lies wholly outside it leaves no part.
    const Rect part = around.Map(BoundsOf(*layer, depth));
    if (!part.IsEmpty()) parts_.push_back(part);
  }

  std::vector<Rect> parts_;
};

// Rectangles that touch become one.
std::vector<IRect> Merge(const std::vector<Rect>& parts, const IRect& picture) {
  // No two rectangles in here touch; each new one takes in those it meets before it is added.
  std::vector<IRect> merged;
  for (const Rect& part : parts) {
    IRect next = RoundOut(part.Outset(kMargin, kMargin)).Intersect(picture);
    if (next.IsEmpty()) continue;
    for (size_t i = 0; i < merged.size();) {
      const IRect& other = merged[i];
      // Strict comparisons make a shared edge count as touching: 0 to 10 and 10 to 20 become 0 to
      // 20.
      if (other.left > next.right || next.left > other.right || other.top > next.bottom ||
          next.top > other.bottom) {
        ++i;
        continue;
      }
      next = {std::min(next.left, other.left), std::min(next.top, other.top),
              std::max(next.right, other.right), std::max(next.bottom, other.bottom)};
      // Order doesn't matter, so the last one fills the gap. `other` refers to this place, so
      // `next` has to be worked out first.
      merged[i] = merged.back();
      merged.pop_back();
      i = 0;  // it may touch others now
    }
    merged.push_back(next);
    if (merged.size() <= kMostParts) continue;
    // The ninth rectangle makes all of them one box; later parts may then stand apart from it
    // again.
    for (const IRect& other : merged) {
      next = {std::min(next.left, other.left), std::min(next.top, other.top),
              std::max(next.right, other.right), std::max(next.bottom, other.bottom)};
    }
    merged = {next};
  }
  return merged;
}

}  // namespace

// Gives an empty list when nothing changed.
std::vector<IRect> ChangedParts(const LayerTree& before, const LayerTree& now) {
  const IRect picture{0, 0, now.width(), now.height()};
  // Places in pictures of different sizes can't be compared, so everything is drawn.
  if (before.width() != now.width() || before.height() != now.height()) return {picture};
  // Starting with the picture as the clip turns layers of endless extent into at most the whole
  // picture.
  const Reach all{{}, picture.ToRect()};
  Comparison comparison;
  comparison.Compare(before.root().get(), now.root().get(), all, 0);
  comparison.AddLive(now.root().get(), all, 0);
  return Merge(comparison.parts(), picture);
}

}  // namespace engine
