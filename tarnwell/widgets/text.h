#pragma once

#include <string>

#include "tarnwell/renderer/ffi_types.h"
#include "tarnwell/widgets/widget.h"
#include "tarnwell/widgets/widget_manager.h"

// A paragraph and what is in it. Its root has the whole chain, which ends with Text and the first
// TextSpan; all text below is a TextSpan alone, and any other element a box behind a WidgetSpan.
namespace tarnwell {

template <typename Props>
struct Attribute;

// Run in step 1 of a batch, for elements and pseudo-elements alike.
void MakeParagraph(WidgetManager& chain, const TextProps& props);
void MakeSpan(WidgetManager& chain);
// The words of a root or of a span, later on.
void SetWords(Widget& own_widget, const std::string& words);

class Text final : public Widget, public LayoutMeasurable {
 public:
  using Props = TextProps;
  static const Attribute<Props> kAttributes[];

  Text(WidgetManager& chain, const TextProps& props)
      : Widget(chain, WidgetType::kText), props(props) {}

  std::string Description() const override;
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) override;

  Size MeasureContent(Size min, Size available, MeasureMode width_mode, MeasureMode height_mode,
                      Size max) override;
  float GetDistanceToBaseline(float width, float height) override;
  ConstraintsType GetConstraintsType() const override { return ConstraintsType::kContent; }

  void SendOverflow(const ComputedStyle& style) const;
  void SendMaxLines() const;
  // A span of it has other words, another style or other children.
  void Changed(bool changes_size, bool children_changed) const;

  TextProps props;  // as the attributes have it

 private:
  TextOverflow OverflowOf(const ComputedStyle& style) const;
};

class TextSpan final : public ContainerWidget {
 public:
  explicit TextSpan(WidgetManager& chain) : ContainerWidget(chain, WidgetType::kTextSpan) {}

  std::string Description() const override;
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;
  bool ApplyStyleProperty(CSSPropertyID id, const ComputedStyle& style) override;
  bool Shows(const Widget& child) const override {
    return child.type() == WidgetType::kTextSpan || child.type() == WidgetType::kWidgetSpan;
  }

  void SetWords(const std::string& words);

 protected:
  const ChildSlots& child_slots() const override;

 private:
  static void SendChildren(const Widget& span);

  std::string words_;
};

class WidgetSpan final : public WrapperWidget {
 public:
  static constexpr WidgetIdentifier kPlace = WidgetIdentifier::kWidgetSpan;

  explicit WidgetSpan(WidgetManager& chain) : WrapperWidget(chain, WidgetType::kWidgetSpan) {}

  std::string Description() const override { return "WidgetSpan"; }
  size_t GetAllocationSize() const override { return sizeof(*this); }
  Dart_Handle Mount() override;

  void SendAlignment() const;
};

}  // namespace tarnwell
