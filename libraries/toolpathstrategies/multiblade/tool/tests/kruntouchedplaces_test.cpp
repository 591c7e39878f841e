#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"
#include "meshtools/krmeshes.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

constexpr double kRadius = 8, kSpacing = 5;

// A cut along x on a flat hub. Over the stretch the mill leans aside, and stands on its rim.
double MeasureBesideStretch(double length, double degrees) {
  const auto makeStop = [](double x, double angle) {
    const auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({x, 0, kRadius});
    position->SetHubDir({0, 0, 1});
    const Point axis(0, std::sin(angle), std::cos(angle));
    const double drop = kRadius * (1 - std::sin(angle)) / std::cos(angle);
    return krToolStop{position, {position->GetSphereCenter() - axis * drop, axis, {1, 0, 0}}};
  };
  std::vector<krToolStop> stops;
  for (double x = 0; x <= 10 * kRadius; x += 0.5)
    stops.push_back(makeStop(x, x < length ? degrees * mathdef::kDegToRad : 0));
  krUntouchedPlaces hub(kRadius, 0, {});
  hub.AllowSpacing(kSpacing);
  hub.AddCut(stops);
  return hub.MeasureWorst();
}

// What a disc that leans by 45 degrees leaves below its ball's middle is 0.29 radii deep: on a short stretch
// that's worse than a little more than allowed on a long one.
TEST(krUntouchedPlaces, DeepPlacesCountMoreThanLongOnes) {
  EXPECT_EQ(MeasureBesideStretch(4 * kRadius, 0), 0);
  EXPECT_EQ(MeasureBesideStretch(4 * kRadius, 10), 0);  // 0.15 radii
  const double limit = 2.5 * kSpacing * kSpacing / (8 * kRadius) + 0.03 * kRadius;
  const double left = kRadius * (1 + std::sqrt(0.5) - std::sqrt(2));
  // At its end the upright disc comes near.
  const double whole = 3 * kRadius - left, ramp = (left * left - limit * limit) / 2;
  EXPECT_NEAR(MeasureBesideStretch(4 * kRadius, 45), (whole * left + ramp) / limit, 0.03 * whole);
  EXPECT_GT(MeasureBesideStretch(2.5 * kRadius, 45), MeasureBesideStretch(3 * kRadius, 15));
}

// Beside a blade that leans, the last cut leaves a shallow strip all along.
TEST(krUntouchedPlaces, ShallowStripsCountByTheirLength) {
  EXPECT_GT(MeasureBesideStretch(8 * kRadius, 11), 6 * kRadius);  // 0.157 radii, where a ball leaves 0.05
}

// A disc that leans all the way leaves something everywhere.
TEST(krUntouchedPlaces, LookOnlyUntilMuchIsFound) {
  const double half = std::sqrt(0.5);
  std::vector<krToolStop> stops;
  for (const double x : {0.0, 5000 * kRadius}) {
    const auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({x, 0, kRadius});
    position->SetHubDir({0, 0, 1});
    const Point axis(0, half, half);
    stops.push_back(
        {position, {position->GetSphereCenter() - axis * (kRadius * (std::sqrt(2) - 1)), axis, {1, 0, 0}}});
  }
  krUntouchedPlaces hub(kRadius, 0, {});
  hub.AllowSpacing(kSpacing);
  hub.AddCut(stops);
  const double all = hub.MeasureWorst(), some = hub.MeasureWorst(10 * kRadius);
  EXPECT_GT(all, 5000 * kRadius);
  EXPECT_GE(some, 10 * kRadius);
  EXPECT_LT(some, all / 2);

  struct Cancelled : interact::krUpdateHandlerExecutant {
    Cancelled() : krUpdateHandlerExecutant(L"", nullptr, nullptr, {}, nullptr, 0, 0, 1) {}
    void CheckAbort() override { throw misc::krException(0, L"cancelled"); }
  } cancelled;
  EXPECT_THROW(hub.MeasureWorst(1e308, &cancelled), misc::krException);
}

// Between a floor and a wall along x.
misc::krAutoPointer<krContactAndNormalFinder> MakeFillet(double radius) {
  constexpr int kParts = 64;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto get = [&](double x, int i) {
    const double angle = i * mathdef::kPi / 2 / kParts;
    return Point(x, radius * (1 - std::sin(angle)), radius * (1 - std::cos(angle)));
  };
  for (int i = 0; i < kParts; ++i) {
    triangles.AddTriangle(get(-99, i), get(99, i), get(99, i + 1));
    triangles.AddTriangle(get(-99, i), get(99, i + 1), get(-99, i + 1));
  }
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh->Assign(triangles);
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  const auto blades = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kRadius);
  blades->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{mesh}), 0);
  return misc::MakeAutoPointer<krContactAndNormalFinder>(blades, misc::krAutoPointer<krContour>(), space, 0);
}

