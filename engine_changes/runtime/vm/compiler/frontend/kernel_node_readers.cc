#include "engine_changes/runtime/vm/compiler/frontend/kernel_node_readers.h"

#include "engine/vm/exceptions.h"
#include "engine/vm/vm_entry.h"
#include "engine_changes/runtime/vm/bytecode.h"

namespace vm::kernel {

const char* TagName(int tag) {
  switch (tag) {
#define NAME(name) \
  case k##name:    \
    return #name;
    NAME(InvalidInitializer)
    NAME(FieldInitializer)
    NAME(SuperInitializer)
    NAME(RedirectingInitializer)
    NAME(LocalInitializer)
    NAME(AssertInitializer)
    NAME(PositiveIntLiteral)
    NAME(NegativeIntLiteral)
    NAME(BigIntLiteral)
    NAME(ConstantExpression)
    NAME(InvalidType)
    NAME(DynamicType)
    NAME(VoidType)
    NAME(InterfaceType)
    NAME(FunctionType)
    NAME(TypeParameterType)
    NAME(SimpleInterfaceType)
    NAME(SimpleFunctionType)
    NAME(NeverType)
    NAME(IntersectionType)
    NAME(RecordType)
    NAME(ExtensionType)
    NAME(FutureOrType)
    NAME(NullType)
    NAME(SpecializedIntLiteral)
#undef NAME
    default:
      return "Unknown";
  }
}

// ---- Errors ---------------------------------------------------------------------------------

void KernelReaderHelper::ReportError(const std::string& text) const {
  auto* scripts = As<Array>(names_.info().scripts);
  const Script* script = scripts && script_id_ >= 0 && script_id_ < scripts->length()
                             ? As<Script>(scripts->data()[script_id_])
                             : nullptr;
  RaiseCompilationError(script ? PositionText(*script, position_) + ": " + text : text);
}

void KernelReaderHelper::ReportUnexpectedTag(const char* variant, int tag) {
  ReportError("Unexpected tag " + std::to_string(tag) + " (" + TagName(tag) + ") in ?, expected " +
              variant);
}

// ---- What stands for itself -----------------------------------------------------------------

// The upper tags leave three bits for a small number.
int KernelReaderHelper::ReadTag(int* payload) {
  constexpr int kFirstSpecialized = 224;
  const int tag = ReadByte();
  if (tag < kFirstSpecialized) return tag;
  if (payload) *payload = tag & 7;
  return tag & ~7;
}

int32_t KernelReaderHelper::ReadPosition() {
  const int32_t position = Reader::ReadPosition();
  RecordTokenPosition(position);
  return position;
}

Value KernelReaderHelper::ReadStringReference() {
  return names_.ManglePrivateName(nullptr, names_.StringAt(ReadUInt()));
}

Value KernelReaderHelper::ReadNameAsFieldName() {
  const std::string name = names_.StringAt(ReadUInt());
  const Library* library =
      name.starts_with('_') ? names_.LookupLibraryByKernelLibrary(ReadReference()) : nullptr;
  return names_.ManglePrivateName(library, name);
}

bool KernelReaderHelper::ReadNullability() {
  const uint8_t nullability = ReadByte();  // non-nullable, nullable, undetermined, legacy
  if (nullability > 3) KernelFatal(kUnreachableCode);
  return nullability & 1;
}

int64_t KernelReaderHelper::ReadIntegerLiteral(int tag, int payload) {
  ReadPosition();
  switch (tag) {
    case kPositiveIntLiteral:
      return ReadUInt();
    case kNegativeIntLiteral:
      return -int64_t{ReadUInt()};
    case kSpecializedIntLiteral:
      return payload - 3;
    default:
      break;
  }
  const std::string text = names_.StringAt(ReadUInt());
  char* end = nullptr;
  errno = 0;
  const bool is_hexadecimal = text.find('x') != std::string::npos;
  // Hexadecimal numbers tell all 64 bits.
  const int64_t number = is_hexadecimal
                             ? static_cast<int64_t>(std::strtoull(text.c_str(), &end, 16))
                             : std::strtoll(text.c_str(), &end, 10);
  if (text.empty() || *end != '\0' || errno == ERANGE) {
    ReportError("\"" + text + "\" isn't an integer of 64 bits.");
  }
  return number;
}

// ---- What is passed over --------------------------------------------------------------------

template <typename Node>
void KernelReaderHelper::SkipList() {
  for (uint32_t left = ReadCount(); left > 0; --left) NodeHelper<Node>(*this).Finish();
}

int64_t KernelReaderHelper::Read(Part part) {
  const auto skip_option = [&](Part inner) {
    if (!ReadOption()) return int64_t{-1};
    Read(inner);
    return int64_t{1};
  };
  switch (part) {
    case Part::kTag:
      return ReadTag();
    case Part::kByte:
      return ReadByte();
    case Part::kUInt:
      return ReadUInt();
    case Part::kPosition:
      return ReadPosition();
    case Part::kSource: {
      const int64_t source = ReadUInt();
      set_current_script_id(source);
      return source;
    }
    case Part::kReference:
      return ReadReference();
    case Part::kName:
      if (names_.StringAt(ReadUInt()).starts_with('_')) ReadUInt();
      return 0;
    case Part::kAnnotations: {
      const uint32_t count = ReadCount();
      for (uint32_t i = 0; i < count; ++i) SkipExpression();
      return count;
    }
    case Part::kType:
      SkipDartType();
      return 1;
    case Part::kOptionalType:
      return skip_option(Part::kType);
    case Part::kTypes:
      SkipListOfDartTypes();
      return 0;
    case Part::kTypeParameters:
      SkipList<TypeParameterNode>();
      return 0;
    case Part::kOptionalExpression:
      if (!ReadOption()) return -1;
      SkipExpression();
      return 1;
    case Part::kVariables:
      SkipList<VariableNode>();
      return 0;
    case Part::kOptionalRedirection:
      if (!ReadOption()) return -1;
      ReadReference();
      skip_option(Part::kTypes);
      return skip_option(Part::kUInt);
    case Part::kOptionalStatement:
      if (ReadOption()) ReportUnexpectedTag("statement", ReadTag());
      return -1;
    case Part::kFunction:
      FunctionNodeHelper(*this).Finish();
      return 1;
    case Part::kInitializers:
      for (uint32_t left = ReadCount(); left > 0; --left) SkipInitializer();
      return 0;
    case Part::kProblems:
      for (uint32_t left = ReadCount(); left > 0; --left) ReadBytes(ReadUInt());
      return 0;
    case Part::kDependencies:
      SkipList<DependencyNode>();
      return 0;
    case Part::kCombinators:
      for (uint32_t left = ReadCount(); left > 0; --left) {
        ReadByte();
        for (uint32_t names = ReadCount(); names > 0; --names) ReadUInt();
      }
      return 0;
    case Part::kMembers:
      break;
  }
  return 0;
}

void KernelReaderHelper::SkipListOfDartTypes() {
  for (uint32_t left = ReadCount(); left > 0; --left) SkipDartType();
}

void KernelReaderHelper::SkipDartType() {
  CheckNativeStack();
  const auto skip_named = [&] {
    for (uint32_t left = ReadCount(); left > 0; --left) {
      ReadUInt();
      SkipDartType();
      ReadByte();
    }
  };
  switch (const int tag = ReadTag()) {
    case kInvalidType:
    case kDynamicType:
    case kVoidType:
    case kNullType:
      return;
    case kNeverType:
      ReadNullability();
      return;
    case kInterfaceType:
      ReadNullability();
      ReadReference();
      return SkipListOfDartTypes();
    case kSimpleInterfaceType:
    case kTypeParameterType:
      ReadNullability();
      ReadUInt();
      return;
    case kFunctionType:
      ReadNullability();
      SkipList<TypeParameterNode>();
      ReadUInt();
      ReadUInt();
      SkipListOfDartTypes();
      skip_named();
      return SkipDartType();
    case kSimpleFunctionType:
      ReadNullability();
      SkipListOfDartTypes();
      return SkipDartType();
    case kIntersectionType:
      SkipDartType();
      return SkipDartType();
    case kRecordType:
      ReadNullability();
      SkipListOfDartTypes();
      return skip_named();
    case kExtensionType:
      ReadNullability();
      ReadReference();
      SkipListOfDartTypes();
      return SkipDartType();
    case kFutureOrType:
      ReadNullability();
      return SkipDartType();
    default:
      ReportUnexpectedTag("type", tag);
  }
}

void KernelReaderHelper::SkipExpression() {
  int payload = 0;
  switch (const int tag = ReadTag(&payload)) {
    case kPositiveIntLiteral:
    case kNegativeIntLiteral:
    case kBigIntLiteral:
    case kConstantExpression:
      ReadPosition();
      ReadUInt();
      return;
    case kSpecializedIntLiteral:
      ReadPosition();
      return;
    default:
      ReportUnexpectedTag("expression", tag);
  }
}

void KernelReaderHelper::SkipArguments() {
  ReadUInt();
  SkipListOfDartTypes();
  for (uint32_t left = ReadCount(); left > 0; --left) SkipExpression();
  for (uint32_t left = ReadCount(); left > 0; --left) {
    ReadUInt();
    SkipExpression();
  }
}

void KernelReaderHelper::SkipInitializer() {
  switch (const int tag = ReadTag()) {
    case kInvalidInitializer:
      return;
    case kFieldInitializer:
      ReadReference();
      return SkipExpression();
    case kSuperInitializer:
    case kRedirectingInitializer:
      ReadPosition();
      ReadReference();
      return SkipArguments();
    case kLocalInitializer:
      return VariableDeclarationHelper(*this).Finish();
    case kAssertInitializer:
      ReportUnexpectedTag("statement", ReadTag());
    default:
      ReportUnexpectedTag("initializer", tag);
  }
}

// ---- Metadata -------------------------------------------------------------------------------

// The section ends with the number of tags. Each tag lies in front of its pairs of a node and a
// payload, and their number behind them.
MetadataHelper::MetadataHelper(const TranslationHelper& names, std::string_view tag)
    : mappings_(names.info().metadata_mappings) {
  int64_t at = mappings_.size() - 4;
  if (at < 0) return;
  for (uint32_t left = mappings_.UInt32At(at); left > 0; --left) {
    const int64_t count = mappings_.UInt32At(at -= 4);
    const int64_t first = at -= 8 * count;
    const uint32_t name = mappings_.UInt32At(at -= 4);
    if (count == 0 || names.StringAt(name) != tag) continue;
    first_ = first;
    count_ = last_index_ = count;
    return;
  }
}

int64_t MetadataHelper::GetNextMetadataPayloadOffset(int64_t node_offset) {
  if (node_offset < last_node_) {
    int64_t end = last_index_;
    for (last_index_ = 0; last_index_ < end;) {
      const int64_t middle = last_index_ + (end - last_index_) / 2;
      if (NodeAt(middle) < node_offset) {
        last_index_ = middle + 1;
      } else {
        end = middle;
      }
    }
  }
  last_node_ = node_offset;
  while (last_index_ < count_ && NodeAt(last_index_) < node_offset) ++last_index_;
  if (last_index_ == count_ || NodeAt(last_index_) != node_offset) return -1;
  return mappings_.UInt32At(first_ + 8 * last_index_ + 4);
}

InferredType InferredTypeMetadataHelper::GetInferredType(int64_t node_offset) {
  enum Flag : uint8_t { kNullable = 1 };  // others tell of a constant value, which is left alone
  const int64_t payload = GetNextMetadataPayloadOffset(node_offset);
  if (payload < 0) return {};
  KernelReaderHelper reader(names_, names_.info().metadata_payloads, payload);
  const int64_t reference = reader.ReadReference();
  const Class* klass = reference < 0 ? nullptr : names_.LookupClassByKernelClass(reference, false);
  if (klass && klass->id == kClosureClass) klass = nullptr;
  return {klass, (reader.ReadByte() & kNullable) != 0};
}

}  // namespace vm::kernel
