/*
 * Checks how layers of planned tool positions become the points of a CAM path. Most tests put cuts
 * into a layer, give its point creator an approach to the blade, a retractor or a barrel mill, and
 * run Convert, which fills `cuts` and returns the number of points for each slice of each pass.
 * They then compare the tool's tips and axes with places worked out from the geometry, and some
 * count the warnings shown. Others call krBladeApproach or krCutConverter directly with a single
 * tool or cut. The last one covers the stash that gives moves the contacts of their place on the
 * blade.
 */
#include "toolpathstrategies/multiblade/output/krlayerconverter.h"

#include <gtest/gtest.h>

#include <atomic>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krmills.h"
#include "mathdef/krangles.h"
#include "meshtools/krmeshes.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerpatternparams.h"
#include "platform/os/messagebox.h"
#include "platform/os/tests/warnings.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/output/tests/rawcuts.h"
#include "toolpathstrategies/multiblade/tool/krbarrelrests.h"
#include "toolpathstrategies/multiblade/tool/krbladeapproach.h"
#include "toolpathstrategies/multiblade/tool/krimpellertoolretractor.h"
#include "toolpathstrategies/multiblade/tool/kruntouchedplaces.h"

namespace {

using namespace RotConfSpace;
using Point = krToolPosition::Point;

using test::MakeCut;
using test::MakePosition;
using test::RawCuts;

constexpr double kBallRadius = RawCuts::kBallRadius;

TEST_F(RawCuts, BallsGoStraightWhileTheToolTurns) {
  const auto cut =
      MakeCut({MakePosition({0, 0, 0}), MakePosition({10, 0, 0}, 25), MakePosition({20, 0, 0}, 34)});
  EXPECT_EQ(Convert({MakeLayer({{cut}})}), Sizes({{5}}));
  const auto& points = cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points;
  // The first turn of 25 degrees is split into three steps of 8.33, while the second of 9 degrees
  // stays whole. That makes four steps and so five points, with the places split in the same
  // shares as the angles.
  const double angles[] = {0, 25.0 / 3, 50.0 / 3, 25, 34}, places[] = {0, 10.0 / 3, 20.0 / 3, 10, 20};
  for (size_t i = 0; i < points.size(); ++i) {
    const Point axis(points[i].toolAxis);
    EXPECT_NEAR(std::atan2(axis.x, axis.z) * mathdef::kRadToDeg, angles[i], 1e-9) << i;
    // The stored position is the tip, which swings as the tool turns. One ball radius up the axis
    // is the ball's centre, and it is this that has to stay on the line.
    EXPECT_LT(Distance(points[i].position + axis * kBallRadius, Point(places[i], 0, 0)), 1e-9) << i;
  }
  // Zero switches the splitting off instead of asking for endless steps, so that the three planned
  // positions remain.
  params.SetMaxAngleChange(0);
  EXPECT_EQ(Convert({MakeLayer({{cut}})}), Sizes({{3}}));
}

TEST_F(RawCuts, OffsetsLeadAwayFromTheBlade) {
  const auto first = MakePosition({0, 0, 0}), last = MakePosition({10, 0, 0}, 20);
  for (const auto& position : {first, last}) {
    position->SetBladePosition(1);
    position->v = 0.5;
    // The ball touches at y = -kBallRadius and the normal points back to its centre, so that away
    // from the blade is towards positive y.
    position->referencePoint = position->GetSphereCenter() - Point(0, kBallRadius, 0);
    position->referenceNormal = Point(0, kBallRadius, 0);
  }
  offsetter.tables[0].Insert(0, 0.25);
  // The turn of 20 degrees adds a point in the middle, which has to get the offset as well as the
  // two planned ones.
  EXPECT_EQ(Convert({MakeLayer({{MakeCut({first, last})}})}), Sizes({{3}}));
  for (const CIntersectionPoint& point :
       cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points) {
    EXPECT_NEAR(point.position.y, 0.25, 1e-9);
  }
}

// Takes the triangles back out of the collision mesh, so that the places left are looked for on
// the very surface that the tool is kept off. The flat disc is what the corner leaves of
// kBallRadius, and the corner must therefore be smaller than that. With a wider spacing more may
// be left without a warning, as the two rail cases below show.
misc::krAutoPointer<krUntouchedPlaces> MakeUntouchedPlaces(const cc::CollOptMesh& blade, double corner,
                                                           double spacing) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (const auto& [a, b, c] : blade.GetTriangles()) triangles.AddTriangle(a, b, c);
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh->Assign(triangles);
  const auto places = misc::MakeAutoPointer<krUntouchedPlaces>(krUntouchedPlaces::Cuts::OnBlades,
                                                               kBallRadius - corner, corner, 0.01);
  places->AddSurfaces({mesh}, 0);
  places->AllowSpacing(spacing);
  return places;
}

// A tool with a flat tip leans off a wall, which its ball touches. Its shank may meet something else first.
TEST_F(RawCuts, FlatTipsGoUpToTheBlade) {
  constexpr double kCorner = 1, kDisc = kBallRadius - kCorner, kLean = 30, kHeight = 20;
  static constexpr auto kMetric = measures::krUnitsFactory::Metric;
  // One triangle in the plane of y. With a height of 500 it is a wall that the tool can't get
  // past, with 0.001 hardly more than a line along x, which serves as a rail.
  const auto makeMesh = [](double y, double z, double height) {
    cadcam::krTriangleCollector<double> triangles(1e-9);
    triangles.AddTriangle({-500, y, z - height}, {500, y, z - height}, {0, y, z + height});
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
    mesh->Assign(triangles);
    return misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{mesh});
  };
  // The rail is checked against the shoulder alone and the wall against the flutes and the tip, so
  // that each case shows which part of the tool stops it.
  const auto makeTool = [](bool isShank) {
    cc::krCollOpPartsParams parts;
    (isShank ? parts.checkShoulder : parts.checkCuttingPart) = true;
    parts.checkTip = !isShank;
    const cadcam::krBullMill mill({kMetric, 2 * kBallRadius, 8, 60, cadcam::krHolderDefinition(kMetric),
                                   cadcam::krArborDefinition(kMetric)},
                                  kCorner);
    cc::krToolManager manager(0.001);
    manager.SetTool(mill.Clone(), parts, kMetric, false);
    return manager.GetCollTool({});
  };
  const double lean = kLean * mathdef::kDegToRad;
  const Point axis(0, std::sin(lean), std::cos(lean)), offAxis(0, std::cos(lean), -std::sin(lean));
  // The corner comes to the place that the ball touches.
  const Point ballTip = Point(0, kBallRadius, 0) - axis * kCorner;
  // The corner's centre has to be kCorner away from the wall, the disc's middle lies kDisc further
  // along offAxis, and the tip kCorner below that. From the ball's tip the way leads kDisc * (1 -
  // cos 30) = 0.134 * kDisc towards the wall and kDisc * sin 30 = 0.5 * kDisc down.
  const Point tip = Point(0, kCorner, 0) + offAxis * kDisc - axis * kCorner, way = tip - ballTip;
  // The rail is 20 up the axis, well above the flutes of 8, on the side away from the wall. It is
  // further off than the radius by half of what the tool moves across its axis, so that the shank
  // meets it after half the way.
  const Point shank = ballTip + axis * kHeight + offAxis * (kBallRadius + way.Dot(offAxis) / 2);
  const auto wall = makeMesh(0, 0, 500), rail = makeMesh(shank.y, shank.z, 0.001);

  const auto finder = [&] {
    const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
    const auto blades = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kBallRadius);
    blades->AddMesh(wall, 0);
    return misc::MakeAutoPointer<krContactAndNormalFinder>(blades, misc::krAutoPointer<krContour>(), space,
                                                           kCorner);
  }();
  // Without sliding along the wall.
  const Point aside = ballTip - Point(0, kDisc * (1 - std::cos(lean)), 0);
  // The two rail cases end at the same place and differ in the spacing alone, which decides
  // whether what remains is worth a warning.
  const struct {
    const char* name;
    bool hasRail, staysOnLayer;
    Point tip;
    double spacing = 2 * kBallRadius;  // of the layers
  } cases[] = {{"free", false, false, tip},
               {"rail", true, false, ballTip + way / 2, 0.5},
               {"rail between coarse layers", true, false, ballTip + way / 2},
               {"layer", false, true, aside}};
  for (const auto& [name, hasRail, staysOnLayer, expected, spacing] : cases) {
    SCOPED_TRACE(name);
    // Obstacles and StayOnLayer stay with an approach, so each case needs one of its own.
    const auto approach = misc::MakeAutoPointer<krBladeApproach>(kDisc, kBallRadius, 0.01);
    if (staysOnLayer) approach->StayOnLayer();
    approach->AddSurface({wall, makeTool(false)}, {wall, makeTool(false)});
    if (hasRail) approach->AddObstacle({rail, makeTool(true)});
    const auto layer =
        MakeLayer({{MakeCut({MakePosition({0, kBallRadius, 0}), MakePosition({5, kBallRadius, 0})})}});
    for (const auto& position : *layer->GetBlades().front()->front()->front()) position->SetToolDir(axis);
    // The planned centre of the ball becomes the middle of the disc, and from there to the tip it
    // is just the corner radius. The contact finder above gets the same distance and has to agree.
    layer->GetPointCreator()->toolCenterToTipDist = kCorner;
    layer->GetPointCreator()->bladeApproach = approach;
    layer->contactAndNormalFinder = finder;
    layer->untouchedPlaces = MakeUntouchedPlaces(*wall, kCorner, spacing);
    os::test::Warnings warnings;
    EXPECT_EQ(Convert({layer}), Sizes({{2}}));
    const auto& points = cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points;
    EXPECT_LT(Distance(points.front().position, expected), 0.002);
    // The comparison gives 0 or 1: one warning is due for the rail with layers 0.5 apart, and none
    // for the others, whose spacing is a ball's diameter.
    ASSERT_EQ(warnings.texts.size(), spacing < 1);
    for (const std::wstring& warning : warnings.texts)
      EXPECT_TRUE(warning.starts_with(L"The tool's flat tip leaves")) << misc::ToNarrowString(warning);
  }
}

