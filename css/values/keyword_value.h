#pragma once
// A CSS keyword on its way through a C interface: display, position, flex-direction and the like.

#include <stdint.h>

// `tag` 0 to 5 stand for what any property can hold: invalid, initial, inherit, unset, a variable,
// a variable in a shorthand. Keyword k of the property's enum in css/values/keywords.h has tag
// kBOFirstKeywordTag + k. `payload` belongs to the two variable forms alone; whoever made the value
// keeps it.
enum { kBOFirstKeywordTag = 6 };
struct BOKeywordValue {
  uint32_t tag;
  const void* payload[2];
};

#ifdef __cplusplus
static_assert(sizeof(BOKeywordValue) == 8 + 2 * sizeof(void*));
#endif
