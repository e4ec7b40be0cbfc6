#pragma once

#include <memory>
#include <utility>
#include <vector>

namespace engine {

// For the destructor of something that holds others of its kind: lets go of `children` one after
// the other, so that a chain a million deep doesn't need a stack as deep.
template <typename T>
void ReleaseInTurn(std::vector<std::shared_ptr<T>> children) {
  thread_local std::vector<std::shared_ptr<T>>* waiting = nullptr;
  if (waiting) {
    std::move(children.begin(), children.end(), std::back_inserter(*waiting));
    return;
  }
  waiting = &children;
  while (!children.empty()) {
    std::shared_ptr<T> child = std::move(children.back());
    children.pop_back();
    child.reset();  // may add its own children
  }
  waiting = nullptr;
}

}  // namespace engine
