/*
 * Passes texts and compiled sheets to the stylesheet engine's C functions, converts the records
 * they return into the renderer's own types and frees those records afterwards. Inline styles are
 * looked up in three caches keyed by their text before they are parsed. Variables are replaced by
 * the engine, which calls back for the value of a name and reports names that lose theirs.
 * Compiled sheets belong to a Loader shared by the parser and its tasks: a group must be created
 * and its index merged before a sheet can be loaded from it.
 */
#include "tarnwell/css/css_parser.h"

#include <atomic>
#include <deque>
#include <utility>

#include "css/sheet/exports.h"
#include "tarnwell/base/logging.h"
#include "tarnwell/css/codec_support.h"
#include "tarnwell/css/developer_log.h"
#include "tarnwell/css/stylesheet_converter.h"

namespace tarnwell::css {

using base::AtomString;
using base::String;

namespace {

// A text for the stylesheet engine, which takes a zero byte for the end.
class EngineText {
 public:
  template <typename Text>
  explicit EngineText(const Text& text) : text_(text.Utf8()) {
    if (text_.find('\0') != text_.npos) ReplaceZeroBytes();
  }
  // The pointer lasts as long as this object; a temporary in an argument list lives until the
  // engine's call has returned.
  operator const char*() const { return text_.c_str(); }

 private:
  void ReplaceZeroBytes() {
    std::string text;
    // As CSS itself does with U+0000. The bytes 61 00 62 become 61 EF BF BD 62, so what follows
    // the zero byte still reaches the engine.
    for (char byte : text_) text.append(byte ? std::string_view(&byte, 1) : "\uFFFD");
    text_ = std::move(text);
  }

  std::string text_;
};

// The freeing function is part of the type, so a deleter stores no pointer. A unique_ptr that
// holds null doesn't call it.
template <typename T, void (*free)(T*)>
struct Free {
  void operator()(T* record) const { free(record); }
};
template <typename T, void (*free)(T*)>
using Owned = std::unique_ptr<T, Free<T, free>>;
using OwnedStyleSheet = Owned<bo::StyleSheet, BOStyleSheetFree>;
using OwnedInlineRule = Owned<bo::InlineRule, BOInlineStyleFree>;
using OwnedSelector = Owned<bo::Selector, BOSelectorFree>;
using OwnedText = Owned<char, BOStrFree>;
using OwnedPaths = Owned<bo::Array<bo::StrRef>, BOArrayStrRefFree>;
using OwnedWarnings = Owned<bo::Array<bo::Warning>, BOArrayWarningFree>;

// Takes ownership of `rule`. The result is built before `owned` goes out of scope and frees the
// record.
std::vector<CSSPropertyValue> ConvertInlineRule(bo::InlineRule* rule) {
  const OwnedInlineRule owned(rule);
  return ParseProperties(rule->properties, rule->important);
}

// A text is asked for again within a few hundred others, or it isn't a stable one.
constexpr size_t kNewInlineStyles = 512;
constexpr size_t kKnownInlineStyles = 512;
// Pictures stand in styles, too: icons come again with each row, photos would only take room.
constexpr size_t kLongInlineStyle = 4096;
constexpr size_t kLongInlineStyles = 64;
// With 64 entries of at most 65536, the cache for long texts holds no more than 4194304 units of
// text length.
constexpr size_t kLongestInlineStyle = 1 << 16;
constexpr size_t kCachedSheets = 128;

}  // namespace

// --- Texts ---

base::RefPtr<const CSSStyleSheet> CSSParser::ParseStyleSheetFromString(const String& text) {
  const OwnedStyleSheet sheet(BOParseStyleSheetFromString(EngineText(text)));
  return CreateStyleSheet(*sheet);
}

base::RefPtr<CSSStyleDeclaration> CSSParser::ParseInlineStyleWithoutCache(const String& text) {
  return base::MakeRefCounted<CSSStyleDeclaration>(
      ConvertInlineRule(BOParseInlineStyle(EngineText(text), nullptr)));
}

base::RefPtr<const CSSStyleDeclaration> CSSParser::ParseInlineStyle(const String& text) {
  // The limits belong to the smaller class: length 4096 still goes to the first two caches, 4097
  // to 65536 to the long one, and 65537 is parsed anew each time.
  if (text.length() > kLongestInlineStyle) return ParseInlineStyleWithoutCache(text);
  if (text.length() > kLongInlineStyle) {
    if (auto* known = long_inline_styles_.Get(text)) return *known;
    base::RefPtr<const CSSStyleDeclaration> declaration = ParseInlineStyleWithoutCache(text);
    long_inline_styles_.Put(text, declaration);
    return declaration;
  }
  if (auto* known = known_inline_styles_.Get(text)) return *known;
  if (auto* found = new_inline_styles_.Get(text)) {
    // `found` points into the cache, so the declaration is moved out before Remove() destroys the
    // entry. A text's first request puts it among the new ones, the second moves it here, and the
    // third is answered by the known ones without parsing.
    base::RefPtr<const CSSStyleDeclaration> declaration = std::move(*found);
    new_inline_styles_.Remove(text);
    known_inline_styles_.Put(text, declaration);
    return declaration;
  }
  base::RefPtr<const CSSStyleDeclaration> declaration = ParseInlineStyleWithoutCache(text);
  new_inline_styles_.Put(text, declaration);
  return declaration;
}

std::vector<CSSPropertyValue> CSSParser::ParseProperty(std::string_view property,
                                                       std::string_view value) {
  // A string_view needn't end in a zero byte, so both are copied into strings that do.
  return ConvertInlineRule(
      BOResolveVariableExpr(std::string(property).c_str(), std::string(value).c_str()));
}

std::vector<Selector> CSSParser::ParseSelector(const String& text) {
  const OwnedSelector selector(BOParseSelectorFromString(EngineText(text)));
  return ConvertSelectors(*selector);
}

// --- Variables ---

namespace {

// Replaces the var() of one text after the other.
class VariableSubstitution {
 public:
  // `declared` comes first; what turns out to refer to itself loses its value there.
  VariableSubstitution(const StyleVariables& inherited, CustomProperties* declared)
      : inherited_(inherited), declared_(declared) {}

