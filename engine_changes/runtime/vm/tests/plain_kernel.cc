#include "engine_changes/runtime/vm/tests/plain_kernel.h"

#include <utility>

Bytes PlainKernel::List(const std::vector<Bytes>& elements) {
  Bytes list = UInt(elements.size());
  for (const Bytes& element : elements) list += element;
  return list;
}

// ---- Names ----------------------------------------------------------------------------------

Bytes PlainKernel::String(const std::string& text) {
  const auto [known, is_new] = strings_.emplace(text, strings_.size());
  if (is_new) string_order_.push_back(text);
  return UInt(known->second);
}

Bytes PlainKernel::Name(const std::vector<std::string>& path) {
  if (path.empty()) return UInt(0);
  const auto known = names_.find(path);
  if (known != names_.end()) return UInt(known->second);
  const Bytes parent = Name({path.begin(), path.end() - 1});
  const Bytes text = String(path.back());
  name_table_ += parent + text;
  const int name = static_cast<int>(names_.size()) + 1;
  names_[path] = name;
  return UInt(name);
}

namespace {

std::vector<std::string> Below(std::vector<std::string> path, const std::string& kind,
                               const std::string& name) {
  path.push_back(kind);
  if (name[0] == '_') path.push_back(path[0]);  // its library's
  path.push_back(name);
  return path;
}

Bytes Position(int position) { return UInt(position + 1); }

}  // namespace

// ---- Constants ------------------------------------------------------------------------------

int PlainKernel::Constant(const Bytes& encoded) {
  constant_offsets_ += U32(constants_.size());
  constants_ += encoded;
  return constant_count_++;
}

Bytes PlainKernel::Instance(const Bytes& klass, const std::vector<std::pair<Bytes, int>>& fields) {
  Bytes instance = Tag(8) + klass + UInt(0) + UInt(fields.size());
  for (const auto& [field, value] : fields) instance += field + UInt(value);
  return instance;
}

int PlainKernel::Pragma(const std::string& name, int options) {
  const std::vector<std::string> pragma = {"dart:core", "pragma"};
  std::vector<std::pair<Bytes, int>> fields = {
      {Name(Below(pragma, "@fields", "name")), Constant(Text(name))}};
  if (options >= 0) fields.emplace_back(Name(Below(pragma, "@fields", "options")), options);
  return Constant(Instance(Name(pragma), fields));
}

// ---- Nodes ----------------------------------------------------------------------------------

Bytes PlainKernel::FieldBytes(const std::vector<std::string>& owner, const Field& field,
                              uint32_t offset) {
  if (field.marked) metadata_["vm.patch-constraints.metadata"].emplace_back(offset, 0);
  Bytes bytes = Tag(4) + Name(Below(owner, "@fields", field.name)) +
                Name(Below(owner, "@getters", field.name)) + UInt(0) + UInt(0) + Position(5) +
                Position(9) + UInt(field.flags) + String(field.name);
  if (field.name[0] == '_') bytes += Name({owner[0]});
  bytes += UInt(0) + (field.type.empty() ? Dynamic() : field.type);
  if (!field.expression.empty()) return bytes + Tag(1) + field.expression;
  return field.value < 0 ? bytes + Tag(0)
                         : bytes + Tag(1) + Tag(58) + Position(8) + UInt(field.value);
}

Bytes PlainKernel::ProcedureBytes(const std::vector<std::string>& owner, const Procedure& procedure,
                                  uint32_t offset) {
  if (procedure.marked) metadata_["vm.patch-constraints.metadata"].emplace_back(offset, 0);
  // Compilers tell it of every procedure, but here nothing is unboxed.
  metadata_["vm.unboxing-info.metadata"].emplace_back(offset, 0);
  if (!procedure.inferred_type.empty()) {
    metadata_["vm.inferred-type.metadata"].emplace_back(offset, payloads_.size());
    payloads_ += procedure.inferred_type;
  }
  const char* kind = procedure.is_factory ? "@factories" : "@methods";
  Bytes bytes = Tag(6) + Name(Below(owner, kind, procedure.name)) + UInt(0) + Position(1) +
                Position(2) + Position(3) + Tag(procedure.is_factory ? 4 : 0) + Tag(0) +
                UInt(procedure.flags) + String(procedure.name);
  if (procedure.name[0] == '_') bytes += Name({owner[0]});
  bytes += UInt(procedure.annotations.size());
  for (int annotation : procedure.annotations) bytes += Tag(58) + Position(0) + UInt(annotation);
  bytes += UInt(0) + Tag(0);  // neither a stub's target nor a signature of its own
  const int count = static_cast<int>(procedure.parameters.size());
  bytes += Tag(3) + Position(2) + Position(3) + Tag(0) + Tag(0) + UInt(0) + UInt(count) +
           UInt(count) + UInt(count);
  int flags = procedure.first_parameter_flags;
  for (const Parameter& parameter : procedure.parameters) {
    bytes += Position(2) + Position(-1) + UInt(0) + UInt(std::exchange(flags, 0)) +
             String(parameter.name) + (parameter.type.empty() ? Dynamic() : parameter.type) +
             Tag(0);
  }
  bytes += UInt(0) + (procedure.result.empty() ? Dynamic() : procedure.result);
  // A body that only a compiler would understand.
  return bytes + Tag(0) + Tag(0) + Tag(1) + Tag(62) + "whatever";
}

