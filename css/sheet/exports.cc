/*
 * Wraps the C++ stylesheet engine in plain C functions that work with handles, pointers and
 * lengths. Incoming texts go through Text, which makes them UTF-8 for the length of one call, and
 * incoming buffers through lent(), which pairs them with the caller's release function. Results go
 * to the heap, for instance through new_array() or hand_out(), and stay there until the matching
 * free function is called. An import index handle owns two objects side by side, the dependency
 * index and the map of loaded sheets; loading or removing a sheet changes the map and leaves the
 * index alone.
 */
#include "css/sheet/exports.h"

#include <cstring>

#include "css/parser/declarations.h"
#include "css/parser/selectors.h"
#include "css/parser/stylesheet_parser.h"
#include "css/parser/value_grammar.h"
#include "css/parser/variables.h"
#include "css/sheet/json.h"
#include "css/sheet/resource.h"

namespace bo {

// The sheets that were loaded for an import index.
class LoadedStyleSheets {
 public:
  // Keys are what path_key() gives, so a lookup has to go through it too. std::less<> lets find()
  // take a string_view without building a string. Map nodes don't move, so a sheet pointer held by
  // a caller survives the loading of other sheets.
  std::map<std::string, StyleSheet, std::less<>> by_path;
};

namespace {

// A text argument as UTF-8.
class Text {
 public:
  // A temporary Text lives until the end of the full expression, so a call can pass its view on,
  // but the view mustn't be kept beyond that.
  Text(const char* text) : view_(valid_utf8(text, scratch_)) {}
  // A copied view_ could still point into the scratch_ of the object it came from.
  Text(const Text&) = delete;
  operator std::string_view() const { return view_; }

 private:
  // Has to stand before view_: members are initialised in this order, and valid_utf8() already
  // uses scratch_ while view_ is being initialised.
  std::string scratch_;
  std::string_view view_;
};

// Nothing is copied here: the result points at the caller's buffer and carries release and user
// along with it.
LentBytes lent(const uint8_t* buffer, uint64_t length, BORelease release, void* user) {
  return {{reinterpret_cast<const char*>(buffer), length}, release, user};
}

template <class T>
Array<T>* new_array(Array<T> array) {
  return new Array<T>(std::move(array));
}

// If `to` is null, the array is destroyed on return and the warnings are dropped.
void hand_out(Array<Warning> warnings, Array<Warning>** to) {
  if (to) *to = new_array(std::move(warnings));
}

OwnedBytes to_bytes(const std::string& text) {
  OwnedBytes bytes{std::unique_ptr<uint8_t[]>(new uint8_t[text.size()]), text.size()};
  std::memcpy(bytes.data.get(), text.data(), text.size());
  return bytes;
}

// An empty result is no null pointer: callers make buffers of it.
uint8_t* hand_out(OwnedBytes bytes, uint64_t* length) {
  static uint8_t nothing;
  *length = bytes.size;
  // release() gives up ownership, so BOBufferFree has to delete the array later. Without data the
  // address of the static byte goes out, with a length of 0 that keeps BOBufferFree from deleting
  // it.
  return bytes.data ? bytes.data.release() : &nothing;
}

}  // namespace
}  // namespace bo

using namespace bo;

// --- Resource ---

BOStyleSheetResource BOStyleSheetResourceNew() { return {new StyleSheetResource}; }

void BOStyleSheetResourceFree(BOStyleSheetResource* handle) {
  // The handle is cleared as its object is deleted, so freeing the same handle struct twice
  // deletes null, which does nothing. A copy of the struct would still hold the old pointer.
  delete std::exchange(handle->resource, nullptr);
}

void BOStyleSheetResourceAddSource(BOStyleSheetResource* handle, const char* path,
                                   const char* source, Array<Warning>** warnings) {
  hand_out(handle->resource->add_source(Text(path), Text(source)), warnings);
}

void BOStyleSheetResourceAddSourceWithHooks(BOStyleSheetResource* handle, CParserHooks hooks,
                                            const char* path, const char* source,
                                            Array<Warning>** warnings) {
  // The hooks are a by-value parameter, so their address is good only until this function returns.
  hand_out(handle->resource->add_source(Text(path), Text(source), &hooks), warnings);
}

void BOStyleSheetResourceAddBincode(BOStyleSheetResource* handle, const char* path,
                                    const uint8_t* buffer, uint64_t length, BORelease release,
                                    void* user, Array<Warning>** warnings) {
  hand_out(handle->resource->add_bincode(Text(path), lent(buffer, length, release, user)),
           warnings);
}

void BOStyleSheetResourceAddTagNamePrefix(BOStyleSheetResource* handle, const char* path,
                                          const char* prefix) {
  handle->resource->add_tag_name_prefix(Text(path), Text(prefix));
}

