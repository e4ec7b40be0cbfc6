#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "css/values/keywords.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/common/filter_operations.h"
#include "tarnwell/common/transform_operations.h"
#include "tarnwell/css/css_property_id.h"
#include "tarnwell/css/feature_flags.h"
#include "tarnwell/css/style_types.h"
#include "tarnwell/css/style_variables.h"
#include "tarnwell/css/timing_data.h"

// The resolved style of an element: a value for every property, in groups that styles share as long
// as they agree.
//
//   base::RefPtr<ComputedStyle> style = ComputedStyle::Initial(flags).Clone();
//   style->InheritFrom(parent_style);
//   style->SetWidth(Length::Fixed(100));      // or through the property: css::GetProperty(id)
//   style->CompareWith(old_style);            // what has changed is in changed()
//   style->AdjustStyle();
//   use(style->box().width);
//
// Once others can see a style it isn't written any more: who wants to write takes a Clone() first.
namespace tarnwell {

// A group of values that several styles share. Access() gives its owner one of its own to write in.
template <typename Group>
class DataRef {
 public:
  DataRef() : group_(base::MakeRefCounted<Shared>()) {}

  const Group& operator*() const { return *group_; }
  const Group* operator->() const { return group_.get(); }
  Group& Access() {
    if (!group_->HasOneRef()) group_ = base::MakeRefCounted<Shared>(*group_);
    return *group_;
  }
  bool IsSameAs(const DataRef& other) const { return group_ == other.group_; }

 private:
  struct Shared : base::RefCountedThreadSafe<Shared>, Group {};
  base::RefPtr<Shared> group_;
};

class ComputedStyle : public base::RefCountedThreadSafe<ComputedStyle> {
 public:
  // The members' initialisers are the initial values of the properties; what the feature flags
  // change stands in the constructor.

  struct BoxData {
    Length width{Length::Kind::Auto};
    Length height{Length::Kind::Auto};
    Length min_width{Length::Kind::Auto};
    Length min_height{Length::Kind::Auto};
    Length max_width{Length::Kind::Undefined};
    Length max_height{Length::Kind::Undefined};
    int32_t z_index = 0;                      // Also for "auto".
    Length aspect_ratio{Length::Kind::Auto};  // Width through height, as a Percent.

    bool operator==(const BoxData&) const = default;
  };

  struct FlexibleData {
    KeywordByte<bo::FlexDirection> flex_direction = bo::FlexDirection::Column;
    KeywordByte<bo::JustifyContent> justify_content = bo::JustifyContent::FlexStart;
    KeywordByte<bo::AlignContent> align_content = bo::AlignContent::FlexStart;
    KeywordByte<bo::AlignItems> align_items = bo::AlignItems::Stretch;
    KeywordByte<bo::AlignSelf> align_self = bo::AlignSelf::Auto;
    KeywordByte<bo::FlexWrap> flex_wrap = bo::FlexWrap::NoWrap;
    float flex_grow = 0;
    float flex_shrink = 1;
    Length flex_basis{Length::Kind::Auto};
    int32_t order = 0;

    bool operator==(const FlexibleData&) const = default;
  };

  struct SurroundData {
    Length left{Length::Kind::Auto};
    Length top{Length::Kind::Auto};
    Length right{Length::Kind::Auto};
    Length bottom{Length::Kind::Auto};
    Length margin_left = Length::Fixed(0);
    Length margin_top = Length::Fixed(0);
    Length margin_right = Length::Fixed(0);
    Length margin_bottom = Length::Fixed(0);
    Length padding_left = Length::Fixed(0);
    Length padding_top = Length::Fixed(0);
    Length padding_right = Length::Fixed(0);
    Length padding_bottom = Length::Fixed(0);
    BorderData border;

    bool operator==(const SurroundData&) const = default;
  };

  // Of the background and of the mask.
  struct BackgroundData {
    Color color;
    Layers<BackgroundImageDatum> image;
    Layers<ImageRepeat> repeat{ImageRepeat::kRepeat, ImageRepeat::kRepeat};
    Layers<BackgroundSize> size{BoxFit::kCenter, BoxFit::kCenter};
    Layers<EdgeOffset> position_x{{CSSValueID::kLeft, Length::Percent(0)},
                                  {CSSValueID::kLeft, Length::Percent(0)}};
    Layers<EdgeOffset> position_y{{CSSValueID::kTop, Length::Percent(0)},
                                  {CSSValueID::kTop, Length::Percent(0)}};

    bool operator==(const BackgroundData&) const = default;
  };

  struct NonInheritedData {
    KeywordByte<bo::Display> display = bo::Display::Flex;
    KeywordByte<bo::BoxSizing> box_sizing = bo::BoxSizing::BorderBox;
    KeywordByte<bo::Position> position = bo::Position::Relative;
    OverflowType overflow = OverflowType::kVisible;
    TextOverflow text_overflow = TextOverflow::kClip;
    VerticalAlign vertical_align = VerticalAlign::kBaseline;
    TextDecorationLine text_decoration_line = TextDecorationLine::kNone;
    TextDecorationStyle text_decoration_style = TextDecorationStyle::kSolid;
    Color text_decoration_color = kBlack;
    Length text_decoration_thickness{Length::Kind::Auto};
    float opacity = 1;
    WillChangeData will_change;
    TransformOperations transform;
    OffsetLength transform_origin{Length::Percent(0.5), Length::Percent(0.5)};
    std::vector<ShadowData> box_shadow;
    FilterOperations filter;
    FilterOperations backdrop_filter;
    // Of a pseudo-element, as UTF-8. With an empty text it is shown, without any it isn't.
    std::optional<std::string> content;
    LazyRecord<CSSTransitionData> transitions;
    LazyRecord<CSSAnimationData> animations;

