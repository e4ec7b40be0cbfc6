/*
 * Checks flattening and comparing on small trees. The helpers build layers and draw them on 6 by 3
 * pixels, whole or in two parts, and the drawing tests compare the result with pictures written as
 * text or with single pixels. What they expect thus depends on Flatten and the raster code
 * together. The test of changed parts draws nothing from its trees and compares rectangles
 * instead.
 */
#include "engine/layers/layer_tree.h"

#include "engine/layers/changed_parts.h"
#include "engine/raster/tests/picture.h"

namespace engine {
namespace {

// Calls are nested, so a child has its own children before it's added, and Add sees whether there
// is something live in it.
std::shared_ptr<Layer> MakeLayer(layer::Kind kind,
                                 std::vector<std::shared_ptr<const Layer>> children = {}) {
  auto made = std::make_shared<Layer>(std::move(kind));
  for (auto& child : children) made->Add(std::move(child));
  return made;
}

// The list draws at its origin and only the layer's offset places it, so each use of a square
// tests offsets as well.
std::shared_ptr<Layer> Square(uint32_t color, Point at, float size) {
  DisplayListBuilder builder;
  builder.DrawRect({0, 0, size, size}, DlPaint::Fill(color));
  return MakeLayer(layer::Picture{builder.Build(), at});
}

// Needs a root, as Flatten returns null without one.
std::shared_ptr<Bitmap> Flat(std::shared_ptr<const Layer> root,
                             const TextureRegistry* textures = nullptr) {
  const LayerTree tree(std::move(root), 6, 3);
  return DrawToBitmap(*tree.Flatten({0, 0, 6, 3}, textures), tree.width(), tree.height());
}

// The same, put together of two parts.
std::shared_ptr<Bitmap> InParts(std::shared_ptr<const Layer> root) {
  const LayerTree tree(std::move(root), 6, 3);
  const IRect all{0, 0, 6, 3};
  const auto bitmap = Bitmap::Allocate(6, 3);
  // Each part is flattened with its own bounds, so anything wrongly left out shows at the seam, x
  // = 4. With the far-looking backdrop filter, pixel 4 in the second part is red because of pixel
  // 2 in the first; that works since a live tree is flattened whole.
  for (const IRect& part : {IRect{0, 0, 4, 3}, IRect{4, 0, 6, 3}}) {
    DrawInto(PixelView::Of(*bitmap).Part(part), all, *tree.Flatten(part.ToRect(), nullptr));
  }
  return bitmap;
}

class StillTexture : public Texture {
 public:
  std::shared_ptr<const DlImage> CurrentImage() override { return image; }
  // Null until a test sets it, as with a source that has no picture yet.
  std::shared_ptr<const DlImage> image;
};

TEST(LayerTree, EachLayerActsOnThoseInIt) {
  // Held by all the cases, and twice by some layers: a finished layer may have several parents.
  const auto red = Square(kRed, {1, 1}, 2);
  // Puts blue wherever something is drawn and leaves empty pixels empty.
  const auto invert = std::make_shared<const ColorFilter>(
      ColorFilter{ColorFilter::Blend{kBlue, DlBlendMode::kSrcIn}});
  // Opaque up to the middle, then clear at once. Placed at x = 1 and two wide, it changes at x =
  // 2, so kDstIn keeps pixel 1 of the red square and wipes out pixel 2.
  const auto mask = std::make_shared<const DlShader>(
      DlShader{LinearGradient{{0, 0}, {2, 0}, {{kBlack, kBlack, 0, 0}, {0, 0.5f, 0.5f, 1}}}, {}});
  const struct {
    const char* what;
    std::shared_ptr<Layer> root;
    const char* picture;
  } cases[] = {
      {"siblings from back to front, their offsets their own",
       MakeLayer(layer::Container(), {red, Square(kBlue, {2, 0}, 2)}),
       "\n..BB.."
       "\n.RBB.."
       "\n.RR..."},
      {"transform", MakeLayer(layer::Transform{Matrix::Affine(1, 0, 0, 1, 2, -1)}, {red}),
       "\n...RR."
       "\n...RR."
       "\n......"},
      {"clips",
       MakeLayer(layer::ClipRect{{0, 0, 5, 2}},
                 {MakeLayer(layer::ClipPath{Path::FromRect({2, 0, 9, 9})}, {red}),
                  Square(kGreen, {4, 0}, 9)}),
       "\n....G."
       "\n..R.G."
       "\n......"},
      {"colour filter",
       MakeLayer(layer::Container(), {MakeLayer(layer::ColorFilter{invert}, {red}), red}),
       "\n......"
       "\n.RR..."
       "\n.RR..."},
      {"image filter with its offset",
       MakeLayer(layer::ImageFilter{ImageFilter::Make(ImageFilter::Dilate{1, 0}), {2, 0}}, {red}),
       "\n......"
       "\n..RRRR"
       "\n..RRRR"},
      {"shader mask, placed by its rectangle",
       MakeLayer(layer::ShaderMask{mask, {1, 0, 3, 3}, DlBlendMode::kDstIn}, {red}),
       "\n......"
       "\n.R...."
       "\n.R...."},
      {"backdrop filter, as far as the clip",
       MakeLayer(layer::Container(),
                 {red, MakeLayer(layer::ClipRect{{0, 0, 6, 2}},
                                 {MakeLayer(layer::BackdropFilter{
                                     ImageFilter::Make(ColorFilter{*invert})})})}),
       "\n......"
       "\n.BB..."
       "\n.RR..."},
      {"backdrop filter that looks far",
       MakeLayer(layer::Container(), {red, MakeLayer(layer::BackdropFilter{
                                               ImageFilter::Make(ImageFilter::Dilate{2, 0})})}),
       "\n......"
       "\nRRRRR."
       "\nRRRRR."},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.what);
    EXPECT_EQ(ToText(*Flat(example.root)), example.picture);
    EXPECT_EQ(ToText(*InParts(example.root)), example.picture);
  }
  // Both squares lie on the same pixels. Faded as a group they give half red, 0x80; faded one by
  // one they would add up to about 0xC0. The offset moves them from x = 1 to x = 2, which leaves
  // pixel 1 empty.
  const auto faded = Flat(MakeLayer(layer::Opacity{0x80, {1, 0}}, {red, red}));
  EXPECT_EQ(faded->At(1, 1), 0u);
  ExpectColor(faded->At(2, 1), 0x80800000);
}

TEST(LayerTree, TexturesAreLookedUpWhenDrawn) {
  // The same tree is used throughout, and only the registry and the texture change. Number 8 is
  // never registered.
  const auto root = MakeLayer(layer::Container(), {MakeLayer(layer::Texture{7, {0, 0, 2, 1}}),
                                                   MakeLayer(layer::Texture{8, {2, 0, 4, 1}})});
  TextureRegistry registry;
  const auto texture = std::make_shared<StillTexture>();
  registry.Register(7, texture);
  const std::string nothing = "\n......\n......\n......";
  // Registered, but without an image so far.
  EXPECT_EQ(ToText(*Flat(root, &registry)), nothing);
  const auto bitmap = Bitmap::Allocate(1, 1);
  bitmap->Row(0)[0] = kGreen;
  texture->image = DlImage::FromBitmap(bitmap);
  // The single green pixel is stretched over the layer's rectangle, two pixels wide.
  EXPECT_EQ(ToText(*Flat(root, &registry)), "\nGG....\n......\n......");
  EXPECT_EQ(ToText(*Flat(root)), nothing);
  registry.Unregister(7);
  EXPECT_EQ(ToText(*Flat(root, &registry)), nothing);
  // No root gives no list at all, not an empty one.
  EXPECT_FALSE(LayerTree(nullptr, 6, 3).Flatten({0, 0, 6, 3}, nullptr));
}

TEST(ChangedParts, LayersThatOnlyHoldOthersMayComeAndGo) {
  const auto a = Square(kRed, {0, 0}, 5), b = Square(kRed, {20, 0}, 5),
             c = Square(kRed, {40, 0}, 5);
  // At x = 200 this one lies outside the trees compared below, which are 100 wide.
  const auto other_b = Square(kBlue, {20, 0}, 5), beyond = Square(kRed, {200, 0}, 5);
  const auto held = [](std::vector<std::shared_ptr<const Layer>> layers) {
    return MakeLayer(layer::Transform(), std::move(layers));
  };
  // Square b covers 20 to 25 across and 0 to 5 down. The part expected is two pixels larger on
  // each side, cut off at the top edge of the picture.
  const IRect around_b{18, 0, 27, 7};
  const struct {
    const char* what;
    std::shared_ptr<Layer> before, now;
    std::vector<IRect> parts;
  } cases[] = {
      {"one changes", held({held({a, b, c})}), held({a, other_b, c}), {around_b}},
      {"the same held again", held({a, b, c}), held({held({a, held({b})}), c}), {}},
      {"one more beyond the picture", held({held({a, b, c})}), held({a, b, c, beyond}), {}},
      {"one less", held({held({a, b}), c}), held({a, held({c})}), {around_b}},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(ChangedParts({row.before, 100, 10}, {row.now, 100, 10}), row.parts) << row.what;
  }
}

TEST(LayerTree, MayBeAsDeepAsItLikes) {
  auto root = Square(kRed, {0, 0}, 1);
  // Either the walk or the freeing at the end would nest 100000 calls deep if it were recursive.
  for (int depth = 0; depth < 100000; ++depth) {
    root = MakeLayer(layer::Transform(), {std::move(root)});
  }
  EXPECT_EQ(Flat(root)->At(0, 0), kRed);
}

}  // namespace
}  // namespace engine