// A barrel mill between walls that stand along z, which it is to touch in y = 0.
struct BarrelJob {
  static constexpr auto kMetric = measures::krUnitsFactory::Metric;
  // The flank is an arc of radius kProfile, and kWidest is the distance from the tip to where the
  // mill is thickest.
  static constexpr double kProfile = 40, kWidest = 12;
  using Wall = std::pair<Point, Point>;

  // Each wall goes from one point to another in the plane z = 0 and becomes a rectangle of two
  // triangles, which reaches 60 up and down, more than the 50 that the mill is long.
  explicit BarrelJob(const std::vector<Wall>& walls) {
    cadcam::krTriangleCollector<double> triangles(1e-9);
    const Point up(0, 0, 60);
    for (const auto& [from, to] : walls) {
      triangles.AddTriangle(from - up, to - up, to + up);
      triangles.AddTriangle(from - up, to + up, from + up);
    }
    const auto blades = misc::MakeAutoPointer<cadcam::krTMesh<double>>(kMetric);
    blades->Assign(triangles);
    mesh = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{blades});
  }

  // Leans away from the wall by an angle.
  void AddPosition(double x, double degrees = 0) {
    // The ball's centre is kBallRadius off the wall at y = 0 and touches it right beside, at the
    // reference point. This holds for any lean, since the tool turns about the ball's centre.
    const auto& position = cut->emplace_back(MakePosition({x, kBallRadius, 0}));
    const double angle = degrees * mathdef::kDegToRad;
    position->SetToolDir({0, std::sin(angle), std::cos(angle)});
    position->referencePoint = Point(x, 0, 0);
    position->referenceNormal = Point(0, 1, 0);
  }

  // Builds mill, obstacles and layer anew, but hands over the job's own cut rather than a copy.
  // Positions have to be added before, because the barrel's contacts are taken from the cut at the
  // end of this method.
  misc::krAutoPointer<krImpellerLayer> MakeLayer() const {
    using Mill = cadcam::krBarrelAdvancedMill;
    constexpr double kFlutes = 20;
    const Mill mill(
        {kMetric, 2 * kBallRadius, kFlutes, 50, cadcam::krHolderDefinition(kMetric),
         cadcam::krArborDefinition(kMetric)},
        {.profileRadius = kProfile,
         .cornerRadius = 1,
         .fluteHeight = {Mill::FluteHeightDefinition::FluteLength, kFlutes, kMetric},
         .axialPosition = {Mill::AxialPositionDefinition::AxialDistance, kWidest, kMetric},
         .radialPosition = {Mill::RadialPositionDefinition::MaximumDiameter, 2 * kBallRadius, kMetric}});
    cc::krCollOpPartsParams parts;
    parts.checkCuttingPart = parts.checkShoulder = true;
    cc::krToolManager manager(0.001);
    manager.SetTool(mill.Clone(), parts, kMetric, false);
    // One mesh serves for the places where the mill may stand, for the ways between them and for
    // what is beside the barrel. They differ only in the offset of the tool that goes with it.
    const auto makeObstacle = [&](double distance) {
      return krToolObstacle{mesh, manager.GetCollTool(cc::krCollOpToolParams::FromOffset(distance))};
    };
    const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
    const auto retractor = misc::MakeAutoPointer<krImpellerToolRetractor>(
        krImpellerLayerInfo(), misc::krAutoPointer<krContourCreator>(), *space, 0, kBallRadius, 0.01);
    retractor->AddSurface(makeObstacle(0), false);
    // The offset is 0.005 smaller than that for places, so that the ways are checked a little less
    // strictly and a mill that lies against its wall can go along it.
    retractor->AddToWays(makeObstacle(-0.005));
    const auto layer = RawCuts::MakeLayer({{cut}});
    krStaticPosCreator& creator = *layer->GetPointCreator();
    creator.barrel.emplace(mill);
    // The position's centre is where the mill is thickest, 12 up the axis. An upright mill planned
    // at z = 0 thus has its tip at z = -12.
    creator.toolCenterToTipDist = kWidest;
    creator.besideBarrel.push_back(makeObstacle(0));
    creator.retractor = retractor;
    const auto checker = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kBallRadius);
    checker->AddMesh(mesh, 0);
    layer->contactAndNormalFinder = misc::MakeAutoPointer<krContactAndNormalFinder>(
        checker, misc::krAutoPointer<krContour>(), space, kWidest);
    layer->plan.contacts = GetBarrelContacts(layer->GetBlades(), 1);
    return layer;
  }

  misc::krAutoPointer<cc::CollOptMesh> mesh;
  std::shared_ptr<krCut> cut = std::make_shared<krCut>();
};

