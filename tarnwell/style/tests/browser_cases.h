#pragma once

#include <string>
#include <vector>

namespace tarnwell {

// One document of browser_cases.txt.
struct BrowserCase {
  int line;  // Where it begins.
  std::string sheet;
  std::vector<std::string> nodes;
  std::vector<std::string> computed;  // Of each node, what differs from its parent or the defaults.
};

std::vector<BrowserCase> ReadBrowserCases();

}  // namespace tarnwell
