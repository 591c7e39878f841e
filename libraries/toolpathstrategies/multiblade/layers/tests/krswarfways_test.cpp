// Passes round the blades for tools that lie along them.
#include "toolpathstrategies/multiblade/layers/krswarfways.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/tools/krmills.h"
#include "mathdef/tests/takeplace.h"
#include "params/kr5axparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerpatternparams.h"
#include "platform/os/tests/warnings.h"
#include "toolpathstrategies/multiblade/cuts/tests/meshotherwise.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"
#include "toolpathstrategies/multiblade/layers/tests/impellerjob.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;

// Puts made-up impeller blades before the generator of swarf passes and measures the tool
// positions that come back against the blades' own geometry. The tests write surfaces, parameters
// and cut tolerance into the fixture's shared impeller, geoSet and job first and call Create or
// CreateSwarfPaths afterwards, since a pass reflects what was set before it. Many checks split the
// way from the tool's tip to a blade point into a part along the axis and a part square to it, and
// compare the latter with the tool's radius. Others count the paths or read the warnings that were
// captured while the passes were made.
constexpr double kAsHighAsBlades = 36;  // flutes

// The shank passes the tip of a needle that it touches at no position, only on the way.
TEST_F(ImpellerJob, SwarfPassesPartWhereSomethingStandsBetweenTwoPositions) {
  // With a single layer one blade yields one path, so a second path can only come from a gap.
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  geoSet.ImpellerGeos.BladeSurfaces =
      misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{blades.front()});
  // The undisturbed path comes first: the needle is placed by its positions, and its size later
  // tells how many positions got lost.
  const auto whole = Create()->GetSwarfPaths();
  ASSERT_EQ(whole.size(), 1);

  constexpr double kHeight = 50;  // on the shank
  // The cross product with the axis, a unit vector, gives the distance from the axis line,
  // wherever along the tool the tip lies. Below zero the tip is inside the shank.
  const auto getRoom = [](const cc::krStaticPos& tool, const Wheel::Point& tip) {
    return (tip - tool.point).Cross(tool.axis).Length() - kBallRadius;
  };
  // On the straight way of the shank's side, where it's farthest from all positions.
  Wheel::Point tip, out;
  // Starting from zero leaves out places that some position already touches. If none is left, tip
  // and out are never set, and the assertion after the loop stops the test.
  double room = 0;
  for (auto to = std::next(whole.front().begin()); to != whole.front().end(); ++to) {
    const cc::krDynamicPos move(*std::prev(to), *to);
    // The two ends of the straight line that the axis draws at this height between neighbouring
    // positions. Its middle is where a tool on the way is farthest from both of them.
    const Wheel::Point from = move.GetStartAxisPoint(kHeight), way = move.GetEndAxisPoint(kHeight) - from;
    for (const double sign : {-1, 1}) {
      const Wheel::Point side = way.Cross(to->axis).Normalized() * sign;
      // Halfway, the shank would overlap this point by five tolerances. At the two ends of a step
      // of length s the axis is about hypot(kBallRadius - 5 * kTolerance, s / 2) away, so long
      // steps leave the point clear of both positions.
      const Wheel::Point place = from + way / 2 + side * (kBallRadius - 5 * kTolerance);
      double least = 1e9;
      // The whole path counts, not just the two neighbours, because a later position may come back
      // close to the same place.
      for (const auto& tool : whole.front()) least = std::min(least, getRoom(tool, place));
      if (least > room) room = least, tip = place, out = side;
    }
  }
  // The needle must stand clear of every position by a good margin. Otherwise a check of the
  // positions alone would find it, and the moves between them would go untested.
  ASSERT_GT(room, 5 * kTolerance);

  cadcam::krTriangleCollector<double> needle(1e-9);
  // A sliver one unit long and 0.2 wide at its far end. It points away from the axis, so that the
  // tip is what the shank meets first.
  needle.AddTriangle(tip, tip + out + Wheel::Point(0, 0, 0.1), tip + out - Wheel::Point(0, 0, 0.1));
  const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  mesh->Assign(needle);
  geoSet.ImpellerGeos.CheckSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{mesh});
  impeller.GetOffsetAndClearanceParams().SetGougeCheckFlg(true);
  const auto parted = Create()->GetSwarfPaths();
  EXPECT_EQ(parted.size(), 2);
  // Sums up the positions of both parts, to be compared with the whole path: no more than one may
  // be missing.
  size_t count = 0;
  for (const auto& path : parted) {
    count += path.size();
    for (auto next = std::next(path.begin()); next != path.end(); ++next) {
      // Looks between the positions, where the needle was put. Halfway along the old move it stood
      // five tolerances deep, so a move that still went past it would fail the limit of two.
      for (const double share : {0.25, 0.5, 0.75})
        EXPECT_GT(getRoom(cc::krDynamicPos(*std::prev(next), *next).GetPositionAt(share), tip),
                  -2 * kTolerance);
    }
  }
  EXPECT_GE(count + 1, whole.front().size());  // one between two gaps is no cut
}

// Beside these blades the tool's side lies too deep at some places, by a few thousandths.
TEST_F(ImpellerJob, SwarfPassesStayWholeWhereTheToolLacksAHair) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  // The tolerance is part of the case: it is given to the job before the pass is made, and the
  // allowed depth below grows with it.
  const struct {
    double tolerance;
    Wheel wheel;
  } cases[] = {
      {0.01, {.bladeCount = 1, .thickness = 1.32, .twist = -0.48, .from = 10.48, .to = 68.97, .lean = 0.24}},
      {0.0005,
       {.bladeCount = 1, .thickness = 1.14, .twist = -0.58, .from = 24.81, .to = 60.75, .lean = 0.19}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.tolerance);
    job.SetCutTolerance(c.tolerance);
    // Kept in a variable because the same mesh is handed to the generator and measured afterwards,
    // point by point.
    const meshtools::krMeshes blade = {c.wheel.MakeBlade(0)};
    geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(blade);
    const auto paths = Create()->GetSwarfPaths();
    ASSERT_EQ(paths.size(), 1);
    for (const Wheel::Point& point : std::as_const(*blade.front()).GetPoints()) {
      for (const auto& tool : paths.front()) {
        const Wheel::Point way = point - tool.point;
        // Points lower than the ball's centre are beside the round end, where the distance from
        // the axis says nothing about contact.
        if (way.Dot(tool.axis) < kBallRadius) continue;
        // A tenth more than the cut tolerance is allowed: at 0.01 a mesh point may lie up to 0.011
        // inside the tool. The assertion ends the test at the first point that is deeper, instead
        // of reporting thousands.
        ASSERT_GT(way.Cross(tool.axis).Length(), kBallRadius - 1.1 * c.tolerance);
      }
    }
  }
}

