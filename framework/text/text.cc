/*
 * Lays out and paints a text made of nested spans, with boxes flowing among the words. `Builder`
 * walks the spans once and makes a single paragraph, with a list of which units belong to which
 * span; hit tests and selection rely on that list. The paragraph is a cache: changes set it to
 * null, and `Prepare` builds it again and breaks its lines when someone needs them. Boxes have to
 * be measured before that, since their sizes go into the paragraph. So `Measure` and `Layout` both
 * call `MeasureBoxes` first, then `Prepare`.
 */
#include "framework/text/text.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "framework/handle_scope.h"
#include "framework/render/painter.h"
#include "framework/render/rects.h"
#include "framework/render/walk.h"
#include "framework/text/fonts.h"
#include "framework/text/utf16.h"
#include "framework/window.h"

namespace framework {

namespace {

constexpr float kUnbounded = std::numeric_limits<float>::infinity();

// What isn't inherited, but holds for all that is in a span, unless that has its own.
TextStyle UnderParent(TextStyle style, const TextStyle& parent) {
  // A background without alpha counts as none. The four decoration fields go together, so a span
  // with its own line never gets its parent's colour or thickness.
  if (!style.background.alpha()) style.background = parent.background;
  if (style.decoration_line == TextDecorationLine::kNone) {
    style.decoration_line = parent.decoration_line;
    style.decoration_style = parent.decoration_style;
    style.decoration_color = parent.decoration_color;
    style.decoration_thickness = parent.decoration_thickness;
  }
  return style;
}

// Bytes of the form 10xxxxxx continue a character and count nothing. Any other byte counts one,
// and from 0xF0 one more, because a character of four bytes is a surrogate pair in UTF-16: "é" has
// two bytes and counts 1, an emoji of four bytes counts 2.
size_t CountUtf16(std::string_view utf8) {
  size_t count = 0;
  for (const char c : utf8) {
    const auto byte = static_cast<uint8_t>(c);
    count += ((byte & 0xC0) != 0x80) + (byte >= 0xF0);
  }
  return count;
}

}  // namespace

// The base takes the fonts' count of changes now, so `Attached` can tell whether fonts have come
// between mounting and being put on a page.
RenderText::RenderText(Peer peer, const TextProps& props, OnPeer mark_dirty, const Children& spans)
    : FontFollower(window().fonts()),
      props(props),
      peer_(peer),
      mark_dirty_(mark_dirty),
      selection_(props.user_select ? std::make_unique<TextSelection>(*this) : nullptr) {
  SetChildren(spans);
}

// The paragraph and the spans in both lists are heap objects held by bare references, so they have
// to be reported here besides what the base reports.
void RenderText::Visit(vm::Visitor& visitor) const {
  RenderObject::Visit(visitor);
  visitor.Visit(paragraph_);
  for (const Box& box : boxes_) visitor.Visit(box.span);
  for (const Words& words : words_) visitor.Visit(words.span);
}

const RenderTextSpan* RenderText::root() const {
  return dynamic_cast<const RenderTextSpan*>(first_child());
}

// The full way: new paragraph, new layout, new paint. An expected new look is covered by it, so
// that flag is dropped, or it would make a later, larger change pass as one of looks only.
void RenderText::Changed() {
  expects_new_look_ = false;
  paragraph_ = {};
  MarkNeedsLayout();
  MarkNeedsPaint();
}

// Marks the nearest text above the span. The mark holds for one `SpansChanged`, which uses it up.
void RenderText::ExpectNewLook(const RenderTextSpan& span) {
  for (RenderObject* object = span.parent(); object; object = object->parent()) {
    if (auto* const text = dynamic_cast<RenderText*>(object)) {
      text->expects_new_look_ = true;
      return;
    }
  }
}

void RenderText::SpansChanged(bool children_changed) {
  // Without the mark, or with other children, the size may differ and everything is done anew.
  // Otherwise the old paragraph stays, still good for measuring and hit tests, until `Paint`
  // replaces it.
  if (children_changed || !std::exchange(expects_new_look_, false)) return Changed();
  has_old_look_ = true;
  MarkNeedsPaint();
}

void RenderText::Attached() { FollowFonts(window().fonts()); }

void RenderText::FontsChanged() {
  Changed();
  // Other letters have other widths, so the layout engine must ask for the size again; marking the
  // render object alone wouldn't reach it.
  if (mark_dirty_) vm::CallHandler(mark_dirty_, peer_);
}

void RenderText::WaitingChanged(const std::string& family) {
  const bool has_words = std::ranges::any_of(words_, [&](const Words& words) {
    const std::vector<std::string>& families = words.span->style.font_families;
    return !families.empty() && families.front() == family;
  });
  if (!has_words) return;
  // No layout is needed: hidden words differ from shown ones only in colour, decoration and
  // shadows, which take no room.
  paragraph_ = {};
  MarkNeedsPaint();
}

// ---- Building -------------------------------------------------------------------------------

// Goes over the spans by a loop, for they may lie as deep in each other as elements can.
class RenderText::Builder {
 public:
  Builder(const TextProps& props, const std::vector<Box>& boxes) : props_(props), boxes_(boxes) {}

