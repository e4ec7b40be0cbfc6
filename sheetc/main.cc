// The stylesheet compiler: reads the stylesheets of an app and prints a stylesheet, or the script
// or summary that installs them in a page.

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <new>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "sheetc/compiler.h"
#include "sheetc/rewrite.h"

namespace sheetc {
namespace {

enum class ReadResult { kRead, kNotOpened, kFailed };  // `errno` says why

// Reads a file, or standard input without a path. Zero bytes at the end are left out: some tools
// pad a text with them.
ReadResult ReadFile(const char* path, std::string& text) {
  std::FILE* file = path ? std::fopen(path, "rb") : stdin;
  if (!file) return ReadResult::kNotOpened;
  char buffer[1 << 16];
  for (size_t size; (size = std::fread(buffer, 1, sizeof buffer, file)) > 0;) {
    text.append(buffer, size);
  }
  const int error = std::ferror(file) ? errno : 0;
  if (path) std::fclose(file);
  errno = error;
  if (error) text.clear();
  text.resize(text.find_last_not_of('\0') + 1);
  return error ? ReadResult::kFailed : ReadResult::kRead;
}

void Print(std::FILE* stream, std::string_view text) {
  std::fwrite(text.data(), 1, text.size(), stream);  // texts may hold zero bytes
}

bool Fail(const std::string& message) {
  Print(stderr, message + '\n');
  return false;
}

// For a system call that failed with `error`.
bool Fail(const std::string& what, int error) { return Fail(what + ": " + std::strerror(error)); }

// Takes the spaces from both ends, but never the last character.
std::string Trim(std::string_view text) {
  while (text.size() > 1 && text.front() == ' ') text.remove_prefix(1);
  while (text.size() > 1 && text.back() == ' ') text.remove_suffix(1);
  return std::string(text);
}

// Takes the text up to the separator off the front.
std::string GetNextArg(std::string_view& text, char separator) {
  const size_t end = std::min(text.find(separator), text.size());
  const std::string argument = Trim(text.substr(0, end));
  text.remove_prefix(std::min(end + 1, text.size()));
  return argument;
}

struct Options {
  std::vector<std::string> files;
  std::optional<std::string> argument_file;
  std::string output;  // standard output if empty
  std::string app_path = "./app.ztss";
  std::optional<std::string> direct_source;
  std::optional<std::string> stdin_name;
  std::optional<long> page_count;
  bool summary = false;
  ListOptions list;
};

// An option is told by its first two letters, some by the first alone, and unknown ones are
// ignored. "-lc" and "-cp", which callers still pass, have no effect.
Options ParseArguments(const std::vector<std::string>& arguments) {
  Options options;
  bool class_prefix_follows = false;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const std::string& argument = arguments[i];
    if (!argument.starts_with('-')) {
      if (!std::exchange(class_prefix_follows, false)) options.files.push_back(argument);
      continue;
    }
    const std::string_view name = std::string_view(argument).substr(1, 2);
    const bool has_next = i + 1 < arguments.size();
    class_prefix_follows = name == "cp";
    if (name.starts_with('o') && has_next) {
      options.output = arguments[++i];
    } else if (name == "st") {
      options.list.print_tree = true;
    } else if (name == "sd" && has_next) {
      options.direct_source = arguments[++i];
    } else if (name.starts_with('s') && has_next) {
      options.stdin_name = arguments[++i];
    } else if (name == "db") {
      options.list.debug = true;
    } else if (name == "js") {
      options.list.js = true;
    } else if (name == "pc" && has_next) {
      options.page_count = std::strtol(arguments[++i].c_str(), nullptr, 10);
    } else if (name == "ll") {
      options.summary = true;
    } else if (argument == "--subpackage" && has_next) {
      options.app_path = "./" + arguments[++i] + "/app.ztss";
    }
  }
  return options;
}

std::string Usage(std::string_view program) {
  std::string text = "*** Halvex Stylesheet Compiler, Version ";
  text += kVersion;
  text += " ***\nUsage: ";
  text += program;
  text +=
      " [-lc] [-o OUTPUT] [-s <NAME OF FILE>] [-st] [-js] [-db] [-cp <CLASS PREFIX>] "
      "[-pc <FILE COUNT>] <[-sd <SOURCE DIRECTLY>] | <root_css_file..> [import_css_files..]>\n"
      " -lc: need to lint the css\n"
      " -sd: 'someclass { font-size: 18px }'\n"
      "  -s: read from stdin\n"
      "  -o: output destination (default stdout)\n"
      " -st: print tree\n"
      " -db: add debug attr\n"
      " -js: js formate output\n"
      " -cp: add class prefix\n"
      " -pc: page ztss files count\n";
  return text;
}

// Opening the output empties it, so it must not be a file that is read, or would be but for the
// text on the command line.
bool IsAlsoInput(const Options& options) {
  std::vector<std::string> inputs;
  if (options.argument_file) inputs.push_back(*options.argument_file);
  if (options.stdin_name) inputs.push_back("/dev/stdin");
  inputs.insert(inputs.end(), options.files.begin(), options.files.end());
  std::error_code ignored;
  return std::filesystem::is_regular_file(options.output, ignored) &&
         std::any_of(inputs.begin(), inputs.end(), [&](const std::string& input) {
           return std::filesystem::equivalent(options.output, input, ignored);
         });
}

// Reads all stylesheets. Returns false after a message.
bool ReadStylesheets(Options& options, Texts& texts) {
  if (options.direct_source) {
    options.files = {"./direct.ztss"};
    texts[options.files[0]] = *options.direct_source;
    return true;
  }
  if (options.stdin_name) {
    options.files.insert(options.files.begin(), *options.stdin_name);
    if (ReadFile(nullptr, texts[*options.stdin_name]) != ReadResult::kRead) {
      return Fail("cannot read standard input", errno);
    }
  }
  for (const std::string& path : options.files) {
    const auto [entry, is_new] = texts.try_emplace(path);
    if (!is_new) continue;
    switch (ReadFile(path.c_str(), entry->second)) {
      case ReadResult::kRead:
        break;
      case ReadResult::kNotOpened:
        return Fail(path + " not found");
      case ReadResult::kFailed:
        return Fail("cannot read " + path, errno);
    }
  }
  return true;
}

// One JSON object with the common head and the script of every page.
bool Summarize(Texts texts, std::vector<std::string> pages, const Options& options,
               std::string& out) {
  Compiler compiler(std::move(texts), options.list.debug);
  if (compiler.status() != kOk) {
    Print(stderr, "ERR: ztss GetCompiledResult: " + compiler.errors() +
                      ", error file count: " + std::to_string(compiler.error_file_count()) +
                      ", ret " + std::to_string(compiler.status()));
    return false;
  }
  const std::string common = compiler.GetCommHead(pages, options.app_path);
  Texts scripts;
  for (const std::string& page : pages) scripts.emplace(page, compiler.GetPageCss(page));
  out = "{\"common\":\"" + EscapeToJsonString(common) +
        "\",\"pageZtss\":" + DictToJsonString(scripts) + '}';
  return true;
}

// Returns false after a message.
bool Compile(Texts texts, const Options& options, std::string& out) {
  // Callers expect the second line, though only the summary counts the files in error.
  const auto fail = [](const std::string& errors) {
    Print(stderr, "ERR: " + errors + "\nerror file count: 0\n");
    return false;
  };
  std::vector<std::string> pages;
  if (options.page_count) {
    const size_t count = std::max(*options.page_count, 0L);
    if (count > options.files.size()) {
      return fail("page count " + std::to_string(count) + " is larger than the number of files (" +
                  std::to_string(options.files.size()) + ')');
    }
    pages.assign(options.files.begin(), options.files.begin() + count);
    texts.try_emplace(options.app_path);
  }
  if (options.summary) return Summarize(std::move(texts), std::move(pages), options, out);

  std::string errors;
  const int result =
      options.page_count
          ? NewLintAndParseCSSList(std::move(texts), std::move(pages), options.app_path,
                                   options.list.debug, out, errors)
          : LintAndParseCSSList(std::move(texts), options.files[0], options.list, out, errors);
  return result == kOk || fail(errors);
}

// Writes all of the text and closes the stream. Returns false after a message.
bool Write(std::FILE* stream, const std::string& name, const std::string& text) {
  Print(stream, text);
  const int error = std::ferror(stream) ? errno : 0;
  if (std::fclose(stream) == 0 && !error) return true;
  return Fail("cannot write " + name, error ? error : errno);
}

bool Run(int argc, char** argv) {
  std::vector<std::string> arguments;
  std::optional<std::string> argument_file;
  for (int i = 1; i < argc; ++i) {
    if (std::string_view(argv[i]) == "--config-path" && i + 1 < argc) {
      argument_file = argv[++i];
    } else {
      arguments.push_back(argv[i]);
    }
  }
  bool is_complete = true;
  if (argument_file) {
    std::string text;
    if (ReadFile(argument_file->c_str(), text) != ReadResult::kRead) {
      is_complete = Fail("cannot read " + *argument_file, errno);
    }
    for (std::string_view rest = text; !rest.empty();) arguments.push_back(GetNextArg(rest, '\n'));
  }

  Options options = ParseArguments(arguments);
  options.argument_file = argument_file;
  if (options.files.empty() && !options.direct_source && !options.stdin_name) {
    return is_complete && Write(stdout, "standard output", Usage(argc > 0 ? argv[0] : "sheetc"));
  }

  std::FILE* output = stdout;
  if (!options.output.empty()) {
    const std::string message = "cannot write " + options.output;
    if (IsAlsoInput(options)) return Fail(message + ": it is also an input");
    output = std::fopen(options.output.c_str(), "wb");
    if (!output) return Fail(message, errno);
  }
  Texts texts;
  std::string compiled;
  return ReadStylesheets(options, texts) && Compile(std::move(texts), options, compiled) &&
         Write(output, options.output.empty() ? "standard output" : options.output, compiled);
}

}  // namespace
}  // namespace sheetc

int main(int argc, char** argv) {
  try {
    return sheetc::Run(argc, argv) ? EXIT_SUCCESS : EXIT_FAILURE;
  } catch (const std::bad_alloc&) {
    std::fputs("out of memory\n", stderr);
    return EXIT_FAILURE;
  }
}
