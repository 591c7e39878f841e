// Splits a text into tokens, minding quotes.
#pragma once

#include <string_view>
#include <vector>

#include "misc/krexport.h"
#include "misc/krstring.h"

namespace misc {

// In character mode any of a set of delimiters ends a token, and any of a set of quote characters opens or
// closes a quoted part. In separator mode separator and quote are one text each. Quotes are dropped, and so
// are empty tokens between delimiters.
class KR_EXPORT krStringTokenizer {
 public:
  // The first text is the delimiter set or the separator.
  krStringTokenizer(const krstring& text, const krstring& quotes, bool characterMode)
      : separator_(text), quotes_(quotes), characterMode_(characterMode) {}
  void SetDelimiters(const krstring& characters);
  void SetSeparator(const krstring& text);

  // Character mode starts a new list; separator mode adds to the list that is there.
  void Tokenize(const krstring& text);
  void ClearTokens() { tokens_.clear(); }

  size_t GetTokenCount() const { return tokens_.size(); }
  const krstring& GetToken(size_t index) const { return tokens_[index]; }
  const std::vector<krstring>& GetTokens() const { return tokens_; }

 private:
  void SplitAtCharacters(std::wstring_view text);
  void SplitAtSeparator(std::wstring_view text);

  krstring separator_, quotes_;
  bool characterMode_;
  std::vector<krstring> tokens_;
};

}  // namespace misc
