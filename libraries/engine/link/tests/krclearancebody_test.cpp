/*
 * Checks the body that keeps rapid moves clear of a part, in the shape of a plane, cylinder or
 * sphere. MakeLinks and MakePart build the input, and GetRoom works out on its own, from the
 * part's known size, how far a point lies outside, so the body is not measured by its own code.
 * The tests move tools out along their axes, join such places by GetWay, and look at the points
 * for collisions and for turns that are too large. GetWay yields just the points between its two
 * ends, so tests that check whole ways add both ends first. Random input has fixed seeds, so a
 * failure can be repeated.
 */
#include "engine/link/krclearancebody.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/shapes/krmeshfactory.h"
#include "mathdef/krangles.h"
#include "params/krtpengineex.h"

namespace {

using Point = CIntersectionPoint::Point;
using Type = krLinkParams::ClearanceType;
using Axis = krLinkParams::ClearanceAxis;

// kIncrement is never handed to the body: it is what the body adds by itself with these links, so
// the expected levels depend on it.
constexpr double kBodyRadius = 3, kIncrement = 10;

// A part 40 long, of radius 20, that stands on z = 5.
std::vector<krClearanceBody::Mesh> MakePart() {
  // The meridian starts and ends on the axis, which gives the turned part closed ends. GetRoom and
  // the cases repeat the numbers 5, 20 and 45, so change them together.
  const cadcam::kr2dPolyLine<double> meridian({{0, 5}, {20, 5}, {20, 45}, {0, 45}});
  return {misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::krMeshFactory::CreateRevolvedMesh(
      measures::krUnitsFactory::Metric, meridian, 0.01, cadcam::krRevolutionAxis::Z))};
}

// One number serves as radius and as plane height, so a case needs no setting of its own for each
// type. The sphere's centre is the middle of the part, (5 + 45) / 2 = 25.
krLinkParams MakeLinks(Type type, double radius) {
  krLinkParams links(measures::krUnitsFactory::Metric);
  links.SetClearanceType(type);
  links.SetClearanceAxis(Axis::AxisZ);
  links.SetClearanceRadius(radius);
  links.SetClearancePlaneHeight(radius);
  links.SetSphereAroundPoint({0, 0, 25});
  return links;
}

struct Case {
  const char* name;
  Type type;
  double asked;  // radius or height
  double level;  // of the body's surface
};
// A size that clears the part stays as asked: the cylinder of 30 is not raised, though 20 + 3 + 10
// is 33. One that is too small gives way to part, tool and increment together: 22 cannot hold 20 +
// 3, so the level becomes 33, and likewise the plane goes from 46 to 58.
const Case kCases[] = {
    {"plane", Type::ClearancePlane, 60, 60},
    {"low plane", Type::ClearancePlane, 46, 45 + kBodyRadius + kIncrement},
    {"cylinder", Type::ClearanceCylinder, 30, 30},
    {"narrow cylinder", Type::ClearanceCylinder, 22, 20 + kBodyRadius + kIncrement},
    {"sphere", Type::ClearanceSphere, 50, 50},
    {"small sphere", Type::ClearanceSphere, 25, std::hypot(20, 20) + kBodyRadius + kIncrement},
};

// How far outside the body a point is.
double GetRoom(const Case& c, const Point& p) {
  if (c.type == Type::ClearancePlane) return p.z - c.level;
  if (c.type == Type::ClearanceSphere) return Distance(p, Point(0, 0, 25)) - c.level;
  const double end = kBodyRadius + kIncrement;
  // The cylinder is closed at z = 58 and z = -8. The largest of the three values is negative only
  // if the point is within the side and both ends. Near an edge it can be less than the true
  // distance, but its sign holds.
  return std::max({std::hypot(p.x, p.y) - c.level, p.z - 45 - end, 5 - end - p.z});
}

// Where the tool gets out on the shortest way along its axis, and stays out until it goes in again. No move
// turns it far: machines would take it another way than the one that is free.
TEST(krClearanceBody, KeepsTheToolOutsideFromCutToCut) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> unit(-1, 1);
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    const krClearanceBody body(MakeLinks(c.type, c.asked), MakePart(), kBodyRadius);
    const auto getFreePoint = [&] {
      // For the plane z stays between 0.5 and 2.5 before scaling, as a tool that points level or
      // down would never reach it.
      const Point direction(unit(random), unit(random),
                            c.type == Type::ClearancePlane ? 1.5 + unit(random) : unit(random));
      CIntersectionPoint point({20 * unit(random), 20 * unit(random), 25 + 20 * unit(random)},
                               CIntersectionPoint::Vector(direction.Normalized()));
      const double distance = body.GetDistance(point);
      point.position += Point(point.toolAxis) * distance;
      EXPECT_NEAR(0, GetRoom(c, point.position), 1e-9);
      // Half way out must still be inside, or the distance found would not be that of the first
      // exit.
      EXPECT_GT(0, GetRoom(c, point.position - Point(point.toolAxis) * (0.5 * distance)));
      return point;
    };
    for (int i = 0; i < 500; ++i) {
      const CIntersectionPoint from = getFreePoint(), to = getFreePoint();
      std::vector<CIntersectionPoint> way = body.GetWay(from, to);
      way.insert(way.begin(), from);
      way.push_back(to);
      double length = 0;
      for (size_t k = 1; k < way.size(); ++k) {
        const Point &a = way[k - 1].position, &b = way[k].position;
        length += Distance(a, b);
        // Points on the surface are not enough, as the straight move between them may cut in: on a
        // radius of 30, a chord over 10 degrees dips about 0.11 inside. The end of a move is left
        // out because it is the start of the next.
        for (double t : {0.0, 0.01, 0.25, 0.5, 0.75, 0.99}) ASSERT_LE(-1e-6, GetRoom(c, a + (b - a) * t));
        ASSERT_NEAR(1, way[k].toolAxis.Length(), 1e-9);
        ASSERT_LE(mathdef::GetAngle3d(Point(way[k - 1].toolAxis), Point(way[k].toolAxis)),
                  10.001 * mathdef::kDegToRad);
      }
      ASSERT_LE(length, 4 * c.level + 120);  // at most half round, and from end to end
    }
  }
}

