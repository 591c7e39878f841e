/*
 * Checks the functions that build arcs, circles and helices from points, bulges and normals, and
 * the placed shapes and coordinate systems beneath them. Arcs are judged mainly by where they run,
 * not by their stored axes: PointOn turns a fraction of the sweep into a point in space, and
 * ExpectNear compares that with the input. Refusals are judged by their exact text, which
 * GetMessage catches.
 */
#include "cadcam/geometry/createarc.h"

#include <gtest/gtest.h>

#include <random>

#include "mathdef/krangles.h"

namespace {

using namespace geoDef;
constexpr double kPi = mathdef::kPi;

// Part 0 gives the start and 1 the end. The local z is 0, so a third axis has no influence.
Vector3 PointOn(const Arc3d& arc, double part) {
  const double angle = arc.GetStartAngle() + part * arc.GetSweepAngle();
  return arc.GetCoordSystem().LocalToWorld(
      {arc.GetRadius() * std::cos(angle), arc.GetRadius() * std::sin(angle), 0});
}

// A NaN distance fails too, since it is not less than or equal to anything.
void ExpectNear(const Vector3& a, const Vector3& b, double tolerance = 1e-12) {
  EXPECT_LE((a - b).Length(), tolerance) << a.x << " " << a.y << " " << a.z;
}

// An action that throws nothing yields a text of its own, so the comparison fails and shows why.
template <class Action>
misc::krstring GetMessage(Action action) {
  try {
    action();
  } catch (const misc::krException& e) {
    return e.GetMessage();
  }
  return L"nothing was thrown";
}

// The sweep is expected positive for either turning direction, see the second and third case, so
// the direction has to sit in the arc's axes. In the nearly straight case the chord is 1 and the
// height 1e-7, which gives the radius 1 / (8 * 1e-7) = 1250000 and the sweep 1 / 1250000 = 8e-7.
TEST(CreateArc, RunsThroughThreePoints) {
  const struct {
    Vector3 points[3];
    double sweep, radius;
  } cases[] = {
      {{{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}}, kPi, 1},
      {{{1, 0, 0}, {0, 1, 0}, {0, -1, 0}}, 1.5 * kPi, 1},
      {{{1, 0, 0}, {0, -1, 0}, {0, 1, 0}}, 1.5 * kPi, 1},
      {{{5, 5, 7}, {5, 7, 5}, {7, 5, 5}}, 4 * kPi / 3, std::sqrt(8.0 / 3)},
      // Nearly straight: no full circle of that size.
      {{{0, 0, 0}, {0.5, 1e-7, 0}, {1, 0, 0}}, 8e-7, 1250000},
  };
  for (const auto& c : cases) {
    const Arc3d arc = CreateArcThroughPoints(c.points[0], c.points[1], c.points[2]);
    EXPECT_NEAR(arc.GetSweepAngle(), c.sweep, 1e-9);
    EXPECT_NEAR(arc.GetRadius() / c.radius, 1, 1e-6);
    ExpectNear(PointOn(arc, 0), c.points[0], 1e-8);
    ExpectNear(PointOn(arc, 1), c.points[2], 1e-8);
    // Some point between the ends is the second one.
    double closest = 1e9;
    // The longest of these arcs measures about 6.84, so samples lie less than 6e-4 apart and one
    // must come within 1e-3 of a point on the arc.
    for (int i = 0; i <= 12000; ++i)
      closest = std::min(closest, (PointOn(arc, i / 12000.0) - c.points[1]).Length());
    EXPECT_LE(closest, 1e-3);
  }
}

// The third case is a thousand times flatter than the flattest arc accepted above. In the fourth,
// the second step is seven times the first, 4.76 = 7 * 0.68 and 57.61 = 7 * 8.23, but doubles
// don't hold these decimals exactly, so looking for a cross product of exactly zero could miss it.
TEST(CreateArc, RefusesPointsOnALine) {
  const struct {
    Vector3 points[3];
  } cases[] = {
      {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}},
      {{{0, 0, 0}, {1, 0, 0}, {0, 0, 0}}},
      {{{0, 0, 0}, {0.5, 1e-10, 0}, {1, 0, 0}}},
      // Rounded to two decimals, but still in line.
      {{{-0.36, 2.24, 0}, {0.32, -5.99, 0}, {5.08, -63.6, 0}}},
      {{{9000.1, 9000.2, 0}, {9000.2, 9000.4, 0}, {9000.3, 9000.6, 0}}},
  };
  for (const auto& [p] : cases) {
    // The structs hold nothing but the points, so this pointer difference is the index of the
    // failing case.
    EXPECT_EQ(GetMessage([&] { CreateArcThroughPoints(p[0], p[1], p[2]); }),
              L"Passed points does not define an circle.")
        << &p - &cases[0].points;
  }
}

