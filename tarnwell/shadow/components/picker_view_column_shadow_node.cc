/*
 * Keeps what scripts set on a column of a picker and hears what its widget reports. Values go into
 * props_ first and from there to the widget, by Show() or as a copy when CreateConcreteWidget()
 * builds it. The indicator style comes as text, is resolved by ResolvePartStyle() and goes on as
 * height, border and background, each for itself. In the other direction, the three tell functions
 * bring the widget's reports back to the script's callbacks.
 */
#include "tarnwell/widgets/picker_view_column.h"

#include <string>
#include <utility>

#include "tarnwell/shadow/components/attribute_table.h"
#include "tarnwell/shadow/components/element_event.h"
#include "tarnwell/shadow/components/late_answers.h"
#include "tarnwell/shadow/components/part_style.h"
#include "tarnwell/shadow/node_factory.h"
#include "tarnwell/shadow/shadow_node_binding.h"
#include "tarnwell/shadow/shadow_tree.h"
#include "tarnwell/widgets/widget_manager.h"

namespace tarnwell {

namespace {

using binding::PlainJSValue;
using enum CSSPropertyID;

// Lines above and below the row in the middle.
base::RefPtr<const ComputedStyle> DefaultIndicator(Color background) {
  const auto style = ComputedStyle::Initial({}).Clone();
  style->SetHeight(Length::Fixed(34));
  style->SetBorderTopWidth(Length::Fixed(0.1f));
  style->SetBorderBottomWidth(Length::Fixed(0.1f));
  style->SetBorderTopStyle(EBorderStyle::kSolid);
  style->SetBorderBottomStyle(EBorderStyle::kSolid);
  style->SetBackgroundColor(background);
  return style;
}

// What isn't in here, such as a margin, is reported to the developer by ResolvePartStyle() and
// leaves the look alone.
constexpr PropertySet kIndicatorProperties = {
    kHeight,           kBackgroundColor,   kBorderLeftWidth, kBorderTopWidth,
    kBorderRightWidth, kBorderBottomWidth, kBorderLeftColor, kBorderTopColor,
    kBorderRightColor, kBorderBottomColor, kBorderLeftStyle, kBorderTopStyle,
    kBorderRightStyle, kBorderBottomStyle};

Border BorderOf(const ComputedStyle& style) {
  const auto line = [](const BorderSide& side) {
    return BorderLine{side.color, side.width.GetValue(), side.style};
  };
  const BorderData& border = style.surround().border;
  return {line(border.left), line(border.top), line(border.right), line(border.bottom)};
}

class PickerViewColumnShadowNode final : public ShadowNode {
 public:
  using ShadowNode::ShadowNode;

  void SetCurrent(int32_t current) {
    // Where the script listens to changes, a value may be no more than its answer to one that
    // OnChange() told. If answers_ takes it as such, neither props_ nor the widget is touched.
    if (on_change && answers_.Take(current, props_.current)) return;
    props_.current = current;
    Show<Slot::kUpdatePickerColumnCurrent, &PickerColumnProps::current>();
  }
  void SetImmediateChange(bool immediate_change) {
    props_.immediate_change = immediate_change;
    Show<Slot::kUpdatePickerColumnImmediateChange, &PickerColumnProps::immediate_change>();
  }
  void SetIndicatorStyle(std::string text) {
    indicator_text_ = std::move(text);
    // Before that the text just waits: CreateConcreteWidget() resolves whichever came last.
    if (IsInflated()) UpdateIndicator();
  }

  void OnChange(int32_t current) {
    // Noted even if nobody listens, so that a widget built anew starts from the row last reported.
    props_.current = current;
    if (!on_change) return;
    const base::RefPtr<PickerViewColumnShadowNode> held(this);  // The script may let go of it.
    answers_.Tell(current, [&] { on_change->Call({current}); });
  }

  template <auto function, auto handler, auto listen>
  static void Listen(PickerViewColumnShadowNode& node, binding::ScriptFunctionPtr callback) {
    // The callback stays on the node, and the widget gets a plain function that finds it there. A
    // null callback still makes the widget listen; for changes, OnChange() returns early then.
    node.*function = std::move(callback);
    node.MutateConcreteWidgetOnUIThread<PickerViewColumn>(
        [](PickerViewColumn& column) { (column.*listen)(handler); });
  }

  binding::ScriptFunctionPtr on_change, on_start, on_end;

 private:
  template <Slot slot, auto member>
  void Show() {
    // The value is read now and travels as a copy, so the change doesn't look into the node when
    // it runs. A column that isn't mounted just has its props updated, without a call to its slot.
    MutateConcreteWidgetOnUIThread<PickerViewColumn>(
        [value = props_.*member](PickerViewColumn& column) {
          column.props.*member = value;
          if (column.IsMounted()) column.slots().Call<slot>(column.object(), value);
        });
  }

