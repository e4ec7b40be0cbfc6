// Writes kernels with bytecode, as a compiler would. It follows the format alone and shares no code
// with the readers, so that a mistake has to be made twice to go unseen.
//
//   KernelAssembler k;
//   auto& greet = k.Library("package:app/extra.dart").Function("greet");
//   greet.code.Entry(0).CheckStack(0).PushConstant(k.String("new")).ReturnTOS();
//   const std::string kernel = k.Build();
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <string>
#include <vector>

using Bytes = std::string;

Bytes UInt(uint32_t number);
// Seven bits go into a byte, the lowest first, and the top bit is set while more bytes follow. Bit
// 6 of the last byte is the sign, so -64 fits into one byte, 0x40, while 64 takes two, 0xC0 0x00.
Bytes SLEB128(int64_t number);
Bytes U32(uint32_t number);

class KernelAssembler;

// What stands in a function's pool, and how many slots it takes.
struct PoolEntry {
  Bytes bytes;
  int slots = 1;
};

// Instructions are appended to bytes at once, so its size is the position of the next one. Labels,
// try blocks and source positions are noted beside it with that size, which is why the calls have
// to come in the order of the code. Instructions that take a pool entry also need pool_, which
// FunctionSpec sets.
class CodeAssembler {
 public:
  // A place to jump to, before or after it is bound.
  struct Label {
    // An index into labels_ of the assembler that made it. Another assembler would take it for a
    // label of its own.
    int number;
  };
  // A label starts as -1, not yet bound. The first gets the number 0, the second 1.
  Label NewLabel() {
    labels_.push_back(-1);
    return {static_cast<int>(labels_.size()) - 1};
  }
  // The label then stands for the current end of the code, where the next instruction begins.
  // Nothing is emitted, and binding it again moves it.
  CodeAssembler& Bind(Label label) {
    labels_[label.number] = static_cast<int>(bytes.size());
    return *this;
  }

