/*
 * Decodes the numbers of a kernel and finds its parts from the back, where a component keeps its
 * index. Reader moves one cursor over bytes it doesn't own, and raises a CompilationError rather
 * than step past their end. Program::ReadFrom uses it to check the header and the index of a
 * component; IndexPrograms walks the trailing sizes of a file with several, and ComponentsOf cuts
 * the file there and reads the slices. The iterator at the end turns the deltas of a bytecode's
 * position table into absolute positions, which PositionAt searches.
 */
#include "engine_changes/runtime/vm/kernel_binary.h"

#include <algorithm>
#include <string_view>

#include "engine/vm/exceptions.h"
#include "engine/vm/lib/typed_data.h"
#include "engine_changes/runtime/vm/bytecode.h"

namespace vm::kernel {

// ---- Numbers --------------------------------------------------------------------------------

Reader::Reader(Value typed_data, int64_t offset) {
  if (auto* data = As<TypedData>(typed_data)) bytes_ = BytesIn(*data);
  set_offset(offset);
}

void Reader::set_offset(int64_t offset) {
  // An offset equal to the size is fine: the cursor may stand at the end, where the next read
  // fails.
  if (offset < 0 || offset > size())
    RaiseCompilationError("The kernel refers to what isn't in it.");
  offset_ = offset;
}

void Reader::Need(int64_t count) const {
  // A negative count would pass here, so ReadBytes refuses one before it asks.
  if (count > left()) RaiseCompilationError("The kernel ends too early.");
}

uint8_t Reader::ReadByte() {
  Need(1);
  return bytes_[offset_++];
}

uint32_t Reader::UInt32At(int64_t offset) const {
  // With fewer than four bytes size() - 4 is negative, and no offset passes.
  if (offset < 0 || offset > size() - 4) RaiseCompilationError("The kernel ends too early.");
  const uint8_t* at = bytes_.data() + offset;
  return uint32_t{at[0]} << 24 | uint32_t{at[1]} << 16 | uint32_t{at[2]} << 8 | at[3];
}

uint32_t Reader::ReadUInt32() {
  const uint32_t number = UInt32At(offset_);
  offset_ += 4;
  return number;
}

uint32_t Reader::ReadUInt() {
  Need(1);
  const uint8_t first = bytes_[offset_];
  // The top bits of the first byte give the length: 0x05 is 5, 0x81 0x02 is 1 << 8 | 2 = 258, and
  // 0xC0 0x00 0x40 0x00 is 16384 once the two length bits are masked off.
  if ((first & 0x80) == 0) {
    ++offset_;
    return first;
  }
  if ((first & 0x40) == 0) {
    Need(2);
    offset_ += 2;
    return uint32_t{first & 0x3Fu} << 8 | bytes_[offset_ - 1];
  }
  return ReadUInt32() & 0x3FFFFFFF;
}

uint32_t Reader::ReadCount() {
  const uint32_t count = ReadUInt();
  // Leaves the cursor where it is. A damaged count larger than the rest of the kernel fails here,
  // before a caller loops or allocates by it.
  Need(count);
  return count;
}

int64_t Reader::ReadSLEB128() {
  uint64_t number = 0;
  int shift = 0;
  uint8_t byte;
  do {
    byte = ReadByte();
    // Shifting by 64 or more is undefined, so further bits are dropped while their bytes are still
    // consumed.
    if (shift < 64) number |= uint64_t{byte & 0x7Fu} << shift;
    shift += 7;
  } while (byte & 0x80);
  // Bit 0x40 of the last byte is the sign and fills the bits above: the single byte 0x7E becomes
  // -2.
  if (shift < 64 && (byte & 0x40)) number |= ~uint64_t{0} << shift;
  return static_cast<int64_t>(number);
}

std::span<const uint8_t> Reader::ReadBytes(int64_t count) {
  if (count < 0) RaiseCompilationError("The kernel has something of negative size.");
  Need(count);
  offset_ += count;
  return bytes_.subspan(offset_ - count, count);
}

Value Reader::ReadLineStartsData(IsolateGroup& group, int64_t count) {
  Need(count);
  const int64_t begin = offset_;
  uint64_t sum = 0;
  // The first of two passes. Deltas aren't negative, so their sum is the last and largest start,
  // and it picks the width: 0, 12, 20 give the starts 0, 12, 32 in 16 bits, while a sum of 70000
  // needs 32.
  for (int64_t i = 0; i < count; ++i) sum += ReadUInt();
  if (sum > UINT32_MAX) RaiseCompilationError("A line of a script starts too far behind.");
  const bool is_narrow = sum < 0x10000;

  set_offset(begin);
  TypedData& starts =
      NewTypedDataOfLength(group.heap, is_narrow ? kDartUint16 : kDartUint32, count);
  uint32_t start = 0;
  for (int64_t i = 0; i < count; ++i) {
    start += ReadUInt();
    if (is_narrow) {
      reinterpret_cast<uint16_t*>(starts.data)[i] = static_cast<uint16_t>(start);
    } else {
      reinterpret_cast<uint32_t*>(starts.data)[i] = start;
    }
  }
  return starts.value();
}

// ---- Programs -------------------------------------------------------------------------------

namespace {

constexpr int64_t kSmallestKernel = 70;
constexpr uint32_t kMagic = 0x90ABCDEF;
constexpr uint32_t kFormatVersion = 106;
constexpr std::string_view kAnySdkHash = "0000000000";
constexpr std::string_view kSdkHash = kAnySdkHash;  // this build's own

}  // namespace

std::unique_ptr<Program> Program::ReadFrom(std::span<const uint8_t> bytes, const char** error) {
  const auto fail = [&](const char* message) {
    if (error) *error = message;
    return nullptr;
  };
  static constexpr char kInvalidSize[] = "Invalid kernel binary: Indicated size is invalid";

  const int64_t size = bytes.size();
  if (size < kSmallestKernel) return fail("File size is too small to be a valid kernel file");
  Reader reader(bytes);
  if (reader.ReadUInt32() != kMagic) return fail("Invalid magic identifier");
  if (reader.ReadUInt32() != kFormatVersion) return fail("Invalid kernel binary format version");
  const auto hash_bytes = reader.ReadBytes(kAnySdkHash.size());
  const std::string_view hash(reinterpret_cast<const char*>(hash_bytes.data()), hash_bytes.size());
  if (hash != kAnySdkHash && hash != kSdkHash) return fail("Invalid SDK hash");

  auto program = std::make_unique<Program>();
  program->kernel_data = bytes;
  // The last word is the component's size. With 300 bytes and a last word of 100 the component
  // starts at 200, and the word at 196 must then be the size of the one in front, from 1 to 200.
  const int64_t last_size = reader.UInt32At(size - 4);
  if (last_size == 0 || last_size > size) return fail(kInvalidSize);
  const int64_t start = size - last_size;
  if (start >= 5) {
    const int64_t previous_size = reader.UInt32At(start - 4);
    if (previous_size == 0 || previous_size > start) return fail(kInvalidSize);
    program->single_program = false;
  }

  program->library_count = reader.UInt32At(size - 8);
  // With 1000 bytes and 2 libraries, index is 992: the library count lies there, the library
  // offsets at 980, 984 and 988, and the fixed fields from 940 to 976. The check below keeps a
  // huge count from moving those fields in front of the file.
  const int64_t index = size - 4 * program->library_count;
  if (index < kSmallestKernel - 4) return fail(kInvalidSize);
  const auto field = [&](int64_t distance) { return reader.UInt32At(index - distance); };
  program->source_table_offset = field(52);
  program->constant_table_offset = field(48);
  program->canonical_names_offset = field(40);
  program->metadata_payloads_offset = field(36);
  program->metadata_mappings_offset = field(32);
  program->string_table_offset = field(28);
  program->component_index_offset = field(24);
  // Stored plus one, so that 0 turns into -1, no main method.
  program->main_method = static_cast<int32_t>(field(20) - 1);
  program->compilation_mode = field(16);
  return program;
}

int64_t Program::LibraryOffset(int64_t index) const {
  const int64_t size = kernel_data.size();
  // An index equal to library_count is valid too and gives the end of the last library.
  return Reader(kernel_data).UInt32At(size - 4 * library_count - 12 + 4 * index);
}

std::vector<int64_t> IndexPrograms(std::span<const uint8_t> bytes) {
  Reader reader(bytes);
  std::vector<int64_t> offsets = {reader.size()};
  while (offsets.back() > 4) {
    const int64_t size = reader.UInt32At(offsets.back() - 4);
    // A size of 0 would keep the loop in place for good, and one above the offset would lead in
    // front of the file. Components of 100 and 200 bytes give 300, 100, 0, which is then reversed.
    if (size == 0 || size > offsets.back()) {
      KernelFatal("Invalid kernel binary: Indicated size is invalid.");
    }
    offsets.push_back(offsets.back() - size);
  }
  std::ranges::reverse(offsets);
  return offsets;
}

std::vector<Program> ComponentsOf(std::span<const uint8_t> bytes) {
  std::vector<Program> components;
  const std::vector<int64_t> offsets = IndexPrograms(bytes);
  for (size_t i = 0; i + 1 < offsets.size(); ++i) {
    const char* error = nullptr;
    const auto component =
        Program::ReadFrom(bytes.subspan(offsets[i], offsets[i + 1] - offsets[i]), &error);
    if (!component) KernelFatal("Failed to load kernel file: %s", error);
    components.push_back(*component);
  }
  return components;
}

// ---- Source positions -----------------------------------------------------------------------

BytecodeSourcePositionsIterator::BytecodeSourcePositionsIterator(const Bytecode& bytecode)
    : reader_(bytecode.binary) {
  if (bytecode.source_positions_binary_offset == 0 || reader_.size() == 0) return;
  reader_.set_offset(bytecode.source_positions_binary_offset);
  entries_left_ = reader_.ReadUInt();
}

bool BytecodeSourcePositionsIterator::MoveNext() {
  is_yield_point_ = false;
  while (entries_left_ > 0) {
    --entries_left_;
    pc_offset_ += reader_.ReadUInt();
    // Positions are deltas as well, and the marker is one that arrives at -2. After position 10, a
    // delta of -12 marks a yield point, and a following 17 puts it at 15. The pc deltas of both
    // entries count.
    position_ += reader_.ReadSLEB128();
    if (position_ != kYieldPointMarker) return true;
    // The next entry tells where it is.
    is_yield_point_ = true;
  }
  return false;
}

int64_t PositionAt(const Bytecode& bytecode, int64_t pc_offset) {
  int64_t position = -1;
  try {
    // An entry holds until the next one starts: with entries at pc 0 and 8, pc 6 gets the position
    // of the first. What was found before a damaged entry is still returned.
    for (BytecodeSourcePositionsIterator positions(bytecode);
         positions.MoveNext() && positions.pc_offset() <= pc_offset;) {
      position = positions.position();
    }
  } catch (const ProgramError&) {
    // A damaged table. The error that is being told about matters more.
  }
  return position;
}

}  // namespace vm::kernel