// Beside the low end a wide fillet leaves little of the blade's side, and any direction would fit it. Where
// the blade's lines lie askew to the way, the tool may also stand upright to that.
TEST_F(ImpellerJob, SwarfPassesDoNotLieDownBesideLowEnds) {
  // One blade with the tool that goes round it. The last field has a default, so a case names it
  // only where more leaning is to be accepted.
  struct Case {
    Wheel wheel;
    double tolerance, radius, fluteLength, taper;
    double mostLeaning = 0.04;  // of the way
  };
  // Fields that an initializer doesn't name keep the defaults of Wheel. So the blade that leans
  // over the hub further down takes its blade count and fillet from there.
  const Wheel straight{
      .bladeCount = 2, .thickness = 1.3, .twist = -0.45, .from = 7.5, .to = 79.7, .fillet = 4.14};
  const Wheel askew{.bladeCount = 1,
                    .thickness = 2.35,
                    .twist = -0.834,
                    .from = 7.34,
                    .to = 81.7,
                    .fillet = 4.75,
                    .lean = -0.214};
  // It leans over the hub, and the tool gets into no corner below it.
  const Wheel leaningOver{.thickness = 2.47, .twist = 0.509, .from = 4.23, .to = 76.4, .lean = 0.166};
  // However the tool leans, it leaves much there.
  const Wheel bent{.bladeCount = 1,
                   .thickness = 3.35,
                   .twist = 0.7,
                   .from = 3.29,
                   .to = 77.6,
                   .fillet = 4.85,
                   .lean = 0.25};
  // A tip that went on down to the hub would stick in its fillet, unless the tool lay down.
  const Wheel hollow{.bladeCount = 1,
                     .thickness = 2.69,
                     .twist = 1.14,
                     .from = 8.44,
                     .to = 80,
                     .fillet = 2.64,
                     .lean = 0.149};
  // Lying down, the tool would be hardly closer.
  const Wheel twisted{.bladeCount = 1,
                      .thickness = 2.47,
                      .twist = 1.1,
                      .from = 2.13,
                      .to = 78,
                      .fillet = 4.73,
                      .lean = 0.076};
  // On an eighth of the way the tool lies clearly closer when it leans far; beside that, hardly.
  const Wheel thin{
      .bladeCount = 1, .thickness = 1.28, .twist = -0.621, .from = 8.38, .to = 78.1, .lean = -0.238};
  // Only the first element names its type. The list's type is deduced from it, and the other
  // braces are then converted to Case; without that name the loop wouldn't compile.
  for (const Case& one : {Case{straight, 0.03, 4.12, 43, 0},
                          {askew, 0.01, 4.36, 42, 3.1},
                          {bent, 0.01, 4.5, 44, 0},
                          {leaningOver, 0.01, 2.42, 38.8, 0},
                          {hollow, 0.01, 2.15, 41.9, 3.32},
                          {twisted, 0.01, 2.18, 39.6, 0},
                          {thin, 0.01, 4.49, 42.3, 0, 0.15}}) {
    SCOPED_TRACE(one.wheel.twist);
    job.SetCutTolerance(one.tolerance);
    const auto paths = CreateSwarfPaths(one.wheel, one.radius, one.fluteLength, 77, one.taper);
    ASSERT_EQ(paths.size(), 1);
    // Copied into a vector because the steps below are found by index.
    const std::vector<cc::krStaticPos> path(paths.front().begin(), paths.front().end());
    // The way is measured at the ball's centre. That stays in place when the tool merely tilts
    // about it, while the tip would swing and feign a movement.
    const auto getCenter = [&](size_t i) { return path[i].point + path[i].axis * one.radius; };
    const auto getFoot = [&](int place) { return one.wheel.GetPlace(0, place, 0, one.radius); };
    double way = 0, leaning = 0;
    for (size_t i = 1; i < path.size(); ++i) {
      const Wheel::Point center = getCenter(i), step = center - getCenter(i - 1);
      // Finds the place round the blade whose foot is closest to the ball's centre by trying them
      // all. The blade's own direction is then read at that place.
      int nearest = 0;
      for (int place = 0; place < Wheel::kPlaces; ++place) {
        if (cadcam::Distance(getFoot(place), center) < cadcam::Distance(getFoot(nearest), center))
          nearest = place;
      }
      // The line of the blade from its foot to its top at that place, the direction that a tool
      // lying along the side would take.
      const Wheel::Point ruling = one.wheel.GetPlace(0, nearest, 1, one.radius) - getFoot(nearest);
      // The double cross product takes from the ruling what lies along the way and leaves the part
      // square to it. Together with the way it spans the plane in which the lead is measured.
      const Wheel::Point along = step.Normalized(), up = along.Cross(ruling).Cross(along).Normalized();
      // Degrees by which an axis leans ahead along the way, negative when it lags behind. Leaning
      // to the side drops out. An axis with 0.5 along the way and 0.866 upwards has a lead of 30.
      const auto getLead = [&](const Wheel::Point& axis) {
        return std::atan2(axis.Dot(along), axis.Dot(up)) * 180 / std::numbers::pi;
      };
      const double lead = getLead(path[i].axis), asBlade = getLead(ruling);
      way += step.Length();
      // Upright to the way and parallel to the blade are both fine, and so is anything between
      // them, with 30 degrees to spare on either side. If the blade leads by 20, leads from -30 to
      // 50 are accepted; if it lags by 25, those from -55 to 30.
      if (lead < std::min(0.0, asBlade) - 30 || lead > std::max(0.0, asBlade) + 30) leaning += step.Length();
    }
    // A share of the length rather than of the positions, so that closely spaced positions don't
    // weigh more. On a way of 100, less than 4 may be passed leaning, or less than 15 for the thin
    // blade.
    EXPECT_LT(leaning / way, one.mostLeaning);
  }
}

