#include "engine/raster/fonts.h"

#include <cairo/cairo-ft.h>
#include <ft2build.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <unordered_map>
#include <utility>
#include <vector>
#include FT_FREETYPE_H
#include FT_MULTIPLE_MASTERS_H

namespace engine {
namespace {

// Faces may be used by several threads at a time, but not opened and closed.
struct FontLibrary {
  FT_Library library = nullptr;
  std::mutex opening;
};
FontLibrary& GetFontLibrary() {
  // Never destroyed: cairo keeps faces until the process ends.
  static FontLibrary& fonts = *[] {
    auto* created = new FontLibrary;
    FT_Init_FreeType(&created->library);
    return created;
  }();
  return fonts;
}

// A face with the bytes it reads from.
struct OpenFace {
  std::shared_ptr<const void> bytes;
  FT_Face face = nullptr;

  ~OpenFace() {
    const std::lock_guard lock(GetFontLibrary().opening);
    if (face) FT_Done_Face(face);
  }
};

}  // namespace

struct OpenTypeface {
  enum class Glyph : uint8_t { kUnknown, kGood, kBad };

  // By what is made up for the family: nothing, bolder, slanted, both.
  struct Variant {
    CairoFontFace face;
    CairoFontFace stepped;
  };
  std::array<Variant, 4> variants;
  std::weak_ptr<const Typeface> typeface;
  FT_Face face = nullptr;  // of one of the variants
  std::vector<Glyph> glyphs;
  int strike = 0;  // size of the pictures in a font that has nothing else: `glyphs` is about these
  bool is_broken = false;
};

namespace {

// Turns a variable font into a plain one, for which cairo then takes it: it would vary the other
// kind anew for each letter, and lose memory each time.
void Vary(FT_Face face, const std::vector<Typeface::Variation>& variations) {
  FT_MM_Var* axes = nullptr;
  if (FT_Get_MM_Var(face, &axes) != 0) return;
  std::vector<FT_Fixed> coordinates;
  for (FT_UInt i = 0; i < axes->num_axis; ++i) {
    const FT_Var_Axis& axis = axes->axis[i];
    const auto varied = std::ranges::find(variations, axis.tag, &Typeface::Variation::axis);
    constexpr float kFixed = 0x10000;
    coordinates.push_back(varied == variations.end() ? axis.def
                                                     : std::lround(varied->value * kFixed));
  }
  FT_Set_Var_Design_Coordinates(face, axes->num_axis, coordinates.data());
  FT_Done_MM_Var(face->glyph->library, axes);
  face->face_flags &= ~FT_FACE_FLAG_MULTIPLE_MASTERS;
}

CairoFontFace OpenFontFace(const Typeface& typeface, OpenTypeface& faces) {
  auto open = std::make_unique<OpenFace>();
  open->bytes = typeface.owner();
  {
    FontLibrary& fonts = GetFontLibrary();
    const std::lock_guard lock(fonts.opening);
    if (FT_New_Memory_Face(fonts.library, typeface.bytes().data(),
                           static_cast<FT_Long>(typeface.bytes().size()), typeface.face_index(),
                           &open->face) != 0) {
      open->face = nullptr;
      return nullptr;
    }
  }
  Vary(open->face, typeface.variations());
  faces.face = open->face;
  faces.glyphs.resize(std::clamp<FT_Long>(open->face->num_glyphs, 0, 0xFFFF));
  CairoFontFace face(
      cairo_ft_font_face_create_for_ft_face(open->face, FT_LOAD_COLOR | FT_LOAD_NO_HINTING));
  static const cairo_user_data_key_t kOwner = {};
  const auto close = [](void* owner) { delete static_cast<OpenFace*>(owner); };
  if (cairo_font_face_set_user_data(face.get(), &kOwner, open.get(), close) !=
      CAIRO_STATUS_SUCCESS) {
    return nullptr;
  }
  open.release();
  return face;
}

const cairo_user_data_key_t kSteppedFace = {};

// cairo keeps the picture of the glyph, so this is called once for each size and step.
cairo_status_t DrawSteppedGlyph(cairo_scaled_font_t* font, unsigned long code, cairo_t* cairo,
                                cairo_text_extents_t*) {
  const std::unique_ptr<cairo_font_options_t, decltype(&cairo_font_options_destroy)> options(
      cairo_font_options_create(), cairo_font_options_destroy);
  cairo_scaled_font_get_font_options(font, options.get());
  cairo_matrix_t scale;
  cairo_scaled_font_get_scale_matrix(font, &scale);
  cairo_set_font_face(cairo, static_cast<cairo_font_face_t*>(cairo_font_face_get_user_data(
                                 cairo_scaled_font_get_font_face(font), &kSteppedFace)));
  cairo_set_font_options(cairo, options.get());
  cairo_set_font_size(cairo, 1);
  const double step = static_cast<double>(code % ScaledFont::kSteps) / ScaledFont::kSteps;
  const cairo_glyph_t glyph{code / ScaledFont::kSteps, step / scale.xx, 0};
  cairo_glyph_path(cairo, &glyph, 1);
  cairo_fill(cairo);
  return CAIRO_STATUS_SUCCESS;
}

// cairo cuts off what it thinks no glyph can reach. It takes an em for that if nobody says more.
cairo_status_t MeasureSteppedFont(cairo_scaled_font_t* font, cairo_t* cairo,
                                  cairo_font_extents_t* extents) {
  cairo_set_font_face(cairo, static_cast<cairo_font_face_t*>(cairo_font_face_get_user_data(
                                 cairo_scaled_font_get_font_face(font), &kSteppedFace)));
  cairo_set_font_size(cairo, 1);
  cairo_font_extents(cairo, extents);
  return cairo_status(cairo);
}

CairoFontFace MakeSteppedFace(cairo_font_face_t* face) {
  CairoFontFace stepped(cairo_user_font_face_create());
  cairo_user_font_face_set_init_func(stepped.get(), MeasureSteppedFont);
  cairo_user_font_face_set_render_glyph_func(stepped.get(), DrawSteppedGlyph);
  const auto release = [](void* owned) {
    cairo_font_face_destroy(static_cast<cairo_font_face_t*>(owned));
  };
  if (cairo_font_face_set_user_data(stepped.get(), &kSteppedFace, cairo_font_face_reference(face),
                                    release) != CAIRO_STATUS_SUCCESS) {
    release(face);
    return nullptr;
  }
  return stepped;
}

// The face with the size that cairo has chosen for this font, as long as this lives.
class LockedFace {
 public:
  explicit LockedFace(cairo_scaled_font_t* font)
      : font_(font), face_(cairo_ft_scaled_font_lock_face(font)) {}
  ~LockedFace() {
    if (face_) cairo_ft_scaled_font_unlock_face(font_);
  }
  LockedFace(const LockedFace&) = delete;

