#pragma once

#include <functional>
#include <memory>
#include <utility>

namespace tarnwell::base {

// What is posted to another thread.
using Closure = std::function<void()>;

// A Closure must be copyable. This wraps a lambda with move-only captures, which all copies share.
template <typename Lambda>
auto MakeCopyable(Lambda lambda) {
  return [shared =
              std::make_shared<Lambda>(std::move(lambda))](auto&&... arguments) -> decltype(auto) {
    return (*shared)(std::forward<decltype(arguments)>(arguments)...);
  };
}

}  // namespace tarnwell::base