TEST(CreateArc, KeepsEndsInTiltedPlanesFarFromTheOrigin) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> unit(-1, 1);
  const auto makePoint = [&] { return Vector3(unit(random), unit(random), unit(random)); };
  for (int i = 0; i < 2000; ++i) {
    // The rounded points lie off their plane.
    const Vector3 origin = 10000 * makePoint(), normal = makePoint().Normalized();
    // A cross product with the normal is perpendicular to it, which keeps the offset in the plane.
    // Near 10000, doubles are about 2e-12 apart.
    const auto makeInPlane = [&] { return origin + 50 * normal.Cross(makePoint()); };
    const Vector3 start = makeInPlane(), end = makeInPlane();
    const Arc3d arc = CreateArcFromBulge(start, end, normal, 2 * unit(random));
    ExpectNear(PointOn(arc, 0), start, 1e-9);
    ExpectNear(PointOn(arc, 1), end, 1e-9);
    // An arc through points sweeps positively, hence the absolute value: a negative sweep is the
    // same path seen about the opposite normal.
    const Arc3d again = CreateArcThroughPoints(start, PointOn(arc, 0.4), end);
    EXPECT_NEAR(again.GetSweepAngle(), std::abs(arc.GetSweepAngle()), 1e-6);
    ExpectNear(PointOn(again, 1), end, 1e-6);
  }
}

// A positive bulge sweeps 4 * atan(bulge), so 1 is a half circle; over the chord of 2, a bulge of
// 0.5 gives the radius 2 * (1 + 0.25) / (4 * 0.5) = 1.25. The bulge -0.5 is expected on the same
// circle as 0.5, running its other part the other way: about 1.85 - 6.28 = -4.43, through (1, 2).
TEST(CreateArc, FollowsTheBulge) {
  const struct {
    double bulge, radius, sweep;
    Vector3 middle;
  } cases[] = {
      {1, 1, kPi, {1, -1, 0}},
      {-1, 1, -kPi, {1, 1, 0}},
      {0.5, 1.25, 4 * std::atan(0.5), {1, -0.5, 0}},
      {-0.5, 1.25, 4 * std::atan(0.5) - 2 * kPi, {1, 2, 0}},
      {2, 1.25, 4 * std::atan(2), {1, -2, 0}},
  };
  for (const auto& c : cases) {
    const Arc3d arc = CreateArcFromBulge({0, 0, 0}, {2, 0, 0}, {0, 0, 1}, c.bulge);
    EXPECT_NEAR(arc.GetRadius(), c.radius, 1e-15);
    EXPECT_NEAR(arc.GetSweepAngle(), c.sweep, 1e-15);
    ExpectNear(PointOn(arc, 0), {0, 0, 0});
    ExpectNear(PointOn(arc, 0.5), c.middle);
    ExpectNear(PointOn(arc, 1), {2, 0, 0});
  }
  EXPECT_EQ(GetMessage([] { CreateArcFromBulge({0, 0, 0}, {2, 0, 1}, {0, 0, 1}, 1); }),
            L"start and end point must be in the same plane defined by normalToPlane");
  EXPECT_EQ(GetMessage([] { CreateArcFromBulge({0, 0, 0}, {2, 0, 0}, {0, 0, 1}, 1e-13); }),
            L"Zero bulge factor not allowed");
}

// A helix starts on its first axis, so that axis has to point at the arc's start, whatever the
// arc's own start angle is.
TEST(CreateArc, WindsAHelixAlongAnArc) {
  const Arc3d arc = CreateArcFromBulge({0, 0, 5}, {2, 0, 5}, {0, 0, 1}, 1);
  const Helix3d helix = CreateHelixFromArc(arc, 0.5);
  EXPECT_EQ(helix.GetSweepAngle(), arc.GetSweepAngle());
  ExpectNear(helix.GetPointAt(0), {0, 0, 5});
  ExpectNear(helix.GetPointAt(kPi), {2, 0, 5 + 0.5 * kPi});
}

