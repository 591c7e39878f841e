/*
 * Writes text as a count of UTF-16 units followed by the units, and reads it back either in that
 * form or as single bytes, as widths_ says.
 */
#include "misc/krbasictypes.h"

#include <cmath>

#include "misc/krexception.h"
#include "platform/os/codepage.h"

namespace misc {

krBinOutputStream& krBOBasicTypes::Write(const krstring& text) {
  const std::u16string units = os::ToUtf16(text.Wide());
  Put(static_cast<uint64_t>(units.size()));
  return WriteArray<char16_t>(units.data(), units.size());
}

void krBIBasicTypes::GetBytes(void* buffer, size_t count) {
  // A count of zero leaves the stream and the buffer alone; a short read raises 2018.
  if (count && stream_->ReadCount(buffer, count) != count) throw krmiscException(2018);
}

// The float's value rounded half away from zero to six decimals.
double krBIBasicTypes::RestoreCompactDouble(float value) {
  const double scaled = static_cast<double>(value) * 10000000.0;
  // 0.1f holds about 0.1000000015: scaled it is 1000000.015, plus 5 and divided by 10 it is
  // 100000.5015, which is cut to 100000 and gives 0.1.
  return std::trunc((scaled + (value < 0 ? -5 : 5)) / 10) / 1000000.0;
}

krBinInputStream& krBIBasicTypes::Read(krstring& text) {
  const uint64_t count = ReadSize();
  if (widths_.twoByteCharacters) {
    std::vector<char16_t> units;
    ReadArray<char16_t>(units, count);
    text = os::FromUtf16({units.data(), units.size()});
  } else {
    // Unsigned, so that bytes from 128 up stay positive when widened to characters.
    std::vector<unsigned char> characters;
    ReadArray<unsigned char>(characters, count);
    text = std::wstring(characters.begin(), characters.end());
  }
  return *stream_;
}

}  // namespace misc