  // Nothing if the engine returns null. Texts lent during the previous call are dropped here, as
  // the engine asks for them again by name.
  std::optional<AtomString> Substitute(const AtomString& text) {
    lent_texts_.clear();
    // The engine reads a copy of `text`. That matters because `text` may refer to a value in
    // `declared_` that Set() clears while this call is still running.
    const OwnedText result(BOSubstituteVariable(EngineText(text), this, Get, Set));
    return result ? std::optional(AtomString::FromUtf8(result.get())) : std::nullopt;
  }

 private:
  // Null tells the engine that the name has no value.
  static const char* Get(void* user, const char* name) {
    auto* self = static_cast<VariableSubstitution*>(user);
    const AtomString* value = self->Find(AtomString::FromUtf8(name));
    // The deque keeps earlier elements in place as it grows. In a vector, short strings, whose
    // characters lie inside the object, would move and leave the engine with dangling pointers.
    return value ? static_cast<const char*>(self->lent_texts_.emplace_back(*value)) : nullptr;
  }
  // Acts only on a null value. It empties the entry instead of erasing it, so the loop in
  // ResolveVariables() that is walking the same map keeps a valid iterator.
  static void Set(void* user, const char* name, const char* value) {
    CustomProperties* declared = static_cast<VariableSubstitution*>(user)->declared_;
    if (!declared || value) return;
    auto found = declared->find(AtomString::FromUtf8(name));
    if (found != declared->end()) found->second = std::nullopt;
  }

  const AtomString* Find(const AtomString& name) const {
    if (declared_) {
      auto found = declared_->find(name);
      // A declared name without a value hides the inherited one: if the parent has --a: red and
      // --a is invalid here, the answer is null, not red.
      if (found != declared_->end()) return found->second ? &*found->second : nullptr;
    }
    return inherited_.Find(name);
  }

  const StyleVariables& inherited_;
  CustomProperties* const declared_;
  std::deque<EngineText> lent_texts_;  // What the stylesheet engine holds pointers to.
};

}  // namespace

std::optional<AtomString> CSSParser::SubstituteVariable(const StyleVariables& variables,
                                                        const AtomString& text) {
  // Without declared properties, names are looked up in `variables` alone and Set() changes
  // nothing.
  return VariableSubstitution(variables, nullptr).Substitute(text);
}

base::RefPtr<const StyleVariables> CSSParser::ResolveVariables(
    base::RefPtr<const StyleVariables> inherited, CustomProperties declared) {
  // Elements that declare nothing share the parent's object. Past this line `inherited` must not
  // be null.
  if (declared.empty()) return inherited;
  CustomProperties resolved;
  VariableSubstitution substitution(*inherited, &declared);
  for (const auto& [name, text] : declared) {
    // Results are gathered apart from `declared`, so lookups find the texts as they were declared,
    // whatever order the loop takes.
    resolved[name] = text ? substitution.Substitute(*text) : std::nullopt;
  }
  // A circle may have been found by way of another of its members.
  for (const auto& [name, text] : declared) {
    // Say --a got a result first and the work on --b then cleared --a: its text is gone from
    // `declared`, but the old result still stands in `resolved`.
    if (!text) resolved[name] = std::nullopt;
  }
  return base::MakeRefCounted<StyleVariables>(std::move(inherited), std::move(resolved));
}

// --- Compiled sheets ---

struct CSSParser::Loader {
  explicit Loader(LoadResource load_resource) : load_resource(std::move(load_resource)) {}
  // Runs when the last reference goes, be it the parser's or a task's.
  ~Loader() {
    for (BOStyleSheetImportIndex& group : groups) BOStyleSheetImportIndexFree(&group);
  }

