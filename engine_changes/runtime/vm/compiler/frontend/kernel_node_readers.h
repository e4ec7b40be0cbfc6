// Reads the declarations of a kernel without bytecode.
//
// Every node is a row of parts in a fixed order. A helper reads them forward, keeps the numbers and
// remembers where the others lie:
//
//   ClassHelper node(reader);
//   node.ReadUntilExcluding(ClassNode::kTypeParameters);
//   if (node[ClassNode::kFlags] & 1) ...
//
// Whoever reads a part by himself says so with SetNext. Of expressions only literals and constants
// are known, of statements none: functions need a compiler, and there is none here.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "engine_changes/runtime/vm/compiler/frontend/kernel_translation_helper.h"
#include "engine_changes/runtime/vm/kernel_binary.h"

namespace vm::kernel {

// ---- Nodes ----------------------------------------------------------------------------------

enum class Part : uint8_t {
  kTag,
  kByte,
  kUInt,
  kPosition,
  kSource,     // an index of the scripts
  kReference,  // a canonical name; -1: none
  kName,
  kAnnotations,
  kType,
  kOptionalType,
  kTypes,
  kTypeParameters,
  kOptionalExpression,
  kVariables,
  kOptionalRedirection,
  kOptionalStatement,
  kFunction,
  kInitializers,
  kProblems,
  kDependencies,
  kCombinators,
  kMembers,  // lies where an index says
};

struct FunctionNode {
  enum : int {
    kTag,
    kPosition,
    kEndPosition,
    kAsyncMarker,
    kDartAsyncMarker,
    kTypeParameters,
    kParameterCount,
    kRequiredCount,
    kPositionalParameters,
    kNamedParameters,
    kReturnType,
    kFutureValueType,
    kRedirection,
    kBody,
    kEnd,
  };
  static constexpr Part kParts[] = {Part::kTag,
                                    Part::kPosition,
                                    Part::kPosition,
                                    Part::kByte,
                                    Part::kByte,
                                    Part::kTypeParameters,
                                    Part::kUInt,
                                    Part::kUInt,
                                    Part::kVariables,
                                    Part::kVariables,
                                    Part::kType,
                                    Part::kOptionalType,
                                    Part::kOptionalRedirection,
                                    Part::kOptionalStatement};
};

struct TypeParameterNode {
  enum : int { kFlags, kAnnotations, kVariance, kName, kBound, kDefaultType, kEnd };
  static constexpr Part kParts[] = {Part::kByte, Part::kAnnotations, Part::kByte,
                                    Part::kUInt, Part::kType,        Part::kType};
};

struct VariableNode {
  enum : int { kPosition, kEqualsPosition, kAnnotations, kFlags, kName, kType, kInitializer, kEnd };
  static constexpr Part kParts[] = {
      Part::kPosition, Part::kPosition, Part::kAnnotations,       Part::kUInt,
      Part::kUInt,     Part::kType,     Part::kOptionalExpression};
};

struct FieldNode {
  enum : int {
    kTag,
    kReference,
    kGetter,
    kSetter,
    kSource,
    kPosition,
    kEndPosition,
    kFlags,
    kName,
    kAnnotations,
    kType,
    kInitializer,
    kEnd,
  };
  static constexpr Part kParts[] = {
      Part::kTag,    Part::kReference,   Part::kReference, Part::kReference,
      Part::kSource, Part::kPosition,    Part::kPosition,  Part::kUInt,
      Part::kName,   Part::kAnnotations, Part::kType,      Part::kOptionalExpression};
};

struct ProcedureNode {
  enum : int {
    kTag,
    kReference,
    kSource,
    kStartPosition,
    kPosition,
    kEndPosition,
    kKind,
    kStubKind,
    kFlags,
    kName,
    kAnnotations,
    kStubTarget,
    kSignatureType,
    kFunction,
    kEnd,
  };
  static constexpr Part kParts[] = {
      Part::kTag,         Part::kReference, Part::kSource,       Part::kPosition, Part::kPosition,
      Part::kPosition,    Part::kByte,      Part::kByte,         Part::kUInt,     Part::kName,
      Part::kAnnotations, Part::kReference, Part::kOptionalType, Part::kFunction};
};

struct ConstructorNode {
  enum : int {
    kTag,
    kReference,
    kSource,
    kStartPosition,
    kPosition,
    kEndPosition,
    kFlags,
    kName,
    kAnnotations,
    kFunction,
    kInitializers,
    kEnd,
  };
  static constexpr Part kParts[] = {Part::kTag,      Part::kReference,   Part::kSource,
                                    Part::kPosition, Part::kPosition,    Part::kPosition,
                                    Part::kByte,     Part::kName,        Part::kAnnotations,
                                    Part::kFunction, Part::kInitializers};
};

struct ClassNode {
  enum : int {
    kTag,
    kReference,
    kSource,
    kStartPosition,
    kPosition,
    kEndPosition,
    kFlags,
    kLoaderByte,  // for the loader alone; nothing asks for it yet
    kName,
    kAnnotations,
    kTypeParameters,
    kSuperclass,
    kMixin,
    kInterfaces,
    kFields,
    kEnd,
  };
  static constexpr Part kParts[] = {Part::kTag,          Part::kReference,      Part::kSource,
                                    Part::kPosition,     Part::kPosition,       Part::kPosition,
                                    Part::kUInt,         Part::kByte,           Part::kUInt,
                                    Part::kAnnotations,  Part::kTypeParameters, Part::kOptionalType,
                                    Part::kOptionalType, Part::kTypes,          Part::kMembers};
};

struct LibraryNode {
  enum : int {
    kFlags,
    kMajorVersion,
    kMinorVersion,
    kReference,
    kName,
    kSource,
    kProblems,
    kAnnotations,
    kDependencies,
    kEnd,
  };
  static constexpr Part kParts[] = {Part::kByte,      Part::kUInt,        Part::kUInt,
                                    Part::kReference, Part::kUInt,        Part::kSource,
                                    Part::kProblems,  Part::kAnnotations, Part::kDependencies};
};

struct DependencyNode {
  enum : int { kPosition, kFlags, kAnnotations, kTarget, kName, kCombinators, kEnd };
  static constexpr Part kParts[] = {Part::kPosition,  Part::kByte, Part::kAnnotations,
                                    Part::kReference, Part::kUInt, Part::kCombinators};
};

// ---- Reading --------------------------------------------------------------------------------

enum Tag : int {
  kFunctionNode = 3,
  kConstructor = 5,
  kProcedure = 6,
  kInvalidInitializer = 7,
  kFieldInitializer,
  kSuperInitializer,
  kRedirectingInitializer,
  kLocalInitializer,
  kAssertInitializer,
  kPositiveIntLiteral = 55,
  kNegativeIntLiteral,
  kBigIntLiteral,
  kConstantExpression,
  kInvalidType = 90,
  kDynamicType,
  kVoidType,
  kInterfaceType,
  kFunctionType,
  kTypeParameterType,
  kSimpleInterfaceType,
  kSimpleFunctionType,
  kNeverType,
  kIntersectionType,
  kRecordType,
  kExtensionType = 103,
  kFutureOrType = 107,
  kNullType = 152,
  kSpecializedIntLiteral = 240,
};
const char* TagName(int tag);  // "Unknown" for those that aren't known
constexpr bool IsIntegerLiteral(int tag) {
  return (tag >= kPositiveIntLiteral && tag <= kBigIntLiteral) || tag == kSpecializedIntLiteral;
}

class KernelReaderHelper : public Reader {
 public:
  // Reads the kernel itself, or its constants.
  KernelReaderHelper(const TranslationHelper& names, Value bytes, int64_t offset)
      : Reader(bytes, offset), names_(names) {}

