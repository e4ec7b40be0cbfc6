#include "engine_changes/runtime/vm/tests/kernel_assembler.h"

#include <cstring>

// ---- Numbers --------------------------------------------------------------------------------

Bytes UInt(uint32_t number) {
  if (number < 0x80) return Bytes(1, static_cast<char>(number));
  if (number < 0x4000) {
    return {static_cast<char>(0x80 | number >> 8), static_cast<char>(number & 0xFF)};
  }
  return U32(0xC0000000 | number);
}

Bytes SLEB128(int64_t number) {
  Bytes bytes;
  while (true) {
    const int low = number & 0x7F;
    number >>= 7;
    const bool is_last = (number == 0 && !(low & 0x40)) || (number == -1 && (low & 0x40));
    bytes += static_cast<char>(is_last ? low : low | 0x80);
    if (is_last) return bytes;
  }
}

Bytes U32(uint32_t number) {
  return {static_cast<char>(number >> 24), static_cast<char>(number >> 16),
          static_cast<char>(number >> 8), static_cast<char>(number)};
}

namespace {
Bytes LittleEndian(int32_t number, int bytes) {
  Bytes result;
  for (int i = 0; i < bytes; ++i) result += static_cast<char>(number >> 8 * i);
  return result;
}
}  // namespace

// ---- Code -----------------------------------------------------------------------------------

int CodeAssembler::Constant(const PoolEntry& entry) {
  int index = 0;
  for (const PoolEntry& known : *pool_) index += known.slots;
  pool_->push_back(entry);
  return index;
}

CodeAssembler& CodeAssembler::EmitWidening(int opcode, const Bytes& before, int value,
                                           bool is_signed, const Bytes& behind) {
  const bool is_small = is_signed ? value >= -128 && value <= 127 : value >= 0 && value <= 255;
  const bool fits = is_small && !always_wide;
  return Emit(opcode + !fits, before + LittleEndian(value, fits ? 1 : 4) + behind);
}

// Always wide, so that every distance fits.
CodeAssembler& CodeAssembler::EmitJump(int opcode, Label target) {
  jumps_.push_back({static_cast<int>(bytes.size()), target});
  return Emit(opcode + 1, Bytes(3, '\0'));
}

void CodeAssembler::ResolveJumps() {
  for (const OpenJump& jump : jumps_) {
    bytes.replace(jump.at + 1, 3, LittleEndian(labels_[jump.target.number] - jump.at, 3));
  }
}

Bytes CodeAssembler::ExceptionsTable() const {
  if (tries_.empty()) return {};
  Bytes table = UInt(tries_.size());
  for (const TryBlock& block : tries_) {
    table += UInt(0) + UInt(block.start) + UInt(block.end) + UInt(labels_[block.handler.number]) +
             Bytes(1, '\1') + UInt(0);
  }
  return table;
}

Bytes CodeAssembler::Positions() const {
  Bytes table = UInt(positions_.size());
  SourcePosition last{0, 0};
  for (const SourcePosition& position : positions_) {
    table += UInt(position.pc - last.pc) + SLEB128(position.position - last.position);
    last = position;
  }
  return table;
}

// ---- Declarations ---------------------------------------------------------------------------

FunctionSpec& ClassSpec::Method(const std::string& name, uint32_t flags) {
  FunctionSpec& function = functions.emplace_back(kernel);
  function.name = kernel.Name(name);
  function.flags = flags;
  return function;
}

FunctionSpec& LibrarySpec::Function(const std::string& name, std::vector<Parameter> parameters) {
  FunctionSpec& function = top_level.Method(name, FunctionSpec::kStatic);
  function.signature.parameters = std::move(parameters);
  return function;
}

LibrarySpec& KernelAssembler::Library(const std::string& url) {
  for (LibrarySpec& library : libraries_) {
    if (library.url == url) return library;
  }
  return libraries_.emplace_back(*this, url);
}

// ---- Objects --------------------------------------------------------------------------------

Bytes KernelAssembler::StringReference(const std::string& text) {
  const auto [known, is_new] = strings_.emplace(text, strings_.size());
  if (is_new) string_order_.push_back(text);
  return UInt(known->second << 1);
}

Bytes KernelAssembler::List(const std::vector<Bytes>& elements) {
  Bytes list = UInt(10) + UInt(elements.size());
  for (const Bytes& element : elements) list += element;
  return list;
}

Bytes KernelAssembler::TypeArguments(const std::vector<Bytes>& types) {
  Bytes arguments = UInt(20) + UInt(types.size());
  for (const Bytes& type : types) arguments += type;
  return arguments;
}

Bytes KernelAssembler::Descriptor(int count, const std::vector<std::string>& names,
                                  int type_arguments) {
  Bytes descriptor =
      UInt(26 | (names.empty() ? 0 : 0x20) | (type_arguments ? 0x40 : 0)) + UInt(count);
  if (type_arguments) descriptor += UInt(type_arguments);
  if (!names.empty()) descriptor += UInt(names.size());
  for (const std::string& name : names) descriptor += Name(name);
  return descriptor;
}

