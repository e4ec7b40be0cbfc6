/*
 * Reads a sheet piece by piece and gathers its records in one list for each kind. The tokenizer
 * fills its buffer, parse_block() looks at the first token and picks the reader for that rule, and
 * the reader appends a record or drops what it read. A @media block calls parse_block() again for
 * its contents, while `open_media_` tells the rules inside where they are. At the end parse()
 * hands the lists over to the sheet, so a parser serves one text, and the warnings are taken after
 * that.
 */
#include "css/parser/stylesheet_parser.h"

#include <optional>
#include <string>
#include <vector>

#include "css/base/sheet_memory.h"
#include "css/parser/declarations.h"
#include "css/parser/import_path.h"
#include "css/parser/longhands.h"
#include "css/parser/media_queries.h"
#include "css/parser/selectors.h"
#include "css/values/keyword_text.h"

namespace bo {
namespace {

constexpr std::string_view sheet_extension = ".ztss";

class StyleSheetParser {
 public:
  // Both texts are kept as views and have to outlive the parser. `import_base_` has a value from
  // the start; losing it is what ends the header part.
  StyleSheetParser(std::string_view path, std::string_view source, const CParserHooks* hooks)
      : tokenizer_(source), in_(tokenizer_, state_), declarations_(in_, hooks), import_base_(path) {
    // Most sheets have a rule in so many bytes; the list is rarely moved then.
    constexpr size_t kUsualRule = 96;
    // A source of 9600 bytes gets room for 100 rules, one below 96 bytes for none; the list still
    // grows if there are more.
    rules_.reserve(source.size() / kUsualRule);
  }

  StyleSheet parse() {
    while (tokenizer_.read_item()) {
      in_.restart();
      while (!in_.at_end()) parse_block();
    }
    StyleSheetV1 sheet;
    sheet.buf = std::move(state_.texts);
    sheet.imports = Array<StrRef>::take(imports_);
    sheet.imports_media = Array<Nullable<Media>>::take(imports_media_);
    sheet.rules = Array<Rule>::take(rules_);
    sheet.media = Array<Media>::take(media_);
    sheet.font_face = Array<FontFace>::take(font_faces_);
    sheet.keyframes = Array<KeyFrames>::take(keyframes_);
    return StyleSheet(as<StyleSheet::V1>, std::move(sheet));
  }
  Array<Warning> take_warnings() { return Array<Warning>::take(state_.warnings); }

 private:
  // A @media block that is being read. It enters the sheet's table with the first rule inside.
  struct OpenMedia {
    // Moved into the sheet's table when `index` gets its value; not to be read after that.
    Array<MediaQuery> queries;
    std::optional<uint64_t> index;
  };

  // Reads one rule or at-rule.
  void parse_block() {
    if (!in_.peek().is(TokenKind::AtKeyword)) {
      import_base_.reset();
      return read_rule();
    }
    const Token& keyword = in_.next();
    std::string_view name = keyword.text();
    // Any other at-rule ends the header part, an unknown one too. This happens before the rule is
    // read, so an @import inside a @media block finds `import_base_` empty and is ignored.
    if (name != "import" && name != "font-face") import_base_.reset();
    if (name == "import") return read_import();
    if (name == "media") return read_media();
    if (name == "keyframes") return read_keyframes();
    if (name == "font-face") return read_font_face();
    skip_item();
    in_.warn("Unsupported @" + std::string(name) + " block", keyword.end, in_.offset());
  }

  // Passes everything up to the semicolon or block that ends an at-rule.
  void skip_item() {
    // find() steps over nested blocks, so a semicolon inside them doesn't count. next() then takes
    // the semicolon or the whole block; at the end of the range it takes nothing.
    in_.restore(in_.find(TokenKind::Semicolon, TokenKind::Curly));
    in_.next();
  }