  // Sends what differs from its last look.
  void UpdateIndicator() {
    if (!tree()) return;
    const ComputedStyle* parent =
        this->parent() ? this->parent()->style_data.computed.get() : nullptr;
    // em counts from the parent's size: with a parent at 20, a height of 2em is 40, without a
    // computed parent 32.
    const float font_size = parent ? parent->inherited().font_size.GetValue() : 16;
    const base::RefPtr<const ComputedStyle> old = indicator_;
    indicator_ = ResolvePartStyle(*tree(),
                                  {.defaults = DefaultIndicator(default_background_),
                                   .properties = kIndicatorProperties,
                                   .unsupported = "[picker-view] indicator-style unsupported "},
                                  indicator_text_, font_size);
    // Once there was a background, white takes its place.
    if (indicator_->declared().Has(kBackgroundColor)) default_background_ = Color(0xFFFFFFFF);

    props_.indicator_height = indicator_->box().height.GetValue();
    props_.indicator_border = BorderOf(*indicator_);
    props_.indicator_background = indicator_->background().color;
    // No last look means that the widget is just being built: it gets all this with props_, and
    // there is nothing to update.
    if (!old) return;
    if (old->background().color != indicator_->background().color) {
      Show<Slot::kUpdatePickerColumnIndicatorBackgroundColor,
           &PickerColumnProps::indicator_background>();
    }
    if (old->surround().border != indicator_->surround().border) {
      Show<Slot::kUpdatePickerColumnIndicatorBorder, &PickerColumnProps::indicator_border>();
    }
    if (old->box().height != indicator_->box().height) {
      Show<Slot::kUpdatePickerColumnIndicatorHeight, &PickerColumnProps::indicator_height>();
    }
  }

  WidgetMaker CreateConcreteWidget() override;

  PickerColumnProps props_;
  LateAnswers answers_;
  std::string indicator_text_;
  // Stays white after the first declared background: once "background-color: red" was set, a text
  // that names just a height gives a white indicator.
  Color default_background_;
  base::RefPtr<const ComputedStyle> indicator_;
};

using Node = PickerViewColumnShadowNode;
// Changes go through OnChange() rather than straight to the callback, because props_ and answers_
// must hear of them. Start and end have nothing to note.
constexpr OnPeerInt kTellChange = &binding::Report<&Node::OnChange, int32_t>;
constexpr OnPeer kTellStart = &binding::Report<&Node::on_start>;
constexpr OnPeer kTellEnd = &binding::Report<&Node::on_end>;

WidgetMaker PickerViewColumnShadowNode::CreateConcreteWidget() {
  // Forgetting the last look keeps UpdateIndicator() from sending single changes. It still fills
  // props_, which has to happen before they are copied below.
  indicator_ = nullptr;
  UpdateIndicator();
  const PickerHandlers handlers{.change = on_change ? kTellChange : nullptr,
                                .start = on_start ? kTellStart : nullptr,
                                .end = on_end ? kTellEnd : nullptr};
  return [props = props_, handlers](WidgetManager& chain) {
    chain.Set(WidgetIdentifier::kConcreteWidget,
              base::MakeRefCounted<PickerViewColumn>(chain, props, handlers));
  };
}

void SetCurrent(Node& node, const PlainJSValue& value) {
  const double* number = value.As<double>();
  if (!number) throw binding::ScriptError{"SetCurrent expects 1 integer number parameters"};
  // Fractions are cut off and the rest wraps at 32 bits: 2.7 gives 2, and -1 passes through
  // 4294967295 back to -1.
  node.SetCurrent(static_cast<int32_t>(ToUint32(*number)));
}
void SetImmediateChange(Node& node, const PlainJSValue& value) {
  const bool* boolean = value.As<bool>();
  if (!boolean) throw binding::ScriptError{"SetImmediateChangeChanged expects 1 bool parameters"};
  node.SetImmediateChange(*boolean);
}
void SetIndicatorStyle(Node& node, const PlainJSValue& value) {
  // Other types are ignored without an error, unlike in the two functions above.
  if (const auto* text = value.As<std::string>()) node.SetIndicatorStyle(*text);
}

constexpr binding::ScriptMember kMembers[] = {
    binding::Method<
        &Node::Listen<&Node::on_change, kTellChange, &PickerViewColumn::ListenToChanges>>(
        "onChangeEvent", 1, "onChangeEvent expects 1 parameters", 1),
    binding::Method<&Node::Listen<&Node::on_start, kTellStart, &PickerViewColumn::ListenToStarts>>(
        "onStartEvent", 1, "onStartEvent expects 1 parameters", 1),
    binding::Method<&Node::Listen<&Node::on_end, kTellEnd, &PickerViewColumn::ListenToEnds>>(
        "onEndEvent", 1, "onEndEvent expects 1 parameters", 1),
    binding::Method<&SetCurrent>("setCurrent", 1, "SetCurrent expects 1 parameters", 1),
    binding::Method<&SetImmediateChange>("setImmediateChangeChanged", 1,
                                         "SetImmediateChangeChanged expects 1 parameters", 1),
    binding::Method<&SetIndicatorStyle>("setIndicatorStyle", 1,
                                        "SetIndicatorStyle expects 1 parameters", 1),
};

}  // namespace

const ElementClass kPickerViewColumnElement = {
    .script = {"PickerViewColumnShadowNode", {binding::kNodeMembers, kMembers}},
    .type = ShadowNodeType::kPickerViewColumn,
    .tags = {"picker-view-column", "zt-picker-view-column"},
    .make = &MakeElement<PickerViewColumnShadowNode>};

}  // namespace tarnwell
