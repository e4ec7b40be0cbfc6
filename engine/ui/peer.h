#pragma once

#include <cstddef>
#include <memory>

#include "engine/vm/include/vm_api.h"

namespace engine {

// An object of the engine behind an instance of a program's "dart:ui" class. It ends with its
// instance, on the UI thread, after a collection or with the isolate group: destructors never call
// the virtual machine. What is large is given up earlier, by the instance's dispose().
class Peer {
 public:
  Peer() = default;
  Peer(const Peer&) = delete;
  Peer& operator=(const Peer&) = delete;
  virtual ~Peer() = default;
};

// Gives the instance its object. `byte_size` counts in the decision when to collect. Throws in the
// program when the instance has an object already or can't have one.
void AttachPeer(Dart_Handle instance, std::unique_ptr<Peer> peer, size_t byte_size = 0);

// Null when there is none.
Peer* FindPeer(Dart_Handle instance);

// The same as a T: null for everything else.
template <typename T>
T* PeerOf(Dart_Handle instance) {
  return dynamic_cast<T*>(FindPeer(instance));
}

}  // namespace engine
