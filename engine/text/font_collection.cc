/*
 * Keeps fonts added from memory and turns a FontChoice into a FontStack. AddFont unpacks and opens
 * a file once and lists its faces under folded family names; Resolve looks there through
 * FindAdded, asks the system for families that weren't added, and caches the stack. One mutex
 * guards the tables and the cache, and FindAdded relies on its caller to hold it. Adding and
 * removing fonts clear the cache and raise the version, so that a stack made before isn't handed
 * out again.
 */
#include "engine/text/font_collection.h"

#include <unicode/unistr.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <iterator>
#include <utility>

#include "engine/text/font_face.h"
#include "engine/text/font_stack.h"
#include "engine/text/packed_font.h"

namespace engine {
namespace {

std::string FoldCase(std::string_view name) {
  std::string folded;
  icu::UnicodeString::fromUTF8({name.data(), static_cast<int32_t>(name.size())})
      .foldCase()
      .toUTF8String(folded);
  return folded;
}

// Smaller is better.
int Distance(const FontFace& face, const FontChoice& choice) {
  // More than any difference in weight can come to: between 100 and 900 that is 2 * 800 + 1 =
  // 1601. So a face with the right slant wins, however far off its weight is.
  constexpr int kWrongSlant = 10'000;
  const int wanted = 100 * (choice.weight + 1);
  const int heavier = face.weight() - wanted;
  // Of two at one distance, text is better off with the one that stresses the difference.
  const bool is_wrong_side = wanted <= 500 ? heavier > 0 : heavier < 0;
  const bool is_wrong_slant = face.is_italic() != (choice.slant == FontSlant::kItalic);
  // Doubling leaves room for the side to settle a tie. If 400 is wanted, 300 gets 200 and 500 gets
  // 201, so the lighter one wins; if 600 is wanted, 700 gets 200 and 500 gets 201.
  return 2 * std::abs(heavier) + is_wrong_side + is_wrong_slant * kWrongSlant;
}

std::vector<uint8_t> ReadFontFile(std::span<const uint8_t> bytes) {
  std::vector<uint8_t> font =
      IsPackedFont(bytes) ? UnpackFont(bytes) : std::vector<uint8_t>(bytes.begin(), bytes.end());
  // Has to follow the unpacking, since it looks for table names in the plain file. AddFont
  // compares files in this changed form.
  HidePictures(font);
  return font;
}

// Every face of the file, a variable one in all its weights. Its named variations are no help: most
// fonts have narrow ones and the like among them, and some lack weights.
std::vector<std::shared_ptr<const FontFace>> OpenAll(std::vector<uint8_t> font) {
  const auto owner = std::make_shared<const std::vector<uint8_t>>(std::move(font));
  constexpr unsigned kMostFaces = 64;
  std::vector<std::shared_ptr<const FontFace>> faces;
  for (unsigned index = 0; index < std::min(FontFace::Count(*owner), kMostFaces); ++index) {
    auto face = FontFace::Open(owner, *owner, index);
    if (!face) continue;
    const size_t count = faces.size();
    for (int weight = 100; weight <= 900; weight += 100) {
      if (auto varied = face->InWeight(weight)) faces.push_back(std::move(varied));
    }
    // An axis from 300 to 700 gives five faces. A font without a weight axis, or with one that
    // holds no full hundred, gives none and is kept as it is.
    if (faces.size() == count) faces.push_back(std::move(face));
  }
  return faces;
}

constexpr size_t kChoicesKept = 64;

}  // namespace

FontCollection::FontCollection() : resolved_(kChoicesKept) {}
FontCollection::~FontCollection() = default;

bool FontCollection::AddFont(std::span<const uint8_t> bytes, std::string_view family) {
  std::vector<uint8_t> file = ReadFontFile(bytes);
  const std::lock_guard lock(mutex_);
  // Each window brings the app's fonts again, and so does each page that asks for one.
  auto faces = std::ranges::find_if(files_, [&](const Faces& known) {
    // There is a front face in each entry, because a file without faces is turned away before it
    // is stored.
    return std::ranges::equal(known.front()->typeface()->bytes(), file);
  });
  if (faces == files_.end()) {
    Faces opened = OpenAll(std::move(file));
    if (opened.empty()) return false;
    faces = files_.insert(faces, std::move(opened));
  }
  for (const auto& face : *faces) {
    Faces& known = added_[FoldCase(family.empty() ? face->family() : family)];
    // The same file yields the same face objects, so comparing pointers finds a face that is
    // listed already. It moves to the end, where FindAdded looks first.
    std::erase(known, face);
    known.push_back(face);
  }
  resolved_.Clear();
  ++version_;
  return true;
}

bool FontCollection::HasFont(std::string_view family) const {
  const std::lock_guard lock(mutex_);
  return added_.contains(FoldCase(family));
}

void FontCollection::RemoveFonts() {
  const std::lock_guard lock(mutex_);
  files_.clear();
  added_.clear();
  resolved_.Clear();
  ++version_;
}

FontCollection::Faces FontCollection::FindAdded(const std::string& family,
                                                const FontChoice& choice) const {
  const auto found = added_.find(FoldCase(family));
  if (found == added_.end()) return {};
  const auto distance = [&](const auto& face) { return Distance(*face, choice); };
  // A family is entered together with its first face, so there is a least element.
  const int least = distance(*std::ranges::min_element(found->second, {}, distance));
  Faces best;
  // Goes backwards to put the latest first. All faces at the least distance are kept, since each
  // may hold other letters.
  std::copy_if(found->second.rbegin(), found->second.rend(), std::back_inserter(best),
               [&](const auto& face) { return distance(face) == least; });
  return best;
}

std::shared_ptr<const FontStack> FontCollection::Resolve(const FontChoice& choice) {
  const std::lock_guard lock(mutex_);
  if (const auto* known = resolved_.Get(choice)) return *known;
  std::vector<FontRef> fonts;
  for (const std::string& family : choice.families) {
    Faces faces = FindAdded(family, choice);
    if (faces.empty()) {
      // The system is asked family by family, so an installed font may stand before an added one
      // if its family is named earlier.
      if (auto installed = system_fonts::FindFamily(family, choice)) faces = {installed};
    }
    for (auto& face : faces) fonts.push_back(MakeFontRef(std::move(face), choice));
  }
  auto stack = std::make_shared<const FontStack>(choice, std::move(fonts));
  resolved_.Put(choice, stack);
  return stack;
}

size_t FontCollection::ChoiceHash::operator()(const FontChoice& choice) const {
  const std::hash<std::string> hash;
  size_t sum = hash(choice.locale) * 31 + static_cast<size_t>(choice.weight) * 2 +
               static_cast<size_t>(choice.slant);
  // Multiplying at each step makes the order of the families count, as it does for the stack.
  for (const std::string& family : choice.families) sum = sum * 31 + hash(family);
  return sum;
}

}  // namespace engine
