#include "engine/text/text_analysis.h"

#include <unicode/ubidi.h>
#include <unicode/ubrk.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <memory>

#include "tarnwell/base/lru_cache.h"

namespace engine {
namespace {

struct IteratorDeleter {
  void operator()(UBreakIterator* iterator) const { ubrk_close(iterator); }
};
using Iterator = std::unique_ptr<UBreakIterator, IteratorDeleter>;

// An iterator over `text`, valid until the thread asks for the next. Opening one takes longer than
// reading a line with it, so they are kept. Null when ICU has no data for it.
UBreakIterator* Iterate(UBreakIteratorType type, const std::string& locale,
                        std::u16string_view text) {
  constexpr size_t kMostKept = 16;
  thread_local tarnwell::base::HashingLRUCache<std::string, Iterator> kept(kMostKept);
  const std::string key = locale + '/' + std::to_string(type);
  UErrorCode status = U_ZERO_ERROR;
  if (!kept.Get(key)) kept.Put(key, Iterator(ubrk_open(type, locale.c_str(), nullptr, 0, &status)));
  UBreakIterator* iterator = kept.Get(key)->get();
  status = U_ZERO_ERROR;
  if (iterator) ubrk_setText(iterator, text.data(), static_cast<int32_t>(text.size()), &status);
  return U_SUCCESS(status) ? iterator : nullptr;
}

void FindGraphemes(std::u16string_view text, TextPlaces& places) {
  constexpr char16_t kFirstCombining = 0x300;
  if (std::all_of(text.begin(), text.end(), [](char16_t c) { return c < kFirstCombining; })) {
    for (size_t i = 0; i <= text.size(); ++i) {
      const bool is_inside_line_feed =
          i > 0 && i < text.size() && text[i - 1] == '\r' && text[i] == '\n';
      if (!is_inside_line_feed) places.flags[i] |= TextPlaces::kGrapheme;
    }
    return;
  }
  UBreakIterator* iterator = Iterate(UBRK_CHARACTER, "", text);
  if (!iterator) return;
  for (int32_t place = ubrk_first(iterator); place != UBRK_DONE; place = ubrk_next(iterator)) {
    places.flags[place] |= TextPlaces::kGrapheme;
  }
}

// ICU gives all breaks that it finds in a dictionary, as in Thai, the status of the next one.
bool EndsLine(char16_t unit) {
  const int32_t kind = u_getIntPropertyValue(unit, UCHAR_LINE_BREAK);
  return kind == U_LB_LINE_FEED || kind == U_LB_CARRIAGE_RETURN || kind == U_LB_MANDATORY_BREAK ||
         kind == U_LB_NEXT_LINE;
}

// Between a quotation that has ended and a bracket, where ICU's rules of Unicode 15.0 see none.
bool IsBehindQuotation(std::u16string_view text, size_t place) {
  const auto is = [&](size_t at, ULineBreak kind) {
    return u_getIntPropertyValue(text[at], UCHAR_LINE_BREAK) == kind;
  };
  if (text[place - 1] != u' ' || !is(place, U_LB_OPEN_PUNCTUATION)) return false;
  const size_t mark = text.substr(0, place).find_last_not_of(u' ');
  return mark != text.npos && mark > 0 && is(mark, U_LB_QUOTATION) && !is(mark - 1, U_LB_SPACE) &&
         !is(mark - 1, U_LB_OPEN_PUNCTUATION);
}

// Browsers keep "km/h" and "C++" together, though Unicode's rules don't. Addresses and paths, which
// have more than one slash, would often be wider than their line.
bool IsWithinWord(std::u16string_view text, size_t place) {
  constexpr std::u16string_view kMarks = u"!+/|";
  constexpr char16_t kFirstBeyondAscii = 0x80;
  const char16_t mark = text[place - 1];
  if (place == text.size() || text[place] >= kFirstBeyondAscii ||
      kMarks.find(mark) == kMarks.npos) {
    return false;
  }
  const auto is_slash = [&](size_t at) { return at != text.npos && text[at] == u'/'; };
  constexpr std::u16string_view kEnds = u"/ \n";
  return mark != u'/' || !(is_slash(text.find_first_of(kEnds, place)) ||
                           is_slash(text.substr(0, place - 1).find_last_of(kEnds)));
}

// Browsers break "0171-1234567" and "COVID-19" behind the hyphen, but no number behind its minus.
// Unicode's rules take every hyphen before a digit for a minus.
bool IsBehindHyphen(std::u16string_view text, size_t place) {
  const auto is_ascii = [](char16_t unit) { return unit < 0x80; };
  return place > 1 && text[place - 1] == u'-' && is_ascii(text[place]) && u_isdigit(text[place]) &&
         is_ascii(text[place - 2]) && u_isalnum(text[place - 2]);
}

bool IsEastAsian(std::u16string_view text) {
  constexpr char16_t kFirst = 0x2E80;
  return std::any_of(text.begin(), text.end(),
                     [](char16_t c) { return c >= kFirst && c < 0xD800; });
}

void FindLineBreaks(std::u16string_view text, const std::string& locale, TextPlaces& places) {
  // The Chinese rules take curly quotation marks for brackets. Without them a quotation sticks to
  // the text around it where no spaces are written. Other languages turn them the other way. Small
  // kana may begin a line, as in browsers.
  const char* const own = IsEastAsian(text) ? "zh@lb=normal" : "en";
  UBreakIterator* iterator = Iterate(UBRK_LINE, locale.empty() ? own : locale, text);
  if (!iterator) return;
  ubrk_first(iterator);
  for (int32_t place = ubrk_next(iterator); place != UBRK_DONE; place = ubrk_next(iterator)) {
    if (IsWithinWord(text, place)) continue;
    const bool is_hard = EndsLine(text[place - 1]);
    places.flags[place] |= is_hard ? TextPlaces::kHardBreak : TextPlaces::kSoftBreak;
  }
  for (size_t place = 1; place < text.size(); ++place) {
    if (IsBehindQuotation(text, place) || IsBehindHyphen(text, place)) {
      places.flags[place] |= TextPlaces::kSoftBreak;
    }
  }
}

}  // namespace

TextPlaces FindPlaces(std::u16string_view text, const std::string& locale) {
  TextPlaces places{std::vector<uint8_t>(text.size() + 1)};
  FindGraphemes(text, places);
  FindLineBreaks(text, locale, places);
  places.flags.front() |= TextPlaces::kGrapheme;
  places.flags.back() |= TextPlaces::kGrapheme;
  return places;
}

std::vector<uint8_t> FindBidiLevels(std::u16string_view text, TextDirection direction) {
  const bool is_rtl = direction == TextDirection::kRightToLeft;
  std::vector<uint8_t> levels(text.size(), is_rtl);
  constexpr char16_t kFirstRightToLeft = 0x590;
  if (!is_rtl &&
      std::all_of(text.begin(), text.end(), [](char16_t c) { return c < kFirstRightToLeft; })) {
    return levels;
  }
  const std::unique_ptr<UBiDi, decltype(&ubidi_close)> bidi(ubidi_open(), ubidi_close);
  UErrorCode status = U_ZERO_ERROR;
  ubidi_setPara(bidi.get(), text.data(), static_cast<int32_t>(text.size()), is_rtl, nullptr,
                &status);
  const UBiDiLevel* found = ubidi_getLevels(bidi.get(), &status);
  if (U_SUCCESS(status)) std::copy_n(found, text.size(), levels.begin());
  return levels;
}

TextRange FindWord(std::u16string_view text, size_t offset, const std::string& locale) {
  UBreakIterator* iterator = offset < text.size() ? Iterate(UBRK_WORD, locale, text) : nullptr;
  if (!iterator) return {text.size(), text.size()};
  const int32_t end = ubrk_following(iterator, static_cast<int32_t>(offset));
  const int32_t start = ubrk_previous(iterator);
  return {static_cast<size_t>(std::max(start, 0)),
          end == UBRK_DONE ? text.size() : static_cast<size_t>(end)};
}

}  // namespace engine
