/*
 * Turns stylesheet sources into serialized sheets, warnings and, for several sources together, one
 * import index. Each source gets an engine resource of its own: its text is added, tag names are
 * prefixed, then the sheet is serialized. Before the resource is freed, its imports are merged
 * into the index, if the caller gave one. The public overloads differ in that only the one for
 * many sources has an index.
 */
#include "addon/compile.h"

#include <memory>
#include <stdexcept>

namespace ZTSS::BrindleOchreCSS {
namespace {

constexpr std::string_view extension = ".ztss";

// A handle of the stylesheet engine, freed with its scope.
template <class Handle, void (*free)(Handle*)>
struct Scoped : Handle {
  explicit Scoped(Handle handle) : Handle(handle) {}
  // A copy would free the same handle a second time.
  Scoped(const Scoped&) = delete;
  Scoped& operator=(const Scoped&) = delete;
  ~Scoped() { free(this); }
};
using Resource = Scoped<BOStyleSheetResource, BOStyleSheetResourceFree>;
using ImportIndex = Scoped<BOStyleSheetImportIndex, BOStyleSheetImportIndexFree>;

// The stylesheet engine reads up to a zero byte. Lines and columns are counted as it counts them:
// from 0 and from 1, in UTF-16 units.
CompileWarnings::Place place_of_zero(std::string_view source, size_t zero) {
  uint32_t line = 0;
  uint32_t column = 1;
  for (size_t i = 0; i < zero; ++i) {
    const auto byte = static_cast<unsigned char>(source[i]);
    // In "\r\n" the newline alone counts, so the pair adds one line. Reading source[i + 1] stays
    // in range because i < zero and source[zero] exists.
    if (byte == '\n' || byte == '\f' || (byte == '\r' && source[i + 1] != '\n')) {
      ++line;
      column = 1;
    } else if (byte < 0x80 || byte >= 0xc0) {
      // Continuation bytes add nothing, and a four-byte character takes two units: after one
      // two-byte and one four-byte character the column has gone from 1 to 2 to 4.
      column += byte >= 0xf0 ? 2 : 1;
    }
  }
  return {line, column, line, column + 1};
}

CompileWarnings add_source(Resource& resource, const std::string& path, std::string_view content) {
  const size_t zero = content.find('\0');
  // Without a zero byte `zero` is npos, and substr takes the whole text.
  const std::string source(content.substr(0, zero));
  bo::Array<bo::Warning>* array = nullptr;
  BOStyleSheetResourceAddSource(&resource, path.c_str(), source.c_str(), &array);
  const std::unique_ptr<bo::Array<bo::Warning>, void (*)(bo::Array<bo::Warning>*)> found(
      array, BOArrayWarningFree);
  CompileWarnings warnings;
  // The messages are copied by add, so they outlast the array.
  for (const bo::Warning& warning : *found) {
    warnings.add({warning.start_line, warning.start_col, warning.end_line, warning.end_col},
                 {BOStrPtr(&warning.message), BOStrLen(&warning.message)});
  }
  if (zero != content.npos) {
    // Comes last to keep the warnings in text order, as the engine was given nothing behind this
    // place.
    warnings.add(place_of_zero(content, zero), "Zero byte. What follows it is ignored");
  }
  return warnings;
}

// What a function of the stylesheet engine gives: each takes a pointer to the size.
template <class Serialize>
OwnedBuffer buffer_of(Serialize&& serialize) {
  uint64_t size = 0;
  uint8_t* const data = serialize(&size);
  if (size == 0) throw std::length_error("The compiled stylesheet is too large");
  return {data, size};
}

template <class ToBincode, class ToJson>
OwnedBuffer serialize(OutputType type, ToBincode&& to_bincode, ToJson&& to_json) {
  if (type == OutputType::None) return {};
  return type == OutputType::Json ? buffer_of(to_json) : buffer_of(to_bincode);
}

// Tells the index what the resource's sheets import.
void add_imports(Resource& resource, ImportIndex& index) {
  ImportIndex own(BOStyleSheetResourceGenerateImportIndex(&resource));
  // The merge takes bincode, so this step uses it whatever the output type is.
  const OwnedBuffer stored = buffer_of(
      [&](uint64_t* size) { return BOStyleSheetImportIndexSerializeBincode(&own, size); });
  BOStyleSheetImportIndexMergeBincode(&index, stored.data(), stored.size(), nullptr, nullptr);
}

// Of the sheet itself nothing is kept: many sheets take no more memory than one.
CompileSingleResult compile(std::string path, std::string_view content,
                            const CompileOptions& options, ImportIndex* index) {
  // "c.ztss" goes to the engine as "c"; the same shortened path has to be used in all calls below.
  if (path.ends_with(extension)) path.resize(path.size() - extension.size());
  Resource resource(BOStyleSheetResourceNew());
  CompileSingleResult result;
  result.warnings = add_source(resource, path, content);
  BOStyleSheetResourceAddTagNamePrefix(&resource, path.c_str(), options.tag_name_prefix.c_str());
  result.content = serialize(
      options.output_type,
      [&](uint64_t* size) {
        return BOStyleSheetResourceSerializeBincode(&resource, path.c_str(), size);
      },
      [&](uint64_t* size) {
        return BOStyleSheetResourceSerializeJson(&resource, path.c_str(), size);
      });
  // Also done for OutputType::None, which leaves out the output but not the work before it.
  if (index) add_imports(resource, *index);
  return result;
}

}  // namespace

CompileResult compile(const CompileArgs& args) {
  ImportIndex index(BOStyleSheetImportIndexNew());
  CompileResult result;
  for (const auto& [path, content] : args.sources) {
    // The key keeps its extension, since the callee shortens a copy.
    result.files.emplace(path, compile(path, content, args.options, &index));
  }
  result.import_index = serialize(
      args.options.output_type,
      [&](uint64_t* size) { return BOStyleSheetImportIndexSerializeBincode(&index, size); },
      [&](uint64_t* size) { return BOStyleSheetImportIndexSerializeJson(&index, size); });
  return result;
}

CompileSingleResult compile(const CompileSingleArgs& args) {
  return compile(args.file_name, args.file_content, args.options, nullptr);
}

}  // namespace ZTSS::BrindleOchreCSS
