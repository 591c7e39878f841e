#include "misc/krstring.h"

#include <gtest/gtest.h>

#include "misc/krexception.h"

namespace {

TEST(krstring, ReadsBrokenUtf8AsWindows1252) {
  EXPECT_EQ(misc::krstring("a\xC3\xA4\xE4z").Wide(), L"a\u00e4\u00e4z");
  EXPECT_EQ(misc::krstring("\xF0\x9F\x98\x80").Wide(), std::wstring(1, static_cast<wchar_t>(0x1F600)));
}

TEST(ToString, FormatsIndependentOfLocale) {
  EXPECT_EQ(misc::ToString(2.5).Wide(), L"2.500000");
  EXPECT_EQ(misc::ToString(2.5, 3).Wide(), L"2.500");
  EXPECT_EQ(misc::ToString(100.0, 12, true).Wide(), L"100");
  EXPECT_EQ(misc::ToString(0.125, 12, true).Wide(), L"0.125");
  EXPECT_EQ(misc::ToString(INT_MIN).Wide(), L"-2147483648");
}

}  // namespace
