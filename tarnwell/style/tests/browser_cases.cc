/*
 * Reads the cases in one go: rules up to a line "--", then one node per line until an empty line
 * ends the case.
 */
#include "tarnwell/style/tests/browser_cases.h"

#include <fstream>

namespace tarnwell {

std::vector<BrowserCase> ReadBrowserCases() {
  std::ifstream file("tests/browser_cases.txt");
  std::vector<BrowserCase> cases(1);
  bool in_tree = false;
  int line_number = 0;
  for (std::string line; std::getline(file, line);) {
    ++line_number;
    // The space matters: a rule that begins with an id, such as "#i {", is kept.
    if (line.starts_with("# ")) continue;
    if (line.empty()) {
      // A case without nodes isn't closed, so repeated empty lines add nothing.
      if (!cases.back().nodes.empty()) cases.emplace_back();
      in_tree = false;
    } else if (line == "--") {
      in_tree = true;
    } else if (!in_tree) {
      if (cases.back().sheet.empty()) cases.back().line = line_number;
      cases.back().sheet += line + '\n';
    } else {
      // "view = width:5px" gives "view" and "width:5px"; without " = " the whole line is the node.
      const size_t end = line.find(" = ");
      cases.back().nodes.push_back(line.substr(0, end));
      cases.back().computed.push_back(end == std::string::npos ? "" : line.substr(end + 3));
    }
  }
  // Left over after a final empty line, or when the file can't be opened; then the result is
  // empty.
  if (cases.back().nodes.empty()) cases.pop_back();
  return cases;
}

}  // namespace tarnwell