// They aren't held off by sides that they take for fillets.
TEST_F(ImpellerJob, TaperedMillsReachDownToWideFillets) {
  // Here the angle of the taper is given in degrees and passed on as such. It is turned into
  // radians only for the measuring below.
  const struct {
    Wheel single;
    double tolerance, radius, degrees, fluteLength;
  } cases[] = {{{.bladeCount = 1,
                 .thickness = 2.5,
                 .twist = 1.2,
                 .from = 3.7,
                 .to = 76.2,
                 .fillet = 4.5,
                 .lean = 0.045},
                0.01,
                3.96,
                4.38,
                42.7},
               // Along the tool's own lines hardly anything stays, however it stands beside the low end.
               {{.bladeCount = 1,
                 .thickness = 1.84,
                 .twist = 0.96,
                 .from = 8,
                 .to = 77.1,
                 .fillet = 4.11,
                 .lean = 0.0132},
                0.03,
                3.26,
                4.97,
                38.8}};
  for (const auto& [single, tolerance, radius, degrees, fluteLength] : cases) {
    SCOPED_TRACE(radius);
    job.SetCutTolerance(tolerance);
    const auto paths = CreateSwarfPaths(single, radius, fluteLength, 89, degrees);
    ASSERT_EQ(paths.size(), 1);
    const double taper = degrees * std::numbers::pi / 180;
    // The largest over the places of the smallest over the positions: the place that the tool
    // comes least close to decides.
    double most = 0;
    for (int place = 0; place < Wheel::kPlaces; ++place) {
      // Places run along one flank, round an edge, along the other flank and round the other edge.
      // The remainder lets both flanks share one range of numbers.
      const int along = place % (Wheel::kAlong + Wheel::kRound);
      if (along < 10 || along > Wheel::kAlong - 10) continue;  // the tool turns round the edges
      // The second point of the column above its fillet; GetShareLeft counts the side from kArc +
      // 1 on.
      const Wheel::Point aboveFillet = single.MakeColumn(0, place)[Wheel::kArc + 2];
      double left = 1e9;
      for (const auto& tool : paths.front()) {
        const Wheel::Point way = aboveFillet - tool.point;
        // Unlike in the other tests, the height is taken from the ball's centre instead of the
        // tip, because the taper's distance is reckoned from there.
        const double up = way.Dot(tool.axis) - radius, aside = way.Cross(tool.axis).Length();
        // Square to the flank.
        const double toFlank = aside * std::cos(taper) - up * std::sin(taper);
        // Keeps the closest approach of any position; below zero the tool reaches into the point.
        // Beside the flank of the first case's tool, with a radius of 3.96 and 4.38 degrees, a
        // point 5 from the axis and 10 above the centre is 5 * 0.997 - 10 * 0.076 = 4.22 from the
        // centre square to the flank, so about 0.26 is left.
        left = std::min(left, (up > aside * std::tan(taper) ? toFlank : std::hypot(aside, up)) - radius);
      }
      most = std::max(most, left);
    }
    EXPECT_LT(most, 0.5);
  }
}

// Where nothing tells how to lean, the tool would turn on the spot.
TEST_F(ImpellerJob, SwarfPassesTurnGentlyRoundLowEnds) {
  // The flag goes to CreateSwarfPaths as its last argument and also loosens the limit for the
  // turning, from 5 to 8 degrees.
  const struct {
    Wheel wheel;
    double radius;
    bool isFlat;
  } cases[] = {{{.thickness = 3.28, .twist = -1.14, .from = 2.22, .to = 76.3, .fillet = 4.73, .lean = 0.18},
                2.97,
                false},
               {{.thickness = 2.23, .twist = 0.126, .from = 2.25, .to = 84.8, .fillet = 3.35, .lean = 0.246},
                3.62,
                true},
               // The tool steps from the hub onto the fillet.
               {{.thickness = 2.59, .twist = -0.903, .from = 8.63, .to = 84.6, .fillet = 2.92, .lean = 0.306},
                2.27,
                false},
               {{.thickness = 1.39, .twist = 0.338, .from = 5.18, .to = 77, .fillet = 4.11, .lean = -0.139},
                3.87,
                true}};
  for (const auto& c : cases) {
    // The index of the case, from the distance of two pointers. It holds because c is a reference
    // into the array; a copy would have an unrelated address.
    SCOPED_TRACE(&c - cases);
    const auto paths = CreateSwarfPaths(c.wheel, c.radius, 38.6, 81, 0, c.isFlat);
    ASSERT_EQ(paths.size(), 1);
    const std::vector<cc::krStaticPos> path(paths.front().begin(), paths.front().end());
    const auto getCenter = [&](size_t i) { return path[i].point + path[i].axis * c.radius; };
    double worst = 0;
    // Takes the greatest angle between any two axes that are no more than one unit of way apart.
    // Turning about the ball's centre adds nothing to the way, so a turn on the spot counts in
    // full.
    for (size_t from = 0; from < path.size(); ++from) {
      double way = 0;
      for (size_t to = from + 1; to < path.size(); ++to) {
        way += cadcam::Distance(getCenter(to - 1), getCenter(to));
        // With steps of 0.4 a position is compared with the next two, at 0.4 and 0.8, and the
        // third at 1.2 ends the search. The way only grows, so nothing later could be within reach
        // again.
        if (way > 1) break;
        // Rounding can lift the product of two equal unit vectors a little above 1, for which acos
        // gives no number.
        worst = std::max(worst, std::acos(std::min(1.0, path[from].axis.Dot(path[to].axis))));
      }
    }
    EXPECT_LT(worst * 180 / std::numbers::pi, c.isFlat ? 8 : 5);
  }
}