  int Constant(const PoolEntry& entry);  // its index

// The letters name the operands: A and F are single bytes, D and E unsigned numbers that can
// widen, X and Y signed ones, K an entry of the pool, C such an entry with a byte behind it, T a
// label.
#define I0(name, number) \
  CodeAssembler& name() { return Emit(number, ""); }
// There is no wider form, so the operand has to lie between 0 and 255. CheckStack(256) would write
// 0.
#define IA(name, number) \
  CodeAssembler& name(int a) { return Emit(number, Byte(a)); }
#define ID(name, number) \
  CodeAssembler& name(int d) { return EmitWidening(number, "", d, false, ""); }
// Signed, since Push reaches parameters with negative numbers, such as -5 for the last one.
#define IX(name, number) \
  CodeAssembler& name(int x) { return EmitWidening(number, "", x, true, ""); }
#define IAE(name, number) \
  CodeAssembler& name(int a, int e) { return EmitWidening(number, Byte(a), e, false, ""); }
#define IAY(name, number) \
  CodeAssembler& name(int a, int y) { return EmitWidening(number, Byte(a), y, true, ""); }
#define IDF(name, number) \
  CodeAssembler& name(int d, int f) { return EmitWidening(number, "", d, false, Byte(f)); }
// Gives two methods: PushConstant(entry) asks for the entry's index first, while PushConstantAt(d)
// takes an index that is known already and leaves the pool alone.
#define IK(name, number)                                                            \
  CodeAssembler& name(const PoolEntry& entry) { return name##At(Constant(entry)); } \
  CodeAssembler& name##At(int d) { return EmitWidening(number, "", d, false, ""); }
// The index can widen, but the number of arguments behind it has a single byte.
#define IC(name, number)                                              \
  CodeAssembler& name(const PoolEntry& entry, int f) {                \
    return EmitWidening(number, "", Constant(entry), false, Byte(f)); \
  }
#define IT(name, number) \
  CodeAssembler& name(Label target) { return EmitJump(number, target); }

  // clang-format off
  IK(AllocateRecord, 70) IK(RecordGet, 72) IA(Suspend, 75) IT(JumpIfInitialized, 76)
  I0(PushUninitializedSentinel, 78) I0(Trap, 79) ID(Entry, 80) IAE(EntryFixed, 82)
  IAE(LoadConstant, 86) ID(Frame, 88) IAE(CheckFunctionTypeArgs, 90) IA(CheckStack, 92)
  IK(Allocate, 96) I0(AllocateT, 98) I0(CreateArrayTOS, 99) IK(AllocateClosure, 100)
  IAE(AllocateContext, 102) IAE(CloneContext, 104) I0(LoadContextParent, 106)
  I0(StoreContextParent, 107) IAE(LoadContextVar, 108) IAE(StoreContextVar, 112)
  IK(PushConstant, 114) I0(PushTrue, 118) I0(PushFalse, 119) IX(PushInt, 120) I0(PushNull, 126)
  I0(Drop1, 127) IX(Push, 128) IX(PopLocal, 136) IK(LoadStatic, 138) IX(StoreLocal, 140)
  IK(LoadFieldTOS, 142) IK(StoreFieldTOS, 144) I0(StoreIndexedTOS, 146) IK(InitLateField, 148)
  IK(StoreStaticTOS, 150) IT(Jump, 152) IT(JumpIfNotZeroTypeArgs, 156) IT(JumpIfEqStrict, 158)
  IT(JumpIfNeStrict, 160) IT(JumpIfTrue, 162) IT(JumpIfFalse, 164) IT(JumpIfNull, 166)
  IT(JumpIfNotNull, 168) IC(DirectCall, 170) IC(InterfaceCall, 174) IC(UncheckedClosureCall, 180)
  IC(DynamicCall, 184) IK(NativeCall, 186) I0(ReturnTOS, 188) IA(SuspendableReturnTOS, 189)
  IAE(AssertAssignableAt, 190) IA(AssertBoolean, 194) I0(AssertSubtype, 195)
  IK(LoadTypeArgumentsField, 196) IK(InstantiateType, 198) IA(Throw, 206) IA(SetFrame, 207)
  IAY(MoveSpecial, 208) I0(BooleanNegateTOS, 210) I0(EqualsNull, 211) IK(NullCheck, 212)
  I0(NegateInt, 214) I0(AddInt, 215) I0(SubInt, 216) I0(MulInt, 217) I0(TruncDivInt, 218)
  I0(ModInt, 219) I0(ShlInt, 223) I0(ShrInt, 224) I0(CompareIntEq, 225) I0(CompareIntGt, 226)
  I0(CompareIntLt, 227) I0(CompareIntLe, 229) I0(AddDouble, 231)
#undef I0
#undef IA
#undef ID
#undef IX
#undef IAE
#undef IAY
#undef IDF
#undef IK
#undef IC
#undef IT
      // clang-format on

      CodeAssembler& EntryOptional(int fixed, int optional, int named) {
    // Three operands of one byte each. They go through Emit, so always_wide has no effect on them.
    return Emit(84, Byte(fixed) + Byte(optional) + Byte(named));
  }
  CodeAssembler& EntrySuspendableOptional(int fixed, int optional, int named) {
    return Emit(85, Byte(fixed) + Byte(optional) + Byte(named));
  }
  // The instruction refers to a pool entry that is a mere tag without payload. Its index becomes
  // the second operand.
  CodeAssembler& AssertAssignable(int a) { return AssertAssignableAt(a, Constant({"\x16", 1})); }

  // From here on until End, exceptions go to the handler.
  void Try(Label handler) { tries_.push_back({static_cast<int>(bytes.size()), -1, handler}); }
  // Ends the block begun last, so one block has to end before the next begins, and there must have
  // been a Try.
  void EndTry() { tries_.back().end = static_cast<int>(bytes.size()); }
  // The next instruction's position in the script.
  CodeAssembler& Position(int position) {
    positions_.push_back({static_cast<int>(bytes.size()), position});
    return *this;
  }

  Bytes bytes;
  bool always_wide = false;  // also operands that would fit a byte

 private:
  friend class KernelAssembler;
  // Its constructor and its Closure set pool_.
  friend struct FunctionSpec;
  struct TryBlock {
    int start;
    // -1 until EndTry, then the position just behind the last instruction covered.
    int end;
    Label handler;
  };
  // Kept because a label may be bound after the jump to it, when the distance is not known yet.
  struct OpenJump {
    int at;
    Label target;
  };
  struct SourcePosition {
    int pc;
    int position;
  };

  // Keeps the low eight bits: -1 becomes 0xFF and 256 becomes 0. The length is given explicitly,
  // so a zero byte is kept like any other.
  static Bytes Byte(int value) { return Bytes(1, static_cast<char>(value)); }
  CodeAssembler& Emit(int opcode, const Bytes& operands) {
    bytes += Byte(opcode) + operands;
    return *this;
  }
  // Only value can change its width. The operands before and behind it arrive encoded.
  CodeAssembler& EmitWidening(int opcode, const Bytes& before, int value, bool is_signed,
                              const Bytes& behind);
  CodeAssembler& EmitJump(int opcode, Label target);
  // Has to wait until the labels that jumps use are bound, since an unbound one still holds -1.
  void ResolveJumps();
  Bytes ExceptionsTable() const;
  Bytes Positions() const;

  std::vector<int> labels_;
  std::vector<OpenJump> jumps_;
  std::vector<TryBlock> tries_;
  std::vector<SourcePosition> positions_;
  // Points into the FunctionSpec around the code. A copy of that FunctionSpec would go on writing
  // to the pool of the first one, so specs are made in place and handed out by reference.
  std::vector<PoolEntry>* pool_ = nullptr;  // the function's; closures share it
};

struct Parameter {
  std::string name;
  Bytes type;
};

struct TypeParameterSpec {
  std::string name;
  Bytes bound;
};

struct SignatureSpec {
  std::vector<TypeParameterSpec> type_parameters;
  std::vector<Parameter> parameters;
  // With two parameters and 1 here, the second is optional.
  int required = -1;  // the rest is optional; -1: all
  bool named = false;
  Bytes result;  // dynamic if empty
};

struct ClosureSpec {
  std::string name = "<anonymous closure>";
  SignatureSpec signature;
  uint32_t flags = 0;
  // Has no pool until FunctionSpec::Closure gives it one, so closures whose code uses pool entries
  // have to be made there.
  CodeAssembler code;
};

struct FunctionSpec {
  explicit FunctionSpec(KernelAssembler& kernel) : kernel(kernel) { code.pool_ = &pool; }
  Bytes name;
  SignatureSpec signature;
  uint32_t flags = 0;  // of the declaration
  std::string native_name;
  Bytes annotations;
  Bytes parameter_flags;  // of the code
  CodeAssembler code;
  // A deque leaves its elements in place when it grows at the end, so the references from Closure
  // stay valid.
  std::deque<ClosureSpec> closures;
  std::vector<PoolEntry> pool;
  KernelAssembler& kernel;

