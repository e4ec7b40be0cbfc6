/*
 * Checks that text stays the same across 8-bit and 16-bit storage, UTF-8, atoms and the builder.
 * Many checks make one text in two ways and compare the contents; where sharing matters they
 * compare the StringImpl pointers, which differ if a copy was made.
 */
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/string_builder.h"
#include "tarnwell/base/string_impl.h"
#include "tarnwell/base/string_view.h"

namespace tarnwell::base {
namespace {

// Goes through 16-bit units even for text that FromUtf8 would store in 8 bits.
String Wide(std::u16string_view text) { return String(StringImpl::Create(std::span(text))); }

TEST(String, HashIsTheSameInBothWidths) {
  const std::pair<std::u16string, uint32_t> cases[] = {
      {u"", 0xec889e}, {u"a", 0x95343b}, {u"view", 0x91dbaa}, {u"h\u00e9", 0xa1e17e}};
  for (const auto& [text, hash] : cases) {
    // Cutting the units down to LChar loses nothing here: the largest in the table is 0xe9.
    std::vector<LChar> narrow(text.begin(), text.end());
    EXPECT_EQ(String(narrow.data(), narrow.size()).impl()->Hash(), hash);
    EXPECT_EQ(Wide(text).impl()->Hash(), hash);
  }
}

TEST(String, TakesAndGivesUtf8) {
  struct Case {
    std::string utf8;
    size_t length;
    bool is_8bit;
    std::string ascii;
  };
  // Length counts UTF-16 units, so U+1F600 has 2 and gives two question marks in ASCII. Storage is
  // 8-bit up to U+00FF and wide from U+0100 on. Lone surrogates must survive the way there and
  // back.
  const Case cases[] = {
      {"", 0, true, ""},
      {"plain\t", 6, true, "plain?"},
      {"h\u00e9\u00ff", 3, true, "h??"},
      {"\u0100", 1, false, "?"},
      {"\u4e2d\u6587 ok", 5, false, "?? ok"},
      {"\U0001F600", 2, false, "??"},
      {std::string("a\0b", 3), 3, true, std::string("a\0b", 3)},
      {"a\xed\xa0\xbd", 2, false, "a?"},  // A lead surrogate alone, at the end.
      {"\xed\xb8\x80z", 2, false, "?z"},  // A trail surrogate alone.
  };
  for (const Case& c : cases) {
    String string = String::FromUtf8(c.utf8);
    EXPECT_EQ(string.length(), c.length) << c.utf8;
    EXPECT_EQ(string.impl()->is_8bit(), c.is_8bit) << c.utf8;
    EXPECT_EQ(string.Utf8(), c.utf8);
    EXPECT_EQ(string.Ascii(), c.ascii);
  }
  EXPECT_EQ(String().Utf8(), "");

  // Stray, cut off, overlong and out-of-range sequences each become a single U+FFFD, however many
  // bytes they have. The "a" behind them must remain: it may not be swallowed as a missing trail
  // byte.
  for (const char* malformed :
       {"\x80", "\xc3", "\xe4\xb8", "\xf0\x9f\x98", "\xc0\x80", "\xf7\xbf\xbf\xbf", "\xff"}) {
    EXPECT_EQ(String::FromUtf8(std::string(malformed) + "a").Utf8(), "\uFFFDa");
  }
}

TEST(String, EqualByContent) {
  EXPECT_EQ(String::FromUtf8("abc"), Wide(u"abc"));
  EXPECT_NE(String::FromUtf8("abc"), Wide(u"abd"));
  EXPECT_NE(String::FromUtf8("abc"), Wide(u"abcd"));
  // A null string differs from an empty one, although both give "" as UTF-8.
  EXPECT_NE(String::FromUtf8(""), String());
  EXPECT_EQ(String(), String());
}

TEST(StringView, ShowsAPart) {
  String string = String::FromUtf8("h\u00e9llo");
  EXPECT_EQ(StringView(string).Substring(1, 3).Utf8(), "\u00e9ll");
  // Positions count characters, not UTF-8 bytes: of five, one is left from position 4, and the
  // excess length is cut.
  EXPECT_EQ(StringView(string).Substring(4, 10).Utf8(), "o");
  EXPECT_TRUE(StringView(string).Substring(9).IsEmpty());
}

TEST(AtomString, OneObjectForOneText) {
  AtomString atom = AtomString::FromUtf8("base-test-\u00e9");
  EXPECT_EQ(atom.impl(), AtomString(Wide(u"base-test-\u00e9")).impl());
  // Ten ASCII characters and the single Latin-1 byte 0xe9 make 11.
  EXPECT_EQ(atom.impl(), AtomString(reinterpret_cast<const LChar*>("base-test-\xe9"), 11).impl());
  EXPECT_EQ(atom.impl(), AtomString(atom).impl());
  EXPECT_NE(atom, AtomString::FromUtf8("base-test-e"));

  // A string that is the first of its text becomes the atom itself.
  String wide = Wide(u"base-test-wide");
  // Holds only while no other atom of this text is alive, so the text must stay unique to this
  // test.
  EXPECT_EQ(AtomString(wide).impl(), wide.impl());

  // Unlike String, AtomString makes no difference between null and empty.
  EXPECT_EQ(AtomString(), AtomString(nullptr, 0));
  EXPECT_EQ(AtomString(), AtomString(Wide(u"")));
  EXPECT_EQ(AtomString(), AtomString(String()));
}

// The last reference goes on one thread while another one asks for the same text.
TEST(AtomString, SharedByThreads) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 20000; ++round) {
        AtomString a = AtomString::FromUtf8("base-test-shared");
        AtomString b = AtomString::FromUtf8("base-test-shared");
        ASSERT_EQ(a, b);
        ASSERT_EQ(a.Utf8(), "base-test-shared");
      }
    });
  }
}

