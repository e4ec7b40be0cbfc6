/*
 * Takes text or stored bytes through a resource that exists only for the one call. `parse` adds
 * the text under its path and logs the warnings, and the result is then serialized or linked under
 * that same path. Stored bytes are added only to log what is wrong with them, and the resource is
 * dropped.
 */
#include "css/cascade/library.h"

#include "css/parser/text.h"

namespace bo {

namespace {

template <class Warnings>
void report(const Warnings& warnings, std::string_view path, std::ostream& log) {
  for (const Warning& warning : warnings) {
    log << warning.message.text() << " (at " << quoted(path) << ", from line " << warning.start_line
        << " column " << warning.start_col << " to line " << warning.end_line << " column "
        << warning.end_col << ")\n";
  }
}

StyleSheetResource parse(std::string_view path, std::string_view text, std::ostream& log) {
  StyleSheetResource resource;
  std::string scratch;
  // `scratch` is declared outside the call so that any text `valid_utf8` puts there lasts until
  // `add_source` is done.
  report(resource.add_source(path, valid_utf8(text, scratch)), path, log);
  return resource;
}

}  // namespace

OwnedBytes compile_style_sheet_to_bincode(std::string_view path, std::string_view source,
                                          std::ostream& log) {
  return parse(path, source, log).serialize_bincode(path);
}

LinkedStyleSheet from_str_with_path(std::string_view path, std::string_view text,
                                    std::ostream& log) {
  std::vector<Warning> warnings;
  // The resource is gone after this statement, but the linked sheet shares ownership of its
  // sheets. An import can't be found here and only gives a warning, which the second report logs.
  LinkedStyleSheet sheet = link(parse(path, text, log), path, 0, warnings);
  report(warnings, path, log);
  return sheet;
}

LinkedStyleSheet from_str(std::string_view text, std::ostream& log) {
  return from_str_with_path("", text, log);
}

void style_sheet_from_bincode(std::string_view bytes, std::ostream& log) {
  StyleSheetResource resource;
  report(resource.add_bincode("", {bytes}), "", log);
}

}  // namespace bo
