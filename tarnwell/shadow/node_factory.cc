#include "tarnwell/shadow/node_factory.h"

#include <unordered_map>

#include "tarnwell/shadow/fragment.h"

namespace tarnwell {

namespace {

const ElementClass* FindElement(const base::AtomString& tag) {
  using Elements = std::unordered_map<base::AtomString, const ElementClass*>;
  static const Elements& elements = *[] {
    auto* by_tag = new Elements();
    for (const ElementClass* element : {
#define ELEMENT(Name) &k##Name##Element,
#include "tarnwell/shadow/components/elements.inc"
#undef ELEMENT
         }) {
      for (const char* tag : element->tags) {
        by_tag->emplace(base::AtomString::FromUtf8(tag), element);
      }
    }
    return by_tag;
  }();
  const auto found = elements.find(tag);
  return found == elements.end() ? nullptr : found->second;
}

base::RefPtr<ShadowNode> Make(const ElementClass& element, const base::AtomString& tag,
                              ShadowTree& tree) {
  base::RefPtr<ShadowNode> node = element.make(tree, element, tag);
  node->SetScriptClass(element.script);
  node->SetFlag(element.marks);
  return node;
}

}  // namespace

base::RefPtr<Node> NodeFactory::Create(const base::AtomString& kind, const base::AtomString& tag,
                                       ShadowTree& tree) {
  static const auto kEmpty = base::AtomString::FromUtf8("empty");
  static const auto kText = base::AtomString::FromUtf8("text");
  static const auto kFragment = base::AtomString::FromUtf8("fragment");

  if (kind == kFragment) return base::MakeRefCounted<Fragment>();
  if (kind == kText) {
    base::RefPtr<ShadowNode> text = Make(kTextElement, {}, tree);
    text->SetFlag(ShadowNodeFlags::kRawText);
    return text;
  }
  return CreateNamed(kind == kEmpty ? tag : base::AtomString(), tag, tree);
}

base::RefPtr<Node> NodeFactory::CreateNamed(const base::AtomString& element,
                                            const base::AtomString& tag, ShadowTree& tree) {
  const ElementClass* found = FindElement(element);
  return Make(found ? *found : kViewElement, tag, tree);
}

}  // namespace tarnwell
