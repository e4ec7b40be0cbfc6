/*
 * Makes a short readable text of a property list. Input without the binary mark is taken as text
 * and only cut to the limit. For a binary one, the trailer gives the layout of the offset table
 * and the top object, and DescribeObject recurses from there. Reads go through Slice, which throws
 * when they leave the input, and Add throws when the text is full; Describe catches both and keeps
 * what was written so far.
 */
#include "relay/device_info.h"

#include <algorithm>
#include <bit>
#include <boost/locale/utf.hpp>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <stdexcept>

namespace relay {
namespace {

constexpr std::string_view kMagic = "bplist";
constexpr size_t kTrailerSize = 32;
constexpr size_t kMaxDescription = 4000;

// Every object adds to the description, so its limit also ends circles and bounds the recursion.
class BinaryPropertyList {
 public:
  explicit BinaryPropertyList(std::string_view bytes) : bytes_(bytes) {}

  std::string Describe() {
    try {
      const uint64_t trailer = bytes_.size() - kTrailerSize;  // out of range when it doesn't fit
      offset_size_ = Number(trailer + 6, 1);
      reference_size_ = Number(trailer + 7, 1);
      offset_table_ = Number(trailer + 24, 8);
      // Comes last because DescribeObject finds each object through the three fields set above.
      DescribeObject(Number(trailer + 16, 8));
    } catch (const std::out_of_range&) {
      text_ += "(damaged)";
    } catch (const std::length_error&) {
      text_ += "...";
    }
    // Moves the text out, so an object describes its list once.
    return std::move(text_);
  }

 private:
  std::string_view Slice(uint64_t offset, uint64_t size) const {
    // Subtracts instead of adding, since offset + size could wrap around. With 100 bytes, offset
    // 98 and size 4 fail because 4 > 2.
    if (offset > bytes_.size() || size > bytes_.size() - offset) throw std::out_of_range("");
    return bytes_.substr(offset, size);
  }

  // Big-endian; of a longer number the last 8 bytes count.
  uint64_t Number(uint64_t offset, uint64_t size) const {
    uint64_t number = 0;
    for (const char byte : Slice(offset, size)) number = number << 8 | static_cast<uint8_t>(byte);
    return number;
  }

  void Add(std::string_view text) {
    // The text is never longer than the limit here, so the subtraction can't wrap. At 3990
    // characters a text of 20 adds its first 10 and then throws.
    text_ += text.substr(0, kMaxDescription - text_.size());
    if (text_.size() == kMaxDescription) throw std::length_error("");
  }

  void DescribeObject(uint64_t index) {
    // The entry size comes from a single byte, so it is at most 255.
    if (index >= bytes_.size()) throw std::out_of_range("");  // so that the product fits
    uint64_t offset = Number(offset_table_ + index * offset_size_, offset_size_);
    const uint64_t marker = Number(offset++, 1);
    const uint64_t kind = marker >> 4;
    // The marker holds the kind in its upper four bits and a count in the lower: 0x53 is a string
    // of 3 bytes. With 0x5f 0x10 0x14 the count is 15, so the next byte gives a size of 1 and the
    // one after it the real count, 20.
    uint64_t count = marker & 15;
    if (kind >= 4 && count == 15) {  // the count follows as a number object
      const uint64_t size = uint64_t{1} << (Number(offset++, 1) & 3);
      count = Number(offset, size);
      offset += size;
    }
    switch (kind) {
      case 0x0:
        return Add(count == 8 ? "false" : count == 9 ? "true" : "null");
      case 0x1:
        // Here the count is an exponent: 3 means 8 bytes. Only 8-byte numbers can come out
        // negative; a single 0xff prints as 255.
        return Add(std::to_string(static_cast<int64_t>(Number(offset, 1ull << count))));
      case 0x2:
      case 0x3:
        return Add(std::to_string(Real(offset, 1ull << count)));
      case 0x4:
        // Only the size is told; the bytes themselves aren't read.
        return Add(std::to_string(count) + " bytes");
      case 0x5:
        return AddQuoted(Slice(offset, count));
      case 0x6:
        return AddQuoted(Utf16(offset, count));
      case 0xa:
      case 0xc:
        return DescribeList(offset, count);
      case 0xd:
        return DescribeDictionary(offset, count);
      default:
        throw std::out_of_range("");
    }
  }

  void AddQuoted(std::string_view text) {
    Add("\"");
    Add(text);
    Add("\"");
  }

  void DescribeList(uint64_t references, uint64_t count) {
    Add("[");
    // A huge count from the input can't keep this running, as each turn adds text or throws.
    for (uint64_t i = 0; i < count; ++i) {
      if (i > 0) Add(", ");
      DescribeObject(Number(references + i * reference_size_, reference_size_));
    }
    Add("]");
  }

  // The references to all keys stand before those to the values.
  void DescribeDictionary(uint64_t references, uint64_t count) {
    Add("{");
    for (uint64_t i = 0; i < count; ++i) {
      if (i > 0) Add(", ");
      DescribeObject(Number(references + i * reference_size_, reference_size_));
      Add(": ");
      // With two entries and references of one byte, the keys are at 0 and 1 and the values at 2
      // and 3.
      DescribeObject(Number(references + (count + i) * reference_size_, reference_size_));
    }
    Add("}");
  }

  double Real(uint64_t offset, uint64_t size) const {
    return size == 4 ? std::bit_cast<float>(static_cast<uint32_t>(Number(offset, 4)))
                     : std::bit_cast<double>(Number(offset, 8));
  }

  std::string Utf16(uint64_t offset, uint64_t count) const {
    std::u16string units;
    // The count is in units of two bytes. Each unit becomes at least one byte of text, so those
    // beyond the limit would be cut by Add anyway.
    for (uint64_t i = 0; i < std::min<uint64_t>(count, kMaxDescription); ++i) {
      units += static_cast<char16_t>(Number(offset + 2 * i, 2));
    }
    std::string text;
    for (auto next = units.cbegin(); next != units.cend();) {
      const auto code = boost::locale::utf::utf_traits<char16_t>::decode(next, units.cend());
      const bool valid = boost::locale::utf::is_valid_codepoint(code);
      // Half of a surrogate pair has no code point and becomes the replacement character, so the
      // result stays valid UTF-8.
      boost::locale::utf::utf_traits<char>::encode(valid ? code : 0xfffd, std::back_inserter(text));
    }
    return text;
  }

  std::string_view bytes_;
  uint64_t offset_size_ = 0;
  uint64_t reference_size_ = 0;
  uint64_t offset_table_ = 0;
  std::string text_;
};

}  // namespace

std::string DescribeDeviceInfo(std::string_view property_list) {
  if (!property_list.starts_with(kMagic))
    return std::string(property_list.substr(0, kMaxDescription));
  return BinaryPropertyList(property_list).Describe();
}

}  // namespace relay