  ui::Ref<ui::Paragraph> Build(const RenderTextSpan* root) {
    root_ = root;
    if (root) Open(*root, TextStyle());
    while (!open_.empty()) {
      // Each open span remembers which child comes next. When there is none, the span is closed
      // and the one around it goes on where it was.
      const RenderObject* next = open_.back().next_child;
      if (!next) {
        open_.pop_back();
        continue;
      }
      // Moved on before `Open`, which appends to `open_` and so may move its elements elsewhere.
      open_.back().next_child = next->next_sibling();
      if (const auto* span = dynamic_cast<const RenderTextSpan*>(next)) {
        Open(*span, open_.back().style);
      } else if (const auto* box = dynamic_cast<const RenderWidgetSpan*>(next)) {
        AddBox(*box);
      }
    }
    // Neither words nor boxes were added, so nothing has begun the paragraph. An empty one is
    // built all the same, in the root's style if there is a root.
    if (builder_.value().IsNull()) {
      Begin(root ? ToUiStyle(root->style, root->shadows) : ui::TextStyle());
    }
    const auto paragraph = ui::Make<ui::Paragraph>();
    ui::ParagraphBuilder_build(builder_, paragraph);
    return paragraph;
  }

  std::vector<Words> TakeWords() { return std::move(words_); }
  bool has_boxes() const { return has_boxes_; }
  // A box that hasn't been measured is left out.
  bool lacks_boxes() const { return lacks_boxes_; }

 private:
  struct OpenSpan {
    const RenderTextSpan* span;
    const RenderObject* next_child;
    TextStyle style;
  };

  void Open(const RenderTextSpan& span, const TextStyle& parent) {
    // `parent` may lie in `open_` itself. The merged style is complete before the list grows, so
    // the reference is no longer needed then.
    open_.push_back({&span, span.first_child(), UnderParent(span.style, parent)});
    if (span.text.empty()) return;
    AddInStyle([&] { ui::ParagraphBuilder_addText(builder_, span.text); });
    // The span's own words come before its children. With "ab", a box and "cd" the entries are 0
    // to 2 and 3 to 5, and the box has unit 2.
    const size_t start = std::exchange(length_, length_ + CountUtf16(span.text));
    words_.push_back({start, length_, &span});
  }

  void AddBox(const RenderWidgetSpan& span) {
    has_boxes_ = true;
    const auto box = std::ranges::find(boxes_, &span, &Box::span);
    // Found by identity among those that `MeasureBoxes` has listed. A missing one adds no
    // placeholder and no unit, and the caller learns of it by `lacks_boxes`.
    if (box == boxes_.end()) {
      lacks_boxes_ = true;
      return;
    }
    using enum engine::PlaceholderAlignment;
    const auto alignment = span.alignment == VerticalAlign::kTop      ? kTop
                           : span.alignment == VerticalAlign::kBottom ? kBottom
                           : span.alignment == VerticalAlign::kMiddle ? kMiddle
                                                                      : kAboveBaseline;
    AddInStyle([&] {
      ui::ParagraphBuilder_addPlaceholder(builder_, box->size.width, box->size.height, alignment,
                                          engine::TextBaseline::kAlphabetic, 0.0);
    });
    ++length_;
  }

