#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "framework/render/render_object.h"

namespace framework {

// The fonts that pages bring. While one is on its way, text that wants it isn't painted, up to a
// limit; from then on it shows in its next family.
class Fonts {
 public:
  // The first source that is a font counts. The script that asked with a tag hears of the end, and
  // its font is always loaded; sheets have no tag, and name the same ones again and again.
  static constexpr int32_t kNoTag = -1;
  void Load(Utf8 family, Strings sources, int32_t timeout_ms, int32_t tag);

  bool IsPending(const std::vector<std::string>& families) const;
  uint32_t changes() const { return changes_; }  // to words that want a font; see FontFollower
  void Visit(vm::Visitor& visitor) const;
  // The UI engine has looked at the bytes of a request.
  static void ReadFont(vm::Value request, bool is_font);

 private:
  friend void DeclareFonts(Slots& slots);
  class Request;

  void TryNextSource(Request& request);
  void Take(Request& request, Dart_Handle bytes);
  void Finish(Request& request, bool is_loaded);

  std::vector<Request*> requests_;
  // What sheets have named. Once files of the app have changed, its fonts are old: the next sheet
  // that names one has it read anew, and its texts are shown meanwhile.
  enum class Origin : uint8_t { kElsewhere, kFile, kOldFile };
  std::map<std::string, Origin> known_;
  int32_t last_id_ = 0;
  uint32_t changes_ = 0;
};

// What shows words. When they come to look different, only what is on a page is told; who comes
// there later finds it out with this.
class FontFollower {
 public:
  explicit FontFollower(const Fonts& fonts) : changes_(fonts.changes()) {}
  // Takes the fonts that have come since it was made or last asked.
  void FollowFonts(const Fonts& fonts) {
    if (std::exchange(changes_, fonts.changes()) != fonts.changes()) FontsChanged();
  }

 protected:
  ~FontFollower() = default;
  virtual void FontsChanged() = 0;

 private:
  uint32_t changes_;
};

// The function that the UI engine calls when it has looked at a font.
void DeclareFontLibrary(vm::ProgramImage& b, vm::LibraryDeclaration& library);

}  // namespace framework
