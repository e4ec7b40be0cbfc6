#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/ref_counted.h"
#include "tarnwell/css/css_property.h"
#include "tarnwell/css/feature_flags.h"

// Stylesheets as the renderer keeps them. Everything is shared between pages and immutable once it
// was made; only a declaration block that nobody else holds may be merged into.
namespace tarnwell {

namespace css {
enum class PseudoElementType : uint8_t { kNone = 0, kBefore = 1, kAfter = 2 };
}

// One complex selector: "view.row > #a b" has three compounds, the subject last.
struct Selector {
  // How the next compound to the right relates to this one; kNone for the subject.
  enum class Relation : uint8_t {
    kNone = 0,
    kChild = 1,
    kDescendant = 2,
    kNextSibling = 3,
    kSubsequentSibling = 4
  };
  enum class PseudoClass : uint8_t {
    kNone = 0,
    kEmpty = 1,
    kOnlyChild = 2,
    kFirstChild = 3,
    kLastChild = 4,
    kNot = 5,
    kNthChild = 6,
    kNthOfType = 7
  };

  // A member is empty where any will do.
  struct CompoundSelector {
    base::AtomString id;
    base::AtomString tag_name;
    std::vector<base::AtomString> classes;
  };

  // Matches the positions a * n + b, for n from 0.
  struct Nth {
    int32_t a = 0;
    int32_t b = 0;
    // With kNthChild: only siblings that match one of these count. Empty: all of them.
    std::vector<Selector> of;
  };

  struct ComplexSelector {
    Relation relation = Relation::kNone;
    PseudoClass pseudo_class = PseudoClass::kNone;
    css::PseudoElementType pseudo_element = css::PseudoElementType::kNone;
    CompoundSelector compound;
    std::vector<Selector> selector_list;  // What kNot excludes.
    std::unique_ptr<const Nth> nth;       // With kNthChild and kNthOfType.
  };

  std::vector<ComplexSelector> compounds;
};

// A block of declarations, of a rule or of a style attribute.
class CSSStyleDeclaration : public base::RefCountedThreadSafe<CSSStyleDeclaration> {
 public:
  explicit CSSStyleDeclaration(std::vector<CSSPropertyValue> values = {})
      : values_(std::move(values)) {}

  const std::vector<CSSPropertyValue>& values() const { return values_; }

  // Both need a block that nobody else holds. Merged properties move to the end.
  void RemovePropertyIfExists(const CSSPropertyName& name);
  void MergeDeclaration(const CSSStyleDeclaration& other);

 private:
  std::vector<CSSPropertyValue> values_;
};

class CSSRule : public base::RefCountedThreadSafe<CSSRule> {
 public:
  enum class Type : int32_t { kStyle = 0, kFontFace = 1, kKeyframes = 3 };

  virtual ~CSSRule() = default;
  Type GetType() const { return type_; }

 protected:
  explicit CSSRule(Type type) : type_(type) {}

 private:
  const Type type_;
};

struct CSSStyleRule final : CSSRule {
  CSSStyleRule(ColorScheme scheme, std::vector<Selector> selectors,
               base::RefPtr<const CSSStyleDeclaration> declaration)
      : CSSRule(Type::kStyle),
        color_scheme(scheme),
        selectors(std::move(selectors)),
        declaration(std::move(declaration)) {}

  const ColorScheme color_scheme;  // The rule applies in this one alone, or in any.
  const std::vector<Selector> selectors;
  const base::RefPtr<const CSSStyleDeclaration> declaration;
};

enum class FontDisplay : uint8_t { kAuto, kBlock, kSwap, kFallback, kOptional };

struct CSSFontFaceRule final : CSSRule {
  CSSFontFaceRule(std::string family, std::vector<std::string> sources, FontDisplay display)
      : CSSRule(Type::kFontFace),
        family(std::move(family)),
        sources(std::move(sources)),
        display(display) {}

  const std::string family;
  const std::vector<std::string> sources;  // Urls.
  const FontDisplay display;
};

struct CSSKeyframe {
  std::vector<double> offsets;  // From 0 to 1.
  base::RefPtr<const CSSStyleDeclaration> declaration;
};

struct CSSKeyframesRule final : CSSRule {
  CSSKeyframesRule(base::AtomString name, std::vector<CSSKeyframe> keyframes)
      : CSSRule(Type::kKeyframes), name(std::move(name)), keyframes(std::move(keyframes)) {}

  const base::AtomString name;
  const std::vector<CSSKeyframe> keyframes;
};

// Style rules in source order, then font faces, then keyframes.
struct CSSStyleSheet : base::RefCountedThreadSafe<CSSStyleSheet> {
  std::vector<base::RefPtr<const CSSRule>> rules;
};

}  // namespace tarnwell
