/*
 * Looks for a comma with a digit from 0 to 9 on both sides, so "1, 2" and ",5" don't count.
 */
#include "misc/hasdecimalcomma.h"

namespace misc {

bool HasDecimalComma(const krstring& text) {
  const std::wstring& characters = text.Wide();
  const auto isDigit = [&](size_t i) { return characters[i] >= L'0' && characters[i] <= L'9'; };
  // Written as i + 1, since size() - 1 would wrap around for an empty text.
  for (size_t i = 1; i + 1 < characters.size(); ++i) {
    if (characters[i] == L',' && isDigit(i - 1) && isDigit(i + 1)) return true;
  }
  return false;
}

}  // namespace misc
