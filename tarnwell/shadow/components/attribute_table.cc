/*
 * Sets the attributes that concern a node itself, warns developers of values that a reader
 * refused, and converts numbers to indices. Tables of elements take the two setters as rows
 * through set_on_node; elements without a table get the same rows through HandleSharedAttributes.
 */
#include "tarnwell/shadow/components/attribute_table.h"

#include "tarnwell/css/developer_log.h"

namespace tarnwell {

namespace internal {

// Only the boolean false takes it back.
void SetHidden(ShadowNode& node, const binding::PlainJSValue& value) {
  static const ScopedClass kHidden{0,
                                   base::AtomString::FromUtf8("__zt_builtin_component_hidden__")};
  const bool* boolean = value.As<bool>();
  // The pointer tells the type, its target the value: the number 0 or an empty text is no boolean
  // and therefore hides.
  if (boolean && !*boolean) {
    node.RemoveScopedClass(kHidden);
  } else {
    node.AddScopedClass(kHidden);
  }
}

// Nothing takes it back.
void SetListItem(ShadowNode& node, const binding::PlainJSValue&) {
  node.SetFlag(ShadowNodeFlags::kListItem);
}

}  // namespace internal

void TellIgnored(const ShadowNode& node, std::string_view name,
                 const binding::PlainJSValue& value) {
  const bool* boolean = value.As<bool>();
  if (value.As<std::monostate>() || (boolean && !*boolean)) return;  // It is taken back.
  constexpr size_t kLongest = 40;
  const std::string* text = value.As<std::string>();
  // A boolean that gets this far is true, since false has returned above.
  const std::string given = text                 ? "the text '" + text->substr(0, kLongest) + "'"
                            : boolean            ? "true"
                            : value.As<double>() ? "a number"
                                                 : "an object";
  css::TellDeveloper(css::DeveloperLogLevel::kWarning,
                     node.tag_name().Utf8() + ": " + std::string(name) + " can't be " + given);
}

uint32_t ToUint32(double number) {
  // Infinity and NaN have no remainder that could be cast to an integer.
  if (!std::isfinite(number)) return 0;
  // fmod keeps the sign, and casting a negative double straight to unsigned is undefined, hence
  // the step through int64_t: -1.5 becomes -1, then 4294967295.
  return static_cast<uint32_t>(static_cast<int64_t>(std::fmod(std::trunc(number), 4294967296.0)));
}

namespace {
// The rows need some Props type, but setters on the node never read one.
struct NoProps {};
constexpr Attribute<NoProps> kSharedAttributes[] = {kHiddenAttribute<NoProps>,
                                                    kListItemAttribute<NoProps>};
}  // namespace

bool IsSharedAttribute(std::string_view name) {
  return std::ranges::find(kSharedAttributes, name, &Attribute<NoProps>::name) !=
         std::end(kSharedAttributes);
}

void HandleSharedAttributes(ShadowNode& node, const binding::JSArguments& attributes) {
  for (const Attribute<NoProps>& attribute : kSharedAttributes) {
    const binding::PlainJSValue* value = binding::Find(attributes, attribute.name);
    // Called without a null check, so each row of kSharedAttributes must have set_on_node.
    if (value) attribute.set_on_node(node, *value);
  }
}

}  // namespace tarnwell
