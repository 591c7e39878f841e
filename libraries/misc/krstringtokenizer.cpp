#include "misc/krstringtokenizer.h"

#include <algorithm>

namespace misc {

void krStringTokenizer::SetDelimiters(const krstring& characters) {
  separator_ = characters;
  characterMode_ = true;
}

void krStringTokenizer::SetSeparator(const krstring& text) {
  separator_ = text;
  characterMode_ = false;
}

void krStringTokenizer::Tokenize(const krstring& text) {
  characterMode_ ? SplitAtCharacters(text.Wide()) : SplitAtSeparator(text.Wide());
}

void krStringTokenizer::SplitAtCharacters(std::wstring_view text) {
  tokens_.clear();
  std::wstring token;
  bool isQuoted = false;
  const auto finish = [&] {
    if (!token.empty()) tokens_.emplace_back(token);
    token.clear();
  };
  for (const wchar_t character : text) {
    if (!isQuoted && separator_.Wide().find(character) != std::wstring::npos)
      finish();
    else if (quotes_.Wide().find(character) != std::wstring::npos)
      isQuoted = !isQuoted;
    else
      token += character;
  }
  finish();
}

void krStringTokenizer::SplitAtSeparator(std::wstring_view text) {
  const std::wstring_view separator = separator_.Wide(), quote = quotes_.Wide();
  constexpr size_t kNone = std::wstring_view::npos;
  const auto add = [&](std::wstring token) { tokens_.emplace_back(std::move(token)); };
  while (!text.empty()) {
    size_t end = separator.empty() ? kNone : text.find(separator);
    if (end == kNone) return add(std::wstring(text));
    const size_t open = text.substr(0, end).find(quote);
    std::wstring token(text.substr(0, std::min(open, end)));
    if (open != kNone) {
      const size_t quoted = open + quote.size(), close = text.find(quote, quoted);
      token += text.substr(quoted, close == kNone ? kNone : close - quoted);
      if (close == kNone) return add(token);
      const size_t behind = close + quote.size();
      end = text.find(separator, behind);
      token += text.substr(behind, end == kNone ? kNone : end - behind);
      if (end == kNone) return add(token);
    }
    // Nothing stands between two separators, but a quoted nothing is a token.
    if (end > 0) add(token);
    text.remove_prefix(end + separator.size());
  }
}

}  // namespace misc
