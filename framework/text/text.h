#pragma once

#include <memory>
#include <string>
#include <vector>

#include "framework/text/fonts.h"
#include "framework/text/text_selection.h"
#include "framework/text/text_span.h"

namespace framework {

// A paragraph: all spans below it flow as one text, and boxes with them. It is built anew when one
// of them has changed, and laid out anew only for another width.
class RenderText final : public RenderObject, public FontFollower {
 public:
  RenderText(Peer peer, const TextProps& props, OnPeer mark_dirty, const Children& spans);
  // Other cores work on its words while the page is mounted.
  static std::unique_ptr<RenderText> Mount(Peer peer, const TextProps& props, OnPeer mark_dirty,
                                           const Children& spans);
  void Visit(vm::Visitor& visitor) const override;

  // The layout engine asks: whole points, in which the same lines come out again.
  Size Measure(Size min, Size max);
  float Baseline(Size size);

  void Layout(Size size) override;
  EdgeInsets Edges() const override { return EdgesOfElement(); }
  void Paint(Painter& painter) override;
  engine::Rect FindReach() override;
  bool HitTest(HitPath& path, Point point) const override;
  void ListDragTakers(std::vector<DragTaker*>& takers) override;
  void Attached() override;
  bool Animate(TimePoint now) override;

  // Null if people can't select its words.
  TextSelection* selection() const { return selection_.get(); }
  // Laid out as it is seen.
  vm::Value ShownParagraph();

  TextProps props;
  void Changed();
  // The text around this span is told of another look next: all letters stay in their places.
  static void ExpectNewLook(const RenderTextSpan& span);
  void SpansChanged(bool children_changed);
  // Words that wait for this font have come to be shown, or not to be shown.
  void WaitingChanged(const std::string& family);

 private:
  struct Box {
    RenderWidgetSpan* span;
    Size own;   // as wide as it wants to be
    Size size;  // at most as wide as the paragraph
  };
  // The words of a span, in UTF-16 units.
  struct Words {
    size_t start, end;
    const RenderTextSpan* span;
  };
  class Builder;

  void FontsChanged() override;
  ui::Ref<ui::Paragraph> paragraph() const { return paragraph_; }
  const RenderTextSpan* root() const;
  void Take(ui::Ref<ui::Paragraph> paragraph, Builder& builder);
  void MeasureBoxes(float width);
  void Prepare(float width);
  void PlaceBoxes();
  bool IsEmpty() const { return words_.empty() && boxes_.empty(); }
  std::u16string WholeText() const;
  bool HitTestWords(HitPath& path, Point point) const;
  void PaintWords(ui::Ref<ui::Canvas> canvas) const;
  void FadeOut(ui::Ref<ui::Canvas> canvas) const;

  const Peer peer_;
  const OnPeer mark_dirty_;
  vm::Value paragraph_;            // null: to be built
  bool has_old_look_ = false;      // to be built before it is painted
  bool expects_new_look_ = false;  // SpansChanged comes for nothing else
  float width_ = -1;               // at which it is laid out
  struct {
    double width = 0, height = 0;  // the room that they take there
    double width_of_one = 0;       // that would take all words
    double baseline = 0;           // of the first one
  } lines_;
  bool has_boxes_ = false;  // in what the paragraph was built of
  std::vector<Box> boxes_;
  float boxes_width_ = -1;      // the room that they were measured for
  bool boxes_changed_ = false;  // since the last layout
  std::vector<Words> words_;
  const std::unique_ptr<TextSelection> selection_;
};

}  // namespace framework
