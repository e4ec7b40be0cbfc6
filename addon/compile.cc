#include "addon/compile.h"

#include <memory>
#include <stdexcept>

namespace ZTSS::BrindleOchreCSS {
namespace {

constexpr std::string_view extension = ".ztss";

// The engine reads up to a zero byte. Lines and columns are counted as it counts them: from 0 and
// from 1, in UTF-16 units.
CompileWarning text_ends_early(std::string_view source, size_t zero) {
  CompileWarning warning{};
  warning.start_column = 1;
  for (size_t i = 0; i < zero; ++i) {
    const auto byte = static_cast<unsigned char>(source[i]);
    if (byte == '\n' || byte == '\f' || (byte == '\r' && source[i + 1] != '\n')) {
      ++warning.start_line;
      warning.start_column = 1;
    } else if (byte < 0x80 || byte >= 0xc0) {
      warning.start_column += byte >= 0xf0 ? 2 : 1;
    }
  }
  warning.end_line = warning.start_line;
  warning.end_column = warning.start_column + 1;
  warning.message = "Zero byte. What follows it is ignored";
  return warning;
}

// Serves one call: all its sheets go into one resource of the engine.
class Compiler {
 public:
  explicit Compiler(const CompileOptions& options)
      : options_(options), resource_(BOStyleSheetResourceNew()) {}
  Compiler(const Compiler&) = delete;
  Compiler& operator=(const Compiler&) = delete;
  ~Compiler() { BOStyleSheetResourceFree(&resource_); }

  CompileSingleResult compile(std::string path, std::string_view content) {
    if (path.ends_with(extension)) path.resize(path.size() - extension.size());
    CompileSingleResult result;
    result.warnings = add_source(path, content);
    BOStyleSheetResourceAddTagNamePrefix(&resource_, path.c_str(),
                                         options_.tag_name_prefix.c_str());
    result.content = serialize(
        [&](uint64_t* size) {
          return BOStyleSheetResourceSerializeBincode(&resource_, path.c_str(), size);
        },
        [&](uint64_t* size) {
          return BOStyleSheetResourceSerializeJson(&resource_, path.c_str(), size);
        });
    return result;
  }

  OwnedBuffer import_index() {
    BOStyleSheetImportIndex index = BOStyleSheetResourceGenerateImportIndex(&resource_);
    const std::unique_ptr<BOStyleSheetImportIndex, void (*)(BOStyleSheetImportIndex*)> owner(
        &index, BOStyleSheetImportIndexFree);
    return serialize(
        [&](uint64_t* size) { return BOStyleSheetImportIndexSerializeBincode(&index, size); },
        [&](uint64_t* size) { return BOStyleSheetImportIndexSerializeJson(&index, size); });
  }

 private:
  std::vector<CompileWarning> add_source(const std::string& path, std::string_view content) {
    const size_t zero = content.find('\0');
    std::string source(content.substr(0, zero));
    bo::Array<bo::Warning>* array = nullptr;
    BOStyleSheetResourceAddSource(&resource_, path.c_str(), source.c_str(), &array);
    std::unique_ptr<bo::Array<bo::Warning>, void (*)(bo::Array<bo::Warning>*)> found(
        array, BOArrayWarningFree);
    std::vector<CompileWarning> warnings;
    for (const bo::Warning& warning : *found) {
      warnings.push_back({warning.start_line,
                          warning.start_col,
                          warning.end_line,
                          warning.end_col,
                          {BOStrPtr(&warning.message), BOStrLen(&warning.message)}});
    }
    if (zero != content.npos) warnings.push_back(text_ends_early(content, zero));
    return warnings;
  }

  template <class ToBincode, class ToJson>
  OwnedBuffer serialize(ToBincode&& to_bincode, ToJson&& to_json) const {
    if (options_.output_type == OutputType::None) return {};
    uint64_t size = 0;
    uint8_t* data = options_.output_type == OutputType::Json ? to_json(&size) : to_bincode(&size);
    if (size == 0) throw std::length_error("The compiled stylesheet is too large");
    return {data, size};
  }

  const CompileOptions& options_;
  BOStyleSheetResource resource_;
};

}  // namespace

CompileResult compile(const CompileArgs& args) {
  Compiler compiler(args.options);
  CompileResult result;
  for (const auto& [path, content] : args.sources) {
    result.files.emplace(path, compiler.compile(path, content));
  }
  result.import_index = compiler.import_index();
  return result;
}

CompileSingleResult compile(const CompileSingleArgs& args) {
  return Compiler(args.options).compile(args.file_name, args.file_content);
}

}  // namespace ZTSS::BrindleOchreCSS