// Faces of a solid are meshed one by one: a coarse tip stands out beside the hollow side of its blade.
TEST_F(ImpellerJob, SwarfPassesGoRoundCoarseTips) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  // The step has to divide kAlong, or the last pair of triangles would run past the flank into the
  // edge. Half of the places is one flank with one edge.
  constexpr int kStep = 6, kAlong = Wheel::kAlong, kHalf = Wheel::kPlaces / 2;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto getSide = [&](int place) { return wheel.GetPlace(0, place, 1); };
  // The place across the blade. The numbers go on round it, so they run backwards on the other
  // flank: 0 faces the flank's last place, and kAlong faces its first.
  const auto getOther = [&](int place) { return wheel.GetPlace(0, kHalf + kAlong - place, 1); };
  // Covers the top with flat strips, six places long. Their straight sides cut across the finer
  // curve of the flanks, and so stand out where a flank is hollow.
  for (int i = 0; i < kAlong; i += kStep) {
    triangles.AddTriangle(getSide(i), getSide(i + kStep), getOther(i));
    triangles.AddTriangle(getOther(i), getSide(i + kStep), getOther(i + kStep));
  }
  const auto tip = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
  tip->Assign(triangles);
  const meshtools::krMeshes blade = {blades.front(), tip};
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(blade);
  const auto paths = Create()->GetSwarfPaths();
  ASSERT_EQ(paths.size(), 1);
  // Measures against both meshes, the blade and its coarse tip, as the tool has to keep off
  // either.
  const distTool::krDistToolMeshPoint distance(NumberMeshes(blade));
  for (const auto& tool : paths.front()) {
    // Samples the axis every half unit from the ball's centre upwards. No point of the meshes may
    // be nearer to it than the radius, but for a little more than the tolerance.
    for (double height = kBallRadius; height < 60; height += 0.5)
      ASSERT_GT(distance.GetDistance(tool.point + tool.axis * height), kBallRadius - 1.1 * kTolerance);
  }
}

// Flanks and edges in turn.
meshtools::krMeshes SplitIntoFaces(const meshtools::krMeshPointer& blade) {
  // Triangles per place. This relies on the blade's triangles being listed place after place, with
  // the same number for each; otherwise the ranges cut below wouldn't fall on the borders of the
  // faces.
  const size_t height = blade->GetNumberOfTriangles() / Wheel::kPlaces;
  meshtools::krMeshes faces;
  std::ptrdiff_t first = 0;
  // Follows the order in which the places go round the blade. The four counts add up to kPlaces,
  // so the faces share out the triangles without gap or overlap.
  for (const int places : {Wheel::kAlong, Wheel::kRound, Wheel::kAlong, Wheel::kRound}) {
    const auto end = first + static_cast<std::ptrdiff_t>(places * height);
    faces.push_back(misc::MakeAutoPointer<cadcam::krTMesh<double>>(*blade));
    // The shorter list is built in full from the old one's iterators before it replaces that, so
    // reading and writing the same list does no harm.
    faces.back()->ChangeTriangles(
        [&](auto& triangles) { triangles = {triangles.begin() + first, triangles.begin() + end}; });
    first = end;
  }
  return faces;
}

// Of a blade that leans, one flank ends almost at the hub, and the other one well above it.
TEST_F(ImpellerJob, SwarfPassesGoRoundBladesInFacesWithoutTheirFillets) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  // Returns the length that the tip travels on the first path. Comparing lengths is enough here: a
  // pass that left out a face or strayed round an open border would differ by far more than the
  // few per cent allowed.
  const auto measurePath = [&](const meshtools::krMeshes& surfaces) {
    geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(surfaces);
    const auto paths = Create()->GetSwarfPaths();
    std::vector<Wheel::Point> points;
    for (const auto& tool : paths.front()) points.push_back(tool.point);
    double length = 0;
    for (size_t i = 1; i < points.size(); ++i) length += cadcam::Distance(points[i - 1], points[i]);
    return length;
  };
  // The faces come from a blade with a fillet that is left out, so their lower ends are open. The
  // pass to compare with goes round the same blade made without any fillet, as one mesh.
  const Wheel leaning = {.twist = 0.5, .fillet = 1, .lean = 0.35};
  const meshtools::krMeshes faces = SplitIntoFaces(leaning.MakeBlade(0, Wheel::Part::Flank));
  const double whole = measurePath({Wheel{.twist = 0.5, .lean = 0.35}.MakeBlade(0)});
  EXPECT_NEAR(measurePath(faces), whole, 0.05 * whole);
  // Faces that were meshed one by one meet but for rounding.
  for (size_t i = 0; i < faces.size(); ++i) {
    // Moves each face by its index times 1e-9, so that points on shared borders are no longer
    // equal: neighbours differ by 1e-9, and the last face from the first by 3e-9. The first face
    // stays where it was.
    cadcam::krTMesh<double>::Points points = std::as_const(*faces[i]).GetPoints();
    for (Wheel::Point& point : points) point.x += 1e-9 * static_cast<double>(i);
    faces[i]->SetPoints(std::move(points));
  }
  EXPECT_NEAR(measurePath(faces), whole, 0.05 * whole);
}

// Copies of a surface, even ones turned inside out, must change neither the pass nor what is
// warned of. The results are compared with ==, without any tolerance, so the copies mustn't even
// shift the rounding.
TEST_F(ImpellerJob, SurfacesOfSwarfedBladesMayComeTwice) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  const auto cut = [&](const meshtools::krMeshes& surfaces) {
    geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(surfaces);
    // Has to exist before Create is called, or the texts would be missed. They are handed back
    // along with the tip points of all paths.
    const os::test::Warnings warnings;
    const auto paths = Create(MakeBallMill(kAsHighAsBlades))->GetSwarfPaths();
    std::vector<Wheel::Point> points;
    for (const auto& path : paths) {
      for (const auto& tool : path) points.push_back(tool.point);
    }
    return std::pair(points, warnings.texts);
  };
  const Wheel bulging{.bladeCount = 1, .thickness = 5.9, .twist = -0.33, .from = 35, .to = 80, .lean = -0.24};
  const auto blade = bulging.MakeBlade(0);
  const meshtools::krMeshes faces = SplitIntoFaces(blade);
  const auto once = cut(faces);
  const auto cantFollow = [](const std::wstring& warning) {
    return warning.starts_with(L"The tool's side can't follow some blades");
  };
  // Makes sure that there is a warning at all. The thick blade is chosen for that; with nothing to
  // warn of, the comparison of the texts below would prove little.
  ASSERT_TRUE(std::ranges::any_of(once.second, cantFollow));
  meshtools::krMeshes twice;
  for (const auto& face : faces) {
    const auto back = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*face);
    // Swapping two corners turns a triangle round, so its normal points into the blade.
    back->ChangeTriangles([](auto& triangles) {
      for (auto& triangle : triangles) std::swap(triangle.vertices[0], triangle.vertices[1]);
    });
    // Four faces become twelve meshes: each comes twice as it is and once turned round.
    twice.insert(twice.end(), {face, face, back});
  }
  EXPECT_TRUE(cut(twice) == once);
  // A copy may be meshed by itself.
  meshtools::krMeshes whole = {blade}, copy = {blade};
  // Different tolerances give the two copies different triangles, which lie close together without
  // matching. The pass may therefore differ slightly, and just the warning is asked for.
  MeshOtherwise(whole, kTolerance / 4);
  MeshOtherwise(copy, kTolerance / 8);
  whole.push_back(copy.front());
  EXPECT_TRUE(std::ranges::any_of(cut(whole).second, cantFollow));
}