// The inner point picks the way round: from 0 to 170 degrees the sweep is 170 through 10, but 190
// through 200. Equal ends make a full turn.
TEST(CreateArc, SweepsInThePlane) {
  const auto at = [](double degrees) { return Vector2(mathdef::CosDeg(degrees), mathdef::SinDeg(degrees)); };
  EXPECT_NEAR(SweepThroughPoint(at(0), at(10), at(170)), 170 * mathdef::kDegToRad, 1e-14);
  EXPECT_NEAR(SweepThroughPoint(at(0), at(200), at(170)), 190 * mathdef::kDegToRad, 1e-14);
  EXPECT_EQ(SweepThroughPoint(at(0), at(90), at(180)), kPi);
  EXPECT_EQ(SweepThroughPoint(at(30), at(90), at(30)), 2 * kPi);
  // Within a micro radian of half and full turns.
  EXPECT_NEAR(SweepThroughPoint(at(0), at(90), at(180 + 6e-6)), kPi + 6e-6 * mathdef::kDegToRad, 1e-14);
  EXPECT_NEAR(SweepThroughPoint(at(0), at(3e-6), at(6e-6)), 6e-6 * mathdef::kDegToRad, 1e-14);
  EXPECT_EQ(GetMessage([&] { SweepThroughPoint(at(0), at(0), at(90)); }),
            L"Inner point is equal with start point or end point.");
  // Without its part along the base, (3, 4, 0) becomes (0, 4, 0), which is then scaled to length
  // 1.
  EXPECT_EQ(OrthogonalOnBase({1, 0, 0}, {3, 4, 0}), Vector3(0, 1, 0));
  EXPECT_EQ(GetMessage([] { OrthogonalOnBase({1, 0, 0}, {-2, 0, 0}); }),
            L"Can not build orthogonal vector on base, base and direction are colinear");
}

TEST(krTGeometry, PlacesItsShape) {
  // Stored as the middle (2, 0), the axis (1, 0) and the length 4. The corners are computed back
  // as 2 - 2 and 2 + 2, free of rounding, so they can be compared exactly.
  const krTSegment<double, krTAbstractCoordSystem2d<double>> segment({0, 0}, {4, 0});
  EXPECT_EQ(segment.GetLength(), 4);
  Vector2 corner;
  segment.GetCorner(corner, 1);
  EXPECT_EQ(corner, Vector2(0, 0));
  segment.GetCorner(corner, 2);
  EXPECT_EQ(corner, Vector2(4, 0));
  EXPECT_EQ(GetMessage([&] { segment.GetCorner(corner, 3); }), L"Unknown Segment corner type.");

  // The normal has length 2 and must come back as a unit axis.
  const Circle3d circle = CreateCircle({1, 2, 3}, 5, {0, 0, 2});
  const auto frame = GetijkCoordSystem3d(circle.GetCoordSystem());
  EXPECT_EQ(frame.GetAxis(2), Vector3(0, 0, 1));
  EXPECT_EQ(CreateCircle({}, -5, {0, 0, 1}).GetRadius(), 0);
}

TEST(krTCoordSystem, GivesTheAxesThatItHas) {
  const krTijkCoordSystem3d<double> three({1, 2, 3}, {0, 1, 0}, {0, 0, 1}, {1, 0, 0});
  // These axes permute the coordinates: x gets 1 + 30, y 2 + 10 and z 3 + 20. In the next line the
  // third axis is dropped, so x stays 1.
  EXPECT_EQ(three.LocalToWorld({10, 20, 30}), Vector3(31, 12, 23));
  EXPECT_EQ(GetijCoordSystem3d(three, false).LocalToWorld({10, 20, 30}), Vector3(1, 12, 23));
  EXPECT_EQ(GetMessage([&] { GetijCoordSystem3d(three, true); }), L"Invalid System of Coordinates");
  const krTiCoordSystem2d<double> one({1, 2}, {1, 0});
  EXPECT_EQ(one.LocalToWorld({5, 7}), Vector2(6, 2));
  EXPECT_EQ(GetijCoordSystem3d(one, false).GetOrigin(), Vector3(1, 2, 0));
  EXPECT_EQ(GetijCoordSystem3d(one, false).GetAxis(1), Vector3());
  EXPECT_EQ(GetMessage([] { GetijkCoordSystem3d(krTAbstractCoordSystem3d<double>({})); }),
            L"Unable to get Helix coordinates from an krTCoordSystem3d");
}

TEST(krgeoDefException, KnowsItsTexts) {
  EXPECT_EQ(krgeoDefException(2100).GetMessage(), L"Cannot create a 0 sized matrix");
  EXPECT_EQ(krgeoDefException(2011).GetMessage(), L"Unknown error.");
}

}  // namespace
