// A generated wheel, for tests: a hub with five twisted blades of even thickness and round edges.
#pragma once

#include <cmath>
#include <numbers>

#include "cadcam/mesh/krtrianglecollector.h"
#include "meshtools/krmeshes.h"
#include "meshtools/silhouettes/tests/testwheel.h"

namespace RotConfSpace::test {

struct Wheel {
  using Point = cadcam::krTPoint3d<double>;
  using PlanePoint = cadcam::krTPoint2d<double>;

  int bladeCount = 5;
  double thickness = 2.4;
  double twist = 1;              // radians from the trailing to the leading edge
  double from = 1.8, to = 85.5;  // where the blades stand, in degrees along the profiles
  double fillet = 0;             // the radius between blades and hub
  double lean = 0;               // radians from the hub to the tip

  // All wheels of a program have the same profiles: air leaves them outwards, or along the axis, with a hub
  // that is thickest in the middle, or between the two, with leading edges that slant back to the tips.
  static inline bool isAxial = false, isMixed = false;

  // In radius and height; 0 degrees at the trailing end.
  static PlanePoint GetHub(double degrees) {
    const double a = degrees * std::numbers::pi / 180;
    if (isAxial) return {50 + 6 * std::sin(2 * a), 70 * degrees / 90};
    if (const double s = degrees / 90; isMixed) return {90 - (78 - 23 * s) * s, (66 + 6 * s) * s};
    return {100 - 80 * std::sin(a), 60 - 60 * std::cos(a)};
  }
  static PlanePoint GetTip(double degrees) {
    const double a = degrees * std::numbers::pi / 180;
    if (isAxial) return {88, 70 * degrees / 90};
    if (const double s = degrees / 90; isMixed) return {98 - (36 - 6 * s) * s, 14 + 40 * s};
    return {100 - 45 * std::sin(a), 60 - 52 * std::cos(a)};
  }

  static bool IsAboveTips(const Point& point) {
    const PlanePoint p(std::hypot(point.x, point.y), point.z);
    double nearest = 0;
    for (double degrees = 0; degrees <= 90; degrees += 0.1) {
      if ((p - GetTip(degrees)).Length() < (p - GetTip(nearest)).Length()) nearest = degrees;
    }
    return (p - GetTip(nearest)).Dot(GetTip(nearest) - GetHub(nearest)) > 0;
  }

  // The middle of a blade: height 0 on the hub, 1 at the tip.
  Point GetMiddle(int blade, double degrees, double height) const {
    const PlanePoint p = GetHub(degrees) + (GetTip(degrees) - GetHub(degrees)) * height;
    const double angle =
        2 * std::numbers::pi * blade / bladeCount + twist * (degrees - from) / (to - from) + lean * height;
    return {p.x * std::cos(angle), p.x * std::sin(angle), p.y};
  }

  static constexpr int kAlong = 120, kRound = 24;
  static constexpr int kPlaces = 2 * (kAlong + kRound);
  // A place round the blade at one height, moved away from it.
  Point GetPlace(int blade, int place, double height, double away = 0) const {
    const int side = place < kAlong + kRound ? 1 : -1, i = place % (kAlong + kRound);
    const double share = std::min(i, kAlong) / static_cast<double>(kAlong);
    const double degrees = from + (to - from) * (side > 0 ? share : 1 - share);
    const Point middle = GetMiddle(blade, degrees, height);
    const Point along = GetMiddle(blade, degrees + 0.01, height) - GetMiddle(blade, degrees - 0.01, height);
    const Point up = GetMiddle(blade, degrees, height + 0.001) - GetMiddle(blade, degrees, height - 0.001);
    const double angle = i <= kAlong ? 0 : std::numbers::pi * (i - kAlong) / kRound;
    return middle + (along.Cross(up).Normalized() * std::cos(angle) + along.Normalized() * std::sin(angle)) *
                        (side * (thickness / 2 + away));
  }

