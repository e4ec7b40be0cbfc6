#pragma once

#include "engine/vm/include/program_image.h"

// What the program declares. C++ globals are shared by all windows, so these are constants.
namespace framework::app {

inline vm::ClassRef object;  // of the heap, for every object of ours
inline vm::FieldRef window;  // static: each window has its own
inline vm::FieldRef holder;  // the address of the renderer's runtime holder

}  // namespace framework::app
