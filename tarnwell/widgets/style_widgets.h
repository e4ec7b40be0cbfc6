#pragma once

#include "tarnwell/widgets/widget.h"
#include "tarnwell/widgets/widget_manager.h"

// Widgets that a style brings to a chain. They keep no values: what they show is read from the
// node's style, when they are mounted and when it changes.
namespace tarnwell {

class Opacity final : public WrapperWidget {
 public:
  static constexpr WidgetIdentifier kPlace = WidgetIdentifier::kOpacity;

  explicit Opacity(WidgetManager& chain) : WrapperWidget(chain, WidgetType::kOpacity) {}
  std::string Description() const override { return "Opacity"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;

  void SendOpacity() const;
};

class FilterWidget final : public WrapperWidget {
 public:
  static constexpr WidgetIdentifier kPlace = WidgetIdentifier::kFilter;

  explicit FilterWidget(WidgetManager& chain) : WrapperWidget(chain, WidgetType::kFilter) {}
  std::string Description() const override { return "Filter"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;

  void SendFilter() const;
};

class BackdropFilter final : public WrapperWidget {
 public:
  static constexpr WidgetIdentifier kPlace = WidgetIdentifier::kBackdropFilter;

  explicit BackdropFilter(WidgetManager& chain)
      : WrapperWidget(chain, WidgetType::kBackdropFilter) {}
  std::string Description() const override { return "BackdropFilter"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;

  void SendFilter() const;
};

// Clips at the inner edge of the border.
class ClipRRect final : public WrapperWidget {
 public:
  static constexpr WidgetIdentifier kPlace = WidgetIdentifier::kClipRRect;

  explicit ClipRRect(WidgetManager& chain) : WrapperWidget(chain, WidgetType::kClipRRect) {}
  std::string Description() const override { return "ClipRRect"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  void OnMounted() override;

  void SendClip() const;

 private:
  bool IsDisabled() const;
};

// For the framework: the number, and whether it is a fraction.
Amount AmountOf(const Length& length);
CornerRadii RadiiOf(const ComputedStyle& style);

}  // namespace tarnwell
