// The toolpaths of a layered calculation.
#pragma once

#include <map>

#include "cadcam/toolpath/krtoolpath.h"
#include "misc/krstring.h"

namespace cadcam {

// Copies share no moves.
struct krToolpathLayered {
  explicit krToolpathLayered(measures::krUnitsFactory::Units newUnits) : units(newUnits) {}
  krToolpathLayered(const krToolpathLayered& other) : units(other.units) {
    for (const auto& [name, toolPath] : other.layers) layers.emplace(name, toolPath.Clone());
  }
  krToolpathLayered& operator=(krToolpathLayered other) noexcept {
    layers.swap(other.layers);
    units = other.units;
    return *this;
  }

  std::map<misc::krstring, krToolPath> layers;  // by name
  measures::krUnitsFactory::Units units;
};

}  // namespace cadcam
