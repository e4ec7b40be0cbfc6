/*
 * Tells addresses that stand on their own from paths of the bundle, and works out by text alone
 * which path a relative one means.
 */
#include "css/parser/import_path.h"

#include <algorithm>
#include <vector>

#include "css/parser/text.h"

namespace bo {

bool is_url(std::string_view text) {
  if (text.starts_with("//")) return true;
  auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
  auto is_scheme = [&](char c) {
    return is_letter(c) || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.';
  };
  text = text.substr(std::min(text.find_first_not_of(' '), text.size()));
  size_t colon = text.find(':');
  // A colon was found at 1 or later, so text[0] exists.
  if (colon == text.npos || colon == 0 || !is_letter(text[0])) return false;
  std::string_view scheme = text.substr(0, colon);
  if (!std::ranges::all_of(scheme, is_scheme)) return false;
  // The schemes of the web are nothing without a host.
  for (std::string_view web : {"http", "https", "ws", "wss", "ftp"}) {
    if (equals_ignoring_case(scheme, web)) {
      size_t host = text.find_first_not_of("/\\", colon + 1);
      return host != text.npos && text[host] != '?' && text[host] != '#' && text[host] != ':';
    }
  }
  return true;
}

std::string resolve_relative_path(std::string_view base, std::string_view relative,
                                  std::string_view extension) {
  std::string path;
  // Without a slash rfind gives npos, and npos + 1 is 0, so the folder is empty.
  if (!relative.starts_with('/')) path = base.substr(0, base.rfind('/') + 1);
  // Asked before `relative` is added: "/img/a" becomes "img/a", and only a rooted base keeps its
  // leading slash.
  bool from_root = path.starts_with('/');
  path += relative;
  std::ranges::replace(path, '\\', '/');

  std::vector<std::string_view> parts;
  for (size_t start = 0; start <= path.size();) {
    size_t end = std::min(path.find('/', start), path.size());
    std::string_view part = std::string_view(path).substr(start, end - start);
    start = end + 1;
    // Each ".." removes the folder before it: "../c" in "a/b/main" gives "a/c". With no folder
    // left it is kept, and a kept one is never removed.
    if (part == ".." && !parts.empty() && parts.back() != "..") {
      parts.pop_back();
    } else if (!part.empty() && part != ".") {
      parts.push_back(part);
    }
  }
  std::string result;
  for (std::string_view part : parts) {
    if (from_root || !result.empty()) result += '/';
    result += part;
  }
  // Taken off only once, at the very end.
  if (!extension.empty() && result.ends_with(extension)) {
    result.resize(result.size() - extension.size());
  }
  return result;
}

}  // namespace bo
