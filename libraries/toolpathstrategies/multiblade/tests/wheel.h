// A generated wheel, for tests: a hub with five twisted blades of even thickness and round edges.
#pragma once

#include <cmath>
#include <numbers>

#include "cadcam/mesh/krtrianglecollector.h"
#include "meshtools/krmeshes.h"
#include "meshtools/tests/testwheel.h"
#include "platform/tpengine/impeller/krrotaryconfigurationspacegeo.h"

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

  // In radius and height; 0 degrees at the trailing end.
  static PlanePoint GetHub(double degrees) {
    const double a = degrees * std::numbers::pi / 180;
    return {100 - 80 * std::sin(a), 60 - 60 * std::cos(a)};
  }
  static PlanePoint GetTip(double degrees) {
    const double a = degrees * std::numbers::pi / 180;
    return {100 - 45 * std::sin(a), 60 - 52 * std::cos(a)};
  }

  // The middle of a blade: height 0 on the hub, 1 at the tip.
  Point GetMiddle(int blade, double degrees, double height) const {
    const PlanePoint p = GetHub(degrees) + (GetTip(degrees) - GetHub(degrees)) * height;
    const double angle =
        2 * std::numbers::pi * blade / bladeCount + twist * (degrees - from) / (to - from) + lean * height;
    return {p.x * std::cos(angle), p.x * std::sin(angle), p.y};
  }

  // Round the blade at one height. Fillets add a way above the hub and the width they have there.
  struct Level {
    double height, above = 0, wider = 0;
  };
  std::vector<Point> MakeSection(int blade, const Level& level) const {
    constexpr int kAlong = 120, kRound = 24;
    const double half = thickness / 2 + level.wider;
    std::vector<Point> section;
    for (const int side : {1, -1}) {
      for (int i = 0; i <= kAlong; ++i) {
        const double share = side > 0 ? i : kAlong - i;
        const double degrees = from + (to - from) * share / kAlong;
        const double height = level.height + level.above / (GetTip(degrees) - GetHub(degrees)).Length();
        const Point along =
            (GetMiddle(blade, degrees + 0.01, height) - GetMiddle(blade, degrees - 0.01, height));
        const Point up =
            GetMiddle(blade, degrees, height + 0.001) - GetMiddle(blade, degrees, height - 0.001);
        const Point sideways = along.Cross(up).Normalized() * (side * half);
        section.push_back(GetMiddle(blade, degrees, height) + sideways);
        if (i < kAlong) continue;
        const Point outwards = along.Normalized() * (side * half);
        for (int k = 1; k < kRound; ++k) {
          const double a = std::numbers::pi * k / kRound;
          section.push_back(GetMiddle(blade, degrees, height) + sideways * std::cos(a) +
                            outwards * std::sin(a));
        }
      }
    }
    return section;
  }

  std::vector<Level> MakeLevels() const {
    constexpr int kLayers = 20;
    std::vector<Level> levels;
    if (fillet == 0) {
      for (int i = 0; i <= kLayers; ++i) levels.push_back({-0.1 + 1.1 * i / kLayers});
      return levels;
    }
    levels.push_back({-0.1, 0, fillet});
    for (int i = 0; i < kLayers; ++i) {
      const double a = std::numbers::pi / 2 * i / kLayers;
      levels.push_back({0, fillet * (1 - std::cos(a)), fillet * (1 - std::sin(a))});
    }
    for (int i = 0; i <= kLayers; ++i) {
      const double height = static_cast<double>(i) / kLayers;
      levels.push_back({height, fillet * (1 - height)});
    }
    return levels;
  }

  // From a little below the hub to the tip, which is open.
  meshtools::krMeshPointer MakeBlade(int blade) const {
    cadcam::krTriangleCollector<double> triangles(1e-9);
    const std::vector<Level> levels = MakeLevels();
    std::vector<Point> lower = MakeSection(blade, levels.front());
    for (size_t layer = 1; layer < levels.size(); ++layer) {
      const std::vector<Point> upper = MakeSection(blade, levels[layer]);
      for (size_t i = 0; i < upper.size(); ++i) {
        const size_t next = (i + 1) % upper.size();
        triangles.AddTriangle(lower[i], lower[next], upper[next]);
        triangles.AddTriangle(lower[i], upper[next], upper[i]);
      }
      lower = upper;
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
  static meshtools::krMeshPointer MakeHub() {
    constexpr uint32_t kRows = 91, kAround = 180;
    return meshtools::test::MakeGrid(kRows, kAround, true, [](uint32_t i, uint32_t j) {
      const PlanePoint p = GetHub(90.0 * i / (kRows - 1));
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
