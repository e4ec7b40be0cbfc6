#include "engine/raster/fonts.h"

#include <cairo/cairo-ft.h>
#include <ft2build.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>
#include FT_FREETYPE_H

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
  std::array<CairoFontFace, 4> variants;
  std::weak_ptr<const Typeface> typeface;
  FT_Face face = nullptr;  // of one of the variants
  std::vector<Glyph> glyphs;
  bool is_broken = false;
};

namespace {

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

std::unordered_map<uint64_t, OpenTypeface>& FacesOfThread() {
  thread_local std::unordered_map<uint64_t, OpenTypeface> faces;
  return faces;
}

std::string VariationText(const Typeface& typeface) {
  std::string text;
  for (const Typeface::Variation& variation : typeface.variations()) {
    if (!text.empty()) text += ',';
    for (int shift = 24; shift >= 0; shift -= 8) {
      text += static_cast<char>(variation.axis >> shift & 0xFF);
    }
    text += '=' + std::to_string(variation.value);
  }
  return text;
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
  CairoFontFace& face = faces.variants[(run.embolden ? 1 : 0) + (run.slant ? 2 : 0)];
  if (!face) {
    face = OpenFontFace(*typeface, faces);
    if (!face) {
      faces.is_broken = true;
      return {};
    }
    cairo_ft_font_face_set_synthesize(face.get(),
                                      (run.embolden ? CAIRO_FT_SYNTHESIZE_BOLD : 0) |
                                          (run.slant ? CAIRO_FT_SYNTHESIZE_OBLIQUE : 0));
  }

  const std::unique_ptr<cairo_font_options_t, decltype(&cairo_font_options_destroy)> options(
      cairo_font_options_create(), cairo_font_options_destroy);
  cairo_font_options_set_antialias(options.get(), CAIRO_ANTIALIAS_GRAY);
  cairo_font_options_set_hint_style(options.get(), CAIRO_HINT_STYLE_NONE);
  cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_OFF);
  if (!typeface->variations().empty()) {
    cairo_font_options_set_variations(options.get(), VariationText(*typeface).c_str());
  }
  cairo_matrix_t size, scale = ToCairo(to_picture);
  cairo_matrix_init_scale(&size, run.font_size, run.font_size);
  scale.x0 = scale.y0 = 0;
  ScaledFont result;
  result.font.reset(cairo_scaled_font_create(face.get(), &size, &scale, options.get()));
  if (cairo_scaled_font_status(result.font.get()) != CAIRO_STATUS_SUCCESS) return {};
  result.has_colors = FT_HAS_COLOR(faces.face);
  result.typeface = &faces;
  return result;
}

bool ScaledFont::Has(uint32_t glyph) const {
  using enum OpenTypeface::Glyph;
  if (glyph >= typeface->glyphs.size()) return false;
  OpenTypeface::Glyph& known = typeface->glyphs[glyph];
  if (known == kUnknown) {
    // Leaves the size alone that cairo has set. Fonts of pictures can't be read like this.
    const bool is_readable =
        !FT_IS_SCALABLE(typeface->face) ||
        FT_Load_Glyph(typeface->face, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_BITMAP) == 0;
    known = is_readable ? kGood : kBad;
  }
  return known == kGood;
}

void ScaledFont::GiveUp() { typeface->is_broken = true; }

}  // namespace engine
