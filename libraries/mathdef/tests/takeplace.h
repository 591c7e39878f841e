#pragma once

#include <cwchar>
#include <optional>
#include <string>

#include "mathdef/krtpoint.h"

namespace measures::test {

// Takes the place off the end of a metric job's warning.
inline std::optional<cadcam::krTPoint3d<double>> TakePlace(std::wstring& warning) {
  const size_t start = warning.find(L" One such place ");
  cadcam::krTPoint3d<double> place;
  if (start == std::wstring::npos ||
      std::swscanf(warning.c_str() + start, L" One such place is at x %lf mm, y %lf mm, z %lf mm.", &place.x,
                   &place.y, &place.z) != 3)
    return std::nullopt;
  warning.erase(start);
  return place;
}

}  // namespace measures::test
