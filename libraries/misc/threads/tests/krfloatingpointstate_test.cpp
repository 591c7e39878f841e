#include "misc/threads/krfloatingpointstate.h"

#include <gtest/gtest.h>

#include "misc/tests/trappingerrors.h"

// The processor's older unit, which computes long doubles, traps at its next instruction.
TEST(krFloatingPointState, ErrorsThatDidNotTrapDoNotTrapLater) {
  volatile long double number = 0;
  const TrappingErrors host;
  {
    const misc::krFloatingPointState hostState;
    misc::ResetFloatingPoint();
    number = 1 / number;
  }
  number = 3;
  number = number / 2;
  EXPECT_EQ(number, 1.5L);
  EXPECT_EQ(fegetexcept(), TrappingErrors::kErrors);
}
