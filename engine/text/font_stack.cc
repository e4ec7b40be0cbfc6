/*
 * Finds the font for each grapheme among those that suit one FontChoice. FontFor answers at once,
 * without the lock, when the primary font covers what isn't an emoji. Anything else is looked up
 * in found_ and, if new, goes to Search, which tries coloured fonts for emoji, then the preferred
 * ones in order, then the system's. Search runs with the mutex held, as it creates and uses the
 * shared search order.
 */
#include "engine/text/font_stack.h"

#include <unicode/uchar.h>
#include <unicode/unorm2.h>

#include <algorithm>
#include <utility>

namespace engine {
namespace {

constexpr char32_t kTextForm = 0xFE0E, kEmojiForm = 0xFE0F;

bool IsEmoji(std::u32string_view grapheme) {
  const char32_t first = grapheme[0];
  // Digits and the like count as emoji in Unicode, but not when they stand alone. The grapheme
  // must not be empty, as its first character is read unchecked.
  if (first < 0xA9 && grapheme.size() == 1) return false;
  if (grapheme.find(kTextForm) != grapheme.npos) return false;
  // Some characters are emoji by themselves, others only when the selector follows: U+2764, a
  // heart, is text alone and an emoji before U+FE0F.
  return u_hasBinaryProperty(first, UCHAR_EMOJI_PRESENTATION) ||
         (grapheme.find(kEmojiForm) != grapheme.npos && u_hasBinaryProperty(first, UCHAR_EMOJI));
}

bool Covers(const FontFace& face, std::u32string_view grapheme) {
  const auto has = [&](char32_t character) {
    // Joiners and selectors have nothing to show, so a font may lack them.
    return face.Has(character) ||
           u_hasBinaryProperty(character, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
  };
  if (std::all_of(grapheme.begin(), grapheme.end(), has)) return true;
  if (grapheme.size() == 1) return false;
  // Shaping draws a letter and its accents with one glyph where the font has that.
  UErrorCode status = U_ZERO_ERROR;
  const UNormalizer2* composer = unorm2_getNFCInstance(&status);
  if (U_FAILURE(status)) return false;
  UChar32 composed = static_cast<UChar32>(grapheme[0]);
  for (const char32_t mark : grapheme.substr(1)) {
    // Goes mark by mark: e and U+0301 become U+00E9, which then meets the next mark. A pair
    // without a composed form gives a negative value.
    composed = unorm2_composePair(composer, composed, static_cast<UChar32>(mark));
    if (composed < 0) return false;
  }
  return face.Has(composed);
}

}  // namespace

FontRef MakeFontRef(std::shared_ptr<const FontFace> face, const FontChoice& choice) {
  constexpr int kSemiBold = 5, kLightestBold = 600;
  FontRef font{std::move(face)};
  if (!font.face->has_colors()) {
    // Weights of a choice count from 0 for 100, so 5 is 600. A face of 600 or more is bold enough
    // already.
    font.embolden = choice.weight >= kSemiBold && font.face->weight() < kLightestBold;
    font.slant = choice.slant == FontSlant::kItalic && !font.face->is_italic();
  }
  return font;
}

FontStack::FontStack(const FontChoice& choice, std::vector<FontRef> preferred)
    : choice_(choice), preferred_(std::move(preferred)) {
  std::shared_ptr<const FontFace> last_resort =
      system_fonts::FindFamily(system_fonts::GenericOf(choice.families), choice);
  if (last_resort) {
    preferred_.push_back(MakeFontRef(std::move(last_resort), choice));
  } else if (preferred_.empty()) {
    preferred_.push_back({FontFace::Nothing()});
  }
}

FontRef FontStack::FontFor(std::u32string_view grapheme) const {
  if (!IsEmoji(grapheme) && Covers(*primary().face, grapheme)) return primary();
  // What isn't in the first font is remembered: there may be a hundred more, each with a part of
  // the family's letters.
  constexpr size_t kMostRemembered = 4096;
  std::u32string key(grapheme);
  const std::lock_guard lock(mutex_);
  const auto found = found_.find(key);
  if (found != found_.end()) return found->second;
  // Starting over keeps the memory bounded; what was dropped is searched for again when needed.
  if (found_.size() >= kMostRemembered) found_.clear();
  return found_[std::move(key)] = Search(grapheme);
}

FontRef FontStack::Search(std::u32string_view grapheme) const {
  const auto covers = [&](const FontFace& face) { return Covers(face, grapheme); };
  if (IsEmoji(grapheme)) {
    for (const FontRef& font : preferred_) {
      if (font.face->has_colors() && covers(*font.face)) return font;
    }
    const auto emoji = system_fonts::FindFamily("emoji", choice_);
    if (emoji && covers(*emoji)) return MakeFontRef(emoji, choice_);
  }
  for (const FontRef& font : preferred_) {
    if (covers(*font.face)) return font;
  }
  // Made on first need, since many texts never get past the preferred fonts.
  if (!search_order_) search_order_ = std::make_unique<system_fonts::SearchOrder>(choice_);
  auto face = search_order_->Find(grapheme[0], covers);
  // Nothing has the whole grapheme, so whatever is offered for its first character is taken.
  if (!face) face = search_order_->Find(grapheme[0], [](const FontFace&) { return true; });
  return face ? MakeFontRef(std::move(face), choice_) : primary();
}

}  // namespace engine
