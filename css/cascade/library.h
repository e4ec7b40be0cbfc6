#pragma once

// The engine in one step, for programs that have a single stylesheet and no resource. What is wrong
// with the text or the bytes is written to `log`.

#include <iostream>
#include <string_view>

#include "css/cascade/linked_sheets.h"
#include "css/sheet/sheet_io.h"

namespace bo {

// Without data if the sheet is too large to be stored.
OwnedBytes compile_style_sheet_to_bincode(std::string_view path, std::string_view source,
                                          std::ostream& log = std::clog);

// A sheet ready for matching. There is nothing that it could import.
LinkedStyleSheet from_str_with_path(std::string_view path, std::string_view text,
                                    std::ostream& log = std::clog);
LinkedStyleSheet from_str(std::string_view text, std::ostream& log = std::clog);

// Checks that the bytes are a stored sheet.
void style_sheet_from_bincode(std::string_view bytes, std::ostream& log = std::clog);

}  // namespace bo
