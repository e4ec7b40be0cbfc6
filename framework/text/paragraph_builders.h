#pragma once

#include <vector>

#include "engine/ui/include/ui_library.h"

namespace framework {

// The builders of the last paragraphs. Each has worked out its style, which costs as much as a
// short text, and a page has a dozen for thousands of texts.
class ParagraphBuilders {
 public:
  // A builder that has no text yet.
  ui::Ref<ui::ParagraphBuilder> For(const ui::ParagraphStyle& style);
  void Visit(vm::Visitor& visitor) const;

 private:
  struct Kept {
    ui::ParagraphStyle style;
    vm::Value builder;
  };
  std::vector<Kept> kept_;  // the one used last is the last
};

}  // namespace framework
