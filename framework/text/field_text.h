#pragma once

#include <optional>
#include <string>
#include <vector>

#include "framework/text/paragraph.h"
#include "framework/text/text_editing.h"
#include "framework/text/text_span.h"

namespace framework {

// The words of a field as they are shown, and the cursor among them: no focus, no keys, no box.
// What is shown is as long as the text, unit by unit, so one paragraph answers all questions about
// places.
class FieldText final : private TextBreaks {
 public:
  // The field's own, which tells when they have changed.
  FieldText(const InputProps& props, ListOf<TextShadow> shadows)
      : props_(props), shadows_(std::move(shadows)) {}
  void Visit(vm::Visitor& visitor) const;

  TextEditing editing{*this};

  void PropsChanged() { paragraph_ = placeholder_ = {}; }
  void SetShadows(ListOf<TextShadow> shadows);
  double width() const { return width_; }
  void SetWidth(double width);
  // What it would be in this width, which may be infinite.
  Size Measure(float width);

  // These two are laid out when one gets them.
  vm::Value paragraph() const;
  vm::Value placeholder() const;
  bool ShowsPlaceholder() const { return editing.text().empty() && !props_.placeholder.empty(); }

  // --- Places in the paragraph ---

  std::vector<Line> Lines() const;  // at least one
  Place PlaceAt(ui::Point point) const;
  Span WordUnder(ui::Point point) const;
  Rect CursorRect() const;
  // Whether all letters run that way.
  bool IsRightToLeft() const;

  // --- Moving by what one sees ---

  // What the cursor's offset doesn't say.
  struct Stand {
    bool is_at_wrap = false;
    std::optional<double> wanted_x{};  // over several lines
  };
  Stand stand;

  Stand MoveToLine(bool down, bool selecting);
  Stand MoveInLine(bool to_end, bool selecting);

 private:
  struct Beside {
    double x = 0;
    bool is_right_to_left = false;
  };

  Span GraphemeAt(size_t offset) const override;
  Span WordAt(size_t offset) const override;
  Span InText(Span span) const;

  std::u16string ShownText() const;
  vm::Value Build(std::u16string_view text, bool is_placeholder) const;
  Line CursorLine() const;
  Beside BesideCursor(const Line& line) const;

  const InputProps& props_;
  ListOf<TextShadow> shadows_;
  double width_ = 0;

  mutable vm::Value paragraph_, placeholder_;  // null: to be built
  mutable std::u16string built_text_;
  mutable Span built_composing_;
  mutable double built_width_ = -1;
};

}  // namespace framework