  int strike() const { return face_ ? face_->size->metrics.y_ppem : 0; }
  bool CanLoad(uint32_t glyph) const {
    return face_ && FT_Load_Glyph(face_, glyph, FT_LOAD_COLOR | FT_LOAD_NO_HINTING) == 0;
  }

 private:
  cairo_scaled_font_t* font_;
  FT_Face face_;
};

std::unordered_map<uint64_t, OpenTypeface>& FacesOfThread() {
  thread_local std::unordered_map<uint64_t, OpenTypeface> faces;
  return faces;
}

}  // namespace

ScaledFont OpenScaledFont(const GlyphRun& run, const PlaneMatrix& to_picture) {
  const std::shared_ptr<const Typeface>& typeface = run.typeface;
  auto& all = FacesOfThread();
  if (!all.contains(typeface->id())) {
    std::erase_if(all, [](const auto& entry) { return entry.second.typeface.expired(); });
    all[typeface->id()].typeface = typeface;
  }
  OpenTypeface& faces = all[typeface->id()];
  // Larger glyphs would be a strain on cairo's cache, not a sight; smaller ones it refuses.
  constexpr float kSmallest = 0.1f, kLargest = 4096;
  const Point stretch = to_picture.Stretch();
  const float size_in_pixels = run.font_size * std::max(stretch.x, stretch.y);
  if (faces.is_broken || !(size_in_pixels > kSmallest && size_in_pixels < kLargest)) return {};
  auto& [face, stepped] = faces.variants[(run.embolden ? 1 : 0) + (run.slant ? 2 : 0)];
  if (!face) {
    face = OpenFontFace(*typeface, faces);
    if (!face) {
      faces.is_broken = true;
      return {};
    }
    cairo_ft_font_face_set_synthesize(face.get(),
                                      (run.embolden ? CAIRO_FT_SYNTHESIZE_BOLD : 0) |
                                          (run.slant ? CAIRO_FT_SYNTHESIZE_OBLIQUE : 0));
    if (FT_IS_SCALABLE(faces.face) && !FT_HAS_COLOR(faces.face)) {
      stepped = MakeSteppedFace(face.get());
    }
  }

  const std::unique_ptr<cairo_font_options_t, decltype(&cairo_font_options_destroy)> options(
      cairo_font_options_create(), cairo_font_options_destroy);
  cairo_font_options_set_antialias(options.get(), CAIRO_ANTIALIAS_GRAY);
  cairo_font_options_set_hint_style(options.get(), CAIRO_HINT_STYLE_NONE);
  cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_OFF);
  cairo_matrix_t size, scale = ToCairo(to_picture);
  cairo_matrix_init_scale(&size, run.font_size, run.font_size);
  scale.x0 = scale.y0 = 0;
  const auto open = [&](const CairoFontFace& of) {
    ScaledFont::Handle font(cairo_scaled_font_create(of.get(), &size, &scale, options.get()));
    if (cairo_scaled_font_status(font.get()) != CAIRO_STATUS_SUCCESS) font.reset();
    return font;
  };
  ScaledFont result;
  result.font = open(face);
  if (!result.font) return {};
  // Large text is even enough, and would fill the cache four times as fast.
  constexpr float kLargestStepped = 64;
  if (stepped && size_in_pixels < kLargestStepped && to_picture.a > 0 && to_picture.b == 0 &&
      to_picture.c == 0) {
    result.stepped = open(stepped);
  }
  if (!FT_IS_SCALABLE(faces.face)) {
    const int strike = LockedFace(result.font.get()).strike();
    if (std::exchange(faces.strike, strike) != strike) {
      std::ranges::fill(faces.glyphs, OpenTypeface::Glyph::kUnknown);
    }
  }
  result.has_colors = FT_HAS_COLOR(faces.face);
  result.typeface = &faces;
  return result;
}

bool ScaledFont::Has(uint32_t glyph) const {
  using enum OpenTypeface::Glyph;
  if (glyph >= typeface->glyphs.size()) return false;
  OpenTypeface::Glyph& known = typeface->glyphs[glyph];
  if (known == kUnknown) {
    // Outlines are read without a size, which leaves the one alone that cairo has set.
    const bool is_readable =
        FT_IS_SCALABLE(typeface->face)
            ? FT_Load_Glyph(typeface->face, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_BITMAP) == 0
            : LockedFace(font.get()).CanLoad(glyph);
    known = is_readable ? kGood : kBad;
  }
  return known == kGood;
}

void ScaledFont::GiveUp() { typeface->is_broken = true; }

}  // namespace engine