Bytes PlainKernel::ClassBytes(const std::string& library, const Class& klass, uint32_t offset) {
  const std::vector<std::string> path = {library, klass.name};
  if (klass.force_patchable) metadata_["vm.force-patchable.metadata"].emplace_back(offset, 0);
  Bytes bytes = Tag(2) + Name(path) + UInt(0) + Position(1) + Position(2) + Position(3) +
                UInt(klass.flags) + Tag(0) + String(klass.name) + UInt(0);
  bytes += UInt(klass.type_parameters.size());
  for (const TypeParameterSpec& parameter : klass.type_parameters) {
    bytes += Tag(0) + UInt(0) + Tag(0) + String(parameter.name) +
             (parameter.bound.empty() ? Dynamic() : parameter.bound) + Dynamic();
  }
  bytes += klass.super_type.empty() ? Tag(0) : Tag(1) + klass.super_type;
  bytes += Tag(0) + UInt(0);  // nothing mixed in or implemented
  bytes += UInt(klass.fields.size());
  for (const Field& field : klass.fields) bytes += FieldBytes(path, field, offset + bytes.size());
  bytes += UInt(0);  // constructors
  Bytes index;
  for (const Procedure& procedure : klass.procedures) {
    index += U32(offset + bytes.size());
    bytes += ProcedureBytes(path, procedure, offset + bytes.size());
  }
  return bytes + index + U32(offset + bytes.size()) + U32(klass.procedures.size());
}

Bytes PlainKernel::LibraryBytes(const LibraryNode& library, uint32_t offset) {
  Bytes bytes = Tag(library.flags) + UInt(3) + UInt(1) + Name({library.url}) + String("") +
                UInt(0) + UInt(0) + UInt(0) + UInt(library.imports.size());
  for (const std::string& url : library.imports) {
    bytes += Position(0) + Tag(0) + UInt(0) + Name({url}) + String("") + UInt(0);
  }
  Bytes classes;
  for (const Class& klass : library.classes) {
    classes += U32(offset + bytes.size());
    bytes += ClassBytes(library.url, klass, offset + bytes.size());
  }
  classes += U32(offset + bytes.size()) + U32(library.classes.size());
  bytes += UInt(0) + UInt(0);  // extensions
  bytes += UInt(library.fields.size());
  for (const Field& field : library.fields) {
    bytes += FieldBytes({library.url}, field, offset + bytes.size());
  }
  Bytes procedures;
  for (const Procedure& procedure : library.procedures) {
    procedures += U32(offset + bytes.size());
    bytes += ProcedureBytes({library.url}, procedure, offset + bytes.size());
  }
  procedures += U32(offset + bytes.size()) + U32(library.procedures.size());
  bytes += UInt(library.used_scripts.size());
  for (int script : library.used_scripts) bytes += UInt(script);
  return bytes + classes + procedures;
}

// ---- The file -------------------------------------------------------------------------------

std::string PlainKernel::Build() {
  std::string kernel = U32(0x90ABCDEF) + U32(106) + "0000000000";
  std::vector<uint32_t> offsets;
  for (const LibraryNode& library : libraries_) {
    offsets.push_back(kernel.size());
    kernel += LibraryBytes(library, kernel.size());
  }
  offsets.push_back(kernel.size());

  const uint32_t sources = kernel.size();
  kernel += U32(scripts.size());
  Bytes source_offsets;
  for (const std::string& url : scripts) {
    source_offsets += U32(kernel.size() - sources);
    const Bytes text = UInt(url.size()) + url;
    kernel += text + UInt(0) + (has_lines ? UInt(2) + UInt(0) + UInt(4) : UInt(0)) + text;
  }
  kernel += source_offsets;
  const uint32_t constants = kernel.size();
  kernel += constants_ + constant_offsets_ + U32(constant_count_);
  const uint32_t names = kernel.size();
  kernel += UInt(names_.size()) + name_table_;

  const uint32_t payloads = kernel.size();
  kernel += payloads_;
  const uint32_t mappings = kernel.size();
  for (const auto& [tag, nodes] : metadata_) {
    String(tag);
    kernel += U32(strings_[tag]);
    for (const auto& [node, payload] : nodes) kernel += U32(node) + U32(payload);
    kernel += U32(nodes.size());
  }
  kernel += U32(metadata_.size());
  const uint32_t strings = kernel.size();
  kernel += UInt(string_order_.size());
  uint32_t end = 0;
  for (const std::string& text : string_order_) kernel += UInt(end += text.size());
  for (const std::string& text : string_order_) kernel += text;

  const uint32_t index = kernel.size();
  for (uint32_t word :
       {sources, constants, constants, names, payloads, mappings, strings, index, 0u, 0u}) {
    kernel += U32(word);
  }
  for (uint32_t offset : offsets) kernel += U32(offset);
  kernel += U32(libraries_.size());
  return kernel + U32(kernel.size() + 4);
}
