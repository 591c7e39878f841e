// Tilts the loops round the blades of a wheel and measures how far shank and holder stay away.
#include "toolpathstrategies/multiblade/krnewtilter.h"

#include <gtest/gtest.h>

#include "mathdef/krangles.h"
#include "meshtools/smoothcontour.h"
#include "toolpathstrategies/multiblade/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/samplepoints.h"
#include "toolpathstrategies/multiblade/tests/wheelloops.h"

namespace {

using namespace RotConfSpace;
using mathdef::kDegToRad;
using test::Wheel;
using test::WheelLoops;
using Point = krToolPosition::Point;

constexpr double kBall = WheelLoops::kBallRadius, kTolerance = WheelLoops::kTolerance;
constexpr double kHolderRadius = 15, kHolderLength = 40;

// A wheel with a mill whose shank is as thick as its ball.
struct Fixture {
  explicit Fixture(const Wheel& wheel = {}, double holderGap = 50) : loops(wheel), holderStart(holderGap) {
    hub = misc::MakeAutoPointer<cadcam::krTMesh<double>>(
        CreateRevolvedMesh(*loops.space, *loops.geo.GetFloorContour(),
                           {0, loops.geo.GetFloorContour()->GetLength()}, kTolerance, WheelLoops::kMetric));
    // arborStart counts from the tip and so has kBall added, while holderStart counts from the
    // ball centre. With the default gap of 50 the arbor starts 40 above the centre, is 10 long and
    // ends where the holder begins.
    const double arborLength = 10, arborStart = kBall + holderGap - arborLength;
    const auto tool = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krSpherMill::Dimensions{
        WheelLoops::kMetric, 2 * kBall, 5, arborStart,
        cadcam::CreateCylindricalHolder(2 * kHolderRadius, kHolderLength, WheelLoops::kMetric),
        cadcam::CreateCylindricalArbor(2 * kBall, arborLength, WheelLoops::kMetric)});
    cc::krCollOpPartsParams parts;
    parts.checkArbor = parts.checkHolder = parts.checkCuttingPart = parts.checkShoulder = true;

    const collMap::krVirtualRotator rotator({0, 0, 1});
    const auto maps = misc::MakeAutoPointer<collMap::krTiltRotaryMapCreator>(rotator, 180);
    const auto checker = misc::MakeAutoPointer<cc::krCollOpMeshSet>(tool, parts);
    // Gives the same meshes to the rotary map and to the collision checker under one id. Each
    // count is read before its add, so it is the index that the first new tool or triangle gets;
    // the other way round the id would point past its own entries.
    const auto add = [&](uint32_t id, const meshtools::krMeshes& meshes) {
      params.mapMeshes.AddMesh(id, maps->GetToolCount());
      maps->AddTool(SamplePoints(1, rotator, meshes), tool,
                    {.ballRadius = kBall, .pivotHeight = kBall, .parts = parts, .tolerance = kTolerance / 4});
      params.checkedMeshes.AddMesh(id, checker->GetTriangleCount());
      checker->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshes), {kTolerance, 0, 0}, kTolerance);
    };
    add(0, loops.blades);
    add(5, {hub});
    // The ball touches the hub on purpose.
    cc::krCollOpMeshSet::Entry& hubEntry = checker->GetEntries().back();
    // Both adds have already run with the cutting part checked, so this change reaches just the
    // checker's entry for the hub, which is at the back because the hub was added last. The tool
    // is fetched again after SetParams so that it matches the changed parts.
    parts.checkCuttingPart = parts.checkTip = false;
    hubEntry.manager.SetParams(parts);
    hubEntry.tool = hubEntry.manager.GetCollTool(hubEntry.offsets);

    const auto positions = misc::MakeAutoPointer<krStaticPosCreator>();
    positions->toolCenterToTipDist = kBall;
    params.mapCreator = maps;
    params.collisionChecker = checker;
    params.staticPosCreator = positions;
    params.maxSideTiltAngle = 20 * kDegToRad;
    params.calcTolerance = kTolerance;
    params.impellerSize = 100;
    params.swellDistance = 4 * kBall;
  }

  krImpellerLayer MakeLayer(double offset) const {
    krImpellerLayer layer = loops.MakeLayer(offset);
    for (const auto& blade : layer.GetBlades()) {
      for (const auto& slice : *blade) {
        for (const auto& cut : *slice) SetCutDirections(*cut);
      }
    }
    return layer;
  }

  // Takes the direction at each position from its two neighbours. The cut must be a loop whose
  // last position repeats the first, and the ends look past that repeat: of positions 0 to 4, both
  // 0 and 4 use 3 and 1 and get the same direction. It needs at least two positions.
  static void SetCutDirections(krCut& cut) {
    for (auto position = cut.begin(); position != cut.end(); ++position) {
      const auto before = position != cut.begin() ? std::prev(position) : std::prev(cut.end(), 2);
      const auto after = std::next(position) != cut.end() ? std::next(position) : std::next(cut.begin());
      (*position)->SetCutDir(((*after)->GetSphereCenter() - (*before)->GetSphereCenter()).Normalized());
    }
  }

  // How deep a corner of the meshes lies in shank or holder. The hub may touch the cutting part.
  double GetDepth(const Point& center, const Point& axis) const {
    double depth = 0;
    // Heights count from the ball centre along the axis, which must have unit length for the dot
    // product to be a distance. Corners below shankStart or beyond the holder's far end are left
    // out.
    const auto check = [&](const cadcam::krTMesh<double>& mesh, double shankStart) {
      for (const Point& corner : mesh.GetPoints()) {
        const Point way = corner - center;
        const double height = way.Dot(axis);
        if (height < shankStart || height > holderStart + kHolderLength) continue;
        const double radius = height < holderStart ? kBall : kHolderRadius;
        const double across = (way - axis * height).Length();
        // In the holder the depth is the shorter way out, sideways or through the face towards the
        // ball: with the holder starting at 50, a corner at height 52 and 5 off the axis is min(15
        // - 5, 2) = 2 deep. For the shank the huge number leaves just the sideways way.
        if (across < radius) depth = std::max(depth, std::min(radius - across, height < holderStart ? 1e308 : height - holderStart));
      }
    };
    for (const auto& blade : loops.blades) check(*blade, 0);
    // The hub counts from 5 above the ball centre, since the ball is meant to touch it.
    check(*hub, 5);
    return depth;
  }

  WheelLoops loops;
  meshtools::krMeshPointer hub;
  double holderStart;
  krNewTilterParams params;
};

TEST(NewTilter, ShankAndHolderPassBetweenTheBlades) {
  const Fixture fixture;
  const krNewTilterInterface tilter(fixture.params);
  for (const double offset : {3.0, 9.0, 15.0}) {
    krImpellerLayer layer = fixture.MakeLayer(offset);
    size_t before = 0, after = 0, pieces = 0;
    for (const auto& blade : layer.GetBlades()) before += blade->front()->front()->size();
    tilter.Do(layer);
    // The depth comes from the fixture's own geometry and not from the tilter's checker, so an
    // error in the map or the checker can show up here.
    double deepest = 0;
    for (const auto& blade : layer.GetBlades()) {
      for (const auto& cut : *blade->front()) {
        after += cut->size();
        ++pieces;
        for (const auto& position : *cut) {
          deepest = std::max(deepest, fixture.GetDepth(position->GetSphereCenter(), position->GetToolDir()));
        }
      }
    }
    printf("offset %g: %zu -> %zu positions, %zu pieces, depth %g\n", offset, before, after, pieces, deepest);
    EXPECT_LT(deepest, 2 * kTolerance);
  }
}

}  // namespace
