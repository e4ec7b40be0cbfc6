/*
 * Turns a compiled sheet or an import index into JSON text. to_json() creates one JsonWriter and
 * hands it through the write_ functions, which append to its single output string in call order;
 * the writer itself keeps track of where commas belong. Values are first turned back into CSS text
 * and then written as JSON strings. Declarations need the most care, since a shorthand with
 * variables is stored as several longhands and has to come out as one entry again.
 */
#include "css/sheet/json.h"

#include "css/parser/text.h"
#include "css/sheet/rule_text.h"
#include "css/values/css_text.h"
#include "css/values/keyword_text.h"

namespace bo {

namespace {

// Places commas and brackets but doesn't check the structure: inside of an object the caller has
// to write a key before each value, and inside of an array values alone.
class JsonWriter {
 public:
  std::string out;

  template <class F>
  void object(F&& write_members) {
    nest('{', '}', write_members);
  }
  template <class F>
  void array(F&& write_items) {
    nest('[', ']', write_items);
  }
  void key(std::string_view name) {
    string(name);
    out += ':';
    // string() has just asked for a comma before whatever comes next, but the value belongs
    // directly behind the colon.
    needs_comma_ = false;
  }
  void string(std::string_view text) {
    separate();
    out += '"';
    for (const char c : text) {
      if (c == '"' || c == '\\') {
        // The backslash goes in front of the character itself, so a quote becomes \" and a
        // backslash becomes two.
        out.append("\\").append(1, c);
      } else if (uint8_t(c) < 0x20) {
        constexpr std::string_view kDigits = "0123456789abcdef";
        out.append("\\u00").append(1, kDigits[c >> 4]).append(1, kDigits[c & 15]);
      } else {
        out += c;
      }
    }
    out += '"';
  }
  // Written without quotes or escapes, so the text must already be valid JSON, such as true or
  // null.
  void literal(std::string_view text) {
    separate();
    out += text;
  }

 private:
  // Called before each key or value. The first one after an opening bracket finds the flag cleared
  // and gets no comma; it sets the flag for the next.
  void separate() {
    if (needs_comma_) out += ',';
    needs_comma_ = true;
  }
  template <class F>
  void nest(char open, char close, F&& write_content) {
    separate();
    out += open;
    needs_comma_ = false;
    write_content();
    out += close;
    // Set here because empty content leaves the flag false, and the item after a [] or {} would
    // then lack its comma.
    needs_comma_ = true;
  }

