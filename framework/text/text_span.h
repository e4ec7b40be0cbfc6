#pragma once

#include <string>

#include "framework/render/render_object.h"

namespace framework {

struct TextShadow final : vm::NativeObject {
  TextShadow(Color color, double dx, double dy, double blur);
  void Visit(vm::Visitor&) const override {}
  const engine::TextShadow shadow;
};

// As the UI engine takes them.
engine::FontChoice FontOf(const TextStyle& style);
ui::TextStyle ToUiStyle(const TextStyle& style, const ListOf<TextShadow>& shadows);

// Words of one look, and then what is in the same element: more spans, and boxes.
class RenderTextSpan final : public RenderObject {
 public:
  RenderTextSpan(Peer peer, Utf8 text, const TextStyle& style, const ListOf<TextShadow>& shadows,
                 const Children& children);
  void Visit(vm::Visitor& visitor) const override;
  Peer target() const override { return peer_; }

  std::string text;
  TextStyle style;
  ListOf<TextShadow> shadows;

 private:
  const Peer peer_;
};

// A box that flows with the words: a layout root of its own.
class RenderWidgetSpan final : public RenderObject {
 public:
  RenderWidgetSpan(VerticalAlign alignment, RenderObject* child);

  // The size with the margins. An infinite width leaves it the one that it wants.
  Size Measure(float width);

  // Behind the last line that is shown, or under an ellipsis, there is no place for it.
  void SetCutOff(bool is_cut_off);
  bool IsGone() const override { return is_cut_off_; }

  VerticalAlign alignment;

 private:
  bool is_cut_off_ = false;
};

}  // namespace framework
