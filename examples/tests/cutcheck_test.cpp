/*
 * Tests the cut checker against shapes whose results can be worked out by hand. The first test
 * compares the stretches that single lines have inside a mill with a count of sample points. The
 * next two mill a grooved shaft along a generated path, first correctly and then with a path or
 * mill altered to cause one kind of damage, and read the report's lengths and needles. The last
 * builds a toolpath tree, turns it into positions, checks these and draws them, so it covers the
 * way from the library's path to the SVG text.
 */
#include "examples/cutcheck.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "cadcam/shapes/krmeshfactory.h"
#include "examples/drawtoolpath.h"
#include "examples/shaft.h"

namespace {

using cutcheck::Point;
using cutcheck::Position;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

// A ball mill is a sphere with a cylinder on top.
TEST(CutCheck, StretchesInAMillAreThoseOfItsShape) {
  // A corner radius of half the diameter leaves no flat end, which makes the mill a ball.
  const cutcheck::Tool ball = cutcheck::MakeTool({.diameter = 10, .fluteLength = 20, .cornerRadius = 5});
  // The fixed seed gives the same 300 needles on every run, so the round printed with a failure
  // can be repeated.
  std::mt19937 random(3);
  const auto number = [&] { return static_cast<double>(random() % 20001) / 1000 - 10; };
  // Below z = 5 the distance is taken to the ball's centre, above it to the axis. So (3, 0, 1) is
  // inside at a distance of 5, (4, 0, 1) is outside at 5.66, and (4, 0, 10) is inside at 4.
  const auto isInside = [](const Point& p) {
    return p.z <= 20 && (p - Point(0, 0, std::max(p.z, 5.0))).Length() <= 5;
  };
  for (int round = 0; round < 300; ++round) {
    const cutcheck::Needle needle{{number(), number(), number() + 8},
                                  Point(number(), number(), number()).Normalized()};
    const cutcheck::detail_::Line line(needle, {{0, 0, 0}, {0, 0, 1}});
    double length = 0, expected = 0;
    for (const auto& disc : ball) {
      const auto stretch = cutcheck::detail_::GetStretch(line, disc, 0, 0);
      // A disc that the line misses may give high below low; it must count as 0 and not shorten
      // the sum.
      length += std::max(0.0, stretch.high - stretch.low);
    }
    // Samples run 40 to both sides of the base. The farthest point of the mill is less than 30
    // from any base drawn above, so no part of the stretch is missed.
    for (int i = -20000; i < 20000; ++i) {
      if (isInside(needle.base + needle.normal * (i * 0.002))) expected += 0.002;
    }
    EXPECT_NEAR(length, expected, 0.15) << round;
  }
}

cadcam::krTMesh<double> Revolve(const cadcam::kr2dPolyLine<double>& profile) {
  return cadcam::krMeshFactory::CreateRevolvedMesh(kMetric, profile, 0.002, cadcam::krRevolutionAxis::X);
}

// A shaft of radius 21 with a groove of radius 12 from x = 40 to 70.
const cadcam::krTMesh<double>& GetShaft() {
  static const auto shaft = Revolve({{0, 21}, {40, 21}, {40, 12}, {70, 12}, {70, 21}, {100, 21}});
  return shaft;
}

// Mills the groove in rings at four radii, 0.5 away from the walls. Links pass at the given radius.
std::vector<Position> MakePath(double lowest, double linkRadius) {
  std::vector<Position> path;
  const auto add = [&](double x, double radius, double degrees, bool isLink) {
    const double a = degrees * std::numbers::pi / 180;
    // The mill stands radially on the shaft, with its tip at the given radius and its axis
    // pointing outwards.
    const Point axis(0, std::cos(a), std::sin(a));
    path.push_back({Point(x, 0, 0) + axis * radius, axis, isLink});
  };
  // From the outside in: a lowest radius of 14 gives rings at 20, 18, 16 and 14.
  for (int level = 3; level >= 0; --level) {
    const double radius = lowest + 2 * level;
    add(45.5, linkRadius, 0, true);
    // Six rings. With a mill radius of 5 the first reaches x = 40.5 and the last 69.5, hence the
    // 0.5 left at the walls at 40 and 70.
    for (double x = 45.5; x <= 64.5; x += 3.8) {
      for (int degrees = 0; degrees <= 360; ++degrees) add(x, radius, degrees, false);
    }
    add(64.5, linkRadius, 0, true);
  }
  return path;
}

constexpr cutcheck::Mill kMill{
    .diameter = 10, .fluteLength = 30, .shankLength = 40, .holderLength = 70, .holderDiameter = 30};

cutcheck::Report CheckShaft(const std::vector<Position>& path, const cutcheck::Mill& mill = kMill) {
  return cutcheck::Check(GetShaft(), Revolve({{0, 21}, {100, 21}}), cutcheck::MakeTool(mill), path,
                         {.spacing = 1.5});
}

TEST(CutCheck, MeasuresWhatIsLeft) {
  const cutcheck::Report report = CheckShaft(MakePath(14, 26));
  EXPECT_LT(report.gouge.length, 0.001);
  // The rings lie 2 apart, so no cut takes more than that; the first takes just 1 from the bar of
  // radius 21.
  EXPECT_NEAR(report.bite.length, 2, 0.05);
  EXPECT_LT(report.linkCut.length, 0.001);
  EXPECT_EQ(report.shank.length, 0);
  EXPECT_EQ(report.holder.length, 0);
  int floor = 0, walls = 0, untouched = 0;
  for (const auto& needle : report.needles) {
    const auto& [x, y, z] = needle.base;
    const double radius = std::hypot(y, z);
    // Leaves out the shaft's end faces at x = 0 and 100, and the foot of the walls, which the
    // lowest ring at 14 doesn't reach.
    if (std::abs(needle.normal.x) > 0.9 && x > 1 && x < 99 && radius > 14.1) {
      EXPECT_NEAR(needle.GetLeft(), 0.5, 0.05);
      ++walls;
    } else if (radius < 12.1 && x > 41 && x < 69) {
      EXPECT_NEAR(needle.GetLeft(), 2, 0.02);
      ++floor;
    } else if (radius > 20.9) {
      EXPECT_LT(needle.GetLeft(), 0.005);
      ++untouched;
    }
  }
  // Without enough needles in each group the expectations in the loop could pass by never being
  // run.
  EXPECT_GT(std::min({floor, walls, untouched}), 400);
}

TEST(CutCheck, FindsWhatIsWrong) {
  const cutcheck::Report deep = CheckShaft(MakePath(11.4, 26));
  // The floor has a radius of 12 and the tip goes down to 11.4.
  EXPECT_NEAR(deep.gouge.length, 0.6, 0.01);
  EXPECT_NEAR(std::hypot(deep.gouge.place.y, deep.gouge.place.z), 12, 0.01);

  // A link that sinks into the wall, which has a needle of 2.5 there.
  std::vector<Position> path = MakePath(14, 26);
  // The tip is at radius 20 under a surface of radius 21, so this link also gouges the part by 1.
  path.push_back({{75, 20, 0}, {0, 1, 0}, true});
  const cutcheck::Report link = CheckShaft(path);
  EXPECT_EQ(link.linkCut.position, path.size() - 1);
  EXPECT_NEAR(link.linkCut.length, 2.5, 0.01);
  EXPECT_NEAR(link.gouge.length, 1, 0.05);

  // Flutes of 1 are shorter than the step of 2 between rings, so the shank meets stock.
  const cutcheck::Report dull =
      CheckShaft(MakePath(14, 26), {.diameter = 10, .fluteLength = 1, .shankLength = 40});
  EXPECT_GT(dull.shank.length, 1);
  // A holder that starts 5 above the tip comes down to radius 19 at the lowest ring; being wider
  // than the groove, it overlaps the shaft of radius 21 by about 2.
  const cutcheck::Report stubby = CheckShaft(
      MakePath(14, 26), {.diameter = 10, .fluteLength = 5, .holderLength = 30, .holderDiameter = 30});
  EXPECT_GT(stubby.holder.length, 1.5);
  EXPECT_EQ(stubby.shank.length, 0);
}

TEST(DrawToolpath, ShowsCutsAndLinks) {
  cadcam::krToolPath path(kMetric);
  int i = 0;
  const auto addSection = [&](cadcam::krTPSection* section, double radius) {
    // The counter lives outside the lambda, so the second section goes on in x and angle where the
    // first ended: moves 0 to 89, then 90 to 179.
    for (const int end = i + 90; i < end; ++i) {
      const mathdef::krTVector3<double> axis(0, std::cos(i * 0.1), std::sin(i * 0.1));
      section->AddMove(misc::MakeAutoPointer<cadcam::kr5axMove>(
          cadcam::krCNCMove(Point(axis * radius) + Point(38 + i * 0.05, 0, 0), axis, 0, false, 0, 0), Point(),
          mathdef::krTVector3<double>(), 0, false));
    }
    path.GetChildren().back()->GetChildren().back()->GetChildren().emplace_back(section);
  };
  path.GetChildren().push_back(misc::MakeAutoPointer<cadcam::krTPPass>());
  path.GetChildren().back()->GetChildren().push_back(misc::MakeAutoPointer<cadcam::krTPSlice>());
  // The link at 32 clears the stock's radius of 30; the contour at 15 stays 1 above the floor of
  // the part's groove.
  addSection(new cadcam::krTPLink, 32);
  addSection(new cadcam::krTPContour, 15);

  const auto positions = cutcheck::GetPositions(path);
  // Has to stop the test on failure, since the next line indexes positions 89 and 90.
  ASSERT_EQ(positions.size(), 180);
  EXPECT_TRUE(positions[89].isLink && !positions[90].isLink);
  const auto part = shaft::MakePart(), stock = shaft::MakeStock();
  const cutcheck::Tool tool = cutcheck::MakeTool(kMill);
  const cutcheck::Report report = cutcheck::Check(*part, *stock, tool, positions);
  EXPECT_LT(report.gouge.length, 0.01);
  EXPECT_EQ(report.linkCut.length, 0);
  std::ostringstream svg;
  drawtoolpath::Draw(svg, *part, tool, positions, report);
  for (const char* text : {"crimson", "royalblue", "orange", "gold"}) {
    EXPECT_NE(svg.str().find(text), std::string::npos) << text;
  }
  EXPECT_EQ(svg.str().find("nan"), std::string::npos);
}

}  // namespace
