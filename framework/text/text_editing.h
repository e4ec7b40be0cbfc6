#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// What commands make of a text that somebody edits: no screen, no keys, no element. Places count
// UTF-16 units, as scripts do; the cursor stands between graphemes.
//
//   TextEditing editing(breaks);
//   editing.Type(u"Hello", {});
//   editing.Move(TextEditing::Step::kWord, /*forward=*/false, /*selecting=*/true);
//   editing.Delete(TextEditing::Step::kGrapheme, /*forward=*/false);
namespace framework {

struct Span {
  size_t start = 0, end = 0;

  bool IsEmpty() const { return start == end; }
  bool operator==(const Span&) const = default;
};

// Of the text as it is now: asked anew after each change.
class TextBreaks {
 public:
  virtual ~TextBreaks() = default;
  virtual Span GraphemeAt(size_t offset) const = 0;
  // A word, a run of spaces or a mark.
  virtual Span WordAt(size_t offset) const = 0;
};

class TextEditing {
 public:
  struct Limits {
    int32_t max_length = 140;  // In units; negative: none.
    bool multi_line = false;   // Else line breaks become blanks.
  };
  enum class Step { kGrapheme, kWord };

  // It may be asked from the first command on.
  explicit TextEditing(const TextBreaks& breaks) : breaks_(breaks) {}

  const std::u16string& text() const { return text_; }
  Span selection() const;  // Empty: the cursor.
  std::u16string SelectedText() const;
  size_t cursor() const { return cursor_; }
  Span ParagraphAt(size_t place) const;  // between line feeds
  Span composing() const { return composing_; }

  void MoveTo(size_t place, bool selecting);
  void Move(Step step, bool forward, bool selecting);
  void Select(Span range);
  void Delete(Step step, bool forward);  // The selection, if there is one.
  // The text takes the place of the composition or the selection. Answers what finds no room.
  std::u16string Type(std::u16string_view text, const Limits& limits);
  // Shown underlined, and replaced by what comes next.
  void Compose(std::u16string_view text);
  // By a script: no limit, the cursor at the end.
  void SetText(std::u16string text);

 private:
  size_t PlaceBeside(size_t place, Step step, bool forward) const;
  void Replace(Span range, std::u16string_view text);
  Span Replaced() const;

  const TextBreaks& breaks_;
  std::u16string text_;
  size_t cursor_ = 0;
  size_t anchor_ = 0;  // The selection's other end.
  Span composing_;
};

}  // namespace framework
