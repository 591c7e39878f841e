/*
 * Checks the exception classes: their chain of causes, their texts for codes and kinds, and the
 * message of a failed assertion. A cause is passed by pointer and turns up in the history of the
 * exception above it. Storing and raising through the base class must keep the derived type.
 */
#include "misc/krexception.h"

#include <gtest/gtest.h>

namespace {

TEST(krException, CarriesTheChainOfCauses) {
  const misc::krException cause(0, L"a");
  const krmiscException middle(2579, &cause);
  const misc::krException top(5, L"top", &middle);
  // The history starts with the nearest cause and leaves out the exception itself.
  const misc::krException::History expected = {{2579, L"Conversion from string to value failed"}, {0, L"a"}};
  EXPECT_EQ(top.GetHistory(), expected);
  EXPECT_EQ(top.GetMessageWithHistory(), L"top:\nConversion from string to value failed:\n a");
  EXPECT_EQ(cause.GetMessageWithHistory(), L"a");
}

TEST(krException, KeepsItsClassWhenStoredAndRaised) {
  const krmiscException original(6000);
  const misc::krException& seenAsBase = original;
  // A plain throw of the base reference would copy only the base part, and handlers for
  // krmiscException would miss it.
  EXPECT_THROW(seenAsBase.Throw(), krmiscException);
  const auto clone = seenAsBase.Clone();
  try {
    // The inner clone is a temporary that ends during the throw, so what is caught must not depend
    // on it.
    clone->Clone()->Throw();
  } catch (const krmiscException& error) {
    EXPECT_EQ(error.GetMessage(), L"USER_BREAK");
    EXPECT_EQ(error.GetErrorCode(), 6000u);
  }
}

TEST(krException, TextsOfCodesAndKinds) {
  for (const unsigned int code : {1u, 7102u, 10007u, 0xFFFFFFFFu})
    EXPECT_EQ(krmiscException(code).GetMessage(), L"Unknown error.");
  const misc::krMathException singular(L"d", misc::krMathExceptionKind::ZeroDeterminant);
  EXPECT_EQ(singular.GetErrorCode(), 7113u);
  EXPECT_EQ(singular.GetMessage(), L"Determinant is zero, cannot find matrix inverse: d");
  // A kind outside the enumeration falls back to the general code 7100.
  EXPECT_EQ(misc::krMathException(L"", misc::krMathExceptionKind{9}).GetErrorCode(), 7100u);
  EXPECT_EQ(misc::krMemoryException(1048576).GetMessage(), L"Allocation of 1048576 bytes failed.");
}

TEST(krException, AssertionsNameTheirPlace) {
  try {
    KR_ASSERT(1 + 1 == 3, L"as far as we know");
    FAIL();
  } catch (const misc::krException& error) {
    EXPECT_EQ(misc::ToNarrowString(error.GetMessage()),
              "libraries/misc/tests/krexception_test.cpp (" + std::to_string(__LINE__ - 4) +
                  "): KR_ASSERT failed (1 + 1 == 3), as far as we know");
  }
}

}  // namespace
