// Compiles any bytes as the stylesheets of an app and writes every output. A backquote separates
// the texts, which lie in "./0.ztss", "./1.ztss" and so on.

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <sstream>
#include <string>
#include <vector>

#include "sheetc/compiler.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  std::istringstream input(std::string(reinterpret_cast<const char*>(data), size));
  sheetc::Texts texts;
  std::vector<std::string> pages;
  for (std::string text; std::getline(input, text, '`');) {
    pages.push_back("./" + std::to_string(pages.size()) + ".ztss");
    texts[pages.back()] = text;
  }
  if (pages.empty()) return 0;

  for (const bool debug : {false, true}) {
    sheetc::Compiler compiler(texts, debug);
    // A failure without a message would look like an empty stylesheet to the developer.
    if ((compiler.status() == sheetc::kOk) != compiler.errors().empty()) std::abort();
    if (compiler.status() != sheetc::kOk) continue;
    std::string out;
    // Imports that double their text a few times over are allowed, but take long.
    if (size < 300) compiler.GetWellFormattedJSCompiled(pages[0], out);
    compiler.ShowTree(out);
    std::vector<std::string> first_pages = pages;
    compiler.GetCommHead(first_pages, "./1.ztss");
    for (const std::string& page : pages) compiler.GetPageCss(page);
  }
  return 0;
}
