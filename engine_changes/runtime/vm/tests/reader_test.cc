// Kernels as files: what is refused, and how objects and declarations are read.
#include <fstream>

#include "engine/vm/lib/list.h"
#include "engine/vm/lib/map.h"
#include "engine/vm/types.h"
#include "engine_changes/runtime/vm/bytecode.h"
#include "engine_changes/runtime/vm/compiler/assembler/disassembler_kbc.h"
#include "engine_changes/runtime/vm/compiler/frontend/bytecode_reader.h"
#include "engine_changes/runtime/vm/tests/bytecode_fixture.h"

using testing::HasSubstr;
using vm::kernel::Program;
using vm::kernel::Reader;

namespace {

using K = KernelAssembler;

std::string Decoded(std::string_view base64) {
  constexpr std::string_view kDigits =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string bytes;
  uint32_t bits = 0;
  int count = 0;
  for (char digit : base64) {
    if (digit == '=') break;
    bits = bits << 6 | static_cast<uint32_t>(kDigits.find(digit));
    if ((count += 6) >= 8) bytes += static_cast<char>(bits >> (count -= 8));
  }
  return bytes;
}

class ReaderTest : public BytecodeTest {
 protected:
  static vm::kernel::KernelLoader Loader(const std::string& kernel) {
    return vm::kernel::KernelLoader(group(), *Program::ReadFrom(BytesOf(kernel)));
  }
};

// greet, sum and fib, written by another hand than the assembler here.
TEST_F(ReaderTest, AKernelFromElsewhere) {
  std::ifstream file("tests/data/extra_kernel.base64");
  std::string text, line;
  while (std::getline(file, line)) text += line;
  const std::string kernel = Decoded(text);
  ASSERT_EQ(462u, kernel.size());
  const Dart_Handle extra = Load(kernel);
  EXPECT_EQ("new", Text(Call(extra, "greet")));
  EXPECT_EQ("5050", Text(Call(extra, "sum", {Int(100)})));
  EXPECT_EQ("610", Text(Call(extra, "fib", {Int(15)})));
}

TEST_F(ReaderTest, WhatIsNoKernelIsToldWhy) {
  K k;
  k.Library(kExtra);
  const std::string good = k.Build();
  const auto changed = [&](size_t at, std::string_view bytes) {
    std::string kernel = good;
    kernel.replace(at, bytes.size(), bytes);
    return kernel;
  };
  const std::pair<std::string, const char*> kCases[] = {
      {std::string(69, '\0'), "File size is too small to be a valid kernel file"},
      {std::string(70, '\0'), "Invalid magic identifier"},
      {changed(7, "\x69"), "Invalid kernel binary format version"},
      {changed(7, "\x6B"), "Invalid kernel binary format version"},
      {changed(8, "x"), "Invalid SDK hash"},
      {changed(good.size() - 4, std::string_view("\0\0\0\0", 4)),
       "Invalid kernel binary: Indicated size is invalid"},
      {changed(good.size() - 4, "\x7F"), "Invalid kernel binary: Indicated size is invalid"},
  };
  for (const auto& [kernel, message] : kCases) {
    const char* error = nullptr;
    EXPECT_EQ(nullptr, Program::ReadFrom(BytesOf(kernel), &error));
    EXPECT_STREQ(message, error);
  }
  const std::string two = good + good;
  EXPECT_FALSE(Program::ReadFrom(BytesOf(two))->single_program);
  EXPECT_EQ((std::vector<int64_t>{0, int64_t(good.size()), int64_t(two.size())}),
            vm::kernel::IndexPrograms(BytesOf(two)));
  // A main method that isn't there, by the largest number.
  EXPECT_TRUE(Dart_IsError(Load(changed(good.size() - 20, std::string_view("\x80\0\0\0", 4)))));
}

TEST_F(ReaderTest, TheComponentsHeader) {
  K plain;
  plain.has_bytecode = false;
  EXPECT_TRUE(Loader(plain.Build()).info().bytecode_component.IsNull());
  K empty;
  EXPECT_EQ(21, vm::To<vm::Array>(Loader(empty.Build()).info().bytecode_component).length());

  K old;
  old.version = 28;
  EXPECT_DEATH(Loader(old.Build()),
               "Unsupported Dart bytecode format version 28. This version of Dart VM supports "
               "bytecode format versions from 29 to 30.");
  K other;
  other.magic = 0x44424333;
  EXPECT_DEATH(Loader(other.Build()), "Unexpected Dart bytecode magic 44424333");
}

TEST_F(ReaderTest, LineStartsAreAsNarrowAsTheyCanBe) {
  for (const auto& [last, type] : {std::pair{65535, kDartUint16}, std::pair{65536, kDartUint32}}) {
    const std::string deltas = UInt(0) + UInt(last - 1) + UInt(1);
    Reader reader(BytesOf(deltas));
    const vm::Value starts = reader.ReadLineStartsData(group(), 3);
    EXPECT_EQ(type, vm::To<vm::TypedData>(starts).type());
    EXPECT_EQ(0, reader.left());
  }
}

// ---- Constants ------------------------------------------------------------------------------

TEST_F(ReaderTest, Constants) {
  K k;
  auto& library = k.Library(kExtra);
  FunctionSpec& f = library.Function("f");
  const Bytes seven = k.Shared(k.ConstantOf(2, SLEB128(7)));
  const auto integer = [&](int64_t n) { return k.ConstantOf(2, SLEB128(n)); };
  const Bytes map =
      k.ConstantOf(6, k.Core("int") + k.Core("int") + UInt(3) + integer(1) + integer(10) +
                          integer(2) + integer(20) + integer(3) + integer(30));
  const Bytes list = k.ConstantOf(4, k.Core("int") + UInt(2) + integer(5) + integer(6));
  const Bytes record =
      k.ConstantOf(12, UInt(1) + UInt(1) + k.Name("name") + integer(1) + integer(2));
  for (const Bytes& object : {seven, seven, map, map, list, list, record, record,
                              k.ConstantOf(9, k.Name("s")), integer(int64_t{1} << 62)}) {
    f.code.Constant(k.Object(object));
  }
  f.code.Entry(0).PushNull().ReturnTOS();
  ASSERT_EQ("null", Text(Call(Load(k), "f")));

  vm::Library& extra = vm::To<vm::Library>(vm::ValueOf(Dart_LookupLibrary(kExtra)));
  vm::Function& function =
      vm::To<vm::Function>(vm::ElementsOf(vm::To<vm::Class>(extra.top_level).functions)[0]);
  const vm::Value* pool =
      vm::To<vm::Array>(vm::To<vm::Bytecode>(function.bytecode).object_pool).data();
  EXPECT_EQ(vm::SmallInteger(7), pool[0]);
  EXPECT_EQ(vm::SmallInteger(7), pool[1]);
  for (int i : {2, 4, 6}) EXPECT_EQ(pool[i], pool[i + 1]) << i;
  const auto text = [&](int i) { return vm::ToText(pool[i], group().classes); };
  EXPECT_EQ("{1: 10, 2: 20, 3: 30}", text(2));
  EXPECT_EQ("[5, 6]", text(4));
  EXPECT_EQ("(1, name: 2)", text(6));
  EXPECT_EQ("Symbol(\"s\")", text(8));
  EXPECT_EQ("4611686018427387904", text(9));
  auto& collection = vm::To<vm::HashedCollection>(pool[2]);
  EXPECT_EQ(8, vm::To<vm::Array>(collection.data).length());
  EXPECT_EQ(6, vm::IntegerOf(collection.used_data));
  EXPECT_EQ(vm::SmallInteger(20), vm::Find(group(), collection, vm::SmallInteger(2))[1]);
}

// ---- The listing ----------------------------------------------------------------------------

TEST_F(ReaderTest, Instructions) {
  const std::pair<std::string, const char*> kCases[] = {
      {"\x50\x05", "Entry     \t#5"},
      {std::string("\x51\x05\x01\0\0", 5), "Entry_Wide\t#261"},
      {"\x80\x81", "Push      \tFP[-127]"},
      {"\x80\x05", "Push      \tr5"},
      {"\xD0\x01\xFB", "MoveSpecial\t#1, FP[-5]"},
      {std::string("\x54\x02\x01\0", 4), "EntryOptional\t#2, #1, #0"},
      {std::string("\x57\x03\x10\0\0\0", 6), "LoadConstant_Wide\tr3, k16"},
      {"\x4F", "Trap      \t"},
      {"\x05", "UnusedOpcode005\t"},
  };
  for (const auto& [bytes, text] : kCases) {
    EXPECT_EQ(text, vm::InstructionText(reinterpret_cast<const uint8_t*>(bytes.data())));
  }
  // Number, name and length of all.
  std::ifstream table("tests/data/instructions.txt");
  int number = 0, count = 0;
  intptr_t length = 0;
  for (std::string name; table >> number >> name >> length; ++count) {
    const uint8_t instruction[6] = {static_cast<uint8_t>(number)};
    const std::string text = vm::InstructionText(instruction);
    EXPECT_EQ(name, text.substr(0, text.find_first_of(" \t")));
    EXPECT_EQ(length, vm::KernelBytecode::kInstructionSize[number]) << name;
  }
  EXPECT_EQ(254, count);
  const uint8_t jump[] = {0x99, 0x00, 0x00, 0x80};
  EXPECT_EQ(-8388608, vm::KernelBytecode::Decode(jump).values[0]);
}

// ---- Damage ---------------------------------------------------------------------------------

// Code that would leave its frame is never run.
TEST_F(ReaderTest, UnsoundCodeIsRefused) {
  using C = CodeAssembler;
  const std::pair<const char*, void (*)(K&, C&)> kCases[] = {
      {"doesn't begin with an entry instruction", [](K&, C& c) { c.PushNull().ReturnTOS(); }},
      {"takes what isn't on the stack", [](K&, C& c) { c.Entry(1).ReturnTOS(); }},
      {"uses a local that isn't there", [](K&, C& c) { c.Entry(1).Push(1).ReturnTOS(); }},
      {"uses a local that isn't there", [](K&, C& c) { c.EntryFixed(0, 0).Push(-5).ReturnTOS(); }},
      {"goes on where no instruction is", [](K&, C& c) { c.Entry(0).PushNull(); }},
      {"has different depths",
       [](K&, C& c) {
         const auto label = c.NewLabel();
         c.Entry(0).PushNull().Bind(label).PushNull().Jump(label);
       }},
      {"refers to a constant of another kind",
       [](K& k, C& c) { c.Entry(0).Allocate(k.Int(5)).ReturnTOS(); }},
      {"Class '' has no instances.",
       [](K& k, C& c) { c.Entry(0).Allocate(k.Object(k.ClassOf(kExtra, ""))).ReturnTOS(); }},
      {"passes a wrong number of arguments",
       [](K& k, C& c) {
         c.Entry(0).PushNull().DirectCall(
             k.Direct(k.FunctionOf("package:app/main.dart", "greet"), k.Descriptor(2)), 1);
         c.ReturnTOS();
       }},
      {"sets a frame that isn't there",
       [](K&, C& c) { c.Entry(0).SetFrame(9).PushNull().ReturnTOS(); }},
      {"needs too much of the stack", [](K&, C& c) { c.Entry(1 << 30).PushNull().ReturnTOS(); }},
      {"waits without an entry for it",
       [](K&, C& c) { c.Entry(0).PushNull().Suspend(0).ReturnTOS(); }},
  };
  for (const auto& [problem, write] : kCases) {
    const std::string result = Run([&](K& k, FunctionSpec& f) { write(k, f.code); });
    EXPECT_THAT(result, HasSubstr(problem));
    Dart_ExitScope();
    Dart_ShutdownIsolate();
    SetUp();
  }
}

}  // namespace
