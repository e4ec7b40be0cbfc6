#pragma once

#include <boost/container/small_vector.hpp>
#include <cstddef>
#include <span>
#include <string_view>
#include <variant>

#include "tarnwell/base/string_impl.h"
#include "tarnwell/base/string_view.h"

namespace tarnwell::base {

// Puts a string together. Short texts need one allocation, in ReleaseString; a builder that got one
// whole string gives that string back uncopied.
class StringBuilder {
 public:
  void Append(StringView text);
  // Of 8-bit units; text from outside is UTF-8 and comes through AppendUtf8.
  void Append(const LChar* units, size_t length) { AppendUnits(std::span(units, length)); }
  void AppendUtf8(std::string_view text);
  // Like printf; the text is UTF-8.
  [[gnu::format(printf, 2, 3)]] void AppendFormat(const char* format, ...);

  size_t length() const;

  // The string so far; the builder is empty afterwards.
  String ReleaseString();

 private:
  static constexpr size_t kInlineBytes = 128;
  template <typename Unit>
  using Buffer = boost::container::small_vector<Unit, kInlineBytes / sizeof(Unit)>;

  template <typename Unit>
  void AppendUnits(std::span<const Unit> units);
  void StartBuffer();
  void WidenBuffer();

  // A whole string that was appended first, or else the units in the width that they need.
  std::variant<String, Buffer<LChar>, Buffer<char16_t>> content_;
};

}  // namespace tarnwell::base
