// Pictures: their recorders, canvases and what is drawn on these.
#include "engine/ui/native_call.h"

namespace engine::natives {
namespace {

Numbers ToNumbers(const Rect& rect) { return {rect.left, rect.top, rect.right, rect.bottom}; }

// Looks at the numbers in place as x and y pairs, so the result is valid only as long as they are.
// An odd last number is dropped: five floats make two points.
std::span<const Point> ToPoints(std::span<const float> numbers) {
  static_assert(sizeof(Point) == 2 * sizeof(float));
  return {reinterpret_cast<const Point*>(numbers.data()), numbers.size() / 2};
}

// Clamps before it narrows. A plain cast would turn 2^32 + 1 into 1, and a negative number would
// stay negative.
int ToCount(int64_t number) { return static_cast<int>(std::clamp<int64_t>(number, 0, INT32_MAX)); }

// What the operation draws, or fills a shape with.
template <typename Operation>
const DlImage* ImageOf(const Operation& operation) {
  // Operations with neither an image of their own nor a paint fall through to null at compile
  // time.
  if constexpr (std::is_same_v<Operation, op::DrawImage>) {
    return operation.image.get();
  } else if constexpr (requires { operation.paint; }) {
    const DlShader* const shader = operation.paint.shader.get();
    // get_if gives null for a null pointer, so a paint without a shader and one with another kind
    // of shader end the same way.
    const auto* copies = std::get_if<engine::ImageShader>(shader ? &shader->kind : nullptr);
    if (copies) return copies->image.get();
  }
  return nullptr;
}

// Of the images that no recording had before. Each frame of a moving picture is one, and without
// them a recording is so small that the collector would let hundreds pile up.
size_t BytesOfNewImages(const DisplayList& list) {
  size_t bytes = 0;
  for (const DlOperation& operation : list.operations()) {
    const DlImage* image = std::visit([](const auto& what) { return ImageOf(what); }, operation);
    if (image) bytes += image->TakeByteSize();
  }
  return bytes;
}

}  // namespace

void PictureRecorder_Create(New<PictureRecorder> recorder) { recorder.Make(); }

// Takes the builder out of the recorder, so a second call throws until another canvas is created
// on it. The canvas holds its own share of the builder, and its pointer stays valid after the
// recording has ended.
void PictureRecorder_endRecording(PictureRecorder& recorder, New<Picture> picture) {
  if (!recorder.builder) vm::ThrowError("The recorder has no canvas.");
  auto ended = std::make_unique<Picture>();
  ended->list = std::exchange(recorder.builder, nullptr)->Build();
  // Has to be worked out before `ended` is moved away. The images are added here because the
  // collector can't see them through the list.
  const size_t byte_size = ended->list->ByteSize() + BytesOfNewImages(*ended->list);
  picture.Attach(std::move(ended), byte_size);
}

// Counts the list but not the images in it, unlike the size given to the collector in
// endRecording.
int64_t Picture_GetAllocationSize(Picture& picture) {
  return sizeof(Picture) + (picture.list ? picture.list->ByteSize() : 0);
}
// From here on Canvas_drawPicture skips the picture, and its allocation size is that of the bare
// object.
void Picture_dispose(Picture& picture) { picture.list = nullptr; }

// Recorder and canvas share one builder, which is how endRecording gets at what the canvas drew. A
// second canvas on the same recorder replaces the builder there, and the first one's drawing no
// longer reaches the picture.
void Canvas_Create(New<Canvas> canvas, PictureRecorder& recorder, const Rect& bounds) {
  recorder.builder = std::make_shared<DisplayListBuilder>(bounds.Sorted());
  canvas.Make().builder = recorder.builder;
}

// ---- State ----------------------------------------------------------------------------------

void Canvas_save(Canvas& canvas) { canvas.builder->Save(); }
void Canvas_saveLayer(Canvas& canvas, const Rect& bounds, const Paint& paint) {
  canvas.builder->SaveLayer(bounds, paint.paint);
}
void Canvas_saveLayerWithoutBounds(Canvas& canvas, const Paint& paint) {
  canvas.builder->SaveLayer(std::nullopt, paint.paint);
}
void Canvas_restore(Canvas& canvas) { canvas.builder->Restore(); }
// A negative count becomes 0 and a huge one INT32_MAX instead of wrapping around.
void Canvas_restoreToCount(Canvas& canvas, int64_t count) {
  canvas.builder->RestoreToCount(ToCount(count));
}
int64_t Canvas_getSaveCount(Canvas& canvas) { return canvas.builder->SaveCount(); }

void Canvas_translate(Canvas& canvas, double x, double y) { canvas.builder->Translate(x, y); }
void Canvas_scale(Canvas& canvas, double x, double y) { canvas.builder->Scale(x, y); }
void Canvas_rotate(Canvas& canvas, double radians) { canvas.builder->Rotate(radians); }
void Canvas_skew(Canvas& canvas, double x, double y) { canvas.builder->Skew(x, y); }
void Canvas_transform(Canvas& canvas, const Matrix& matrix) { canvas.builder->Transform(matrix); }
Numbers Canvas_getTransform(Canvas& canvas) {
  // Reads 16 numbers in a row from the first, which relies on the matrix storing its four rows
  // without gaps.
  const double* numbers = &canvas.builder->GetTransform().m[0][0];
  return Numbers(numbers, numbers + 16);
}

void Canvas_clipRect(Canvas& canvas, const Rect& rect, int64_t clip_op, bool anti_alias) {
  canvas.builder->ClipRect(rect, ToEnum(clip_op, DlClipOp::kIntersect, DlClipOp::kIntersect),
                           anti_alias);
}
void Canvas_clipRRect(Canvas& canvas, const RRect& rrect, bool anti_alias) {
  canvas.builder->ClipRRect(rrect, anti_alias);
}
void Canvas_clipPath(Canvas& canvas, Path& path, bool anti_alias) {
  canvas.builder->ClipPath(path.path, anti_alias);
}
Numbers Canvas_getDestinationClipBounds(Canvas& canvas) {
  return ToNumbers(canvas.builder->DestinationClipBounds());
}
Numbers Canvas_getLocalClipBounds(Canvas& canvas) {
  return ToNumbers(canvas.builder->LocalClipBounds());
}

// ---- Shapes ---------------------------------------------------------------------------------

void Canvas_drawColor(Canvas& canvas, int64_t color, int64_t blend_mode) {
  // Only the low 32 bits of the colour are kept, which hold alpha, red, green and blue.
  canvas.builder->DrawColor(static_cast<uint32_t>(color), ToBlendMode(blend_mode));
}
void Canvas_drawPaint(Canvas& canvas, const Paint& paint) {
  canvas.builder->DrawPaint(paint.paint);
}
void Canvas_drawRect(Canvas& canvas, const Rect& rect, const Paint& paint) {
  canvas.builder->DrawRect(rect, paint.paint);
}
void Canvas_drawRRect(Canvas& canvas, const RRect& rrect, const Paint& paint) {
  canvas.builder->DrawRRect(rrect, paint.paint);
}
void Canvas_drawDRRect(Canvas& canvas, const RRect& outer, const RRect& inner, const Paint& paint) {
  canvas.builder->DrawDRRect(outer, inner, paint.paint);
}
void Canvas_drawOval(Canvas& canvas, const Rect& bounds, const Paint& paint) {
  canvas.builder->DrawOval(bounds, paint.paint);
}
void Canvas_drawCircle(Canvas& canvas, Point center, double radius, const Paint& paint) {
  canvas.builder->DrawCircle(center, static_cast<float>(radius), paint.paint);
}
void Canvas_drawArc(Canvas& canvas, const Rect& oval, double start_angle, double sweep_angle,
                    bool use_center, const Paint& paint) {
  canvas.builder->DrawArc(oval, static_cast<float>(start_angle), static_cast<float>(sweep_angle),
                          use_center, paint.paint);
}
void Canvas_drawLine(Canvas& canvas, Point from, Point to, const Paint& paint) {
  canvas.builder->DrawLine(from, to, paint.paint);
}
void Canvas_drawPoints(Canvas& canvas, int64_t mode, std::span<float> points, const Paint& paint) {
  using Mode = DisplayListBuilder::PointMode;
  canvas.builder->DrawPoints(ToEnum(mode, Mode::kPolygon), ToPoints(points), paint.paint);
}
void Canvas_drawPath(Canvas& canvas, Path& path, const Paint& paint) {
  canvas.builder->DrawPath(path.path, paint.paint);
}

// The path in the shadow's colour, softer and lower the higher it stands.
void Canvas_drawShadow(Canvas& canvas, Path& path, int64_t color, double elevation,
                       bool /*transparent_occluder*/) {
  // An elevation of 8 gives a blur of 4 and a shift of 4 downwards. Negative elevations count as
  // 0, and beyond 20,000 nothing grows any more.
  const float distance = static_cast<float>(std::clamp(elevation / 2, 0.0, 1e4));
  DlPaint paint = DlPaint::Fill(static_cast<uint32_t>(color));
  paint.mask_blur.sigma = distance;
  // Save and Restore keep the shift from moving what is drawn later.
  canvas.builder->Save();
  canvas.builder->Translate(0, distance);
  canvas.builder->DrawPath(path.path, paint);
  canvas.builder->Restore();
}

// ---- Pictures and images --------------------------------------------------------------------

void Canvas_drawPicture(Canvas& canvas, Picture& picture) {
  if (picture.list) canvas.builder->DrawDisplayList(picture.list);
}

void Canvas_drawImage(Canvas& canvas, Image& image, Point at, const Paint& paint, int64_t quality) {
  canvas.builder->DrawImage(image.image, at, ToImageQuality(ToCount(quality)), paint.paint);
}
void Canvas_drawImageRect(Canvas& canvas, Image& image, const Rect& source, const Rect& destination,
                          const Paint& paint, int64_t quality) {
  canvas.builder->DrawImageRect(image.image, source, destination, ToImageQuality(ToCount(quality)),
                                paint.paint);
}

// The corners keep their size, the edges grow in one direction and the centre in both.
void Canvas_drawImageNine(Canvas& canvas, Image& image, const Rect& center, const Rect& destination,
                          const Paint& paint, int64_t quality) {
  // The image's width and height are read below, so there has to be one.
  if (!image.image) return;
  // Cuts one axis into three parts and returns the four edges in the image and the four on the
  // canvas. An image 30 wide with its centre from 10 to 20, drawn from 0 to 100, is cut at 0, 10,
  // 20, 30 and lands at 0, 10, 90, 100.
  const auto cuts = [](float from, float to, float center_from, float center_to, float length) {
    const float start = std::clamp(center_from, 0.f, length);
    // The centre's end is held between its start and the image's edge, so the parts never overlap,
    // even if the centre is reversed or reaches outside.
    const float rest = length - std::clamp(center_to, start, length);
    // Where there is no room for both corners they share it.
    const float room = to - from;
    // Drawn from 0 to 10, the same image has 20 of corners for 10 of room. They shrink by half,
    // and the edges land at 0, 5, 5, 10 with nothing left for the centre.
    const float shrink = start + rest > room ? room / (start + rest) : 1;
    return std::pair(std::array{0.f, start, length - rest, length},
                     std::array{from, from + start * shrink, to - rest * shrink, to});
  };
  const auto [source_x, x] =
      cuts(destination.left, destination.right, center.left, center.right, image.image->width());
  const auto [source_y, y] =
      cuts(destination.top, destination.bottom, center.top, center.bottom, image.image->height());
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      const Rect from{source_x[column], source_y[row], source_x[column + 1], source_y[row + 1]};
      const Rect to{x[column], y[row], x[column + 1], y[row + 1]};
      // Skips parts without area, such as the left column when the centre begins at the image's
      // edge, or a centre squeezed out by its corners.
      if (from.IsEmpty() || to.IsEmpty()) continue;
      canvas.builder->DrawImageRect(image.image, from, to, ToImageQuality(ToCount(quality)),
                                    paint.paint);
    }
  }
}