// Two layers, in which the ball touches floor and wall. An upright disc that touches them there, too, leaves
// what lies between them, and one that is lifted onto the fillet leaves the floor.
TEST(krUntouchedPlaces, FlatTipsLeaveWideFillets) {
  constexpr double kFillet = 10, kLength = 20, kGap = kFillet - kRadius;
  const double allowed = 0.03 * kRadius, ridge = kGap / 2;  // the two balls are kGap apart, up and aside
  const double middle = kFillet * (1 - std::sqrt(0.5));
  const double byBall = std::hypot(kFillet - middle, kRadius - middle) - kRadius;
  const struct {
    const char* name;
    double corner;
    Point low, high;  // the tips
    double share;
    double depth = 0;  // of all cuts in floor and wall
  } cases[] = {
      {"ball", kRadius, {0, kFillet, 0}, {0, kRadius, kGap}, 0},
      {"deep", kRadius, {0, kFillet, 0}, {0, kRadius, kGap}, 0, 1},
      {"between",
       0,
       {0, kFillet + kRadius, 0},
       {0, kRadius, kFillet},
       (kFillet - middle) / (ridge + allowed + byBall)},
      {"floor", 0, {0, kFillet, 4}, {0, kRadius, kFillet}, 4 / (ridge + allowed)},
  };
  for (const auto& [name, corner, low, high, share, depth] : cases) {
    krUntouchedPlaces places(kRadius - corner, corner);
    places.CutBlades(MakeFillet(kFillet), kGap);
    for (const bool isHigh : {false, true}) {
      std::vector<krToolStop> stops;
      for (const double x : {0.0, kLength}) {
        const auto position = std::make_shared<krToolPosition>();
        const Point along(x, -depth, -depth);
        position->SetSphereCenter(along + (isHigh ? Point(0, kRadius, kFillet) : Point(0, kFillet, kRadius)));
        position->SetHubDir({0, 0, 1});
        stops.push_back({position, {(isHigh ? high : low) + along, {0, 0, 1}, {1, 0, 0}}});
      }
      places.AddCut(stops);
    }
    EXPECT_NEAR(places.MeasureWorst(), share * kLength, 0.02 * share * kLength) << name;
  }
}

// The ball lies a little nearer to the wall than to the floor, from which an upright disc is lifted.
TEST(krUntouchedPlaces, LiftedTipsLeaveTheFloorOfFilletsAsWideAsThemselves) {
  constexpr double kFillet = 0.99 * kRadius, kLayers = 5, kLength = 20, kLift = 4;
  krUntouchedPlaces places(kRadius, 0);
  places.CutBlades(MakeFillet(kFillet), kLayers);
  std::vector<krToolStop> stops;
  for (const double x : {0.0, kLength}) {
    const auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({x, kRadius - 0.01, kRadius});
    position->SetHubDir({0, 0, 1});
    stops.push_back({position, {{x, kRadius, kLift}, {0, 0, 1}, {1, 0, 0}}});
  }
  places.AddCut(stops);
  const double allowed = kLayers / 2 * std::sqrt(0.5) + 0.03 * kRadius;
  EXPECT_NEAR(places.MeasureWorst(), kLift / allowed * kLength, 0.02 * kLift / allowed * kLength);
}

// The ball goes along x between floor and wall, and the tool with it from where it stands first.
std::vector<krToolStop> MakeCutInCorner(double length, const cc::krStaticPos& tool) {
  std::vector<krToolStop> stops;
  for (const double x : {0.0, length}) {
    const auto position = std::make_shared<krToolPosition>();
    position->SetSphereCenter({x, kRadius, kRadius});
    position->SetHubDir({0, 0, 1});
    stops.push_back({position, tool});
    stops.back().tool.point.x += x;
  }
  return stops;
}

// The ball misses the foot of this one by 0.04 radii, as it does where a wider one has coarse facets.
TEST(krUntouchedPlaces, OnlyTipsThatAreLiftedFarLeaveTheFootOfNarrowerFillets) {
  constexpr double kFillet = 0.72 * kRadius, kLayers = 5, kLength = 40;
  const Point axis(0.28, 0, 0.96);        // it points past the foot
  for (const double lift : {2.6, 5.0}) {  // of the rim's lowest point
    krUntouchedPlaces places(kRadius, 0);
    places.CutBlades(MakeFillet(kFillet), kLayers);
    places.AddCut(MakeCutInCorner(kLength, {{0, kRadius, lift + axis.x * kRadius}, axis, {0, 1, 0}}));
    EXPECT_EQ(places.MeasureWorst() > kLength / 2, lift > 4) << lift;
  }
}

// Its rim touches floor and wall, as the ball does that nearly fills the fillet.
TEST(krUntouchedPlaces, TipsThatPointIntoAFilletLeaveItsMiddle) {
  constexpr double kFillet = 0.99 * kRadius, kLayers = 3, kLength = 20;
  const double half = std::sqrt(0.5);
  krUntouchedPlaces places(kRadius, 0);
  places.CutBlades(MakeFillet(kFillet), kLayers);
  places.AddCut(MakeCutInCorner(kLength, {{0, half * kRadius, half * kRadius}, {0, half, half}, {1, 0, 0}}));
  const double middle = (std::sqrt(2) - 1) * kFillet, byBall = (std::sqrt(2) - 1) * kRadius - middle;
  const double share = (kRadius - middle) / (byBall + kLayers / 2 * half + 0.03 * kRadius);
  EXPECT_NEAR(places.MeasureWorst(), share * kLength, 0.02 * share * kLength);
}

}  // namespace
