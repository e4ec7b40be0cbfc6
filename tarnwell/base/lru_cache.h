#pragma once

#include <cstddef>
#include <functional>
#include <list>
#include <unordered_map>
#include <utility>

namespace tarnwell::base {

// Keeps the values that were used last. A capacity of 0 keeps them all.
template <typename Key, typename Value, typename Hash = std::hash<Key>>
class HashingLRUCache {
 public:
  explicit HashingLRUCache(size_t capacity) : capacity_(capacity) {}
  HashingLRUCache(const HashingLRUCache&) = delete;
  HashingLRUCache& operator=(const HashingLRUCache&) = delete;

  size_t size() const { return entries_.size(); }

  // Null when there is none. Valid until the next change.
  Value* Get(const Key& key) {
    auto found = index_.find(key);
    if (found == index_.end()) return nullptr;
    entries_.splice(entries_.begin(), entries_, found->second);
    return &found->second->second;
  }

  void Put(const Key& key, Value value) {
    Remove(key);
    while (capacity_ != 0 && entries_.size() >= capacity_) Remove(entries_.back().first);
    entries_.emplace_front(key, std::move(value));
    index_.emplace(key, entries_.begin());
  }

  void Remove(const Key& key) {
    auto found = index_.find(key);
    if (found == index_.end()) return;
    Entries removed;  // Destroyed last, for the value may use the cache.
    removed.splice(removed.begin(), entries_, found->second);
    index_.erase(found);
  }

  void Clear() {
    Entries removed;
    removed.swap(entries_);
    index_.clear();
  }

 private:
  using Entries = std::list<std::pair<Key, Value>>;

  const size_t capacity_;
  Entries entries_;  // The one used last stands first.
  std::unordered_map<Key, typename Entries::iterator, Hash> index_;
};

}  // namespace tarnwell::base
