/*
 * Checks the text and the kind that a range exception derives from its limits and value, then that
 * a clone keeps its type and data when thrown.
 */
#include "misc/krrangeexception.h"

#include <gtest/gtest.h>

namespace {

TEST(krRangeException, NamesTheViolatedLimit) {
  const struct {
    double minimum, maximum, value;
    // 0 gives six decimals. With 1, the value 2.25 is an exact tie and comes out as 2.2.
    unsigned short precision;
    // 0 above the maximum, 1 below the minimum, 2 when the value lies between both.
    uint32_t kind;
    const wchar_t* message;
  } cases[] = {
      {0, 360, 400, 0, 0, L"Given value (400.000000) is greater than allowed max value (360.000000)"},
      {0, 1e308, -1, 0, 1, L"Given value (-1.000000) is less than allowed min value (0.000000)"},
      {0, 360, 100, 0, 2, L"Given value (100.000000) is out of range (0.000000 , 360.000000)"},
      {0, 1, 2.25, 1, 0, L"Given value (2.2) is greater than allowed max value (1.0)"},
  };
  for (const auto& c : cases) {
    const misc::krRangeException<double> exception(c.minimum, c.maximum, c.value, c.precision);
    EXPECT_EQ(exception.GetMessage().Wide(), c.message);
    EXPECT_EQ(exception.GetKind(), c.kind);
    EXPECT_EQ(exception.GetErrorCode(), 0u);
  }
}

TEST(krRangeException, CloneRaisesTheWholeException) {
  // The temporary is gone after this line, so the clone has to hold its own data.
  const misc::krAutoPointer<misc::krException> clone = misc::krRangeException<float>(0, 1, 2).Clone();
  try {
    clone->Throw();
    FAIL();
  } catch (const misc::krRangeException<float>& exception) {
    EXPECT_EQ(exception.GetKind(), 0u);
    EXPECT_EQ(exception.GetMaximum(), 1);
    EXPECT_EQ(exception.GetValue(), 2);
  }
  // Throwing leaves the clone intact for another throw.
  EXPECT_THROW(clone->Throw(), misc::krBaseRangeException);
}

}  // namespace