  // What is being read: an error tells it.
  void set_current_script_id(int64_t id) { script_id_ = id; }
  void RecordTokenPosition(int64_t position) { position_ = position; }
  [[noreturn]] void ReportUnexpectedTag(const char* variant, int tag);
  [[noreturn]] void ReportError(const std::string& text) const;

  int ReadTag(int* payload = nullptr);
  int32_t ReadPosition();
  int64_t ReadReference() { return int64_t{ReadUInt()} - 1; }
  Value ReadStringReference();                       // as a symbol
  Value ReadNameAsFieldName();                       // with the key of its library if it is private
  bool ReadNullability();                            // whether null is a value of the type
  int64_t ReadIntegerLiteral(int tag, int payload);  // behind its tag
  bool ReadOption() { return ReadByte() != 0; }

  int64_t Read(Part part);  // what it is, how many there are, or -1
  void SkipDartType();
  void SkipListOfDartTypes();
  void SkipExpression();
  void SkipArguments();

  const TranslationHelper& names() const { return names_; }

 private:
  template <typename Node>
  void SkipList();
  void SkipInitializer();

  const TranslationHelper& names_;
  int64_t script_id_ = -1;
  int64_t position_ = -1;
};

template <typename Node>
class NodeHelper {
 public:
  explicit NodeHelper(KernelReaderHelper& reader) : reader_(reader) {
    static_assert(std::size(Node::kParts) == Node::kEnd);
  }

