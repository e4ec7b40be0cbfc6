#pragma once

#include <span>
#include <string>
#include <string_view>

namespace tarnwell {

// What stands in a paragraph, one after the other: words, or a box that flows with them.
struct TextPiece {
  std::string_view raw = {};
  bool keeps_line_feeds = false;
  bool is_box = false;
  std::string shown = {};  // filled in
};

// What a node says in a paragraph: as it was given, and what is left of its white space.
struct Words {
  std::string raw;
  std::string shown;
};

// Of white space in a row one blank is shown, in whichever piece it begins, and none at the two
// ends of the paragraph. A box counts as a word.
void CollapseWhiteSpace(std::span<TextPiece> paragraph);

}  // namespace tarnwell