// Between two blades there is less room than the mill is thick. It used to go up through all that is above,
// and to leap there and back.
TEST_F(RawCuts, BarrelsEndWhereTheyAreTooThick) {
  // The second wall is a V whose point is at x = 0: the channel is 4.5 wide there and 4.5 + 0.2 *
  // 50 = 14.5 at either end. It has two pieces, as a wall is straight.
  constexpr double kNarrowest = 4.5, kSlope = 0.2, kFarthest = 50, kWide = kNarrowest + kSlope * kFarthest;
  BarrelJob job({{{-kFarthest, 0, 0}, {kFarthest, 0, 0}},
                 {{0, kNarrowest, 0}, {-kFarthest, kWide, 0}},
                 {{kFarthest, kWide, 0}, {0, kNarrowest, 0}}});
  for (double x = -40; x <= 40; x += 2) job.AddPosition(x);
  os::test::Warnings warnings;
  // The middle of the cut is left out, which leaves one slice on each side of the narrow place.
  EXPECT_EQ(Convert({job.MakeLayer()}).front().size(), 2);
  // The mill fits where the centre, at y = kBallRadius, is that radius away from the slanted wall
  // too: (kNarrowest + kSlope * x - kBallRadius) / hypot(1, kSlope) = kBallRadius, solved for x.
  const double end = (kBallRadius * std::hypot(1, kSlope) + kBallRadius - kNarrowest) / kSlope;
  for (const slice& side : cuts.GetPassList().front().GetSliceList()) {
    double nearest = 1e308;
    for (const CIntersectionPoint& point : side.GetContList().front()->points) {
      nearest = std::min(nearest, std::abs(point.position.x));
      // The tip keeps its height right up to the end of the cut, so the mill has not been lifted
      // to get past the narrow place.
      EXPECT_NEAR(point.position.z, -BarrelJob::kWidest, 0.01);
    }
    EXPECT_GT(nearest, end - 0.1);
    // Planned positions are 2 apart, so the cut may end one such step before the mill gets stuck,
    // but no earlier.
    EXPECT_LT(nearest, end + 2);
  }
  ASSERT_EQ(warnings.texts.size(), 1);
  const std::wstring before = L"too thick for the channels there, in which one of up to ";
  const size_t at = warnings.texts[0].find(before);
  ASSERT_NE(at, std::wstring::npos) << misc::ToNarrowString(warnings.texts[0]);
  // The width follows directly after the text searched for, and stod stops at the first character
  // that is no part of the number.
  EXPECT_NEAR(std::stod(warnings.texts[0].substr(at + before.size())), kNarrowest, 0.1);
}

// Beside a step of its blade the mill leaps. The next blade is in its way before and behind, so that all of
// the cut is left out: to look closer and closer at the leap is of no use.
TEST_F(RawCuts, BarrelsHaveFewStopsWhereTheyHaveNoRoom) {
  // The step is 0.1 more than the radius. A ball along the first wall has its centre 0.1 below the
  // second one and would be cut by it nearly in half.
  constexpr double kStep = kBallRadius + 0.1;
  BarrelJob job({{{-50, 0, 0}, {0, 0, 0}}, {{0, kStep, 0}, {50, kStep, 0}}});
  for (double x = -40; x <= 40; x += 2) job.AddPosition(x);
  job.cut->SetHeights();
  const auto layer = job.MakeLayer();
  krStaticPosCreator& creator = *layer->GetPointCreator();
  // This retractor comes from another job, whose wall lies at kStep along the whole cut. It finds
  // the mill in its way at every position, while the parts beside the barrel still come from the
  // wall with the step. The shared pointer keeps the retractor after the temporary job is gone.
  creator.retractor =
      BarrelJob({{{-50, kStep, 0}, {50, kStep, 0}}}).MakeLayer()->GetPointCreator()->retractor;
  const auto way = krCutConverter::FindWay(*job.cut, creator, {});
  // The cut has 41 positions, so fewer than 123 stops are allowed. They are counted here because a
  // cut that is left out has no points to count after Convert.
  EXPECT_LT(way.stops.size(), 3 * job.cut->size());
}

// Round as they are, they touch one place after another.
TEST_F(RawCuts, BarrelsLeaveNothingOfWallsThatTheyTouch) {
  BarrelJob job({{{-50, 0, 0}, {50, 0, 0}}});
  // Two positions 80 apart are enough: between them the mill goes straight along the wall.
  for (const double x : {-40.0, 40.0}) job.AddPosition(x);
  // Collects what is shown while it lives, and so has to be there before Convert runs.
  const os::test::Warnings warnings;
  EXPECT_EQ(Convert({job.MakeLayer()}).front().size(), 1);
  EXPECT_EQ(warnings.texts, std::vector<std::wstring>());
}

// Each degree moves the place where the flank touches by 0.7 mm. The mill leans by neither more than anywhere
// along the cut nor more than the axis may.
TEST_F(RawCuts, BarrelsDontHookWhereTheirLeanWavers) {
  constexpr double kMost = 6 * mathdef::kDegToRad;
  BarrelJob job({{{-50, 0, 0}, {50, 0, 0}}});
  // Odd places lean by 3 degrees and even ones by 6. For negative odd x the remainder is -1, which
  // counts as true as well. Followed as planned, the touching place would go up and down by about
  // 2.1 on each step of 1.
  for (int x = -40; x <= 40; ++x) job.AddPosition(x, x % 2 ? 3 : 6);
  // The limits are 12 and 3.6 degrees. With the first the cut's own 6 degrees are the bound, with
  // the second the limit of the axis is.
  for (const double limit : {2 * kMost, 0.6 * kMost}) {
    const auto layer = job.MakeLayer();
    layer->GetPointCreator()->axisLimit = {{0, 0, 1}, 0, limit};
    EXPECT_EQ(Convert({layer}).front().size(), 1);
    const auto& points = cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points;
    double mostLean = 0;
    for (size_t i = 0; i < points.size(); ++i) {
      const Point tip = points[i].position, axis(points[i].toolAxis);
      // The centre of the flank's arc: up the axis to the thickest place, then square to the axis
      // and away from the wall by 40 less the mill's radius. The direction is y without its part
      // along the axis. An arc of radius 40 touches the wall at y = 0 exactly where its centre has
      // y = 40.
      const Point barrel =
          tip + axis * BarrelJob::kWidest +
          (Point(0, 1, 0) - axis * axis.y).Normalized() * (BarrelJob::kProfile - kBallRadius);
      EXPECT_NEAR(barrel.y, BarrelJob::kProfile, 0.01) << tip.x;  // it touches the wall
      mostLean = std::max(mostLean, std::asin(axis.y));
      // The first point is compared with itself, which gives a way of zero and passes.
      const Point way = tip - points[i ? i - 1 : 0].position;
      // A rise of 0.7 for each 1 along x is one degree of lean, as 40 * pi / 180 = 0.698. As the
      // left side is never negative, this also demands that the tool doesn't go back in x.
      EXPECT_LE(std::abs(way.z), 0.7 * way.x) << tip.x;
    }
    EXPECT_LT(mostLean, std::min(kMost, limit) + 1e-3);
  }
}

// With an even lean the mill would swing round the wall's end.
TEST_F(RawCuts, BarrelsKeepTheirAxisRoundEdges) {
  constexpr double kLean = 5;
  BarrelJob job({{{-50, 0, 0}, {0, 0, 0}}});
  for (int x = -40; x <= 0; ++x) job.AddPosition(x, kLean);
  // Taken from the last position on the flat wall, where x is 0, so that the turn round the edge
  // begins with the same axis.
  const Point axis = job.cut->back()->GetToolDir();
  for (int degrees = 10; degrees <= 150; degrees += 10) {
    const double angle = degrees * mathdef::kDegToRad;
    // The normal turns about z from y towards x, while the contact stays at the wall's end in the
    // origin, so that the ball rolls round the edge. Were the lean of 5 degrees kept against the
    // normal, the axis would be 2 * 5 * sin(45) = 7 degrees off after a quarter turn, far more
    // than the 1 degree allowed below.
    const Point normal(std::sin(angle), std::cos(angle), 0);
    const auto& position = job.cut->emplace_back(MakePosition(normal * kBallRadius));
    position->SetToolDir(axis);
    position->referencePoint = Point();
    position->referenceNormal = normal;
  }
  EXPECT_EQ(Convert({job.MakeLayer()}).front().size(), 1);
  for (const auto& point : cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points)
    EXPECT_LT(mathdef::GetAngle3d(Point(point.toolAxis), axis), 1 * mathdef::kDegToRad) << point.position.x;
}