  StyleSheets LoadWithImports(const String& path, unsigned group, const AtomString& prefix);
  base::RefPtr<const CSSStyleSheet> Load(const bo::StrRef& path, BOStyleSheetImportIndex& group,
                                         const std::string& prefix);

  const LoadResource load_resource;
  // They stay where they are: the host may add some while it loads a file of another.
  std::deque<BOStyleSheetImportIndex> groups;
  // Keyed by the whole file name, prefix included, so groups that name the same file share one
  // sheet.
  base::HashingLRUCache<String, base::RefPtr<const CSSStyleSheet>> sheets{kCachedSheets};
  // Atomic because the parser's destructor sets it on its own thread while tasks read it on the
  // runner.
  std::atomic<bool> is_abandoned = false;
};

namespace {

// A sheet can be asked to import "../x", but nobody reads outside of the folder it was given.
bool LeavesFolder(std::string_view path) {
  // Counts how deep the path is below the folder. "a/../b" goes 1, 0, 1 and stays inside;
  // "a/../../b" goes 1, 0, -1 and leaves, even though it may come back later.
  int depth = 0;
  while (!path.empty()) {
    const std::string_view part = path.substr(0, path.find('/'));
    // Skips the part and its slash. The last part has no slash behind it, so the minimum keeps the
    // count within the path.
    path.remove_prefix(std::min(path.size(), part.size() + 1));
    if (part == "..") {
      if (--depth < 0) return true;
    } else if (!part.empty() && part != ".") {
      // Empty parts and "." don't count, or "a/.//../../b" would seem to stay inside.
      ++depth;
    }
  }
  return false;
}

// Fulfils its promise in any case: with nothing if the task that holds it never runs.
class Delivery {
 public:
  std::future<CSSParser::StyleSheets> GetFuture() { return promise_.get_future(); }
  // May be called once only: a promise throws when it is given a second value.
  void Deliver(CSSParser::StyleSheets sheets) {
    is_delivered_ = true;
    promise_.set_value(std::move(sheets));
  }
  ~Delivery() {
    // Otherwise get() on the future would throw for a broken promise.
    if (!is_delivered_) promise_.set_value({});
  }

