// Whether the finishing job that the program of README.md and HOSTS.md has saved leaves no more on the part
// than its depth step.
#include <iostream>

#include "../cutcheck.h"
#include "../shaft.h"
#include "shapedepot/krshapedepot.h"

int main() {
  krShapeDepot job(shaft::kUnits);
  cadcam::krToolPath path(shaft::kUnits);
  job.Deserialize(L"shaft.job", path, true);
  const auto part = krStlTranslator::StlRead(L"shaft.stl", shaft::kUnits);
  const auto bar = krStlTranslator::StlRead(L"bar.stl", shaft::kUnits);
  const cutcheck::Report report = cutcheck::Check(
      *part, *bar, cutcheck::MakeTool({.diameter = 6, .fluteLength = 20}), cutcheck::GetPositions(path));
  constexpr double kDepthStep = 0.2, kTolerance = 0.01, kChuck = 70;
  double left = 0;
  for (const cutcheck::Needle& needle : report.needles)
    if (needle.base.x < kChuck) left = std::max(left, needle.GetLeft());
  std::cout << "Up to " << left << " mm stay, and " << report.gouge.length << " mm are cut off the part\n";
  return left <= kDepthStep + kTolerance && report.gouge.length <= 2.5 * kTolerance ? 0 : 1;
}
