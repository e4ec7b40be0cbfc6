#pragma once

#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "tarnwell/base/atom_string.h"
#include "tarnwell/base/buffer_wrap.h"
#include "tarnwell/base/lru_cache.h"
#include "tarnwell/base/task_runner.h"
#include "tarnwell/css/style_variables.h"
#include "tarnwell/css/stylesheet.h"

namespace tarnwell::css {

// The renderer's way to the stylesheet engine: turns texts and compiled sheets into rules and
// declarations. There is one parser for each runtime, shared by its pages. Its functions are called
// on the thread of the scripts; the static ones on any.
class CSSParser {
 public:
  using StyleSheets = std::vector<base::RefPtr<const CSSStyleSheet>>;
  // The bytes of a file; null or empty: there is none. Called on the runner.
  using LoadResource = std::function<std::shared_ptr<const BufferWrap>(const std::string& path)>;

  // Compiled sheets are loaded on `runner`.
  CSSParser(base::RefPtr<base::TaskRunner> runner, LoadResource load_resource);
  ~CSSParser();

  // --- Texts ---

  static base::RefPtr<const CSSStyleSheet> ParseStyleSheetFromString(const base::String& text);

  // The result is shared with everybody who asks for the same text.
  base::RefPtr<const CSSStyleDeclaration> ParseInlineStyle(const base::String& text);
  // One of the caller's own.
  static base::RefPtr<CSSStyleDeclaration> ParseInlineStyleWithoutCache(const base::String& text);
  void ClearInlineStyles();  // Frees what isn't in use.

  // The declarations that `property: value` stands for; the property may be a shorthand.
  static std::vector<CSSPropertyValue> ParseProperty(std::string_view property,
                                                     std::string_view value);

  // Without selectors if the text is none: for matches().
  static std::vector<Selector> ParseSelector(const base::String& text);

  // --- Variables ---

  // Replaces every var(). Nothing if one of them has neither a value nor a fallback.
  static std::optional<base::AtomString> SubstituteVariable(const StyleVariables& variables,
                                                            const base::AtomString& text);

  // What an element sees that declares these custom properties, with their var() replaced. Those
  // that refer to themselves or to nothing become invalid.
  static base::RefPtr<const StyleVariables> ResolveVariables(
      base::RefPtr<const StyleVariables> inherited, CustomProperties declared);

  // --- Compiled sheets ---
  // A group holds an index that says which sheet imports which.

  unsigned CreateStyleSheetIndexGroup();
  void AddStylesheetIndexAsync(const base::String& path, unsigned group);
  // The sheet and all that it imports, in the order in which their rules apply. Their files lie
  // under `prefix`. Ready at once when the caller is on the runner's thread. Sheets that can't be
  // loaded are left out.
  std::future<StyleSheets> ParseStyleSheetFromBinaryAsync(const base::String& path, unsigned group,
                                                          const base::AtomString& prefix);
  // Forgets the loaded sheets, not the indexes.
  void ClearStyleSheetCache();

 private:
  struct Loader;
  using InlineStyles = base::HashingLRUCache<base::String, base::RefPtr<const CSSStyleDeclaration>>;

  void RunOnLoader(std::function<void(Loader&)> task);

  const base::RefPtr<base::TaskRunner> runner_;
  std::shared_ptr<Loader> loader_;  // Used on the runner alone.
  unsigned next_group_ = 0;

  // A text moves to the second cache when it is asked for again, so that texts with numbers that
  // change all the time, as during a drag, push out each other only.
  InlineStyles new_inline_styles_;
  InlineStyles known_inline_styles_;
  InlineStyles long_inline_styles_;  // They would take too much room in the others.
};

}  // namespace tarnwell::css