// Tools that just got out along their axis do, and none of which an upper part gets in again.
TEST(krClearanceBody, KnowsToolsThatHangBackOverThePart) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> unit(-1, 1);
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    const krClearanceBody body(MakeLinks(c.type, c.asked), MakePart(), kBodyRadius);
    const auto getPoint = [&](double size) {
      const Point direction(unit(random), unit(random), unit(random));
      return CIntersectionPoint({size * unit(random), size * unit(random), 25 + size * unit(random)},
                                CIntersectionPoint::Vector(direction.Normalized()));
    };
    int hanging = 0;
    for (int i = 0; i < 2000; ++i) {
      const CIntersectionPoint outside = getPoint(100);
      if (GetRoom(c, outside.position) < 0) continue;
      bool getsIn = false;
      // Walks along the axis in steps of 1. A short graze can slip through between two steps, so
      // only tools seen to get in are held against IsLeadingAway, and the opposite is not asked
      // here.
      for (int way = 1; way < 300; ++way)
        getsIn |= GetRoom(c, outside.position + Point(outside.toolAxis) * way) < 0;
      hanging += getsIn;
      ASSERT_FALSE(getsIn && body.IsLeadingAway(outside));
    }
    // Without enough such tools the check above would pass without testing anything.
    EXPECT_LT(50, hanging);
    for (int i = 0; i < 200; ++i) {
      CIntersectionPoint point = getPoint(20);
      // Nearly level or downward tools have a very long way to the plane or none.
      if (c.type == Type::ClearancePlane && point.toolAxis.z < 0.1) continue;
      // The small extra length keeps rounding from leaving the point just inside.
      point.position += Point(point.toolAxis) * (body.GetDistance(point) + 1e-6);
      ASSERT_TRUE(body.IsLeadingAway(point));
    }
  }
}

TEST(krClearanceBody, TurnsTheToolWithItsWay) {
  krLinkParams links = MakeLinks(Type::ClearanceCylinder, 30);
  links.SetAngleStepForRapidMoves(5);
  const std::vector<CIntersectionPoint> way =
      krClearanceBody(links, MakePart(), kBodyRadius)
          .GetWay({{30, 0, 10}, {1, 0, 0}}, {{-15, 26, 40}, {-0.5, 0.8660254, 0}});
  // At 5 degrees a step that makes 24 moves, with 23 points between the ends.
  ASSERT_EQ(23, way.size());  // 120 degrees
  for (const CIntersectionPoint& point : way) {
    const Point outwards = Point(point.position.x, point.position.y, 0).Normalized();
    EXPECT_LT(0.9999, outwards.Dot(Point(point.toolAxis)));
  }
}

// Across its front, from a tool that leans to one side to one that leans to the other.
TEST(krClearanceBody, TurnsTheToolEvenlyOverThePart) {
  constexpr int kMoves = 12;  // of 10 degrees
  const auto getPlace = [](int i) {
    const double angle = (60 - 10 * i) * mathdef::kDegToRad;
    // At z = 70 the places lie above the plane at 60 and the cylinder's end at 58, so the straight
    // line is free and nothing but the even turn shapes the way. The lean runs from 60 to -60
    // degrees while x goes from 24 to -24.
    return CIntersectionPoint({24 - 4.0 * i, 5, 70}, {std::sin(angle), 0, std::cos(angle)});
  };
  for (const Type type : {Type::ClearancePlane, Type::ClearanceCylinder}) {
    const std::vector<CIntersectionPoint> way =
        krClearanceBody(MakeLinks(type, 60), MakePart(), kBodyRadius).GetWay(getPlace(0), getPlace(kMoves));
    ASSERT_EQ(kMoves - 1, way.size());
    for (int i = 1; i < kMoves; ++i) {
      EXPECT_LT(Distance(getPlace(i).position, way[i - 1].position), 1e-9);
      EXPECT_LT((getPlace(i).toolAxis - way[i - 1].toolAxis).Length(), 1e-9);
    }
  }
}

