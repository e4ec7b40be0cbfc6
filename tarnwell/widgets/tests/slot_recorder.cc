/*
 * Plays the framework's side in tests: it registers a function for each slot of the list, writes
 * each call down as a line of text and keeps a tree of numbered render objects. A call arrives in
 * Slots::Call; one that returns a handle makes an object in NewRenderObject, any other goes to
 * Edit, which changes the objects it names. In both cases TakeValues notes what can be seen of the
 * object. Tests then compare the lines from Take or the text of RenderTree. The functions find
 * their recorder through `current`, so one is active at a time.
 */
#include "tarnwell/widgets/tests/slot_recorder.h"

#include <algorithm>
#include <cstdio>
#include <type_traits>
#include <utility>

#include "tarnwell/renderer/exports.h"
#include "tarnwell/widgets/yoga_node.h"

namespace tarnwell {

namespace {

// The registered functions are bare pointers that carry no recorder, so they look here. Call
// doesn't check it for null: a recorder must be active whenever a slot is called.
SlotRecorder* current = nullptr;

// --- Arguments as text; empty for what isn't written down ---

template <typename T>
std::string Text(const T&);

std::string NumberText(double number) {
  char text[32];
  // Gives six significant digits without idle zeros: 20.0 becomes 20, and pi becomes 3.14159, as
  // the tests expect.
  std::snprintf(text, sizeof(text), "%g", number);
  return text;
}

template <typename T>
std::string Join(const T& values) {
  std::string text;
  for (const auto& value : values) text += (text.empty() ? "" : ", ") + Text(value);
  return "[" + text + "]";
}

std::vector<Dart_Handle> Elements(Dart_Handle list) {
  intptr_t length = 0;
  Dart_ListLength(list, &length);
  std::vector<Dart_Handle> elements;
  for (intptr_t i = 0; i < length; ++i) elements.push_back(Dart_ListGetAt(list, i));
  return elements;
}

// An object is a list with one integer, as NewObject makes it. A list that holds one object is
// none, since its element is a list; but a list of one plain integer would pass for an object.
bool IsObject(Dart_Handle handle) {
  if (!Dart_IsList(handle)) return false;
  const std::vector<Dart_Handle> elements = Elements(handle);
  return elements.size() == 1 && Dart_IsInteger(elements[0]);
}

template <typename T>
std::string Text(const T& value) {
  // The first match decides. Types without a branch, such as function pointers, end as empty text,
  // which Call leaves out of the line.
  if constexpr (std::is_same_v<T, Dart_Handle>) {
    if (!value || Dart_IsNull(value)) return "null";
    if (IsObject(value)) return "#" + std::to_string(SlotRecorder::NumberOf(value));
    return Dart_IsList(value) ? Join(Elements(value)) : "data";
  } else if constexpr (std::is_arithmetic_v<T>) {
    return NumberText(static_cast<double>(value));
  } else if constexpr (std::is_enum_v<T>) {
    return NumberText(static_cast<double>(value));
  } else if constexpr (std::is_convertible_v<T, std::string_view>) {
    return '"' + std::string(std::string_view(value)) + '"';
  } else if constexpr (std::is_same_v<T, Color>) {
    char text[16];
    std::snprintf(text, sizeof(text), "#%08x", value.argb());
    return text;
  } else if constexpr (std::is_same_v<T, Amount>) {
    // Fractions are written as percent, 0.1 as 10%. Pixels that come beside a percentage are not
    // written.
    return NumberText(value.percent ? value.value * 100 : value.value) + (value.percent ? "%" : "");
  } else if constexpr (std::is_same_v<T, EdgeInsets>) {
    return Join(std::vector{value.left, value.top, value.right, value.bottom});
  } else if constexpr (std::is_same_v<T, TransformOrigin>) {
    return Join(std::vector{value.x, value.y, value.alignment_x, value.alignment_y});
  } else if constexpr (std::is_same_v<T, IntersectionOptions>) {
    return value.has_listener ? Text(value.thresholds) + " in " + Text(value.root_margin) : "none";
  } else if constexpr (std::is_same_v<T, Floats> || std::is_same_v<T, Colors> ||
                       std::is_same_v<T, Amounts> || std::is_same_v<T, Strings> ||
                       std::is_same_v<T, std::vector<double>> ||
                       std::is_same_v<T, std::vector<Amount>>) {
    return Join(value);
  } else {
    return "";
  }
}

// What a transform does in the plane; nothing for one that does nothing.
std::string MatrixText(const double* matrix) {
  if (!matrix) return "";
  // The matrix lies column by column; these six are in the order of CSS matrix(), so a move by 5
  // and 3 gives [1, 0, 0, 1, 5, 3].
  const std::string text =
      Join(std::vector{matrix[0], matrix[1], matrix[4], matrix[5], matrix[12], matrix[13]});
  // Compared as text, so a difference from the identity that six digits don't show counts as
  // nothing.
  return text == "[1, 0, 0, 1, 0, 0]" ? "" : " matrix " + text;
}

// --- Render objects ---

Dart_Handle NewObject(int number) {
  const Dart_Handle object = Dart_NewList(1);
  Dart_ListSetAt(object, 0, Dart_NewInteger(number));
  return object;
}

void CollectObjects(Dart_Handle handle, std::vector<int>& numbers) {
  if (!handle || !Dart_IsList(handle)) return;
  if (IsObject(handle)) return numbers.push_back(SlotRecorder::NumberOf(handle));
  for (const Dart_Handle element : Elements(handle)) CollectObjects(element, numbers);
}

template <typename... Arguments>
std::vector<int> ObjectsIn(const Arguments&... arguments) {
  // Filled in the order of the arguments, with lists opened: Edit relies on the first being the
  // object that the call is about.
  std::vector<int> numbers;
  [[maybe_unused]] const auto collect = [&](const auto& argument) {
    if constexpr (std::is_same_v<std::decay_t<decltype(argument)>, Dart_Handle>) {
      CollectObjects(argument, numbers);
    }
  };
  (collect(arguments), ...);
  return numbers;
}

}  // namespace

int SlotRecorder::NumberOf(Dart_Handle object) {
  int64_t number = 0;
  // Null and what is no object give 0, which also stands for no parent.
  if (object && IsObject(object)) Dart_IntegerToInt64(Dart_ListGetAt(object, 0), &number);
  return static_cast<int>(number);
}

// --- The slots ---

struct SlotRecorder::Slots {
  static constexpr std::string_view kMiddle = "[0, 0, 0, 0]";

