// What leaves the tree while somebody still works with it.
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
    const auto self = [](Peer peer) -> Picture& { return static_cast<Picture&>(*peer); };
    static const auto to_self = self;
    return window.Call<Slot::kMountImageRenderObject>(
        this, ImageHandlers{.paint =
                                [](Peer peer, Object, const NativeRect&) {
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

TEST(LifeTest, AnImageStaysThroughChangesAndMoves) {
  Window window;
  Element root(window), other(window), changing(window), turning(window);
  Picture picture(window);
  root.Width(100).Height(100);
  root.Append(picture.Width(10).Height(10));
  root.Append(changing.Width(10).Height(10));
  root.Append(turning.Width(10).Height(10).Color(0xFF112233));
  root.Append(other.Width(10).Height(10));
  turning.Matrix({});
  window.Show(root);
  window.Settle();
  for (int i = 0; i < 60; ++i) {
    changing.Color(0xFF000000 + i);
    TransformationMatrix matrix;
    matrix.Rotate3d({0, 0, 1, i / 10.0});
    turning.Matrix(matrix);
    window.Frame();
    for (const engine::IRect& part : window.changed_parts()) {
      EXPECT_GE(part.top, 6);  // the boxes lie from 10 to 30, one of them turns
      EXPECT_LE(part.bottom, 35);
      EXPECT_LE(part.right, 15);
    }
  }
  EXPECT_EQ(61, window.frames_drawn);
  EXPECT_EQ(1, picture.painted);
  other.Append(picture);
  window.Settle();
  EXPECT_EQ(1, picture.created);
  EXPECT_EQ(0, picture.disposed);
  other.Remove(picture);
  window.Settle();
  EXPECT_EQ(1, picture.disposed);
}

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
      if (std::exchange(done, true)) return;
      parent->Remove(*picture);
      parent->Remove(*behind);
      root.Remove(*parent);
      picture->object = {};
      behind->object = {};
      parent->object = {};
      Dart_CollectGarbage();
    };
    window.Show(root);
    window.Settle();
    EXPECT_TRUE(done);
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
  Dart_ExitIsolate();
  for (int i = 0; i < 50; ++i) {
    Window second(2);
    Element blue(second), inside(second);
    blue.Width(100).Height(100).Color(0xFF0000FF).Append(inside);
    second.Show(blue);
    second.Show(inside, RouteType::kNavigateTo, 2, 2);
    second.Frame();
  }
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
  const Held section(window.Call<Slot::kMountStickySectionRenderObject>(
      true, EdgeInsets(), window.List({first.object, second.object})));
  root.Mount();
  window.Call<Slot::kAdoptChild>(root.object, section);
  window.Show(root);
  window.Settle();
  EXPECT_EQ(0xFFFF0000, window.At(5, 5));
  EXPECT_EQ(0xFF0000FF, window.At(5, 15));
  EXPECT_EQ(&second, window.Call<Slot::kHitTest>(5.0, 25.0));
  window.Call<Slot::kStickySectionRemoveChild>(section, first.object);
  window.Settle();
  EXPECT_EQ(0xFF0000FF, window.At(5, 5));
}

}  // namespace
}  // namespace host
