#include "toolpathstrategies/multiblade/layercurves.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;
using PolyLine = cadcam::kr3dPolyLine<double>;

void AddPoint(PolyLine& curve, const Point& point) {
  if (curve.GetPoints().empty() || cadcam::Distance(curve.GetPoints().back(), point) > 1e-12)
    curve.AddPoint(point);
}

}  // namespace

krLongestCut FindLongestCut(krImpellerLayer& layer) {
  layer.GetBlades().Filter();
  krLongestCut longest;
  double length = -1;
  for (const auto& blade : layer.GetBlades()) {
    for (const auto& slice : *blade) {
      for (const auto& cut : *slice) {
        if (!(cut->GetLength() > length)) continue;
        length = cut->GetLength();
        longest = {blade, slice, cut};
      }
    }
  }
  return longest;
}

PolyLine GetLongestCutCurve(const krLongestCut& longest) {
  PolyLine curve;
  if (!longest.cut) return curve;
  for (const auto& position : *longest.cut) AddPoint(curve, position->GetSphereCenter());
  return curve;
}

PolyLine GetBladeContactCurve(const krLongestCut& longest, const krContactAndNormalFinder& finder) {
  PolyLine curve;
  if (!longest.cut) return curve;
  for (const auto& position : *longest.cut) {
    if (position->HasSphereTriangle()) AddPoint(curve, finder.GetBladeContactPoint(*position));
  }
  return curve;
}

PolyLine GetHubContactCurve(const krLongestCut& longest, double ballRadius) {
  PolyLine curve;
  if (!longest.cut) return curve;
  for (const auto& position : *longest.cut)
    AddPoint(curve, position->GetSphereCenter() - position->GetHubDir() * ballRadius);
  return curve;
}

}  // namespace RotConfSpace
