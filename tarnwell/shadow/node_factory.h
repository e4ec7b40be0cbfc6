#pragma once

#include <initializer_list>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/shadow/script_class.h"
#include "tarnwell/shadow/shadow_node.h"

namespace tarnwell {

// A kind of element. Its file in components/ brings class, members and this row; elements.inc lists
// it. For an element `Swiper`:
//
//   constexpr binding::ScriptMember kMembers[] = {...};
//   const ElementClass kSwiperElement = {
//       .script = {"SwiperShadowNode", {binding::kNodeMembers, kMembers}},
//       .type = ShadowNodeType::kSwiper,
//       .tags = {"swiper", "zt-swiper"},
//       .make = &MakeElement<SwiperNode>,
//   };
struct ElementClass {
  binding::ScriptClass script;
  ShadowNodeType type;
  ShadowNodeFlags marks{};
  std::initializer_list<const char*> tags;
  base::RefPtr<ShadowNode> (*make)(ShadowTree&, const ElementClass&, const base::AtomString& tag);
};

#define ELEMENT(Name) extern const ElementClass k##Name##Element;
#include "tarnwell/shadow/components/elements.inc"
#undef ELEMENT

template <typename T>
base::RefPtr<ShadowNode> MakeElement(ShadowTree& tree, const ElementClass& element,
                                     const base::AtomString& tag) {
  return base::MakeRefCounted<T>(tree, element.type, tag);
}

struct NodeFactory {
  // `kind`: "empty" for an element, "text" for a raw text, "fragment". Any other kind, like a tag
  // that nobody knows, gives a view.
  static base::RefPtr<Node> Create(const base::AtomString& kind, const base::AtomString& tag,
                                   ShadowTree& tree);
  // An element of the class that `element` names as a tag, but with a tag of its own.
  static base::RefPtr<Node> CreateNamed(const base::AtomString& element,
                                        const base::AtomString& tag, ShadowTree& tree);
};

}  // namespace tarnwell
