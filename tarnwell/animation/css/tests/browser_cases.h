/*
 * Reads the table that both browser tests walk through, skipping lines that begin with "# ". The
 * path is relative to the working directory, and a file that can't be opened gives no cases.
 */
#pragma once

#include <fstream>
#include <sstream>
#include <string>
#include <vector>

namespace tarnwell {

// The lines of browser_cases.txt, each cut at its tabs.
inline std::vector<std::vector<std::string>> ReadBrowserCases() {
  std::ifstream file("css/tests/browser_cases.txt");
  std::vector<std::vector<std::string>> cases;
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with("# ")) continue;
    std::istringstream parts(line);
    cases.emplace_back();
    for (std::string part; std::getline(parts, part, '\t');) cases.back().push_back(part);
  }
  return cases;
}

}  // namespace tarnwell
