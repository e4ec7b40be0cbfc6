#include "framework/slots.h"

#include "framework/render/render_object.h"

namespace framework {

#define ELEMENT(name) void Declare##name(Slots& slots);
#include "framework/elements.inc"
#undef ELEMENT

namespace {

using namespace slot_internal;

// What answers for a slot that no element serves.
template <Slot slot, typename Signature>
struct Default;

template <Slot slot, typename Result, typename... Words>
struct Default<slot, std::type_identity<Result(Words...)>> {
  static constexpr std::string_view kName = SlotOf<slot>::name;

  static Given<Result> Call(Given<Words>... arguments) {
    if constexpr (kName.starts_with("Mount")) {
      return vm::HandleOf(ToHeap(std::make_unique<RenderObject>()));
    } else if constexpr (std::is_same_v<Result, Size>) {
      return LeastSize(arguments...);
    } else if constexpr (!std::is_void_v<Result>) {
      return Given<Result>{};
    }
  }

 private:
  static Size LeastSize(Dart_Handle, Size least, Size) { return least; }
};

// The four of each container.
void AppendChild(RenderObject& parent, RenderObject& child) { parent.Insert(child, nullptr); }
void InsertChild(RenderObject& parent, RenderObject& child, RenderObject& before) {
  parent.Insert(child, &before);
}
void RemoveChild(RenderObject& parent, RenderObject& child) { parent.Remove(child); }
void UpdateChildren(RenderObject& parent, Children children) { parent.SetChildren(children); }

template <Slot slot, typename Signature>
constexpr bool kIs =
    std::is_same_v<typename words::SignatureOf<slot>::Type, std::type_identity<Signature>>;

}  // namespace

const Slots& Slots::All() {
  static const Slots slots;
  return slots;
}

Slots::Slots() {
  SetDefaults();
#define ELEMENT(name) Declare##name(*this);
#include "framework/elements.inc"
#undef ELEMENT
}

template <Slot slot>
void Slots::SetDefault() {
  using words::Object, words::List;
  constexpr std::string_view name = SlotOf<slot>::name;
  if constexpr (name.ends_with("AppendChild") && kIs<slot, void(Object, Object)>) {
    On<slot, AppendChild>();
  } else if constexpr (name.ends_with("InsertChild") && kIs<slot, void(Object, Object, Object)>) {
    On<slot, InsertChild>();
  } else if constexpr (name.ends_with("RemoveChild") && kIs<slot, void(Object, Object)>) {
    On<slot, RemoveChild>();
  } else if constexpr (name.ends_with("UpdateChildren") && kIs<slot, void(Object, List)>) {
    On<slot, UpdateChildren>();
  } else {
    Set<slot, Default<slot, typename words::SignatureOf<slot>::Type>>();
  }
}

void Slots::SetDefaults() {
#define SLOT(number, key, name, ...) SetDefault<Slot::k##name>();
#include "tarnwell/renderer/ffi_slots.inc"
}

FfiTable* Slots::MakeTable() const {
  FfiTable* table = vm::CallHandler(AllocateFfiTable);
  for (const Row& row : rows_) {
    if (row.function) vm::CallHandler(Register, table, row.key, row.function);
  }
  return table;
}

}  // namespace framework
