// Mills with all that they have to keep clear of, and the cuts along which they are tilted, for tests.
#pragma once

#include <atomic>
#include <functional>

#include "mathdef/krangles.h"
#include "meshtools/revolved/smoothcontour.h"
#include "toolpathstrategies/multiblade/cuts/tests/channel.h"
#include "toolpathstrategies/multiblade/finishing/tests/wheelloops.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilterinterface.h"
#include "toolpathstrategies/multiblade/wheel/samplepoints.h"

namespace RotConfSpace::test {

using Point = krToolPosition::Point;

inline constexpr double kBall = WheelLoops::kBallRadius, kTolerance = WheelLoops::kTolerance;
inline constexpr double kHolderRadius = 15, kHolderLength = 40;

// Counts how often it is asked whether to abort, and never aborts. The count is atomic, so calls
// from several threads at once are not lost.
struct Counter : interact::krUpdateHandlerExecutant {
  Counter() : krUpdateHandlerExecutant(L"", nullptr, nullptr, {}, nullptr, 0, 0, 1) {}
  void CheckAbort() override { ++count; }  // for each map, too
  std::atomic<size_t> count = 0;
};

// A ball mill with a shank as thick as its ball, and what it has to keep clear of.
struct MillSetup {
  explicit MillSetup(const Point& axis = {0, 0, 1}, double ballRadius = Channel::kBallRadius,
                     double holderStart = 60)
      : ballRadius(ballRadius), rotator(axis), maps(new collMap::krTiltRotaryMapCreator(rotator, 180)) {
    // holderStart is measured from the centre of the ball, as in GetDepth, so the ball's radius is
    // added to the length below the arbor. For 60 the arbor is 12 long and that length is
    // ballRadius + 48, which puts the holder 60 above the centre.
    const double arborLength = holderStart / 5;
    tool = misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krSpherMill::Dimensions{
        WheelLoops::kMetric, 2 * ballRadius, 1.5 * ballRadius, ballRadius + holderStart - arborLength,
        cadcam::CreateCylindricalHolder(2 * kHolderRadius, kHolderLength, WheelLoops::kMetric),
        cadcam::CreateCylindricalArbor(2 * ballRadius, arborLength, WheelLoops::kMetric)});
    // Must be set before the checker is built from them. AddMeshes also starts from these flags
    // for each mesh.
    parts.checkArbor = parts.checkHolder = parts.checkCuttingPart = parts.checkShoulder = true;
    checker = misc::MakeAutoPointer<cc::krCollOpMeshSet>(tool, parts);
    const auto positions = misc::MakeAutoPointer<krStaticPosCreator>();
    positions->toolCenterToTipDist = ballRadius;
    params.mapCreator = maps;
    params.collisionChecker = checker;
    params.staticPosCreator = positions;
    params.maxSideTiltAngle = 20 * mathdef::kDegToRad;
    params.calcTolerance = kTolerance;
    params.impellerSize = 100;
    params.swellDistance = 4 * ballRadius;
  }

  // What the ball rests on may be touched by the cutting part.
  void AddMeshes(uint32_t id, const meshtools::krMeshes& meshes, bool isFloor) {
    // The count before AddTool is the index that the new tool gets, so this has to come first. The
    // same holds for the triangle count below, which marks where the triangles of this mesh begin.
    params.mapMeshes.AddMesh(id, maps->GetToolCount());
    maps->AddTool(
        SamplePoints(sampleLength, rotator, meshes), tool,
        {.ballRadius = ballRadius, .pivotHeight = ballRadius, .parts = parts, .tolerance = kTolerance / 4});
    params.checkedMeshes.AddMesh(id, checker->GetTriangleCount());
    cc::krCollOpPartsParams checked = parts;
    // Changes a copy, so meshes added later are checked in full again. Shank and holder still have
    // to clear the floor, and the map above gets the full parts.
    if (isFloor) checked.checkCuttingPart = checked.checkTip = false;
    checker->AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshes), {kTolerance, 0, 0}, kTolerance,
                     checked);
  }

  // Adds loose triangles as a mesh of their own under id 0, which WheelSetup also uses for its
  // blades. No part of the tool may touch them.
  void AddTriangles(const cadcam::krTriangleCollector<double>& triangles) {
    const auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(WheelLoops::kMetric);
    mesh->Assign(triangles);
    AddMeshes(0, {mesh}, false);
  }

  void SetLeadLimits(double minDegrees, double maxDegrees) {
    params.minLeadAngle = minDegrees * mathdef::kDegToRad;
    params.maxLeadAngle = maxDegrees * mathdef::kDegToRad;
  }

  double ballRadius, sampleLength = 1;
  // Must be declared before maps, whose initialiser uses it.
  collMap::krVirtualRotator rotator;
  misc::krAutoPointer<collMap::krTiltRotaryMapCreator> maps;
  misc::krAutoPointer<cadcam::krTool> tool;
  cc::krCollOpPartsParams parts;
  misc::krAutoPointer<cc::krCollOpMeshSet> checker;
  krNewTilterParams params;
};

