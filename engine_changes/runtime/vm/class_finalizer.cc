#include "engine_changes/runtime/vm/class_finalizer.h"

#include <algorithm>
#include <utility>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/bytecode.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/kernel_class_loader.h"

namespace vm {
namespace {

constexpr size_t kMostWords = 60000;  // an object's header tells its size up to there

void CompleteOne(IsolateGroup& group, Class& klass) {
  klass.state = Class::State::kCompleting;
  try {
    if (auto* superclass = As<Class>(klass.superclass)) {
      if (superclass->instance_words == 0 || superclass->is_enum) {
        RaiseCompilationError(ToText(superclass->value(), group.classes) + " can't be extended.");
      }
      // What an update declares anew keeps what no kernel tells.
      const bool is_replaced = group.old_class_of && group.old_class_of(klass);
      if (!is_replaced) {
        klass.native_fields = superclass->native_fields;
        klass.stands_for_objects = superclass->stands_for_objects;
      }
      klass.type_arguments_word = superclass->type_arguments_word;
      klass.type_argument_count = superclass->type_argument_count + klass.own_type_parameters;
    } else {
      klass.type_argument_count = klass.own_type_parameters;
    }
    if (klass.declaration.is_in_bytecode()) {
      kernel::BytecodeReaderHelper helper(group, kernel::InfoOf(klass));
      helper.reader().set_offset(klass.declaration.offset());
      helper.ReadMembers(klass, false);
      ClassFinalizer::LayOut(group, klass);
    } else {
      kernel::KernelClassLoader(group, klass).FinishLoading();
    }
  } catch (...) {
    klass.state = Class::State::kLoaded;
    throw;
  }
  klass.state = Class::State::kComplete;
  group.ProgramChanged();
}

}  // namespace

void ClassFinalizer::Complete(IsolateGroup& group, Class& klass) {
  std::vector<Class*> chain;
  for (Class* level = &klass; level && level->state != Class::State::kComplete;
       level = As<Class>(level->superclass)) {
    const bool repeats = chain.size() > group.classes.size();
    if (repeats || level->state == Class::State::kCompleting ||
        level->state == Class::State::kLoading) {
      RaiseCompilationError(ToText(level->value(), group.classes) +
                            " is needed while it is being read.");
    }
    LoadDeclaration(group, *level);
    chain.push_back(level);
  }
  // Reading one may have completed others.
  for (size_t i = chain.size(); i-- > 0;) {
    if (chain[i]->state == Class::State::kLoaded) CompleteOne(group, *chain[i]);
  }
}

void ClassFinalizer::LoadDeclaration(IsolateGroup& group, Class& klass) {
  if (klass.state != Class::State::kNamed) return;
  if (klass.declaration.word == 0) {
    KernelFatal("Unable to use class %s which is not loaded yet.", MemberText(klass.name).c_str());
  }
  try {
    if (klass.declaration.is_in_bytecode()) {
      kernel::BytecodeReader::LoadClassDeclaration(group, klass);
    } else {
      kernel::KernelClassLoader(group, klass).ReadDeclaration();
    }
  } catch (...) {
    klass.state = Class::State::kNamed;
    throw;
  }
}

void ClassFinalizer::LoadMentioned(IsolateGroup& group, Class& klass, int64_t type_arguments) {
  auto& mentioned = InterpreterGroup::Of(group).mentioned_classes;
  mentioned.emplace_back(&klass, type_arguments);
  if (mentioned.size() > 1) return;  // the loop below is running
  const struct Clearing {
    ~Clearing() { list.clear(); }
    decltype(mentioned) list;
  } clearing{mentioned};
  for (size_t i = 0; i < mentioned.size(); ++i) {
    const auto [next, count] = mentioned[i];
    LoadDeclaration(group, *next);
    if (count >= 0 && count != next->own_type_parameters) {
      RaiseCompilationError(ToText(next->value(), group.classes) + " takes " +
                            std::to_string(next->own_type_parameters) + " type arguments.");
    }
  }
}

void ClassFinalizer::LayOut(IsolateGroup& group, Class& klass) {
  const auto* superclass = As<Class>(klass.superclass);
  size_t words =
      std::max<size_t>(klass.ordinary_words, superclass ? superclass->ordinary_words : 1);
  if (klass.type_argument_count > 0 && klass.type_arguments_word == 0) {
    klass.type_arguments_word = static_cast<uint16_t>(words++);
  }
  std::vector<Value> initial_words;
  if (superclass && !superclass->initial_words.IsNull()) {
    const auto inherited = ElementsOf(superclass->initial_words);
    for (size_t i = 0; i < inherited.size(); i += 2) {
      // Behind these lie its virtual fields, which have other places here.
      if (std::cmp_greater_equal(IntegerOf(inherited[i]), superclass->ordinary_words)) continue;
      initial_words.insert(initial_words.end(), {inherited[i], inherited[i + 1]});
    }
  }
  const auto start_with = [&](const Field& field, size_t word) {
    if (field.initial_value.IsNull()) return;
    initial_words.push_back(SmallInteger(word));
    initial_words.push_back(field.initial_value);
  };
  for (Value element : ElementsOf(klass.fields)) {
    auto* field = As<Field>(element);
    if (!field || field->is_static || field->is_virtual) continue;
    if (field->index < 0) field->index = words++;
    start_with(*field, field->index);
  }
  klass.ordinary_words = words;

  // The table is the class's own, for the fields lie elsewhere in each.
  const auto virtual_fields =
      klass.virtual_fields.IsNull() ? std::span<Value>() : ElementsOf(klass.virtual_fields);
  for (size_t i = 0; i < virtual_fields.size(); i += 2) {
    virtual_fields[i + 1] = SmallInteger(words);
    start_with(To<Field>(virtual_fields[i]), words++);
  }
  if (words > kMostWords) {
    RaiseCompilationError(ToText(klass.value(), group.classes) + " has too many fields.");
  }
  // The class with a library's own members has no instances.
  klass.instance_words = superclass ? static_cast<uint16_t>(words) : 0;
  klass.initial_words =
      initial_words.empty() ? Value() : NewArrayOf(group.heap, initial_words).value();
}

int64_t NamedParameterPosition(const Bytecode& bytecode, Value name, int64_t count) {
  const Value* pool = To<Array>(bytecode.object_pool).data();
  const uint8_t* at = bytecode.instructions;
  at += KernelBytecode::kInstructionSize[*at];
  for (int64_t i = 0; i < count; ++i) {
    if (pool[KernelBytecode::Decode(at).values[1]] == name) return i;
    at += KernelBytecode::kInstructionSize[*at];  // the name
    at += KernelBytecode::kInstructionSize[*at];  // its default
  }
  KernelFatal(kUnreachableCode);
}

}  // namespace vm
