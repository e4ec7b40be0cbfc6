#pragma once

#include <optional>
#include <string>

#include "framework/input/pointers.h"
#include "framework/render/render_object.h"
#include "framework/scroll/axis.h"
#include "framework/text/text_editing.h"
#include "framework/text/text_span.h"

namespace framework {

class RenderCursor;

// A field in which people type. What is shown is as long as the text, unit by unit, so one
// paragraph answers all questions about places.
class RenderInput final : public RenderObject, public DragTaker, private TextBreaks {
 public:
  RenderInput(Peer peer, const InputProps& props, const ListOf<TextShadow>& shadows,
              const InputHandlers& handlers);
  void Visit(vm::Visitor& visitor) const override;

  // --- Layout and painting ---

  // Of the content, in whole points.
  Size Measure(Size min, Size max);
  void Layout(Size size) override;
  void Paint(Painter& painter) override;
  bool HitTest(HitPath& path, Point point) const override;
  void Attached() override;
  void Detached() override;
  // Blinks, glides, and tells what differs from what was told last.
  bool Animate(TimePoint now) override;

  // --- Fingers ---

  void ListDragTakers(std::vector<DragTaker*>& takers) override { takers.push_back(this); }
  bool Wants(const Drag& drag) const override;
  void Move(const Drag& drag) override;
  void End(const Drag& drag) override;
  bool IsGliding() const override { return scroll_.IsGliding(); }
  void Touched() override { scroll_.Stop(); }
  void Tapped(Point place, int count) override;
  bool Wheel(Point way) override;

  // --- From the focus ---

  void GotFocus(double keyboard_height);
  void LostFocus();
  void Type(std::u16string_view text, bool is_key);
  void Compose(std::u16string_view text);
  void Press(const ui::KeyData& key);
  std::u16string SelectedText() const;
  bool TakesKeyboard() const { return !props_.disable; }
  // Of all that waited for the focus the one with the greatest number was the last.
  uint32_t focus_wish() const { return focus_wish_; }
  // Of the cursor's line, in the window.
  double CursorBottom() const;
  void TellKeyboardHeight(double height) const;
  void TellPadding(double padding) const;

  // --- From the renderer ---

  // A member of InputProps, and what it changes.
  enum class Change { kNothing, kLook, kSize };
  template <auto member, Change change, typename Value>
  static void Set(RenderInput& input, Value value) {
    if constexpr (std::is_same_v<Value, Utf8>) {
      input.props_.*member = std::string(value);
    } else {
      input.props_.*member = value;
    }
    input.Changed(change);
  }
  void SetValue(Utf8 value);
  void SetFocus(bool focus);
  void SetSelection();
  void SetDisabled(bool disable);
  void SetShadows(ListOf<TextShadow> shadows);
  void SetCursorColor(Color color);
  void SetPlaceholderStyle(uint8_t weight, Color color, double size);
  void TextChanged();
  void Changed(Change change);
  const InputProps& props() const { return props_; }
  InputProps& props() { return props_; }
  void SetPaddingHandler(OnPeerDouble handler) { handlers_.page_bottom_padding_change = handler; }

 private:
  struct Line {
    size_t start, end;
    bool is_hard_break;
    double ascent, descent, baseline, left, width;
    double Top() const { return baseline - ascent; }
    double Height() const { return ascent + descent; }
    double Bottom() const { return baseline + descent; }
  };
  struct Place {
    size_t offset;
    // Where a line is wrapped: at its end, not at the start of the next one.
    bool is_at_wrap = false;
  };
  struct Beside {
    double x = 0;
    bool is_right_to_left = false;
  };

  Span GraphemeAt(size_t offset) const override;
  Span WordAt(size_t offset) const override;
  Span Boundary(const ui::Numbers& numbers) const;

  std::u16string ShownText() const;
  ui::Ref<ui::Paragraph> paragraph() const { return paragraph_; }
  ui::Ref<ui::Paragraph> placeholder() const { return placeholder_; }
  void PaintSelection(ui::Ref<ui::Canvas> canvas, Point origin) const;
  vm::Value MakeParagraph(std::u16string_view text, bool is_placeholder) const;
  void Prepare() const;
  std::vector<Line> Lines() const;
  Line CursorLine() const;
  Beside BesideCursor(const Line& line) const;
  Rect CursorRect() const;  // In the paragraph.
  Place PlaceAt(Point point) const;
  Place PlaceUnder(Point finger) const;

  EdgeInsets Insets() const;
  Rect Content() const;
  Point TextOrigin() const;

  TextEditing::Limits limits() const;
  void MoveToLine(bool down, bool selecting);
  void MoveInLine(bool to_end, bool selecting, bool of_text);
  void EndComposition();
  void Edited(uint32_t code_point);
  void Moved(bool is_at_wrap = false, std::optional<double> wanted_x = {});
  void ShowCursor();
  void PlaceCursor();
  void ScrollTo(double offset, bool by_finger);
  void AskForSize();
  void WaitToBlink();
  void TellState();
  template <typename Handler, typename... Values>
  void Tell(Handler handler, Values... values) const {
    if (handler) vm::CallHandler(handler, peer_, values...);
  }

  const Peer peer_;
  InputProps props_;
  ListOf<TextShadow> shadows_;
  InputHandlers handlers_;
  TextEditing editing_;

  mutable vm::Value paragraph_, placeholder_;  // Null: to be built.
  mutable std::u16string built_text_;
  mutable double built_width_ = -1;
  double width_ = 0;                // Of the content.
  Rect laid_out_in_;                // the content
  double shift_ = 0;                // Of a single line, sideways.
  Axis scroll_;                     // Of many lines.
  bool is_at_wrap_ = false;         // The cursor.
  std::optional<double> wanted_x_;  // Of the cursor, over several lines.

  RenderCursor* cursor_ = nullptr;
  uint32_t focus_wish_ = 0;  // 0: it doesn't wait for the focus.
  bool has_focus_ = false;
  TimePoint next_blink_, wakes_at_;
  bool selects_ = false;  // A finger does.
  Size last_min_, last_max_, measured_;
  Span told_selection_{SIZE_MAX, SIZE_MAX};
  size_t told_lines_ = 0;
  double told_height_ = 0;
};

}  // namespace framework
