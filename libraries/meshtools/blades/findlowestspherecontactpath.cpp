/*
 * Computes the lowest line along a blade surface on which a ball may touch it without coming
 * nearer to the floor than the hub path does. The lower limit of v is first raised at a number of
 * samples along u, and a new limited surface is made from the results. The line at v = 0 on that
 * surface is then merged with the hub path by distance from the floor.
 */
#include <cmath>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "meshtools/blades/krbladespline.h"
#include "meshtools/revolved/mergebycontourdistance.h"

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;
using PolyLine = cadcam::kr3dPolyLine<double>;
using RotConfSpace::krContour;

// Where the limit has its samples, and every twentieth between those that lie far apart.
std::vector<double> GetSampleUs(const krLowSphereTransSpline& spline) {
  constexpr double kStep = 0.05;
  std::vector<double> us;
  double previous = 0;
  for (const auto& record : spline.GetLowSphereTransformation().GetRecords()) {
    // With records at 0 and 0.18 the gap exceeds 0.1, so 0.05 and 0.10 are added; stopping one
    // step short keeps the last addition from crowding the record.
    if (record.x - previous > 2 * kStep) {
      const double end = record.x - kStep;
      for (double u = previous + kStep; u <= end; u += kStep) us.push_back(u);
    }
    us.push_back(record.x);
    previous = record.x;
  }
  return us;
}

krLowSphereTransSpline RaiseLowerLimits(const krLowSphereTransSpline& spline, const krContour& floor,
                                        const cadcam::krTCylCoordSpace<double>& space,
                                        const PolyLine& hubPath) {
  const cadcam::kr3dDistCalcPolyLineOpt nearest(hubPath);
  const auto base = spline.GetBaseSpline();
  krLowSphereTransSpline::Limits limits;
  for (const double u : GetSampleUs(spline)) {
    const double limit = spline.GetLimit(u);
    const Point lowest = base->EvaluatePoint(u, limit);
    const double wanted = floor.GetSignedDistance(space, nearest.Calculate(lowest).closest);
    // Here v belongs to the base surface, as the limit does, not to the limited one.
    const auto isHighEnough = [&](double v) {
      return floor.GetSignedDistance(space, base->EvaluatePoint(u, v)) >= wanted;
    };
    double low = limit, high = limit;
    // Bisection between the old limit and the top, for a distance that grows with v. Fifty
    // halvings leave less than 1e-15 of the range, and high stays 1 if no middle reaches far
    // enough.
    if (!isHighEnough(limit)) {
      high = 1;
      constexpr int kSteps = 50;
      for (int i = 0; i < kSteps; ++i) {
        const double middle = (low + high) / 2;
        (isHighEnough(middle) ? high : low) = middle;
      }
    }
    // Of the two ends, high is the one on the far side of the wanted distance; giving it twice
    // leaves the fitted curve no play.
    limits[u] = {high, high};
  }
  // The limits are values of v on the base, so standing on the old limited surface would apply its
  // limit a second time.
  return krLowSphereTransSpline(base, limits);
}

}  // namespace

PolyLine FindLowestSphereContactPath(const krBladeSpline& blade, size_t spline, const krContour& floor,
                                     const cadcam::krTCylCoordSpace<double>& space, const PolyLine& hubPath) {
  const krLowSphereTransSpline raised =
      RaiseLowerLimits(*blade.GetSplines().at(spline).lowSphTransSpline, floor, space, hubPath);
  PolyLine path;
  // With an offset of 0 the centres are points of the surface itself.
  for (const auto& point : krSplineSurfacePolylineCalculator::Calculate(raised, 0, 0, blade.GetTolerance()))
    path.AddPoint(point.center);
  if (raised.IsUPeriodic() && path.GetPoints().size() > 2) path.Close();
  return MergeByContourDistance(floor, space, hubPath, path);
}

}  // namespace meshtools
