#include "engine/text/font_collection.h"

#include <hb-ot.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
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
  constexpr int kWrongSlant = 10'000;
  const int wanted = 100 * (choice.weight + 1);
  const int heavier = face.weight() - wanted;
  // Of two at one distance, text is better off with the one that stresses the difference.
  const bool is_wrong_side = wanted <= 500 ? heavier > 0 : heavier < 0;
  const bool is_wrong_slant = face.is_italic() != (choice.slant == FontSlant::kItalic);
  return 2 * std::abs(heavier) + is_wrong_side + is_wrong_slant * kWrongSlant;
}

// Every face of the file, a variable one in each of its named variations.
std::vector<std::shared_ptr<const FontFace>> OpenAll(std::span<const uint8_t> bytes) {
  const auto owner = std::make_shared<const std::vector<uint8_t>>(
      IsPackedFont(bytes) ? UnpackFont(bytes) : std::vector<uint8_t>(bytes.begin(), bytes.end()));
  constexpr unsigned kMostFaces = 64;
  std::vector<std::shared_ptr<const FontFace>> faces;
  for (unsigned index = 0; index < std::min(FontFace::Count(*owner), kMostFaces); ++index) {
    auto face = FontFace::Open(owner, *owner, index);
    if (!face) continue;
    const unsigned instances = hb_ot_var_get_named_instance_count(hb_font_get_face(face->font()));
    faces.push_back(std::move(face));
    for (unsigned instance = 1; instance <= std::min(instances, kMostFaces); ++instance) {
      faces.push_back(FontFace::Open(owner, *owner, index, instance));
    }
  }
  return faces;
}

constexpr size_t kChoicesKept = 64;

}  // namespace

FontCollection::FontCollection() : resolved_(kChoicesKept) {}
FontCollection::~FontCollection() = default;

bool FontCollection::AddFont(std::span<const uint8_t> bytes, std::string_view family) {
  const auto faces = OpenAll(bytes);
  const std::lock_guard lock(mutex_);
  for (const auto& face : faces) {
    added_[FoldCase(family.empty() ? face->family() : family)].push_back(face);
  }
  resolved_.Clear();
  ++version_;
  return !faces.empty();
}

bool FontCollection::HasFont(std::string_view family) const {
  const std::lock_guard lock(mutex_);
  return added_.contains(FoldCase(family));
}

void FontCollection::RemoveFonts() {
  const std::lock_guard lock(mutex_);
  added_.clear();
  resolved_.Clear();
  ++version_;
}

std::shared_ptr<const FontFace> FontCollection::FindAdded(const std::string& family,
                                                          const FontChoice& choice) const {
  const auto found = added_.find(FoldCase(family));
  if (found == added_.end()) return nullptr;
  std::shared_ptr<const FontFace> best;
  for (const auto& face : found->second) {
    // The one added last replaces its equals.
    if (!best || Distance(*face, choice) <= Distance(*best, choice)) best = face;
  }
  return best;
}

std::shared_ptr<const FontStack> FontCollection::Resolve(const FontChoice& choice) {
  const std::lock_guard lock(mutex_);
  if (const auto* known = resolved_.Get(choice)) return *known;
  std::vector<FontRef> fonts;
  for (const std::string& family : choice.families) {
    std::shared_ptr<const FontFace> face = FindAdded(family, choice);
    if (!face) face = system_fonts::FindFamily(family, choice);
    if (face) fonts.push_back(MakeFontRef(std::move(face), choice));
  }
  auto stack = std::make_shared<const FontStack>(choice, std::move(fonts));
  resolved_.Put(choice, stack);
  return stack;
}

size_t FontCollection::ChoiceHash::operator()(const FontChoice& choice) const {
  const std::hash<std::string> hash;
  size_t sum = hash(choice.locale) * 31 + static_cast<size_t>(choice.weight) * 2 +
               static_cast<size_t>(choice.slant);
  for (const std::string& family : choice.families) sum = sum * 31 + hash(family);
  return sum;
}

}  // namespace engine
