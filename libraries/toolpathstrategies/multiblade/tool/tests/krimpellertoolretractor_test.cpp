#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"

#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/tools/krmills.h"
#include "collision/checking/krtoolmanager.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "params/krimpellerparams.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

// The hub has a thin nose above a wide foot. A tool that leans across the nose would pass it and go on to the
// foot.
TEST(krImpellerToolRetractor, FlatTipsStayWhereTheirBallStands) {
  constexpr double kNose = 5, kDisc = 6, kCorner = 1, kBall = kDisc + kCorner, kTolerance = 0.01,
                   kAbove = 0.5;
  krWheel wheel;
  wheel.hubContour = krContour::FromPoints({{100, 0}, {kNose, 5}, {kNose, 60}});
  wheel.topContour = krContour::FromPoints({{100, 80}, {60, 80}});
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  wheel.space = space;
  const krImpellerLayerInfo info;
  const auto contours = misc::MakeAutoPointer<krContourCreator>(
      krImpellerParams(measures::krUnitsFactory::Units::Metric), wheel, info, kBall, kTolerance);
  krImpellerToolRetractor retractor(info, contours, *space, kDisc, kCorner, kTolerance);
  for (const double degrees : {0, 30, 75, 85}) {
    const double lean = degrees * mathdef::kDegToRad;
    const Point axis = Point(std::cos(lean), std::sin(lean), 0.4 * std::sin(lean)).Normalized();
    const Point place = Point(kNose + kBall + kAbove, 0, 30) - axis * kCorner;
    cc::krStaticPos tool(place, axis, {0, 0, 1});
    retractor.Retract(0, tool);
    EXPECT_LT(Distance(tool.point, place), 2 * kBall) << degrees;
  }
}

constexpr double kHub = 40, kBallRadius = 6, kHubTolerance = 0.01;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

// On a round hub, beside whose walls an end mill stands.
struct RoundHub {
  krImpellerToolRetractor MakeRetractor() const {
    krWheel wheel;
    wheel.space = space;
    wheel.hubContour = krContour::FromPoints({{100, 0}, {kHub, 5}, {kHub, 100}});
    wheel.topContour = krContour::FromPoints({{100, 120}, {90, 120}});
    const auto contours = misc::MakeAutoPointer<krContourCreator>(krImpellerParams(kMetric), wheel, info,
                                                                  kBallRadius, kHubTolerance);
    return {info, contours, *space, kBallRadius, 0, kHubTolerance};
  }

  krImpellerLayerInfo info;
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space =
      misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
};

// Below a shroud the mill lies on its side, or leans below the layer's tangent, and its ball is a hair too
// deep.
TEST(krImpellerToolRetractor, LyingToolsDontSlideAcrossTheWheel) {
  const RoundHub hub;
  krImpellerToolRetractor retractor = hub.MakeRetractor();
  for (const double rise : {-0.15, -0.01, -0.001, 0.0, 0.001}) {
    const Point place(kHub + kBallRadius * std::sqrt(1 - rise * rise) - kHubTolerance, 0, 30);
    cc::krStaticPos tool(place, Point(rise, 0.5, 0.86).Normalized(), {1, 0, 0});
    retractor.Retract(0, tool);
    EXPECT_LT(Distance(tool.point, place), 0.1) << rise;
  }
}

// Its ball stands on the hub, and the mill rises a little along that: the rim reaches below the ball.
TEST(krImpellerToolRetractor, LyingToolsLiftTheirRimOutOfTheHub) {
  const RoundHub hub;
  krImpellerToolRetractor retractor = hub.MakeRetractor();
  for (const double rise : {0.001, 0.005, 0.02, 0.05, 0.08, 0.15}) {
    const Point axis(rise, 0, std::sqrt(1 - rise * rise));
    cc::krStaticPos tool(Point(kHub + kBallRadius, 0, 30) - axis * kBallRadius, axis, {0, 1, 0});
    retractor.Retract(0, tool);
    EXPECT_NEAR(tool.point.x - kBallRadius * axis.z, kHub, 1.1 * kHubTolerance) << rise;
  }
}