uint8_t* BOStyleSheetResourceSerializeBincode(BOStyleSheetResource* handle, const char* path,
                                              uint64_t* length) {
  return hand_out(handle->resource->serialize_bincode(Text(path)), length);
}

uint8_t* BOStyleSheetResourceSerializeJson(BOStyleSheetResource* handle, const char* path,
                                           uint64_t* length) {
  const StyleSheet* const sheet = handle->resource->find(Text(path));
  // An unknown path gives empty OwnedBytes, which hand_out() turns into a length of 0. The JSON
  // has no zero byte behind it; callers must go by the length.
  return hand_out(sheet ? to_bytes(to_json(*sheet)) : OwnedBytes(), length);
}

Array<StrRef>* BOStyleSheetResourceDirectDependencies(BOStyleSheetResource* handle,
                                                      const char* path) {
  return new_array(handle->resource->direct_dependencies(Text(path)));
}

BOStyleSheetImportIndex BOStyleSheetResourceGenerateImportIndex(BOStyleSheetResource* handle) {
  // The map of loaded sheets starts empty: the sheets of the resource aren't put into it and have
  // to be added with BOStyleSheetImportIndexAddBincode.
  return {new StyleSheetImportIndex(handle->resource->generate_import_indexes()),
          new LoadedStyleSheets};
}

// --- Import index ---

BOStyleSheetImportIndex BOStyleSheetImportIndexNew() {
  return {new StyleSheetImportIndex, new LoadedStyleSheets};
}

void BOStyleSheetImportIndexFree(BOStyleSheetImportIndex* handle) {
  delete std::exchange(handle->index, nullptr);
  delete std::exchange(handle->sheets, nullptr);
}

Array<StrRef>* BOStyleSheetImportIndexQueryAndMarkDependencies(BOStyleSheetImportIndex* handle,
                                                               const char* path) {
  return new_array(handle->index->query_and_mark_dependencies(Text(path)));
}

Array<StrRef>* BOStyleSheetImportIndexListDependencies(BOStyleSheetImportIndex* handle,
                                                       const char* path) {
  return new_array(handle->index->list_dependencies(Text(path)));
}

Array<StrRef>* BOStyleSheetImportIndexListDependency(BOStyleSheetImportIndex* handle,
                                                     const char* path) {
  // A null path is accepted here and gives an empty array.
  if (!path) return new_array(Array<StrRef>());
  const Text text(path);
  // Gives back the key and not the text that was passed, so the result has the same form whichever
  // spelling of the path was used.
  return new_array(handle->index->contains(text) ? Array<StrRef>::of(path_key(text))
                                                 : Array<StrRef>());
}

void BOStyleSheetImportIndexAddBincode(BOStyleSheetImportIndex* handle, const char* path,
                                       const uint8_t* buffer, uint64_t length, BORelease release,
                                       void* user, Array<Warning>** warnings) {
  Array<Warning> found;
  StyleSheet sheet = load_or_warn(lent(buffer, length, release, user), found);
  // Whatever load_or_warn() returned is stored, even if it left warnings, and takes the place of a
  // sheet already under this key.
  handle->sheets->by_path.insert_or_assign(std::string(path_key(Text(path))), std::move(sheet));
  hand_out(std::move(found), warnings);
}

void BOStyleSheetImportIndexRemoveBincode(BOStyleSheetImportIndex* handle, const char* path) {
  auto& sheets = handle->sheets->by_path;
  // Erases by iterator because find() takes the string_view key directly, while erase() by key
  // would need a string. A path that isn't loaded is no error.
  if (const auto sheet = sheets.find(path_key(Text(path))); sheet != sheets.end()) {
    sheets.erase(sheet);
  }
}

const StyleSheet* BOStyleSheetImportIndexGetStyleSheet(BOStyleSheetImportIndex* handle,
                                                       const StrRef* path) {
  const auto& sheets = handle->sheets->by_path;
  const auto sheet = sheets.find(path_key(path->text()));
  // Points into the map itself. The path is a StrRef, so it is looked up without the UTF-8
  // conversion that Text does.
  return sheet == sheets.end() ? nullptr : &sheet->second;
}

uint8_t* BOStyleSheetImportIndexSerializeBincode(BOStyleSheetImportIndex* handle,
                                                 uint64_t* length) {
  return hand_out(handle->index->serialize_bincode(), length);
}

uint8_t* BOStyleSheetImportIndexSerializeJson(BOStyleSheetImportIndex* handle, uint64_t* length) {
  return hand_out(to_bytes(to_json(*handle->index)), length);
}

BOStyleSheetImportIndex BOStyleSheetImportIndexDeserializeBincode(const uint8_t* buffer,
                                                                  uint64_t length,
                                                                  BORelease release, void* user) {
  // Loading is merging into a new, empty index. The handle is returned whatever the merge did, so
  // the caller has to free it in any case.
  BOStyleSheetImportIndex handle = BOStyleSheetImportIndexNew();
  BOStyleSheetImportIndexMergeBincode(&handle, buffer, length, release, user);
  return handle;
}