// A ball that rolls in the corner touches twisted blades higher than where they meet the hub.
TEST_F(ImpellerJob, SwarfPassesCanFollowTheLowestContactOfABall) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  // Hides the fixture's wheel of the same name, so that everything below refers to these two
  // blades.
  const Wheel wheel = {.bladeCount = 2, .twist = 0.5, .from = 10, .to = 70};
  const meshtools::krMeshes two = {wheel.MakeBlade(0), wheel.MakeBlade(1)};
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(two);
  // Has to run before the setting is switched on, for it is what the changed pass is compared
  // with.
  const auto plain = Create()->GetSwarfPaths();
  job.SetResearchProjectSettings(L"GenericSlicing=true\nSwarfCalcLowestSphereContactPath=true");
  const auto changed = Create()->GetSwarfPaths();
  ASSERT_EQ(plain.size(), 2);
  ASSERT_EQ(changed.size(), 2);
  for (int i = 0; i < 2; ++i) {
    // Pairs the paths by their order, and takes them to come in the order in which the blades were
    // given.
    const auto &path = *std::next(changed.begin(), i), &before = *std::next(plain.begin(), i);
    const distTool::krDistToolMeshPoint distance({{0, two[i].Get()}});
    double aside = 0;
    for (const auto& tool : path) {
      // What lies between the ball and its own blade. The two limits together demand contact: no
      // deeper than one and a half tolerances, and no farther off than ten.
      const double gap = distance.GetDistance(tool.point + tool.axis * kBallRadius) - kBallRadius;
      EXPECT_GT(gap, -1.5 * kTolerance);
      EXPECT_LT(gap, 10 * kTolerance);
      double nearest = 1e9;
      // Compared with the closest axis of the whole former pass, since the positions of the two
      // needn't match one by one.
      for (const auto& other : before) nearest = std::min(nearest, cadcam::Distance(other.axis, tool.axis));
      aside = std::max(aside, nearest);
    }
    // Shows that the setting has an effect at all. Between unit vectors 0.005 is an angle of about
    // 0.3 degrees, and somewhere on the path the axes must differ by more.
    EXPECT_GT(aside, 0.005);
  }
}

// Along the blade whose middle is the nearest.
double FindDegrees(const Wheel& wheel, const Wheel::Point& place) {
  // Tries the middles of all blades in steps of half a degree and a twentieth of the height, so
  // the answer is no finer than half a degree. It tells how far along the blade the place is, not
  // on which blade.
  double found = 0, nearest = 1e308;
  for (int blade = 0; blade < wheel.bladeCount; ++blade) {
    for (double degrees = wheel.from; degrees <= wheel.to; degrees += 0.5) {
      for (double height = 0; height <= 1; height += 0.05) {
        const double distance = Distance(wheel.GetMiddle(blade, degrees, height), place);
        if (distance < nearest) nearest = distance, found = degrees;
      }
    }
  }
  return found;
}

TEST_F(ImpellerJob, WarnsOfBladesThatSwarfPassesLeaveUncut) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  // Two blades, of which the first has nothing put on it until the last case. So it shows that
  // trouble at one blade doesn't cost the other its pass.
  geoSet.ImpellerGeos.BladeSurfaces =
      misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{blades[0], blades[1]});
  impeller.GetOffsetAndClearanceParams().SetGougeCheckFlg(true);
  impeller.GetOffsetAndClearanceParams().SetCheckSurfacesClearance(1);
  // The tool shall keep off the second one, off a fifth of it, off two places with less than its width
  // between them, or off one that lies nearer than that to where the pass round the blade begins.
  const Wheel part = {.from = 40, .to = 56}, first = {.from = 40, .to = 42}, second = {.from = 55, .to = 57},
              atStart = {.from = 5, .to = 6};
  const std::wstring inPart = L"Some blades are cut only in part: ";
  // Two paths are one round each blade. One means that a blade is lost, and more than two that a
  // pass was split at the place to keep off.
  const struct {
    meshtools::krMeshes keepOff;
    size_t pathCount;
    std::wstring warning;
    double from = 0, to = 90;  // degrees, between which the place lies
  } cases[] = {{{}, 2, L""},
               {{blades[1]}, 1, inPart},
               {{part.MakeBlade(1)}, 4, inPart, 40, 56},
               {{first.MakeBlade(1), second.MakeBlade(1)}, 4, inPart, 37, 60},
               {{atStart.MakeBlade(1)}, 4, inPart, 0, 12},
               // From the hub to the tips the tool would go through a shroud.
               {{Wheel::MakeRevolved([](double degrees) { return Wheel::GetTip(1.2 * degrees - 9); })},
                0,
                L"The blades stay uncut: "}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    geoSet.ImpellerGeos.CheckSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(c.keepOff);
    os::test::Warnings warnings;
    EXPECT_EQ(Create(MakeBallMill(kAsHighAsBlades))->GetSwarfPaths().size(), c.pathCount);
    // TakePlace takes the place out of the text, hence the reference that isn't const. The
    // comparison after the loop relies on that, as it expects the bare sentence.
    for (std::wstring& warning : warnings.texts) {
      const auto place = measures::test::TakePlace(warning);
      ASSERT_TRUE(place);
      // When both blades stay uncut the place may be on either one. Otherwise the list below holds
      // the second blade twice, so the place has to be there.
      const bool isBothBlades = c.pathCount == 0;
      EXPECT_LT(GetDistance({blades[isBothBlades ? 0 : 1], blades[1]}, *place), kRounding);
      EXPECT_GT(FindDegrees(wheel, *place), c.from);
      EXPECT_LT(FindDegrees(wheel, *place), c.to);
    }
    // The flag becomes a count of 0 or 1: a case without a warning expects none at all, and the
    // others expect exactly one, word for word.
    EXPECT_EQ(warnings.texts,
              std::vector<std::wstring>(!c.warning.empty(),
                                        c.warning + L"check surfaces, such as a shroud or clamps, are in the "
                                                    L"way of a tool that lies along them."));
  }
}