// A mill among the blades and the hub of a wheel. The blades are obstacles for the whole tool,
// while the hub is a floor on which the ball may rest. The hub's mesh is made here from its
// contour, to within kTolerance.
struct WheelSetup : MillSetup {
  explicit WheelSetup(const Wheel& wheel = {}, double holderStart = 50)
      : MillSetup({0, 0, 1}, kBall, holderStart), loops(wheel), holderStart(holderStart) {
    const krContour& floor = *loops.wheel.hubContour;
    hub = misc::MakeAutoPointer<cadcam::krTMesh<double>>(CreateRevolvedMesh(
        *loops.wheel.space, floor, {0, floor.GetLength()}, kTolerance, WheelLoops::kMetric));
    AddMeshes(0, loops.blades, false);
    AddMeshes(5, {hub}, true);
  }

  // Turns blades about the wheel's axis.
  misc::krAutoPointer<krToolPositionCreator> MakeCreator() const {
    krToolPositionCreator::Layer space;
    space.cylCoordSpace = loops.wheel.space;
    return misc::MakeAutoPointer<krToolPositionCreator>(space);
  }

  krImpellerLayer MakeLayer(double offset) const {
    krImpellerLayer layer = loops.MakeLayer(offset);
    for (const auto& blade : layer.GetBlades()) {
      krCut& cut = *blade->front()->front();
      for (auto position = cut.begin(); position != cut.end(); ++position) {
        // The last position of a loop stands for the first one.
        const auto before = position != cut.begin() ? std::prev(position) : std::prev(cut.end(), 2);
        // The direction at a position runs from its neighbour before to the one after. At the seam
        // the double is skipped: in a loop p0 to p4 with p4 = p0, both ends use p3 and p1 and so
        // get the same direction. This takes at least four positions, as the two neighbours would
        // otherwise coincide and leave no direction.
        const auto after = std::next(position) != cut.end() ? std::next(position) : std::next(cut.begin());
        (*position)->SetCutDir(((*after)->GetSphereCenter() - (*before)->GetSphereCenter()).Normalized());
      }
    }
    return layer;
  }

  // How deep corners of the meshes lie in shank and holder.
  double GetDepth(const Point& center, const Point& axis) const {
    double depth = 0;
    const auto check = [&](const cadcam::krTMesh<double>& mesh, double start) {
      for (const Point& corner : mesh.GetPoints()) {
        const Point way = corner - center;
        // Splits the way from the ball's centre into a height along the axis, which must be a unit
        // vector, and a distance from it.
        const double height = way.Dot(axis);
        if (height < start || height > holderStart + kHolderLength) continue;
        const bool isHolder = height > holderStart;
        const double inside = (isHolder ? kHolderRadius : kBall) - (way - axis * height).Length();
        // In the holder a corner may be nearer to the lower face than to the side, so the smaller
        // depth counts. With the holder from 50, a corner at height 53 and 5 off the axis is
        // min(15 - 5, 3) = 3 deep. Corners outside give negative values, which never replace the
        // initial 0.
        depth = std::max(depth, isHolder ? std::min(inside, height - holderStart) : inside);
      }
    };
    for (const auto& blade : loops.blades) check(*blade, 0);
    // The ball rests on the hub, so corners there count only from one radius above its centre.
    check(*hub, kBall);
    return depth;
  }

  WheelLoops loops;
  meshtools::krMeshPointer hub;
  double holderStart;
};

