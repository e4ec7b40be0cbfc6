#pragma once
// What a node is asked during a layout, what it answers, and the answers that it remembers.

#include <array>
#include <cstdint>
#include <memory>
#include <utility>

#include "layout/geometry.h"

namespace bo::layout {

enum class RequestKind : uint8_t {
  Size,      // only the size is needed
  Position,  // the final layout: sizes and positions of everything below as well
};

struct Request {
  Size size = kFreeSize;          // border box that is imposed, absent where the node is free
  Size available = kFreeSize;     // room for a node that sizes itself by its content
  Size parent_inner = kFreeSize;  // what percentages refer to
  bool in_block = false;          // margins may collapse through the node
  RequestKind kind = RequestKind::Size;
};

struct Result {
  Size size;  // border box
  Point first_baseline;
  Point last_baseline;
  Edges margin;  // after collapsing with the margins inside
};

// Up to `kCapacity` entries; a new one replaces the one unused for longest. The first two lie in
// the object itself, since most nodes never need more.
template <class Entry, unsigned kCapacity>
class RecentEntries {
 public:
  template <class Matches>
  const Entry* find(Matches matches) {
    for (unsigned i = count_; i-- > 0;) {
      if (!matches(std::as_const(at(by_age_[i])))) continue;
      make_newest(i);
      return &at(by_age_[count_ - 1]);
    }
    return nullptr;
  }

  void insert(const Entry& entry) {
    if (count_ < kCapacity) {
      by_age_[count_] = static_cast<uint8_t>(count_);
      ++count_;
    } else {
      make_newest(0);
    }
    at(by_age_[count_ - 1]) = entry;
  }

  void clear() { count_ = 0; }

 private:
  static constexpr unsigned kNear = 2;

  Entry& at(unsigned slot) {
    if (slot < kNear) return near_[slot];
    if (!far_) far_ = std::make_unique<std::array<Entry, kCapacity - kNear>>();
    return (*far_)[slot - kNear];
  }

  void make_newest(unsigned position) {
    const uint8_t slot = by_age_[position];
    for (; position + 1 < count_; ++position) by_age_[position] = by_age_[position + 1];
    by_age_[position] = slot;
  }

  uint8_t count_ = 0;
  std::array<uint8_t, kCapacity> by_age_;  // slots, the one unused for longest first
  std::array<Entry, kNear> near_;
  std::unique_ptr<std::array<Entry, kCapacity - kNear>> far_;
};

// The part of a request that the answer depends on. The inner size of the parent is absent where
// the node's style doesn't refer to it.
struct CacheKey {
  Size size;
  Size available;
  Size parent_inner;
  bool in_block = false;

  friend bool operator==(const CacheKey& a, const CacheKey& b) {
    return same(a.size, b.size) && same(a.available, b.available) &&
           same(a.parent_inner, b.parent_inner) && a.in_block == b.in_block;
  }
};

class LayoutCache {
 public:
  const Result* find_size(const CacheKey& key) {
    if (has_position_ && position_.key == key) return &position_.result;
    const Entry* entry = sizes_.find([&](const Entry& known) { return known.key == key; });
    return entry ? &entry->result : nullptr;
  }

  // For nodes whose answer to an imposed size can't differ from the free answer of the same size.
  const Result* find_answer_of_size(const CacheKey& key) {
    const Entry* entry = sizes_.find([&](const Entry& known) {
      return same(known.result.size, key.size) && same(known.key.parent_inner, key.parent_inner);
    });
    return entry ? &entry->result : nullptr;
  }

  // The boxes below the node are those of the last final layout, so only that one is remembered.
  // Fixed boxes among them depend on the viewport.
  const Result* find_position(const CacheKey& key, Size viewport) const {
    const bool known = has_position_ && position_.key == key && same(viewport_, viewport);
    return known ? &position_.result : nullptr;
  }

  void insert_size(const CacheKey& key, const Result& result) { sizes_.insert({key, result}); }
  void set_position(const CacheKey& key, Size viewport, const Result& result) {
    position_ = {key, result};
    viewport_ = viewport;
    has_position_ = true;
  }
  void drop_position() { has_position_ = hidden_ = false; }

  // A hidden subtree has zero boxes; remembering that saves walking it in every layout.
  bool is_hidden() const { return hidden_; }
  void set_hidden() {
    has_position_ = false;
    hidden_ = true;
  }

  void clear() {
    sizes_.clear();
    drop_position();
  }

 private:
  struct Entry {
    CacheKey key;
    Result result;
  };

  bool has_position_ = false;
  bool hidden_ = false;
  Size viewport_;
  Entry position_;
  RecentEntries<Entry, 8> sizes_;
};

}  // namespace bo::layout
