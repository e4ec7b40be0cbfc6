#include "engine/text/font_collection.h"

#include <hb-ot.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <functional>
#include <iterator>
#include <ranges>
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

// Glyphs that are also there as SVG would be opened as that, which cairo can't draw.
void HideSvgGlyphs(std::vector<uint8_t>& font) {
  constexpr size_t kHeader = 12, kEntry = 16;
  constexpr std::string_view kTable = "SVG ";
  if (font.size() < kHeader) return;
  const size_t end = std::min(font.size(), kHeader + kEntry * (font[4] << 8 | font[5]));
  for (size_t entry = kHeader; entry + kEntry <= end; entry += kEntry) {
    if (std::equal(kTable.begin(), kTable.end(), &font[entry])) font[entry + 3] = '!';
  }
}

// Every face of the file, a variable one in each hundred of its weights. Its named variations may
// be narrow, or lack most weights.
std::vector<std::shared_ptr<const FontFace>> OpenAll(std::vector<uint8_t> font) {
  const auto owner = std::make_shared<const std::vector<uint8_t>>(std::move(font));
  constexpr unsigned kMostFaces = 64;
  std::vector<std::shared_ptr<const FontFace>> faces;
  for (unsigned index = 0; index < std::min(FontFace::Count(*owner), kMostFaces); ++index) {
    auto face = FontFace::Open(owner, *owner, index);
    if (!face) continue;
    hb_ot_var_axis_info_t weights{};
    hb_ot_var_find_axis_info(hb_font_get_face(face->font()), HB_OT_TAG_VAR_AXIS_WEIGHT, &weights);
    const size_t count = faces.size();
    for (int weight = 100; weight <= 900; weight += 100) {
      if (weight < weights.min_value || weight > weights.max_value) continue;
      faces.push_back(FontFace::OpenWeight(owner, *owner, index, weight));
    }
    if (faces.size() == count) faces.push_back(std::move(face));
  }
  return faces;
}

constexpr size_t kChoicesKept = 64;

}  // namespace

FontCollection::FontCollection() : resolved_(kChoicesKept) {}
FontCollection::~FontCollection() = default;

bool FontCollection::AddFont(std::span<const uint8_t> bytes, std::string_view family) {
  std::vector<uint8_t> font =
      IsPackedFont(bytes) ? UnpackFont(bytes) : std::vector<uint8_t>(bytes.begin(), bytes.end());
  HideSvgGlyphs(font);
  // Each window brings the app's fonts again, and so does each page that asks for one.
  std::unique_lock lock(mutex_);
  auto faces = FindFile(font, family);
  if (faces.empty()) {
    lock.unlock();
    faces = OpenAll(std::move(font));
    lock.lock();
  }
  for (const auto& face : faces) {
    auto& known = added_[FoldCase(family.empty() ? face->family() : family)];
    std::erase(known, face);
    known.push_back(face);
  }
  resolved_.Clear();
  ++version_;
  return !faces.empty();
}

std::vector<std::shared_ptr<const FontFace>> FontCollection::FindFile(
    std::span<const uint8_t> bytes, std::string_view family) const {
  std::vector<std::shared_ptr<const FontFace>> faces;
  const auto found = added_.find(FoldCase(family));
  if (found == added_.end()) return faces;
  const uint8_t* file = nullptr;
  for (const auto& face : found->second) {
    const std::span<const uint8_t> known = face->typeface()->bytes();
    if (!file && std::ranges::equal(known, bytes)) file = known.data();
    if (file == known.data()) faces.push_back(face);
  }
  return faces;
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

std::vector<std::shared_ptr<const FontFace>> FontCollection::FindAdded(
    const std::string& family, const FontChoice& choice) const {
  const auto found = added_.find(FoldCase(family));
  if (found == added_.end()) return {};
  int least = INT_MAX;
  for (const auto& face : found->second) least = std::min(least, Distance(*face, choice));
  std::vector<std::shared_ptr<const FontFace>> best;
  std::ranges::copy_if(found->second | std::views::reverse, std::back_inserter(best),
                       [&](const auto& face) { return Distance(*face, choice) == least; });
  return best;
}

std::shared_ptr<const FontStack> FontCollection::Resolve(const FontChoice& choice) {
  const std::lock_guard lock(mutex_);
  if (const auto* known = resolved_.Get(choice)) return *known;
  std::vector<FontRef> fonts;
  for (const std::string& family : choice.families) {
    std::vector<std::shared_ptr<const FontFace>> faces = FindAdded(family, choice);
    if (faces.empty()) faces = {system_fonts::FindFamily(family, choice)};
    for (auto& face : faces) {
      if (face) fonts.push_back(MakeFontRef(std::move(face), choice));
    }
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
