/*
 * Checks the blending of two longest cuts, the choice of the longest cut in a layer and the
 * turning of a closed curve to its lowest point. MakeRing supplies circular cuts whose radius,
 * height and blade positions follow from a formula, so that results can be compared with exact
 * values. The layers are built so that the longest cut and the one at the wanted blade differ.
 */
#include "toolpathstrategies/multiblade/blend/givenblades.h"

#include <gtest/gtest.h>

#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// A ring whose blade positions grow evenly, from 0 to 4.
krLongestCut MakeRing(const Point& center, double radius, int count) {
  krLongestCut ring;
  cadcam::kr3dPolyLine<double> curve;
  for (int i = 0; i <= count; ++i) {
    // The remainder gives the last point exactly the first one's place, which sin(2 pi) would miss
    // by rounding.
    const double angle = 2 * mathdef::kPi * (i % count) / count;
    curve.AddPoint(center + Point(radius * std::cos(angle), radius * std::sin(angle), 0));
  }
  ring.blade = MakeBladeAlongCurve(curve, krSliceType::AllAroundCounterClockwise);
  ring.blade->startReference = center;
  ring.slice = ring.blade->front();
  ring.cut = ring.slice->front();
  ring.cut->SetClosed(true);
  int i = 0;
  for (const auto& position : *ring.cut) position->SetBladePosition(4.0 * i++ / count);
  return ring;
}

TEST(MorphLongestCuts, LieBetweenTheirCuts) {
  const krLongestCut a = MakeRing({0, 0, 0}, 10, 120), b = MakeRing({0, 0, 4}, 20, 77);
  for (const double share : {0.0, 0.25, 1.0}) {
    const auto blade = MorphLongestCuts(a, b, share);
    const krSlice& slice = *blade->front();
    EXPECT_TRUE(slice.IsCounterClockwise());
    EXPECT_TRUE(slice.front()->IsClosed());
    EXPECT_EQ(blade->startReference, Point(0, 0, 4 * share));
    for (const auto& position : *slice.front()) {
      const Point p = position->GetSphereCenter();
      EXPECT_NEAR(p.z, 4 * share, 1e-12);
      EXPECT_NEAR(std::hypot(p.x, p.y), 10 + 10 * share, 0.05);
      // A full turn counts 4 here, as blade positions do. The remainder by 4 lets 3 and -1 agree,
      // and 0 and 4 at the seam.
      const double angle = std::atan2(p.y, p.x) * 2 / mathdef::kPi;
      EXPECT_NEAR(std::remainder(position->GetBladePosition() - angle, 4), 0, 0.05);
    }
  }
  EXPECT_THROW(MorphLongestCuts(a, {}, 0.5), misc::krException);
}

TEST(FindLongestCut, StaysAtItsBlade) {
  krImpellerLayer layer, above;
  for (const double x : {0.0, 100.0, 200.0}) {
    // The first ring is longest by a hair in this layer but shortest in the one above, where
    // length alone would lead to another blade.
    layer.GetBlades().push_back(MakeRing({x, 0, 0}, 10 - 0.001 * x / 100, 60).blade);
    above.GetBlades().push_back(MakeRing({x, 0, 5}, 10 + 0.001 * x / 100, 60).blade);
  }
  above.GetBlades().push_back(MakeRing({300, 0, 5}, 15, 60).blade);
  const krLongestCut first = FindLongestCut(layer);
  EXPECT_EQ(first.blade, layer.GetBlades().front());
  EXPECT_EQ(FindLongestCut(above).blade, above.GetBlades().back());
  EXPECT_EQ(FindLongestCut(above, first).blade, above.GetBlades().front());
  krImpellerLayer empty;
  EXPECT_FALSE(FindLongestCut(empty, first).cut);
}

TEST(StartClosedPolylineAtLowestT, TurnsTheCurve) {
  const auto contour = krContour::FromPoints({{10, 0}, {10, 50}});
  const cadcam::krTCylCoordSpace<double> space(Point(), Point(0, 0, 1));
  // The seam point stands twice. Turned, it stands once, and the new start at height 5 twice.
  cadcam::kr3dPolyLine<double> curve(
      std::vector<Point>{{10, 0, 20}, {9, 0, 30}, {8, 0, 5}, {9, 0, 10}, {10, 0, 20}});
  StartClosedPolylineAtLowestT(space, *contour, curve);
  EXPECT_EQ(curve.GetPoints(),
            (std::vector<Point>{{8, 0, 5}, {9, 0, 10}, {10, 0, 20}, {9, 0, 30}, {8, 0, 5}}));
}

}  // namespace