  // The style of the innermost open span. Most texts have but one, which is that of the paragraph.
  template <typename Add>
  void AddInStyle(Add&& add) {
    const auto& [span, next_child, merged] = open_.back();
    ui::TextStyle style = ToUiStyle(merged, span->shadows);
    // Words take their place, but aren't seen as long as their font is on its way.
    if (window_.fonts().IsPending(merged.font_families)) {
      style.color = 0;
      style.decoration = 0;
      style.shadows.clear();
    }
    // What is added first gives the paragraph its style and needs no push. Later pieces push
    // theirs only if it differs, and pop it at once: merged styles are complete, so they needn't
    // lie on each other in the engine.
    if (builder_.value().IsNull()) Begin(style);
    const bool is_own = ui::AreSame(style, style_);
    if (!is_own) ui::ParagraphBuilder_pushStyle(builder_, style);
    add();
    if (!is_own) ui::ParagraphBuilder_pop(builder_);
  }

  void Begin(ui::TextStyle style) {
    // A negative `max_lines` is raised to 0 before the cast, where -1 would turn into 4294967295.
    ui::ParagraphStyle paragraph{
        .align = static_cast<engine::TextAlign>(props_.align),
        .direction = props_.direction == TextDirection::kRtl ? engine::TextDirection::kRightToLeft
                                                             : engine::TextDirection::kLeftToRight,
        .soft_wrap = props_.soft_wrap,
        .max_lines = static_cast<uint32_t>(std::max(props_.max_lines, 0)),
        .ellipsis = props_.overflow == TextOverflow::kEllipsis ? u"…" : u"",
        .text = std::move(style)};
    if (root_) {
      // Smaller words don't make a line lower.
      paragraph.strut = engine::StrutStyle{.font = FontOf(root_->style),
                                           .font_size = root_->style.font_size,
                                           .height = root_->style.height,
                                           .half_leading = true};
    }
    builder_ = window_.paragraph_builders().For(paragraph);
    // Moved out only now, since `For` compares the whole style and may keep a copy of it.
    style_ = std::move(paragraph.text);
  }

