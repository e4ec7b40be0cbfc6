// Kernel files: their numbers, their index, and the tables that lead from code to lines.
//
// A kernel comes from outside. Every read is checked against its end, and whatever doesn't fit is
// a CompilationError; the five texts of Program::ReadFrom tell why a file isn't one at all.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/vm/isolate.h"

namespace vm::kernel {

class Reader {
 public:
  explicit Reader(std::span<const uint8_t> bytes, int64_t offset = 0) : bytes_(bytes) {
    set_offset(offset);
  }
  // Reads typed data, which stays alive by itself.
  explicit Reader(Value typed_data, int64_t offset = 0);

  int64_t size() const { return bytes_.size(); }
  int64_t offset() const { return offset_; }
  void set_offset(int64_t offset);
  int64_t left() const { return size() - offset_; }
  std::span<const uint8_t> bytes() const { return bytes_; }

  uint8_t ReadByte();
  uint32_t ReadUInt32();  // big-endian
  uint32_t ReadUInt();    // 1, 2 or 4 bytes, as the first one tells
  // A UInt that counts things of at least one byte each.
  uint32_t ReadCount();
  int64_t ReadSLEB128();
  // -1: there is no position.
  int32_t ReadPosition() { return static_cast<int32_t>(ReadUInt()) - 1; }
  std::span<const uint8_t> ReadBytes(int64_t count);

  uint32_t UInt32At(int64_t offset) const;

  // As many deltas as `count`; the starts themselves, in the narrowest typed data that holds them.
  Value ReadLineStartsData(IsolateGroup& group, int64_t count);

 private:
  void Need(int64_t count) const;

  std::span<const uint8_t> bytes_;
  int64_t offset_ = 0;
};

// The end of one component. Of a file with several it describes the last.
struct Program {
  // Null when it isn't a kernel; `error`, if given, tells why.
  static std::unique_ptr<Program> ReadFrom(std::span<const uint8_t> bytes,
                                           const char** error = nullptr);

  bool single_program = true;
  int32_t main_method = -1;  // a canonical name
  uint32_t compilation_mode = 0;
  int64_t library_count = 0;
  int64_t source_table_offset = 0;
  int64_t constant_table_offset = 0;
  int64_t component_index_offset = 0;
  int64_t canonical_names_offset = 0;
  int64_t metadata_payloads_offset = 0;
  int64_t metadata_mappings_offset = 0;
  int64_t string_table_offset = 0;
  std::span<const uint8_t> kernel_data;

  int64_t LibraryOffset(int64_t index) const;
};

// Where each component of a file starts, then the file's size.
std::vector<int64_t> IndexPrograms(std::span<const uint8_t> bytes);
// Each of them by itself.
std::vector<Program> ComponentsOf(std::span<const uint8_t> bytes);

// The positions of a function's instructions in its script.
class BytecodeSourcePositionsIterator {
 public:
  explicit BytecodeSourcePositionsIterator(const Bytecode& bytecode);

  bool MoveNext();
  int64_t pc_offset() const { return pc_offset_; }
  int64_t position() const { return position_; }
  bool is_yield_point() const { return is_yield_point_; }

 private:
  static constexpr int64_t kYieldPointMarker = -2;
  Reader reader_;
  uint32_t entries_left_ = 0;
  int64_t pc_offset_ = 0;
  int64_t position_ = 0;
  bool is_yield_point_ = false;
};

// Of the instruction at an offset; negative when it isn't known.
int64_t PositionAt(const Bytecode& bytecode, int64_t pc_offset);

}  // namespace vm::kernel
