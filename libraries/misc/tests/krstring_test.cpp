/*
 * Covers the string class and the free functions around it: decoding narrow bytes, stream
 * operators, and conversion between numbers and text. Broken bytes have two outcomes here: the
 * constructor of the string reads them in another encoding, while FromUTF8 stops or throws. The
 * number readers take the longest number at the front and throw when there is none.
 */
#include "misc/krstring.h"

#include <gtest/gtest.h>

#include <climits>
#include <limits>
#include <sstream>

#include "misc/krexception.h"

namespace {

using misc::krstring;

template <class T>
T Read(const wchar_t* text) {
  T value{};
  misc::FromString(text, value);
  return value;
}

TEST(krstring, ReadsBrokenUtf8AsWindows1252) {
  // C3 A4 is a valid pair. E4 would need continuation bytes but z follows, so it is read as a
  // single Windows-1252 character.
  EXPECT_EQ(krstring("a\xC3\xA4\xE4z").Wide(), L"a\u00e4\u00e4z");
  // One wide character holds the whole code point, so this expects a wchar_t of more than 16 bits.
  EXPECT_EQ(krstring("\xF0\x9F\x98\x80").Wide(), std::wstring(1, static_cast<wchar_t>(0x1F600)));
  EXPECT_EQ(misc::ToNarrowString(L"a\u00e4\U0001F600"), "a\xC3\xA4\xF0\x9F\x98\x80");
  EXPECT_TRUE(krstring(static_cast<const char*>(nullptr)).IsEmpty());
}

TEST(krstring, GoesThroughStreamsWordByWord) {
  std::stringstream stream;
  stream << krstring(L"Fr\u00e4ser \U0001F600") << "\n 12";
  EXPECT_EQ(stream.str(), "Fr\xC3\xA4ser \xF0\x9F\x98\x80\n 12");
  krstring words[4];
  // The stream holds three words for four reads; the failed one must not clear its target.
  words[3] = L"kept";
  for (krstring& word : words) stream >> word;
  EXPECT_EQ(words[0], L"Fr\u00e4ser");
  EXPECT_EQ(words[1], L"\U0001F600");
  EXPECT_EQ(words[2], L"12");
  EXPECT_EQ(words[3], L"kept");  // there was none
  EXPECT_TRUE(stream.fail());
}

namespace host {

// These compete with the library's own stream operators for the same arguments. The host's must
// win without an ambiguity, so they write the length and read a fixed word, which the library's
// would not.
template <class Stream>
Stream& operator<<(Stream& stream, const krstring& text) {
  stream << text.Length();
  return stream;
}
template <class Stream>
Stream& operator>>(Stream& stream, krstring& text) {
  text = L"host";
  return stream;
}

TEST(krstring, LeavesStreamsToOperatorsOfHosts) {
  std::stringstream buffer;
  krstring text(L"three");
  static_cast<std::ostream&>(buffer) << text;
  EXPECT_EQ(buffer.str(), "5");
  static_cast<std::istream&>(buffer) >> text;
  EXPECT_EQ(text, L"host");
}

}  // namespace host

TEST(FromUTF8, StopsAtTheFirstFault) {
  // In order: a wrong continuation byte, a sequence cut short, an overlong zero, a surrogate, a
  // code point above 10FFFF, and an overlong three-byte form. Without the strict flag the text
  // before the fault is returned.
  const struct {
    const char* bytes;
    const wchar_t* text;
  } cases[] = {{"abc\xC3\x28", L"abc"}, {"\xE2\x82", L""},         {"a\xC0\x80", L"a"},
               {"a\xED\xA0\x80", L"a"}, {"\xF4\x90\x80\x80", L""}, {"\xE0\x9F\xBF", L""}};
  for (const auto& row : cases) {
    EXPECT_EQ(misc::FromUTF8(row.bytes), row.text);
    EXPECT_THROW(misc::FromUTF8(row.bytes, true), misc::krException);
  }
  EXPECT_EQ(misc::FromUTF8("\xF0\x9F\x98\x80", true), L"\U0001F600");
}

TEST(ToString, FormatsNumbers) {
  EXPECT_EQ(misc::ToString(2.5).Wide(), L"2.500000");
  EXPECT_EQ(misc::ToString(2.5, 3).Wide(), L"2.500");
  // The last argument drops trailing zeros behind the decimal point only: 100 keeps its own.
  EXPECT_EQ(misc::ToString(100.0, 12, true).Wide(), L"100");
  EXPECT_EQ(misc::ToString(0.125, 12, true).Wide(), L"0.125");
  // 2000 decimals are too many: the trimming form answers 0, the plain one throws.
  EXPECT_EQ(misc::ToString(1.0, 2000, true).Wide(), L"0");
  EXPECT_THROW(misc::ToString(1.0, 2000), krmiscException);
  EXPECT_EQ(misc::ToString(INT_MIN).Wide(), L"-2147483648");
  EXPECT_EQ(misc::ToString(UINT64_MAX).Wide(), L"18446744073709551615");
}

TEST(FromString, ReadsTheNumberInFront) {
  EXPECT_EQ(Read<int>(L" \t12abc"), 12);
  EXPECT_EQ(Read<int>(L"+7"), 7);
  // A negative number wraps around for unsigned types, and one too large for a double becomes
  // infinite; neither throws.
  EXPECT_EQ(Read<unsigned int>(L"-1"), UINT_MAX);
  EXPECT_EQ(Read<double>(L"-2.5e3mm"), -2500);
  EXPECT_EQ(Read<float>(L"0.1"), 0.1f);
  EXPECT_EQ(Read<double>(L"-1e999"), -std::numeric_limits<double>::infinity());
  // Nothing, no digits, two signs, a blank after the sign, and a lone point.
  for (const wchar_t* text : {L"", L"abc", L"+-1", L"- 1", L"."}) {
    EXPECT_THROW(Read<int>(text), krmiscException) << text;
    EXPECT_THROW(Read<double>(text), krmiscException) << text;
  }
}

TEST(FormatByteSize, ChoosesTheUnit) {
  // GB is the largest unit, so 5 * 2^40 bytes stay 5120 GB.
  const std::pair<uint64_t, const wchar_t*> cases[] = {
      {0, L"0.00 Bytes"},    {1023, L"1023.00 Bytes"}, {1536, L"1.50 KB"},
      {1048576, L"1.00 MB"}, {1073741824, L"1.00 GB"}, {uint64_t{5} << 40, L"5120.00 GB"}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(misc::FormatByteSize(bytes), text);
}

TEST(krAreEqual, AllowsTheTolerance) {
  EXPECT_TRUE(misc::krAreEqual(0, 1e-12));
  EXPECT_FALSE(misc::krAreEqual(0, 2e-12));
  // The sum is rounded to a multiple of 2^-52, which makes the difference about 1.00009e-12, just
  // over the tolerance.
  EXPECT_FALSE(misc::krAreEqual(1.0, 1.0 + 1e-12));
}

}  // namespace