  // Reads nothing when the part lies behind already.
  void ReadUntilExcluding(int part) {
    for (; next_ < part; ++next_) {
      offsets_[next_] = reader_.offset();
      parts_[next_] = reader_.Read(Node::kParts[next_]);
    }
  }
  void SetNext(int part) { next_ = part; }
  void Finish() { ReadUntilExcluding(Node::kEnd); }

  int64_t operator[](int part) const { return parts_[part]; }
  int64_t OffsetOf(int part) const { return offsets_[part]; }

 private:
  KernelReaderHelper& reader_;
  int next_ = 0;
  std::array<int64_t, Node::kEnd> parts_{};
  std::array<int64_t, Node::kEnd> offsets_{};
};

using FunctionNodeHelper = NodeHelper<FunctionNode>;
using TypeParameterHelper = NodeHelper<TypeParameterNode>;
using VariableDeclarationHelper = NodeHelper<VariableNode>;
using FieldHelper = NodeHelper<FieldNode>;
using ProcedureHelper = NodeHelper<ProcedureNode>;
using ConstructorHelper = NodeHelper<ConstructorNode>;
using ClassHelper = NodeHelper<ClassNode>;
using LibraryHelper = NodeHelper<LibraryNode>;
using LibraryDependencyHelper = NodeHelper<DependencyNode>;

// ---- Metadata -------------------------------------------------------------------------------

// What a kernel says about its nodes beside them, under one tag.
class MetadataHelper {
 public:
  MetadataHelper(const TranslationHelper& names, std::string_view tag);

  // In the section of the payloads; -1 when it says nothing of the node. Asking for one node behind
  // the other takes one way through the table.
  int64_t GetNextMetadataPayloadOffset(int64_t node_offset);

 private:
  int64_t NodeAt(int64_t index) const { return mappings_.UInt32At(first_ + 8 * index); }

  const Reader mappings_;
  int64_t first_ = 0;
  int64_t count_ = 0;
  int64_t last_index_ = 0;
  int64_t last_node_ = INT64_MAX;  // so the first is searched for
};

struct InferredType {
  const Class* klass = nullptr;  // null: any
  bool is_nullable = true;
};

// What a compiler has found out about the values of a field or the results of a procedure. The
// machine itself relies on declared types alone.
class InferredTypeMetadataHelper : public MetadataHelper {
 public:
  explicit InferredTypeMetadataHelper(const TranslationHelper& names)
      : MetadataHelper(names, "vm.inferred-type.metadata"), names_(names) {}

  InferredType GetInferredType(int64_t node_offset);

 private:
  const TranslationHelper& names_;
};

}  // namespace vm::kernel
