#include "engine_changes/runtime/vm/kernel_loader.h"

#include <algorithm>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/list.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/lib/string.h"
#include "engine/vm/lib/typed_data.h"
#include "engine/vm/resolver.h"
#include "engine_changes/runtime/vm/bytecode.h"
#include "engine_changes/runtime/vm/class_finalizer.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"

namespace vm::kernel {
namespace {

constexpr char kConcatenated[] =
    "Trying to load a concatenated dill file at a time where that is not allowed";

}  // namespace

// ---- What is known of the kernel ------------------------------------------------------------

KernelLoader::KernelLoader(IsolateGroup& group, const Program& program)
    : group_(group), program_(program), info_(group.heap.New<KernelProgramInfo>()) {
  if (!program.single_program) KernelFatal(kConcatenated);
  group.complete_class = ClassFinalizer::Complete;
  const auto bytes = program.kernel_data;
  TypedData& binary = NewTypedDataOfLength(group.heap, kDartUint8, bytes.size());
  std::ranges::copy(bytes, binary.data);
  info_.kernel_binary = binary.value();

  ReadStrings();
  ReadCanonicalNames();
  info_.metadata_payloads =
      View(program.metadata_payloads_offset, program.metadata_mappings_offset);
  info_.metadata_mappings = View(program.metadata_mappings_offset, program.string_table_offset);
  info_.constants_table = View(program.constant_table_offset, program.canonical_names_offset);
  info_.libraries_cache = NewMap(group).value();
  info_.classes_cache = NewMap(group).value();
  ReadScripts();
  BytecodeMetadataHelper(group, info_, program.metadata_payloads_offset).ReadBytecodeComponent();
}

Value KernelLoader::View(int64_t begin, int64_t end) const {
  TypedData& binary = To<TypedData>(info_.kernel_binary);
  if (begin < 0 || end < begin || end > binary.length) {
    RaiseCompilationError("A section of the kernel ends before it starts.");
  }
  return NewExternalTypedData(group_.heap, kDartUint8, binary.data + begin, end - begin).value();
}

void KernelLoader::ReadStrings() {
  Reader reader(info_.kernel_binary, program_.string_table_offset);
  const uint32_t count = reader.ReadCount();
  TypedData& offsets = NewTypedDataOfLength(group_.heap, kDartUint32, int64_t{count} + 1);
  uint32_t end = 0;
  for (uint32_t i = 1; i <= count; ++i) {
    end = reader.ReadUInt();
    reinterpret_cast<uint32_t*>(offsets.data)[i] = end;
  }
  info_.string_offsets = offsets.value();
  info_.string_data = View(reader.offset(), reader.offset() + end);
}

void KernelLoader::ReadCanonicalNames() {
  Reader reader(info_.kernel_binary, program_.canonical_names_offset);
  const int64_t words = 2 * int64_t{reader.ReadCount()};
  TypedData& names = NewTypedDataOfLength(group_.heap, kDartUint32, words);
  for (int64_t i = 0; i < words; ++i) {
    reinterpret_cast<uint32_t*>(names.data)[i] = reader.ReadUInt();
  }
  info_.canonical_names = names.value();
}

void KernelLoader::ReadScripts() {
  Reader reader(info_.kernel_binary, program_.source_table_offset);
  const uint32_t count = reader.ReadUInt32();
  // The offsets of the entries stand behind them.
  const int64_t offsets = program_.constant_table_offset - 4 * int64_t{count};
  if (offsets < reader.offset()) RaiseCompilationError("The kernel has too many scripts.");
  Array& scripts = group_.heap.NewArray(count);
  info_.scripts = scripts.value();

  const auto read_text = [&] {
    const auto bytes = reader.ReadBytes(reader.ReadUInt());
    return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  };
  for (uint32_t i = 0; i < count; ++i) {
    reader.set_offset(program_.source_table_offset + reader.UInt32At(offsets + 4 * int64_t{i}));
    Script& script = group_.heap.New<Script>();
    const std::string file_url = read_text();
    const std::string source = read_text();
    const uint32_t lines = reader.ReadCount();
    script.line_starts = reader.ReadLineStartsData(group_, lines);
    script.url = group_.symbols.Symbol(group_.heap, read_text());
    script.resolved_url = group_.symbols.Symbol(group_.heap, file_url);
    script.source = NewString(group_.heap, source).value();
    script.kernel_script_index = i;
    script.info = info_.value();
    scripts.data()[i] = script.value();
  }
}

// ---- Loading --------------------------------------------------------------------------------

Value KernelLoader::LoadProgram(bool process_pending_classes) {
  Isolate& isolate = CurrentIsolate(__func__);
  try {
    if (info_.bytecode_component.IsNull()) {
      RaiseCompilationError("The kernel has no bytecode.");
    }
    const size_t first_class = group_.classes.size();
    BytecodeReaderHelper(group_, info_).ReadLibraryDeclarations();
    if (process_pending_classes) {
      for (size_t id = first_class; id < group_.classes.size(); ++id) {
        CompleteClass(group_, *group_.classes[id]);
      }
    }
    ReadConstants();
    const Value library = MainLibrary();
    group_.ProgramChanged();
    return library;
  } catch (const ProgramError&) {
    group_.ProgramChanged();
    return CaughtError(isolate);
  }
}

std::vector<Value> KernelLoader::LibraryUrls() {
  std::vector<Value> urls;
  if (info_.bytecode_component.IsNull()) return urls;
  BytecodeReaderHelper helper(group_, info_);
  helper.reader().set_offset(helper.Slot(kLibraryIndexOffset));
  for (int64_t left = helper.Slot(kNumLibraries); left > 0; --left) {
    urls.push_back(helper.ReadObject());
    helper.reader().ReadUInt();
  }
  return urls;
}

std::vector<Library*> KernelLoader::FindModifiedLibraries(IsolateGroup& group,
                                                          const Program& program) {
  std::vector<Library*> modified;
  const std::vector<int64_t> offsets = IndexPrograms(program.kernel_data);
  for (size_t i = 0; i + 1 < offsets.size(); ++i) {
    const char* error = nullptr;
    const auto component = Program::ReadFrom(
        program.kernel_data.subspan(offsets[i], offsets[i + 1] - offsets[i]), &error);
    if (!component) KernelFatal("Failed to load kernel file: %s", error);
    for (Value url : KernelLoader(group, *component).LibraryUrls()) {
      const std::string text = ToText(url, group.classes);
      Library* library = FindLibrary(group, text);
      const bool is_fixed = text == "dart:core" || text == "dart:nativewrappers";
      if (library && !is_fixed && std::ranges::find(modified, library) == modified.end()) {
        modified.push_back(library);
      }
    }
  }
  return modified;
}

void KernelLoader::ReadConstants() {
  const Reader table(info_.constants_table);
  const uint32_t count = table.UInt32At(table.size() - 4);
  if (count > table.size()) RaiseCompilationError("The kernel has too many constants.");
  Array& constants = group_.heap.NewArray(count);
  std::fill_n(constants.data(), count, Value::Absent());
  info_.constants = constants.value();
}

Value KernelLoader::MainLibrary() {
  const TranslationHelper names(group_, info_);
  if (program_.main_method >= 0) {
    // The library lies above the kind of member; a private name has its library in between.
    int64_t library = names.ParentOf(names.ParentOf(program_.main_method));
    if (names.NameAt(program_.main_method).starts_with('_')) library = names.ParentOf(library);
    return names.LookupLibraryByKernelLibrary(library)->value();
  }
  BytecodeReaderHelper helper(group_, info_);
  if (helper.Slot(kMainOffset) == 0) return {};
  helper.reader().set_offset(helper.Slot(kMainOffset));
  return helper.ReadObject();
}

}  // namespace vm::kernel