// Over the front from one side to the other the shortest turn leads through the part's axis.
TEST(krClearanceBody, KeepsTheToolWithinItsLimits) {
  constexpr double kLeast = 10 * mathdef::kDegToRad, kMost = 100 * mathdef::kDegToRad;
  std::mt19937 random(11);
  std::uniform_real_distribution<double> unit(0, 1);
  krClearanceBody body(MakeLinks(Type::ClearanceCylinder, 60), MakePart(), kBodyRadius);
  body.LimitLean({0, 0, 1}, kLeast, kMost);
  const auto getPlace = [&] {
    const double lean = std::lerp(kLeast, kMost, unit(random)), angle = 2 * mathdef::kPi * unit(random);
    const Point axis(std::sin(lean) * std::cos(angle), std::sin(lean) * std::sin(angle), std::cos(lean));
    // Even at a lean of 100 degrees z is about 63, still above the cylinder's end at 58, so the
    // limits and not the body force the detour.
    return CIntersectionPoint(axis * 40 + Point(0, 0, 70), CIntersectionPoint::Vector(axis));
  };
  for (int i = 0; i < 1000; ++i) {
    const CIntersectionPoint from = getPlace(), to = getPlace();
    std::vector<CIntersectionPoint> way = body.GetWay(from, to);
    way.insert(way.begin(), from);
    way.push_back(to);
    for (size_t k = 1; k < way.size(); ++k) {
      const Point axis(way[k].toolAxis), before(way[k - 1].toolAxis);
      const double lean = mathdef::GetAngle3d(axis, Point(0, 0, 1));
      // Two tools that lean 50 degrees to opposite sides would pass through a lean of 0 on the
      // shortest turn, so the way has to go round the axis instead.
      ASSERT_GT(lean, kLeast - 1e-5);
      ASSERT_LT(lean, kMost + 1e-5);
      ASSERT_LE(mathdef::GetAngle3d(before, axis), 10.001 * mathdef::kDegToRad);
    }
  }
}

TEST(krClearanceBody, TurnsTheToolOutwardsOnItsWayOut) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    // The tool leans back over the part's axis, so going out along it would not be the direct way,
    // and it has to turn as it leaves.
    const CIntersectionPoint place({6, 8, 20},
                                   CIntersectionPoint::Vector(Point(-0.8, -0.1, 0.6).Normalized()));
    const std::vector<CIntersectionPoint> way =
        krClearanceBody(MakeLinks(c.type, c.asked), MakePart(), kBodyRadius).GetWayOut(place);
    // Unlike GetWay, GetWayOut includes both the place itself and the point on the surface.
    EXPECT_EQ(place.position, way.front().position);
    EXPECT_LT((way.front().toolAxis - place.toolAxis).Length(), 1e-12);
    EXPECT_NEAR(0, GetRoom(c, way.back().position), 1e-9);
    const Point line = (way.back().position - place.position).Normalized();
    // The expected line is the surface's normal through the place: straight up, away from the
    // sphere's centre, where (6, 8, 20) less (0, 0, 25) gives (6, 8, -5), or square to the
    // cylinder's axis.
    const double outwards = c.type == Type::ClearancePlane    ? line.z
                            : c.type == Type::ClearanceSphere ? line.Dot(Point(6, 8, -5).Normalized())
                                                              : line.Dot(Point(0.6, 0.8, 0));
    EXPECT_NEAR(1, outwards, 1e-9);
    EXPECT_NEAR(1, line.Dot(Point(way.back().toolAxis)), 1e-9);
    for (size_t i = 1; i < way.size(); ++i)
      EXPECT_GT(way[i].toolAxis.Dot(way[i - 1].toolAxis), std::cos(10.001 * mathdef::kDegToRad));
  }
}

TEST(krClearanceBody, RefusesWhatHasNoWayOut) {
  const krLinkParams plane = MakeLinks(Type::ClearancePlane, 60);
  // A level tool never meets the plane.
  EXPECT_THROW(krClearanceBody(plane, {}, 0).GetDistance({{0, 0, 10}, {1, 0, 0}}), krTpengineEx);
  const krLinkParams cylinder = MakeLinks(Type::ClearanceCylinder, 60);
  // Without a part the cylinder has no ends, so a tool along its axis never leaves it. With the
  // part it ends at 45 + 3 + 10 = 58, which is 48 from z = 10.
  EXPECT_THROW(krClearanceBody(cylinder, {}, 0).GetDistance({{0, 0, 10}, {0, 0, 1}}), krTpengineEx);
  EXPECT_EQ(48, krClearanceBody(cylinder, MakePart(), kBodyRadius).GetDistance({{0, 0, 10}, {0, 0, 1}}));
  // Types and axes that the body cannot take are refused when it is built, before any distance is
  // asked for.
  EXPECT_THROW(krClearanceBody(MakeLinks(Type::ClearanceAutomatic, 60), {}, 0), krTpengineEx);
  krLinkParams rotary = cylinder;
  rotary.SetClearanceAxis(Axis::RotaryAxis);
  EXPECT_THROW(krClearanceBody(rotary, {}, 0), krTpengineEx);
}

}  // namespace
