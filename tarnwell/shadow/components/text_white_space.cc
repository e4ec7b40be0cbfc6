/*
 * Goes over the bytes of a paragraph once and carries the state of the last blank from piece to
 * piece, so a run of white space that spans several pieces still yields one blank.
 */
#include "tarnwell/shadow/components/text_white_space.h"

namespace tarnwell {
namespace {

// Works on bytes: those of longer UTF-8 characters never match, so a no-break space stays.
bool IsWhiteSpace(char c, bool keeps_line_feeds) {
  if (keeps_line_feeds && (c == '\n' || c == '\f')) return false;
  return c == ' ' || (c >= '\t' && c <= '\r');
}

}  // namespace

void CollapseWhiteSpace(std::span<TextPiece> paragraph) {
  // Starts as if after a blank, which drops white space at the beginning.
  bool after_space = true;
  TextPiece* ends_with_space = nullptr;  // The one whose blank would end the paragraph.
  for (TextPiece& piece : paragraph) {
    piece.shown.clear();
    piece.shown.reserve(piece.raw.size());
    for (const char c : piece.raw) {
      if (!IsWhiteSpace(c, piece.keeps_line_feeds)) {
        piece.shown += c;
        after_space = false;
        ends_with_space = nullptr;
      } else if (!after_space) {
        piece.shown += ' ';
        after_space = true;
        ends_with_space = &piece;
      }
    }
    if (piece.is_box) {
      after_space = false;
      ends_with_space = nullptr;
    }
  }
  // Later pieces may have added nothing, so the blank can lie in an earlier one; it is the last
  // character shown there.
  if (ends_with_space) ends_with_space->shown.pop_back();
}

}  // namespace tarnwell