void BOStyleSheetImportIndexMergeBincode(BOStyleSheetImportIndex* handle, const uint8_t* buffer,
                                         uint64_t length, BORelease release, void* user) {
  handle->index->merge_bincode(lent(buffer, length, release, user));
}

// --- Parsing ---

InlineRule* BOParseInlineStyle(const char* text, Array<Warning>** warnings) {
  std::vector<Warning> found;
  // The parser fills `found` while the rule is built, so the warnings can be taken only after this
  // line.
  InlineRule* const rule = new InlineRule(parse_inline_style(Text(text), found));
  hand_out(Array<Warning>::take(found), warnings);
  return rule;
}

void BOInlineStyleFree(InlineRule* rule) { delete rule; }

StyleSheet* BOParseStyleSheetFromString(const char* text) {
  // Parses under the made-up path "string" and keeps just the sheet; the rest of the parser's
  // result is dropped.
  return new StyleSheet(parse_style_sheet_with_hooks("string", Text(text)).sheet);
}

void BOStyleSheetFree(StyleSheet* sheet) { delete sheet; }

Selector* BOParseSelectorFromString(const char* text) {
  // A text that doesn't parse becomes an empty Selector, so the caller gets an object to free
  // either way.
  return new Selector(parse_selector_only(Text(text)).value_or(Selector()));
}

void BOSelectorFree(Selector* selector) { delete selector; }

uint32_t BOParseColorFromString(const char* text) {
  const std::optional<Color> color = read_text(Text(text), [](TokenStream& in, ParseState&) {
    const std::optional<Color> found = grammar::color(in);
    // The whole text has to be one colour: with "red blue" something is left after the first
    // colour, and the result is nothing.
    return in.at_end() ? found : std::nullopt;
  });
  // Colours of another kind than Specified have no fixed channels to pack, so they give 0 too.
  // Transparent black also packs to 0.
  if (!color || !color->is(Color::Specified)) return 0;
  const Rgba& rgba = color->get<Color::Specified>();
  // Opaque red, with red and alpha at 255, gives 0xFF0000FF. The cast matters from an alpha of 128
  // on: promoted to int, it would be shifted into the sign bit.
  return rgba.red | rgba.green << 8 | rgba.blue << 16 | uint32_t(rgba.alpha) << 24;
}

char* BOSubstituteVariable(const char* expression, void* user,
                           const char* (*get_var)(void*, const char*),
                           void (*set_var)(void*, const char*, const char*)) {
  const std::optional<std::string> text =
      parse_and_substitute_var(Text(expression), {user, get_var, set_var});
  // A zero byte would cut the text short.
  if (!text || text->find('\0') != text->npos) return nullptr;
  // One more than the size, for the zero byte that c_str() supplies. It is allocated with new[]
  // because BOStrFree uses delete[].
  char* const result = new char[text->size() + 1];
  std::memcpy(result, text->c_str(), text->size() + 1);
  return result;
}

void BOStrFree(char* text) { delete[] text; }

InlineRule* BOResolveVariableExpr(const char* property, const char* value) {
  return new InlineRule(resolve_variable_expr(Text(property), Text(value)));
}

void BOGenerateWarning(ParserHooksContext** context, const char* message) {
  // A hook receives a ParserHooksContext pointer and passes the address of that pointer here. The
  // warning gets the position of the property that the hook was called for.
  const ParserHooksContext& at = **context;
  at.warnings->push_back(
      {std::string_view(Text(message)), at.start_line, at.start_col, at.end_line, at.end_col});
}

// --- Versions and memory ---

StrRef* BOStyleSheetBincodeVersion(const uint8_t* buffer, uint64_t length) {
  StyleSheet sheet;
  // A true result of load() means failure. A stored sheet that loads but isn't V1 has no version
  // field and is answered the same way.
  if (load(lent(buffer, length, nullptr, nullptr), sheet) || !sheet.is(StyleSheet::V1)) {
    return new StrRef("unknown version");
  }
  // A copy: the bytes stay the caller's.
  return new StrRef(sheet.get<StyleSheet::V1>().version->text());
}

StrRef* BOCssParserVersion() { return new StrRef(kStoredVersion); }

// Use it together with BOStrLen: nothing here puts a zero byte behind the text.
const char* BOStrPtr(const StrRef* text) { return text->text().data(); }
uint64_t BOStrLen(const StrRef* text) { return text->text().size(); }
void BOStrRefFree(StrRef* text) { delete text; }

void BOBufferFree(uint8_t* buffer, uint64_t length) {
  // The length must be the one that came with the buffer: 0 marks the static byte of hand_out(),
  // which was never allocated.
  if (length) delete[] buffer;
}

void BOArrayStrRefFree(Array<StrRef>* array) { delete array; }
void BOArrayWarningFree(Array<Warning>* array) { delete array; }
