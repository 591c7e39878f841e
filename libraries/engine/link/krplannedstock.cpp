#include "engine/link/krplannedstock.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/link/collectplaces.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace {

using Point = CIntersectionPoint::Point;

// Out from the tool's axis and up from its tip, so deep below the surface of its tip.
std::vector<cadcam::krTPoint2d<double>> FindPointsInTip(const krToolOutline& tool, double depth) {
  const double corner = std::max(depth, tool.GetCornerRadius()), round = corner - depth;
  std::vector<cadcam::krTPoint2d<double>> points{{0, depth}};
  for (const double angle : {0.0, mathdef::kPi / 4, mathdef::kPi / 2})
    points.emplace_back(tool.GetToolRadius() - corner + round * std::sin(angle),
                        corner - round * std::cos(angle));
  return points;
}

}  // namespace

krPlannedStock::krPlannedStock(krTurnedBlank blank, const krToolOutline& tool, const TPCuts& planned,
                               WasCutBefore wasCutBefore)
    : blank_(std::move(blank)),
      tool_(tool),
      wasCutBefore_(std::move(wasCutBefore)),
      planned_(FindPlaces(planned)) {}

std::vector<krPlannedStock::Place> krPlannedStock::FindPlaces(const TPCuts& cuts) const {
  return CollectPlaces<Place>(cuts, [&](const CContour& contour, size_t cut, std::vector<Place>& places) {
    places = krSweptVolume::FindPlaces(contour.points, tool_.GetToolRadius(), tool_.GetFluteLength());
    for (Place& place : places) place.time = cut;
  });
}

bool krPlannedStock::IsStanding(const Point& p, const krSweptVolume& cut,
                                krSweptVolume::Taker& nearby) const {
  return !cut.Contains(p, SIZE_MAX, nearby) && blank_.IsInside(p) && !(wasCutBefore_ && wasCutBefore_(p));
}

bool krPlannedStock::IsLeftBy(const TPCuts& cuts, interact::krUpdateHandlerExecutant& progress) const {
  constexpr double kDeepestRidge = 0.25;
  constexpr int kSides = 12;
  constexpr size_t kStretch = 512;  // places that a thread takes at once
  const double radius = tool_.GetToolRadius();
  const krSweptVolume cut(tool_, tool_.GetFluteLength(), FindPlaces(cuts));
  const auto points = FindPointsInTip(tool_, kDeepestRidge * radius);
  const auto isLeft = [&](const Place& place, krSweptVolume::Taker& nearby) {
    const Point side = cadcam::GetPerpendicular(place.axis), other = place.axis.Cross(side);
    return std::ranges::any_of(points, [&](const cadcam::krTPoint2d<double>& point) {
      for (int i = 0; i < (point.x > 0 ? kSides : 1); ++i) {
        const double angle = 2 * mathdef::kPi * i / kSides;
        const Point out = side * std::cos(angle) + other * std::sin(angle);
        if (IsStanding(place.tip + place.axis * point.y + out * point.x, cut, nearby)) return true;
      }
      return false;
    });
  };
  std::vector<char> left(planned_.size());
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(left.size() / kStretch + 1),
                      [&](int32_t number) {
                        progress.CheckAbort();
                        const size_t first = static_cast<size_t>(number) * kStretch;
                        krSweptVolume::Taker nearby;
                        for (size_t i = first; i < std::min(first + kStretch, left.size()); ++i)
                          left[i] = isLeft(planned_[i], nearby);
                      });
  double length = 0;
  for (size_t i = 1; i < left.size() && length <= radius; ++i) {
    const bool goesOn = left[i - 1] && left[i] && planned_[i - 1].time == planned_[i].time;
    length = goesOn ? length + Distance(planned_[i - 1].tip, planned_[i].tip) : 0;
  }
  return length > radius;
}

double krPlannedStock::MeasureLeft(const std::vector<Sample>& samples, const TPCuts& cuts,
                                   const std::function<bool(const Point&)>& hasRoom,
                                   interact::krUpdateHandlerExecutant& progress) const {
  constexpr size_t kStretch = 512;  // samples that a thread takes at once
  const krSweptVolume cut(tool_, tool_.GetFluteLength(), FindPlaces(cuts));
  std::vector<double> left(samples.size() / kStretch + 1);
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(left.size()), [&](int32_t number) {
    progress.CheckAbort();
    const size_t first = static_cast<size_t>(number) * kStretch;
    krSweptVolume::Taker nearby;
    for (size_t i = first; i < std::min(first + kStretch, samples.size()); ++i) {
      const auto& [point, volume] = samples[i];
      if (IsStanding(point, cut, nearby) && hasRoom(point)) left[static_cast<size_t>(number)] += volume;
    }
  });
  return std::accumulate(left.begin(), left.end(), 0.0);
}
