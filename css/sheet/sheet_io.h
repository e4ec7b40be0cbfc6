#pragma once

// Storing and loading stylesheets and import indexes. Loading copies no text: a loaded sheet points
// into the bytes that it was loaded from.

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include "css/sheet/records.h"
#include "serializer/error.h"

namespace bo {

// The version of the stored form that this engine writes.
inline constexpr std::string_view kStoredVersion = "2.1.4";

// A sheet without rules.
StyleSheet empty_style_sheet();

struct OwnedBytes {
  std::unique_ptr<uint8_t[]> data;
  uint64_t size = 0;

  std::string_view view() const { return {reinterpret_cast<const char*>(data.get()), size}; }
};

// Bytes that somebody keeps unchanged until release(user) is called: once, when the last text of
// what was loaded is gone, and never if loading failed or there was nothing in the bytes to refer
// to.
struct LentBytes {
  std::string_view bytes;
  void (*release)(void* user) = nullptr;
  void* user = nullptr;
};

// Which stylesheet imports which, as it is stored.
struct ImportIndexEntry {
  StrRef path;
  Array<StrRef> imports;

  void write(StoredWriter& out) const;
  ReadStatus read(StoredReader& in);
};

// Without data if the result would be too large to be read again.
OwnedBytes store(const StyleSheet& sheet);
OwnedBytes store(const Array<ImportIndexEntry>& index);

// Fills an empty value, or says why it couldn't; then the value is empty again.
std::optional<Error> load(const LentBytes& from, StyleSheet& sheet);
std::optional<Error> load(const LentBytes& from, Array<ImportIndexEntry>& index);

}  // namespace bo