  void read_rule() {
    uint32_t start = in_.next_offset();
    std::optional<Selector> selector =
        in_.until(TokenKind::Curly, [&] { return parse_selector(in_, selectors_); });
    // Taken before the test below, so that a refused selector too leaves the stream behind its
    // block.
    bool has_block = in_.next().is(TokenKind::Curly);
    if (!selector || !has_block) return;
    // read_declarations() answers true, so a refusal means that the block lies too deep or that
    // something in it was left unread.
    if (!in_.nested([&] { return read_declarations(); })) {
      return in_.warn("Unsupported segment", start, in_.offset());
    }
    if (list_.properties.empty()) return;
    Rule& rule = rules_.emplace_back();
    rule.selector = std::move(*selector);
    rule.properties = list_.take_properties();
    rule.important = list_.take_important();
    // Comes after the test for an empty list because it may add to `media_`: a @media block whose
    // rules set nothing gets no entry.
    rule.media_index = current_media();
  }

  bool read_declarations() {
    declarations_.read_block(list_);
    return true;
  }

  // --- @import ---

  void read_import() {
    uint32_t start = in_.offset();
    // attempt() puts the stream back after a refusal. Otherwise a reader that had taken the
    // semicolon itself could make skip_item() run on to the next one and swallow a rule.
    std::optional<std::string_view> url = in_.attempt([&] { return read_import_url(); });
    if (!url) {
      skip_item();
      return in_.warn("Invalid @import URL. Ignored.", start, in_.offset());
    }
    Nullable<Media> media;
    if (!in_.accept(TokenKind::Semicolon)) {
      if (auto queries = read_media_queries()) media = Media{{}, std::move(*queries)};
      skip_item();
    }
    // Tested only now, as the stream has to get past the whole statement even if the import
    // doesn't count.
    if (!import_base_) {
      return in_.warn("@import can only appear at the file header part. Ignored.", start,
                      in_.offset());
    }
    std::string path(*url);
    if (!is_url(path)) path = resolve_relative_path(*import_base_, path, sheet_extension);
    imports_.push_back(in_.string(path));
    imports_media_.push_back(std::move(media));
  }

  std::optional<std::string_view> read_import_url() {
    return in_.peek().is(TokenKind::String) ? read_string() : grammar::url(in_);
  }

  std::optional<std::string_view> read_string() {
    const Token& token = in_.next();
    if (!token.is(TokenKind::String)) return in_.fail();
    return token.text();
  }

  // --- @media ---

  void read_media() {
    uint32_t start = in_.offset();
    std::optional<Array<MediaQuery>> queries = read_media_queries();
    // The stream stands at the semicolon or the block. Passing the block with its contents keeps
    // its rules from being read as if they had no condition.
    if (!queries) {
      skip_item();
      return;
    }
    if (!in_.next().is(TokenKind::Curly)) return;
    open_media_.push_back({std::move(*queries), std::nullopt});
    // The loop uses up the block, inner @media blocks included, so `entered` is false only if the
    // nesting is deeper than TokenStream allows.
    bool entered = in_.nested([&] {
      while (!in_.at_end()) parse_block();
      return true;
    });
    open_media_.pop_back();
    if (!entered) in_.warn("Unsupported media syntax", start, in_.offset());
  }

  std::optional<Array<MediaQuery>> read_media_queries() {
    auto queries = in_.until(in_.find(TokenKind::Semicolon, TokenKind::Curly),
                             [&] { return parse_media_expression_series(in_); });
    if (!queries) in_.warn("Unsupported media syntax", in_.error().offset, in_.error().offset);
    return queries;
  }

  // The innermost @media block's place in the table, where a parent stands before its children.
  Nullable<uint64_t> current_media() {
    // With an empty table, the first rule inside two nested blocks gives the outer one place 0 and
    // no parent, the inner one place 1 and parent 0, and gets 1. The next rule there finds both
    // places set and adds nothing. Outside of @media the answer is null.
    Nullable<uint64_t> parent;
    for (OpenMedia& open : open_media_) {
      if (!open.index) {
        open.index = media_.size();
        media_.push_back({parent, std::move(open.queries)});
      }
      parent = *open.index;
    }
    return parent;
  }

  // --- @keyframes ---

