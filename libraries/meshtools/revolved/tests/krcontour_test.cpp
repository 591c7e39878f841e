// Profile curves by arc length.
#include "meshtools/revolved/krcontour.h"

#include <gtest/gtest.h>

#include <numbers>

#include "misc/krexception.h"
#include "misc/settings/krkeyextractor.h"

namespace {

using RotConfSpace::krContour;
using RotConfSpace::krContourElement;
using PlanePoint = cadcam::krTPoint2d<double>;
using ContourPointer = misc::krAutoPointer<krContour>;

// A quarter of a circle about the origin, counter-clockwise from (radius, 0).
ContourPointer CreateQuarter(double radius, int count) {
  // The points are joined by count - 1 chords, so the count has to be at least 2, and the contour
  // is slightly shorter than the arc.
  std::vector<PlanePoint> points;
  for (int i = 0; i < count; i++) {
    const double angle = std::numbers::pi / 2 * i / (count - 1);
    points.emplace_back(radius * std::cos(angle), radius * std::sin(angle));
  }
  return krContour::FromPoints(points);
}

TEST(krContour, GoesOnStraightBeyondItsEnds) {
  const ContourPointer contour = krContour::FromPoints({{0, 0}, {0, 0}, {4, 0}, {4, 3}});
  // The repeated start is dropped, which leaves the corners at 0, 4 and 7.
  ASSERT_EQ(contour->GetElements().size(), 3u);
  // 5.5 is 1.5 up the second side. -2 and 9 lie 2 beyond the ends, in the direction of the first
  // and the last side.
  const struct {
    double t;
    PlanePoint point;
  } cases[] = {{-2, {-2, 0}},   {0, {0, 0}}, {1, {1, 0}}, {4, {4, 0}},
               {5.5, {4, 1.5}}, {7, {4, 3}}, {9, {4, 5}}};
  for (const auto& [t, point] : cases) {
    const krContourElement element = contour->FindT(t);
    EXPECT_LT((element.GetPoint() - point).Length(), 1e-12) << t;
    EXPECT_EQ(element.t, t);
  }
  // At a corner the element belongs to the side that begins there, here the one of length 3.
  EXPECT_EQ(contour->FindT(4).inverseLength, 1.0 / 3);
}

TEST(krContour, KeepsRepeatedPointsOnRequest) {
  krContour contour;
  for (const double x : {0, 1, 1, 3}) contour.AddElement({.x = x});
  contour.PrependElement({.x = -1});
  contour.Update(true);
  EXPECT_EQ(contour.GetElements().size(), 5u);
  // The places are 0, 1, 2, 2 and 4 with the repeated point, and 0, 1, 2 and 4 without it. A
  // repeated point adds no length, so 3 is halfway between x = 1 and x = 3 both times.
  EXPECT_EQ(contour.FindT(3).x, 2);
  contour.Update();
  EXPECT_EQ(contour.GetElements().size(), 4u);
  EXPECT_EQ(contour.FindT(3).x, 2);
}

TEST(krContour, FindsPointsBesideACircle) {
  for (const int count : {20, 99, 100, 1000}) {
    const ContourPointer contour = CreateQuarter(50, count);
    for (const double radius : {20.0, 49.9, 50.0, 65.0}) {
      for (const double angle : {0.5, 0.7, 1.1}) {
        const double t = contour->GetTAtPoint(radius * std::cos(angle), radius * std::sin(angle));
        // The place depends on the angle alone, however far the point is from the circle: an angle
        // of 0.5 is 25 along the arc. The slack takes in the chords being shorter than the arc.
        EXPECT_NEAR(t, 50 * angle, 0.06) << count << " " << radius << " " << angle;
      }
    }
    // Points past an end get places on its straight extension.
    EXPECT_LT(contour->GetTAtPoint(50, -5), 0);
    EXPECT_GT(contour->GetTAtPoint(-5, 50), contour->GetLength());
  }
}

TEST(krContour, MeasuresDistancesToItsRight) {
  const cadcam::krTCylCoordSpace<double> space({1, 2, 3}, {0, 0, 1});
  const ContourPointer flat = krContour::FromPoints({{0, 5}, {100, 5}});
  // Seen from the origin of the space, this point has a radius of 50 and a height of 7. The
  // contour runs outwards at a height of 5, so the point is 2 to its left, which counts as
  // negative.
  EXPECT_NEAR(flat->GetSignedDistance(space, {31, 42, 10}), -2, 1e-12);
  EXPECT_NEAR(flat->GetSignedDistance(space, {31, 42, 6}), 2, 1e-12);
  const ContourPointer quarter = CreateQuarter(50, 1000);
  // The quarter runs counter-clockwise, so its right side is the outside and the distance there is
  // positive.
  EXPECT_NEAR(quarter->GetSignedDistance(space, {1 + 40, 2, 3 + 40}), std::hypot(40, 40) - 50, 1e-3);
}

// The end of a coarsely faceted shroud bends inwards, and goes on so past all that lies below the shroud.
TEST(krContour, FindsTheNearestFootInsideABend) {
  // The curve arrives at (100, 80) going straight up, and the hook then turns it towards the axis.
  // Its extension runs on at a height of 80 above many of the points tried.
  for (const double hook : {0.6, 3.0}) {
    std::vector<PlanePoint> points;
    for (int i = 0; i <= 60; ++i) {
      const double angle = std::numbers::pi / 2 * i / 60;
      points.emplace_back(160 - 60 * std::sin(angle), 80 - 65 * std::cos(angle));
    }
    points.emplace_back(100 - hook, 80);
    const ContourPointer shroud = krContour::FromPoints(points);
    for (double x = 20; x <= 155; x += 7.5) {
      for (double y = 10; y <= 120; y += 5) {
        // The nearest distance is found by trying places every 0.5, extensions included.
        double nearest = HUGE_VAL;
        for (double t = -50; t < 250; t += 0.5)
          nearest = std::min(nearest, (shroud->FindT(t).GetPoint() - PlanePoint(x, y)).Length());
        const PlanePoint foot = shroud->FindT(shroud->GetTAtPoint(x, y)).GetPoint();
        // The foot needn't be the very nearest one, but it may not be much farther away: at a
        // nearest distance of 10, less than 14.3 will do.
        EXPECT_LT((foot - PlanePoint(x, y)).Length(), 1.3 * (nearest + 1)) << x << " " << y;
      }
    }
  }
}

TEST(krContour, RefusesToEvaluateNothing) {
  // When nothing is thrown, a default string comes back, which doesn't match the message.
  const auto getMessage = [](const krContour& contour, auto evaluate) {
    try {
      evaluate(contour);
    } catch (const misc::krException& e) {
      return e.GetMessage();
    }
    return misc::krstring();
  };
  const misc::krstring message = L"RotConfSpace::krContour::FindT: Contour is empty";
  EXPECT_EQ(getMessage({}, [](const krContour& contour) { contour.FindT(0); }), message);
  // The search for a place raises the same message, with the name of FindT in it.
  EXPECT_EQ(getMessage({}, [](const krContour& contour) { contour.GetTAtPoint(0, 0); }), message);
}

TEST(krContour, EveryPointIsPartOfItsKey) {
  const auto getKey = [](const ContourPointer& contour) {
    misc::krKeyExtractor key;
    key << RotConfSpace::krCachedContour(contour);
    return key.GetKey();
  };
  const ContourPointer contour = CreateQuarter(50, 20);
  const misc::krstring key = getKey(contour);
  // Another contour with equal points has the same key, so the key hangs on the values and not on
  // the object.
  EXPECT_EQ(getKey(CreateQuarter(50, 20)), key);
  EXPECT_NE(getKey(CreateQuarter(50.0000001, 20)), key);
  // Evaluating a contour must leave its key alone, while boundary points, set below, are part of
  // it.
  contour->FindT(3);
  EXPECT_EQ(getKey(contour), key);
  contour->SetBoundaryPoints(1, 2);
  EXPECT_NE(getKey(contour), key);
}

}  // namespace
