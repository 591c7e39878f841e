/*
 * Builds Coons patches, skins and revolved surfaces from curves and compares them with those
 * curves at chosen parameters. The first test takes the wavy borders shared through kBorders; the
 * others make their own curves, often with edges, uneven weights, zero length or rounding noise in
 * them. Tolerances near 1e-12 stand where the shape should be exact, wider ones where it may be
 * approximated. Input that can't give a surface must be answered with InvalidInput.
 */
#include "nurbs/kit/kitbuildsurface.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/kitfit.h"

namespace {

using namespace kit;

// Points of a wavy patch over the unit square, by any of its four borders.
Point GetWave(double x, double y) {
  return {10 * x, 10 * y, 2 * std::sin(3 * x) + 3 * x * y * y};
}
// Takes 13 points of the wave along a straight way in the unit square. Borders that share a corner
// get the same point there, so they join up.
Curve MakeBorder(const Point& from, const Point& to, int degree) {
  std::vector<Point> points;
  for (int i = 0; i <= 12; ++i) {
    const Point p = from + i / 12.0 * (to - from);
    points.push_back(GetWave(p.x, p.y));
  }
  return Interpolate(points, degree).value;
}
// In the order v = 0, v = 1, u = 1, u = 0. The second one runs against u, and the degrees all
// differ, so the builders have to turn curves and bring them to a common degree.
const FourCurves kBorders = {MakeBorder({0, 0, 0}, {1, 0, 0}, 3), MakeBorder({1, 1, 0}, {0, 1, 0}, 2),
                             MakeBorder({1, 0, 0}, {1, 1, 0}, 5), MakeBorder({0, 0, 0}, {0, 1, 0}, 1)};

void ExpectBorders(const Surface& surface) {
  for (double t : {0.0, 0.21, 0.5, 0.83, 1.0}) {
    EXPECT_LT((Evaluate(surface, t, 0) - Evaluate(kBorders[0], t)).Length(), 1e-9);
    // The border at v = 1 was given from u = 1 to u = 0, hence 1 - t.
    EXPECT_LT((Evaluate(surface, t, 1) - Evaluate(kBorders[1], 1 - t)).Length(), 1e-9);
    EXPECT_LT((Evaluate(surface, 1, t) - Evaluate(kBorders[2], t)).Length(), 1e-9);
    EXPECT_LT((Evaluate(surface, 0, t) - Evaluate(kBorders[3], t)).Length(), 1e-9);
  }
}

TEST(KitBuildSurface, CoonsPatchesKeepTheirBorders) {
  const Result<Surface> bilinear = MakeCoonsPatch(kBorders);
  ASSERT_EQ(bilinear.status, Status::Success);
  ExpectBorders(bilinear.value);
  // By the definition, in the middle.
  const auto at = [&](int i, double t) { return Evaluate(kBorders[static_cast<size_t>(i)], t); };
  // The ends of the first two borders are all four corners. The patch is the sum of two ruled
  // surfaces less the bilinear one through the corners; in the middle that is half the sum of the
  // four border middles less the mean of the corners.
  const Point corners = 0.25 * (at(0, 0) + at(0, 1) + at(1, 0) + at(1, 1));
  EXPECT_LT((Evaluate(bilinear.value, 0.5, 0.5) -
             (0.5 * (at(0, 0.5) + at(1, 0.5) + at(2, 0.5) + at(3, 0.5)) - corners))
                .Length(),
            1e-9);

  const std::array<Point, 4> twists = {Point(1, 2, 3), Point(0, 0, 5), Point(-4, 0, 0), Point(0, 7, 0)};
  const Result<Surface> bicubic = MakeBicubicCoonsPatch(kBorders, twists);
  ASSERT_EQ(bicubic.status, Status::Success);
  ExpectBorders(bicubic.value);
  for (size_t i = 0; i < 4; ++i) {
    SurfaceDerivatives d;
    // The twists are ordered with v running fastest: number 1 belongs to u = 0, v = 1, and number
    // 2 to u = 1, v = 0.
    EvaluateDerivatives(bicubic.value, i / 2 ? 1 : 0, i % 2 ? 1 : 0, 2, Side::Right, Side::Right, d);
    EXPECT_LT((d[1][1] - twists[i]).Length(), 1e-6) << i;
  }
  FourCurves apart = kBorders;
  // At height 90 the ends of this line are far from those of the other borders, so the four don't
  // close.
  apart[1] = MakeLine({0, 0, 90}, {1, 1, 90});
  EXPECT_EQ(MakeCoonsPatch(apart).status, Status::InvalidInput);
}

// 10 long, with a round notch of radius 1 in its middle.
Curve MakeNotched(double y, double weight = 1) {
  // The arc runs from x = 6 to x = 4 and must be reversed to follow the first line. It meets both
  // lines at right angles, which gives the curve two sharp edges.
  const Curve notch = Reverse(MakeEllipticArc({{5, y, 0}}, 1, 1, 0, 180).value);
  Curve curve =
      Join(std::array{MakeLine({0, y, 0}, GetStart(notch)), notch, MakeLine(GetEnd(notch), {10, y, 0})})
          .value;
  // One factor for coordinates and weight alike leaves the curve's shape as it is; only its
  // numbers change.
  for (auto& p : curve.points) p = {weight * p.x, weight * p.y, weight * p.z, weight * p.weight};
  return curve;
}

TEST(KitBuildSurface, CurvesWithEdgesAreFollowed) {
  const Curve low = MakeNotched(0), high = MakeNotched(8);
  // Here the third border lies at u = 0 and the fourth at u = 1, the other way round than in
  // kBorders, and the fourth runs against v.
  const FourCurves borders = {low, high, MakeLine({0, 0, 0}, {0, 8, 0}), MakeLine({10, 8, 0}, {10, 0, 0})};
  // The middle section has weights a thousand times smaller than its neighbours, and the skin must
  // still pass it.
  const std::array sections = {low, MakeNotched(4, 1e-3), high};
  const Surface patch = MakeBicubicCoonsPatch(borders, {}).value, skin = MakeSkinSurface(sections, 2).value;
  const Interval domain = low.GetDomain();
  double farthest = 0;
  for (int i = 0; i <= 3000; ++i) {
    // The surfaces run from 0 to 1 in u, the joined curve over its own domain.
    const double u = i / 3000.0, t = domain.low + u * domain.GetLength();
    for (int row = 0; row < 3; ++row) {
      const Point place = Evaluate(sections[static_cast<size_t>(row)], t);
      farthest = std::max(farthest, (Evaluate(skin, u, row / 2.0) - place).Length());
      // The patch knows only its borders, so the middle section, at v = 0.5, is compared with the
      // skin alone.
      if (row != 1) farthest = std::max(farthest, (Evaluate(patch, u, row / 2.0) - place).Length());
    }
  }
  EXPECT_LT(farthest, 1e-5);
  // Edges could also be approached by piling up control points, so their number is limited as
  // well.
  EXPECT_LT(patch.net.size(), 20000u);
}

// An arc of radius 0, as the tip of a cone has.
TEST(KitBuildSurface, BordersMayBeSinglePoints) {
  const Point place(3.3, 1.7, 0.9);
  const Curve wide = MakeEllipticArc({place}, 10, 10, 0, 90).value;
  Curve tip = wide;
  // The tip keeps the knots and weights of the wide arc, but its control points are all one place,
  // so it has no direction anywhere.
  for (auto& p : tip.points) p = ToControlPoint(place, p.weight);
  const FourCurves borders = {tip, wide, MakeLine(place, GetStart(wide)), MakeLine(place, GetEnd(wide))};
  const Surface patch = MakeBicubicCoonsPatch(borders, {}).value;
  EXPECT_LT(patch.net.size(), 1000u);
  const Interval domain = wide.GetDomain();
  for (const double u : {0.0, 0.3, 1.0}) {
    EXPECT_LT((Evaluate(patch, u, 0) - place).Length(), 1e-9);
    EXPECT_LT((Evaluate(patch, u, 1) - Evaluate(wide, domain.low + u * domain.GetLength())).Length(), 1e-4);
  }
}

// The radius is exact inside the patch only if the weights of the arcs are carried over; a
// polynomial approximation would miss 1e-12.
TEST(KitBuildSurface, CoonsPatchOfArcsStaysOnTheirCylinder) {
  const Curve low = MakeEllipticArc({}, 5, 5, 0, 90).value,
              high = MakeEllipticArc({{0, 0, 8}}, 5, 5, 0, 90).value;
  const Surface patch = MakeCoonsPatch({low, high, MakeLine(GetStart(low), GetStart(high)),
                                        MakeLine(GetEnd(high), GetEnd(low))})
                            .value;
  for (double u : {0.1, 0.5, 0.8}) {
    const Point p = Evaluate(patch, u, 0.3);
    EXPECT_NEAR(std::hypot(p.x, p.y), 5, 1e-12);
  }
}

TEST(KitBuildSurface, SkinPassesItsSections) {
  std::vector<Curve> sections;
  // The sections differ in shape: radius 5 or 6 along x, and a half circle in the middle among
  // quarter arcs.
  for (int i = 0; i < 5; ++i)
    sections.push_back(MakeEllipticArc({{0, 0, 3.0 * i}}, 5 + i % 2, 5, 0, i == 2 ? 180 : 90).value);
  const Result<Surface> skin = MakeSkinSurface(sections, 3);
  ASSERT_EQ(skin.status, Status::Success);
  EXPECT_LT((Evaluate(skin.value, 0.3, 0) - Evaluate(sections[0], 0.3)).Length(), 1e-12);
  EXPECT_LT((Evaluate(skin.value, 0.3, 1) - Evaluate(sections[4], 0.3)).Length(), 1e-12);
  double nearest = 1e9;
  // The test doesn't presume at which v the middle section lies, so it searches for it. Over a
  // height of 12, steps of 1/10000 are about 0.0012 long, which is why the bound is no tighter
  // than 2e-3.
  for (int i = 0; i <= 10000; ++i)
    nearest =
        std::min(nearest, (Evaluate(skin.value, 0.3, i / 10000.0) - Evaluate(sections[2], 0.3)).Length());
  EXPECT_LT(nearest, 2e-3);
  EXPECT_EQ(MakeSkinSurface(std::span(sections).first(1), 3).status, Status::InvalidInput);
  // Two sections allow no more than degree 1, so the wanted 3 is lowered and not refused.
  EXPECT_EQ(MakeSkinSurface(std::span(sections).first(2), 3).value.degreeV, 1);
}

// As those of a blade are: their knots differ by rounding, and a span between them would have no width.
TEST(KitBuildSurface, TurnedAndScaledSectionsHaveCommonKnots) {
  std::vector<Curve> sections;
  for (int section = 0; section < 6; ++section) {
    const double turn = 0.1 * section, size = 1 - 0.03 * section;
    std::vector<Point> points;
    for (int i = 0; i <= 20; ++i) {
      // Turning and shrinking change all the distances between points of a section by one factor,
      // so the proportions along the curve stay the same but for rounding.
      const double angle = 0.3 * i + turn, radius = size * (5 + std::sin(i));
      points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), 5.0 * section);
    }
    sections.push_back(Interpolate(points, 3).value);
  }
  const Surface skin = MakeSkinSurface(sections, 3).value;
  // Knots that were kept apart for a rounding difference would add rows beyond those of the first
  // section.
  EXPECT_EQ(skin.rows, sections[0].points.size());
  EXPECT_LT((Evaluate(skin, 0.3, 1) - Evaluate(sections[5], 0.3)).Length(), 1e-9);
}

