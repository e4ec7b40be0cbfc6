/*
 * Turns the stylesheet engine's records into the renderer's rules. For a style rule, SchemeOf
 * settles the theme from the media blocks or has the rule dropped, ConvertSelectors builds the
 * selectors and ParseProperties the declarations. Font faces and keyframes are converted after
 * that, independently of any theme. The conversion of selectors is recursive, since a pseudo-class
 * can hold selectors of its own.
 */
#include "tarnwell/css/stylesheet_converter.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "css/sheet/records.h"
#include "tarnwell/css/codec_support.h"

namespace tarnwell::css {

using base::MakeRefCounted;

// --- Selectors ---

namespace {

using Fragments = bo::Array<bo::SelectorFragment>;

// Declared ahead because GetNth and ConvertCompound need it for the lists inside a pseudo-class,
// while it reaches them itself through ConvertSelector.
std::vector<Selector> ConvertFragments(const Fragments& fragments);

Selector::PseudoClass GetPseudoClass(const bo::PseudoClassesType& pseudo_class) {
  using From = bo::PseudoClassesType;
  using To = Selector::PseudoClass;
  switch (pseudo_class.tag()) {
    case From::FirstChild:
      return To::kFirstChild;
    case From::LastChild:
      return To::kLastChild;
    case From::Empty:
      return To::kEmpty;
    case From::NotExpr:
      return To::kNot;
    case From::OnlyChild:
      return To::kOnlyChild;
    case From::NthChild:
      return To::kNthChild;
    case From::NthOfType:
      return To::kNthOfType;
    // Host has no counterpart in the renderer's enum, so it comes out like a compound without a
    // pseudo-class.
    case From::None:
    case From::Host:
      break;
  }
  return To::kNone;
}

std::unique_ptr<const Selector::Nth> GetNth(const bo::PseudoClassesType& pseudo_class) {
  using From = bo::PseudoClassesType;
  // For 2n+1 the step is 2 and the offset 1, which matches the positions 1, 3, 5 and so on.
  if (auto* nth = pseudo_class.get_if<From::NthOfType>()) {
    return std::make_unique<Selector::Nth>(Selector::Nth{nth->step, nth->offset, {}});
  }
  if (auto* nth = pseudo_class.get_if<From::NthChild>()) {
    // Without a list of its own the pseudo-class gets an empty one, by which all siblings count.
    return std::make_unique<Selector::Nth>(Selector::Nth{
        nth->step, nth->offset, nth->of ? ConvertFragments(**nth->of) : std::vector<Selector>()});
  }
  return nullptr;
}

Selector::ComplexSelector ConvertCompound(const bo::SelectorFragment& fragment) {
  Selector::ComplexSelector compound;
  compound.pseudo_class = GetPseudoClass(fragment.pseudo_classes);
  // Cast by number, so the engine's enum and PseudoElementType have to agree in their values.
  compound.pseudo_element = static_cast<PseudoElementType>(fragment.pseudo_elements);
  compound.compound.id = ToAtom(fragment.id);
  compound.compound.tag_name = ToAtom(fragment.tag_name);
  std::ranges::transform(fragment.classes, std::back_inserter(compound.compound.classes), ToAtom);
  if (auto* excluded = fragment.pseudo_classes.get_if<bo::PseudoClassesType::NotExpr>()) {
    compound.selector_list = ConvertFragments(*excluded);
  }
  compound.nth = GetNth(fragment.pseudo_classes);
  return compound;
}

// The fragment to the left and what the one on the right is to it; null at the left end.
std::pair<const bo::SelectorFragment*, Selector::Relation> LeftOf(
    const bo::SelectorFragment& fragment) {
  using From = bo::SelectorRelationType;
  using To = Selector::Relation;
  // The relation is stored with the fragment on the right and holds the one to its left. The
  // pointer returned leads into the records and is good only as long as they are.
  const From& relation = fragment.relation;
  switch (relation.tag()) {
    case From::Ancestor:
      return {&*relation.get<From::Ancestor>(), To::kDescendant};
    case From::DirectParent:
      return {&*relation.get<From::DirectParent>(), To::kChild};
    case From::NextSibling:
      return {&*relation.get<From::NextSibling>(), To::kNextSibling};
    case From::SubsequentSibling:
      return {&*relation.get<From::SubsequentSibling>(), To::kSubsequentSibling};
    case From::None:
      break;
  }
  return {nullptr, To::kNone};
}

Selector ConvertSelector(const bo::SelectorFragment& subject) {
  Selector selector;
  auto relation = Selector::Relation::kNone;
  // Goes from the subject to the left. For "view.row > #a b" it adds b with kNone, #a with
  // kDescendant and view.row with kChild: the relation found at one compound is stored in the one
  // added next, since a Selector keeps it on the left-hand side.
  for (const bo::SelectorFragment* fragment = &subject; fragment;) {
    selector.compounds.push_back(ConvertCompound(*fragment));
    selector.compounds.back().relation = relation;
    std::tie(fragment, relation) = LeftOf(*fragment);
  }
  // The subject was added first but has to stand last.
  std::ranges::reverse(selector.compounds);
  return selector;
}

std::vector<Selector> ConvertFragments(const Fragments& fragments) {
  std::vector<Selector> selectors;
  selectors.reserve(fragments.size());
  for (const bo::SelectorFragment& fragment : fragments) {
    selectors.push_back(ConvertSelector(fragment));
  }
  return selectors;
}

// --- Rules ---

ColorScheme SchemeOf(const bo::Media& media) {
  // The first theme found decides for the whole block; other conditions are passed over.
  for (const bo::MediaQuery& query : media.media_queries) {
    for (const bo::MediaExpression& expression : query.cond) {
      if (auto* theme = expression.get_if<bo::MediaExpression::Theme>()) {
        return static_cast<ColorScheme>(*theme);
      }
    }
  }
  return ColorScheme::kAny;
}

// Of the rule's media block and those around it; nothing if they ask for different themes. No other
// condition counts.
std::optional<ColorScheme> SchemeOf(const bo::Rule& rule, const bo::Array<bo::Media>& media) {
  auto scheme = ColorScheme::kAny;
  // From the rule's own block outwards. A block without a theme inside a dark one gives kDark; a
  // light one inside a dark one gives nothing. An index past the end stops the walk, and what was
  // found so far counts.
  for (auto index = rule.media_index; index && *index < media.size();) {
    const bo::Media& block = media[*index];
    const ColorScheme block_scheme = SchemeOf(block);
    if (scheme == ColorScheme::kAny) scheme = block_scheme;
    if (block_scheme != ColorScheme::kAny && block_scheme != scheme) return std::nullopt;
    // Parents stand before their children; anything else would be a circle.
    if (block.parent_index && *block.parent_index >= *index) break;
    index = block.parent_index;
  }
  return scheme;
}

base::RefPtr<const CSSRule> ConvertFontFace(const bo::FontFace& font_face) {
  // A family name of another kind leaves the family empty, but the rule is still made.
  auto* family = font_face.font_family.get_if<bo::FontFamilyName::Title>();
  std::vector<std::string> sources;
  for (const bo::FontSrc& source : font_face.src) {
    // Sources that aren't urls are left out, so the list can end up empty.
    if (auto* url = source.get_if<bo::FontSrc::Url>()) sources.push_back(ToString(*url->url));
  }
  const auto display = font_face.font_display ? *font_face.font_display : bo::FontDisplay::Auto;
  return MakeRefCounted<CSSFontFaceRule>(family ? ToString(*family) : std::string(),
                                         std::move(sources), static_cast<FontDisplay>(display));
}

double GetOffset(const bo::KeyFrame& key) {
  // A ratio is taken as it is; of the keywords, To is 1 and anything else 0.
  if (auto* ratio = key.get_if<bo::KeyFrame::Ratio>()) return *ratio;
  return key.is(bo::KeyFrame::To) ? 1 : 0;
}

base::RefPtr<const CSSRule> ConvertKeyframes(const bo::KeyFrames& keyframes) {
  std::vector<CSSKeyframe> result;
  for (const bo::KeyFrameRule& rule : keyframes.keyframes) {
    CSSKeyframe keyframe;
    std::ranges::transform(rule.keyframe, std::back_inserter(keyframe.offsets), GetOffset);
    keyframe.declaration =
        MakeRefCounted<CSSStyleDeclaration>(ParseProperties(rule.properties, {}));
    result.push_back(std::move(keyframe));
  }
  return MakeRefCounted<CSSKeyframesRule>(ToAtom(keyframes.ident), std::move(result));
}

}  // namespace

std::vector<Selector> ConvertSelectors(const bo::Selector& selectors) {
  return ConvertFragments(selectors.fragments);
}

base::RefPtr<const CSSStyleSheet> CreateStyleSheet(const bo::StyleSheet& sheet) {
  auto result = MakeRefCounted<CSSStyleSheet>();
  auto* content = sheet.get_if<bo::StyleSheet::V1>();
  // Content that isn't V1 gives a sheet without rules rather than null.
  if (!content) return result;
  // An upper limit, as rules with contradictory themes are skipped below.
  result->rules.reserve(content->rules.size() + content->font_face.size() +
                        content->keyframes.size());
  for (const bo::Rule& rule : content->rules) {
    const std::optional<ColorScheme> scheme = SchemeOf(rule, content->media);
    if (!scheme) continue;
    result->rules.push_back(MakeRefCounted<CSSStyleRule>(
        *scheme, ConvertSelectors(rule.selector),
        MakeRefCounted<CSSStyleDeclaration>(ParseProperties(rule.properties, rule.important))));
  }
  std::ranges::transform(content->font_face, std::back_inserter(result->rules), ConvertFontFace);
  std::ranges::transform(content->keyframes, std::back_inserter(result->rules), ConvertKeyframes);
  return result;
}

}  // namespace tarnwell::css
