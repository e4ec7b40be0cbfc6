/*
 * Moves the stack of local handles from block to block and shows its live part to the collector.
 * Blocks stay allocated after a release and are used again.
 */
#include "engine/vm/handles.h"

#include <algorithm>

#include "engine/vm/base.h"

namespace vm {

void HandleStack::OpenBlock(size_t block) {
  if (block == blocks_.size()) blocks_.push_back(std::make_unique<Value[]>(kBlockLength));
  block_ = block;
  top_ = blocks_[block].get();
  limit_ = top_ + kBlockLength;
}

void HandleStack::Release(const Mark& mark) {
  if (flags.stress_collections) {
    // Whoever still reads a handle of these finds an address that can't be one.
    constexpr Value kGone = Value::FromBits(0xDBDBDBDBDBDBDBD9);
    // Blocks below the current one are full, so after each step back the fill runs up to the
    // limit.
    for (; block_ > mark.block; OpenBlock(block_ - 1), top_ = limit_) {
      std::fill(blocks_[block_].get(), top_, kGone);
    }
    std::fill(mark.top, top_, kGone);
  }
  block_ = mark.block;
  top_ = mark.top;
  limit_ = blocks_[block_].get() + kBlockLength;
}

void HandleStack::VisitRoots(RootVisitor& marker) const {
  for (size_t block = 0; block < block_; ++block) {
    marker.Visit(blocks_[block].get(), blocks_[block].get() + kBlockLength);
  }
  marker.Visit(blocks_[block_].get(), top_);
}

}  // namespace vm
