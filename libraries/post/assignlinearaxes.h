// Which of a machine's translations are X, Y and Z.
#pragma once

#include <array>

#include "mathdef/krtpoint.h"
#include "misc/krstring.h"

namespace post {

struct LinearAxis {
  misc::krstring name;
  cadcam::krTPoint3d<double> direction;
  double min = 0, max = 0, initialValue = 0;
  bool isOnTable = false;  // it moves the workpiece
};

// The indices of X, Y and Z. An axis is known by its direction if no other has the same, else by its name,
// else by the first letter of its name; what is left takes the last role. Raises 5036 or 5037 when that
// doesn't work out.
std::array<size_t, 3> AssignLinearAxes(const std::array<LinearAxis, 3>& axes);

}  // namespace post