// Each piece of the image is turned, scaled and moved: {cosine, sine, x, y} times the scale.
void Canvas_drawAtlas(Canvas& canvas, Image& image, std::span<float> transforms,
                      std::span<float> pieces, std::span<uint32_t> colors, int64_t blend_mode,
                      const Paint& paint, int64_t quality) {
  // Both lists hold four numbers for each piece. The shorter one decides, and an incomplete group
  // at the end is left out.
  const size_t count = std::min(transforms.size(), pieces.size()) / 4;
  // Checked before the loop, so that a list that is too short fails before a piece is drawn.
  // Surplus colours are ignored.
  if (!colors.empty() && colors.size() < count)
    vm::ThrowError("A piece of the image has no colour.");
  for (size_t i = 0; i < count; ++i) {
    const float* turn = &transforms[4 * i];
    const float* edges = &pieces[4 * i];
    const Rect piece{edges[0], edges[1], edges[2], edges[3]};
    // A copy for each piece, since the filter set below differs from one to the next and mustn't
    // change the caller's paint.
    DlPaint own = paint.paint;
    if (!colors.empty()) {
      // The image is the source, its colour what it is blended onto.
      own.color_filter = std::make_shared<const engine::ColorFilter>(
          engine::ColorFilter{engine::ColorFilter::Blend{colors[i], ToBlendMode(blend_mode)}});
    }
    canvas.builder->Save();
    // {0, 2, 50, 10} makes a quarter turn at twice the size and puts the piece's top left corner
    // at 50, 10.
    canvas.builder->Transform(
        Matrix::Affine(turn[0], turn[1], -turn[1], turn[0], turn[2], turn[3]));
    // The piece is drawn from the origin, so that it turns about its own top left corner and not
    // about its place in the image.
    canvas.builder->DrawImageRect(image.image, piece, {0, 0, piece.Width(), piece.Height()},
                                  ToImageQuality(ToCount(quality)), own);
    canvas.builder->Restore();
  }
}

