#include "tarnwell/css/style_variables.h"

namespace tarnwell {

StyleVariables::~StyleVariables() {
  // One ancestor after the other, for the chain can be as long as the tree is deep.
  base::RefPtr<const StyleVariables> next = std::move(parent_);
  while (next && next->HasOneRef()) next = std::move(next->parent_);
}

const base::AtomString* StyleVariables::Find(const base::AtomString& name) const {
  for (const StyleVariables* level = this; level; level = level->parent_.get()) {
    auto found = level->own_.find(name);
    if (found != level->own_.end()) return found->second ? &*found->second : nullptr;
  }
  return nullptr;
}

}  // namespace tarnwell