    bool operator==(const NonInheritedData&) const = default;
  };

  struct InheritedData {
    KeywordByte<bo::TextAlign> text_align = bo::TextAlign::Start;
    Visibility visibility = Visibility::kVisible;
    TextDirection direction = TextDirection::kLtr;
    WhiteSpaceType white_space = WhiteSpaceType::kNormal;
    PointerEvents pointer_events = PointerEvents::kAuto;
    FontWeight font_weight = FontWeight::k400;
    FontStyle font_style = FontStyle::kNormal;
    Color color = kBlack;
    Length font_size = Length::Fixed(16);
    LineHeight line_height = Length(Length::Kind::Auto);
    Length letter_spacing = Length::Fixed(0);
    Length word_spacing = Length::Fixed(0);
    std::vector<std::string> font_family;  // As UTF-8.
    std::vector<FontFeatureSetting> font_feature_settings;
    std::vector<ShadowData> text_shadow;

    bool operator==(const InheritedData&) const = default;
  };

  // What the resolver wants to know about a style later on. Nothing of it is a value.
  struct Notes {
    bool uses_font_size = false;       // Some length is in em.
    bool uses_variables = false;       // Some value came out of a var().
    bool inherits_explicitly = false;  // Some property that isn't inherited says "inherit".
    uint8_t pseudo_elements = 0;  // Which ones have rules here, as bits 1 << PseudoElementType.

    bool operator==(const Notes&) const = default;
  };

  // The style of an element without rules and without a parent.
  static const ComputedStyle& Initial(const FeatureFlags& flags);

  // A style with the same values, groups, declared properties and notes, and no changes.
  base::RefPtr<ComputedStyle> Clone() const;

  const BoxData& box() const { return *box_; }
  const FlexibleData& flexible() const { return *flexible_; }
  const SurroundData& surround() const { return *surround_; }
  const BackgroundData& background() const { return *background_; }
  const BackgroundData& mask() const { return *mask_; }
  const NonInheritedData& non_inherited() const { return *non_inherited_; }
  const InheritedData& inherited() const { return *inherited_; }
  // In percent the line height refers to the element itself; children get what that makes.
  LineHeight GetLineHeightForChildren() const;
  const base::RefPtr<const StyleVariables>& variables() const { return variables_; }

  // Whether it has animations or transitions, which may move nothing.
  bool IsInMotion() const {
    return non_inherited_->animations.exists() || non_inherited_->transitions.exists();
  }

  // A side without a style has no width.
  Length GetBorderLeftWidth() const { return UsedWidth(surround_->border.left); }
  Length GetBorderTopWidth() const { return UsedWidth(surround_->border.top); }
  Length GetBorderRightWidth() const { return UsedWidth(surround_->border.right); }
  Length GetBorderBottomWidth() const { return UsedWidth(surround_->border.bottom); }

 private:
  DataRef<BoxData> box_;
  DataRef<FlexibleData> flexible_;
  DataRef<SurroundData> surround_;
  DataRef<BackgroundData> background_;
  DataRef<BackgroundData> mask_;
  DataRef<NonInheritedData> non_inherited_;
  DataRef<InheritedData> inherited_;

 public:
  // SetWidth, SetMarginLeft and so on, one for each longhand: writes a value that is another one
  // and marks the property as changed.
#define LONGHAND(name, group, field, codec, flags)  \
  void Set##name(decltype(group##_->field) value) { \
    if (group##_->field == value) return;           \
    group##_.Access().field = std::move(value);     \
    MarkChanged(CSSPropertyID::k##name);            \
  }
#include "tarnwell/css/css_properties.inc"

  // Takes over the parent's inherited values and its variables.
  void InheritFrom(const ComputedStyle& parent);

  // The custom properties that are in force here, the inherited ones included.
  void SetVariables(base::RefPtr<const StyleVariables> variables) {
    variables_ = std::move(variables);
  }

  // Copies one longhand from another style and counts it as declared.
  void SubsumeProperty(const ComputedStyle& other, CSSPropertyID id);

  // Marks what differs from the element's previous style, and shares with it what doesn't.
  void CompareWith(const ComputedStyle& previous);

  // Every longhand whose values differ, and kVariable if the custom properties do.
  PropertySet Differences(const ComputedStyle& other) const;

  // Adds to the changed properties those that have to be applied again because of them.
  void AdjustStyle();

  const PropertySet& changed() const { return changed_; }

  // The longhands that rules, inline style or animations have given a value.
  const PropertySet& declared() const { return declared_; }
  void SetDeclared(const PropertySet& declared) { declared_ = declared; }

  const Notes& notes() const { return notes_; }
  Notes& notes() { return notes_; }

  // For MakeRefCounted; use Initial() or Clone().
  explicit ComputedStyle(const FeatureFlags& flags);
  ComputedStyle(const ComputedStyle& other) = default;

 private:
  static Length UsedWidth(const BorderSide& side) {
    return side.style == EBorderStyle::kNone ? Length::Fixed(0) : side.width;
  }
  void MarkChanged(CSSPropertyID id) {
    if (!kUnmarkedProperties.Has(id)) changed_.Add(id);
  }
  const DataRef<InheritedData>& InheritedByChildren() const;

  PropertySet changed_;
  PropertySet declared_;
  Notes notes_;
  base::RefPtr<const StyleVariables> variables_;

  // What children inherit where that isn't inherited_ itself, kept so that they share it. Only used
  // by InheritFrom, on the thread that resolves styles; other threads copy styles, which leaves it
  // out.
  struct ForChildren {
    ForChildren() = default;
    ForChildren(const ForChildren&) {}

    std::optional<DataRef<InheritedData>> source, result;
  };
  mutable ForChildren for_children_;
};

}  // namespace tarnwell
