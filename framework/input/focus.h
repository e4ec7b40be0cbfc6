#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/ui/include/ui_library.h"
#include "framework/slots.h"

namespace framework {

class HitPath;
class Page;
class RenderInput;
class RenderText;

// In the modifiers of ui::KeyData, which are GLFW's.
enum ModifierKey : int32_t { kShiftKey = 1, kControlKey = 2 };

// Of a window: the field in which people type, and all that belongs to the keyboard. A text outside
// of fields may have a selection while none of them has the focus.
class Focus {
 public:
  void Visit(vm::Visitor& visitor) const;

  RenderInput* field() const { return field_; }
  // The field that had it hears of it first.
  void Give(RenderInput& field);
  // Nor does it wait for it any longer. Nothing if another one has it.
  void TakeFrom(RenderInput& field);

  // A field that a script wants to have it gets it as soon as its page is in front, the last one of
  // them all. The wishes are counted.
  uint32_t NewWish() { return ++wishes_; }
  void Await(RenderInput& field);
  // With each frame, and when somebody has begun to wait. A page that comes on top of the field's
  // takes the focus away, and so does what hides the field.
  void FollowPages();

  // --- From the keyboard ---

  void Type(std::string_view text);
  void Paste(std::string_view text);
  void Compose(std::string_view text);
  void Press(const ui::KeyData& key);
  // The clipboard has the oldest copy that it hadn't.
  void CopyArrived() { --copies_under_way_; }

  // The text whose words can be selected by keys from now on.
  void Select(RenderText& text);

  // A tap on something else takes the focus away. Any tap ends a selection outside of fields.
  void Tapped(const std::vector<const RenderObject*>& path);

  // In pixels of the screen.
  void KeyboardStatusChanged(double end_height);
  // With each frame, once it is laid out.
  void SeekCursor();
  // How far the page has to give way, in points.
  void MakeRoom();
  double keyboard_height() const { return keyboard_height_; }

 private:
  void EndSelection();
  void Copy(const std::u16string& text);

  RenderInput* field_ = nullptr;
  RenderText* selected_ = nullptr;
  RenderInput* last_field_ = nullptr;  // That had it last.
  std::vector<RenderInput*> waiting_;
  uint32_t wishes_ = 0;
  Page* lifted_page_ = nullptr;  // The field may have left it since.
  bool waits_for_paste_ = false;
  // A paste that was read meanwhile is older than the copy.
  int copies_under_way_ = 0;
  std::u16string copied_;
  double keyboard_height_ = 0;  // In points.
  double told_padding_ = 0;
};

}  // namespace framework