  Window& window_ = Window::Current();
  const TextProps& props_;
  const std::vector<Box>& boxes_;
  const RenderTextSpan* root_ = nullptr;
  std::vector<OpenSpan> open_;
  ui::Ref<ui::ParagraphBuilder> builder_;
  ui::TextStyle style_;  // of the paragraph
  size_t length_ = 0;    // in UTF-16 units
  std::vector<Words> words_;
  bool has_boxes_ = false, lacks_boxes_ = false;
};

// Before the text itself is there, for as long as that isn't in the heap no native may be called.
std::unique_ptr<RenderText> RenderText::Mount(Peer peer, const TextProps& props, OnPeer mark_dirty,
                                              const Children& spans) {
  const HandleScope scope;
  const std::vector<Box> none;
  // No box can have been measured yet. If the text has one, this paragraph is thrown away and
  // `Prepare` builds another after `MeasureBoxes`.
  Builder builder(props, none);
  const auto* root = spans.empty() ? nullptr : dynamic_cast<const RenderTextSpan*>(spans.front());
  const ui::Ref<ui::Paragraph> paragraph = builder.Build(root);
  if (!builder.lacks_boxes()) ui::Paragraph_prepare(paragraph);
  auto text = std::make_unique<RenderText>(peer, props, mark_dirty, spans);
  if (!builder.lacks_boxes()) text->Take(paragraph, builder);
  return text;
}

void RenderText::Take(ui::Ref<ui::Paragraph> paragraph, Builder& builder) {
  paragraph_ = paragraph.value();
  has_old_look_ = false;
  // No real width is negative, so the next `Prepare` is sure to break the lines of the new
  // paragraph.
  width_ = -1;
  words_ = builder.TakeWords();
  has_boxes_ = builder.has_boxes();
  if (selection_) selection_->TextChanged(WholeText());
}

void RenderText::MeasureBoxes(float width) {
  // `has_boxes_` tells of the last paragraph built. Without a paragraph it may be out of date, so
  // the spans are searched again.
  if (!paragraph_.IsNull() && !has_boxes_) return;
  const std::vector<Box> before = std::exchange(boxes_, {});
  for (RenderObject* object = first_child(); object;) {
    auto* const span = dynamic_cast<RenderWidgetSpan*>(object);
    if (span) {
      Box& box = boxes_.emplace_back(Box{span, {}, {}});
      // First without a limit, to learn what the box wants by itself. One that wants 300 in a room
      // of 200 is measured again with 200; `own` stays 300.
      box.own = box.size = span->Measure(kUnbounded);
      if (box.own.width > width) box.size = span->Measure(width);
    }
    // What lies within a box belongs to the box, so the walk doesn't go below it.
    object = NextBelow(*this, object, /*enters=*/!span);
  }
  const bool are_as_wanted = std::ranges::equal(before, boxes_, {}, &Box::own, &Box::own);
  const bool are_as_large = std::ranges::equal(before, boxes_, {}, &Box::size, &Box::size);
  if (!are_as_large) {
    // The sizes are built into the paragraph as placeholders, so it can't be kept.
    paragraph_ = {};
    MarkNeedsPaint();  // The words behind them move, even if the text stays as large as it is.
  }
  // In another room they may need other lines without having changed.
  const bool is_same_room = std::exchange(boxes_width_, width) == width;
  // A box that wants 300 and shrinks because the room goes from 200 to 150 hasn't changed. One
  // that wants 320 instead of 300 has, even if both are cut to 200. The flag gathers over several
  // calls, for `Measure` may notice what only `Layout` reports.
  boxes_changed_ |= !before.empty() && !(are_as_wanted && (are_as_large || !is_same_room));
}

void RenderText::Prepare(float width) {
  const HandleScope scope;
  if (paragraph_.IsNull()) {
    Builder builder(props, boxes_);
    const ui::Ref<ui::Paragraph> paragraph = builder.Build(root());
    Take(paragraph, builder);
  }
  // Asking again with the same width costs nothing, so each method that needs `lines_` can call
  // this first.
  if (width_ == width) return;
  const ui::Numbers numbers = ui::Paragraph_measure(paragraph(), width);
  width_ = width;
  lines_ = {numbers[0], numbers[1], numbers[2], numbers[3]};
}

// ---- Layout ---------------------------------------------------------------------------------

Size RenderText::Measure(Size min, Size max) {
  // This may drop the paragraph, so it has to come before `Prepare`.
  MeasureBoxes(max.width);
  Prepare(max.width);
  if (IsEmpty()) return min;
  const auto whole = [](double length) { return static_cast<float>(std::ceil(length)); };
  // Words that need several lines take all the room that there is, as in browsers.
  const double room = std::min<double>(lines_.width_of_one, max.width);
  // If one line would need 500 and the room is 300, the width is 300, even if the longest line
  // after breaking has 280. Words that need 120.4 get 121.
  const float width = whole(std::max(lines_.width, room));
  constexpr double kRounding = 0.01;  // Line heights come as multiples of the font size.
  // A height of 40.004 gives 40 and not 41. Where the least and the greatest width are equal, that
  // width is returned as it is, without rounding.
  return {min.width == max.width ? max.width : std::max(min.width, width),
          std::max(min.height, whole(lines_.height - kRounding))};
}

float RenderText::Baseline(Size size) {
  Prepare(size.width);
  return static_cast<float>(lines_.baseline);
}

void RenderText::Layout(Size size) {
  // As measured: without what sums of edges lose, which could break a line that just fits.
  size = {std::round(size.width), std::round(size.height)};
  SetSize(size);
  MeasureBoxes(size.width);
  Prepare(size.width);
  PlaceBoxes();
  // Something in a box has grown, which the layout engine can't know: it keeps older answers.
  if (std::exchange(boxes_changed_, false) && mark_dirty_) vm::CallHandler(mark_dirty_, peer_);
}

// The placeholders and `boxes_` are both in the order of the spans, so equal indexes belong
// together.
void RenderText::PlaceBoxes() {
  if (boxes_.empty()) return;
  const std::vector<LetterBox> places = PlaceholdersOf(paragraph_);
  for (size_t i = 0; i < std::min(boxes_.size(), places.size()); ++i) {
    const LetterBox& place = places[i];
    // All zeros mean that the box fell behind the cut, so it is told not to show.
    boxes_[i].span->SetCutOff(place.right == 0 && place.bottom == 0);
    boxes_[i].span->SetPlace({place.left, place.top});
  }
}

// ---- Painting and touching ------------------------------------------------------------------

// Letters lean out of their lines, and lines out of a box that is too small for them: to both
// sides, for they may be centred.
engine::Rect RenderText::FindReach() {
  Prepare(size().width);
  const auto width = static_cast<float>(lines_.width), height = static_cast<float>(lines_.height);
  float beyond = 0;
  for (const Words& words : words_) {
    // With a font size of 16 this is 32; a shadow moved by 2 and 2 with a blur of 4 adds 2 + 2 +
    // 12, which makes 48. Shadows of all words add up, so the reach is rather too large than too
    // small.
    beyond = std::max(beyond, 2 * words.span->style.font_size);
    for (const TextShadow* shadow : words.span->shadows) {
      const auto& [color, offset, blur] = shadow->shadow;
      beyond += std::abs(offset.x) + std::abs(offset.y) + 3 * blur;
    }
  }
  const engine::Rect box{0, 0, size().width, size().height};
  return RenderObject::FindReach().Join(box.Outset(std::max(width - size().width, 0.f) + beyond,
                                                   std::max(height - size().height, 0.f) + beyond));
}

void RenderText::Paint(Painter& painter) {
  if (!words_.empty()) {
    painter.Draw(*this, [this](ui::Ref<ui::Canvas> canvas, Size) {
      if (has_old_look_) paragraph_ = {};
      Prepare(size().width);
      PaintWords(canvas);
    });
  }
  RenderObject::Paint(painter);
}

void RenderText::PaintWords(ui::Ref<ui::Canvas> canvas) const {
  const auto paint = [&] {
    // The selection goes first, so that it lies behind the letters.
    if (selection_ && root()) selection_->Paint(canvas, paragraph_, root()->style.color);
    ui::Paragraph_paint(paragraph(), canvas, {0, 0});
  };
  if (props.overflow == TextOverflow::kEllipsis || props.overflow == TextOverflow::kVisible) {
    return paint();
  }
  ui::Canvas_save(canvas);
  ui::Canvas_clipRect(canvas, {0, 0, size().width, size().height}, kIntersect, true);
  // Only words that are cut off fade: too many lines, or a line that is more than half a unit too
  // wide, which leaves room for rounding.
  const bool fades =
      props.overflow == TextOverflow::kFade &&
      (ui::Paragraph_didExceedMaxLines(paragraph()) || lines_.width > size().width + 0.5);
  // The words get a layer of their own, because fading lowers the alpha of what is already there
  // and would otherwise take the background along.
  if (fades) ui::Canvas_saveLayerWithoutBounds(canvas, ui::Paint());
  paint();
  if (fades) {
    FadeOut(canvas);
    ui::Canvas_restore(canvas);
  }
  ui::Canvas_restore(canvas);
}

// The end of the last line runs out.
void RenderText::FadeOut(ui::Ref<ui::Canvas> canvas) const {
  const std::vector<Line> lines = LinesOf(paragraph_);
  if (lines.empty() || !root()) return;
  const Line& last = lines.back();
  // Its words may end long before the box does.
  const double width = size().width, fading = 2 * root()->style.font_size;
  const bool to_left = props.direction == TextDirection::kRtl;
  // From left to right, with a box of 200, a font size of 14 and a line that ends at 260, `end` is
  // 200 and `start` 172. From right to left it is mirrored: `end` is the line's left edge and
  // `start` lies to its right.
  const double end = to_left ? std::max(0.0, last.left) : std::min(width, last.left + last.width);
  const double start = to_left ? std::min(width, end + fading) : std::max(0.0, end - fading);
  // Starts at the top of the last line, so the lines above stay whole.
  const ui::Rect area{to_left ? 0 : start, last.Top(), to_left ? start : width, size().height};

  const auto gradient = ui::Make<ui::Gradient>();
  ui::Gradient_Create(gradient);
  ui::Gradient_initLinear(gradient, {start, 0}, {end, 0}, {{0xFF000000, 0}, {}}, {});
  ui::Canvas_save(canvas);
  // The clip has to come before the layer: this blend mode clears whatever the layer doesn't
  // cover, and without the clip that would be the rest of the words too.
  ui::Canvas_clipRect(canvas, area, kIntersect, false);
  ui::Canvas_saveLayerWithoutBounds(canvas, {.blend_mode = engine::DlBlendMode::kDstIn});
  ui::Canvas_drawRect(canvas, area, {.shader = gradient});
  ui::Canvas_restore(canvas);
  ui::Canvas_restore(canvas);
}

bool RenderText::HitTest(HitPath& path, Point point) const {
  const bool hits = RenderObject::HitTest(path, point) || HitTestWords(path, point);
  // A text that can be selected takes hits anywhere in its box, also beside the words, and joins
  // the path after whatever was hit within it.
  if (!selection_ || !Contains(point)) return hits;
  path.Add(*this, point);
  return true;
}

bool RenderText::HitTestWords(HitPath& path, Point point) const {
  if (paragraph_.IsNull() || !Contains(point)) return false;
  // The place between two letters that is nearest: the point may lie on either side of it.
  const size_t place = PlaceAt(paragraph_, point).offset;
  const auto lies_in = [&](const Words& words) {
    const auto contains = [&](const LetterBox& box) { return box.Contains(point); };
    return std::ranges::any_of(BoxesOf(paragraph_, {words.start, words.end}), contains);
  };
  // The entries are sorted and don't overlap, so the first that ends at or behind the place is
  // where to begin. At place 2 between entries 0 to 2 and 2 to 5 both are candidates, and the
  // boxes decide which one holds the point.
  auto words = std::ranges::lower_bound(words_, place, {}, &Words::end);
  while (words != words_.end() && words->start <= place && !lies_in(*words)) ++words;
  if (words == words_.end() || words->start > place) return false;
  // From the innermost span outwards, up to but without the text itself.
  for (const RenderObject* span = words->span; span && span != this; span = span->parent()) {
    path.Add(*span, point);
  }
  return true;
}

// ---- Selecting ------------------------------------------------------------------------------

void RenderText::ListDragTakers(std::vector<DragTaker*>& takers) {
  if (selection_) takers.push_back(selection_.get());
}

// A finger rests on it.
bool RenderText::Animate(TimePoint) {
  window().pointers().contest().CheckTime();
  return false;
}

vm::Value RenderText::ShownParagraph() {
  // The paragraph may be missing or broken for another width, so it is brought up to the present
  // size before it is handed out.
  Prepare(size().width);
  return paragraph_;
}

std::u16string RenderText::WholeText() const {
  std::u16string text;
  for (const Words& words : words_) {
    // Fills the gap that a box leaves between words with its character, so offsets here are those
    // of the paragraph: "ab", a box and "cd" give five units, with "c" at 3.
    text.resize(words.start, kBoxInText);
    text += ToUtf16(words.span->text);
  }
  return text;
}

// ---- Slots ----------------------------------------------------------------------------------

namespace {

template <auto member, typename Value>
void Set(RenderText& text, Value value) {
  // The paragraph is built from `props`, so the value has to be in place before `Changed` asks for
  // a new one.
  text.props.*member = value;
  text.Changed();
}

}  // namespace

void DeclareText(Slots& slots) {
  slots.On<Slot::kMountTextRenderObject, &RenderText::Mount>();
  slots.On<Slot::kNotifyTextChanged, &RenderText::SpansChanged>();
  slots.On<Slot::kUpdateTextAlign, Set<&TextProps::align, TextAlign>>();
  slots.On<Slot::kUpdateTextDirection, Set<&TextProps::direction, TextDirection>>();
  slots.On<Slot::kUpdateTextOverflow, Set<&TextProps::overflow, TextOverflow>>();
  slots.On<Slot::kUpdateTextSoftWrap, Set<&TextProps::soft_wrap, bool>>();
  slots.On<Slot::kUpdateTextMaxLines, Set<&TextProps::max_lines, int32_t>>();
  slots.On<Slot::kMeasureTextRenderObject, &RenderText::Measure>();
  slots.On<Slot::kGetTextDistanceToBaseline, &RenderText::Baseline>();
  slots.On<Slot::kUpdateTextSpanChildren,
           [](RenderText& text, RenderTextSpan& span, Children children) {
             // The paragraph belongs to the text and not to the span, so after the span has its
             // new children the whole text is built anew.
             span.SetChildren(children);
             text.Changed();
           }>();
}

}  // namespace framework