// A bull-nose mill as thick as the ball has a flat disc and a rounded rim. In section the centres
// of its corners are kDiscRadius from the axis and kCornerRadius above the tip, which the expected
// places below are built on.
constexpr double kCornerRadius = 1, kDiscRadius = kBallRadius - kCornerRadius;

// The tests use it with corners hundreds of units away as a plane without end, and with a tiny
// height as a rail.
misc::krAutoPointer<cc::CollOptMesh> MakeTriangle(const Point& a, const Point& b, const Point& c) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle(a, b, c);
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh->Assign(triangles);
  return misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{mesh});
}

// For the flutes of a bull-nose mill.
krToolObstacle MakeObstacle(const misc::krAutoPointer<cc::CollOptMesh>& mesh) {
  constexpr auto kMetric = measures::krUnitsFactory::Metric;
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  cc::krToolManager manager(0.001);
  // The flute length of 8 is repeated as kFlutes in the tests that place something at the flutes'
  // upper rim. If it changes here, it has to change there.
  manager.SetTool(cadcam::krBullMill({kMetric, 2 * kBallRadius, 8, 60, cadcam::krHolderDefinition(kMetric),
                                      cadcam::krArborDefinition(kMetric)},
                                     kCornerRadius)
                      .Clone(),
                  parts, kMetric, false);
  return {mesh, manager.GetCollTool({})};
}

// A ball touches the lowest place of a fillet, but a disc stands on both sides of it. What clears the channel
// may have been there before.
TEST_F(RawCuts, WarnsOfFilletsThatFlatTipsLeave) {
  // In the groove of radius 3.5 the disc stands clearly above the bottom, while one of radius 20
  // is almost flat beneath it, so that hardly anything remains.
  const struct {
    double fillet;
    bool isCleared;
    size_t warnings;
  } cases[] = {{3.5, false, 1}, {3.5, true, 0}, {20, false, 0}};
  for (const auto& [fillet, isCleared, expected] : cases) {
    constexpr int kParts = 64;
    cadcam::krTriangleCollector<double> triangles(1e-9);
    // A half circle from one side over the bottom at z = 0 to the other, whose middle is at height
    // `fillet`. With 64 parts the chords are off the arc by fillet * (1 - cos(pi / 128)), which is
    // 0.006 for 20 and thus less than the approach's 0.01.
    const auto get = [&](double x, int i) {
      const double angle = i * mathdef::kPi / kParts;
      return Point(x, -fillet * std::cos(angle), fillet * (1 - std::sin(angle)));
    };
    for (int i = 0; i < kParts; ++i) {
      triangles.AddTriangle(get(-99, i), get(99, i), get(99, i + 1));
      triangles.AddTriangle(get(-99, i), get(99, i + 1), get(-99, i + 1));
    }
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
    mesh->Assign(triangles);
    const auto groove = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshtools::krMeshes{mesh});
    const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
    const auto blades = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kBallRadius);
    blades->AddMesh(groove, 0);
    const auto approach = misc::MakeAutoPointer<krBladeApproach>(kDiscRadius, kBallRadius, 0.01);
    approach->AddSurface(MakeObstacle(groove), MakeObstacle(groove));
    const auto layer =
        MakeLayer({{MakeCut({MakePosition({0, 0, kBallRadius}), MakePosition({9, 0, kBallRadius})})}});
    for (const auto& position : *layer->GetBlades().front()->front()->front()) position->SetHubDir({0, 0, 1});
    layer->GetPointCreator()->toolCenterToTipDist = kCornerRadius;
    layer->GetPointCreator()->bladeApproach = approach;
    layer->contactAndNormalFinder = misc::MakeAutoPointer<krContactAndNormalFinder>(
        blades, misc::krAutoPointer<krContour>(), space, kCornerRadius);
    layer->untouchedPlaces = MakeUntouchedPlaces(*groove, kCornerRadius, 1);
    if (isCleared) {
      // The earlier clearing follows the same cuts with a ball, whose centre is kBallRadius above
      // its tip, and so reaches the bottom. Its path is put out too, which is why two slices are
      // expected instead of one.
      layer->adaptivePaths = layer->GetBlades().Clone();
      layer->adaptivePointCreator = misc::MakeAutoPointer<krStaticPosCreator>();
      layer->adaptivePointCreator->toolCenterToTipDist = kBallRadius;
    }
    size_t warnings = 0;
    os::SetMessageBoxHandler([&](const std::wstring&, const std::wstring&, uint32_t) {
      ++warnings;
      return 1;
    });
    EXPECT_EQ(Convert({layer}), isCleared ? Sizes({{2, 2}}) : Sizes({{2}}));
    // The handler refers to this round's counter, so it has to be taken out before the counter
    // goes.
    os::SetMessageBoxHandler({});
    EXPECT_EQ(warnings, expected) << fillet << ' ' << isCleared;
  }
}

// The hub rises from the wall that it stands on, so that the disc's far side would get into it.
TEST_F(RawCuts, FlatTipsStandOnTheHubBesideTheBlade) {
  for (const double rise : {0.0, 10.0, 20.0, 50.0}) {
    SCOPED_TRACE(rise);
    const double slope = rise * mathdef::kDegToRad, lean = 30 * mathdef::kDegToRad;
    // The hub's normal. It tips towards the wall, because the hub rises as y grows.
    const Point up(0, -std::sin(slope), std::cos(slope));
    const Point axis(0, std::sin(lean), std::cos(lean)), offAxis(0, std::cos(lean), -std::sin(lean));
    const auto wall = MakeTriangle({-500, 0, -500}, {500, 0, -500}, {0, 0, 500});
    const Point far = Point(0, std::cos(slope), std::sin(slope)) * 500;
    // The origin is halfway between the base and the point of the triangle, where it is still 900
    // wide, so that the tool is far from its edges.
    const auto hub = MakeTriangle(Point(-900, 0, 0) - far, Point(900, 0, 0) - far, far);
    const auto approach = misc::MakeAutoPointer<krBladeApproach>(kDiscRadius, kBallRadius, 0.01);
    approach->AddSurface(MakeObstacle(wall), MakeObstacle(wall));
    approach->AddFloor(MakeObstacle(hub));
    // The ball's centre is kBallRadius from the wall and has to be as far from the hub: height *
    // cos(slope) - kBallRadius * sin(slope) = kBallRadius. On a level hub this gives kBallRadius.
    const double height = (kBallRadius + kBallRadius * std::sin(slope)) / std::cos(slope);
    const auto layer = MakeLayer(
        {{MakeCut({MakePosition({0, kBallRadius, height}), MakePosition({5, kBallRadius, height})})}});
    for (const auto& position : *layer->GetBlades().front()->front()->front()) {
      position->SetToolDir(axis);
      position->SetHubDir(up);
    }
    layer->GetPointCreator()->toolCenterToTipDist = kCornerRadius;
    layer->GetPointCreator()->bladeApproach = approach;
    const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
    const auto blades = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kBallRadius);
    blades->AddMesh(wall, 0);
    layer->contactAndNormalFinder = misc::MakeAutoPointer<krContactAndNormalFinder>(
        blades, misc::krAutoPointer<krContour>(), space, kCornerRadius);
    EXPECT_EQ(Convert({layer}), Sizes({{2}}));
    for (const auto& point :
         cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points) {
      const Point middle = point.position + axis * kCornerRadius;
      // In the plane across the cut the disc ends in two corners, one towards the wall and one
      // away from it and lower. Each one's centre has to be a corner radius from its surface, so
      // that the tool touches both the wall and the hub.
      const double toWall = (middle - offAxis * kDiscRadius).y - kCornerRadius;
      const double toHub = (middle + offAxis * kDiscRadius).Dot(up) - kCornerRadius;
      EXPECT_NEAR(toWall, 0, 0.005);
      EXPECT_NEAR(toHub, 0, 0.005);
    }
  }
}

