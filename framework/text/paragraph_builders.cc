/*
 * Keeps up to 16 builders in order of use: a search starts at the latest, a hit moves to the end,
 * and a new one pushes out the first, unused for longest.
 */
#include "framework/text/paragraph_builders.h"

#include <algorithm>

namespace framework {

ui::Ref<ui::ParagraphBuilder> ParagraphBuilders::For(const ui::ParagraphStyle& style) {
  const auto found = std::find_if(kept_.rbegin(), kept_.rend(),
                                  [&](const Kept& kept) { return ui::AreSame(kept.style, style); });
  if (found != kept_.rend()) {
    // `base()` points one behind the hit: with A, B, C and a hit on B the order becomes A, C, B.
    std::rotate(found.base() - 1, found.base(), kept_.end());
    return kept_.back().builder;
  }
  constexpr size_t kMostKept = 16;
  const auto builder = ui::Make<ui::ParagraphBuilder>();
  ui::ParagraphBuilder_Create(builder, style);
  if (kept_.size() == kMostKept) kept_.erase(kept_.begin());
  kept_.push_back({style, builder.value()});
  return builder;
}

void ParagraphBuilders::Visit(vm::Visitor& visitor) const {
  for (const Kept& kept : kept_) visitor.Visit(kept.builder);
}

}  // namespace framework