  static std::vector<Amount> RadiiOf(const CornerRadii& radii) {
    return {radii.top_left.x, radii.top_right.x, radii.bottom_left.x, radii.bottom_right.x};
  }

  // What is seen of an object, by the call that says it. The neutral value of a wrapper is as if it
  // weren't there.
  template <Slot slot, typename... Arguments>
  static void TakeValues(RenderObject& object, const Arguments&... arguments) {
    const auto set = [&](const char* name, const auto& value, std::string_view neutral = "") {
      const std::string text = Text(value);
      // Compared as written, so the neutral texts must follow NumberText: 1, not 1.0.
      if (text == neutral) {
        object.values.erase(name);
      } else {
        object.values[name] = text;
      }
    };
    // Both have the number second, after the child in a mount and after the object itself in an
    // update.
    if constexpr (slot == Slot::kMountOpacity || slot == Slot::kUpdateOpacity) {
      set("opacity", std::get<1>(std::tie(arguments...)), "1");
    } else if constexpr (slot == Slot::kMountFilter) {
      const auto [type, child, amount] = std::tie(arguments...);
      set("filter", std::vector<double>{double(type), amount}, "[10, 0]");
    } else if constexpr (slot == Slot::kUpdateFilter) {
      const auto [self, type, amount] = std::tie(arguments...);
      set("filter", std::vector<double>{double(type), amount}, "[10, 0]");
    } else if constexpr (slot == Slot::kMountClipRRect) {
      const auto [disabled, radii, border, child] = std::tie(arguments...);
      if (disabled) return;
      set("clip", RadiiOf(radii));
      set("clipped border", border);
    } else if constexpr (slot == Slot::kDisableClipRRect) {
      object.values.erase("clip");
      object.values.erase("clipped border");
    } else if constexpr (slot == Slot::kUpdateClipRRectRadius) {
      set("clip", RadiiOf(std::get<1>(std::tie(arguments...))));
    } else if constexpr (slot == Slot::kUpdateClipRRectBorderWidth) {
      set("clipped border", std::get<1>(std::tie(arguments...)));
    } else if constexpr (slot == Slot::kMountBackdropFilter) {
      const auto [type, amount, radii, child] = std::tie(arguments...);
      if (type != FilterType::kNone) set("behind", amount), set("behind in", RadiiOf(radii));
    } else if constexpr (slot == Slot::kUpdateBackdropFilter) {
      const auto [self, type, amount] = std::tie(arguments...);
      if (type != FilterType::kNone) return set("behind", amount);
      object.values.erase("behind");
      object.values.erase("behind in");
    } else if constexpr (slot == Slot::kUpdateBackdropFilterRadius) {
      set("behind in", RadiiOf(std::get<1>(std::tie(arguments...))));
    } else if constexpr (slot == Slot::kMountDecoratedBox) {
      set("background", std::get<1>(std::tie(arguments...)).background, "#00000000");
    } else if constexpr (slot == Slot::kUpdateBackgroundColor) {
      set("background", std::get<1>(std::tie(arguments...)), "#00000000");
    } else if constexpr (slot == Slot::kMountYogaNode) {
      const LayoutNodeState& state = std::get<1>(std::tie(arguments...));
      set("visible", state.visible, "1");
      set("pointer-events", state.pointer_events, "6");
      set("origin", state.origin, kMiddle);
      // The pointer is kept, not the numbers: RenderTree shows what they are by then, so they must
      // still exist.
      object.matrix = state.matrix;
    } else if constexpr (slot == Slot::kSetTransformOrigin) {
      set("origin", std::get<1>(std::tie(arguments...)), kMiddle);
    } else if constexpr (slot == Slot::kSetYogaMatrixData) {
      object.matrix = std::get<1>(std::tie(arguments...));
    } else if constexpr (slot == Slot::kSetVisibility) {
      set("visible", std::get<1>(std::tie(arguments...)), "1");
    } else if constexpr (slot == Slot::kSetPointerEvents) {
      set("pointer-events", std::get<1>(std::tie(arguments...)), "6");
    }
  }

