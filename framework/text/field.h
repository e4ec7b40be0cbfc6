#pragma once

#include <optional>
#include <string>

#include "framework/input/pointers.h"
#include "framework/render/alarm.h"
#include "framework/render/render_object.h"
#include "framework/scroll/axis.h"
#include "framework/text/field_text.h"
#include "framework/text/fonts.h"

namespace framework {

class RenderCursor;

// A field in which people type: its box, its cursor, and what fingers and keys do to its text.
class RenderInput final : public RenderObject, public DragTaker, public FontFollower {
 public:
  RenderInput(Peer peer, const InputProps& props, const ListOf<TextShadow>& shadows,
              const InputHandlers& handlers);
  void Visit(vm::Visitor& visitor) const override;

  // --- Layout and painting ---

  // Of the content, in whole points.
  Size Measure(Size min, Size max);
  void Layout(Size size) override;
  void Paint(Painter& painter) override;
  engine::Rect FindReach() override {
    return RenderObject::FindReach().Outset(0, LettersBeyondLine());
  }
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
  // When all is laid out: the scroll views around the field follow a cursor that somebody has
  // moved.
  void SeekCursor();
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
  bool HasSetSelection() const { return props_.selection_start >= 0 && props_.selection_end >= 0; }
  void SetSelection();
  void SetDisabled(bool disable);
  void SetShadows(ListOf<TextShadow> shadows);
  void SetCursorColor(Color color);
  void SetPlaceholderStyle(FontWeight weight, Color color, double size);
  void Changed(Change change);
  const InputProps& props() const { return props_; }
  InputProps& props() { return props_; }
  void SetPaddingHandler(OnPeerDouble handler) { handlers_.page_bottom_padding_change = handler; }

 private:
  using Stand = FieldText::Stand;

  // Letters may be higher than their line.
  float LettersBeyondLine() const { return props_.text.font_size / 2; }
  Rect Content() const;
  Point TextOrigin() const;
  Point InText(Point finger) const;

  void FontsChanged() override;
  TextEditing::Limits limits() const;
  void EndComposition();
  void Edited(uint32_t code_point);
  // The cursor or the text around it. What scripts move scrolls nothing around the field.
  void Moved(const Stand& stand = {}, bool by_script = false);
  // Keys may come faster than a long text is laid out, so what follows from them waits for a frame.
  void FollowKeys();
  void Select(Span range);
  void ShowCursor();
  void PlaceCursor();
  bool Selects(const Drag& drag) const;
  void SelectTo(Point finger);
  void ScrollTo(double offset, bool by_finger);
  void AskForSize();
  void TellState();
  template <typename Handler, typename... Values>
  void Tell(Handler handler, Values... values) const {
    if (handler) vm::CallHandler(handler, peer_, values...);
  }

  const Peer peer_;
  InputProps props_;
  InputHandlers handlers_;
  FieldText text_;
  TextEditing& editing_ = text_.editing;

  Rect laid_out_in_;  // the content
  double shift_ = 0;  // Of a single line, sideways.
  Axis scroll_;       // Of many lines.

  RenderCursor* cursor_ = nullptr;
  uint32_t focus_wish_ = 0;  // 0: it doesn't wait for the focus.
  bool has_focus_ = false;
  Alarm blinks_;
  bool is_moved_ = false;   // The next frame places the cursor, and moves the text under it.
  bool is_edited_ = false;  // The next frame asks for a size that fits the text.
  bool is_sought_ = false;  // The next frame brings the cursor into sight.
  int taps_ = 0;            // They came soon after each other, and nothing was typed in between.
  bool selects_ = false;    // A finger does.
  Point finger_;            // It is here in the window.
  Alarm next_step_;         // Rings when one that rests beyond an edge takes more letters.
  // What the last answers to the layout were, for a width and for none.
  struct ToldSize {
    float width;
    Size content;
  };
  std::optional<ToldSize> told_within_, told_unbounded_;
  Span told_selection_{SIZE_MAX, SIZE_MAX};
  size_t told_lines_ = 0;
  double told_height_ = 0;
};

}  // namespace framework