// The shank above the flutes cuts nothing, and may be thicker.
TEST_F(ImpellerJob, SwarfPassesTouchWhereTheToolHasFlutesAndTellWhatTheyLeave) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  const auto units = measures::krUnitsFactory::Metric;
  // The shank is given as a radius and doubled where the tool is made. In the last case it is
  // thicker than the flutes by 0.3 all round, so it holds them off wherever the blade is higher
  // than they reach.
  const struct {
    const char* name;
    Wheel wheel;
    double flutes, shank;
    double rest;  // on nine tenths of what the flutes reach
    bool isTold;
  } cases[] = {
      {"a blade that twists", {.bladeCount = 1}, 20, kBallRadius, 0.1, false},
      {"a thick blade that bulges",
       {.bladeCount = 1, .thickness = 5.9, .twist = -0.33, .from = 35, .to = 80, .lean = -0.24},
       10,
       kBallRadius,
       0.7,
       true},
      {"a thick shank", {.bladeCount = 1, .twist = 0.3}, 12, kBallRadius + 0.3, 0.3, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    SetBlade(c.wheel);
    const cadcam::krTypedRevolvedTool::Dimensions size{units,
                                                       2 * kBallRadius,
                                                       c.flutes,
                                                       60,
                                                       cadcam::krHolderDefinition(units),
                                                       cadcam::krArborDefinition(units)};
    const os::test::Warnings warnings;
    const auto paths =
        Create(cadcam::krSpherMill(size.WithShoulder(2 * c.shank, c.flutes)).Clone())->GetSwarfPaths();
    const bool isTold = std::ranges::any_of(warnings.texts, [](const std::wstring& text) {
      return text.starts_with(L"The tool's side can't follow some blades");
    });
    EXPECT_EQ(isTold, c.isTold);
    EXPECT_EQ(paths.size(), 1);
    std::vector<double> rests;
    // Starts at zero, so it records overlap alone and ignores positions that stay clear.
    double deepest = 0;
    for (int place = 0; place < Wheel::kPlaces; place += 4) {
      for (double height = 0.05; height < 1; height += 0.05) {
        const Wheel::Point point = c.wheel.GetPlace(0, place, height);
        // A point that no flute ever comes beside counts as having a whole radius left on it,
        // instead of being passed over.
        double rest = kBallRadius;
        for (const auto& path : paths) {
          for (const auto& tool : path) {
            const double up = (point - tool.point).Dot(tool.axis),
                         aside = (point - tool.point).Cross(tool.axis).Length();
            // Beside the ball the radius changes with the height, so those positions are left out
            // for this point.
            if (up < kBallRadius) continue;
            // What is left counts only beside the flutes, but overlap counts along the whole tool.
            // With flutes of 12, a point 15 above the tip is measured against the shank's radius
            // and doesn't count as cut.
            if (up < c.flutes) rest = std::min(rest, aside - kBallRadius);
            deepest = std::max(deepest, (up < c.flutes ? kBallRadius : c.shank) - aside);
          }
        }
        // Keeps to a band that the flutes can surely reach, above the ball and well below their
        // end. It mustn't be empty, since the sorted list is indexed below: flutes of 10 end it at
        // 7, so kBallRadius has to stay below about 4.6.
        const double fromHub = Wheel::GetWayFromHub(point).first;
        if (fromHub > 1.5 * kBallRadius && fromHub < 0.7 * c.flutes) rests.push_back(rest);
      }
    }
    std::ranges::sort(rests);
    EXPECT_LT(deepest, 1.5 * kTolerance);
    // With 200 values this is the one at index 180, so a tenth of the points may have more left on
    // them, however much that is.
    EXPECT_LT(rests[rests.size() * 9 / 10], c.rest);
  }
}

// Above the short shoulder the arbor is a little thicker than the tool, and the blade higher than that:
// upright the tool would only get half way round.
TEST_F(ImpellerJob, SwarfPassesLeanToKeepTheArborOffTheBlade) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  // The blade is beside three parts of the tool: flutes up to 12, a neck of the same radius up to
  // 30, and above that the arbor, which is wider by 0.5 all round.
  constexpr double kFlutes = 12, kShoulder = 30, kArborRadius = kBallRadius + 0.5;
  const auto units = measures::krUnitsFactory::Metric;
  const cadcam::krSpherMill mill({.units = units,
                                  .diameter = 2 * kBallRadius,
                                  .fluteLength = kFlutes,
                                  .shoulderLength = kShoulder,
                                  .holder = cadcam::krHolderDefinition(units),
                                  .arbor = cadcam::CreateCylindricalArbor(2 * kArborRadius, 30, units)});
  for (const double twist : {0.6, 1.0}) {
    SCOPED_TRACE(twist);
    const Wheel single = {.bladeCount = 1, .thickness = 2, .twist = twist, .from = 10, .to = 80};
    SetBlade(single);
    const auto paths = Create(mill.Clone())->GetSwarfPaths();
    ASSERT_EQ(paths.size(), 1);
    double deepest = 0, most = 0;
    for (int place = 0; place < Wheel::kPlaces; place += 2) {
      // The least that is left at any height of this place. One height where the flutes come close
      // is enough; the maximum taken below then asks that of every place looked at, and so of the
      // whole way round.
      double least = 1e9;
      for (double height = 0.05; height <= 1; height += 0.05) {
        const Wheel::Point point = single.GetPlace(0, place, height);
        for (const auto& tool : paths.front()) {
          const double up = (point - tool.point).Dot(tool.axis),
                       aside = (point - tool.point).Cross(tool.axis).Length();
          if (up < kBallRadius) continue;
          // Compares with the radius that the tool has at this height, that of the arbor from the
          // shoulder on. The arbor is taken to go on without end, which can only make the check
          // stricter.
          deepest = std::max(deepest, (up < kShoulder ? kBallRadius : kArborRadius) - aside);
          if (up < kFlutes) least = std::min(least, aside - kBallRadius);
        }
      }
      most = std::max(most, least);
    }
    EXPECT_LT(deepest, 1.5 * kTolerance);
    EXPECT_LT(most, 0.1);  // all round
  }
}