  // How far a point lies above the hub, which goes on straight beyond its ends, and the direction away from
  // it.
  static std::pair<double, Point> GetWayFromHub(const Point& point) {
    const PlanePoint p(std::hypot(point.x, point.y), point.z);
    double nearest = 45;
    for (double step = 22.5; step > 1e-9; step /= 2) {
      for (const double degrees : {nearest + step, nearest - step}) {
        if ((GetHub(degrees) - p).SquaredLength() < (GetHub(nearest) - p).SquaredLength()) nearest = degrees;
      }
    }
    const PlanePoint along = (GetHub(nearest + 0.01) - GetHub(nearest - 0.01)).Normalized();
    const Point up(along.y * point.x / p.x, along.y * point.y / p.x, -along.x);
    return {(p - GetHub(nearest)).Dot(PlanePoint(along.y, -along.x)), up};
  }

  // From below the hub's surface round the fillet to the tip. A ball that touches hub and blade rolls out the
  // fillet.
  static constexpr int kArc = 20;
  std::vector<Point> MakeColumn(int blade, int place) const {
    constexpr int kLayers = 20;
    std::vector<Point> column;
    double foot = -0.1;
    if (fillet > 0) {
      double low = -0.5, high = 1;
      while (high - low > 1e-10) {
        const double middle = (low + high) / 2;
        (GetWayFromHub(GetPlace(blade, place, middle, fillet)).first > fillet ? high : low) = middle;
      }
      foot = low;
      const Point center = GetPlace(blade, place, foot, fillet), fromHub = GetWayFromHub(center).second;
      const Point fromBlade = (center - GetPlace(blade, place, foot)).Normalized();
      const double angle = std::acos(fromHub.Dot(fromBlade));
      column.push_back(center - fromHub * (fillet + 0.5));
      for (int i = 0; i < kArc; ++i) {
        const double a = angle * i / kArc;
        column.push_back(center - (fromHub * std::sin(angle - a) + fromBlade * std::sin(a)) *
                                      (fillet / std::sin(angle)));
      }
    }
    for (int i = 0; i <= kLayers; ++i)
      column.push_back(GetPlace(blade, place, foot + (1 - foot) * i / kLayers));
    return column;
  }

  enum class Part { All, Fillet, Flank };  // above the fillet
  // The tip is open.
  meshtools::krMeshPointer MakeBlade(int blade, Part part = Part::All) const {
    cadcam::krTriangleCollector<double> triangles(1e-9);
    std::vector<Point> column = MakeColumn(blade, 0);
    for (int place = 1; place <= kPlaces; ++place) {
      const std::vector<Point> next = MakeColumn(blade, place % kPlaces);
      const size_t first = part == Part::Flank ? kArc + 1 : 0;
      const size_t last = part == Part::Fillet ? kArc + 1 : column.size() - 1;
      for (size_t i = first + 1; i <= last; ++i) {
        triangles.AddTriangle(column[i - 1], next[i - 1], next[i]);
        triangles.AddTriangle(column[i - 1], next[i], column[i]);
      }
      column = next;
    }
    auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Units::Metric);
    mesh->Assign(triangles);
    return mesh;
  }
  meshtools::krMeshes MakeBlades() const {
    meshtools::krMeshes blades;
    for (int blade = 0; blade < bladeCount; ++blade) blades.push_back(MakeBlade(blade));
    return blades;
  }

  // From the trailing end to the leading one, open at both.
  static meshtools::krMeshPointer MakeHub() { return MakeRevolved(GetHub); }
  static meshtools::krMeshPointer MakeRevolved(PlanePoint (*profile)(double)) {
    constexpr uint32_t kRows = 91, kAround = 180;
    return meshtools::test::MakeGrid(kRows, kAround, true, [profile](uint32_t i, uint32_t j) {
      const PlanePoint p = profile(90.0 * i / (kRows - 1));
      const double angle = 2 * std::numbers::pi * j / kAround;
      return Point(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
    });
  }

  std::vector<PlanePoint> MakeProfile(PlanePoint (*profile)(double), double first, double last) const {
    std::vector<PlanePoint> points;
    for (int i = 0; i <= 300; ++i) points.push_back(profile(first + (last - first) * i / 300));
    return points;
  }
};

}  // namespace RotConfSpace::test
