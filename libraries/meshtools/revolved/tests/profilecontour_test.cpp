// Profiles and axes of meshes of revolution.
#include "meshtools/revolved/profilecontour.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"
#include "meshtools/silhouettes/tests/testwheel.h"

namespace {

using meshtools::test::PlanePoint;
using meshtools::test::Point;
using meshtools::test::Wheel;

// The largest distance of a point of the formula from the contour, both ways along it.
double GetError(const RotConfSpace::krContour& contour, const std::function<PlanePoint(double)>& formula) {
  // Measures from the formula to the contour, so a contour that runs on past the end of the
  // formula goes unnoticed here. The callers have to check the ends on their own.
  double error = 0;
  for (int i = 0; i <= 100; ++i) {
    const PlanePoint p = formula(i / 100.0);
    // A point of the formula past an end of the contour gets a t outside 0 and the length. The
    // clamp then measures it to that end.
    const double t = std::clamp(contour.GetTAtPoint(p.x, p.y), 0.0, contour.GetLength());
    error = std::max(error, (contour.FindT(t).GetPoint() - p).Length());
  }
  return error;
}

TEST(ExtractProfileContour, FollowsTheFormula) {
  // The hubs are given as s from 0 to 1, with the radius as x and the height along the axis as y.
  // The conical one runs from (80, 0) at s = 0 to (30, 40) at s = 1.
  const std::pair<const char*, Wheel> cases[] = {
      {"centrifugal", {}},
      {"conical", {.hub = [](double s) { return PlanePoint(80 - 50 * s, 40 * s); }}},
      {"axial", {.hub = [](double s) { return PlanePoint(50, 60 * s); }}},
      {"bulged", {.hub = [](double s) { return PlanePoint(50 + 10 * std::sin(3 * s), 60 * s); }}},
  };
  for (const auto& [name, wheel] : cases) {
    SCOPED_TRACE(name);
    for (const bool seenFromLeft : {false, true}) {
      for (const bool reverse : {false, true}) {
        // The axis has length 2 on purpose: its length must not scale the profile.
        const auto profile = RotConfSpace::ExtractProfileContour(
            {wheel.MakeHub()}, {}, {0, 0, 2}, {.seenFromLeft = seenFromLeft, .reverse = reverse});
        ASSERT_TRUE(profile.Fits(0.01));
        EXPECT_LT(GetError(*profile.contour, wheel.hub), 0.02);
        const PlanePoint start = profile.contour->GetElements().front().GetPoint();
        // The bool becomes s = 0 or s = 1, so a reversed conical profile has to start near (30,
        // 40) instead of (80, 0). GetError gives the same result for both directions and couldn't
        // tell them apart.
        EXPECT_LT((start - wheel.hub(reverse)).Length(), 0.15);
      }
    }
  }
}

// A wheel that leans a little from its axis, and one whose rim waves. Nothing stands out of the profile,
// which tools would cut off.
TEST(ExtractProfileContour, KeepsRimsThatRunOut) {
  for (const double runOut : {0.02, 0.04, 0.09}) {
    // For such small angles this is a turn about the y axis by runOut / 100 in radians: a point at
    // x = 100 moves along z by runOut.
    const auto lean = [&](const Point& p) {
      return Point(p.x + runOut / 100 * p.z, p.y, p.z - runOut / 100 * p.x);
    };
    const auto wave = [&](const Point& p) {
      // The wave is 0 up to radius 90 and grows to its full height runOut at radius 100, with
      // three crests around the axis.
      const double rim = std::max(0.0, std::hypot(p.x, p.y) - 90) / 10;
      return p + Point(0, 0, runOut * rim * std::cos(3 * std::atan2(p.y, p.x)));
    };
    for (const auto& place : std::initializer_list<std::function<Point(const Point&)>>{lean, wave}) {
      const auto hub = Wheel{.place = place}.MakeHub(25);
      const auto profile = RotConfSpace::ExtractProfileContour({hub}, {}, {0, 0, 1});
      const cadcam::krTCylCoordSpace<double> space({0, 0, 0}, {0, 0, 1});
      // Points with a negative distance count for nothing, as the maximum starts at 0. On the
      // positive side 0.001 is allowed, far less than the smallest run-out of 0.02, so a profile
      // through the mean of the rim would fail.
      double highest = 0;
      for (const Point& point : std::as_const(*hub).GetPoints())
        highest = std::max(highest, profile.contour->GetSignedDistance(space, point));
      EXPECT_LT(highest, 0.001) << runOut;
    }
  }
}

// All facets have the same profile but for the rounding, by which their edges cross between the rings.
TEST(ExtractProfileContour, HasNoPointsBetweenTheRings) {
  const Wheel wheel;
  constexpr uint32_t kRings = 40;
  const auto profile = RotConfSpace::ExtractProfileContour({wheel.MakeHub(kRings)}, {}, {0, 0, 1});
  for (const auto& element : profile.contour->GetElements()) {
    double nearest = 1e308;
    // The rings are expected at s = i / 39, the first at 0 and the last at 1. Subtracting 1.0
    // rather than 1 keeps the division from being one of integers, which would give 0 for all but
    // the last ring.
    for (uint32_t i = 0; i < kRings; ++i)
      nearest = std::min(nearest, (wheel.hub(i / (kRings - 1.0)) - element.GetPoint()).Length());
    EXPECT_LT(nearest, 1e-6);
  }
}

TEST(ExtractProfileContour, LeavesOutEndFaces) {
  // A cylinder of radius 30 and length 100 with a short chamfer and the rim of its end face.
  const PlanePoint corners[] = {{29.2, 0}, {30, 0.1}, {30, 50}, {30, 99.9}, {29.2, 100}};
  // 60 steps of pi / 30 make a full turn. The grid is closed around the axis, so the last column
  // isn't repeated at the first one's place.
  const auto mesh = meshtools::test::MakeGrid(5, 60, true, [&](uint32_t i, uint32_t j) {
    return Wheel().GetPoint(corners[i], j * std::numbers::pi / 30);
  });
  const auto profile = RotConfSpace::ExtractProfileContour({mesh}, {}, {0, 0, 1});
  EXPECT_NEAR(profile.contour->GetElements().front().y, 0.1, 1e-9);
  // What is left runs from (30, 0.1) to (30, 99.9). With both chamfers, each 0.806 long, it would
  // be about 101.4.
  EXPECT_NEAR(profile.contour->GetLength(), 99.8, 1e-9);
}

// The edges of the side's facets bend towards the axis, at the rim by 0.03.
TEST(ExtractProfileContour, KeepsTheRimBesideASide) {
  // With 125 points around, the middle of an edge at radius 85 comes nearer to the axis by 85 * (1
  // - cos(pi / 125)) = 0.027.
  constexpr uint32_t kRings = 30, kAround = 125;
  const auto mesh = meshtools::test::MakeGrid(kRings + 1, kAround, true, [&](uint32_t i, uint32_t j) {
    // Ring 0 is the inner edge of the end face at radius 60. The side begins with ring 1, where s
    // is 0 and the point is (85, 0), the rim that is looked for below. In double, ring 0 gives a
    // small negative s, which isn't used, while 0 - 1 in uint32_t would wrap around.
    const double s = (i - 1.0) / (kRings - 1);
    return Wheel().GetPoint(i == 0 ? PlanePoint(60, 0) : PlanePoint(85 + 5 * std::sin(3 * s), 50 * s),
                            j * 2 * std::numbers::pi / kAround);
  });
  for (const bool seenFromLeft : {false, true}) {
    const auto profile =
        RotConfSpace::ExtractProfileContour({mesh}, {}, {0, 0, 1}, {.seenFromLeft = seenFromLeft});
    double nearest = 1e308;
    for (const auto& element : profile.contour->GetElements())
      nearest = std::min(nearest, (element.GetPoint() - PlanePoint(85, 0)).Length());
    EXPECT_LT(nearest, 1e-6) << seenFromLeft;
  }
}

// Between its corners the end face of a hub doesn't reach as far out: tools would cut into the corners.
TEST(ExtractProfileContour, KeepsTheCornerBesideAnEndFace) {
  const PlanePoint corners[] = {{60, 0}, {87, 0}, {87.2, 1}, {88, 20}, {88, 60}};
  // With so few facets the edges at radius 87 pass 87 * (1 - cos(pi / 82)) = 0.064 inside their
  // corners, much more than the 1e-6 by which the profile may miss the corner.
  constexpr int kFacets = 82;
  const auto mesh = meshtools::test::MakeGrid(5, kFacets, true, [&](uint32_t i, uint32_t j) {
    return Wheel().GetPoint(corners[i], j * 2 * std::numbers::pi / kFacets);
  });
  const auto contour = RotConfSpace::ExtractProfileContour({mesh}, {}, {0, 0, 1}).contour;
  double nearest = 1e308;
  for (const auto& element : contour->GetElements())
    nearest = std::min(nearest, (element.GetPoint() - corners[1]).Length());
  EXPECT_LT(nearest, 1e-6);
}

// Past its edge some of the foot behind it is seen. Tools would follow the profile there into the hub.
TEST(ExtractProfileContour, EndsWithACollar) {
  // From the foot at radius 100 the hub narrows to a neck of 21 and widens again to a collar of
  // 24, which hides the neck when looked at from the top.
  const PlanePoint corners[] = {{100, 0}, {60, 10}, {30, 40}, {21, 56}, {24, 57}, {24, 60}};
  const auto mesh = meshtools::test::MakeGrid(std::size(corners), 120, true, [&](uint32_t i, uint32_t j) {
    return Wheel().GetPoint(corners[i], j * std::numbers::pi / 60);
  });
  // The two flags change together, so two of their four combinations are run.
  for (const bool reverse : {false, true}) {
    const auto profile = RotConfSpace::ExtractProfileContour({mesh}, {}, {0, 0, 1},
                                                             {.seenFromLeft = reverse, .reverse = reverse});
    const auto& elements = profile.contour->GetElements();
    // The top of the collar, (24, 60), is the end of the profile as drawn and the start of the
    // reversed one.
    EXPECT_LT(((reverse ? elements.front() : elements.back()).GetPoint() - corners[5]).Length(), 1e-6);
  }
}

TEST(ExtractProfileContour, TellsWhatDoesNotTurn) {
  // A flat wall at x = 20 with y from 0 to 45. At any one height its radius goes from 20 to
  // sqrt(20 * 20 + 45 * 45) = 49.2, so no single profile can fit.
  const auto box = meshtools::test::MakeGrid(
      10, 10, false, [](uint32_t i, uint32_t j) { return Point(20, i * 5.0, j * 10.0); });
  const auto profile = RotConfSpace::ExtractProfileContour({box}, {}, {0, 0, 1});
  // A bad fit still gives a contour: callers have to ask Fits. Without meshes the contour is null,
  // while an axis of length zero raises an exception.
  EXPECT_TRUE(profile.contour);
  EXPECT_FALSE(profile.Fits(0.01));
  EXPECT_FALSE(RotConfSpace::ExtractProfileContour({}, {}, {0, 0, 1}).contour);
  EXPECT_THROW(RotConfSpace::ExtractProfileContour({box}, {}, {}), misc::krException);
}

TEST(ExtractStraightProfile, TouchesTheMeshes) {
  const Wheel wheel = {.hub = [](double s) { return PlanePoint(50 + 10 * std::sin(5 * s), 60 * s); }};
  for (const bool seenFromLeft : {false, true}) {
    const auto contour = RotConfSpace::ExtractStraightProfile({wheel.MakeHub()}, {}, {0, 0, 1},
                                                              {.seenFromLeft = seenFromLeft});
    // Two elements make one straight line. The assertion also guards the two indexes below.
    ASSERT_EQ(contour->GetElements().size(), 2u);
    const PlanePoint start = contour->GetElements()[0].GetPoint(), end = contour->GetElements()[1].GetPoint();
    EXPECT_GT(end.y, start.y);
    double nearest = 1e308;
    for (int i = 0; i <= 1000; ++i) {
      // The cross product with a direction of length 1 is the signed distance from the line,
      // positive on its left.
      const double toLeft = (end - start).Normalized().Cross(wheel.hub(i / 1000.0) - start);
      nearest = std::min(nearest, seenFromLeft ? -toLeft : toLeft);
    }
    // Seen from the left the line lies on the left of the hub, hence the change of sign above. A
    // smallest distance clearly over 0 would be a gap, one clearly below 0 a line that cuts into
    // the hub.
    EXPECT_NEAR(nearest, 0, 0.02);
  }
  EXPECT_FALSE(RotConfSpace::ExtractStraightProfile({}, {}, {0, 0, 1}));
}

TEST(FindCoordinateRotaryAxis, PointsFromTheFootToTheTop) {
  for (int axis = 0; axis < 3; ++axis) {
    for (const double sign : {1.0, -1.0}) {
      // Moves the coordinates around in a cycle: for axis 1, x goes to z, y to x and z to y. The
      // sign turns the top to the other side, and the shift by 7 shows that the wheel's place
      // along the axis doesn't matter.
      const Wheel wheel = {.place = [&](const Point& p) {
        Point placed;
        placed[(axis + 1) % 3] = p.x;
        placed[(axis + 2) % 3] = p.y;
        placed[axis] = sign * (p.z + 7);
        return placed;
      }};
      Point expected;
      expected[axis] = sign;
      const auto found = RotConfSpace::FindCoordinateRotaryAxis({wheel.MakeHub()});
      ASSERT_TRUE(found);
      // Compared without a tolerance: the result must be exactly a coordinate axis of length 1.
      EXPECT_EQ(*found, expected);
    }
  }
  EXPECT_FALSE(RotConfSpace::FindCoordinateRotaryAxis({}));
}

}  // namespace
