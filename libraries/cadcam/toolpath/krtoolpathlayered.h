// The toolpaths of a layered calculation.
#pragma once

#include <map>

#include "cadcam/toolpath/krtoolpath.h"
#include "misc/krstring.h"

namespace cadcam {

struct krToolpathLayered {
  explicit krToolpathLayered(measures::krUnitsFactory::Units units) : units(units) {}

  std::map<misc::krstring, krToolPath> layers;  // by name
  measures::krUnitsFactory::Units units;
};

}  // namespace cadcam