  template <Slot slot, typename... Arguments>
  static void Edit(SlotRecorder& recorder, const Arguments&... arguments) {
    constexpr std::string_view name = SlotOf<slot>::name;
    std::vector<int> objects = ObjectsIn(arguments...);
    if (objects.empty()) return;
    const int self = objects[0];
    if (static_cast<size_t>(self) >= recorder.objects_.size()) return;
    TakeValues<slot>(recorder.objects_[self], arguments...);
    std::vector<int>& children = recorder.objects_[self].children;
    if constexpr (name.ends_with("AppendChild")) {
      recorder.SetParent(objects.at(1), self, SIZE_MAX);
    } else if constexpr (name.ends_with("InsertChild")) {
      // The child leaves before the place is sought, as that shifts its siblings. To put a before
      // c in [a, b, c]: without a, c is at 1, which gives [b, a, c]; the old index 2 would give
      // [b, c, a].
      recorder.Leave(objects.at(1));
      const auto before = std::ranges::find(children, objects.at(2));
      if (before == children.end()) recorder.calls_.push_back("ERROR: before a stranger");
      recorder.SetParent(objects[1], self, before - children.begin());
    } else if constexpr (name.ends_with("RemoveChild")) {
      // Checked before Leave, which takes the child from whatever parent it has.
      if (std::ranges::find(children, objects.at(1)) == children.end()) {
        recorder.calls_.push_back("ERROR: removes a stranger");
      }
      recorder.Leave(objects[1]);
    } else if constexpr (name.ends_with("UpdateChildren") || slot == Slot::kAdoptChild) {
      // A layout node's first child is the one that its mount got behind the content.
      recorder.SetChildren(self, std::span(objects).subspan(1));
    } else if constexpr (slot == Slot::kUpdateTextSpanChildren) {
      // Here the second object is the parent, and its children begin with the third.
      recorder.SetChildren(objects.at(1), std::span(objects).subspan(2));
    } else if constexpr (slot == Slot::kSnapshotYogaNode) {
      const auto [object, format, completion, done] = std::tie(arguments...);
      static constexpr uint8_t kPicture[] = {1, 2, 3};
      // The answer comes before the slot returns, so the caller must be ready for it when it
      // calls.
      done(completion, ByteSpan(kPicture));
    } else if constexpr (slot == Slot::kLayoutFinishedPending) {
      recorder.layout_finished_pending_.push_back(
          static_cast<YogaNode*>(recorder.objects_[self].peer));
    }
  }

