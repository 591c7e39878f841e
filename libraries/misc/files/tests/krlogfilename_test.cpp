/*
 * Reads the six numbers back out of the name and checks that they give a local time at most ten
 * minutes ago.
 */
#include "misc/files/krlogfilename.h"

#include <gtest/gtest.h>

#include <ctime>
#include <cwchar>

#include "misc/files/krfileutils.h"

namespace misc {
namespace {

TEST(MakeLogFileName, HoldsTheLocalLoadTime) {
  std::tm time{};
  const std::wstring format = krFileUtils::GetTempFolder().Wide() + L"krlog-%d-%d-%d-%d-%d-%d.txt";
  ASSERT_EQ(std::swscanf(MakeLogFileName().c_str(), format.c_str(), &time.tm_hour, &time.tm_min, &time.tm_sec,
                         &time.tm_mday, &time.tm_mon, &time.tm_year),
            6);
  time.tm_mon -= 1;
  time.tm_year -= 1900;
  // Lets mktime work out whether daylight saving time applies.
  time.tm_isdst = -1;
  const double age = std::difftime(std::time(nullptr), std::mktime(&time));
  EXPECT_GE(age, 0);
  EXPECT_LT(age, 600);
}

}  // namespace
}  // namespace misc