// ---- Triangles ------------------------------------------------------------------------------

bool Vertices_init(New<Vertices> vertices, int64_t mode, std::span<float> positions,
                   std::span<float> textures, std::span<uint32_t> colors,
                   std::span<uint16_t> indices) {
  const auto places = ToPoints(positions), texture_places = ToPoints(textures);
  // Reads the lists without checking the index, so it may be called only after the tests below
  // have passed. Empty lists of textures or colours count as not given.
  const auto corner = [&](size_t index) {
    Vertices::Corner result{.position = places[index]};
    if (!textures.empty()) result.texture = texture_places[index];
    if (!colors.empty()) result.color = colors[index];
    return result;
  };
  // Returns false before anything is attached to `vertices` if a list doesn't match the positions
  // in length or an index points past them.
  if ((!textures.empty() && texture_places.size() != places.size()) ||
      (!colors.empty() && colors.size() != places.size()) ||
      std::ranges::any_of(indices, [&](uint16_t index) { return index >= places.size(); })) {
    return false;
  }
  std::vector<Vertices::Corner> sequence;
  // Without indices the corners are used in the order in which they were given.
  const size_t count = indices.empty() ? places.size() : indices.size();
  for (size_t i = 0; i < count; ++i) {
    sequence.push_back(corner(indices.empty() ? i : indices[i]));
  }

  auto result = std::make_unique<Vertices>();
  result->has_texture = !textures.empty();
  result->has_colors = !colors.empty();
  enum Mode { kTriangles, kStrip, kFan };
  // `i` is the last corner of each triangle. Five corners make one separate triangle, 0 1 2, with
  // the rest dropped; as a strip they make 0 1 2, 1 2 3 and 2 3 4, as a fan 0 1 2, 0 2 3 and 0 3
  // 4. Any other mode number is treated as a strip. Fewer than three corners give no triangles but
  // still succeed.
  for (size_t i = 2; i < count; i += mode == kTriangles ? 3 : 1) {
    const size_t first = mode == kFan ? 0 : i - 2;
    for (const size_t at : {first, i - 1, i}) result->corners.push_back(sequence[at]);
  }
  const size_t byte_size = result->corners.size() * sizeof(Vertices::Corner);
  vertices.Attach(std::move(result), byte_size);
  return true;
}
// Frees the corners, after which Canvas_drawVertices has nothing to loop over.
void Vertices_dispose(Vertices& vertices) { vertices.corners = {}; }

