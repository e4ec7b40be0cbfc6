/*
 * Keeps track of the one field that has the keyboard and the one text with a selection, and lets
 * neither stay beside the other: Give ends the selection, and Select takes the keyboard away.
 * Fields queued by Await get their turn in FollowPages, once their page is in front. Text from the
 * keyboard goes to field_ and is dropped when there is none. MakeRoom lifts the field's page above
 * the keyboard, and TakeFrom puts it down again.
 */
#include "framework/input/focus.h"

#include <algorithm>
#include <utility>

#include "framework/pages/page_stack.h"
#include "framework/render/layout_node.h"
#include "framework/text/field.h"
#include "framework/text/text.h"
#include "framework/text/utf16.h"
#include "framework/window.h"

namespace framework {

namespace {

Page* PageOf(const RenderObject& object) {
  for (RenderObject* above = object.parent(); above; above = above->parent()) {
    if (auto* page = dynamic_cast<Page*>(above)) return page;
  }
  return nullptr;
}

// Displayed, and on the page that is used.
bool IsInFront(const RenderObject& object) {
  const Page* page = PageOf(object);
  if (!page || !IsDisplayed(object, page)) return false;
  return page->id() == Page::kBar ? !page->IsGone() : page == Window::Current().pages().top();
}

}  // namespace

void Focus::Visit(vm::Visitor& visitor) const {
  visitor.Visit(field_);
  visitor.Visit(selected_);
  visitor.Visit(last_field_);
  for (const RenderInput* field : waiting_) visitor.Visit(field);
  visitor.Visit(lifted_page_);
}

void Focus::Give(RenderInput& field) {
  if (field_ == &field || !field.TakesKeyboard()) return;
  if (field_) TakeFrom(*field_);
  EndSelection();
  field_ = last_field_ = &field;
  field.GotFocus(keyboard_height_);
}

void Focus::TakeFrom(RenderInput& field) {
  // Even a field that doesn't have the keyboard loses its place in the queue.
  std::erase(waiting_, &field);
  if (field_ != &field) return;
  // Cleared before the page and the field are told, so that calls back into here find no field.
  // last_field_ stays, for KeyboardStatusChanged.
  field_ = nullptr;
  waits_for_paste_ = false;
  if (lifted_page_) std::exchange(lifted_page_, nullptr)->Lift(0);
  if (std::exchange(told_padding_, 0) != 0) field.TellPadding(0);
  field.LostFocus();
}

void Focus::Await(RenderInput& field) {
  if (std::ranges::find(waiting_, &field) == waiting_.end()) waiting_.push_back(&field);
}

void Focus::FollowPages() {
  if (field_ && !IsInFront(*field_)) TakeFrom(*field_);
  if (selected_ && !IsInFront(*selected_)) EndSelection();
  RenderInput* last = nullptr;
  // Of the waiting fields in front, the one with the highest focus_wish wins, and the first of
  // equals. The losers leave the queue too, while fields on other pages go on waiting. Give has to
  // come after the erasing, as it may change waiting_ through TakeFrom.
  std::erase_if(waiting_, [&](RenderInput* field) {
    if (!IsInFront(*field)) return false;
    if (!last || field->focus_wish() > last->focus_wish()) last = field;
    return true;
  });
  if (last) Give(*last);
}

void Focus::Select(RenderText& text) {
  if (field_) TakeFrom(*field_);
  if (selected_ != &text) EndSelection();
  selected_ = &text;
}

void Focus::EndSelection() {
  if (selected_) std::exchange(selected_, nullptr)->selection()->Clear();
}

// ---- The keyboard ---------------------------------------------------------------------------

void Focus::Type(std::string_view text) {
  if (!field_) return;
  std::u16string typed = ToUtf16(text);
  // Enter and the like come as keys.
  std::erase_if(typed, [](char16_t unit) { return unit < 0x20 || (unit >= 0x7F && unit < 0xA0); });
  if (!typed.empty()) field_->Type(typed, /*is_key=*/true);
}

void Focus::Paste(std::string_view text) {
  // Waiting implies a field, since TakeFrom clears the flag along with field_. An empty answer
  // ends the wait as well.
  if (std::exchange(waits_for_paste_, false) && !text.empty()) field_->Type(ToUtf16(text), false);
}

void Focus::Compose(std::string_view text) {
  if (field_) field_->Compose(ToUtf16(text));
}

void Focus::Press(const ui::KeyData& key) {
  if (key.action == 0) return;
  if (selected_ && key.modifiers & kControlKey) {
    if (key.key == 'A') selected_->selection()->SelectAll();
    if (key.key == 'C') Copy(selected_->selection()->SelectedText());
  }
  if (!field_) return;
  if (key.modifiers & kControlKey) {
    switch (key.key) {
      case 'V':
        // With no copy under way, the text comes later through Paste. Otherwise copied_ is typed
        // at once, and as the flag is then false, Paste ignores what it is handed.
        waits_for_paste_ = copies_under_way_ == 0;
        if (!waits_for_paste_) field_->Type(copied_, false);  // What follows is older.
        return;
      case 'C':
        return Copy(field_->SelectedText());
      case 'X':
        if (const std::u16string selected = field_->SelectedText(); !selected.empty()) {
          Copy(selected);
          field_->Type({}, false);
        }
        return;
      default:
        break;
    }
  }
  field_->Press(key);
}

// To the platform's thread, where the clipboard is.
void Focus::Copy(const std::u16string& text) {
  // Copying an empty selection leaves the clipboard as it was.
  if (text.empty()) return;
  const std::string bytes = ToUtf8(text);
  copied_ = text;
  ++copies_under_way_;
  ui::PlatformConfigurationNativeApi_SendPlatformMessage(
      Window::Current().application(), "tarnwell/clipboard", vm::Value(),
      vm::NewTypedData(kDartUint8, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}));
}

