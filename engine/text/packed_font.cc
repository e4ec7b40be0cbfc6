/*
 * Turns a WOFF or WOFF2 file into a plain font and leaves the unpacking to FreeType. The signature
 * and the size the header claims are checked first, then the file is opened as a face and its
 * whole content copied out. Each failure on the way gives an empty vector.
 */
#include "engine/text/packed_font.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_TRUETYPE_TABLES_H

#include <algorithm>
#include <memory>
#include <string_view>

namespace engine {
namespace {

// Both formats begin with: signature, flavour, length, count of tables, reserved, unpacked size.
constexpr size_t kUnpackedSizeOffset = 16;
constexpr uint32_t kMaxUnpackedSize = 64 << 20;

uint32_t ReadBigEndian(std::span<const uint8_t, 4> bytes) {
  return uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

struct LibraryDeleter {
  void operator()(FT_Library library) const { FT_Done_FreeType(library); }
};
struct FaceDeleter {
  void operator()(FT_Face face) const { FT_Done_Face(face); }
};

}  // namespace

bool IsPackedFont(std::span<const uint8_t> bytes) {
  const std::string_view start(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  return start.starts_with("wOFF") || start.starts_with("wOF2");
}

std::vector<uint8_t> UnpackFont(std::span<const uint8_t> bytes) {
  // The length test has to stand before the read: the claimed size fills bytes 16 to 19, and a
  // shorter file would be read past its end.
  if (!IsPackedFont(bytes) || bytes.size() < kUnpackedSizeOffset + 4 ||
      ReadBigEndian(bytes.subspan<kUnpackedSizeOffset, 4>()) > kMaxUnpackedSize) {
    return {};
  }
  FT_Library opened_library;
  if (FT_Init_FreeType(&opened_library) != 0) return {};
  const std::unique_ptr<FT_LibraryRec_, LibraryDeleter> library(opened_library);
  FT_Face opened_face;
  if (FT_New_Memory_Face(library.get(), bytes.data(), static_cast<FT_Long>(bytes.size()), 0,
                         &opened_face) != 0) {
    return {};
  }
  // Declared after the library and so released before it. The library's end frees its faces too,
  // and a later release would touch freed memory.
  const std::unique_ptr<FT_FaceRec_, FaceDeleter> face(opened_face);
  // Without a table's name this is the whole font, as the library has unpacked it.
  FT_ULong size = 0;
  // A null buffer asks for the length alone, which is held against the limit again because the
  // header's figure was only a claim.
  if (FT_Load_Sfnt_Table(face.get(), 0, 0, nullptr, &size) != 0 || size > kMaxUnpackedSize) {
    return {};
  }
  std::vector<uint8_t> font(size);
  if (FT_Load_Sfnt_Table(face.get(), 0, 0, font.data(), &size) != 0) return {};
  return font;
}

}  // namespace engine