namespace {

// Full at the first corner and gone at the edge opposite to it.
std::shared_ptr<const DlShader> FadeOut(Point corner, uint32_t color, Point edge1, Point edge2) {
  // Finds the foot of the perpendicular from the corner to the opposite edge, where the gradient
  // ends. For a corner at 0, 0 and an edge from 10, 0 to 0, 10 the squared length is 200, `along`
  // is 100 / 200 and the foot lies at 5, 5. Both other corners project onto that foot, so the
  // colour is gone along the whole edge.
  const Point edge = edge2 - edge1, to_corner = corner - edge1;
  const float length = edge.x * edge.x + edge.y * edge.y;
  // An edge whose ends coincide has no length to divide by; its first end serves as the foot.
  const float along = length > 0 ? (to_corner.x * edge.x + to_corner.y * edge.y) / length : 0;
  // The gradient's end keeps red, green and blue and clears only alpha, so the colour fades
  // without changing its hue.
  return std::make_shared<const DlShader>(DlShader{
      LinearGradient{corner, edge1 + edge * along, {{color, color & 0x00FFFFFF}}}, Matrix()});
}

}  // namespace

// Draws each triangle by itself. Without corner colours that is a single path. With them it takes
// two nested layers: the inner one mixes the colours, the outer one joins them with the shader and
// then goes onto the canvas.
void Canvas_drawVertices(Canvas& canvas, Vertices& vertices, int64_t blend_mode,
                         const Paint& paint) {
  const auto& corners = vertices.corners;
  for (size_t i = 0; i + 2 < corners.size(); i += 3) {
    engine::Path triangle;
    const Point points[] = {corners[i].position, corners[i + 1].position, corners[i + 2].position};
    triangle.AddPolygon(points, true);
    // Neighbours would show a seam between soft edges.
    DlPaint plain = paint.paint;
    plain.anti_alias = false;
    if (!vertices.has_colors) {
      canvas.builder->DrawPath(triangle, plain);
      continue;
    }
    // The outer layer gathers the whole triangle first, so that the paint's blend mode is applied
    // to the finished result against the canvas.
    canvas.builder->SaveLayer(std::nullopt, {.blend_mode = paint.paint.blend_mode});
    if (paint.paint.shader) canvas.builder->DrawPath(triangle, plain);
    // The corners' colours add up to the colour of each point between them.
    canvas.builder->SaveLayer(
        std::nullopt,
        {.blend_mode = paint.paint.shader ? ToBlendMode(blend_mode) : DlBlendMode::kSrcOver});
    // Each round fades one corner towards the edge between the other two, which the remainders
    // pick: corner 1 gets points 2 and 0. In the middle of the triangle each colour has a third of
    // its strength, halfway along an edge its two corners have half each, so the sum is full
    // everywhere.
    for (int corner = 0; corner < 3; ++corner) {
      canvas.builder->DrawPath(
          triangle, {.blend_mode = DlBlendMode::kPlus,
                     .anti_alias = false,
                     .shader = FadeOut(points[corner], corners[i + corner].color,
                                       points[(corner + 1) % 3], points[(corner + 2) % 3])});
    }
    // The first Restore blends the mixed colours onto the shader's triangle, the second puts the
    // result on the canvas. They match the two layers from the inside out.
    canvas.builder->Restore();
    canvas.builder->Restore();
  }
}

}  // namespace engine::natives