  bool needs_comma_ = false;
};

template <class T>
std::string text_of(const T& value) {
  return css_text(value, TextFor::CssReaders);
}

// --- Declarations ---

struct Declaration {
  // Only a view, while the value is a copy: a Declaration mustn't outlive the property it was made
  // from.
  std::string_view name;
  std::string value;
};

// The shorthand that a longhand with variables comes from, if it does.
const ShorthandText* shorthand_of(const Property& property) {
  // The pointer that is returned leads into the property and is valid as long as that is
  // unchanged.
  if (property.is(Property::Unknown)) return nullptr;
  return property.visit([](auto, const auto& value) -> const ShorthandText* {
    return value.is(Common::VarInShorthand) ? &value.template get<Common::VarInShorthand>()
                                            : nullptr;
  });
}

// Tries the shorthand first, because a longhand taken from one has no value of its own yet, only
// the shorthand's text. With "margin: var(--a) 4px" each margin longhand gives the name margin and
// the value "var(--a) 4px".
Declaration declaration_of(const Property& property) {
  if (const ShorthandText* const shorthand = shorthand_of(property)) {
    return {shorthand->name->text(), std::string(trim(shorthand->text->text()))};
  }
  if (property.is(Property::CustomProperty)) {
    const CustomPropertyType& custom = property.get<Property::CustomProperty>();
    if (custom.is(CustomProperty::Expr)) {
      const NameAndText& expression = custom.get<CustomProperty::Expr>();
      return {expression.name.text(), std::string(trim(expression.text.text()))};
    }
  }
  return {property.get_property_name(), text_of(property)};
}

// All longhands of one shorthand say the same: they count once.
bool repeats(const Property& property, const Property& before) {
  const ShorthandText* const a = shorthand_of(property);
  const ShorthandText* const b = shorthand_of(before);
  return a && b && equal(*a, *b);
}

void write_declarations(JsonWriter& json, const Array<Property>& properties,
                        const ImportantBitSet& important) {
  json.key("declarations");
  json.array([&] {
    for (size_t i = 0; i < properties.size(); ++i) {
      if (properties[i].is(Property::Unknown)) continue;
      // Compares with the direct neighbour only, so the longhands of a shorthand must stand
      // together. If four of them are at 0 to 3, index 0 is written and 1, 2 and 3 are skipped. A
      // change of importance starts a new entry. The index counts skipped properties too, since
      // the bits of `important` are numbered that way.
      if (i > 0 && repeats(properties[i], properties[i - 1]) &&
          important.contains(i) == important.contains(i - 1)) {
        continue;
      }
      const Declaration declaration = declaration_of(properties[i]);
      json.object([&] {
        json.key("name");
        json.string(declaration.name);
        json.key("value");
        json.string(declaration.value);
        json.key("important");
        json.literal(important.contains(i) ? "true" : "false");
      });
    }
  });
}

// --- The parts of a sheet ---

void write_imports(JsonWriter& json, const StyleSheetV1& sheet) {
  json.key("imports");
  json.array([&] {
    for (size_t i = 0; i < sheet.imports.size(); ++i) {
      json.object([&] {
        json.key("path");
        json.string(sheet.imports[i].text());
        json.key("media");
        // A table of media shorter than the imports is accepted: the imports beyond its end get
        // null, like those without a condition.
        if (i < sheet.imports_media.size() && sheet.imports_media[i]) {
          json.string(media_text(*sheet.imports_media[i]));
        } else {
          json.literal("null");
        }
      });
    }
  });
}

void write_rules(JsonWriter& json, const StyleSheetV1& sheet) {
  json.key("rules");
  json.array([&] {
    for (const Rule& rule : sheet.rules) {
      json.object([&] {
        json.key("selector");
        json.string(selector_text(rule.selector.fragments, TextFor::CssReaders));
        json.key("media");
        json.array([&] {
          // Kept as separate items because nested media blocks must all match, whereas a comma
          // within one text means that any alternative will do.
          for (const std::string& media : media_query_string_list(sheet.media, rule.media_index)) {
            json.string(media);
          }
        });
        write_declarations(json, rule.properties, rule.important);
      });
    }
  });
}

std::string source_text(const FontSrc& source) {
  if (const auto* const local = source.get_if<FontSrc::Local>()) {
    return "local(" + text_of(*local) + ")";
  }
  const FontUrl& url = source.get<FontSrc::Url>();
  std::string text = "url(" + quoted_css_string(url.url->text()) + ")";
  if (url.format) {
    // Holds what goes before the next format: first the opening, then a comma. Formats a and b
    // give format("a", "b"); an empty list writes no opening, so the closing bracket is left out
    // as well.
    std::string_view before = " format(";
    for (const StrRef& format : *url.format) {
      text.append(before).append(quoted_css_string(format.text()));
      before = ", ";
    }
    if (!url.format->empty()) text += ')';
  }
  return text;
}

void write_font_faces(JsonWriter& json, const StyleSheetV1& sheet) {
  json.key("fontFaces");
  json.array([&] {
    for (const FontFace& face : sheet.font_face) {
      json.object([&] {
        json.key("font-family");
        json.string(text_of(face.font_family));
        json.key("src");
        std::string sources;
        for (const FontSrc& source : face.src) {
          // A source text is never empty, as it starts with local( or url(, so an empty string
          // here means the first source.
          sources.append(sources.empty() ? "" : ", ").append(source_text(source));
        }
        json.string(sources);
        // Descriptors that the sheet doesn't give are left out altogether, not written as null.
        if (face.font_style) {
          json.key("font-style");
          json.string(text_of(*face.font_style));
        }
        if (face.font_weight) {
          json.key("font-weight");
          json.string(text_of(*face.font_weight));
        }
        if (face.font_display) {
          json.key("font-display");
          json.string(keyword_texts<FontDisplay>[size_t(*face.font_display)]);
        }
      });
    }
  });
}

std::string keyframe_selector(const Array<KeyFrame>& keys) {
  std::string text;
  for (const KeyFrame& key : keys) {
    if (!text.empty()) text += ", ";
    const float* const ratio = key.get_if<KeyFrame::Ratio>();
    // A ratio is wrapped in a Length so that text_of() can write it as CSS; From and To have their
    // texts in a table indexed by tag.
    text += ratio ? text_of(Length(as<Length::Ratio>, *ratio))
                  : std::string(keyword_texts<KeyFrame::Tag>[key.tag()]);
  }
  return text;
}

void write_keyframes(JsonWriter& json, const StyleSheetV1& sheet) {
  json.key("keyframes");
  json.array([&] {
    for (const KeyFrames& animation : sheet.keyframes) {
      json.object([&] {
        json.key("name");
        json.string(animation.ident.text());
        json.key("frames");
        json.array([&] {
          for (const KeyFrameRule& frame : animation.keyframes) {
            json.object([&] {
              json.key("selector");
              json.string(keyframe_selector(frame.keyframe));
              // Keyframe rules store no importance, so an empty set is passed and "important" is
              // false throughout.
              write_declarations(json, frame.properties, {});
            });
          }
        });
      });
    }
  });
}

}  // namespace

std::string to_json(const StyleSheet& sheet) {
  // Any other kind is written like an empty sheet, so readers find the same keys.
  // empty_style_sheet() has to be V1, or this call would never end.
  if (!sheet.is(StyleSheet::V1)) return to_json(empty_style_sheet());
  const StyleSheetV1& body = sheet.get<StyleSheet::V1>();
  JsonWriter json;
  json.object([&] {
    json.key("version");
    // The version of this code's stored form, not the one recorded in the sheet.
    json.string(kStoredVersion);
    write_imports(json, body);
    write_rules(json, body);
    write_font_faces(json, body);
    write_keyframes(json, body);
  });
  // A member isn't moved implicitly on return; without std::move the whole text would be copied.
  return std::move(json.out);
}

std::string to_json(const StyleSheetImportIndex& index) {
  JsonWriter json;
  json.object([&] {
    for (const ImportIndexEntry& entry : index.entries()) {
      json.key(entry.path.text());
      json.array([&] {
        // A sheet that imports nothing still gets its key, with an empty array.
        for (const StrRef& import : entry.imports) json.string(import.text());
      });
    }
  });
  return std::move(json.out);
}

}  // namespace bo
