/*
 * Turns a kernel's bytes into libraries, named classes and scripts of an isolate group. The
 * constructor copies the bytes to the heap and fills info_ with the tables that later steps look
 * things up in: strings, canonical names, section views and scripts. LoadProgram then makes room
 * for the constants and declares the libraries, from kernel nodes or, if there is a bytecode
 * component, through its reader. Classes get little more than an offset here and are completed
 * later, or at the end of the load if the caller asks. FindModifiedLibraries builds loaders too,
 * but just walks the library indexes to tell what an update would replace.
 */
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
#include "engine_changes/runtime/vm/kernel_class_loader.h"

namespace vm::kernel {
namespace {

// The values are those of bits 2 and 3 of a library's flags, so their order is part of the format:
// flags of 4 give 4 >> 2 & 3 = 1, kStrong.
enum NullSafety : int64_t { kWeak, kStrong, kMixed, kAgnostic };

constexpr char kConcatenated[] =
    "Trying to load a concatenated dill file at a time where that is not allowed";

}  // namespace

// ---- What is known of the kernel ------------------------------------------------------------

KernelLoader::KernelLoader(IsolateGroup& group, const Program& program)
    : group_(group),
      program_(program),
      info_(group.heap.New<KernelProgramInfo>()),
      names_(group, info_) {
  // The tables in info_ describe one component, so several in a row have to be split first, as
  // FindModifiedLibraries does with ComponentsOf.
  if (!program.single_program) KernelFatal(kConcatenated);
  group.complete_class = ClassFinalizer::Complete;
  // The views made below point into this heap copy, not into the caller's bytes, so the copy must
  // exist before the first call of View.
  const auto bytes = program.kernel_data;
  TypedData& binary = NewTypedDataOfLength(group.heap, kDartUint8, bytes.size());
  std::ranges::copy(bytes, binary.data);
  info_.kernel_binary = binary.value();

  ReadStrings();
  ReadCanonicalNames();
  // A section has no length of its own: it ends where the next one in the kernel begins.
  info_.metadata_payloads =
      View(program.metadata_payloads_offset, program.metadata_mappings_offset);
  info_.metadata_mappings = View(program.metadata_mappings_offset, program.string_table_offset);
  info_.constants_table = View(program.constant_table_offset, program.canonical_names_offset);
  info_.libraries_cache = NewMap(group).value();
  info_.classes_cache = NewMap(group).value();
  ReadScripts();
  BytecodeMetadataHelper(group, info_, program.metadata_payloads_offset).ReadBytecodeComponent();
}

// Makes a window on the kernel's bytes without copying them. Equal bounds are fine and give an
// empty view; with 100 bytes, an end of 100 is the last one allowed.
Value KernelLoader::View(int64_t begin, int64_t end) const {
  TypedData& binary = To<TypedData>(info_.kernel_binary);
  if (begin < 0 || end < begin || end > binary.length) {
    RaiseCompilationError("A section of the kernel ends before it starts.");
  }
  return NewExternalTypedData(group_.heap, kDartUint8, binary.data + begin, end - begin).value();
}

// The table holds a count, the end of each string and then the characters of all of them. Ends of
// 3, 3 and 8 become offsets 0, 3, 3, 8, so string i runs from offsets[i] to offsets[i + 1] and
// string 1 is empty. Slot 0 isn't written here and has to come zeroed from the allocation.
void KernelLoader::ReadStrings() {
  Reader reader(info_.kernel_binary, program_.string_table_offset);
  const uint32_t count = reader.ReadCount();
  // Widened before adding, since the largest 32-bit count plus one would wrap to 0.
  TypedData& offsets = NewTypedDataOfLength(group_.heap, kDartUint32, int64_t{count} + 1);
  uint32_t end = 0;
  for (uint32_t i = 1; i <= count; ++i) {
    end = reader.ReadUInt();
    reinterpret_cast<uint32_t*>(offsets.data)[i] = end;
  }
  info_.string_offsets = offsets.value();
  // With the ends read, the reader stands at the first character, and the last end is the length
  // of all the text.
  info_.string_data = View(reader.offset(), reader.offset() + end);
}

void KernelLoader::ReadCanonicalNames() {
  Reader reader(info_.kernel_binary, program_.canonical_names_offset);
  // Each name takes two numbers, so name i has words 2 * i and 2 * i + 1. The count is widened
  // first, so that doubling it can't overflow 32 bits.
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
  // The offsets end where the constant table begins: with that at 1000, three scripts have theirs
  // at 988, 992 and 996. A count that would put them before the reader's position is refused
  // before an array of that size is allocated.
  if (offsets < reader.offset()) RaiseCompilationError("The kernel has too many scripts.");
  Array& scripts = group_.heap.NewArray(count);
  info_.scripts = scripts.value();

  const auto read_text = [&] {
    const auto bytes = reader.ReadBytes(reader.ReadUInt());
    return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  };
  for (uint32_t i = 0; i < count; ++i) {
    // Entry offsets count from the start of the source table, not of the kernel.
    reader.set_offset(program_.source_table_offset + reader.UInt32At(offsets + 4 * int64_t{i}));
    Script& script = group_.heap.New<Script>();
    // The reads must keep the order of the entry: file url, source, line starts, and last the text
    // that becomes script.url.
    const std::string file_url = read_text();
    const std::string source = read_text();
    const uint32_t lines = reader.ReadCount();
    script.line_starts = reader.ReadLineStartsData(group_, lines);
    script.url = group_.symbols.Symbol(group_.heap, read_text());
    script.resolved_url = group_.symbols.Symbol(group_.heap, file_url);
    script.source = NewString(group_.heap, source).value();
    // Neither text nor lines, but a url, means that the source was left out. A script without a
    // file url has nothing to be matched by.
    if (source.empty() && lines == 0 && !file_url.empty()) TakeKnownSource(script);
    script.kernel_script_index = i;
    script.info = info_.value();
    scripts.data()[i] = script.value();
  }
}

// An update needn't repeat the text of a script that the program has.
void KernelLoader::TakeKnownSource(Script& script) const {
  // Looks at each library's own script and then at those it uses, and stops at the first with the
  // same resolved url. Text and line starts are taken together, as one is of no use with the
  // other's version. Without a match the script stays empty.
  for (const Library* library : group_.libraries) {
    std::vector<Value> scripts = {library->script};
    if (!library->used_scripts.IsNull()) {
      const auto used = ElementsOf(library->used_scripts);
      scripts.insert(scripts.end(), used.begin(), used.end());
    }
    for (Value candidate : scripts) {
      const Script* known = As<Script>(candidate);
      if (!known || known->resolved_url != script.resolved_url) continue;
      script.source = known->source;
      script.line_starts = known->line_starts;
      return;
    }
  }
}

// ---- Loading --------------------------------------------------------------------------------

Value KernelLoader::LoadProgram(bool process_pending_classes) {
  Isolate& isolate = CurrentIsolate(__func__);
  try {
    // Classes from this id on are new, so pending classes from before the load aren't touched by
    // the loop below.
    const size_t first_class = group_.classes.size();
    ReadConstants();
    if (info_.bytecode_component.IsNull()) {
      for (int64_t i = 0; i < program_.library_count; ++i) LoadLibrary(i);
    } else {
      BytecodeReaderHelper(group_, info_).ReadLibraryDeclarations();
    }
    if (process_pending_classes) {
      // The size is asked for again on each round, so classes that are added while others are
      // completed get their turn too.
      for (size_t id = first_class; id < group_.classes.size(); ++id) {
        CompleteClass(group_, *group_.classes[id]);
      }
    }
    // Comes after the libraries have been declared, since the lookup has to find the main one
    // among them.
    const Value library = MainLibrary();
    group_.ProgramChanged();
    return library;
  } catch (const ProgramError&) {
    // A load that fails halfway may have declared some libraries already, so the group is told of
    // a change here as well.
    group_.ProgramChanged();
    return CaughtError(isolate);
  }
}

// Declares one library and its classes without reading their members. The state goes from in
// progress to loaded only at the very end, so a library whose load raised an error isn't skipped
// by the check for loaded ones.
void KernelLoader::LoadLibrary(int64_t index) {
  enum Flag : int64_t { kNonNullable = 2 };
  const int64_t start = program_.LibraryOffset(index);
  KernelReaderHelper reader(names_, info_.kernel_binary, start);
  LibraryHelper node(reader);
  node.ReadUntilExcluding(LibraryNode::kName);
  Library& library = *names_.LookupLibraryByKernelLibrary(node[LibraryNode::kReference]);
  if (library.state == Library::State::kLoaded) return;
  library.state = Library::State::kInProgress;
  // The offset is kept shifted by one with the lowest bit clear: 100 is stored as 200. Classes get
  // theirs in the same way.
  library.declaration.word = static_cast<uint32_t>(start << 1);
  CheckNullSafety(library, node[LibraryNode::kFlags]);
  library.is_agnostic = (node[LibraryNode::kFlags] >> 2 & 3) == kAgnostic;
  library.is_non_nullable = node[LibraryNode::kFlags] & kNonNullable;
  library.name = reader.ReadStringReference();
  // The name was read directly from the reader, behind the helper's back. The helper must be told
  // that the source is next, or it would take the following bytes for the name.
  node.SetNext(LibraryNode::kSource);
  node.ReadUntilExcluding(LibraryNode::kDependencies);
  const Array& scripts = To<Array>(info_.scripts);
  const auto script_at = [&](int64_t source) {
    if (source >= scripts.length()) reader.ReportError("The kernel has no such script.");
    return scripts.data()[source];
  };
  library.script = script_at(node[LibraryNode::kSource]);
  library.imports = ReadImports(library, reader);

  const auto declare = [&](Class& klass, int64_t offset, Value script) {
    klass.script = script;
    klass.state = Class::State::kNamed;
    klass.declaration.word = static_cast<uint32_t>(offset << 1);
  };
  // The top-level class has no node of its own, so it is given the offset of the library itself.
  declare(To<Class>(library.top_level), start, library.script);
  // The index is found from the library's end, which is where the next one starts. For the last
  // library this asks for the offset one past it.
  const LibraryIndex classes(reader, program_.LibraryOffset(index + 1));
  for (int64_t i = 0; i < classes.class_count(); ++i) {
    reader.set_offset(classes.ClassOffset(i));
    ClassHelper klass(reader);
    // Reading stops once the reference and the source are known; the next round jumps by the
    // index, so the rest of the node needn't be skipped.
    klass.ReadUntilExcluding(ClassNode::kStartPosition);
    declare(*names_.LookupClassByKernelClass(klass[ClassNode::kReference]), classes.ClassOffset(i),
            script_at(klass[ClassNode::kSource]));
  }
  reader.set_offset(classes.ScriptsOffset());
  std::vector<Value> used_scripts;
  for (uint32_t left = reader.ReadCount(); left > 0; --left) {
    used_scripts.push_back(script_at(reader.ReadUInt()));
  }
  library.used_scripts = NewArrayOf(group_.heap, used_scripts).value();
  library.state = Library::State::kLoaded;
}

// A weak library needs the flag off, a strong one needs it on, a mixed one is always refused and
// an agnostic one runs with either. The raising calls must not return, or control would run on
// into the next case.
void KernelLoader::CheckNullSafety(const Library& library, int64_t library_flags) const {
  const std::string name = "Library '" + ToText(library.url, group_.classes) + "'";
  switch (library_flags >> 2 & 3) {
    case kWeak:
      if (!flags.sound_null_safety) return;
      RaiseCompilationError(name +
                            " was compiled without sound null safety (in weak mode) and it cannot "
                            "be used with --sound-null-safety at runtime");
    case kStrong:
      if (flags.sound_null_safety) return;
      RaiseCompilationError(name +
                            " was compiled with sound null safety (in strong mode) and it requires "
                            "--sound-null-safety option at runtime");
    case kMixed:
      RaiseCompilationError(name +
                            " was compiled in an unsupported mixed mode between sound null safety "
                            "and not sound null safety.");
    default:
      return;
  }
}

// Those that the program has. What it hasn't may be imported as long as nothing of it is used.
Value KernelLoader::ReadImports(const Library& library, KernelReaderHelper& reader) const {
  // 65535 imports are still accepted, 65536 are not.
  constexpr uint32_t kMostImports = UINT16_MAX;
  const uint32_t count = reader.ReadCount();
  if (count > kMostImports) {
    RaiseCompilationError("too many imports in library '" + ToText(library.url, group_.classes) +
                          "'");
  }
  std::vector<Value> imports;
  for (uint32_t i = 0; i < count; ++i) {
    LibraryDependencyHelper node(reader);
    // Read to its end even if the import is dropped, since the next dependency starts there.
    node.Finish();
    const int64_t target = node[DependencyNode::kTarget];
    if (names_.NameAt(target) == "dart:mirrors") RaiseUnsupportedImport("dart:mirrors");
    const Library* imported = names_.LookupLibraryByKernelLibrary(target, false);
    // Missing libraries leave no gap, so a position in this array needn't be the position of the
    // dependency in the kernel.
    if (imported) imports.push_back(imported->value());
  }
  return NewArrayOf(group_.heap, imports).value();
}

// ---- What an update changes -----------------------------------------------------------------

KernelLoader::Modified KernelLoader::FindModifiedLibraries(IsolateGroup& group,
                                                           const Program& program) {
  // One result is shared by all components, so a library that two of them declare is noticed.
  // Errors are not caught here, as they are in LoadProgram, but reach the caller.
  Modified found;
  for (const Program& component : ComponentsOf(program.kernel_data)) {
    KernelLoader(group, component).WalkIncrementalKernel(found);
  }
  return found;
}

void KernelLoader::WalkIncrementalKernel(Modified& found) {
  const auto add = [&](const std::string& url) {
    // These two may turn up in several components and are never reported as modified. Their
    // classes and procedures are still counted below.
    if (url == "dart:core" || url == "dart:nativewrappers") return;
    // Only one of the two would be loaded.
    if (!found.urls.insert(url).second) {
      RaiseCompilationError("The update declares " + url + " twice.");
    }
    // A library that is new to the group is listed by its url alone.
    if (Library* library = FindLibrary(group_, url)) found.libraries.push_back(library);
  };
  if (info_.bytecode_component.IsNull()) {
    for (int64_t i = 0; i < program_.library_count; ++i) {
      KernelReaderHelper reader(names_, info_.kernel_binary, program_.LibraryOffset(i));
      LibraryHelper node(reader);
      node.ReadUntilExcluding(LibraryNode::kName);
      add(names_.NameAt(node[LibraryNode::kReference]));
      const LibraryIndex index(reader, program_.LibraryOffset(i + 1));
      found.classes += index.class_count();
      found.procedures += index.procedure_count();
    }
    return;
  }
  BytecodeReaderHelper helper(group_, info_);
  helper.reader().set_offset(helper.Slot(kLibraryIndexOffset));
  for (int64_t left = helper.Slot(kNumLibraries); left > 0; --left) {
    add(ToText(helper.ReadObject(), group_.classes));
    // The number after each url isn't needed, but has to be passed to reach the next entry.
    helper.reader().ReadUInt();
  }
  found.classes += helper.Slot(kNumClasses);
  found.procedures += helper.Slot(kNumCodes);
}

void KernelLoader::ReadConstants() {
  const Reader table(info_.constants_table);
  // The count is the last four bytes of the table.
  const uint32_t count = table.UInt32At(table.size() - 4);
  // A rough bound that keeps a damaged count from allocating a huge array: 100 bytes can't hold
  // 101 constants.
  if (count > table.size()) RaiseCompilationError("The kernel has too many constants.");
  Array& constants = group_.heap.NewArray(count);
  // Null is a proper constant value, so slots that haven't been read need a mark of their own.
  std::fill_n(constants.data(), count, Value::Absent());
  info_.constants = constants.value();
}

Value KernelLoader::MainLibrary() {
  if (program_.main_method >= 0) {
    // The library lies above the kind of member; a private name has its library in between.
    int64_t library = names_.ParentOf(names_.ParentOf(program_.main_method));
    // For _main the two steps up lead through the private name's library to the kind of member, so
    // a third is needed to get to the library.
    if (names_.NameAt(program_.main_method).starts_with('_')) library = names_.ParentOf(library);
    return names_.LookupLibraryByKernelLibrary(library)->value();
  }
  if (info_.bytecode_component.IsNull()) return {};
  BytecodeReaderHelper helper(group_, info_);
  // Offset 0 stands for a program without a main library, which gives null.
  if (helper.Slot(kMainOffset) == 0) return {};
  helper.reader().set_offset(helper.Slot(kMainOffset));
  return helper.ReadObject();
}

}  // namespace vm::kernel