// Within their tolerance, cuts and tilting leave tools a hair deep in the blade.
TEST_F(RawCuts, FlatTipsComeOutOfTheBlade) {
  constexpr double kTolerance = 0.01;
  const auto wall = MakeTriangle({-500, 0, -500}, {500, 0, -500}, {0, 0, 500});
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  const auto blades = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kBallRadius);
  blades->AddMesh(wall, 0);
  for (const double depth : {0.5, 1.5, 2.5}) {
    // The depths are 0.005, 0.015 and 0.025, from less than the tolerance to more than twice as
    // much, since the errors of cuts and tilting may add up.
    const double y = kBallRadius - depth * kTolerance;
    const auto layer = MakeLayer({{MakeCut({MakePosition({0, y, 0}), MakePosition({5, y, 0})})}});
    // Upright, disc and ball touch the wall in the same place, so the tip is to end up at y =
    // kBallRadius exactly.
    for (const auto& position : *layer->GetBlades().front()->front()->front())
      position->SetToolDir({0, 0, 1});
    const auto approach = misc::MakeAutoPointer<krBladeApproach>(kDiscRadius, kBallRadius, kTolerance);
    approach->AddSurface(MakeObstacle(wall), MakeObstacle(wall));
    layer->GetPointCreator()->toolCenterToTipDist = kCornerRadius;
    layer->GetPointCreator()->bladeApproach = approach;
    layer->contactAndNormalFinder = misc::MakeAutoPointer<krContactAndNormalFinder>(
        blades, misc::krAutoPointer<krContour>(), space, kCornerRadius);
    EXPECT_EQ(Convert({layer}), Sizes({{2}}));
    for (const auto& point : cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points)
      EXPECT_NEAR(point.position.y, kBallRadius, 0.2 * kTolerance) << depth;

    // On a straight way between two such places.
    cc::krStaticPos between(Point(2, kBallRadius - 0.1, 0), {0, 0, 1}, {1, 0, 0});
    // Here the tool is 0.1 deep, ten times the tolerance, as a straight line between two good
    // places may cut through what curves between them. KeepOff changes the tool that it gets.
    approach->KeepOff(*MakePosition({2, y, 0}), {{.normal = {0, 1, 0}, .share = 1}}, between);
    EXPECT_NEAR(between.point.y, kBallRadius, 0.2 * kTolerance);
  }
}

// The tool stands in a fillet, and a flank above leans over it nearly along the fillet's normal. Lifted off
// the hub it grazes that flank, and along the normal the way out is long.
TEST_F(RawCuts, FlatTipsDoNotLeapFromWhatTheyGraze) {
  constexpr double kFlutes = 8, kInHub = 0.1;
  const double fillet = 24 * mathdef::kDegToRad, flank = 22 * mathdef::kDegToRad;
  const Point normal(0, -std::sin(fillet), std::cos(fillet)), up(0, 0, 1);
  // A plane through `place` that holds the x direction and `way`, with the place well inside the
  // triangle.
  const auto makePlane = [](const Point& place, const Point& way) {
    return MakeObstacle(MakeTriangle(place - Point(900, 0, 0) - way * 500,
                                     place + Point(900, 0, 0) - way * 500, place + way * 500));
  };
  // Where its corner touches the fillet, the rim of its flutes the flank, and its disc lies in the hub.
  const Point tip(0, 0, -kInHub);
  // From the tip to the centre of the corner, then back against the normal by its radius: this is
  // where the corner touches the fillet.
  const Point corner = tip + Point(0, kDiscRadius, kCornerRadius) - normal * kCornerRadius;
  // The flank passes 0.001 beside the upper rim of the flutes, so at the start of the search for
  // room the tool is just free of it.
  const Point rim = tip + Point(0, kBallRadius + 0.001, kFlutes);
  const auto approach = misc::MakeAutoPointer<krBladeApproach>(kDiscRadius, kBallRadius, 0.01);
  for (const krToolObstacle& surface : {makePlane(corner, {0, std::cos(fillet), std::sin(fillet)}),
                                        makePlane(rim, {0, -std::sin(flank), std::cos(flank)})})
    approach->AddSurface(surface, surface);
  approach->AddFloor(makePlane({}, {0, 1, 0}));
  const auto position = MakePosition({});
  position->SetHubDir(up);
  // The tool begins 1 off the fillet along the normal and has to find its way back.
  cc::krStaticPos tool(tip + normal, up, {1, 0, 0});
  approach->MoveToBlade(*position, {{.normal = normal, .share = 1}}, tool);
  // Lifting the tool by 0.1 out of the hub brings its rim about 0.1 * sin(22) = 0.037 into the
  // flank. The normal is 2 degrees from the flank's own direction, so that this way out takes
  // about 0.037 / sin(2) = 1. The limit of 0.2 rules that out, and the next check still wants the
  // tool off the hub.
  EXPECT_LT(Distance(tool.point, tip), 2 * kInHub);
  EXPECT_GT(tool.point.z, -0.002);
}

// The flutes lean off the blade into a clamp behind them. Only where they touch it beside the blade, too,
// does the tool stay away.
TEST_F(RawCuts, FlatTipsGoToTheBladeOutOfClamps) {
  constexpr double kFlutes = 8;
  // The gap is what remains between the wall and the leaning disc while the ball touches: the
  // corner's centre is kDiscRadius * cos(lean) nearer to the wall than the disc's middle, where an
  // upright disc would be kDiscRadius nearer.
  const double lean = 30 * mathdef::kDegToRad, gap = kDiscRadius * (1 - std::cos(lean));
  const Point axis(0, std::sin(lean), std::cos(lean)), normal(0, 1, 0);
  const Point tip = normal * kBallRadius - axis * kCornerRadius;
  // The place of the tool that is farthest from the blade: up the flutes to their end, then across
  // to the rim on the far side.
  const double farthest = tip.y + kFlutes * std::sin(lean) + kBallRadius * std::cos(lean);
  const auto makeWall = [](double y) {
    return MakeObstacle(MakeTriangle({-500, y, -500}, {500, y, -500}, {0, y, 500}));
  };
  // The clamp is entered by less than the gap, or by twice as much. In the first case going to the
  // blade frees the tool, in the second it would still be in the clamp when it touches.
  for (const double depth : {0.3 * gap, 2 * gap}) {
    krBladeApproach approach(kDiscRadius, kBallRadius, 0.01);
    approach.AddSurface(makeWall(0), makeWall(0));
    approach.AddObstacle(makeWall(farthest - depth));
    cc::krStaticPos tool(tip, axis, {1, 0, 0});
    const bool isFreeThere = depth < gap;
    EXPECT_EQ(approach.MoveToBlade(*MakePosition({}), {{.normal = normal, .share = 1}}, tool).isTouching,
              isFreeThere);
    // A tool that finds no room at the blade is left where it was, and isTouching tells the caller
    // so.
    EXPECT_LT(Distance(tool.point, tip - normal * (isFreeThere ? gap : 0)), 0.002) << depth;
  }
}