// A wall of a channel leans a little over a round hub, and the mill leans along with it. Beside the wall it
// stands on the hub everywhere: what it grazes there mustn't send it up the wall.
TEST(krImpellerToolRetractor, FlatTipsStandBesideWalls) {
  constexpr double kInside = 0.3;
  const RoundHub hub;
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = parts.checkShoulder = true;
  cc::krToolManager manager(kHubTolerance);
  manager.SetTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
                      kMetric, 2 * kBallRadius, 30, 40, cadcam::CreateCylindricalHolder(30, 40, kMetric),
                      cadcam::krArborDefinition(kMetric)}),
                  parts, kMetric, false);
  for (const double degrees : {-4, -1, 1, 4}) {
    // The wall rises from the hub at y = 0; where it leans over the hub, there is more of it above.
    const double lean = degrees * mathdef::kDegToRad;
    const Point up(std::cos(lean), std::sin(lean), 0);
    cadcam::krTriangleCollector<double> triangles(1e-9);
    const Point low = up * (kHub - 5), high = up * (kHub + 25), along(0, 0, 100);
    triangles.AddTriangle(low, high, high + along);
    triangles.AddTriangle(low, high + along, low + along);
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
    mesh->Assign(triangles);
    krImpellerToolRetractor retractor = hub.MakeRetractor();
    const auto wall = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{mesh});
    retractor.AddSurface({wall, manager.GetCollTool({})}, true);
    for (double height = 30; height < 70; height += 1.7) {
      const Point beside(-std::sin(lean), std::cos(lean), 0);
      const Point place = up * (kHub + 0.5) + beside * (kBallRadius - kInside) + Point(0, 0, height);
      cc::krStaticPos tool(place, (up + Point(0, 0, 0.001 * (height - 50))).Normalized(), {0, 0, 1});
      retractor.RetractAside(0, true, tool);
      EXPECT_LT(Distance(tool.point, place), 1.5) << degrees << " degrees, " << height;
    }
  }
}

// Off a wall that its flat tip grazes, the tool goes aside. Where its holder has no room there, it goes up.
TEST(krImpellerToolRetractor, HoldersKeepToolsFromGoingOffWalls) {
  constexpr double kInside = 0.3, kHolderRadius = 15;
  const RoundHub hub;
  const auto makeTool = [&](bool isBody) {
    cc::krCollOpPartsParams parts;
    parts.checkCuttingPart = parts.checkTip = parts.checkShoulder = !isBody;
    parts.checkHolder = isBody;
    cc::krToolManager manager(kHubTolerance);
    manager.SetTool(
        misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
            kMetric, 2 * kBallRadius, 30, 40, cadcam::CreateCylindricalHolder(2 * kHolderRadius, 40, kMetric),
            cadcam::CreateCylindricalArbor(2 * kBallRadius, 5, kMetric)}),
        parts, kMetric, false);
    return manager.GetCollTool({});
  };
  // Across the y axis, as high and as long as is given.
  const auto makeWall = [&](double y, double low, double high) {
    cadcam::krTriangleCollector<double> triangles(1e-9);
    const Point along(0, 0, 100);
    triangles.AddTriangle({low, y, 0}, {high, y, 0}, Point(high, y, 0) + along);
    triangles.AddTriangle({low, y, 0}, Point(high, y, 0) + along, Point(low, y, 0) + along);
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
    mesh->Assign(triangles);
    return misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{mesh});
  };
  const auto wall = makeWall(0, kHub - 5, kHub + 25);
  const auto walls = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(hub.space, kBallRadius);
  walls->AddMesh(wall, 0);
  const double y = kBallRadius - kInside;
  for (const double room : {0.1, 1.0}) {
    SCOPED_TRACE(room);
    krImpellerToolRetractor retractor = hub.MakeRetractor();
    retractor.AddSurface({wall, makeTool(false)}, true);
    retractor.AddToWays({wall, makeTool(false)});
    retractor.AddToBody({makeWall(y + kHolderRadius + room, kHub + 45, kHub + 120), makeTool(true)});
    retractor.GoOffWalls(walls, kBallRadius);
    cc::krStaticPos tool({kHub + 0.5, y, 50}, {1, 0, 0}, {0, 0, 1});
    retractor.Retract(0, tool);
    const bool goesAside = room > kInside;
    EXPECT_NEAR(tool.point.y, goesAside ? kBallRadius : y, 2 * kHubTolerance);
    EXPECT_EQ(tool.point.x > kHub + 20, !goesAside);
  }
}

