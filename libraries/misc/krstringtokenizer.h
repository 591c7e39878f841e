// Splits text into tokens.
#pragma once

#include <string_view>
#include <vector>

#include "misc/krstring.h"

namespace misc {

// Empty tokens are dropped, but for quoted ones between separator texts. Quotes keep delimiters in a token
// and are dropped themselves; an open one reaches to the end of the text.
class KR_EXPORT krStringTokenizer {
 public:
  // At characters: each character of the first text separates and each of the second quotes, and a call of
  // Tokenize replaces the tokens. Otherwise both texts count as a whole, and tokens are added.
  krStringTokenizer(const krstring& delimiters, const krstring& quotes, bool atCharacters);
  void SetDelimiters(const krstring& characters);
  void SetSeparator(const krstring& text);

  void Tokenize(const krstring& text);

  size_t GetTokenCount() const { return tokens_.size(); }
  const krstring& GetToken(size_t index) const;
  const std::vector<krstring>& GetTokens() const { return tokens_; }
  void ClearTokens() { tokens_.clear(); }

 private:
  void SplitAtCharacters(std::wstring_view text);
  void SplitAtSeparator(std::wstring_view text);

  std::wstring delimiters_, quotes_;
  bool atCharacters_;
  std::vector<krstring> tokens_;
};

}  // namespace misc
