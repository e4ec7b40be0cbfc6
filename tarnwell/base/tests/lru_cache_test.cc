/*
 * Checks which entry a full HashingLRUCache drops, and how replacing, removing and clearing affect
 * the rest.
 */
#include "tarnwell/base/lru_cache.h"

#include <gtest/gtest.h>

#include <string>

namespace tarnwell::base {
namespace {

TEST(HashingLRUCache, DropsWhatWasNotUsedForLongest) {
  HashingLRUCache<std::string, int> cache(2);
  cache.Put("a", 1);
  cache.Put("b", 2);
  // Reading counts as use: "b" is now the oldest entry and has to make room for "c".
  ASSERT_TRUE(cache.Get("a"));
  cache.Put("c", 3);
  EXPECT_FALSE(cache.Get("b"));
  EXPECT_EQ(*cache.Get("a"), 1);

  cache.Put("c", 4);  // Replacing costs nobody its place.
  EXPECT_EQ(*cache.Get("a"), 1);
  EXPECT_EQ(*cache.Get("c"), 4);

  cache.Remove("a");
  cache.Remove("missing");
  EXPECT_EQ(cache.size(), 1);
  cache.Clear();
  EXPECT_FALSE(cache.Get("c"));

  // A capacity of 0 means no limit.
  HashingLRUCache<int, int> unlimited(0);
  for (int i = 0; i < 100; ++i) unlimited.Put(i, i);
  EXPECT_EQ(unlimited.size(), 100);
}

}  // namespace
}  // namespace tarnwell::base