TEST(StringBuilder, HandsBackAWholeString) {
  String string = String::FromUtf8("whole");
  StringBuilder builder;
  builder.Append(string);
  // A builder that got just one whole string returns that object without a copy. Releasing also
  // empties it, so the next release gives the shared empty string.
  EXPECT_EQ(builder.ReleaseString().impl(), string.impl());
  EXPECT_EQ(builder.ReleaseString().impl(), StringImpl::Empty());
}

TEST(StringBuilder, WidensWhenItMust) {
  StringBuilder builder;
  std::string expected;
  auto append = [&](const char* utf8) {
    builder.Append(String::FromUtf8(utf8));
    expected += utf8;
  };
  append("first ");
  append("second ");
  for (int i = 0; i < 30; ++i) append("0123456789");  // Beyond the inline storage.
  builder.Append(Wide(u"\u00e9"));
  builder.AppendUtf8("\u00e8");
  builder.AppendFormat("%d%%", 42);
  expected += "\u00e9\u00e842%";
  // "first " has 6, "second " 7, the digits 300, and the two accented letters with "42%" make 5.
  EXPECT_EQ(builder.length(), 6 + 7 + 300 + 5);

  StringBuilder narrow;
  narrow.Append(StringView(String()));
  narrow.Append(Wide(u"ab"));
  narrow.Append(Wide(u"\u00e9"));
  EXPECT_EQ(narrow.ReleaseString().Utf8(), "ab\u00e9");

  // The first characters beyond 0xff: what was gathered before must be carried over into 16-bit
  // units, and the 8-bit " end" must then fit in behind them.
  append("\u4e2d\u6587");
  append(" end");
  String result = builder.ReleaseString();
  EXPECT_FALSE(result.impl()->is_8bit());
  EXPECT_EQ(result.Utf8(), expected);
  EXPECT_EQ(builder.length(), 0);
}

TEST(StringBuilder, FormatsAnyLength) {
  for (size_t length : {0, 255, 256, 5000}) {
    StringBuilder builder;
    std::string text(length, 'x');
    builder.AppendFormat("%s", text.c_str());
    EXPECT_EQ(builder.ReleaseString().Utf8(), text);
  }
}

}  // namespace
}  // namespace tarnwell::base
