#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/stylesheet.h"
#include "tarnwell/style/node_style.h"

namespace tarnwell {

class StyleEngine;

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

// An element or a raw text of a page. So far it has its names, its links and its style; parents
// don't own their children yet.
class ShadowNode : public base::RefCountedThreadSafe<ShadowNode> {
 public:
  // Raw text has no tag name and takes no place among its siblings.
  ShadowNode(StyleEngine& engine, base::AtomString tag_name, bool is_raw_text = false)
      : engine_(engine), is_raw_text_(is_raw_text), tag_name_(std::move(tag_name)) {}

  ShadowNodeType type() const { return ShadowNodeType::kView; }
  const base::AtomString& id() const { return id_; }
  const base::AtomString& tag_name() const { return tag_name_; }
  const std::vector<ScopedClass>& classes() const { return classes_; }
  uint32_t style_scope() const { return style_scope_; }
  const CSSStyleDeclaration* inline_style() const { return inline_style_.get(); }

  ShadowNode* parent() const { return parent_; }
  ShadowNode* first_child() const { return first_child_; }
  ShadowNode* last_child() const { return last_child_; }
  ShadowNode* next_sibling() const { return next_sibling_; }
  ShadowNode* previous_sibling() const { return previous_sibling_; }
  int32_t depth() const { return depth_; }
  bool IsSkippedBySelectors() const { return is_raw_text_; }

  bool IsConnected() const { return HasFlag(ShadowNodeFlags::kConnected); }
  bool HasFlag(ShadowNodeFlags flag) const { return flags_ & static_cast<uint32_t>(flag); }
  void SetFlag(ShadowNodeFlags flag) { flags_ |= static_cast<uint32_t>(flag); }
  void ClearFlag(ShadowNodeFlags flag) { flags_ &= ~static_cast<uint32_t>(flag); }

  void SetId(base::AtomString id);
  void SetClasses(std::vector<ScopedClass> classes);
  void SetStyleScope(uint32_t scope) { style_scope_ = scope; }
  void SetInlineStyle(base::RefPtr<const CSSStyleDeclaration> style);

  // The child stands nowhere else; it comes last if `reference` is null.
  void InsertBefore(ShadowNode& child, ShadowNode* reference);
  void RemoveChild(ShadowNode& child);
  void ConnectToShadowTree();
  void DisconnectFromShadowTree();

  void MarkNeedsStyleRecalc(ShadowNodeFlags level);

  NodeStyle style_data;

 private:
  template <typename Visit>
  void ForEachInSubtree(Visit&& visit);

  StyleEngine& engine_;
  const bool is_raw_text_;
  uint32_t flags_ = 0;
  uint32_t style_scope_ = 0;
  int32_t depth_ = 0;
  base::AtomString id_;
  const base::AtomString tag_name_;
  std::vector<ScopedClass> classes_;
  base::RefPtr<const CSSStyleDeclaration> inline_style_;

  ShadowNode* parent_ = nullptr;
  ShadowNode* first_child_ = nullptr;
  ShadowNode* last_child_ = nullptr;
  ShadowNode* next_sibling_ = nullptr;
  ShadowNode* previous_sibling_ = nullptr;
};

}  // namespace tarnwell
