#pragma once

#include "tarnwell/shadow/node.h"

namespace tarnwell {

// Holds siblings that scripts build apart from any page and then move into an element in one step.
// It is never a child itself, and can be filled again.
class Fragment final : public Node {
 public:
  Fragment() : Node(/*is_fragment=*/true) {}

  const binding::ScriptClass* script_class() const override;
};

}  // namespace tarnwell
