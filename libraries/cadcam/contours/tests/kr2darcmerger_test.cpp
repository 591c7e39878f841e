/*
 * Checks that neighbouring arcs of one circle become a single arc with the ends of the run, and
 * that other neighbours stay apart. A helper cuts circles into given sweeps with exact joints, and
 * the merged contours are compared as text. Random pairs of arcs then bound how far an accepted
 * merge may stray from its sources.
 */
#include "cadcam/contours/kr2darcmerger.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/contours/krarccreator.h"
#include "cadcam/contours/tests/contourtext.h"
#include "cadcam/measure/krgeometryevaluator.h"
#include "cadcam/measure/krminsquareddistance.h"

namespace {

using namespace cadcam;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using Contour = kr2dContour<double>;

// Arcs of one circle, each starting exactly where the one before ends.
Contour MakeArcs(const std::vector<double>& sweeps, double startAngle = 0, const Point& center = {0, 0},
                 double radius = 10) {
  Contour contour;
  double angle = startAngle;
  // An arc without sweep gives the start by the same class that computes the later ends.
  Point last = Arc(center, radius, angle, 0).GetStartPoint();
  const Point first = last;
  for (size_t i = 0; i < sweeps.size(); ++i) {
    // Brings start angles into [0, 360): after a sweep of -20 from 0 the next arc starts at 340.
    angle = std::fmod(angle + 360, 360);
    const Point end = Arc(center, radius, angle, sweeps[i]).GetEndPoint();
    // After a whole turn the computed end may differ from the first point by rounding; taking the
    // first point itself closes the contour exactly.
    const Point snapped = Distance(end, first) < 1e-9 ? first : end;
    contour.AddGeometry(misc::MakeAutoPointer<Arc>(center, radius, angle, sweeps[i], last, snapped));
    angle += sweeps[i];
    last = snapped;
  }
  return contour;
}

TEST(ArcMerger, JoinsWhatLiesOnOneCircle) {
  // The second arc starts where the first one ended, but the line to the center stands between
  // them, so they are no neighbours.
  Contour interrupted = MakeArcs({30});
  interrupted.AddGeometry(misc::MakeAutoPointer<Line>(interrupted.GetEndPoint(), Point(0, 0)));
  interrupted.AppendContour(MakeArcs({30}, 30));
  Contour radii = MakeArcs({90});
  radii.AppendContour(MakeArcs({90}, 90, {0, 0}, 10.01));

  // In the last case 300 + 100 degrees exceed a full circle, so both arcs stay.
  const struct {
    const char* name;
    Contour contour;
    const char* expected;
  } cases[] = {
      {"quarters", MakeArcs({90, 90, 90}), "10,0 (270) 0,-10"},
      {"clockwise", MakeArcs({-20, -30, -100}), "10,0 (-150) -8.6603,-5"},
      {"halves close a circle", MakeArcs({180, 180}, 90), "0,10 (360) 0,10"},
      {"clockwise circle", MakeArcs({-180, -180}, 90), "0,10 (-360) 0,10"},
      {"many pieces", MakeArcs(std::vector<double>(36, 10), 45), "7.0711,7.0711 (360) 7.0711,7.0711"},
      {"there and back", MakeArcs({90, -45}), "10,0 (90) 0,10 (-45) 7.0711,7.0711"},
      {"a line between", interrupted, "10,0 (30) 8.6603,5 - 0,0 | 8.6603,5 (30) 5,8.6603"},
      {"other radius", radii, "10,0 (90) 0,10 | 0,10.01 (90) -10.01,0"},
      {"more than a turn", MakeArcs({300, 100}), "10,0 (300) 5,-8.6603 (100) 7.6604,6.4279"},
  };
  for (const auto& [name, contour, expected] : cases) {
    EXPECT_EQ(ToText(kr2dArcMerger::MergeContourArcs(contour, true)), expected) << name;
  }
}

TEST(ArcMerger, FindsFlatArcsFarFromTheOrigin) {
  // Each piece turns by 0.5 degrees and bulges by only 40 * (1 - cos 0.25°) = 0.0004, with
  // coordinates in the hundreds. The merged arc must still keep the exact ends.
  const Contour arcs = MakeArcs(std::vector<double>(50, 0.5), 20, {900, -500}, 40);
  std::vector<Contour::Element> elements = arcs.GetElements();
  kr2dArcMerger::MergeArcs(elements, 1e-9);
  ASSERT_EQ(elements.size(), 1u);
  EXPECT_EQ(elements[0]->GetStartPoint(), arcs.GetStartPoint());
  EXPECT_EQ(elements[0]->GetEndPoint(), arcs.GetEndPoint());
  EXPECT_NEAR(elements[0]->GetLength(), arcs.GetLength(), 1e-9);
}

TEST(ArcMerger, StaysNearBothArcs) {
  using krGeometryEvaluator::GetPointFromParameter;
  std::mt19937 random(7);
  std::uniform_real_distribution<double> unit(-1, 1);
  for (const double tolerance : {1e-12, 1e-6, 1e-3}) {
    for (int round = 0; round < 5000; ++round) {
      // Two arcs in line that bulge to the same side, from hardly to clearly.
      const Point start(50 * unit(random), 50 * unit(random)), way(30 * unit(random), 30 * unit(random));
      const auto make = [&](const Point& from, const Point& to) {
        // The bulge is between 1e-9 and 0.1 times the length of way, and to the same side for both
        // arcs.
        const Point middle = (from + to) * 0.5 + Point(way.y, -way.x) * std::pow(10, 4 * unit(random) - 5);
        return krArcCreator::CreateArcThroughThreePoints(from, middle, to);
      };
      const Point joint = start + way;
      const auto first = make(start, joint), second = make(joint, joint + way * (1.5 + unit(random)));
      Arc merged = *first;
      // Refused pairs are skipped: the test bounds the error of accepted merges, not how many
      // there are.
      if (!kr2dArcMerger::IsPossibleToMergeArcs(*first, *second, tolerance, merged)) continue;
      for (const double t : {0.2, 0.5, 0.8}) {
        const Point p = GetPointFromParameter(merged, t);
        const double miss = std::min(krMinSquaredDistance::CalculateToArc(p, *first),
                                     krMinSquaredDistance::CalculateToArc(p, *second));
        ASSERT_LE(std::sqrt(miss), 2 * tolerance + 1e-7) << round << " radius " << merged.GetRadius();
      }
    }
  }
}

TEST(ArcMerger, StartsClosedContoursWhereNoRunIsCut) {
  // Half a disc whose round side starts in its middle.
  Contour disc = MakeArcs({30, 30}, 120);
  disc.AddGeometry(misc::MakeAutoPointer<Line>(disc.GetEndPoint(), Point(0, 0)));
  disc.AddGeometry(misc::MakeAutoPointer<Line>(Point(0, 0), Point(10, 0)));
  disc.AppendContour(MakeArcs({120}));
  // This arc ends exactly at the start of the contour, which a computed end may miss by rounding.
  disc.GetElements()[4] =
      misc::MakeAutoPointer<Arc>(Point(0, 0), 10.0, 0.0, 120.0, Point(10, 0), disc.GetStartPoint());
  ASSERT_TRUE(disc.IsClosed());
  // With false the start moves to the end of the round side, so that 120 + 60 degrees merge into
  // 180. With true it stays, and the round side remains in two arcs.
  EXPECT_EQ(ToText(kr2dArcMerger::MergeContourArcs(disc, false)), "-10,0 - 0,0 - 10,0 (180) -10,0");
  EXPECT_EQ(kr2dArcMerger::MergeContourArcs(disc, true).GetElements().size(), 4u);
}

TEST(ArcMerger, RejectsOtherCurves) {
  Contour contour = MakeArcs({90});
  contour.AddGeometry(misc::MakeAutoPointer<kr2dPoint<double>>(0.0, 10.0));
  EXPECT_THROW(kr2dArcMerger::MergeContourArcs(contour, true), misc::krException);
}

}  // namespace