// However little of the one before it reaches: something stands all round that.
TEST_F(ImpellerJob, ShortToolsCutEachBladeAsFarAsTheyCan) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  const auto units = measures::krUnitsFactory::Metric;
  const cadcam::krSpherMill mill({.units = units,
                                  .diameter = 2 * kBallRadius,
                                  .fluteLength = 12,
                                  .shoulderLength = 30,
                                  .holder = cadcam::krHolderDefinition(units),
                                  .arbor = cadcam::CreateCylindricalArbor(2 * kBallRadius + 1, 30, units)});
  const Wheel two = {.bladeCount = 2, .thickness = 2, .twist = 0.6, .from = 10, .to = 80};
  // The same wheel with thicker blades: its first blade encloses the first one to be cut on all
  // sides and serves as the check surface. The second blade stays free.
  Wheel around = two;
  around.thickness += 3 * kBallRadius;
  geoSet.ImpellerGeos.BladeSurfaces =
      misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{two.MakeBlade(0), two.MakeBlade(1)});
  geoSet.ImpellerGeos.CheckSurfaces =
      misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{around.MakeBlade(0)});
  impeller.GetOffsetAndClearanceParams().SetGougeCheckFlg(true);
  const auto paths = Create(mill.Clone())->GetSwarfPaths();
  // The one path left is that round the second blade. Its first and last positions meet, which
  // they would not if the pass had been broken off because of the first.
  ASSERT_EQ(paths.size(), 1);
  EXPECT_LT(cadcam::Distance(paths.front().front().point, paths.front().back().point),
            kTolerance);  // all round
}

// What stays counts against what shall stay, and short tools and flutes are told from narrow channels.
TEST_F(ImpellerJob, SwarfPassesWarnOfWhatMatters) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(
      meshtools::krMeshes{Wheel{.bladeCount = 1, .twist = 0.3}.MakeBlade(0)});
  const auto units = measures::krUnitsFactory::Metric;
  const std::wstring cantFollow = L"The tool's side can't follow some blades",
                     inPart = L"Some blades are cut only in part: the tool is too short",
                     flutes = L"The tool's flutes don't reach the top of the blades";
  // The rows differ in pairs. The first and third show that a stock of 1.6 silences the complaint
  // about the tool's side, the third and fifth that a shorter reach adds the one about the tool's
  // length, and the second and fourth that a lollipop's flutes end at its ball. The texts are
  // expected in this order.
  const struct {
    double stock, flutes, reach;
    bool isLollipop;
    std::vector<std::wstring> warnings;
  } cases[] = {{0, 12, 60, false, {cantFollow, flutes}},
               {1.6, kAsHighAsBlades, 60, false, {}},
               {1.6, 12, 60, false, {flutes}},
               {1.6, kAsHighAsBlades, 60, true, {flutes}},  // its neck cuts nothing
               {1.6, 12, 20, false, {inPart, flutes}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    impeller.GetOffsetAndClearanceParams().SetBladeOffset(c.stock);
    const cadcam::krTypedRevolvedTool::Dimensions size{
        .units = units,
        .diameter = 2 * kBallRadius,
        .fluteLength = c.flutes,
        .shoulderLength = c.reach,
        .holder = cadcam::krHolderDefinition(units),
        .arbor = cadcam::CreateCylindricalArbor(20, 30, units)};
    os::test::Warnings warnings;
    // The paths aren't asked for, since the warnings are already there once Create returns. The
    // ball mill is 0.6 wider in diameter above its flutes, which is what keeps them off the blade
    // when these are short.
    Create(c.isLollipop ? cadcam::krLolMill(size, kBallRadius).Clone()
                        : cadcam::krSpherMill(size.WithShoulder(2 * kBallRadius + 0.6, c.flutes)).Clone());
    // Stops here when the numbers differ, because the loop reads both lists by the same index.
    ASSERT_EQ(warnings.texts.size(), c.warnings.size());
    for (size_t i = 0; i < warnings.texts.size(); ++i) {
      EXPECT_TRUE(warnings.texts[i].starts_with(c.warnings[i]));
      const auto place = measures::test::TakePlace(warnings.texts[i]);
      ASSERT_TRUE(place);
      EXPECT_LT(GetDistance(*geoSet.ImpellerGeos.BladeSurfaces, *place), kRounding);
    }
  }
}

// Of a blade's sides above its fillet, where more than half a millimetre stays.
double GetShareLeft(const Wheel& wheel, const auto& paths, double radius) {
  // Anything up to this is taken as cut. It should stay below the radii used, because points that
  // no tool comes beside are entered with the whole radius.
  constexpr double kMuch = 0.5;
  double count = 0, left = 0;
  for (int place = 0; place < Wheel::kPlaces; ++place) {
    const int along = place % (Wheel::kAlong + Wheel::kRound);
    if (along < 5 || along > Wheel::kAlong - 5) continue;  // round the edges
    const std::vector<Wheel::Point> column = wheel.MakeColumn(0, place);
    // Starts just above the fillet, so that material in the corner doesn't count.
    for (size_t i = Wheel::kArc + 1; i < column.size(); ++i) {
      double rest = radius;
      for (const auto& path : paths) {
        for (const auto& tool : path) {
          const Wheel::Point way = column[i] - tool.point;
          // Takes the tool for a cylinder that starts at its tip and has no upper end. The flutes'
          // length therefore plays no part, and a strip is found only where the tool stands off
          // sideways.
          if (way.Dot(tool.axis) > 0) rest = std::min(rest, way.Cross(tool.axis).Length() - radius);
        }
      }
      ++count;
      // The comparison adds 1 or 0, so the result is a share between 0 and 1 of the points looked
      // at.
      left += rest > kMuch;
    }
  }
  return left / count;
}

// Little is left of the blade's side there, and the tool leans along it.
TEST_F(ImpellerJob, SwarfPassesWarnOfStripsAboveWideFilletsOfLowEnds) {
  constexpr double kRadius = 2.82;
  const Wheel wheel{.bladeCount = 1,
                    .thickness = 2.39,
                    .twist = -0.584,
                    .from = 8.86,
                    .to = 78.2,
                    .fillet = 4.13,
                    .lean = -0.103};
  job.SetCutTolerance(0.03);
  const os::test::Warnings warnings;
  const auto paths = CreateSwarfPaths(wheel, kRadius, 41.5, 100, 0, true);
  // Ties the warning to the outcome instead of fixing either: if more than one point in a hundred
  // has too much left on it, exactly one warning is expected, and otherwise none.
  EXPECT_EQ(warnings.texts.size(), GetShareLeft(wheel, paths, kRadius) > 0.01);
}

