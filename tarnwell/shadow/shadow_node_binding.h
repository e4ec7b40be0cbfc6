#pragma once

#include "tarnwell/shadow/script_class.h"

namespace tarnwell::binding {

// What scripts can do with every element. An element's class begins with them.
extern const ScriptMember kNodeMembers[52];

extern const ScriptClass kPseudoNodeClass;

}  // namespace tarnwell::binding
