/*
 * Defines the token shown at the end of a range, and records warnings with line and column.
 */
#include "css/parser/token_stream.h"

namespace bo {

constinit const Token TokenStream::end_token{};

void TokenStream::warn(std::string_view message, uint32_t from, uint32_t to) {
  SourcePosition start = position(from);
  SourcePosition end = position(to);
  // Made with the first warning; without one it stays null.
  if (!state_.messages) state_.messages = StrBufferPtr(new StrBuffer);
  state_.warnings.push_back({StrRef::append_to(state_.messages, message), start.line, start.column,
                             end.line, end.column});
}

}  // namespace bo
