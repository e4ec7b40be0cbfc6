/*
 * Runs parse_and_substitute_var against a small set of custom properties and compares both the
 * resulting text and the names reported as invalidated. The context hands the address of a
 * Variables object to two callbacks, one that looks a name up and one that notes a name. The first
 * test covers syntax, fallbacks and circles, the second input whose expansion explodes or nests
 * too deeply.
 */
#include "css/parser/variables.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

namespace bo {
namespace {

struct Variables {
  std::map<std::string, std::string> values;
  std::set<std::string> invalidated = {};

  std::optional<std::string> substitute(std::string_view text) {
    // The callbacks capture nothing and get the object back through `self`. What the lookup
    // returns points into the map, which holds still because the callbacks change only
    // `invalidated`.
    CustomPropertyContext context{this,
                                  [](void* self, const char* name) -> const char* {
                                    auto& values = static_cast<Variables*>(self)->values;
                                    auto found = values.find(name);
                                    return found == values.end() ? nullptr : found->second.c_str();
                                  },
                                  [](void* self, const char* name, const char* value) {
                                    EXPECT_EQ(value, nullptr);
                                    static_cast<Variables*>(self)->invalidated.insert(name);
                                  }};
    return parse_and_substitute_var(text, context);
  }
};

TEST(Variables, SubstitutesReferences) {
  // --c and --d form a circle, --g refers to itself from its own fallback, --f fails because --u
  // has no value, and --e leaves its url( open.
  const std::map<std::string, std::string> values = {
      {"--a", "2px"},
      {"--b", "var(--a) var(--a)"},
      {"--c", "var(--d)"},
      {"--d", "var(--c)"},
      {"--e", " url(x"},
      {"--f", "1px var(--u)"},
      {"--g", "var(--u, var(--g))"},
      {"--h", "var(--c) 1px"},
  };
  struct {
    std::string_view text;
    std::optional<std::string> result;
    std::set<std::string> invalidated = {};
  } cases[] = {
      {"calc(var(--a) + 1px)", "calc(2px + 1px)"},
      {"var(--b)", "2px 2px"},  // a variable used twice is no circle
      {"var( --a , 3px)", "2px"},
      {"var(--u)", std::nullopt},
      {"x var(--u, 3px var(--a))", "x  3px 2px"},
      {"var(--u 2px)", std::nullopt},
      {"var(foo, 1px)", std::nullopt},
      {"var(--, 1px)", std::nullopt},
      {"VAR(--a)", "VAR(--a)"},
      {" x \xE3\x80\x80", "x"},
      {"f([a] {b; var(--a)} \"s\" #c 50%", "f([a] {b; 2px} \"s\" #c 50%)"},
      {"a/* x */b /* y */ c,/**/d", "a b  c,d"},
      {"var(--e) var(--a)", "url(x) 2px"},
      // What a failed expansion had written doesn't stay in front of the fallback.
      {"var(--f, 3px)", "3px"},
      {"var(--c, 0)", "0", {"--c", "--d"}},
      {"var(--c)", std::nullopt, {"--c", "--d"}},
      {"var(--g, 5px)", "5px", {"--g"}},
      // A variable that only uses the circle isn't part of it, yet has no value either.
      {"var(--h, 1) var(--a)", "1 2px", {"--c", "--d"}},
  };
  for (const auto& [text, result, invalidated] : cases) {
    Variables variables{values};
    EXPECT_EQ(variables.substitute(text), result) << text;
    EXPECT_EQ(variables.invalidated, invalidated) << text;
  }
}

TEST(Variables, RefusesWhatGrowsWithoutBound) {
  for (std::string leaf : {"0123456789", "/**/", "var(--u)"}) {
    Variables variables{{{"--v0", leaf}}};
    // Each level uses the one below twice, so --v100 stands for 2^100 leaves. The comment and the
    // missing variable add no text, so a limit on the output length alone wouldn't stop them. The
    // outer fallback of 1 isn't used either: the whole text is refused.
    for (int i = 1; i <= 100; ++i) {
      std::string lower = "var(--v" + std::to_string(i - 1) + ",)";
      variables.values["--v" + std::to_string(i)] = lower + lower;
    }
    EXPECT_EQ(variables.substitute("var(--v100, 1)"), std::nullopt) << leaf;
  }
  // A chain deeper than the nesting limit is refused like any other variable without a value.
  Variables chain{{{"--v0", "1"}}};
  for (int i = 1; i <= 1000; ++i) {
    chain.values["--v" + std::to_string(i)] = "var(--v" + std::to_string(i - 1) + ")";
  }
  EXPECT_EQ(chain.substitute("var(--v100)"), "1");
  EXPECT_EQ(chain.substitute("var(--v1000)"), std::nullopt);
  // Open brackets are closed at the end of the text, as the f( case above shows, so it isn't the
  // missing ends that are refused here.
  EXPECT_EQ(chain.substitute(std::string(100'000, '(')), std::nullopt);
}

}  // namespace
}  // namespace bo
