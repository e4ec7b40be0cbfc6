#pragma once

// The stylesheet engine's interface to the add-ons and the renderer.
//
// Texts that are passed in end with a zero byte and are never null; bytes that aren't UTF-8 are
// read as U+FFFD. Whatever a function returns belongs to the caller, who frees it with the function
// named beside it. A path and the same path with ".ztss" behind it name one sheet. Functions on
// different handles may run on different threads at the same time; one handle belongs to one thread
// at a time.

#include <cstdint>

#include "css/sheet/records.h"

namespace bo {

class StyleSheetResource;
class StyleSheetImportIndex;
class LoadedStyleSheets;

}  // namespace bo

extern "C" {

// --- Handles ---

struct BOStyleSheetResource {
  bo::StyleSheetResource* resource;
};
struct BOStyleSheetImportIndex {
  bo::StyleSheetImportIndex* index;
  bo::LoadedStyleSheets* sheets;
};

// Tells that lent bytes are no longer needed. It is called exactly once, on the thread that drops
// the last text of the sheet. It is never called if the load failed, or if the bytes stand for a
// value without a body: then they stay the caller's.
typedef void (*BORelease)(void* user);

// --- Resource: the sheets of one compilation ---

BOStyleSheetResource BOStyleSheetResourceNew(void);
void BOStyleSheetResourceFree(BOStyleSheetResource* handle);
// `warnings` may be null; otherwise it receives an array for BOArrayWarningFree.
void BOStyleSheetResourceAddSource(BOStyleSheetResource* handle, const char* path,
                                   const char* source, bo::Array<bo::Warning>** warnings);
void BOStyleSheetResourceAddSourceWithHooks(BOStyleSheetResource* handle, bo::CParserHooks hooks,
                                            const char* path, const char* source,
                                            bo::Array<bo::Warning>** warnings);
void BOStyleSheetResourceAddBincode(BOStyleSheetResource* handle, const char* path,
                                    const uint8_t* buffer, uint64_t length, BORelease release,
                                    void* user, bo::Array<bo::Warning>** warnings);
void BOStyleSheetResourceAddTagNamePrefix(BOStyleSheetResource* handle, const char* path,
                                          const char* prefix);
// Both give a buffer for BOBufferFree; its length is 0 if there is no such sheet.
uint8_t* BOStyleSheetResourceSerializeBincode(BOStyleSheetResource* handle, const char* path,
                                              uint64_t* length);
uint8_t* BOStyleSheetResourceSerializeJson(BOStyleSheetResource* handle, const char* path,
                                           uint64_t* length);
// The paths that the sheet imports, in source order: for BOArrayStrRefFree.
bo::Array<bo::StrRef>* BOStyleSheetResourceDirectDependencies(BOStyleSheetResource* handle,
                                                              const char* path);
BOStyleSheetImportIndex BOStyleSheetResourceGenerateImportIndex(BOStyleSheetResource* handle);

// --- Import index: which sheet needs which, and the loaded sheets ---

BOStyleSheetImportIndex BOStyleSheetImportIndexNew(void);
void BOStyleSheetImportIndexFree(BOStyleSheetImportIndex* handle);
// The sheets to load for a path, dependencies first: those that no earlier query gave, all of them,
// or the path alone if the index knows it. For BOArrayStrRefFree.
bo::Array<bo::StrRef>* BOStyleSheetImportIndexQueryAndMarkDependencies(
    BOStyleSheetImportIndex* handle, const char* path);
bo::Array<bo::StrRef>* BOStyleSheetImportIndexListDependencies(BOStyleSheetImportIndex* handle,
                                                               const char* path);
bo::Array<bo::StrRef>* BOStyleSheetImportIndexListDependency(BOStyleSheetImportIndex* handle,
                                                             const char* path);
void BOStyleSheetImportIndexAddBincode(BOStyleSheetImportIndex* handle, const char* path,
                                       const uint8_t* buffer, uint64_t length, BORelease release,
                                       void* user, bo::Array<bo::Warning>** warnings);
void BOStyleSheetImportIndexRemoveBincode(BOStyleSheetImportIndex* handle, const char* path);
// Borrowed until the sheet is replaced or removed; null if it isn't loaded.
const bo::StyleSheet* BOStyleSheetImportIndexGetStyleSheet(BOStyleSheetImportIndex* handle,
                                                           const bo::StrRef* path);
uint8_t* BOStyleSheetImportIndexSerializeBincode(BOStyleSheetImportIndex* handle, uint64_t* length);
uint8_t* BOStyleSheetImportIndexSerializeJson(BOStyleSheetImportIndex* handle, uint64_t* length);
BOStyleSheetImportIndex BOStyleSheetImportIndexDeserializeBincode(const uint8_t* buffer,
                                                                  uint64_t length,
                                                                  BORelease release, void* user);
void BOStyleSheetImportIndexMergeBincode(BOStyleSheetImportIndex* handle, const uint8_t* buffer,
                                         uint64_t length, BORelease release, void* user);

// --- Parsing ---

bo::InlineRule* BOParseInlineStyle(const char* text, bo::Array<bo::Warning>** warnings);
void BOInlineStyleFree(bo::InlineRule* rule);
bo::StyleSheet* BOParseStyleSheetFromString(const char* text);
void BOStyleSheetFree(bo::StyleSheet* sheet);
// Without fragments if the text is no selector.
bo::Selector* BOParseSelectorFromString(const char* text);
void BOSelectorFree(bo::Selector* selector);
// Red in the lowest byte, then green, blue and alpha; 0 if the text is no colour.
uint32_t BOParseColorFromString(const char* text);

// The text with every var() replaced, or null if that fails. get_var returns null for a variable
// that isn't defined; set_var is told, with a null value, which variables turned out to be invalid.
char* BOSubstituteVariable(const char* expression, void* user,
                           const char* (*get_var)(void* user, const char* name),
                           void (*set_var)(void* user, const char* name, const char* value));
void BOStrFree(char* text);
// The declarations that this property gives with this value text.
bo::InlineRule* BOResolveVariableExpr(const char* property, const char* value);
// Only inside of a parser hook.
void BOGenerateWarning(bo::ParserHooksContext** context, const char* message);

// --- Versions and memory ---

// "unknown version" if the bytes are no stored sheet. Both for BOStrRefFree.
bo::StrRef* BOStyleSheetBincodeVersion(const uint8_t* buffer, uint64_t length);
bo::StrRef* BOCssParserVersion(void);
const char* BOStrPtr(const bo::StrRef* text);
uint64_t BOStrLen(const bo::StrRef* text);
void BOStrRefFree(bo::StrRef* text);
void BOBufferFree(uint8_t* buffer, uint64_t length);
void BOArrayStrRefFree(bo::Array<bo::StrRef>* array);
void BOArrayWarningFree(bo::Array<bo::Warning>* array);

}  // extern "C"
