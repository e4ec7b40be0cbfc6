// Compiles stylesheets for the add-on, without knowing of Node: it runs on any thread, and several
// compilers may run at the same time.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "css/sheet/exports.h"

namespace ZTSS::BrindleOchreCSS {

// A buffer that the stylesheet engine has made. Null stands for no output at all, which is
// something else than an empty buffer.
class OwnedBuffer {
 public:
  OwnedBuffer() = default;
  OwnedBuffer(uint8_t* data, uint64_t size) : data_(data), size_(size) {}
  OwnedBuffer(OwnedBuffer&& other) noexcept
      : data_(std::exchange(other.data_, nullptr)), size_(other.size_) {}
  OwnedBuffer& operator=(OwnedBuffer&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~OwnedBuffer() {
    if (data_) BOBufferFree(data_, size_);
  }

  uint8_t* data() const { return data_; }
  uint64_t size() const { return size_; }
  // The buffer is somebody else's from here on, who frees it with BOBufferFree.
  void release() { data_ = nullptr; }

 private:
  uint8_t* data_ = nullptr;
  uint64_t size_ = 0;
};

enum class OutputType { Bincode, Json, None };

struct CompileOptions {
  OutputType output_type = OutputType::Bincode;
  std::string tag_name_prefix = "zt-";
};

// Source texts are borrowed and end at their first zero byte, if they have one.
struct CompileArgs {
  std::map<std::string, std::string_view> sources;  // by path
  CompileOptions options;
};
struct CompileSingleArgs {
  std::string file_name;
  std::string_view file_content;
  CompileOptions options;
};

// What was found in a text, in its order.
struct CompileWarnings {
  struct Place {
    uint32_t start_line;
    uint32_t start_column;
    uint32_t end_line;
    uint32_t end_column;
  };
  std::vector<Place> places;
  // The messages one behind the other, with a zero byte between them: none contains one.
  std::string messages;

  void add(const Place& place, std::string_view message) {
    if (!places.empty()) messages += '\0';
    messages += message;
    places.push_back(place);
  }
};
struct CompileSingleResult {
  OwnedBuffer content;
  CompileWarnings warnings;
};
struct CompileResult {
  std::map<std::string, CompileSingleResult> files;  // under the paths of the sources
  OwnedBuffer import_index;
};

CompileResult compile(const CompileArgs& args);
CompileSingleResult compile(const CompileSingleArgs& args);

}  // namespace ZTSS::BrindleOchreCSS
