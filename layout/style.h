#pragma once
// The style of a layout node. Most nodes change few properties, so the properties stand in nine
// groups that all nodes share until they change one of them.

#include <cstdint>
#include <optional>

#include "css/values/keywords.h"
#include "layout/bonode.h"
#include "layout/geometry.h"
#include "layout/style_properties.h"

namespace bo::layout {

// A length as a style specifies it.
class DefLength {
 public:
  enum class Kind : uint32_t { Undefined, Auto, Points, Percent, Custom };

  static constexpr DefLength Undefined() { return DefLength(Kind::Undefined, 0.0f); }
  static constexpr DefLength Auto() { return DefLength(Kind::Auto, 0.0f); }
  static constexpr DefLength Points(float points) { return DefLength(Kind::Points, points); }
  static constexpr DefLength Percent(float fraction) { return DefLength(Kind::Percent, fraction); }
  static constexpr DefLength Custom(int32_t calc_handle) { return DefLength(calc_handle); }

  constexpr Kind kind() const { return kind_; }
  constexpr float number() const { return number_; }
  constexpr int32_t calc_handle() const { return calc_handle_; }
  constexpr bool depends_on_base() const { return kind_ >= Kind::Percent; }

  // The length in points, absent when nothing is specified or a percentage has no base. What isn't
  // a usable number counts as not specified.
  Length resolve(Length base, BOResolveCalcFunc calc) const {
    switch (kind_) {
      case Kind::Undefined:
      case Kind::Auto:
        return kAbsent;
      case Kind::Points:
        return usable_or_absent(number_);
      case Kind::Percent:
        return usable_or_absent(base * Length(number_));
      case Kind::Custom:
        return calc ? usable_or_absent(calc(calc_handle_, float(or_zero(base)))) : 0;
    }
    return kAbsent;
  }

  // For margins, where only "auto" leaves the length to the layout.
  Length resolve_margin(Length base, BOResolveCalcFunc calc) const {
    return kind_ == Kind::Undefined ? 0 : resolve(base, calc);
  }

  // As numbers: NaN equals nothing, so setting it always is a change.
  friend constexpr bool operator==(const DefLength& a, const DefLength& b) {
    if (a.kind_ != b.kind_) return false;
    return a.kind_ == Kind::Custom ? a.calc_handle_ == b.calc_handle_ : a.number_ == b.number_;
  }

 private:
  constexpr DefLength(Kind kind, float number) : kind_(kind), number_(number) {}
  constexpr explicit DefLength(int32_t calc_handle)
      : kind_(Kind::Custom), calc_handle_(calc_handle) {}

  Kind kind_;
  union {
    float number_;
    int32_t calc_handle_;
  };
};

#define BO_LENGTH_FIELD(Name, field, initial) DefLength field = DefLength::initial;
#define BO_KEYWORD_FIELD(Name, field, type, initial) type field = type::initial;
#define BO_OTHER_FIELD(Name, field, type, initial) type field = initial;
#define BO_DEFINE_GROUP(type, member, ROWS)                                 \
  struct type {                                                             \
    ROWS(BO_LENGTH_FIELD, BO_KEYWORD_FIELD, BO_OTHER_FIELD, BO_OTHER_FIELD) \
  };
BO_STYLE_GROUPS(BO_DEFINE_GROUP)
#undef BO_LENGTH_FIELD
#undef BO_KEYWORD_FIELD
#undef BO_OTHER_FIELD
#undef BO_DEFINE_GROUP

// One group of a node's style: the initial values, shared by everyone, until the first change.
template <class Group>
class SharedGroup {
 public:
  SharedGroup() = default;
  SharedGroup(const SharedGroup&) = delete;
  SharedGroup& operator=(const SharedGroup&) = delete;
  ~SharedGroup() {
    if (is_private()) delete group_;
  }

  const Group* operator->() const { return group_; }
  const Group& operator*() const { return *group_; }
  bool is_private() const { return group_ != &kInitial; }
  Group& edit() {
    if (!is_private()) group_ = new Group;
    return const_cast<Group&>(*group_);
  }

 private:
  static constexpr Group kInitial{};
  const Group* group_ = &kInitial;
};

// A group that is no larger than a pointer lies in the node itself: every step of a layout asks for
// `display`.
template <class Group>
requires(sizeof(Group) <= sizeof(void*)) class SharedGroup<Group> {
 public:
  const Group* operator->() const { return &group_; }
  const Group& operator*() const { return group_; }
  bool is_private() const { return is_private_; }
  Group& edit() {
    is_private_ = true;
    return group_;
  }

 private:
  Group group_;
  bool is_private_ = false;
};

struct Style {
#define BO_GROUP_MEMBER(type, member, ROWS) SharedGroup<type> member;
  BO_STYLE_GROUPS(BO_GROUP_MEMBER)
#undef BO_GROUP_MEMBER

  const DefLength& length(Axis axis) const { return axis == Axis::X ? size->width : size->height; }
  bool is_horizontal() const { return other->writing_mode == WritingMode::HorizontalTb; }
  // Absent unless it is a ratio that can be used.
  Length aspect_ratio() const {
    const float ratio = other->aspect_ratio.value_or(0);
    return ratio > 0 && usable(ratio) ? Length(ratio) : kAbsent;
  }
  // What the ratio makes of the length across this axis; absent without one.
  Length by_ratio(Axis axis, Length across) const {
    return axis == Axis::X ? across * aspect_ratio() : across / aspect_ratio();
  }
  // Whether the border box along an axis depends on the inner size of the parent there.
  bool depends_on_parent(Axis axis) const;
};

}  // namespace bo::layout
