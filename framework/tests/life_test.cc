// What leaves the tree while somebody still works with it.
#include <malloc.h>

#include <algorithm>
#include <cstdlib>
#include <deque>

#include "framework/tests/host.h"

namespace host {
namespace {

// An element that shows an image, whose handlers count.
class Picture : public Element {
 public:
  using Element::Element;

  int created = 0, disposed = 0, painted = 0, laid_out = 0;
  std::function<void()> on_paint, on_layout;

 protected:
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    // The handlers have no captures: they get back to the counters through the peer, which is this
    // element. The copy below is static so that they can use it without capturing it.
    const auto self = [](Peer peer) -> Picture& { return static_cast<Picture&>(*peer); };
    static const auto to_self = self;
    return window.Call<Slot::kMountImageRenderObject>(
        this, ImageHandlers{.paint =
                                [](Peer peer, Object, const NativeRect&) {
                                  // Counted before the callback runs, since that may take this
                                  // picture out of the tree.
                                  ++to_self(peer).painted;
                                  if (to_self(peer).on_paint) to_self(peer).on_paint();
                                },
                            .layout =
                                [](Peer peer, Size) {
                                  ++to_self(peer).laid_out;
                                  if (to_self(peer).on_layout) to_self(peer).on_layout();
                                },
                            .create_render_object = [](Peer peer) { ++to_self(peer).created; },
                            .dispose = [](Peer peer) { ++to_self(peer).disposed; }});
  }
};

// The column holds the picture at 0, changing at 100, turning at 200 and other at 1030. The loop
// alters just changing and turning, so no part outside their places may be drawn again.
TEST(LifeTest, AnImageStaysThroughChangesAndMoves) {
  Window window(1, 1, 100, 1100);
  Element root(window), other(window), changing(window), turning(window);
  Picture picture(window);
  root.Width(100).Height(1100);
  std::deque<Element> boxes;
  // Fewer when each of them costs a collection.
  const int box = std::getenv("VM_TEST_FLAGS") ? 10 : 1;
  const auto add_boxes = [&](int length) {
    for (; length > 0; length -= box) {
      root.Append(boxes.emplace_back(window).Width(90).Height(box).Color(0xFF000000 + length));
    }
  };
  root.Append(picture.Width(10).Height(10));
  add_boxes(90);
  root.Append(changing.Width(10).Height(10));  // at 100
  add_boxes(90);
  root.Append(turning.Width(10).Height(10).Color(0xFF112233));  // at 200
  add_boxes(820);
  root.Append(other.Width(10).Height(10));
  turning.Matrix({});
  window.Show(root);
  window.Settle();
  const auto around = [](int top, int reach) {
    return engine::IRect{-reach, top - reach, 10 + reach, top + 10 + reach};
  };
  // The first place, for example, has left -2, top 98, right 12 and bottom 112.
  const engine::IRect places[] = {around(100, 2), around(200, 5)};  // a corner reaches out by 2.1
  for (int i = 0; i < 60; ++i) {
    changing.Color(0xFF000000 + i);
    TransformationMatrix matrix;
    matrix.Rotate3d({0, 0, 1, i / 10.0});
    turning.Matrix(matrix);
    window.Frame();
    for (const engine::IRect& part : window.changed_parts()) {
      EXPECT_TRUE(std::ranges::any_of(places,
                                      [&](const engine::IRect& place) {
                                        return part.left >= place.left && part.top >= place.top &&
                                               part.right <= place.right &&
                                               part.bottom <= place.bottom;
                                      }))
          << part.left << ' ' << part.top << ' ' << part.right << ' ' << part.bottom;
    }
  }
  // One frame for the first Settle and one for each of the 60 rounds. The picture is painted once
  // in all of them, so its painting is used again.
  EXPECT_EQ(61, window.frames_drawn);
  EXPECT_EQ(1, picture.painted);
  // Appended without being removed first: the picture changes its parent and keeps its render
  // object.
  other.Append(picture);
  window.Settle();
  EXPECT_EQ(1, picture.created);
  EXPECT_EQ(0, picture.disposed);
  other.Remove(picture);
  window.Settle();
  EXPECT_EQ(1, picture.disposed);
}

TEST(LifeTest, AWindowThatClosesLetsGoOfAllImages) {
  Window window;
  Element root(window);
  Picture stays(window), leaves(window);
  root.Width(100).Height(100);
  root.Append(stays.Width(10).Height(10));
  root.Append(leaves.Width(10).Height(10));
  window.Show(root);
  window.Settle();
  // No frame follows, so the window shuts down with one picture still in the tree and one just
  // taken out. Both must be disposed of by then.
  root.Remove(leaves);
  window.Call<Slot::kShutdownWindow>();
  EXPECT_EQ(1, stays.disposed);
  EXPECT_EQ(1, leaves.disposed);
  // Who asks for a picture now isn't left waiting.
  static int pictures = 0;
  // No frame runs after this call, so the callback must come from within it, with no bytes.
  window.Call<Slot::kSnapshotYogaNode>(
      root.object, ImageByteFormat::kRawRgba, nullptr, +[](ByteCompletion*, ByteSpan bytes) {
        EXPECT_TRUE(bytes.empty());
        ++pictures;
      });
  EXPECT_EQ(1, pictures);
}

// The handler takes the picture out while the framework is laying it out or painting it, together
// with the sibling and the parent that the framework would go on with.
TEST(LifeTest, AHandlerMayTakeOutWhatIsPainted) {
  for (const bool in_layout : {false, true}) {
    Window window;
    Element root(window);
    auto parent = std::make_unique<Element>(window);
    auto picture = std::make_unique<Picture>(window);
    auto behind = std::make_unique<Element>(window);
    Element stays(window);
    root.Width(100).Height(100);
    root.Append(parent->Width(50).Height(50));
    parent->Append(picture->Width(10).Height(10));
    parent->Append(behind->Width(10).Height(10).Color(0xFF0000FF));
    root.Append(stays.Width(50).Height(10).Color(0xFFFF0000));
    bool done = false;
    (in_layout ? picture->on_layout : picture->on_paint) = [&] {
      // A second call would remove what is already gone.
      if (std::exchange(done, true)) return;
      parent->Remove(*picture);
      parent->Remove(*behind);
      root.Remove(*parent);
      // Without these handles the objects may be collected, and the collection is forced right
      // here, while the framework is still at work on them.
      picture->object = {};
      behind->object = {};
      parent->object = {};
      Dart_CollectGarbage();
    };
    window.Show(root);
    window.Settle();
    EXPECT_TRUE(done);
    // With parent gone, stays moves up from 50 to 0 and covers 10 points; below it the window is
    // white.
    EXPECT_EQ(0xFFFF0000, window.At(5, 5));
    EXPECT_EQ(0xFFFFFFFF, window.At(5, 15));
  }
}

TEST(LifeTest, WindowsShareNothing) {
  Window first(1);
  Element red(first);
  first.Show(red);
  red.Width(100).Height(100).Color(0xFFFF0000);
  first.Settle();
  Dart_Isolate isolate = Dart_CurrentIsolate();
  // A thread has one current isolate at a time. The first window's is left here and entered again
  // after the loop, before its objects are used.
  Dart_ExitIsolate();
  size_t memory = 0;
  // The first five windows may fill what is allocated once and kept; the 50 after them may add a
  // tenth at most.
  constexpr int kWarmUp = 5;
  for (int i = 0; i < kWarmUp + 50; ++i) {
    if (i == kWarmUp) memory = mallinfo2().uordblks;  // 0 under a sanitizer, which finds leaks
    Window second(2);
    Element blue(second), inside(second);
    blue.Width(100).Height(100).Color(0xFF0000FF).Append(inside);
    second.Show(blue);
    second.Show(inside, RouteType::kNavigateTo, 2, 2);
    // The window is destroyed after this single frame, just after a second page was shown, and
    // must still give back its memory.
    second.Frame();
  }
  EXPECT_LE(mallinfo2().uordblks, memory + memory / 10);
  Dart_EnterIsolate(isolate);
  current = &first;
  Dart_CollectGarbage();
  red.Color(0xFF00FF00);
  first.Settle();
  EXPECT_EQ(0xFF00FF00, first.At(50, 50));
}

TEST(LifeTest, WhatIsNotBuiltShowsItsContent) {
  Window window;
  Element root(window), sticky(window), first(window), second(window);
  root.Width(100).Height(100);
  first.Width(30).Height(10).Color(0xFFFF0000).Mount();
  second.Width(30).Height(20).Color(0xFF0000FF).Mount();
  // The section comes straight from its slot and has no Element of its own, so its handle is kept
  // here.
  const Held section(window.Call<Slot::kMountStickySectionRenderObject>(
      true, EdgeInsets(), window.List({first.object, second.object})));
  root.Mount();
  window.Call<Slot::kAdoptChild>(root.object, section);
  window.Show(root);
  window.Settle();
  EXPECT_EQ(0xFFFF0000, window.At(5, 5));
  EXPECT_EQ(0xFF0000FF, window.At(5, 15));
  // The second begins at 10, below the first, and ends at 30, so 25 lies in it.
  EXPECT_EQ(&second, window.Call<Slot::kHitTest>(5.0, 25.0));
  window.Call<Slot::kStickySectionRemoveChild>(section, first.object);
  window.Settle();
  EXPECT_EQ(0xFF0000FF, window.At(5, 5));
}

}  // namespace
}  // namespace host
