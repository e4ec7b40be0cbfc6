/*
 * Opens faces of a font file with HarfBuzz and reads from them what layout asks for: metrics,
 * names, weight, slant and the glyph of a blank. Open and InWeight pair a Typeface with its
 * variations, and the constructor sets the same ones on the HarfBuzz font before it measures
 * anything. Blobs carry a share in the owner of the bytes, so the bytes last as long as HarfBuzz
 * refers to them. HidePictures edits the raw file and has to run before that is opened.
 */
#include "engine/text/font_face.h"

#include <hb-ot.h>

#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>
#include <vector>

namespace engine {
namespace {

std::vector<Typeface::Variation> VariationsOfInstance(hb_face_t* face, int instance) {
  std::vector<Typeface::Variation> variations;
  // Instances count from 1, while HarfBuzz counts from 0, hence the subtraction below. Without an
  // instance, or with one that the font lacks, the list stays empty and the font keeps its
  // defaults.
  if (instance <= 0) return variations;
  std::vector<hb_ot_var_axis_info_t> axes(hb_ot_var_get_axis_count(face));
  std::vector<float> coordinates(axes.size());
  unsigned axis_count = axes.size(), coordinate_count = axes.size();
  hb_ot_var_get_axis_infos(face, 0, &axis_count, axes.data());
  if (hb_ot_var_named_instance_get_design_coords(face, instance - 1, &coordinate_count,
                                                 coordinates.data()) == 0) {
    return variations;
  }
  for (size_t i = 0; i < std::min(axis_count, coordinate_count); ++i) {
    // Coordinates come in the order of the axes, so one index serves both.
    variations.push_back({axes[i].tag, coordinates[i]});
  }
  return variations;
}

std::string FamilyOf(hb_face_t* face) {
  // The name that holds all weights together is often missing: then the plain one is that.
  for (const hb_ot_name_id_t name : {HB_OT_NAME_ID_TYPOGRAPHIC_FAMILY, HB_OT_NAME_ID_FONT_FAMILY}) {
    // A longer name is cut to fit, with its terminating zero. Afterwards the size holds the length
    // without that zero.
    char text[256];
    unsigned size = sizeof text;
    if (hb_ot_name_get_utf8(face, name, HB_LANGUAGE_INVALID, &size, text) > 0) {
      return {text, size};
    }
  }
  return {};
}

struct BlobDeleter {
  void operator()(hb_blob_t* blob) const { hb_blob_destroy(blob); }
};
using Blob = std::unique_ptr<hb_blob_t, BlobDeleter>;

// HarfBuzz takes a plain pointer as its user data, so the share in the owner is put on the heap.
// The release function deletes it when the last reference to the blob goes, which may be long
// after the returned handle is gone, since faces hold references too.
Blob MakeBlob(std::span<const uint8_t> bytes, std::shared_ptr<const void> owner) {
  const auto release = [](void* kept) { delete static_cast<std::shared_ptr<const void>*>(kept); };
  // A file of 2 GB or more becomes an empty blob, and so one without faces.
  if (bytes.size() > INT32_MAX) bytes = {};
  return Blob(hb_blob_create(reinterpret_cast<const char*>(bytes.data()),
                             static_cast<unsigned>(bytes.size()), HB_MEMORY_MODE_READONLY,
                             new std::shared_ptr<const void>(std::move(owner)), release));
}

}  // namespace

unsigned FontFace::Count(std::span<const uint8_t> bytes) {
  // No owner is needed, since the blob doesn't outlive this call.
  return hb_face_count(MakeBlob(bytes, nullptr).get());
}

std::shared_ptr<const FontFace> FontFace::Open(std::shared_ptr<const void> owner,
                                               std::span<const uint8_t> bytes, int face_index,
                                               int instance) {
  const Blob blob = MakeBlob(bytes, owner);
  hb_face_t* face = hb_face_create(blob.get(), face_index);
  std::shared_ptr<const FontFace> result;
  // HarfBuzz returns a face even for bytes it can't read, never null. That one has no glyphs,
  // which is how failure is told here.
  if (hb_face_get_glyph_count(face) > 0) {
    result.reset(
        new FontFace(std::make_shared<const Typeface>(std::move(owner), bytes, face_index,
                                                      VariationsOfInstance(face, instance)),
                     face));
  }
  // The font made in the constructor holds its own reference to the face, so this one can go in
  // either case.
  hb_face_destroy(face);
  return result;
}

const std::shared_ptr<const FontFace>& FontFace::Nothing() {
  static const std::shared_ptr<const FontFace> nothing(new FontFace(
      std::make_shared<const Typeface>(nullptr, std::span<const uint8_t>()), hb_face_get_empty()));
  return nothing;
}

std::shared_ptr<const FontFace> FontFace::InWeight(int weight) const {
  hb_face_t* face = hb_font_get_face(font_);
  hb_ot_var_axis_info_t weights;
  if (!hb_ot_var_find_axis_info(face, HB_OT_TAG_VAR_AXIS_WEIGHT, &weights) ||
      weight < weights.min_value || weight > weights.max_value) {
    return nullptr;
  }
  // Axes that aren't named stand at their defaults, so of a named instance nothing but the new
  // weight is left.
  std::vector<Typeface::Variation> variations{{weights.tag, static_cast<float>(weight)}};
  return std::shared_ptr<const FontFace>(
      new FontFace(std::make_shared<const Typeface>(typeface_->owner(), typeface_->bytes(),
                                                    typeface_->face_index(), std::move(variations)),
                   face));
}

FontFace::FontFace(std::shared_ptr<const Typeface> typeface, hb_face_t* face)
    : typeface_(std::move(typeface)), font_(hb_font_create(face)) {
  std::vector<hb_variation_t> variations;
  for (const auto& [axis, value] : typeface_->variations()) variations.push_back({axis, value});
  hb_font_set_variations(font_, variations.data(), variations.size());
  // Comes after the variations, as changes are ignored from here on. This is what lets threads
  // share the font.
  hb_font_make_immutable(font_);
  // At least 1, because everything below is divided by it.
  units_per_em_ = static_cast<float>(std::max(1u, hb_face_get_upem(face)));
  hb_font_extents_t extents;
  // Descenders are negative in the font and positive in the metrics: with 1000 units, 800 and -200
  // become 0.8 and 0.2. A font whose extents are missing or have no height gets just these values.
  if (hb_font_get_h_extents(font_, &extents) && extents.ascender > extents.descender) {
    metrics_.ascent = extents.ascender / units_per_em_;
    metrics_.descent = -extents.descender / units_per_em_;
    metrics_.line_gap = std::max(0, extents.line_gap) / units_per_em_;
  } else {
    metrics_.ascent = 0.8f;
    metrics_.descent = 0.2f;
  }
  // The scale of the font is left at its units, so dividing gives parts of the font size. With
  // 1000 units, an underline at -100 that is 50 thick has its middle at -0.1 - 0.025 = -0.125.
  const auto metric = [&](hb_ot_metrics_tag_t tag) {
    hb_position_t position;
    hb_ot_metrics_get_position_with_fallback(font_, tag, &position);
    return position / units_per_em_;
  };
  // Fonts tell the upper edges of these lines.
  metrics_.underline =
      metric(HB_OT_METRICS_TAG_UNDERLINE_OFFSET) - metric(HB_OT_METRICS_TAG_UNDERLINE_SIZE) / 2;
  const float strikeout = metric(HB_OT_METRICS_TAG_STRIKEOUT_OFFSET);
  // Icon fonts and the like leave it at 0.
  metrics_.line_through = strikeout > 0 ? strikeout - metric(HB_OT_METRICS_TAG_STRIKEOUT_SIZE) / 2
                                        : metrics_.ascent / 3;
  family_ = FamilyOf(face);
  weight_ = static_cast<int>(std::lround(hb_style_get_value(font_, HB_STYLE_TAG_WEIGHT)));
  is_italic_ = hb_style_get_value(font_, HB_STYLE_TAG_ITALIC) != 0 ||
               hb_style_get_value(font_, HB_STYLE_TAG_SLANT_ANGLE) != 0;
  has_colors_ = hb_ot_color_has_png(face) || hb_ot_color_has_layers(face);
  hb_codepoint_t blank;
  hb_glyph_extents_t ink;
  // The blank is remembered if it has no ink, or if its extents can't be told. Otherwise the field
  // stays 0, and DrawsBlank is true for the blank's glyph as well.
  if (hb_font_get_nominal_glyph(font_, ' ', &blank) &&
      !(hb_font_get_glyph_extents(font_, blank, &ink) && ink.width != 0)) {
    empty_blank_ = blank;
  }
}

FontFace::~FontFace() { hb_font_destroy(font_); }

void HidePictures(std::span<uint8_t> font) {
  constexpr size_t kHeader = 12, kEntry = 16;
  constexpr std::string_view kTable = "SVG ";
  if (font.size() < kHeader) return;
  // Bytes 4 and 5 hold the number of tables, high byte first. A number too large for the file is
  // cut to its size, and the loop takes whole entries only.
  const size_t end = std::min(font.size(), kHeader + kEntry * (font[4] << 8 | font[5]));
  for (size_t entry = kHeader; entry + kEntry <= end; entry += kEntry) {
    // Renaming keeps all lengths and offsets as they are; a table of an unknown name is passed
    // over.
    if (std::equal(kTable.begin(), kTable.end(), &font[entry])) font[entry + 3] = '!';
  }
}

}  // namespace engine
