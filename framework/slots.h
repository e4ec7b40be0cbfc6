#pragma once

#include <array>
#include <functional>
#include <memory>
#include <tuple>
#include <type_traits>
#include <vector>

#include "engine/vm/include/program_image.h"
#include "tarnwell/renderer/exports.h"
#include "tarnwell/renderer/ffi_slots.h"

// What stands behind the slots of the renderer. An element declares its own:
//
//   void DeclareOpacity(Slots& slots) {
//     slots.On<Slot::kMountOpacity, [](RenderObject* child, double opacity) {
//       return std::make_unique<RenderOpacity>(child, opacity);
//     }>();
//     slots.On<Slot::kUpdateOpacity, &RenderOpacity::SetOpacity>();
//   }
//
// and has a row in elements.inc. All other slots have an answer as well, by which an element that
// isn't built yet still shows what is in it.
//
//   the table says              the function takes
//   Object                      T&: the call does nothing but log an error for any other object
//   ObjectOrNull                T*
//   List, ListOrNull            ListOf<T>, without the nulls in it
//   any of the four             vm::Value, as it is
//   anything else               exactly that type
//   the result Object           gives a std::unique_ptr<T>, which becomes an object of the heap
namespace framework {

// All of the renderer's values; none of its classes can be seen from here.
using namespace tarnwell;

class RenderObject;

template <typename T>
struct ListOf : std::vector<T*> {};
using Children = ListOf<RenderObject>;

// Leaves out the elements that are no T. [plain], as program_code.h says it.
template <typename T>
ListOf<T> ReadList(vm::Value list) {
  ListOf<T> result;
  const size_t length = list.IsNull() ? 0 : vm::ListLength(list);
  for (size_t i = 0; i < length; ++i) {
    if (auto* element = vm::NativeObjectAs<T>(vm::ListAt(list, i))) {
      result.push_back(element);
    }
  }
  return result;
}

// Gives the C++ object its object of the heap, which owns it from now on. [plain]
vm::Value ToHeap(std::unique_ptr<vm::NativeObject> object);
// Behind every slot: what it has asked for is told to the UI engine.
void SlotEnds();

namespace slot_internal {

// The table once more, in words that can be told apart.
namespace words {
using namespace tarnwell;
struct Object {};
struct ObjectOrNull {};
struct List {};
struct ListOrNull {};

template <Slot slot>
struct SignatureOf;
#define SLOT(number, key, name, Result, ...)              \
  template <>                                             \
  struct SignatureOf<Slot::k##name> {                     \
    using Type = std::type_identity<Result(__VA_ARGS__)>; \
  };
#include "tarnwell/renderer/ffi_slots.inc"
}  // namespace words

template <typename Word>
constexpr bool kIsObject =
    std::is_same_v<Word, words::Object> || std::is_same_v<Word, words::ObjectOrNull>;
template <typename Word>
constexpr bool kIsList =
    std::is_same_v<Word, words::List> || std::is_same_v<Word, words::ListOrNull>;

// As it comes through the table.
template <typename Word>
using Given = std::conditional_t<kIsObject<Word> || kIsList<Word>, Dart_Handle, Word>;

// The parameters of a function, the object of a member function first.
template <typename Function>
struct Taken : Taken<decltype(+std::declval<Function>())> {};  // without captures
template <typename Result, typename... Parameters>
struct Taken<Result (*)(Parameters...)> {
  using Type = std::tuple<Parameters...>;
};
template <typename Result, typename Class, typename... Parameters>
struct Taken<Result (Class::*)(Parameters...)> {
  using Type = std::tuple<Class&, Parameters...>;
};
template <typename Result, typename Class, typename... Parameters>
struct Taken<Result (Class::*)(Parameters...) const> {
  using Type = std::tuple<const Class&, Parameters...>;
};

template <typename T>
struct IsListOf : std::false_type {};
template <typename T>
struct IsListOf<ListOf<T>> : std::true_type {
  using Element = T;
};

template <typename Word, typename Parameter>
decltype(auto) Convert(Given<Word>& given) {
  using Plain = std::remove_cvref_t<Parameter>;
  if constexpr (!kIsObject<Word> && !kIsList<Word>) {
    static_assert(std::is_same_v<std::remove_cvref_t<Word>, Plain>, "The slot has another type.");
    return static_cast<std::add_lvalue_reference_t<std::remove_reference_t<Word>>>(given);
  } else if constexpr (std::is_same_v<Plain, vm::Value>) {
    return vm::ValueOf(given);
  } else if constexpr (kIsList<Word>) {
    static_assert(IsListOf<Plain>::value, "The slot has a list.");
    return ReadList<typename IsListOf<Plain>::Element>(vm::ValueOf(given));
  } else if constexpr (std::is_pointer_v<Plain>) {
    static_assert(std::is_same_v<Word, words::ObjectOrNull>, "The slot's object is never null.");
    const vm::Value value = vm::ValueOf(given);
    return value.IsNull() ? nullptr : &vm::ObjectOf<std::remove_pointer_t<Plain>>(value);
  } else {
    static_assert(std::is_same_v<Word, words::Object>, "The slot's object may be null.");
    return static_cast<Plain&>(vm::ObjectOf<Plain>(vm::ValueOf(given)));
  }
}

template <auto function, typename Signature>
struct Served;
template <auto function, typename Result, typename... Words>
struct Served<function, std::type_identity<Result(Words...)>> {
  using Parameters = typename Taken<std::remove_cv_t<decltype(function)>>::Type;
  static_assert(std::tuple_size_v<Parameters> == sizeof...(Words),
                "The slot has another number of arguments.");

  static Given<Result> Call(Given<Words>... arguments) {
    return Run(std::index_sequence_for<Words...>(), arguments...);
  }

 private:
  template <size_t... index>
  static Given<Result> Run(std::index_sequence<index...>, Given<Words>&... arguments) {
    if constexpr (std::is_void_v<Result>) {
      std::invoke(function, Convert<Words, std::tuple_element_t<index, Parameters>>(arguments)...);
      SlotEnds();
    } else if constexpr (std::is_same_v<Result, words::Object>) {
      const Dart_Handle object = vm::HandleOf(ToHeap(std::invoke(
          function, Convert<Words, std::tuple_element_t<index, Parameters>>(arguments)...)));
      SlotEnds();
      return object;
    } else {
      const Result result = std::invoke(
          function, Convert<Words, std::tuple_element_t<index, Parameters>>(arguments)...);
      SlotEnds();
      return result;
    }
  }
};

}  // namespace slot_internal

// One function for each slot; made once in the process.
class Slots {
 public:
  static const Slots& All();

  template <Slot slot, auto function>
  void On() {
    using Signature = typename slot_internal::words::SignatureOf<slot>::Type;
    Set<slot, slot_internal::Served<function, Signature>>();
  }

  // A fresh table for the renderer, which takes it.
  FfiTable* MakeTable() const;

 private:
  struct Row {
    int32_t key = 0;
    void* function = nullptr;
  };

  Slots();
  void SetDefaults();
  template <Slot slot>
  void SetDefault();

  template <Slot slot, typename Server>
  void Set() {
    typename SlotOf<slot>::Function function = vm::HandOut<&Server::Call>();
    rows_[static_cast<size_t>(slot)] = {SlotOf<slot>::key, reinterpret_cast<void*>(function)};
  }

  std::array<Row, kSlotCount> rows_;
};

}  // namespace framework
