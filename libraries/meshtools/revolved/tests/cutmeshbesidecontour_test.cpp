#include "meshtools/revolved/cutmeshbesidecontour.h"

#include <gtest/gtest.h>

#include <numbers>

#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"

namespace {

using RotConfSpace::krContour;

// A cone cuts a ball: what is left has the known area, and no point beyond the cone.
TEST(CutMeshBesideContour, KeepsWhatLiesToTheRight) {
  constexpr double kRadius = 10, kTolerance = 0.001;
  cadcam::kr2dPolyLine<double> half;  // radius and height
  for (int i = 0; i <= 200; ++i) {
    const double angle = std::numbers::pi * i / 200;
    half.AddPoint({kRadius * std::sin(angle), -kRadius * std::cos(angle)});
  }
  const auto ball = meshtools::RevolveProfileAroundAxis(half, {0, 0, 1}, {}, kTolerance,
                                                        measures::krUnitsFactory::Metric, true);
  const cadcam::krTCylCoordSpace<double> space({}, {0, 0, 1});
  // Upwards at 45 degrees from the centre: the zone below it, down to the south pole, lies to its right.
  const auto cone = krContour::FromPoints({{0, 0}, {20, 20}});
  const auto cut = RotConfSpace::CutMeshBesideContour(*ball, space, *cone, kTolerance);
  double area = 0;
  for (size_t i = 0; i < cut->GetNumberOfTriangles(); ++i) {
    const auto a = cut->GetTrianglePoint(i, 0);
    area += (cut->GetTrianglePoint(i, 1) - a).Cross(cut->GetTrianglePoint(i, 2) - a).Length() / 2;
  }
  EXPECT_NEAR(area, 2 * std::numbers::pi * kRadius * kRadius * (1 + std::sqrt(0.5)), 1);
  for (const auto& point : std::as_const(*cut).GetPoints())
    EXPECT_GT(cone->GetSignedDistance(space, point), -2 * kTolerance);
}

}  // namespace