  void read_keyframes() {
    uint32_t start = in_.offset();
    StrRef name;
    bool named = in_.until(TokenKind::Curly, [&] {
      const Token& token = in_.next();
      if (token.is(TokenKind::Ident)) name = in_.string(token.text());
      return token.is(TokenKind::Ident);
    });
    if (!named) return in_.warn("Illegal keyframes identifier", start, in_.next_offset());
    if (!in_.accept(TokenKind::Curly)) {
      return in_.warn("Illegal keyframes block", start, in_.next_offset());
    }
    std::vector<KeyFrameRule> rules;
    bool accepted = in_.nested([&] {
      while (!in_.at_end()) {
        if (!read_keyframe_rule(rules)) return false;
      }
      return true;
    });
    if (!accepted) {
      return in_.warn("Unsupported keyframes syntax", in_.error().offset, in_.error().offset);
    }
    keyframes_.push_back({std::move(name), Array<KeyFrameRule>::take(rules)});
  }

  bool read_keyframe_rule(std::vector<KeyFrameRule>& rules) {
    std::vector<KeyFrame> positions;
    bool accepted = in_.until(TokenKind::Curly, [&] {
      return in_.comma_list([&] {
        std::optional<KeyFrame> position = read_keyframe();
        if (position) positions.push_back(std::move(*position));
        return position.has_value();
      });
    });
    if (!accepted) return false;
    if (!in_.accept(TokenKind::Curly)) return in_.refuse();
    if (!in_.nested([&] { return read_declarations(); })) return false;
    // Importance has no meaning here; a declaration that claims it doesn't count.
    for (size_t i = 0; i < list_.properties.size(); ++i) {
      // Blanked and not erased: is_important(i) goes by place, so erasing entry 1 of 3 would make
      // the old entry 2 answer with the mark of entry 1.
      if (list_.is_important(i)) list_.properties[i] = Property();
    }
    list_.take_important();
    rules.push_back({Array<KeyFrame>::take(positions), list_.take_properties()});
    return true;
  }

  std::optional<KeyFrame> read_keyframe() {
    if (in_.accept("from")) return KeyFrame(KeyFrame::From);
    if (in_.accept("to")) return KeyFrame(KeyFrame::To);
    const Token& token = in_.next();
    if (!token.is(TokenKind::Percentage)) return in_.fail();
    return KeyFrame(as<KeyFrame::Ratio>, token.number);
  }

  // --- @font-face ---

  void read_font_face() {
    if (!in_.next().is(TokenKind::Curly)) return;
    FontFace face;
    in_.nested([&] {
      while (!in_.at_end()) read_font_descriptor(face);
      return true;
    });
    font_faces_.push_back(std::move(face));
  }

  void read_font_descriptor(FontFace& face) {
    uint32_t start = in_.next_offset();
    bool accepted = in_.until(TokenKind::Semicolon, [&] {
      std::optional<std::string_view> name = declarations_.read_name();
      if (!name) return false;
      start = in_.offset();
      return read_font_value(*name, face);
    });
    // Done for accepted descriptors too: a semicolon left here would be read as the start of the
    // next one. The last descriptor may lack it, and then ends with the block.
    uint32_t end = in_.accept(TokenKind::Semicolon) ? in_.offset() : in_.end_offset();
    if (accepted) return;
    in_.warn(
        "Invalid font-face property. Only support font-family, src, font-style, font-weight, "
        "font-display.",
        start, end);
  }

  bool read_font_value(std::string_view name, FontFace& face) {
    auto set = [](auto& field, auto value) {
      if (value) field = std::move(*value);
      return value.has_value();
    };
    if (name == "font-family") return set(face.font_family, grammar::font_family_name(in_));
    if (name == "font-style")
      return set(face.font_style, std::optional<FontStyleType>(grammar::font_style(in_)));
    if (name == "font-weight")
      return set(face.font_weight, std::optional<FontWeightType>(grammar::font_weight(in_)));
    if (name == "font-display") return set(face.font_display, read_font_display());
    if (name == "src") return set(face.src, read_font_sources());
    return false;
  }

  std::optional<FontDisplay> read_font_display() {
    const Token& word = in_.next();
    // The place in the list of texts is the value of the enumerator, so both must keep the same
    // order, from 0 and without gaps.
    for (size_t i = 0; i < keyword_texts<FontDisplay>.size(); ++i) {
      if (word.is(TokenKind::Ident) && word.text() == keyword_texts<FontDisplay>[i]) {
        return static_cast<FontDisplay>(i);
      }
    }
    return in_.fail();
  }