  ClosureSpec& Closure() {
    closures.emplace_back().code.pool_ = &pool;
    return closures.back();
  }

  enum Flag : uint32_t {
    kConstructor = 1 << 0,
    kGetter = 1 << 1,
    kFactory = 1 << 3,
    kStatic = 1 << 4,
    kAbstract = 1 << 5,
    kConst = 1 << 6,
    kAsync = 1 << 12,
    kNative = 1 << 17,
    kExternal = 1 << 18,
    kReloadMark = 1 << 26,
  };
};

struct FieldSpec {
  std::string name;
  Bytes type;
  Bytes value;  // null if empty
  // Field fills name, type, value and flags by their place in the struct. A member put in front of
  // one of them would shift the values.
  uint32_t flags = 0;
  // These are not the bits of FunctionSpec::Flag, even where names agree: kConst is 1 << 5 here
  // but 1 << 6 there, which means kFinal for a field.
  enum Flag : uint32_t {
    kNontrivialInitializer = 1 << 0,
    kStatic = 1 << 4,
    kConst = 1 << 5,
    kFinal = 1 << 6,
    kLate = 1 << 15,
    kInitializer = 1 << 17,
    kReloadMark = 1 << 18,
  };
  // Not owned, so the function has to stay alive as long as the field refers to it.
  FunctionSpec* initializer = nullptr;
  int position = -1;
};

struct ClassSpec {
  ClassSpec(KernelAssembler& kernel, std::string name) : kernel(kernel), name(std::move(name)) {}
  KernelAssembler& kernel;
  std::string name;
  Bytes super_type;  // Object if empty
  std::vector<Bytes> interfaces;
  std::vector<TypeParameterSpec> type_parameters;
  uint32_t flags = 0;  // 1 abstract, 2 enum
  std::deque<FieldSpec> fields;
  std::deque<FunctionSpec> functions;

