// Parts of a page that stand there as one picture, and pictures of the host.
#include "framework/tests/host.h"

namespace host {
namespace {

// An element whose content part is a snapshot around another element. What a test wants in the
// picture goes into `content`, while a matrix set on the Snapshot itself moves the picture as a
// whole.
struct Snapshot : Element {
  explicit Snapshot(Window& window) : Element(window), content(window) {
    content.Width(100).Height(100);
    Width(100).Height(100);
  }
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    // Has to come first, since the object of the content is handed on in the next line.
    content.Mount();
    return window.Call<Slot::kMountSnapshotRenderObject>(true, content.object);
  }
  Element content;
};

// All layers of this kind in the last frame.
template <typename Kind>
std::vector<const Kind*> LayersOf(const Window& window) {
  // Walks the tree with a stack of its own, so later siblings are found before earlier ones. It
  // needs a root, hence a frame must have been drawn. The pointers lead into the tree and last no
  // longer than its layers.
  std::vector<const Kind*> found;
  std::vector<const engine::Layer*> layers{window.tree().root().get()};
  while (!layers.empty()) {
    const engine::Layer& layer = *layers.back();
    layers.pop_back();
    for (const auto& child : layer.children()) layers.push_back(child.get());
    if (const auto* kind = std::get_if<Kind>(&layer.kind())) found.push_back(kind);
  }
  return found;
}

// Gives addresses, not pixels: two frames compare equal if they draw the very same image objects.
std::vector<const engine::DlImage*> ImagesOf(const Window& window) {
  std::vector<const engine::DlImage*> images;
  for (const auto* picture : LayersOf<engine::layer::Picture>(window)) {
    for (const engine::DlOperation& operation : picture->list->operations()) {
      if (const auto* drawn = std::get_if<engine::op::DrawImage>(&operation)) {
        images.push_back(drawn->image.get());
      }
    }
  }
  return images;
}

TEST(SnapshotTest, APictureIsDrawnAnewOnlyWhenItsContentChanges) {
  Window window;
  Element root(window);
  Snapshot snapshot(window);
  std::vector<std::unique_ptr<Element>> labels;
  for (int i = 0; i < 1000; ++i) {
    labels.push_back(std::make_unique<Element>(window));
    // Gives the labels different colours, from 0xFF000000 to 0xFF0003E7.
    snapshot.content.Append(labels.back()->Width(10).Height(1).Color(0xFF000000 + i));
  }
  root.Append(snapshot);
  TransformationMatrix matrix;
  // The matrix is set before the first frame, so the loop below changes its value and doesn't add
  // one.
  snapshot.Matrix(matrix);
  window.Show(root);
  window.Settle();
  const auto shown = ImagesOf(window);
  // A thousand labels, but a single image in the frame.
  ASSERT_EQ(1u, shown.size());
  // Kept until the end, so that another one can't lie in the same place.
  const std::shared_ptr<const engine::Layer> first_frame = window.tree().root();

  const int drawn = window.frames_drawn;
  for (int i = 1; i <= 60; ++i) {
    matrix.m[3][0] = i;
    snapshot.Matrix(matrix);
    window.Frame();
    EXPECT_EQ(shown, ImagesOf(window));
  }
  // All sixty frames were really drawn, so the images were equal because they were used again and
  // not because the window stood still.
  EXPECT_EQ(drawn + 60, window.frames_drawn);

  // One label inside the picture is enough to make a new one.
  labels[500]->Color(0xFFFFFFFF);
  window.Frame();
  const auto changed = ImagesOf(window);
  ASSERT_EQ(1u, changed.size());
  EXPECT_NE(shown, changed);
  matrix.m[3][0] = 0;
  snapshot.Matrix(matrix);
  window.Frame();
  // The new picture is kept in its turn when the snapshot moves back from 60 to 0.
  EXPECT_EQ(changed, ImagesOf(window));
}

struct Texture : Element {
  explicit Texture(Window& window, bool is_used) : Element(window), is_used(is_used) {
    Width(40).Height(30);
  }
  Dart_Handle Make(Part part, Dart_Handle child) override {
    if (part != kContent) return Element::Make(part, child);
    return window.Call<Slot::kMountTextureRenderObject>(7, "video", is_used);
  }
  // The handle that the release slot takes; it is there once the content part has been made.
  const Held& texture() const { return parts_[kContent]; }
  const bool is_used;
};

TEST(TextureTest, PicturesOfTheHostHaveTheirBoxUntilTheyAreReleased) {
  Window window;
  Element root(window);
  Texture used(window, true), unused(window, false);
  root.Append(used);
  root.Append(unused);
  window.Show(root);
  window.Settle();
  const auto shown = LayersOf<engine::layer::Texture>(window);
  // Both elements use id 7, so it is the count that shows that the one mounted with `is_used`
  // false has no layer.
  ASSERT_EQ(1u, shown.size());
  EXPECT_EQ(7, shown[0]->id);
  EXPECT_EQ((engine::Rect{0, 0, 40, 30}), shown[0]->rect);
  window.Call<Slot::kReleaseTextureRenderObject>(used.texture());
  window.Frame();
  // The element still belongs to the root; what is gone after the release is its layer.
  EXPECT_TRUE(LayersOf<engine::layer::Texture>(window).empty());
}

}  // namespace
}  // namespace host