  template <Slot slot, typename... Arguments>
  static Dart_Handle NewRenderObject(SlotRecorder& recorder, const Arguments&... arguments) {
    const int number = static_cast<int>(recorder.objects_.size());
    const Dart_Handle object = NewObject(number);
    RenderObject& created = recorder.objects_.emplace_back();
    constexpr std::string_view name = SlotOf<slot>::name;
    // MountOpacity makes an Opacity. CreateBoxShadow keeps its whole name, by which it is told
    // from the object of a widget below.
    created.kind = name.substr(name.starts_with("Mount") ? std::string_view("Mount").size() : 0);
    const auto take_peer = [&](const auto& argument) {
      if constexpr (std::is_same_v<std::decay_t<decltype(argument)>, Peer>) created.peer = argument;
    };
    (take_peer(arguments), ...);
    TakeValues<slot>(created, arguments...);
    std::vector<int> children = ObjectsIn(arguments...);
    std::erase_if(children, [&](int child) {  // Shadows and gradients.
      return recorder.objects_[child].kind.starts_with("Create");
    });
    // Of several objects given to a YogaNode's mount, only the last becomes its child here.
    if (slot == Slot::kMountYogaNode && children.size() > 1) children = {children.back()};
    // SetParent takes each child from the parent it had, so a wrapper can be mounted around an
    // object that is already in the tree.
    for (const int child : children) recorder.SetParent(child, number, SIZE_MAX);
    return object;
  }

  template <Slot slot, typename Result, typename... Arguments>
  static Result Call(Arguments... arguments) {
    SlotRecorder& recorder = *current;
    constexpr std::string_view name = SlotOf<slot>::name;
    std::string line;
    [[maybe_unused]] const auto add = [&](const std::string& text) {
      if (!text.empty()) line += (line.empty() ? "" : ", ") + text;
    };
    (add(Text<std::remove_cvref_t<Arguments>>(arguments)), ...);
    line = std::string(name) + "(" + line + ")";

    if constexpr (std::is_same_v<Result, Dart_Handle>) {
      const Dart_Handle object = NewRenderObject<slot>(recorder, arguments...);
      recorder.calls_.push_back("#" + std::to_string(NumberOf(object)) + " = " + line);
      return object;
    } else {
      // The line goes first, so that an ERROR stands right after the call that caused it.
      recorder.calls_.push_back(line);
      Edit<slot>(recorder, arguments...);
      return Result();
    }
  }