// Between two places the tool goes over what stands there, also where no blade is near.
TEST_F(RawCuts, FlatTipsLeapOverClamps) {
  constexpr double kHeight = 4;
  krBladeApproach approach(kDiscRadius, kBallRadius, 0.01);
  // The clamp's top is 1 beside the tool's axis and beneath the flat disc, so the tip has to rise
  // by the full 4 to get over it.
  approach.AddClamp(MakeObstacle(MakeTriangle({-1, -9, 0}, {-1, 9, 0}, {-1, 0, kHeight})));
  // Without contacts there is no normal to give way along, yet the result has to be the same as
  // with one: straight up the axis.
  for (const auto& contacts : {krBladeApproach::Contacts(), {{.normal = {0, 1, 0}, .share = 1}}}) {
    cc::krStaticPos tool({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
    approach.KeepOff(*MakePosition({}), contacts, tool);
    EXPECT_LT(Distance(tool.point, Point(0, 0, kHeight)), 0.002);
  }
}

// Both flanks of a wall through the axis are alike. A rail keeps the leaning flutes off one of them.
TEST_F(RawCuts, FlatTipsGoToAlikeBladesThatHaveNoClamp) {
  constexpr double kHeight = 6;
  const double lean = 30 * mathdef::kDegToRad, gap = kDiscRadius * (1 - std::cos(lean));
  const Point axis(0, std::sin(lean), std::cos(lean)), offAxis(0, std::cos(lean), -std::sin(lean));
  const Point ballTip = Point(0, kBallRadius, 0) - axis * kCornerRadius;
  // The rail is 6 up the axis, within the flutes of 8, on the side towards the wall. It leaves
  // room for half of the gap, whose part across the axis is gap * cos(lean).
  const Point rail = ballTip + axis * kHeight - offAxis * (kBallRadius + gap * std::cos(lean) / 2);
  const auto wall = MakeTriangle({-500, 0, -500}, {500, 0, -500}, {0, 0, 500});
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  const auto blades = misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kBallRadius);
  blades->AddMesh(wall, 0);

  for (const double railSide : {1, -1}) {
    const auto approach = misc::MakeAutoPointer<krBladeApproach>(kDiscRadius, kBallRadius, 0.01);
    // The tool moves sideways without sliding down the wall, so that the change in y alone tells
    // how far it got.
    approach->StayOnLayer();
    approach->AddSurface(MakeObstacle(wall), MakeObstacle(wall));
    const double y = rail.y * railSide;
    approach->AddClamp(
        MakeObstacle(MakeTriangle({-500, y, rail.z}, {500, y, rail.z}, {0, y, rail.z + 0.001})));
    std::vector<std::vector<std::shared_ptr<krCut>>> cutsOfBlades;
    for (const double side : {1, -1}) {
      // The second blade is the first one turned by 180 degrees about z: x and y change their
      // signs, and so does the lean below.
      const auto cut = MakeCut({MakePosition({20 * side, kBallRadius * side, 0}),
                                MakePosition({25 * side, kBallRadius * side, 0})});
      for (const auto& position : *cut) {
        const Point& center = position->GetSphereCenter();
        position->SetToolDir({0, axis.y * side, axis.z});
        position->SetHubDir({0, 0, 1});
        // Radius and angle have to fit the centre, since it is by them that places on the two
        // blades can be matched.
        position->SetR(std::hypot(center.x, center.y));
        position->SetAngleAroundPart(std::atan2(center.y, center.x));
      }
      cutsOfBlades.push_back({cut});
    }
    const auto layer = MakeLayer(cutsOfBlades);
    krToolPositionCreator::Layer place;
    place.cylCoordSpace = space;
    layer->positionCreator = misc::MakeAutoPointer<krToolPositionCreator>(place);
    layer->GetPointCreator()->toolCenterToTipDist = kCornerRadius;
    layer->GetPointCreator()->bladeApproach = approach;
    // Two sectors say that the part repeats after half a turn, so that what is found for one blade
    // could serve for the other. The rail breaks this likeness, and it is tried on either side
    // because a wrong copy might show for one order of the blades alone.
    layer->GetPointCreator()->sectorCount = 2;
    layer->contactAndNormalFinder = misc::MakeAutoPointer<krContactAndNormalFinder>(
        blades, misc::krAutoPointer<krContour>(), space, kCornerRadius);
    EXPECT_EQ(Convert({layer}), Sizes({{2, 2}}));
    double side = 1;
    for (const slice& blade : cuts.GetPassList().front().GetSliceList()) {
      const Point& tip = blade.GetContList().front()->points.front().position;
      // The slices come in the order of the blades. Turned to the first blade's side, the tool
      // moves by half the gap where the rail is and by the whole gap on the other.
      EXPECT_NEAR(ballTip.y - side * tip.y, side == railSide ? gap / 2 : gap, 0.002)
          << railSide << ", " << side;
      side = -side;
    }
  }
}

// Along a straight blade the tool stands at the same place beside it everywhere, whatever rounding leaves of
// its ways.
TEST_F(RawCuts, FlatTipsStandAlikeAlongStraightBlades) {
  constexpr double kFlutes = 8, kInHub = 0.257;
  const double fillet = 24 * mathdef::kDegToRad, flank = 1.6 * mathdef::kDegToRad;
  const double lean = 8.4 * mathdef::kDegToRad;
  // Half a radian off x, so that coordinates along the blade are no round numbers and rounding
  // differs from place to place.
  const Point along(std::cos(0.5), std::sin(0.5), 0), toBlade(-along.y, along.x, 0), up(0, 0, 1);
  const auto getWay = [&](double angle) { return toBlade * std::cos(angle) + up * std::sin(angle); };
  const auto makePlane = [&](const Point& place, const Point& way) {
    return MakeObstacle(
        MakeTriangle(place - along * 900 - way * 500, place + along * 900 - way * 500, place + way * 500));
  };
  const Point normal = getWay(fillet + mathdef::kPi / 2), axis = getWay(mathdef::kPi / 2 - lean);
  // The direction in the disc's plane that goes deepest into the fillet: the reversed normal
  // without its part along the axis. The corner's touching place below follows from it.
  const Point low = (axis * axis.Dot(normal) - normal).Normalized();
  const Point tip = up * -kInHub, corner = tip + low * kDiscRadius + (axis - normal) * kCornerRadius;
  const auto position = MakePosition({});
  position->SetHubDir(up);
  // The first three gaps put the flank just beside the flutes and differ by 0.004, so that small
  // errors could decide between one way out and another. At 5 the flank is out of reach.
  for (const double gap : {0.198, 0.202, 0.206, 5.0}) {
    const Point rim = tip + getWay(-lean) * (kBallRadius + gap) + axis * kFlutes;
    krBladeApproach approach(kDiscRadius, kBallRadius, 0.01);
    for (const krToolObstacle& surface :
         {makePlane(corner, getWay(fillet)), makePlane(rim, getWay(flank + mathdef::kPi / 2))})
      approach.AddSurface(surface, surface);
    approach.AddFloor(makePlane({}, toBlade));
    double nearest = 1e9, farthest = -1e9;
    // Twelve starts that differ only by their place along the blade. How far the tool gets towards
    // the blade may vary by no more than 0.002 among them; where exactly it stands is left open.
    for (int i = 0; i < 12; ++i) {
      cc::krStaticPos tool(tip + normal + along * (0.37 * i), axis, {1, 0, 0});
      EXPECT_TRUE(approach.MoveToBlade(*position, {{.normal = normal, .share = 1}}, tool).isTouching) << gap;
      nearest = std::min(nearest, tool.point.Dot(toBlade));
      farthest = std::max(farthest, tool.point.Dot(toBlade));
    }
    EXPECT_NEAR(nearest, farthest, 0.002) << gap;
  }
}

// Where a blend cuts the hub alone, its ball stands there.
TEST_F(RawCuts, FlatTipsGoDownToTheHub) {
  const krToolObstacle hub = MakeObstacle(MakeTriangle({-500, -500, 0}, {500, -500, 0}, {0, 500, 0}));
  const auto space = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(Point(), Point(0, 0, 1));
  const auto layer = MakeLayer(
      {{MakeCut({MakePosition({50, 0, kBallRadius}, 30), MakePosition({55, 0, kBallRadius}, 30)})}});
  const auto approach = misc::MakeAutoPointer<krBladeApproach>(kDiscRadius, kBallRadius, 0.01);
  // The hub is added as the surface to go to, in place of a blade.
  approach->CutHub(kBallRadius);
  approach->AddSurface(hub, hub);
  layer->GetPointCreator()->toolCenterToTipDist = kCornerRadius;
  layer->GetPointCreator()->bladeApproach = approach;
  // The checker has no blades at all, so that the contact has to come from the hub's contour,
  // which is level at height 0 from radius 100 to 1.
  layer->contactAndNormalFinder = misc::MakeAutoPointer<krContactAndNormalFinder>(
      misc::MakeAutoPointer<krBallOnContourCollisionChecker>(space, kBallRadius),
      krContour::FromPoints({{100, 0}, {1, 0}}), space, kCornerRadius);
  EXPECT_EQ(Convert({layer}), Sizes({{2}}));
  // The disc's lower side.
  const double lean = 30 * mathdef::kDegToRad;
  for (const auto& point : cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points) {
    // Up the leaning axis from the tip to the disc's middle. From there the lower corner is
    // kDiscRadius * sin(30) further down, and its radius has to end on the hub at 0.
    const double middle = point.position.z + kCornerRadius * std::cos(lean);
    EXPECT_NEAR(middle - kDiscRadius * std::sin(lean) - kCornerRadius, 0, 0.002);
  }
}

TEST_F(RawCuts, PassesAreLayersUnlessCutsEndEarly) {
  const auto makeCut = [](double y) { return MakeCut({MakePosition({0, y, 0}), MakePosition({5, y, 0})}); };
  const auto broken = makeCut(3);
  // A layer with such a cut can't be one pass, so its two cuts become a pass each, while the three
  // complete cuts of the first layer share one.
  broken->isEndComplete = false;
  const auto layer = MakeLayer({{makeCut(0), makeCut(1)}, {makeCut(2)}});
  // A layer that has no point creator is passed over. Unlike `empty` below it doesn't end the job,
  // as the layer after it is still put out.
  const auto withoutPoints = misc::MakeAutoPointer<krImpellerLayer>();
  EXPECT_EQ(Convert({layer, withoutPoints, MakeLayer({{broken, makeCut(4)}})}), Sizes({{2, 2, 2}, {2}, {2}}));

  // The first layer that meets no blade ends the job, unless all layers are wanted. To finishing cuts those
  // above the blades' tips are no hindrance.
  const auto empty = MakeLayer({});
  EXPECT_EQ(Convert({layer, empty, layer}), Sizes({{2, 2, 2}}));
  EXPECT_EQ(Convert({empty, layer}), Sizes());
  krImpellerPatternParams& pattern =
      params.GetTpCalculationMethodsParams().GetImpellerParams().GetPatternParams();
  const auto roughing = pattern.GetPattern();
  pattern.SetPattern(krImpellerPatternParams::Pattern::IpBladeFinishing);
  // The two empty layers before the first cut are skipped, but the one after it ends the job, so
  // that the last layer is missing.
  EXPECT_EQ(Convert({empty, empty, layer, empty, layer}), Sizes({{2, 2, 2}}));
  // Back to roughing, so that the next result comes from the mode for rest material alone.
  pattern.SetPattern(roughing);
  GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  EXPECT_EQ(Convert({layer, empty, layer}), Sizes({{2, 2, 2}, {2, 2, 2}}));
}

TEST_F(RawCuts, RoughingCutsGoRoundTheHub) {
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  const test::Channel channel;
  const auto layer = misc::MakeAutoPointer<krImpellerLayer>();
  const auto tip = misc::MakeAutoPointer<krStaticPosCreator>();
  tip->toolCenterToTipDist = test::Channel::kBallRadius;
  layer->SetPointCreator(tip);
  layer->positionCreator = channel.creator;
  const auto area = std::make_shared<krRoughingArea>();
  area->first = std::make_shared<krDirRoughingArea>();
  // Behind a splitter a channel may widen to its side at once.
  for (const double wall : {0.0, 1.0})
    (*area->first)[wall] = channel.MakeSlice([&](double t) { return wall + t / 10; }, {{0, 5, 10}});
  // One cut between two walls that are alike along the channel except for a jump at the start,
  // where a straight move would be a long chord.
  area->cutCount = 1;
  layer->GetRoughAreas().push_back(area);
  Convert({layer});
  ASSERT_EQ(cuts.GetPassList().size(), 1);
  const auto& points = cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points;
  for (size_t i = 1; i < points.size(); ++i) {
    // The points themselves may all be right while the straight move between them dips below the
    // round hub. A chord is nearest to the axis in its middle, so that is where the radius is
    // checked.
    const Point middle = (points[i - 1].position + points[i].position) / 2;
    EXPECT_GT(std::hypot(middle.x, middle.y), test::Channel::kHubRadius - params.GetCutTolerance());
  }
}

// Opposite each other, two channels are alike. The tool stands 2 above its layer.
TEST_F(RawCuts, FlatTipsAreFollowedInOneOfAlikeChannels) {
  // Stands in for the real retractor: it moves the tool by a fixed 2 along its axis and counts the
  // calls. The count is atomic, so that it stays right if several threads retract at once.
  struct Retractor : krImpellerToolRetractor {
    void Retract(double, cc::krStaticPos& tool) override {
      ++count;
      tool.point += tool.axis * 2;
    }
    Accuracy GetAccuracy() const override { return {100, 0.01}; }
    std::atomic<int> count = 0;
  };
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  const test::Channel channel;
  int all = 0;
  // One sector has to come first, because its number of calls is what the round with two is
  // compared with.
  for (const int sectorCount : {1, 2}) {
    const auto layer = misc::MakeAutoPointer<krImpellerLayer>();
    const auto tip = misc::MakeAutoPointer<krStaticPosCreator>();
    tip->toolCenterToTipDist = test::Channel::kBallRadius;
    tip->sectorCount = sectorCount;
    layer->SetPointCreator(tip);
    layer->positionCreator = channel.creator;
    const auto retractor = misc::MakeAutoPointer<Retractor>();
    tip->retractor = retractor;
    for (const double turn : {0.0, mathdef::kPi}) {
      const auto area = std::make_shared<krRoughingArea>();
      area->first = std::make_shared<krDirRoughingArea>();
      for (const double wall : {0.0, 1.0}) {
        const auto slice = channel.MakeSlice([&](double) { return turn + wall; }, {{0, 5, 10}});
        // With the tool square to the hub, 2 along the axis are 2 of radius, which makes the
        // height above the hub easy to check below.
        for (const auto& position : *slice->front()) position->SetToolDir(position->GetHubDir());
        (*area->first)[wall] = slice;
      }
      area->cutCount = 3;
      area->kind = 0;
      // Two areas of the same kind whose turns differ by half a round are what lets one stand for
      // the other when there are two sectors.
      area->turn = turn;
      layer->GetRoughAreas().push_back(area);
    }
    Convert({layer});
    ASSERT_EQ(cuts.GetPassList().size(), 1);
    std::vector<Point> points;
    for (const slice& s : cuts.GetPassList().front().GetSliceList()) {
      for (const CIntersectionPoint& point : s.GetContList().front()->points)
        points.push_back(point.position);
    }
    // Two channels with 3 cuts of 3 positions each give 18 points, the first 9 in one channel and
    // the rest opposite.
    ASSERT_EQ(points.size(), 2 * 3 * 3);
    for (size_t i = 0; i < points.size() / 2; ++i) {
      const Point &point = points[i], &opposite = points[i + points.size() / 2];
      EXPECT_NEAR(std::hypot(point.x, point.y), test::Channel::kHubRadius + 2, 0.01);
      // Half a turn about z changes the signs of x and y. The bound is tight, since both the
      // copied and the newly found points have to fit.
      EXPECT_LT(Distance(opposite, Point(-point.x, -point.y, point.z)), 1e-9);
    }
    if (sectorCount == 1) all = retractor->count;
    // With two sectors half of the calls are enough: the second channel's points come from turning
    // those of the first.
    EXPECT_EQ(retractor->count, all / sectorCount);
  }
}

TEST_F(RawCuts, HelicalCutsGoOnWhereTheyMeet) {
  // Two blades, each with a cut that ends where its next layer begins; the last layer is apart.
  const auto makeLayer = [](double from, double to) {
    return MakeLayer({{MakeCut({MakePosition({0, 0, from}), MakePosition({0, 0, to})})},
                      {MakeCut({MakePosition({9, 0, from}), MakePosition({9, 0, to})})}});
  };
  // The first layer ends at 4, where the second begins, but the second ends at 3 and the third
  // begins at 2.
  const krMultiLayerRotConfSpace::Layers layers{makeLayer(5, 4), makeLayer(4, 3), makeLayer(2, 1)};
  EXPECT_EQ(Convert(layers), Sizes({{2, 2}, {2, 2}, {2, 2}}));
  GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdHelicalStartFromLeadingEdge);
  // Joined, two cuts of 2 points share the one where they meet, which leaves 3. The blades are
  // joined each for itself, and the third layer stays a pass of its own.
  EXPECT_EQ(Convert(layers), Sizes({{3, 3}, {2, 2}}));
}

