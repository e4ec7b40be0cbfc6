#pragma once

#include "framework/render/render_object.h"

namespace framework {

// The next one below `root` in the order of the tree, or null; without `enters`, not one of the
// object's children. Trees may be too deep for recursion.
inline RenderObject* NextBelow(const RenderObject& root, const RenderObject* object,
                               bool enters = true) {
  if (enters && object->first_child()) return object->first_child();
  while (object != &root && !object->next_sibling()) object = object->parent();
  return object == &root ? nullptr : object->next_sibling();
}

}  // namespace framework
