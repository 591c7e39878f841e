/*
 * Checks how profile contours are offset, joined, extended and morphed, and how virtual contours
 * combine these steps. Many results are judged by their distance to the contours they came from,
 * measured with GetDistance, so that the tests don't depend on where the points of a result lie.
 * Sides matter throughout: right is meant in the direction of travel, and it's where positive
 * offsets go and what a top contour keeps.
 */
#include "meshtools/revolved/krcontourutilities.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "meshtools/revolved/krvirtualcontour.h"
#include "misc/krexception.h"

namespace {

using namespace RotConfSpace;
using PlanePoint = krContour::Point;
using Contour = krContourUtilities::Contour;
using Utilities = krContourUtilities;

// The hub of a wheel, from its trailing to its leading end, and the tips of its blades.
Contour MakeProfile(double radiusLoss, double height, double from = 0, double to = 90) {
  // A quarter of an ellipse when the angles are left as they are. It starts at a radius of 100
  // going inwards and ends at a height of 60 going up: the hub runs from (100, 0) to (20, 60), and
  // the tips from (100, 8) to (55, 60).
  std::vector<PlanePoint> points;
  for (int i = 0; i <= 60; ++i) {
    const double a = (from + (to - from) * i / 60) * std::numbers::pi / 180;
    points.push_back({100 - radiusLoss * std::sin(a), 60 - height * std::cos(a)});
  }
  return krContour::FromPoints(points);
}
Contour MakeHub() {
  return MakeProfile(80, 60);
}
Contour MakeTips() {
  return MakeProfile(45, 52);
}

// Measures to the sides themselves and not to their extensions, unlike a search by GetTAtPoint.
// The contour mustn't repeat points, as each side's squared length is a divisor. With fewer than
// two elements the result stays at 1e9.
double GetDistance(const PlanePoint& p, const krContour& contour) {
  double distance = 1e9;
  const auto& elements = contour.GetElements();
  for (size_t i = 1; i < elements.size(); ++i) {
    const PlanePoint a = elements[i - 1].GetPoint(), way = elements[i].GetPoint() - a;
    const double f = std::clamp((p - a).Dot(way) / way.SquaredLength(), 0.0, 1.0);
    distance = std::min(distance, cadcam::Distance(p, a + way * f));
  }
  return distance;
}

TEST(krContourUtilities, OffsetsKeepTheirDistanceAndEndBesideTheProfile) {
  const Contour hub = MakeHub();
  // Negative distances go to the left of the profile.
  for (const double distance : {-15.0, -0.5, 0.5, 5.0, 30.0}) {
    const Contour offset = Utilities::OffsetContour(hub, distance, 0.01);
    ASSERT_TRUE(offset);
    for (const krContourElement& element : offset->GetElements())
      EXPECT_NEAR(GetDistance(element.GetPoint(), *hub), std::abs(distance), 0.02);
    const krContourElement ends[] = {offset->GetElements().front(), offset->GetElements().back()};
    // The hub starts inwards, so its right side is above it there. At its other end it goes up,
    // and its right side is outwards.
    EXPECT_LT(cadcam::Distance(ends[0].GetPoint(), {100, distance}), 0.03 * std::abs(distance)) << distance;
    EXPECT_LT(cadcam::Distance(ends[1].GetPoint(), {20 + distance, 60}), 0.03 * std::abs(distance))
        << distance;
  }
}

TEST(krContourUtilities, OffsetsThatFallToPiecesRaise) {
  // A cavity with a narrow neck to the right of the profile.
  const Contour cavity = krContour::FromPoints(
      {{0, 0}, {10, 0}, {10, 1}, {4, 1}, {4, 12}, {18, 12}, {18, 1}, {12, 1}, {12, 0}, {22, 0}});
  // The neck is 2 wide. An offset of 0.5 still passes through it, while 1.5 from both sides closes
  // it and cuts the inside of the cavity off from the rest.
  EXPECT_TRUE(Utilities::OffsetContour(cavity, 0.5, 0.01));
  EXPECT_THROW(Utilities::OffsetContour(cavity, 1.5, 0.01), misc::krException);
  // An empty contour and a null pointer give null instead of raising.
  EXPECT_FALSE(Utilities::OffsetContour(krContour::FromPoints({}), 1, 0.01));
  EXPECT_FALSE(Utilities::OffsetContour({}, 1, 0.01));
}

TEST(krContourUtilities, TheTopIsWhatLiesToTheRight) {
  // This contour runs towards greater x, so its right side is below, and the top is the lower of
  // both contours.
  const Contour level = krContour::FromPoints({{0, 0}, {5, 0}, {10, 0}});
  const auto line = [](double from, double to) {
    return krContour::FromPoints({{0, from}, {5, (from + to) / 2}, {10, to}});
  };
  // Boundary points are expected wherever a part of the first contour is left in the top. The line
  // from 3 to -5 falls by 0.8 for each step in x and so crosses zero at 3.75. The short contour
  // from (8, -1) meets the level only when it's extended backwards with its slope of -0.2, at x =
  // 3.
  const struct {
    const char* name;
    Contour second;
    std::vector<PlanePoint> top;
    bool hasBoundary;
  } cases[] = {
      {"left of it", line(3, 3), {{0, 0}, {5, 0}, {10, 0}}, true},
      {"right of it", line(-3, -3), {{0, -3}, {5, -3}, {10, -3}}, false},
      {"goes to the right", line(3, -5), {{0, 0}, {3.75, 0}, {5, -1}, {10, -5}}, true},
      {"goes to the right far from its own end",
       krContour::FromPoints({{8, -1}, {9, -1.2}}),
       {{0, 0}, {3, 0}, {8, -1}, {9, -1.2}},
       true},
      {"goes to the left", line(-3, 5), {{0, -3}, {3.75, 0}, {5, 0}, {10, 0}}, true},
      {"a point left of it", krContour::FromPoints({{5, 3}}), {{0, 0}, {5, 0}, {10, 0}}, true},
  };
  for (const auto& c : cases) {
    const Contour top = Utilities::TopContour(level, c.second);
    ASSERT_EQ(top->GetElements().size(), c.top.size()) << c.name;
    for (size_t i = 0; i < c.top.size(); ++i)
      EXPECT_LT(cadcam::Distance(top->GetElements()[i].GetPoint(), c.top[i]), 1e-3) << c.name;
    EXPECT_EQ(top->HasBoundaryPoints(), c.hasBoundary) << c.name;
  }
  const Contour crossed = Utilities::TopContour(level, cases[2].second);
  // The second boundary point is where the top leaves the first contour.
  EXPECT_LT(cadcam::Distance(crossed->GetSecondBoundaryPoint(), {3.75, 0}), 1e-3);
  const Contour empty = krContour::FromPoints({});
  // Unlike an offset, a top can't be made from an empty contour on either side.
  EXPECT_THROW(Utilities::TopContour(level, empty), misc::krException);
  EXPECT_THROW(Utilities::TopContour(empty, level), misc::krException);
}

// A hub with the side of its disc, and the tips of its blades moved down so far that they pass below the rim.
TEST(krContourUtilities, TopsKeepTheRimOfTheHub) {
  const std::vector<PlanePoint> hub{{90.778, -5.447}, {90.778, 0},     {89.055, 0.021}, {87.333, 0.084},
                                    {85.614, 0.188},  {83.899, 0.334}, {82.188, 0.522}, {80.483, 0.751},
                                    {78.786, 1.022},  {77.097, 1.333}, {75.418, 1.686}, {73.75, 2.079}};
  for (const double depth : {0.0, 5.0, 9.0, 14.0, 20.0}) {
    const Contour tips = krContour::FromPoints({{82.356, -1.271 - depth},
                                                {80.603, -0.906 - depth},
                                                {77.081, 0.045 - depth},
                                                {73.614, 1.287 - depth}});
    const Contour top = Utilities::TopContour(krContour::FromPoints(hub), tips);
    // The lower end of the disc's side, at index 0, is left open. From the rim at index 1 onwards,
    // each point of the hub has to be on the top.
    for (size_t i = 1; i < hub.size(); ++i) EXPECT_LT(GetDistance(hub[i], *top), 1e-3) << depth << " " << i;
  }
}

// The contours cross beyond all their ends.
TEST(krContourUtilities, TopsDontDependOnUnits) {
  const auto getLength = [](double unit) {
    const Contour level = krContour::FromPoints({{0, 0}, {10 * unit, 0}});
    // Extended at its slopes of 0.35, the roof reaches the level at about -1.7 and 11.7, outside
    // the ends of both contours.
    const Contour roof =
        krContour::FromPoints({{4 * unit, -2 * unit}, {5 * unit, -2.35 * unit}, {6 * unit, -2 * unit}});
    return Utilities::TopContour(level, roof)->GetLength() / unit;
  };
  // The same shape is built at two scales, and the lengths are brought back to one unit, so a
  // fixed length used as a limit would show up as a difference.
  EXPECT_NEAR(getLength(1 / 25.4), getLength(1), 1e-6);
}

TEST(krContourUtilities, ContoursEndBesideEachOther) {
  const Contour a = krContour::FromPoints({{0, 0}, {10, 0}}), b = krContour::FromPoints({{2, 3}, {14, 3}});
  // Both contours are changed in place. The first gets longer at its end and the second at its
  // start, until both reach from 0 to 14.
  Utilities::ExtendToCommonEnds(*a, *b);
  const auto expectEnds = [](const krContour& contour, const PlanePoint& start, const PlanePoint& end) {
    EXPECT_LT(cadcam::Distance(contour.GetElements().front().GetPoint(), start), 1e-12);
    EXPECT_LT(cadcam::Distance(contour.GetElements().back().GetPoint(), end), 1e-12);
  };
  expectEnds(*a, {0, 0}, {14, 0});
  expectEnds(*b, {0, 3}, {14, 3});
}

TEST(krContourUtilities, MorphsLieBetweenBothContours) {
  const Contour hub = MakeHub(), tips = MakeTips();
  for (const double weight : {0.0, 0.25, 0.5, 1.0}) {
    const Contour middle = Utilities::MorphContours(hub, tips, weight);
    ASSERT_GT(middle->GetElements().size(), 50);
    for (const krContourElement& element : middle->GetElements()) {
      const double toHub = GetDistance(element.GetPoint(), *hub),
                   toTips = GetDistance(element.GetPoint(), *tips);
      // The share of the way from the hub to the tips has to equal the weight: 0 gives the hub and
      // 1 the tips. The two contours don't touch, so the sum can't be zero.
      EXPECT_NEAR(toHub / (toHub + toTips), weight, 0.03);
    }
  }
  // Also where one of them has to be matched with a single point of the other.
  const Contour bent = krContour::FromPoints({{0, 0}, {10, 0}, {10, 1}});
  const Contour shifted = krContour::FromPoints({{0, 5}, {0.5, 5}, {1, 5}, {1, -20}});
  const Contour between = Utilities::MorphContours(bent, shifted, 0.5);
  // Only finite coordinates are asked for here, not a certain shape.
  for (const krContourElement& element : between->GetElements())
    EXPECT_TRUE(std::isfinite(element.x) && std::isfinite(element.y));
}

TEST(krContourUtilities, MorphsDontHangOnRoundingWhereContoursMeet) {
  const Contour tips = krContour::FromPoints({{0, 0}, {2, 8}, {10, 8}, {20, 8}});
  const auto morph = [&](double gap) {
    return Utilities::MorphContours(krContour::FromPoints({{gap, 0}, {5, 0}, {10, 0}, {20, 0}}), tips, 0.5);
  };
  // In the first case both contours start at the same point, in the second they miss each other by
  // a rounding error. The results have to agree all the same.
  const Contour exact = morph(0), rounded = morph(1e-14);
  for (const krContourElement& element : rounded->GetElements())
    EXPECT_LT(GetDistance(element.GetPoint(), *exact), 1e-9);
}

TEST(krContourUtilities, MorphsDontHangOnPointsWithinStraightWays) {
  const Contour hub = MakeHub(), tips = MakeTips();
  std::vector<PlanePoint> points;
  for (const krContourElement& element : hub->GetElements()) {
    const PlanePoint point = element.GetPoint();
    // Adds a point 30 percent along a side, first as the fourth point and then at every seventh
    // place. It lies on the straight line between its neighbours, so the shape stays the same.
    if (points.size() % 7 == 3) points.push_back(points.back() + (point - points.back()) * 0.3);
    points.push_back(point);
  }
  const Contour plain = Utilities::MorphContours(hub, tips, 0.5);
  const Contour morph = Utilities::MorphContours(krContour::FromPoints(points), tips, 0.5);
  for (const krContourElement& element : morph->GetElements())
    EXPECT_LT(GetDistance(element.GetPoint(), *plain), 1e-9);
}

TEST(krVirtualContour, PutsOffsetsTogether) {
  using Virtual = krVirtualContour;
  const auto hub = Virtual::CreateReal(MakeHub()), tips = Virtual::CreateReal(MakeTips());
  const auto two = Virtual::CreateOffset(hub, 2);
  // An offset this small makes no new contour, and the very same object comes back.
  EXPECT_EQ(Virtual::CreateOffset(two, 5e-13).Get(), two.Get());
  // Offsets of an offset are added up: 2 and 3 become a single one, while 2 and -2 cancel and
  // leave none.
  EXPECT_EQ(Virtual::CreateOffset(two, 3)->GetOffsetDepth(), 1);
  EXPECT_EQ(Virtual::CreateOffset(two, -2)->GetOffsetDepth(), 0);
  // A weight this close to 1 gives the second contour itself.
  EXPECT_EQ(Virtual::CreateMorph(hub, tips, 1 - 1e-13).Get(), tips.Get());
  const auto morph = Virtual::CreateMorph(two, Virtual::CreateTop(two, tips), 0.5);
  // The morph is made from a contour that is already an offset, and yet the depth stays at 1, so
  // the further offset isn't stacked on the first.
  EXPECT_EQ(morph->Offset(1)->GetOffsetDepth(), 1);

  // Halfway between the tips and 2 above the hub, and 1 more.
  const Contour contour = morph->Offset(1)->GetContour(0.01);
  const krContourElement middle = contour->FindT(contour->GetLength() / 2);
  const double toHub = GetDistance(middle.GetPoint(), *MakeHub()),
               toTips = GetDistance(middle.GetPoint(), *MakeTips());
  // With d as the gap between the tips and the contour 2 above the hub, the distance to the hub is
  // 2 + d / 2 + 1 and that to the tips d / 2 - 1. Both sides therefore come to d / 2.
  EXPECT_NEAR(toHub - 3, toTips + 1, 0.2);
  // A real contour keeps its 61 points even with a coarse tolerance.
  EXPECT_EQ(hub->GetContour(1)->GetElements().size(), 61);
}

}  // namespace