TEST_F(RawCuts, SwarfPathsMakeOnePass) {
  const cc::krStaticPos a({0, 0, 0}, {0, 0, 1}, {1, 0, 0}), b({5, 0, 0}, {0, 0, 1}, {1, 0, 0});
  // There and back along the same line: each path becomes a slice, and both go into one pass.
  krLayerConverter(params, offsetter, contacts).AddSwarfPaths({{a, b}, {b, a}}, cuts);
  ASSERT_EQ(1, cuts.GetPassList().size());
  EXPECT_EQ(2, cuts.GetPassList().front().GetSliceList().size());
  EXPECT_TRUE(cuts.GetPassList().front().GetSliceList().front().GetContList().front()->points[0].marker);
}

TEST_F(RawCuts, MarksContoursOnWhichTheToolLeansBack) {
  // At -80 degrees the tool is 10 degrees from the way back, so a least angle of 5 is kept and one
  // of 15 is not. At -90 the angle is 0, which a least angle of 0 still allows, as an equal angle
  // isn't marked. At 80 it is 170 and far from any limit here.
  struct Case {
    double degrees, minLeadAngle;
    bool isMarked;
  };
  // The angle between the tool and the way back.
  for (const Case& c :
       {Case{-80, 5, false}, {-80, 15, true}, {-90, 0, false}, {-90, 1, true}, {80, 60, false}}) {
    Convert(
        {MakeLayer({{MakeCut({MakePosition({0, 0, 0}, c.degrees), MakePosition({9, 0, 0}, c.degrees)})}})});
    // Works on the finished contours in `cuts`, so it has to come after Convert.
    MarkSteepContours(cuts, c.minLeadAngle * mathdef::kDegToRad);
    EXPECT_EQ(c.isMarked, cuts.GetPassList()
                              .front()
                              .GetSliceList()
                              .front()
                              .GetContList()
                              .front()
                              ->HasAttribute<cadcam::krTPGenericAttributes::LeansBack>())
        << c.degrees << " " << c.minLeadAngle;
  }
}

