#pragma once

#include <map>
#include <span>
#include <string>
#include <vector>

#include "engine/vm/include/vm_api.h"
#include "tarnwell/renderer/ffi_table.h"

namespace tarnwell {

class YogaNode;

// A framework for tests: writes down every slot call, and knows which render objects it would have
// by now. The objects are real ones of the virtual machine.
//
//   SlotRecorder recorder(window_data.slots);
//   ...
//   EXPECT_EQ(recorder.Take(), (std::vector<std::string>{"#5 = MountOpacity(#4, 0.5)"}));
//
// Objects are numbered in the order of their mounts. Records, handlers and peers are left out of
// the lines. The one that was
// made or activated last gets the calls.
class SlotRecorder {
 public:
  explicit SlotRecorder(FfiTable& table);
  ~SlotRecorder();
  SlotRecorder(const SlotRecorder&) = delete;
  SlotRecorder& operator=(const SlotRecorder&) = delete;

  void Activate();

  // What was called since the last time.
  std::vector<std::string> Take();

  // What can be seen: layout nodes with what their chains do to them, one a line, indented by
  // depth.
  std::string RenderTree(Dart_Handle root) const;
  std::string RenderTree(int root) const;

  // Layout nodes that are laid out by themselves, from the root on.
  std::vector<YogaNode*> LayoutRoots(int root) const;
  // Those that announced callbacks since the last time.
  std::vector<YogaNode*> TakeLayoutFinishedPending();

  static int NumberOf(Dart_Handle object);  // 0: null.

  struct RenderObject {
    std::string kind;
    Peer peer = nullptr;
    int parent = 0;
    std::vector<int> children{};
    std::map<std::string, std::string> values{};  // What is seen of it.
    const double* matrix = nullptr;               // The widget's.
  };

 private:
  struct Slots;

  void SetParent(int child, int parent, size_t index);
  void SetChildren(int parent, std::span<const int> children);
  void Leave(int child);

  std::vector<RenderObject> objects_{{}};  // By number; 0 is none.
  std::vector<std::string> calls_;
  std::vector<YogaNode*> layout_finished_pending_;
};

}  // namespace tarnwell