// No ball can pass there.
inline void AddObstacle(MillSetup& setup, const Point& place) {
  // Half the height of a tiny upright triangle, whose third corner lies 0.1 further out from the
  // origin. The place itself must not be the origin, as it gives that direction.
  const Point side(0, 0, 0.1);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  triangles.AddTriangle(place - side, place + side, place + place.Normalized() * 0.1);
  setup.AddTriangles(triangles);
}

// A triangle above a channel, at an angle about its axis.
inline void AddPost(MillSetup& setup, double angle, double halfWidth, double lowest = 16) {
  const Point out(std::cos(angle), std::sin(angle), 0), up(0, 0, 1);
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // The triangle stands in a plane through the axis and points outwards. For angle 0 and half
  // width 2 its corners are (16, 0, 48), (16, 0, 52) and (40, 0, 50).
  triangles.AddTriangle(out * lowest + up * (50 - halfWidth), out * lowest + up * (50 + halfWidth),
                        out * 40 + up * 50);
  setup.AddTriangles(triangles);
}

// A roof bends round a cut up the right wall of a channel, between two heights and two sides in degrees.
struct Roof {
  double from, to, distance;
  int firstSide, lastSide;
};
inline void AddRoof(MillSetup& setup, const Channel& channel, const Roof& roof) {
  const auto getPoint = [&](double t, int degrees) {
    const auto position = channel.MakePosition(1, t);
    const double side = degrees * mathdef::kDegToRad;
    const Point& up = position->GetHubDir();
    // Turns the hub direction about the z axis, on which it has to stand upright. At 0 degrees the
    // roof lies straight along the hub direction from the ball's centre.
    return position->GetSphereCenter() +
           (up * std::cos(side) + Point(0, 0, 1).Cross(up) * std::sin(side)) * roof.distance;
  };
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // Each step of 5 degrees gives two triangles. A range that is no multiple of 5 is exceeded: from
  // 0 to 12 the roof reaches 15. As the angles are integers, neighbouring patches compute exactly
  // the same corners.
  for (int side = roof.firstSide; side < roof.lastSide; side += 5) {
    const Point a = getPoint(roof.from, side), b = getPoint(roof.to, side), c = getPoint(roof.to, side + 5);
    triangles.AddTriangle(a, b, c);
    triangles.AddTriangle(a, c, getPoint(roof.from, side + 5));
  }
  setup.AddTriangles(triangles);
}

// From one to the other in equal steps.
inline std::vector<double> GetHeights(double from, double to, double step = 1) {
  std::vector<double> ts;
  // The end is included if the steps add up to it exactly. From 40 to 60 by 0.25 there are 81
  // values, and number 40, counted from 0, is 50.
  for (double t = from; t <= to; t += step) ts.push_back(t);
  return ts;
}

// One cut straight up the channel.
inline std::shared_ptr<krSlice> MakeUpwardSlice(const Channel& channel, double angle,
                                                const std::vector<double>& ts) {
  const auto slice = channel.MakeSlice([&](double) { return angle; }, {ts});
  for (const auto& position : *slice->front()) position->SetCutDir({0, 0, 1});
  return slice;
}

// A channel between two such cuts.
inline krDirRoughingArea MakeWalls(const Channel& channel, const std::vector<double>& ts, double width = 1,
                                   double angle = 0) {
  krDirRoughingArea area;
  // The keys 0 and 1 are the two sides of the area. With the defaults their cuts run at angles 0
  // and 1.
  for (const double at : {0.0, 1.0}) area[at] = MakeUpwardSlice(channel, angle + at * width, ts);
  return area;
}

// Up the right wall of a channel, with a lead for each t.
inline std::shared_ptr<krSlice> MakeLeaningSlice(const Channel& channel, double from, double to, double step,
                                                 const std::function<double(double)>& getLead) {
  const auto slice = MakeUpwardSlice(channel, 1, GetHeights(from, to, step));
  for (const auto& position : *slice->front()) {
    const double lead = getLead(position->GetT());
    // A lead of 0 points along the hub direction, and a positive one, in radians, leans the tool
    // towards z, the direction of the cut.
    position->SetToolDir(position->GetHubDir() * std::cos(lead) + Point(0, 0, std::sin(lead)));
  }
  return slice;
}

}  // namespace RotConfSpace::test