  FieldSpec& Field(std::string name, Bytes type = {}, uint32_t flags = 0, Bytes value = {}) {
    return fields.emplace_back(
        FieldSpec{std::move(name), std::move(type), std::move(value), flags});
  }
  FunctionSpec& Method(const std::string& name, uint32_t flags = 0);
};

struct LibrarySpec {
  LibrarySpec(KernelAssembler& kernel, std::string url)
      : kernel(kernel), url(std::move(url)), top_level(kernel, "") {}
  KernelAssembler& kernel;
  std::string url;
  // Holds the functions and variables that stand outside of classes. Its empty name is the one by
  // which FunctionOf refers to it.
  ClassSpec top_level;
  std::deque<ClassSpec> classes;

  FunctionSpec& Function(const std::string& name, std::vector<Parameter> parameters = {});
  // Flags that are set later have to be added with |=, or the variable stops being static.
  FieldSpec& Variable(std::string name, Bytes type = {}, Bytes value = {}) {
    return top_level.Field(std::move(name), std::move(type), FieldSpec::kStatic, std::move(value));
  }
  // Adds a class without looking for one of the same name, so two calls give two classes.
  ClassSpec& Class(std::string name) { return classes.emplace_back(kernel, std::move(name)); }
};

// Collects libraries as specs that tests fill in through references, and turns them into one file
// in Build. The encoders below return plain bytes that are nested into each other: FunctionOf
// holds a class, which holds its library, which holds a name. Texts go through StringReference, so
// those bytes belong to the assembler that made them and mean nothing in the kernel of another.
class KernelAssembler {
 public:
  // Callers ask again for a URL they have used and expect the library they began, as tests do that
  // declare one function after another.
  LibrarySpec& Library(const std::string& url);

  // ---- Objects, encoded where they stand ----
  Bytes Null() const { return UInt(1); }
  Bytes Name(const std::string& text) { return Tagged(0x32, StringReference(text)); }
  // Names with an underscore are private to their library in Dart, so the library is a part of the
  // name.
  Bytes PrivateName(const std::string& library, const std::string& text) {
    return UInt(0x12) + LibraryOf(library) + StringReference(text);
  }
  Bytes LibraryOf(const std::string& url) { return UInt(2) + Name(url); }
  Bytes ClassOf(const std::string& library, const std::string& name) {
    return UInt(4) + LibraryOf(library) + Name(name);
  }
  // The first character decides: "_List" is written with its library, "List" without.
  Bytes CoreName(const std::string& text) {
    return text.starts_with('_') ? PrivateName("dart:core", text) : Name(text);
  }
  Bytes CoreClass(const std::string& name) {
    return UInt(4) + LibraryOf("dart:core") + CoreName(name);
  }
  // A function of the library itself has a class without a name.
  Bytes CoreFunction(const std::string& klass, const std::string& name) {
    return UInt(6) + CoreClass(klass) + CoreName(name);
  }
  Bytes CoreConstructor(const std::string& klass, const std::string& name) {
    return UInt(6 | 0x40) + CoreClass(klass) + CoreName(name);
  }
  // Functions, fields and constructors share one layout, the class and then the name. A bit in the
  // tag tells them apart: 6, 0x26 and 0x46.
  Bytes Member(const Bytes& klass, const std::string& name) { return UInt(6) + klass + Name(name); }
  Bytes FieldOf(const Bytes& klass, const std::string& name) {
    return UInt(6 | 0x20) + klass + Name(name);
  }
  Bytes ConstructorOf(const Bytes& klass, const std::string& name) {
    return UInt(6 | 0x40) + klass + Name(name);
  }
  Bytes FunctionOf(const std::string& library, const std::string& name) {
    return Member(ClassOf(library, ""), name);
  }
  Bytes List(const std::vector<Bytes>& elements);
  Bytes TypeArguments(const std::vector<Bytes>& types);
  // The count includes the receiver: a product of two numbers is a dynamic call with
  // Descriptor(2).
  Bytes Descriptor(int count, const std::vector<std::string>& names = {}, int type_arguments = 0);
  // The kind lies above the low five bits. A string gives 24 | 11 << 5 = 376, too much for one
  // byte, hence UInt.
  Bytes ConstantOf(int tag, const Bytes& payload) { return UInt(24 | tag << 5) + payload; }
  // Types; nullability 1: nullable.
  Bytes TypeOf(int tag, const Bytes& payload, int nullability = 0) {
    // The tag has four bits before nullability begins, so it must stay below 16. A nullable simple
    // type gives 30 | 4 << 5 | 1 << 9 = 670.
    return UInt(30 | tag << 5 | nullability << 9) + payload;
  }
  Bytes Dynamic() { return TypeOf(1, ""); }
  Bytes SimpleType(const Bytes& klass, int nullability = 0) {
    return TypeOf(4, klass, nullability);
  }
  Bytes Core(const std::string& name, int nullability = 0) {
    return SimpleType(CoreClass(name), nullability);
  }
  Bytes Generic(const Bytes& klass, const std::vector<Bytes>& arguments) {
    return TypeOf(6, klass + TypeArguments(arguments));
  }
  Bytes TypeParameter(const Bytes& parent, int index) { return TypeOf(5, parent + UInt(index)); }
  // Moves an object into the table and gives the reference to it.
  Bytes Shared(const Bytes& object);