 private:
  std::promise<CSSParser::StyleSheets> promise_;
  bool is_delivered_ = false;
};

}  // namespace

CSSParser::StyleSheets CSSParser::Loader::LoadWithImports(const String& path, unsigned group,
                                                          const AtomString& prefix) {
  // A group that doesn't exist is treated like a path that its index doesn't know: both end in an
  // empty list.
  const OwnedPaths paths(group < groups.size() ? BOStyleSheetImportIndexListDependencies(
                                                     &groups[group], EngineText(path))
                                               : nullptr);
  if (!paths || paths->empty()) {
    TellDeveloper(DeveloperLogLevel::kWarning, "stylesheet not in its index: " + path.Utf8());
    return {};
  }
  StyleSheets result;
  const std::string folder = prefix.Utf8();
  for (const bo::StrRef& dependency : *paths) {
    // A sheet that fails is skipped, and the others keep their order.
    if (auto sheet = Load(dependency, groups[group], folder)) result.push_back(std::move(sheet));
  }
  return result;
}

base::RefPtr<const CSSStyleSheet> CSSParser::Loader::Load(const bo::StrRef& path,
                                                          BOStyleSheetImportIndex& group,
                                                          const std::string& prefix) {
  const std::string name = ToString(path);
  // For the prefix "app/" and the name "a/b.css" this is "app/a/b.css.bocssb". The engine knows
  // the sheet by the bare name; the cache and the host get the whole one.
  const std::string file = prefix + name + ".bocssb";
  if (LeavesFolder(name)) {
    TARNWELL_LOG(kError) << "stylesheet not loaded, for it lies outside of its folder: " << file;
    return nullptr;
  }
  const String key = String::FromUtf8(file);
  if (auto* cached = sheets.Get(key)) return *cached;

  // The stylesheet engine, as whoever opens the file, would take a zero byte for the end of the
  // name.
  const bool is_file_name = name.find('\0') == name.npos;
  const std::shared_ptr<const BufferWrap> bytes = is_file_name ? load_resource(file) : nullptr;
  if (!bytes || bytes->bytes().empty()) {
    TellDeveloper(DeveloperLogLevel::kError, "stylesheet not found: " + file);
    return nullptr;
  }
  // The stylesheet engine reads the sheet in these bytes until it is removed again.
  bo::Array<bo::Warning>* raw_warnings = nullptr;
  BOStyleSheetImportIndexAddBincode(&group, name.c_str(), bytes->bytes().data(),
                                    bytes->bytes().size(), nullptr, nullptr, &raw_warnings);
  const OwnedWarnings warnings(raw_warnings);
  base::RefPtr<const CSSStyleSheet> result;
  // A single warning is enough to reject the sheet. Failures aren't cached, so the next request
  // reads the file again.
  if (warnings->empty()) {
    // Converted while the engine still has the sheet, as it is taken out of the index below.
    result = CreateStyleSheet(*BOStyleSheetImportIndexGetStyleSheet(&group, &path));
    sheets.Put(key, result);
  } else {
    TARNWELL_LOG(kError) << "stylesheet not loaded: " << file << ": "
                         << (*warnings)[0].message.text();
  }
  // Done after a failure as well: the index outlives `bytes`, which may be freed on return.
  BOStyleSheetImportIndexRemoveBincode(&group, name.c_str());
  return result;
}

CSSParser::CSSParser(base::RefPtr<base::TaskRunner> runner, LoadResource load_resource)
    : runner_(std::move(runner)),
      loader_(std::make_shared<Loader>(std::move(load_resource))),
      new_inline_styles_(kNewInlineStyles),
      known_inline_styles_(kKnownInlineStyles),
      long_inline_styles_(kLongInlineStyles) {}

CSSParser::~CSSParser() {
  // Set before the last task is posted, so that tasks still waiting skip their work. Their futures
  // then get an empty list from ~Delivery().
  loader_->is_abandoned = true;
  // Freed behind the tasks that still use it; nobody waits for that.
  runner_->PostTask([loader = std::move(loader_)]() mutable { loader.reset(); });
}

void CSSParser::RunOnLoader(std::function<void(Loader&)> task) {
  // The task holds its own reference to the loader and never touches the parser, which may be gone
  // by the time it runs.
  base::TaskRunner::RunNowOrPostTask(runner_, [loader = loader_, task = std::move(task)] {
    if (!loader->is_abandoned) task(*loader);
  });
}

unsigned CSSParser::CreateStyleSheetIndexGroup() {
  RunOnLoader([](Loader& loader) { loader.groups.push_back(BOStyleSheetImportIndexNew()); });
  // The number is the group's position in the loader's deque: both start at 0 and grow by one per
  // call, in the same order. It can be used at once, since later tasks run behind the one that
  // adds the group.
  return next_group_++;
}

void CSSParser::AddStylesheetIndexAsync(const String& path, unsigned group) {
  RunOnLoader([path, group](Loader& loader) {
    if (group >= loader.groups.size()) return;
    const std::string file = path.Utf8();
    const std::shared_ptr<const BufferWrap> bytes = loader.load_resource(file);
    if (!bytes || bytes->bytes().empty()) {
      TellDeveloper(DeveloperLogLevel::kError, "index of stylesheets not found: " + file);
      return;
    }
    BOStyleSheetImportIndexMergeBincode(&loader.groups[group], bytes->bytes().data(),
                                        bytes->bytes().size(), nullptr, nullptr);
  });
}

std::future<CSSParser::StyleSheets> CSSParser::ParseStyleSheetFromBinaryAsync(
    const String& path, unsigned group, const AtomString& prefix) {
  // Shared because std::function needs a callable that can be copied, and a promise can't be.
  auto delivery = std::make_shared<Delivery>();
  // Taken first, as the next statement moves `delivery` away.
  std::future<StyleSheets> sheets = delivery->GetFuture();
  RunOnLoader([delivery = std::move(delivery), path, group, prefix](Loader& loader) {
    delivery->Deliver(loader.LoadWithImports(path, group, prefix));
  });
  return sheets;
}

void CSSParser::ClearInlineStyles() {
  new_inline_styles_.Clear();
  known_inline_styles_.Clear();
  long_inline_styles_.Clear();
}

void CSSParser::ClearStyleSheetCache() {
  // When posted, this runs behind the loads already asked for, so what they add to the cache goes
  // too. Sheets that were handed out live on through their own references.
  RunOnLoader([](Loader& loader) { loader.sheets.Clear(); });
}

}  // namespace tarnwell::css
