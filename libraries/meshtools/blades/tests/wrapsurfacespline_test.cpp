/*
 * Wraps blades of known formula and compares the resulting surfaces with values that follow from
 * the blade's measures. Wrap samples a TestBlade into a plain spline and passes it on with a
 * straight hub of the same radius, so the hub lies at 30 and the upper edge at 60 from the axis
 * unless a blade says otherwise. The tests then look at the surface for the ball, at the ones for
 * constant distance and for turns, and at input that has to be refused. The last test merges two
 * plain paths and needs no blade.
 */
#include "meshtools/blades/wrapsurfacespline.h"

#include <gtest/gtest.h>

#include "meshtools/blades/krsplinesurfacepolylinecalculator.h"
#include "meshtools/blades/tests/testblade.h"
#include "meshtools/revolved/mergebycontourdistance.h"
#include "misc/tests/getexception.h"

namespace meshtools {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Profile = cadcam::kr2dPolyLine<double>;
using Calculator = krSplineSurfacePolylineCalculator;
using test::TestBlade;

constexpr double kRadius = 4;

// Built at the first call and shared by the tests from then on.
const cadcam::krTCylCoordSpace<double>& GetSpace() {
  static const cadcam::krTCylCoordSpace<double> space({}, {0, 0, 1});
  return space;
}

krWrappedSplines Wrap(const TestBlade& blade, double radius = kRadius) {
  // Reaches from -40 to 40 along the axis, well past the blade's ends at about 20, so that the
  // ball has hub beneath it everywhere.
  const Profile hub{{blade.hubRadius, -40}, {blade.hubRadius, 40}};
  return WrapSurfaceSpline(blade.MakeSpline(240, 20), {GetSpace(), radius, hub, 0.01});
}

double GetRadius(const Point& point) {
  return std::hypot(point.x, point.y);
}

const TestBlade kBlades[] = {
    {},                           // around the blade, from one end
    {.start = 0.3},               // from somewhere on its side
    {.part = 0.5},                // one side, from end to end
    {.start = 0.75, .part = 0.5}  // from the middle of one side round an end
};

TEST(SplineSurfaces, BallsOnTheLowestLineTouchTheHub) {
  for (const TestBlade& blade : kBlades) {
    SCOPED_TRACE(&blade - kBlades);
    const krWrappedSplines splines = Wrap(blade);
    const auto path = Calculator::Calculate(*splines.lowSphTransSpline, kRadius, 0, 0.01);
    ASSERT_GT(path.size(), 10u);
    EXPECT_EQ(path.front().u, 0);
    EXPECT_EQ(path.back().u, 1);
    for (size_t i = 0; i < path.size(); ++i) {
      // A ball of radius 4 that touches the hub at 30 has its centre at 34.
      EXPECT_NEAR(GetRadius(path[i].center), blade.hubRadius + kRadius, 0.05);
      EXPECT_NEAR(Distance(path[i].center, splines.lowSphTransSpline->EvaluatePoint(path[i].u, 0)), kRadius,
                  1e-9);
      if (i == 0) continue;
      const double middle = (path[i - 1].u + path[i].u) / 2;
      const krSplinePlace place = splines.lowSphTransSpline->EvaluateNormal(middle, 0);
      const Point chord = path[i].center - path[i - 1].center;
      // The cross product divided by the chord's length is the distance of the true centre,
      // halfway in u, from the straight line between two path points. It shows whether the path
      // has enough points.
      const Point offset = place.point + place.normal * kRadius - path[i - 1].center;
      EXPECT_LT(offset.Cross(chord).Length() / chord.Length(), 0.02);
    }
    // The upper edge stays where it is.
    for (const krSphereCenterPoint& point : Calculator::Calculate(*splines.lowSphTransSpline, 0, 1, 0.01))
      EXPECT_NEAR(GetRadius(point.center), blade.hubRadius + blade.height, 1e-3);
  }
}

TEST(SplineSurfaces, EndsOfAClosedBladeLieAtFixedPlaces) {
  for (const double start : {0.0, 0.3, 0.8}) {
    // Without twist the ends of the section lie at z = 20 and -20. With start = 0.3 the plain
    // surface begins at 20 * cos(108°) = -6.2, but the wrapped one has to begin at an end. Which
    // end is left open, hence the absolute value below.
    const krWrappedSplines splines = Wrap({.halfThickness = 2, .twist = 0, .start = start});
    for (const double v : {0.0, 0.4, 1.0}) {
      const double first = splines.lowSphTransSpline->EvaluatePoint(0, v).z;
      EXPECT_NEAR(std::abs(first), 20, 1e-3);
      EXPECT_NEAR(splines.lowSphTransSpline->EvaluatePoint(0.5, v).z, -first, 0.02);
      EXPECT_NEAR(splines.lowSphTransSpline->EvaluatePoint(1, v).z, first, 0.02);
    }
  }
}

TEST(SplineSurfaces, ConstantVIsADistanceAndHelixesDescend) {
  const krWrappedSplines splines = Wrap({});
  const auto& transformation = splines.constTransSpline->GetTransformation();
  for (const double u : {0.0, 0.2, 0.45, 0.9}) {
    double length = 0;
    Point previous = splines.constTransSpline->EvaluatePoint(u, 0);
    // 100 steps of 0.005 lead to v = 0.5, so the line measured is half of the greatest length.
    for (int i = 1; i <= 100; ++i) {
      const Point point = splines.constTransSpline->EvaluatePoint(u, 0.005 * i);
      length += Distance(previous, point);
      previous = point;
    }
    EXPECT_NEAR(length, transformation.GetMaxLength() / 2, 0.3);
    // Lines shorter than the longest end before v = 1: one of 27 where the longest has 30 ends at
    // 0.9. For the longest itself there is nothing beyond the end to test, which the second check
    // allows for.
    const double end = transformation.GetLengthAtU(u) / transformation.GetMaxLength();
    EXPECT_TRUE(splines.constTransSpline->IsEvaluationValid(u, end - 1e-6));
    EXPECT_FALSE(end < 1 - 1e-6 && splines.constTransSpline->IsEvaluationValid(u, end + 1e-6));
  }

  // For any number of turns the path has no jumps, begins at the top and ends at the bottom.
  for (uint64_t turns = 2; turns < 40; ++turns) {
    SCOPED_TRACE(turns);
    const krUVTransformedSpline helix(splines.lowSphTransSpline, krHelicalUVTransformation(turns));
    const std::vector<double> entries = helix.GetUEntries();
    // The path has one round more than it has turns, with the 240 steps of the blade in each: 720
    // for 2 turns.
    EXPECT_EQ(entries.size(), 240 * (turns + 1));
    for (size_t i = 1; i < entries.size(); ++i)
      ASSERT_LT(Distance(helix.EvaluatePoint(entries[i - 1], 0), helix.EvaluatePoint(entries[i], 0)), 16);
    // This u is the middle of the first round, 0.125 for 3 turns, and it still lies on the upper
    // edge at 30 + 30 = 60. The middle of the last round is near the hub.
    EXPECT_NEAR(GetRadius(helix.EvaluatePoint(0.5 / static_cast<double>(turns + 1), 0)), 60, 1e-3);
    EXPECT_LT(GetRadius(helix.EvaluatePoint(1 - 0.5 / static_cast<double>(turns + 1), 0)), 35);
  }
}

TEST(SplineSurfaces, RefuseWhatIsBeyondThem) {
  // A ball of 40 on the hub would have its centre at 70, beyond the blade's upper edge at 60.
  EXPECT_TRUE(misc::GetException([] { Wrap({}, 40); })
                  .GetMessage()
                  .Wide()
                  .starts_with(L"meshtools::FindLowestV: Tool sphere radius too big: "));
  const auto spline = TestBlade().MakeSpline(10, 3);
  // A u that is past the end by 5e-13 counts as rounding, one by 2e-12 doesn't.
  EXPECT_TRUE(spline->IsEvaluationValid(1.0000000000005, 0));
  EXPECT_FALSE(spline->IsEvaluationValid(1.000000000002, 0));
  EXPECT_THROW(spline->EvaluatePoint(1.1, 0), misc::krException);
  EXPECT_THROW(spline->GetLowSphereTransformation(), misc::krException);
}

TEST(SplineSurfaces, MergedPathsKeepTheOuterPoints) {
  // Two waves around a cylinder, of which now one and now the other lies farther out.
  const auto makeWave = [](int count, double phase) {
    cadcam::kr3dPolyLine<double> wave;
    for (int i = 0; i <= count; ++i) {
      const double x = 10.0 * i / count;
      wave.AddPoint({50 + std::sin(x + phase), 0, x});
    }
    return wave;
  };
  const auto hub = RotConfSpace::krContour::FromPoints({{40, -1}, {40, 11}});
  // The waves have 500 and 317 steps, so their points mostly lie at different heights and have to
  // be compared between points.
  const auto merged = MergeByContourDistance(*hub, GetSpace(), makeWave(500, 0), makeWave(317, 2));
  ASSERT_GT(merged.GetPoints().size(), 500u);
  for (const Point& point : merged.GetPoints())
    EXPECT_NEAR(point.x, 50 + std::max(std::sin(point.z), std::sin(point.z + 2)), 0.03);
  EXPECT_EQ(merged.GetPoints().back().z, 10);
  const auto wave = makeWave(50, 0);
  // A path merged with itself comes back unchanged, without doubled points.
  EXPECT_EQ(MergeByContourDistance(*hub, GetSpace(), wave, wave).GetPoints(), wave.GetPoints());
}

}  // namespace
}  // namespace meshtools