void Focus::Tapped(const std::vector<const RenderObject*>& path) {
  EndSelection();
  if (!field_ || field_->props().hold_keyboard) return;
  if (std::ranges::find(path, static_cast<const RenderObject*>(field_)) == path.end()) {
    TakeFrom(*field_);
  }
}

// ---- Room for it ----------------------------------------------------------------------------

void Focus::KeyboardStatusChanged(double end_height) {
  const Window& window = Window::Current();
  const double height = end_height / window.pixel_ratio();
  if (std::exchange(keyboard_height_, height) != height && last_field_) {
    (field_ ? field_ : last_field_)->TellKeyboardHeight(height);
  }
  // Paddings are never below 0, so MakeRoom can't find this one equal and tells the field.
  told_padding_ = -1;  // In any case.
  MakeRoom();
}

void Focus::SeekCursor() {
  if (field_) field_->SeekCursor();
}

void Focus::MakeRoom() {
  if (!field_) return;
  Page* page = PageOf(*field_);
  if (!page) return;
  const double keyboard_top = Window::Current().metrics().size.height - keyboard_height_;
  // In a window 800 high with a keyboard of 300, the keyboard's top is at 500. A cursor that ends
  // at 560 with a spacing of 10 needs 70. Once the page is lifted by 70 the cursor reads 490, and
  // adding the lift gives 70 again, so repeated calls don't creep.
  const double padding = std::clamp(
      field_->CursorBottom() + page->lift() + field_->props().cursor_spacing - keyboard_top, 0.0,
      std::max(0.0, keyboard_height_));
  lifted_page_ = page;
  // Without adjust_position the page stays down, but the field still hears the padding.
  page->Lift(field_->props().adjust_position ? static_cast<float>(padding) : 0);
  if (std::exchange(told_padding_, padding) != padding) field_->TellPadding(padding);
}

}  // namespace framework
