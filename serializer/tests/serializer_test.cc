#include <gtest/gtest.h>

#include <string>

#include "serializer/reader.h"
#include "serializer/writer.h"

namespace bo {
namespace {

using namespace std::string_view_literals;
using enum ReadStatus;

TEST(Varint, HasTheShortestForm) {
  const struct {
    uint64_t value;
    std::string_view stored;
  } kCases[] = {
      {0, "\0"sv},
      {250, "\xFA"sv},
      {251, "\xFB\xFB\0"sv},
      {65535, "\xFB\xFF\xFF"sv},
      {65536, "\xFC\0\0\1\0"sv},
      {4294967295, "\xFC\xFF\xFF\xFF\xFF"sv},
      {4294967296, "\xFD\0\0\0\0\1\0\0\0"sv},
  };
  for (const auto& [value, stored] : kCases) {
    Writer writer;
    writer.varint(value);
    EXPECT_EQ(writer.bytes(), stored);
    uint64_t read = 0;
    EXPECT_EQ(Reader(stored).varint(read), Ok);
    EXPECT_EQ(read, value);
  }
  for (const int32_t value : {0, -1, 1, -3, INT32_MIN, INT32_MAX}) {
    Writer writer;
    writer.signed_varint(value);
    int32_t read = 0;
    EXPECT_EQ(Reader(writer.bytes()).signed_varint(read), Ok);
    EXPECT_EQ(read, value);
  }
}

TEST(Reader, RefusesNumbersThatDoNotFit) {
  const auto message = [](std::string_view stored, auto number) {
    Reader reader(stored);
    ReadStatus status;
    if constexpr (std::is_signed_v<decltype(number)>) {
      status = reader.signed_varint(number);
    } else {
      status = reader.varint(number);
    }
    EXPECT_EQ(status, Failed);
    return reader.error().message();
  };
  EXPECT_EQ(message("\xFC\0\0\1\0"sv, uint16_t()),
            "Invalid u16 65536: you may have a version disagreement?");
  EXPECT_EQ(message("\xFD\0\0\0\0\1\0\0\0"sv, uint32_t()),
            "Invalid u32 4294967296: you may have a version disagreement?");
  EXPECT_EQ(message("\xFD\0\0\0\0\1\0\0\0"sv, int32_t()),
            "Invalid i32 2147483648: you may have a version disagreement?");
  EXPECT_EQ(message("\xFE"sv, uint64_t()),
            "Invalid value (u128 range): you may have a version or configuration disagreement?");
}

// The size prefix takes one, three or five bytes, in nested segments too.
TEST(Segments, KeepTheirContentWhateverTheirSize) {
  for (const size_t size : {0, 250, 251, 65535, 65536, 100000}) {
    const std::string content(size, 'x');
    Writer writer;
    writer.segment([&] {
      writer.byte(1);
      writer.segment([&] { writer.raw(content); });
      writer.byte(2);
    });
    writer.byte(3);
    EXPECT_EQ(writer.bytes().size(),
              3 + varint_size(size) + size + varint_size(2 + varint_size(size) + size));

    Reader reader(writer.bytes());
    uint8_t first = 0, second = 0, third = 0;
    EXPECT_EQ(reader.segment([&] {
      reader.byte(first);
      reader.segment([&] { return Ok; });  // leaves everything unread
      return reader.byte(second);
    }),
              Ok);
    reader.byte(third);
    EXPECT_EQ((std::array{first, second, third}), (std::array<uint8_t, 3>{1, 2, 3}));
  }
}

TEST(Segments, BoundEveryReadInside) {
  // An outer segment of 4 bytes; the inner one claims 100. Behind them stands a 7.
  Reader reader("\x04\x64\x01\x02\x03\x07"sv);
  float number = 0;
  uint8_t byte = 0;
  EXPECT_EQ(reader.segment([&] {
    EXPECT_EQ(reader.segment([&] { return reader.f32(number); }), Ended);
    return reader.byte(byte);
  }),
            Ended);
  EXPECT_EQ(reader.byte(byte), Ok);
  EXPECT_EQ(byte, 7);
}

TEST(Segments, MayRunPastTheInput) {
  std::string_view run;
  uint8_t byte;
  Reader in_segment(
      "\x64\x05"
      "ab"sv);
  EXPECT_EQ(in_segment.segment([&] { return in_segment.byte_run(run); }), Failed);
  EXPECT_EQ(in_segment.error().kind, Error::Kind::Io);
  EXPECT_EQ(in_segment.byte(byte), Ended);
  Reader short_segment(
      "\x02\x05"
      "ab"sv);
  EXPECT_EQ(short_segment.segment([&] { return short_segment.byte_run(run); }), Ended);
  Reader cut_off("\x04\x01\x02\x03"sv);
  float number;
  EXPECT_EQ(cut_off.segment([&] { return cut_off.f32(number); }), Ended);
  EXPECT_EQ(cut_off.byte(byte), Ended);
}

TEST(Segments, HaveALimitOfDepth) {
  std::string deep;
  for (int i = 0; i < 5000; ++i) deep += "\xFC\xFF\xFF\xFF\xFF"sv;
  Reader reader(deep);
  const auto descend = [&](const auto& self) -> ReadStatus {
    return reader.segment([&] { return self(self); });
  };
  EXPECT_EQ(descend(descend), Failed);
  EXPECT_TRUE(reader.too_deep());
}

}  // namespace
}  // namespace bo
