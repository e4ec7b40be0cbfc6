/*
 * Runs tables of good and damaged input through the data URL and base64 decoders. Text turns bytes
 * into a string and a missing result into "failed", so one comparison per row covers both
 * outcomes.
 */
#include "tarnwell/common/data_url.h"

#include <gtest/gtest.h>

#include <string>

namespace tarnwell {
namespace {

std::string Text(const std::optional<std::vector<uint8_t>>& bytes) {
  return bytes ? std::string(bytes->begin(), bytes->end()) : "failed";
}

TEST(DataUrl, HoldsBytes) {
  // The fourth row mixes the rules for plain data: the parameter "x" without '=' is skipped, '+'
  // turns into a space, and the cut-off "%2" stays.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"data:,", ""},
      {"data:;base64,QUJD", "ABC"},
      {"data:image/png;base64,QU\nI=\n", "AB"},
      {"data:text/plain;charset=utf-8;x,a+b%3C%3e%2", "a b<>%2"},
      {"data:text/plain,100%zz%", "100%zz%"},
      {"data:a/b,x,y;z", "x,y;z"},
      {"data:;charset=utf-8,a", "failed"},
      {"data:a/b;base64;x=y,QUJD", "failed"},
      {"data:a/b;base64", "failed"},
      {"data:", "failed"},
      {"DATA:,a", "failed"},
      {"data:a/b;base64,QU*D", "failed"},
  };
  for (const auto& [url, expected] : cases) EXPECT_EQ(Text(DataUrl::Decode(url)), expected) << url;
}

TEST(DataUrl, TellsTypeAndParameters) {
  DataUrlResult result;
  ASSERT_TRUE(DataUrl::Parser("data:Image/X;a=b=c;charset=utf-8,", result));
  EXPECT_EQ(result.mime_type, "Image/X");
  EXPECT_EQ(result.parameters.at("a=b"), "c");
  EXPECT_EQ(result.parameters.at("charset"), "utf-8");
  EXPECT_TRUE(IsSvgUrl("data:image/svg+xml;charset=utf-8,%3Csvg/%3E"));
  EXPECT_FALSE(IsSvgUrl("data:image/png;base64,x.svg"));
  EXPECT_TRUE(IsSvgUrl("a.svg"));
  // Only the end of a plain name counts, so a query after it hides the type.
  EXPECT_FALSE(IsSvgUrl("a.svg?v=2"));
}

TEST(DataUrl, DecodesBase64InAnyState) {
  // The last row passes its length, as the view would else end at the '\0': decoding has to stop
  // there, before the invalid '*'. In "QUJDQ" the fifth digit has only 6 bits, too few for a byte.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"QUI", "AB"},
      {"QUI \n", "AB"},
      {"QQ", "A"},
      {"Q Q = =", "A"},
      {"QUI=QUJD", "AB"},
      {"Q", "failed"},
      {"=", "failed"},
      {"Q=", "failed"},
      {"", ""},
      {"+/+/", "\xFB\xFF\xBF"},
      {"QUJDQ", "failed"},
      {std::string_view("QUJD\0*", 6), "ABC"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Text(DecodeBase64(text)), expected) << text;
}

}  // namespace
}  // namespace tarnwell
