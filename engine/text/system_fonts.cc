#include "engine/text/system_fonts.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <string_view>
#include <utility>

// There in programs that look for leaks, null in all others.
extern "C" {
[[gnu::weak]] void __lsan_disable();
[[gnu::weak]] void __lsan_enable();
}

namespace engine::system_fonts {
namespace {

// Fontconfig keeps offsets in place of pointers, so its configuration looks like a leak.
bool LoadConfiguration() {
  if (__lsan_disable) __lsan_disable();
  const bool is_loaded = FcInit();
  if (__lsan_enable) __lsan_enable();
  return is_loaded;
}

struct PatternDeleter {
  void operator()(FcPattern* pattern) const { FcPatternDestroy(pattern); }
};
using Pattern = std::unique_ptr<FcPattern, PatternDeleter>;

const FcChar8* ToFc(const std::string& text) {
  return reinterpret_cast<const FcChar8*>(text.c_str());
}

// Whoever writes into the bytes doesn't change the file.
std::shared_ptr<uint8_t> MapFile(const char* path, size_t& size) {
  const int file = open(path, O_RDONLY | O_CLOEXEC);
  if (file < 0) return nullptr;
  struct stat status;
  void* bytes = MAP_FAILED;
  if (fstat(file, &status) == 0 && status.st_size > 0) {
    size = static_cast<size_t>(status.st_size);
    bytes = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE, file, 0);
  }
  close(file);
  if (bytes == MAP_FAILED) return nullptr;
  return {static_cast<uint8_t*>(bytes), [size](void* start) { munmap(start, size); }};
}

std::shared_ptr<const FontFace> OpenFont(const FcPattern& font) {
  FcChar8* file = nullptr;
  int index = 0;
  if (FcPatternGetString(&font, FC_FILE, 0, &file) != FcResultMatch) return nullptr;
  FcPatternGetInteger(&font, FC_INDEX, 0, &index);

  static std::mutex mutex;
  // Never destroyed, for threads may still draw when the process ends.
  static auto& open_fonts =
      *new std::map<std::pair<std::string, int>, std::shared_ptr<const FontFace>>;
  const std::pair key(std::string(reinterpret_cast<const char*>(file)), index);
  const std::lock_guard lock(mutex);
  const auto found = open_fonts.find(key);
  if (found != open_fonts.end()) return found->second;
  size_t size = 0;
  std::shared_ptr<const FontFace> face;
  if (const std::shared_ptr<uint8_t> bytes = MapFile(key.first.c_str(), size)) {
    const std::span whole_file(bytes.get(), size);
    HidePictures(whole_file);
    // The upper half counts the named variations; there 0x8000 stands for all of them at once.
    const int instance = index >> 16 & 0x7FFF;
    face = FontFace::Open(bytes, whole_file, index & 0xFFFF, instance);
  }
  return open_fonts[key] = std::move(face);
}

Pattern MakePattern(const std::vector<std::string>& families, const FontChoice& choice) {
  [[maybe_unused]] static const bool is_loaded = LoadConfiguration();
  Pattern pattern(FcPatternCreate());
  for (const std::string& family : families) {
    FcPatternAddString(pattern.get(), FC_FAMILY, ToFc(family));
  }
  FcPatternAddInteger(pattern.get(), FC_WEIGHT, FcWeightFromOpenType(100 * (choice.weight + 1)));
  FcPatternAddInteger(pattern.get(), FC_SLANT,
                      choice.slant == FontSlant::kItalic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
  FcPatternAddBool(pattern.get(), FC_SCALABLE, FcTrue);
  if (!choice.locale.empty()) {
    // Fontconfig tells the Chinese scripts apart by country.
    const bool is_chinese = choice.locale.starts_with("zh");
    const auto has = [&](std::string_view part) {
      return choice.locale.find(part) != std::string::npos;
    };
    const std::string language = !is_chinese                ? choice.locale
                                 : has("HK") || has("MO")   ? "zh-hk"
                                 : has("Hant") || has("TW") ? "zh-tw"
                                                            : "zh-cn";
    FcPatternAddString(pattern.get(), FC_LANG, ToFc(language));
  }
  FcConfigSubstitute(nullptr, pattern.get(), FcMatchPattern);
  FcDefaultSubstitute(pattern.get());
  return pattern;
}

bool IsGeneric(std::string_view family) {
  constexpr std::array<std::string_view, 8> kNames = {
      "sans-serif", "serif", "monospace", "system-ui", "cursive", "fantasy", "emoji", "math"};
  return std::find(kNames.begin(), kNames.end(), family) != kNames.end();
}

bool HasFamily(const FcPattern& font, const FcChar8* family) {
  FcChar8* name = nullptr;
  for (int i = 0; FcPatternGetString(&font, FC_FAMILY, i, &name) == FcResultMatch; ++i) {
    if (FcStrCmpIgnoreCase(name, family) == 0) return true;
  }
  return false;
}

// Whether the font is of the first family asked for, or of one that the configuration binds to it
// as tightly as the name itself.
bool IsAskedFor(const FcPattern& asked, const FcPattern& font) {
  FcValue family;
  FcValueBinding binding;
  for (int i = 0;
       FcPatternGetWithBinding(&asked, FC_FAMILY, i, &family, &binding) == FcResultMatch &&
       binding != FcValueBindingWeak;
       ++i) {
    if (family.type == FcTypeString && HasFamily(font, family.u.s)) return true;
  }
  return false;
}

bool IsEastAsian(std::string_view language) {
  return language.starts_with("zh") || language.starts_with("ja") || language.starts_with("ko");
}

bool IsEastAsianSystem() {
  const std::unique_ptr<FcStrSet, decltype(&FcStrSetDestroy)> languages(FcGetDefaultLangs(),
                                                                        FcStrSetDestroy);
  const std::unique_ptr<FcStrList, decltype(&FcStrListDone)> list(FcStrListCreate(languages.get()),
                                                                  FcStrListDone);
  while (const FcChar8* language = FcStrListNext(list.get())) {
    if (IsEastAsian(reinterpret_cast<const char*>(language))) return true;
  }
  return false;
}

}  // namespace

std::string GenericOf(const std::vector<std::string>& families) {
  // Styles write a generic family, the last one as a rule, as the fonts of several platforms. Each
  // of these lists begins with another of three fonts, which may not be installed.
  for (auto family = families.rbegin(); family != families.rend(); ++family) {
    if (*family == "Times") return "serif";
    if (*family == "Courier") return "monospace";
    if (*family == "Helvetica") break;
  }
  return "sans-serif";
}

std::shared_ptr<const FontFace> FindFamily(const std::string& family, const FontChoice& choice) {
  const Pattern pattern = MakePattern({family}, choice);
  FcResult result;
  const Pattern font(FcFontMatch(nullptr, pattern.get(), &result));
  if (!font || (!IsGeneric(family) && !IsAskedFor(*pattern, *font))) return nullptr;
  return OpenFont(*font);
}

SearchOrder::SearchOrder(FontChoice choice) {
  // Chinese, Japanese and Korean write many characters differently. Where neither the text nor the
  // system says which is meant, it is Chinese.
  if (choice.locale.empty() && !IsEastAsianSystem()) choice.locale = "zh-Hans";
  choice.families.push_back(GenericOf(choice.families));
  const Pattern pattern = MakePattern(choice.families, choice);
  FcResult result;
  fonts_.reset(FcFontSort(nullptr, pattern.get(), FcTrue, nullptr, &result));
}

std::shared_ptr<const FontFace> SearchOrder::Find(
    char32_t character, const std::function<bool(const FontFace&)>& accepts) const {
  for (int i = 0; fonts_ && i < fonts_->nfont; ++i) {
    FcCharSet* characters = nullptr;
    if (FcPatternGetCharSet(fonts_->fonts[i], FC_CHARSET, 0, &characters) != FcResultMatch ||
        !FcCharSetHasChar(characters, character)) {
      continue;
    }
    std::shared_ptr<const FontFace> face = OpenFont(*fonts_->fonts[i]);
    if (face && accepts(*face)) return face;
  }
  return nullptr;
}

}  // namespace engine::system_fonts