// The foot of a wide fillet is longer than the blade: tools that lean as from there to the tip stand askew.
TEST_F(ImpellerJob, SwarfPassesLeaveLittleAboveWideFillets) {
  const struct {
    Wheel single;
    double radius, most;
  } cases[] = {// Another way to lean leaves less on the whole, but a thick strip beside the low end.
               {{.bladeCount = 1,
                 .thickness = 1.44,
                 .twist = -0.78,
                 .from = 9.95,
                 .to = 79.3,
                 .fillet = 4.1,
                 .lean = -0.114},
                3,
                0.01},
               // Neither does the tool fit when it leans just as the blade's sides do.
               {{.bladeCount = 1,
                 .thickness = 2.02,
                 .twist = 0.282,
                 .from = 3.63,
                 .to = 81.6,
                 .fillet = 2.81,
                 .lean = 0.157},
                3.6,
                0.08}};
  // The allowed share belongs to the case: one point in a hundred for the first blade, and eight
  // for the second, which the tool fits less well.
  for (const auto& [single, radius, most] : cases) {
    SCOPED_TRACE(radius);
    EXPECT_LT(GetShareLeft(single, CreateSwarfPaths(single, radius, 40, 80), radius), most);
  }
}

TEST_F(ImpellerJob, WarnsOfBladesThatLeaveSwarfPassesNoRoom) {
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  // At the leading edges the gap is narrower than the tool.
  const Wheel crowded{.bladeCount = 20, .twist = 0.3};
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(
      meshtools::krMeshes{crowded.MakeBlade(0), crowded.MakeBlade(1)});
  os::test::Warnings warnings;
  Create(MakeBallMill(kAsHighAsBlades));
  ASSERT_EQ(warnings.texts.size(), 1);
  const auto place = measures::test::TakePlace(warnings.texts.front());
  ASSERT_TRUE(place);
  // The place has to be on the half towards the leading edges, where the channel is too narrow.
  // The degrees are looked up on the crowded wheel, as the fixture's own has other blades.
  EXPECT_GT(FindDegrees(crowded, *place), 45);
  // Compared after TakePlace has taken the place out, so the whole sentence can be matched.
  EXPECT_EQ(warnings.texts.front(),
            L"Some blades are cut only in part: they leave the tool no room, run into each other, or lack "
            L"their edges.");
}

// At the trailing end the fillets reach the tips on one side: there is no flank left between.
TEST_F(ImpellerJob, SwarfPassesGoRoundBladesAboveLargeFillets) {
  // Flanks and fillets are made from one wheel and handed over as separate surfaces, so the flanks
  // alone have open lower borders.
  const Wheel leaning = {.bladeCount = 2, .twist = 0.5, .fillet = 7, .lean = 0.15};
  meshtools::krMeshes flanks, fillets;
  for (int i = 0; i < leaning.bladeCount; ++i) {
    flanks.push_back(leaning.MakeBlade(i, Wheel::Part::Flank));
    fillets.push_back(leaning.MakeBlade(i, Wheel::Part::Fillet));
  }
  geoSet.ImpellerGeos.BladeSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(flanks);
  geoSet.ImpellerGeos.FilletSurfaces = misc::MakeAutoPointer<meshtools::krMeshes>(fillets);
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  const auto paths = Create()->GetSwarfPaths();
  for (int i = 0; i < leaning.bladeCount; ++i) {
    for (int place = 20; place < Wheel::kPlaces; place += 20) {
      double gap = 1e9;
      const Wheel::Point point = leaning.GetPlace(i, place, 0.9);
      // Looks for the closest tool on either path, by the distance from its axis near the top of
      // the blade. Without this, a pass that turned back where the flank runs out would go
      // unnoticed.
      for (const auto& path : paths) {
        for (const auto& tool : path)
          gap = std::min(gap, (point - tool.point).Cross(tool.axis).Length() - kBallRadius);
      }
      // Half a radius is generous: it asks whether the tool came by at all, not how well it cut.
      EXPECT_LT(gap, kBallRadius / 2) << i << ' ' << place;
    }
  }
}

// A neighbour of which only the fillet is given is in the holder's way like any other surface.
TEST_F(ImpellerJob, HoldersOfSwarfPassesKeepOffFillets) {
  constexpr double kShoulder = 30, kHolderRadius = 20, kHolderHeight = 40;
  // Twelve blades are 30 degrees apart, close enough for a holder with a radius of 20 to matter.
  // The neighbour is given among the fillets alone.
  const Wheel dense = {.bladeCount = 12};
  SetBlade(dense);
  geoSet.ImpellerGeos.FilletSurfaces =
      misc::MakeAutoPointer<meshtools::krMeshes>(meshtools::krMeshes{dense.MakeBlade(1)});
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  const auto units = measures::krUnitsFactory::Metric;
  // The flutes end where the shoulder does, and the holder begins right above them: it fills the
  // heights from 30 to 70 over the tip.
  const cadcam::krSpherMill mill({units, 2 * kBallRadius, kShoulder, kShoulder,
                                  cadcam::CreateCylindricalHolder(2 * kHolderRadius, kHolderHeight, units),
                                  cadcam::krArborDefinition(units)});
  const auto paths = Create(mill.Clone())->GetSwarfPaths();
  // Without a path nothing would be measured, and the check at the end would pass for no reason.
  ASSERT_FALSE(paths.empty());
  double deepest = 0;
  for (int place = 0; place < Wheel::kPlaces; ++place) {
    for (const double height : {0.25, 0.5, 0.75, 1.0}) {
      const Wheel::Point point = dense.GetPlace(1, place, height);
      for (const auto& path : paths) {
        for (const auto& tool : path) {
          const Wheel::Point way = point - tool.point;
          const double up = way.Dot(tool.axis);
          // How deep the point is inside the holder: the least of its distances from the side, the
          // lower end and the upper end, negative if it is beyond any of them. A point 18 from the
          // axis and 35 up gives min(2, 5, 35) = 2; at 25 up it gives -5 and doesn't count.
          deepest = std::max(deepest, std::min({kHolderRadius - way.Cross(tool.axis).Length(), up - kShoulder,
                                                kShoulder + kHolderHeight - up}));
        }
      }
    }
  }
  EXPECT_LT(deepest, 2 * kTolerance);
}

}  // namespace
