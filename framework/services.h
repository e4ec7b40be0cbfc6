#pragma once

#include <functional>
#include <vector>

#include "framework/slots.h"

namespace framework {

class RenderObject;

// Pictures of a node or of the whole window. They are taken behind a frame, when nothing that is
// marked could get lost.
class Snapshots {
 public:
  // Gets the picture's size in pixels and a completion to call; zeros without one.
  using Done = std::function<void(uint32_t width, uint32_t height, std::vector<uint8_t> bytes)>;

  void Visit(vm::Visitor& visitor) const;
  void Request(RenderObject& object, ImageByteFormat format, Done done);
  void Take();
  // Whoever waits, or comes later, hears that there is none.
  void Close();

 private:
  struct Waiting {
    RenderObject* object;
    ImageByteFormat format;
    Done done;
  };
  std::vector<Waiting> waiting_;
  bool is_closed_ = false;
};

}  // namespace framework
