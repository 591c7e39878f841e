// One position of a posted toolpath: the values of the machine's axes and what belongs to them. The library
// reads and hands on such positions; the programs that write them give the flags and numbers their meaning.
#pragma once

#include "cadcam/toolpath/krextendedmoveattribute.h"

struct krAxisPosition {
  std::vector<float> values;  // one for each axis
  misc::krstring firstText, secondText;
  std::array<float, 3> scalars{};
  uint32_t type = 0;
  bool firstFlag = false, secondFlag = false, thirdFlag = false;
  std::vector<misc::krAutoPointer<krExtendedMoveAttribute>> attributes;
};