TEST(ContactInfoStash, MovesGetTheContactsOfTheirPlace) {
  krTPContactInfoStash stash;
  CIntersectionPoint point;
  // Registers a contact at x and returns the index that the point got. The normal is as long as
  // the ball's radius here, while moves are to get it with a length of 1.
  const auto add = [&](double x, bool startsContour, bool isExtended = false) {
    krToolPosition position;
    position.SetSphereCenter({x, 0, kBallRadius});
    position.referencePoint = Point(x, 0, 0);
    position.referenceNormal = Point(0, 0, kBallRadius);
    position.SetIsExtended(isExtended);
    stash.RegisterContact(point, position, startsContour);
    return point.contactIndex;
  };
  EXPECT_EQ(0, add(0, true));
  EXPECT_EQ(1, add(10, false));
  EXPECT_EQ(1, add(12, false, true));  // beyond the blade's end
  // The contour begins beyond the blade, where there is no contact to keep. The point gets the
  // index that the next contact will have, so both this one and the one at 100 have 2.
  EXPECT_EQ(2, add(99, true, true));
  EXPECT_EQ(2, add(100, false));

  // The index may lie between two contacts: 0.25 is a quarter of the way from 0 to 10, hence 2.5.
  // A hair above 1 still means the contact at 10, although the place between 1 and 2 belongs to no
  // contour. Indices below the first or past the last contact give nothing.
  struct Case {
    double index;
    bool isLink;
    std::optional<double> x;
  };
  // Between two contours there is none.
  for (const Case& c : {Case{0, false, 0},
                        {0.25, false, 2.5},
                        {1 + 1e-10, false, 10},
                        {1.5, false, {}},
                        {2, false, 100},
                        {2.5, false, {}},
                        {-1, false, {}},
                        {1, true, {}}}) {
    cadcam::krToolPath path(measures::krUnitsFactory::Metric);
    const auto pass = misc::MakeAutoPointer<cadcam::krTPPass>();
    const auto slice = misc::MakeAutoPointer<cadcam::krTPSlice>();
    path.GetChildren().push_back(pass);
    pass->GetChildren().push_back(slice);
    // A link gets no contact even where its index would have one, since the tool is off the blade
    // there.
    if (c.isLink)
      slice->GetChildren().push_back(misc::MakeAutoPointer<cadcam::krTPLink>());
    else
      slice->GetChildren().push_back(misc::MakeAutoPointer<cadcam::krTPContour>());
    const auto move = misc::MakeAutoPointer<cadcam::kr5axMove>();
    // The index travels in the move's value, from which AttachContacts looks up the contact.
    move->SetMoveValue(c.index);
    path.AddMove(move);
    stash.AttachContacts(path);
    ASSERT_EQ(c.x.has_value(), move->HasContactData()) << c.index;
    if (!c.x) continue;
    EXPECT_NEAR(*c.x, move->GetContactPoint().x, 1e-6);
    EXPECT_EQ(1, move->GetContactNormal().z);
  }
}

}  // namespace
