#pragma once

#include <cstdint>
#include <utility>

#include "tarnwell/widgets/semantics_info.h"
#include "tarnwell/widgets/widget.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

// Tells screen readers what its child is.
class Semantics final : public WrapperWidget {
 public:
  // Which parts of the information have a new value, as bits.
  enum Parts : uint8_t { kLabel = 1, kRole = 2, kHidden = 4, kDisabled = 8 };

  Semantics(WidgetManager& chain, SemanticsInfo info)
      : WrapperWidget(chain, WidgetType::kSemantics), info_(std::move(info)) {}
  std::string Description() const override { return "Semantics"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;

  void Update(SemanticsInfo info, uint8_t parts);

 private:
  SemanticsInfo info_;
};

}  // namespace tarnwell