// Up along a steep wall, which it grazes by a hair, the mill would only be free above that.
TEST(krImpellerToolRetractor, ToolsBesideSteepWallsDontLeapOverAHair) {
  const RoundHub hub;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const Point along(0, 0, 100), low(kHub - 5, 0, 0), high(kHub + 25, 0, 0);
  triangles.AddTriangle(low, high, high + along);
  triangles.AddTriangle(low, high + along, low + along);
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
  mesh->Assign(triangles);
  const auto wall = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{mesh});
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = parts.checkShoulder = true;
  cc::krToolManager manager(0.1 * kHubTolerance);
  manager.SetTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
                      kMetric, 2 * kBallRadius, 30, 40, cadcam::krHolderDefinition(kMetric),
                      cadcam::krArborDefinition(kMetric)}),
                  parts, kMetric, false);
  const auto makeObstacle = [&](double clearance) {
    return krToolObstacle{wall, manager.GetCollTool(cc::krCollOpToolParams::FromOffset(clearance))};
  };
  krImpellerToolRetractor retractor = hub.MakeRetractor();
  retractor.AddSurface(makeObstacle(0), false);
  retractor.AddToWays(makeObstacle(-kHubTolerance / 2));
  retractor.GoOffWalls(misc::MakeAutoPointer<krBallOnContourCollisionChecker>(hub.space, kBallRadius),
                       kBallRadius);
  for (const double inside : {0.3, 2.0}) {  // tolerances
    const Point place(kHub, kBallRadius - inside * kHubTolerance, 50);
    cc::krStaticPos tool(place, {1, 0, 0}, {0, 0, 1});
    retractor.LiftOff(tool);
    EXPECT_EQ(tool.point == place, inside < 0.5) << tool.point.x;
  }
}

// Upright tools at both sides of a wheel, with a clamp beside each.
TEST(krImpellerToolRetractor, ToolsPassAlikeUnlessAClampIsNear) {
  constexpr double kRadius = 3, kNear = 2;
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  cc::krToolManager manager(0.001);
  manager.SetTool(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
                      kMetric, 2 * kRadius, 30, 40, cadcam::krHolderDefinition(kMetric),
                      cadcam::krArborDefinition(kMetric)}),
                  parts, kMetric, false);
  const struct {
    double there, here;  // the gaps between the tool and its clamps
    bool passesAlike;
  } cases[] = {{3, 3, true}, {1, 3, false}, {3, 1, false}, {1, 1, false}};
  for (const auto& c : cases) {
    cadcam::krTriangleCollector<double> triangles(1e-9);
    for (const double x : {50 + kRadius + c.there, -50 - kRadius - c.here})
      triangles.AddTriangle({x, -9, 0}, {x, 9, 0}, {x, 0, 20});
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
    mesh->Assign(triangles);
    krImpellerToolRetractor retractor;
    retractor.AddAroundClamp({misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{mesh}),
                              manager.GetCollTool(cc::krCollOpToolParams::FromOffset(kNear))});
    const cc::krStaticPos there({50, 0, 0}, {0, 0, 1}, {1, 0, 0}), here({-50, 0, 0}, {0, 0, 1}, {1, 0, 0});
    EXPECT_EQ(retractor.PassesAlike({here, here}, {there, there}, false), c.passesAlike)
        << c.there << " " << c.here;
  }
}

}  // namespace
