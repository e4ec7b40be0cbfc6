#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/style/node_style.h"

namespace tarnwell {

// A class name that belongs to a style scope.
struct ScopedClass {
  uint32_t scope = 0;
  base::AtomString name;

  bool operator==(const ScopedClass&) const = default;
};

enum class ShadowNodeType : uint8_t { kDefault = 0, kPseudo = 1, kView = 2, kText = 3 };

enum class ShadowNodeFlags : uint32_t {
  kInlineStyleChange = 1 << 0,
  kLocalStyleChange = 1 << 1,
  kSubtreeStyleChange = 1 << 2,
  kStyleChangeMask = 7,
  kNeedsInvalidation = 1 << 3,
  kChildInheritsExplicitly = 1 << 4,
  kConnected = 1 << 6,
};

// For now only what styling sees of a node.
class ShadowNode : public base::RefCountedThreadSafe<ShadowNode> {
 public:
  ShadowNodeType type() const { return type_; }
  const base::AtomString& id() const { return id_; }
  const base::AtomString& tag_name() const { return tag_name_; }
  const std::vector<ScopedClass>& classes() const { return classes_; }
  uint32_t style_scope() const { return style_scope_; }
  const CSSStyleDeclaration* inline_style() const { return inline_style_.get(); }

  // The parent is null within a fragment.
  ShadowNode* parent() const { return parent_; }
  ShadowNode* first_child() const { return first_child_; }
  ShadowNode* last_child() const { return last_child_; }
  ShadowNode* next_sibling() const { return next_sibling_; }
  ShadowNode* previous_sibling() const { return previous_sibling_; }
  int32_t depth() const { return depth_; }

  // Raw text takes no place among its siblings.
  bool IsSkippedBySelectors() const { return is_raw_text_; }

  bool IsConnected() const { return HasFlag(ShadowNodeFlags::kConnected); }
  bool HasFlag(ShadowNodeFlags flag) const { return flags_ & static_cast<uint32_t>(flag); }
  void SetFlag(ShadowNodeFlags flag) { flags_ |= static_cast<uint32_t>(flag); }
  void ClearFlag(ShadowNodeFlags flag) { flags_ &= ~static_cast<uint32_t>(flag); }

  void MarkNeedsStyleRecalc(ShadowNodeFlags level);

  NodeStyle style_data;

 private:
  ShadowNodeType type_ = ShadowNodeType::kView;
  bool is_raw_text_ = false;
  uint32_t flags_ = 0;
  uint32_t style_scope_ = 0;
  int32_t depth_ = 0;
  base::AtomString id_;
  base::AtomString tag_name_;
  std::vector<ScopedClass> classes_;
  base::RefPtr<const CSSStyleDeclaration> inline_style_;
  ShadowNode* parent_ = nullptr;
  ShadowNode* first_child_ = nullptr;
  ShadowNode* last_child_ = nullptr;
  ShadowNode* next_sibling_ = nullptr;
  ShadowNode* previous_sibling_ = nullptr;
};

}  // namespace tarnwell