PoolEntry KernelAssembler::Double(double number) {
  int64_t bits;
  std::memcpy(&bits, &number, sizeof(bits));
  return Object(ConstantOf(3, SLEB128(bits)));
}

Bytes KernelAssembler::Shared(const Bytes& object) {
  shared_.push_back(object);
  return UInt(shared_.size() << 1 | 1);
}

Bytes KernelAssembler::Script(const std::string& url) {
  if (line_starts.empty()) return UInt(28) + Name(url);
  const size_t starts = line_starts_.size();
  line_starts_ += UInt(line_starts.size());
  int last = 0;
  for (int start : line_starts) {
    line_starts_ += UInt(start - last);
    last = start;
  }
  const size_t file = source_files_.size();
  source_files_ += UInt(1) + Name(url) + UInt(starts);
  return UInt(28 | 0x20) + Name(url) + UInt(file);
}

// ---- Sections -------------------------------------------------------------------------------

Bytes KernelAssembler::TypeParameters(const std::vector<TypeParameterSpec>& parameters) {
  Bytes bytes = UInt(parameters.size());
  for (const auto& parameter : parameters) bytes += Name(parameter.name) + UInt(0);
  for (const auto& parameter : parameters) {
    bytes += (parameter.bound.empty() ? Dynamic() : parameter.bound) + Dynamic();
  }
  return bytes;
}

Bytes KernelAssembler::Signature(const SignatureSpec& signature, bool) {
  Bytes bytes;
  if (!signature.type_parameters.empty()) bytes += TypeParameters(signature.type_parameters);
  bytes += UInt(signature.parameters.size());
  if (signature.required >= 0) bytes += UInt(signature.required);
  for (const Parameter& parameter : signature.parameters) {
    bytes += Name(parameter.name) + (parameter.type.empty() ? Dynamic() : parameter.type);
  }
  return bytes + (signature.result.empty() ? Dynamic() : signature.result);
}

uint32_t KernelAssembler::AddCode(FunctionSpec& function) {
  for (ClosureSpec& closure : function.closures) closure.code.ResolveJumps();
  function.code.ResolveJumps();

  const auto position_offset = [&](const CodeAssembler& code) {
    const size_t offset = positions_.size();
    positions_ += code.Positions();
    return UInt(offset);
  };
  const Bytes exceptions = function.code.ExceptionsTable();
  const bool has_positions = !function.code.positions_.empty();
  uint32_t flags = 0;
  if (!exceptions.empty()) flags |= 0x01;
  if (has_positions) flags |= 0x02;
  if (!function.closures.empty()) flags |= 0x08;
  if (!function.parameter_flags.empty()) flags |= 0x10;

  Bytes code = UInt(flags) + function.parameter_flags;
  if (!function.closures.empty()) {
    code += UInt(function.closures.size());
    for (const ClosureSpec& closure : function.closures) {
      const SignatureSpec& signature = closure.signature;
      uint32_t closure_flags = closure.flags;
      if (signature.required >= 0) closure_flags |= signature.named ? 2 : 1;
      if (!signature.type_parameters.empty()) closure_flags |= 4;
      code += UInt(closure_flags) + Null() + Name(closure.name) + Signature(signature, true);
    }
  }
  int slots = 0;
  for (const PoolEntry& entry : function.pool) slots += entry.slots;
  code += UInt(slots);
  for (const PoolEntry& entry : function.pool) code += entry.bytes;
  code += UInt(function.code.bytes.size()) + function.code.bytes + exceptions;
  if (has_positions) code += position_offset(function.code);
  for (const ClosureSpec& closure : function.closures) {
    const Bytes table = closure.code.ExceptionsTable();
    const bool has_closure_positions = !closure.code.positions_.empty();
    code += UInt((table.empty() ? 0 : 1) | (has_closure_positions ? 2 : 0)) +
            UInt(closure.code.bytes.size()) + closure.code.bytes + table;
    if (has_closure_positions) code += position_offset(closure.code);
  }
  const uint32_t offset = codes_.size();
  codes_ += code;
  return offset;
}

Bytes KernelAssembler::FunctionDeclaration(FunctionSpec& function) {
  const SignatureSpec& signature = function.signature;
  uint32_t flags = function.flags;
  if (signature.required >= 0) flags |= signature.named ? 1 << 8 : 1 << 7;
  if (!signature.type_parameters.empty()) flags |= 1 << 9;
  if (!function.annotations.empty()) flags |= 1 << 20 | 1 << 21;
  Bytes bytes = UInt(flags) + function.name + Signature(signature, true);
  if (flags & FunctionSpec::kNative) bytes += Name(function.native_name);
  if (!(flags & FunctionSpec::kAbstract)) bytes += UInt(AddCode(function));
  if (!function.annotations.empty()) {
    bytes += UInt(annotations_.size());
    annotations_ += function.annotations;
  }
  return bytes;
}