TEST(KitBuildSurface, SkinOfVeryDifferentWeights) {
  std::vector<Curve> sections;
  // A parabola through the middle weights 5, 0.2 and 5 at even steps needs a control weight of
  // -4.6, since (5 - 9.2 + 5) / 4 = 0.2. That makes this a hard case for degree 2.
  for (const double weight : {5.0, 0.2, 5.0}) {
    // The number of sections so far serves as the counter, which puts them at y = 0, 4 and 8.
    const double y = 4.0 * static_cast<double>(sections.size());
    sections.push_back(
        {2, {{0, y, 0, 1}, ToControlPoint({5, y, 5}, weight), {10, y, 0, 1}}, {0, 0, 0, 1, 1, 1}});
  }
  const Result<Surface> skin = MakeSkinSurface(sections, 2);
  ASSERT_EQ(skin.status, Status::Success);
  EXPECT_LT((Evaluate(skin.value, 0.3, 0) - Evaluate(sections[0], 0.3)).Length(), 1e-5);
  EXPECT_LT((Evaluate(skin.value, 0.8, 1) - Evaluate(sections[2], 0.8)).Length(), 1e-5);
}

TEST(KitBuildSurface, RevolvedSurfaceKeepsDistanceAndHeight) {
  const Surface surface =
      MakeRevolvedSurface({1, 0, 0}, {0, 0, 1}, MakeLine({4, 0, 0}, {6, 0, 8}), 0, 90).value;
  // Halfway along the line is (5, 0, 4), which is 4 away from the axis at x = 1 and 4 high.
  // Turning changes neither, so the angle that belongs to 0.37 needn't be known.
  const Point p = Evaluate(surface, 0.37, 0.5);
  EXPECT_NEAR(std::hypot(p.x - 1, p.y), 4, 1e-12);
  EXPECT_NEAR(p.z, 4, 1e-12);
  // The line's start is 3 away from the axis; a quarter turn takes it to (1, 3, 0).
  EXPECT_LT((Evaluate(surface, 1, 0) - Point(1, 3, 0)).Length(), 1e-12);
  // Equal start and end angles leave nothing to sweep.
  EXPECT_EQ(MakeRevolvedSurface({}, {0, 0, 1}, MakeLine({4, 0, 0}, {6, 0, 8}), 5, 5).status,
            Status::InvalidInput);
}

}  // namespace
