/*
 * Maps the names of the "dart:ui" natives to C++ functions. The rows of natives.inc become entries
 * of one hash table, built at the first lookup and only read afterwards. An unavailable native has
 * an entry too, so its name resolves and the error comes when a program calls it.
 */
#include "engine/ui/dart_ui_table.h"

#include <string>
#include <string_view>
#include <unordered_map>

#include "engine/ui/native_call.h"

namespace engine {
namespace natives {  // where the words of the rows have their meaning
namespace {

using Table = std::unordered_map<std::string_view, Dart_NativeFunction>;

// A text as a template argument: a bare function pointer can't carry the name for the message.
template <size_t length>
struct Name {
  constexpr Name(const char (&text)[length]) { std::copy_n(text, length, characters); }
  char characters[length];
};

template <Name name>
Dart_Handle Unavailable(const Dart_NativeArguments&) {
  vm::ThrowError(std::string(name.characters) + " isn't available in this engine.");
}

Table MakeTable() {
  Table table;
  table["DartPluginRegistrant_EnsureInitialized"] = [](const Dart_NativeArguments&) {
    return Dart_Handle();  // there are no plugins
  };
#define CLASS(name)
// The keys are views of string literals, which outlast the table.
#define NATIVE(owner, name, result, words) \
  table[#owner "::" #name] = Declared<result words>::Call<owner##_##name>;
#define UNAVAILABLE(owner, name) table[#owner "::" #name] = Unavailable<#owner "::" #name>;
#include "engine/ui/include/natives.inc"
#undef CLASS
#undef NATIVE
#undef UNAVAILABLE
  return table;
}

}  // namespace

static const Table& GetTable() {
  static const Table table = MakeTable();
  return table;
}

}  // namespace natives

Dart_NativeFunction ResolveFfiNativeFunction(const char* name, uintptr_t) {
  const auto& table = natives::GetTable();
  const auto found = table.find(name);
  return found == table.end() ? nullptr : found->second;
}

}  // namespace engine