  // ---- Entries of pools ----
  static Bytes Tagged(int tag, const Bytes& payload) {
    // The tag is one raw byte here, unlike the tags above that go through UInt.
    return Bytes(1, static_cast<char>(tag)).append(payload);
  }
  PoolEntry Object(const Bytes& object) { return {Tagged(0x01, object), 1}; }
  PoolEntry String(const std::string& text) {
    return Object(ConstantOf(11, StringReference(text)));
  }
  PoolEntry Int(int64_t number) { return Object(ConstantOf(2, SLEB128(number))); }
  PoolEntry Double(double number);
  PoolEntry InstanceField(const Bytes& field) { return {Tagged(0x0A, field), 2}; }
  PoolEntry Direct(const Bytes& function, const Bytes& descriptor) {
    return {Tagged(0x1C, function + descriptor), 2};
  }
  PoolEntry Interface(const Bytes& function, const Bytes& descriptor) {
    return {Tagged(0x1D, function + descriptor), 2};
  }
  // Holds a selector and no class, as the receiver decides at run time. Dynamic without arguments
  // is something else, the type.
  PoolEntry Dynamic(const std::string& selector, const Bytes& descriptor) {
    return {Tagged(0x1F, Name(selector) + descriptor), 2};
  }
  PoolEntry Native(const std::string& name) { return {Tagged(0x15, StringReference(name)), 1}; }
  // A closure of the function, with what its code refers to inside.
  PoolEntry ClosureFunction(int index) { return {Tagged(0x13, UInt(index)) + Bytes(1, '\x14'), 2}; }

  std::string Build();

  // Changes to what is told about the file.
  uint32_t version = 29;
  uint32_t magic = 0x44424332;
  bool has_bytecode = true;
  std::vector<int> line_starts;  // of every script

 private:
  friend class CodeAssembler;
  Bytes StringReference(const std::string& text);
  Bytes Signature(const SignatureSpec& signature, bool in_declaration);
  Bytes TypeParameters(const std::vector<TypeParameterSpec>& parameters);
  uint32_t AddCode(FunctionSpec& function);
  Bytes FunctionDeclaration(FunctionSpec& function);
  Bytes FieldDeclaration(const FieldSpec& field);
  uint32_t AddClass(LibrarySpec& library, ClassSpec& klass);
  Bytes Script(const std::string& url);

  // A deque, because callers keep a LibrarySpec& while they add further libraries.
  std::deque<LibrarySpec> libraries_;
  std::map<std::string, int> strings_;
  std::vector<std::string> string_order_;
  std::vector<Bytes> shared_;
  // Sections of the component.
  Bytes classes_, members_, codes_, positions_, source_files_, line_starts_, annotations_;
};
