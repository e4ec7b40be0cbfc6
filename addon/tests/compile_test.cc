/*
 * Checks that concurrent compilations of the same arguments give the same bytes and messages as
 * one made beforehand on a single thread.
 */
#include "addon/compile.h"

#include <gtest/gtest.h>

#include <thread>

namespace ZTSS::BrindleOchreCSS {
namespace {

std::string_view bytes_of(const OwnedBuffer& buffer) {
  return {reinterpret_cast<const char*>(buffer.data()), buffer.size()};
}

TEST(Compile, RunsOnManyThreads) {
  std::string text;
  for (int i = 0; i < 200; ++i) {
    text.append("@media screen{view.a").append(std::to_string(i));
    text += ":not(.b){margin:var(--m);width:calc(100% - 1px);font-family:A,B;bad}}";
  }
  CompileArgs args;
  args.sources = {{"a", text}, {"b", "@import 'a';"}, {"c.ztss", text}};
  CompileResult expected = compile(args);
  // Two warnings for each of the 200 rounds, so the threads have warnings to compare too.
  EXPECT_EQ(expected.files.at("a").warnings.places.size(), 400u);

  // Declared after args and expected, so its destructor joins the threads before what they borrow
  // is gone.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      CompileResult result = compile(args);
      EXPECT_EQ(bytes_of(result.import_index), bytes_of(expected.import_index));
      for (const auto& [path, file] : expected.files) {
        // Compares contents, as each result has buffers of its own.
        EXPECT_EQ(bytes_of(result.files.at(path).content), bytes_of(file.content));
        EXPECT_EQ(result.files.at(path).warnings.messages, file.warnings.messages);
      }
    });
  }
}

}  // namespace
}  // namespace ZTSS::BrindleOchreCSS
