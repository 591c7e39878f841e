#include "misc/krstringtokenizer.h"

#include "misc/krexception.h"

namespace misc {

krStringTokenizer::krStringTokenizer(const krstring& delimiters, const krstring& quotes, bool atCharacters)
    : delimiters_(delimiters.Wide()), quotes_(quotes.Wide()), atCharacters_(atCharacters) {}

void krStringTokenizer::SetDelimiters(const krstring& characters) {
  delimiters_ = characters.Wide();
  atCharacters_ = true;
}

void krStringTokenizer::SetSeparator(const krstring& text) {
  delimiters_ = text.Wide();
  atCharacters_ = false;
}

const krstring& krStringTokenizer::GetToken(size_t index) const {
  if (index >= tokens_.size()) throw krmiscException(10011);
  return tokens_[index];
}

void krStringTokenizer::Tokenize(const krstring& text) {
  atCharacters_ ? SplitAtCharacters(text.Wide()) : SplitAtSeparator(text.Wide());
}

void krStringTokenizer::SplitAtCharacters(std::wstring_view text) {
  tokens_.clear();
  std::wstring token;
  bool isQuoted = false;
  for (const wchar_t c : text) {
    if (!isQuoted && delimiters_.find(c) != std::wstring::npos) {
      if (!token.empty()) tokens_.push_back(token);
      token.clear();
    } else if (quotes_.find(c) != std::wstring::npos) {
      isQuoted = !isQuoted;
    } else {
      token += c;
    }
  }
  if (!token.empty()) tokens_.push_back(token);
}

void krStringTokenizer::SplitAtSeparator(std::wstring_view text) {
  constexpr size_t none = std::wstring_view::npos;
  while (!text.empty()) {
    size_t end = delimiters_.empty() ? none : text.find(delimiters_);
    std::wstring token;
    const size_t quote = quotes_.empty() || end == none ? none : text.substr(0, end).find(quotes_);
    if (quote != none) {
      token = text.substr(0, quote);
      text.remove_prefix(quote + quotes_.size());
      const size_t close = text.find(quotes_);
      token += text.substr(0, close);
      text.remove_prefix(close == none ? text.size() : close + quotes_.size());
      end = text.find(delimiters_);
    }
    token += text.substr(0, end);
    if (!token.empty() || quote != none) tokens_.push_back(token);
    text.remove_prefix(end == none ? text.size() : end + delimiters_.size());
  }
}

}  // namespace misc
