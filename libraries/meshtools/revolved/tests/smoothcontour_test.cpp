// Smooth profiles and parts of them.
#include "meshtools/revolved/smoothcontour.h"

#include <gtest/gtest.h>

#include <numbers>

#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/mesh/tests/testmeshes.h"

namespace {

using RotConfSpace::krContour;
using RotConfSpace::krVirtualContour;

// A quarter of a circle about the origin.
misc::krAutoPointer<krContour> MakeArc(double radius) {
  std::vector<cadcam::krTPoint2d<double>> points;
  // 500 chords on a radius of 10 lie at most about 0.00001 inside the circle. This can be
  // neglected beside the smallest tolerance of 0.001 in the tests.
  for (int i = 0; i <= 500; ++i) {
    const double angle = std::numbers::pi / 2 * i / 500;
    points.emplace_back(radius * std::cos(angle), radius * std::sin(angle));
  }
  return krContour::FromPoints(points);
}

TEST(CreateSmoothContour, KeepsTheToleranceWithFewPoints) {
  // The offset of 2 goes outwards from the radius 10, hence the 12 below.
  const auto real = krVirtualContour::CreateReal(MakeArc(10));
  const auto moved = krVirtualContour::CreateOffset(real, 2);
  for (const double tolerance : {0.1, 0.01, 0.001}) {
    const auto arc = RotConfSpace::CreateSmoothContour(*moved, tolerance);
    for (double t = 0; t <= arc->GetLength(); t += 0.01) {
      EXPECT_NEAR(arc->FindT(t).GetPoint().Length(), 12, tolerance);
    }
    // The distance of a chord from its arc grows with the square of its length, so the number of
    // points may grow with 1 / sqrt(tolerance): fewer than 79.1 for 0.1 and fewer than 250 for
    // 0.01.
    EXPECT_LT(arc->GetElements().size(), 25 / std::sqrt(tolerance));
  }
  const auto line = krContour::FromPoints({{0, 0}, {100, 0}});
  // A straight line needs no points between its ends, however long it is.
  EXPECT_LE(RotConfSpace::ResampleContour(*line, 0.1, 0)->GetElements().size(), 3u);
  EXPECT_THROW(RotConfSpace::ResampleContour({}, 0.1, 0), misc::krException);
}

// A hub with a flat end, a rim and a slope, as it is drawn.
TEST(CreateSmoothContour, KeepsCorners) {
  const std::vector<cadcam::krTPoint2d<double>> corners = {{0, 80},  {12, 80}, {12, 74}, {30, 70}, {31, 70},
                                                           {31, 69}, {60, 20}, {90, 12}, {90, 0}};
  const auto hub = krContour::FromPoints(corners);
  for (const double tolerance : {0.1, 0.01}) {
    const auto smooth = RotConfSpace::CreateSmoothContour(*krVirtualContour::CreateReal(hub), tolerance);
    // Measures to the segments and not to the points, since a contour with few points has long
    // gaps between them. The root is taken once, after the search.
    const auto getDistance = [](const krContour& contour, const cadcam::krTPoint2d<double>& p) {
      double nearest = 1e308;
      const auto& elements = contour.GetElements();
      for (size_t i = 1; i < elements.size(); ++i)
        nearest = std::min(nearest, cadcam::krMinSquaredDistance::PointToSegment2d(
                                        p, elements[i - 1].GetPoint(), elements[i].GetPoint()));
      return std::sqrt(nearest);
    };
    // Both directions are needed: this one finds corners that were cut off, the loop after it
    // finds places where the smooth contour leaves the hub.
    for (const auto& corner : corners) EXPECT_LT(getDistance(*smooth, corner), tolerance);
    for (double t = 0; t <= smooth->GetLength(); t += 0.01)
      ASSERT_LT(getDistance(*hub, smooth->FindT(t).GetPoint()), tolerance) << t;
    EXPECT_LT(smooth->GetElements().size(), 200);
  }
}

TEST(FindParameterRangeInBox, EndsAtTheSidesOfTheBox) {
  const auto line = krContour::FromPoints({{10, 0}, {50, 0}});
  // The parameter counts from the start of the line at x = 10, so the side at x = 30 is 20. The
  // other side is at x = 0, or -10: the range may begin before the contour does.
  const auto range = RotConfSpace::FindParameterRangeInBox(*line, 30, -1, 1, 1e-6);
  ASSERT_TRUE(range);
  EXPECT_NEAR(range->from, -10, 1e-5);
  EXPECT_NEAR(range->to, 20, 1e-5);
  // The line lies at y = 0 and never enters a box from 1 to 2, which gives no range.
  EXPECT_FALSE(RotConfSpace::FindParameterRangeInBox(*line, 30, 1, 2, 1e-6));
}

TEST(CreateRevolvedMesh, SweepsAHalfSphere) {
  const cadcam::krTCylCoordSpace<double> space({1, 2, 3}, {0, 1, 0});
  const auto arc = MakeArc(10);
  const auto mesh = RotConfSpace::CreateRevolvedMesh(space, *arc, {0, arc->GetLength()}, 0.001,
                                                     measures::krUnitsFactory::Metric);
  const auto measures = cadcam::test::Measure(mesh);
  // Half a sphere of radius 10 has the area 2 pi * 100 = 628.3. Its flat side isn't covered, so
  // the mesh stays open.
  EXPECT_NEAR(measures.area, 2 * std::numbers::pi * 100, 0.5);
  EXPECT_FALSE(measures.closed);
}

}  // namespace