  std::optional<Array<FontSrc>> read_font_sources() {
    std::vector<FontSrc> sources;
    bool accepted = in_.comma_list([&] {
      // With something unknown behind it, such as tech(), a source isn't what it seems.
      auto source = in_.until(TokenKind::Comma, [&] { return read_font_source(); });
      if (source) sources.push_back(std::move(*source));
      return source.has_value();
    });
    if (!accepted) return std::nullopt;
    return Array<FontSrc>::take(sources);
  }

  std::optional<FontSrc> read_font_source() {
    const Token& token = in_.next();
    if (token.is(TokenKind::Function) && token.text() == "local") {
      auto name = in_.nested([&] { return grammar::font_family_name(in_); });
      if (!name) return std::nullopt;
      return FontSrc(as<FontSrc::Local>, std::move(*name));
    }
    std::optional<std::string_view> url;
    if (token.is(TokenKind::Url)) url = token.text();
    // `url(a.ttf)` is one token, but `url("a.ttf")` is a function with a string inside. next() has
    // passed that function as a whole, and nested() can go back into it as long as no other token
    // is taken.
    if (token.is(TokenKind::Function) && token.text() == "url") {
      url = in_.nested([&] { return read_string(); });
    }
    if (!url) return in_.fail();
    FontUrl source{in_.string(resolve_font_url(*url)), {}};
    if (in_.peek().is(TokenKind::Function) && in_.peek().text() == "format") {
      in_.next();
      std::vector<StrRef> formats;
      bool accepted = in_.nested([&] {
        return in_.comma_list([&] {
          std::optional<std::string_view> format = read_string();
          if (format) formats.push_back(in_.string(*format));
          return format.has_value();
        });
      });
      if (!accepted) return std::nullopt;
      source.format = Array<StrRef>::take(formats);
    }
    return FontSrc(as<FontSrc::Url>, std::move(source));
  }

  // Fonts in the header part of a sheet lie where the sheet's imports do.
  std::string resolve_font_url(std::string_view url) const {
    if (!import_base_ || is_url(url)) return std::string(url);
    return resolve_relative_path(*import_base_, url, "");
  }

  // `in_` and `declarations_` are built from the members above them, and members are built in the
  // order of declaration, so this order has to stay.
  Tokenizer tokenizer_;
  ParseState state_;
  TokenStream in_;
  DeclarationReader declarations_;
  // The sheet's path, as long as only imports and font faces were read: no import counts after
  // that.
  std::optional<std::string_view> import_base_;
  std::vector<OpenMedia> open_media_;

  std::vector<StrRef> imports_;
  // Grows together with `imports_`: entry i has the media of import i, or null.
  std::vector<Nullable<Media>> imports_media_;
  std::vector<Rule> rules_;
  std::vector<Media> media_;
  std::vector<FontFace> font_faces_;
  std::vector<KeyFrames> keyframes_;

  DeclarationList list_;
  SelectorScratch selectors_;
};

}  // namespace

ParsedSheet parse_style_sheet_with_hooks(std::string_view path, std::string_view source,
                                         const CParserHooks* hooks) {
  if (source.size() > Tokenizer::max_source_size) {
    StyleSheetV1 empty;
    empty.buf = StrBufferPtr(new StrBuffer);
    return {StyleSheet(as<StyleSheet::V1>, std::move(empty)),
            Array<Warning>::of(Warning{"The stylesheet is longer than 2 GB. Ignored.", 0, 1, 0, 1}),
            {}};
  }
  // Some editors write a byte order mark, which would become part of the first name.
  constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
  if (source.starts_with(byte_order_mark)) source.remove_prefix(byte_order_mark.size());
  ParsedSheet parsed;
  StyleSheetParser parser(path, source, hooks);
  {
    // Ends before the warnings are taken, so these stay out of the sheet's chunks. With hooks
    // there are no chunks to fill.
    SheetMemory memory(hooks ? nullptr : &parsed.chunks);
    parsed.sheet = parser.parse();
  }
  parsed.warnings = parser.take_warnings();
  return parsed;
}

}  // namespace bo