Bytes KernelAssembler::FieldDeclaration(const FieldSpec& field) {
  const uint32_t flags =
      field.flags | (field.position >= 0 ? 1 << 9 : 0) | (field.initializer ? 1 << 13 : 0);
  Bytes bytes = UInt(flags) + Name(field.name) + (field.type.empty() ? Dynamic() : field.type);
  if (field.position >= 0) bytes += UInt(field.position + 1) + UInt(field.position + 5);
  if (!(flags & FieldSpec::kNontrivialInitializer)) {
    bytes += field.value.empty() ? Null() : field.value;
  }
  if (field.initializer) bytes += UInt(AddCode(*field.initializer));
  return bytes;
}

uint32_t KernelAssembler::AddClass(LibrarySpec& library, ClassSpec& klass) {
  const uint32_t flags = klass.flags | (klass.type_parameters.empty() ? 0 : 4);
  const uint32_t members = members_.size();
  // What is encoded on the way adds to other sections, so the members come first.
  Bytes fields = UInt(klass.functions.size()) + UInt(klass.fields.size());
  for (const FieldSpec& field : klass.fields) fields += FieldDeclaration(field);
  fields += UInt(klass.functions.size());
  for (FunctionSpec& function : klass.functions) fields += FunctionDeclaration(function);
  members_ += fields;

  Bytes declaration = UInt(flags) + Script(library.url);
  if (!klass.type_parameters.empty()) declaration += TypeParameters(klass.type_parameters);
  declaration += klass.super_type.empty() ? Null() : klass.super_type;
  declaration += UInt(klass.interfaces.size());
  for (const Bytes& interface : klass.interfaces) declaration += interface;
  declaration += UInt(members);
  const uint32_t offset = classes_.size();
  classes_ += declaration;
  return offset;
}

// ---- The file -------------------------------------------------------------------------------

std::string KernelAssembler::Build() {
  Bytes index;
  Bytes libraries;
  uint32_t class_count = 0;
  for (LibrarySpec& library : libraries_) {
    index += Name(library.url) + UInt(libraries.size());
    libraries += UInt(8) + Name("") + Script(library.url) + UInt(1 + library.classes.size());
    libraries += Name("") + UInt(AddClass(library, library.top_level));
    for (ClassSpec& klass : library.classes) {
      libraries += Name(klass.name) + UInt(AddClass(library, klass));
    }
    class_count += 1 + library.classes.size();
  }

  Bytes objects;
  Bytes object_offsets = UInt(0);
  for (const Bytes& object : shared_) {
    object_offsets += UInt(objects.size());
    objects += object;
  }
  const Bytes object_table =
      UInt(shared_.size() + 1) + UInt(objects.size()) + objects + object_offsets;
  Bytes strings = U32(string_order_.size()) + U32(0);
  uint32_t end = 0;
  for (const std::string& text : string_order_) strings += U32(end += text.size());
  for (const std::string& text : string_order_) strings += text;

  const struct {
    uint32_t count;
    const Bytes* bytes;  // null: there is no such section
  } kSections[] = {{0, &strings},      {0, &object_table},
                   {0, nullptr},       {static_cast<uint32_t>(libraries_.size()), &index},
                   {0, &libraries},    {class_count, &classes_},
                   {0, &members_},     {1, &codes_},
                   {0, &positions_},   {0, &source_files_},
                   {0, &line_starts_}, {0, nullptr},
                   {0, &annotations_}};
  constexpr uint32_t kHeaderSize = 112;
  Bytes component = U32(magic) + U32(version);
  uint32_t offset = kHeaderSize;
  for (const auto& section : kSections) {
    component += U32(section.count) + U32(section.bytes ? offset : 0);
    if (section.bytes) offset += section.bytes->size();
  }
  for (const auto& section : kSections) {
    if (section.bytes) component += *section.bytes;
  }

  // Header, no sources, no constants, no names; then the component as metadata of node 0.
  std::string kernel = U32(0x90ABCDEF) + U32(106) + "0000000000";
  const uint32_t sources = kernel.size();
  kernel += U32(0);
  const uint32_t constants = kernel.size();
  kernel += U32(0);
  const uint32_t names = kernel.size();
  kernel += UInt(0);
  const uint32_t payloads = kernel.size();
  if (has_bytecode) kernel += component;
  const uint32_t mappings = kernel.size();
  if (has_bytecode) kernel += U32(0) + U32(0) + U32(0) + U32(1) + U32(1);
  if (!has_bytecode) kernel += U32(0);
  const uint32_t string_table = kernel.size();
  const std::string metadata_name = "vm.bytecode";
  kernel += UInt(1) + UInt(metadata_name.size()) + metadata_name;
  const uint32_t component_index = kernel.size();
  for (uint32_t word : {sources, constants, constants, names, payloads, mappings, string_table,
                        component_index, 0u, 0u, 0u, 0u}) {
    kernel += U32(word);
  }
  return kernel + U32(kernel.size() + 4);
}