  template <Slot slot, typename Result, typename... Arguments>
  static void Register(FfiTable& table, Result (*)(Arguments...)) {
    // The pointer passed in only carries the types. They must be exactly those of the slot, since
    // the table gets a void* and can't check them.
    table.Register(SlotOf<slot>::key, reinterpret_cast<void*>(&Call<slot, Result, Arguments...>));
  }
};

SlotRecorder::SlotRecorder(FfiTable& table) {
  current = this;
// Repeated for each slot in the list, so a new one is recorded without a change here. What it does
// to values or to the tree needs a branch in TakeValues or Edit, unless its name has an ending
// that Edit knows.
#define SLOT(number, key, name, ...) \
  Slots::Register<Slot::k##name>(table, SlotOf<Slot::k##name>::Function{});
#include "tarnwell/renderer/ffi_slots.inc"
}

SlotRecorder::~SlotRecorder() {
  // A later recorder may have taken over, and it must stay.
  if (current == this) current = nullptr;
}

void SlotRecorder::Activate() { current = this; }

std::vector<std::string> SlotRecorder::Take() { return std::exchange(calls_, {}); }

// --- The tree ---

void SlotRecorder::Leave(int child) {
  // Both sides of the link are cleared together; a child without a parent is left as it is.
  if (const int parent = std::exchange(objects_[child].parent, 0)) {
    std::erase(objects_[parent].children, child);
  }
}

void SlotRecorder::SetParent(int child, int parent, size_t index) {
  Leave(child);
  std::vector<int>& children = objects_[parent].children;
  children.push_back(child);
  // The index counts the siblings without the child, which has left. With index 1 the rotation
  // turns [b, c, a] into [b, a, c]; SIZE_MAX leaves the child last.
  if (index < children.size()) {
    std::rotate(children.begin() + static_cast<ptrdiff_t>(index), children.end() - 1,
                children.end());
  }
  objects_[child].parent = parent;
}

// The span must not view the parent's own vector, which is emptied first. Emptying ends only
// because each child names this parent, so that Leave erases it.
void SlotRecorder::SetChildren(int parent, std::span<const int> children) {
  while (!objects_[parent].children.empty()) Leave(objects_[parent].children.back());
  for (const int child : children) SetParent(child, parent, SIZE_MAX);
}

std::string SlotRecorder::RenderTree(Dart_Handle root) const { return RenderTree(NumberOf(root)); }

// Walks with a stack, parents before children. A layout node has a line of its own and indents
// what is below it; another object shows as a line with | if it has a value to tell, and not at
// all otherwise.
std::string SlotRecorder::RenderTree(int root) const {
  std::string text;
  struct Visit {
    int number;
    size_t depth;
  };
  std::vector<Visit> open{{root, 0}};
  while (!open.empty()) {
    auto [number, depth] = open.back();
    open.pop_back();
    const RenderObject& object = objects_[number];
    const bool is_node = object.kind == "YogaNode";
    std::string line;
    for (const auto& [name, value] : object.values) line += " " + name + " " + value;
    if (is_node) {
      // Read from the node itself and not from a call, so the node must still be alive.
      const Rect box = static_cast<const YogaNode*>(object.peer)->box();
      char place[96];
      std::snprintf(place, sizeof(place), "%g %g %g %g", box.x, box.y, box.width, box.height);
      text += std::string(depth, ' ') + place + line + MatrixText(object.matrix) + "\n";
      ++depth;
    } else if (!line.empty()) {
      text += std::string(depth, ' ') + "|" + line + "\n";
    }
    // Pushed from last to first, so that the first child is popped first.
    for (auto child = object.children.rbegin(); child != object.children.rend(); ++child) {
      open.push_back({*child, depth});
    }
  }
  return text;
}

std::vector<YogaNode*> SlotRecorder::LayoutRoots(int root) const {
  std::vector<YogaNode*> roots;
  std::vector<int> open{root};
  while (!open.empty()) {
    const int number = open.back();
    open.pop_back();
    const RenderObject& object = objects_[number];
    // A layout node right below a YGConnector is no root, yet the search goes on beneath it.
    if (object.kind == "YogaNode" && objects_[object.parent].kind != "YGConnector") {
      roots.push_back(static_cast<YogaNode*>(object.peer));
    }
    open.insert(open.end(), object.children.rbegin(), object.children.rend());
  }
  return roots;
}

std::vector<YogaNode*> SlotRecorder::TakeLayoutFinishedPending() {
  return std::exchange(layout_finished_pending_, {});
}

}  // namespace tarnwell
