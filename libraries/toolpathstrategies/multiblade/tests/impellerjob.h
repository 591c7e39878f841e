// A whole impeller job for tests: a generated wheel and a ball mill.
#pragma once

#include <gtest/gtest.h>

#include <atomic>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/tools/krmills.h"
#include "examples/cutcheck.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellermachlayerdefparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerpatternparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krlinkparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "platform/os/tests/warnings.h"
#include "shapedepot/krshapedepot.h"
#include "toolpathstrategies/multiblade/cuts/tests/wheel.h"

namespace impellerjob {

using RotConfSpace::test::Wheel;
using Point = Wheel::Point;
using Mesh = cadcam::krTMesh<double>;

// Builds an impeller job that is ready to calculate and measures the toolpath that comes out of
// it. Job meshes a generated wheel, hands it to the depot with a ball mill and sets parameters,
// which tests then change; the helpers after it swap single groups of surfaces in the geometry
// already set. The measuring functions sample the tool along the finished path against the wheel
// that Job keeps, so they know nothing of clamps, shrouds or other surfaces that a test hands in.
// Whatever changes a job has to come before its calculation.
inline constexpr auto kMetric = measures::krUnitsFactory::Metric;
inline constexpr double kBallRadius = 3;
// Lengths count from the tip. MeasureBodyGouge lets the holder begin where the shank ends, at 60.
// MeasureGouges and MeasureLeftInFillet use kBallRadius whatever tool the job has, so they hold
// only for mills of this diameter.
inline constexpr cutcheck::Mill kMill{.diameter = 2 * kBallRadius,
                                      .fluteLength = 20,
                                      .cornerRadius = kBallRadius,
                                      .shankLength = 60,
                                      .holderLength = 100,
                                      .holderDiameter = 30};

// Doesn't read cornerRadius or holderLength. The corner comes from the class of the mill that gets
// these dimensions, and another holderLength would change what a test measures but not the tool
// that the job works with.
inline cadcam::krTypedRevolvedTool::Dimensions GetDimensions(const cutcheck::Mill& mill) {
  return {.units = kMetric,
          .diameter = mill.diameter,
          .fluteLength = mill.fluteLength,
          .shoulderLength = mill.shankLength,
          .holder = cadcam::CreateCylindricalHolder(mill.holderDiameter, 20, kMetric),
          .arbor = cadcam::CreateCylindricalArbor(mill.holderDiameter, 20, kMetric)};
}

// Finishes the blades unless other parameters are set.
struct Job : krShapeDepot {
  explicit Job(const Wheel& generated = {}) : krShapeDepot(kMetric), wheel(generated) {
    krImpellerGeos geometry;
    krMeshArray blades, hubs;
    for (const auto& blade : wheel.MakeBlades()) blades.AddMesh(*blade);
    hubs.AddMesh(*hub);
    geometry.SetBladeSurfaces(blades);
    geometry.SetHubSurfaces(hubs);
    SetImpellerGeos(geometry);
    SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(kMill)));
    SetUpdateHandler(handler);

    kr5axParams& params = GetMachParam();
    krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
    methods.SetMethod(krTpCalcMethodsParams::Method::TcmMultiBladePartsBased);
    krImpellerParams& impeller = methods.GetImpellerParams();
    impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpBladeFinishing);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(5);
    impeller.GetCutParams().SetAutodetectDimensionAndPositionFlg(true);
    params.GetLinkParams().SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
    params.SetResearchProjectFlg(true);
    params.SetResearchProjectSettings(L"GenericSlicing=true");
  }

  const Wheel wheel;
  const meshtools::krMeshPointer hub = Wheel::MakeHub();
  // SetUpdateHandler gets this very object, so it's a member and lives as long as the wheel and
  // hub beside it. A test that sets a handler of its own has to keep that one alive through the
  // calculation.
  interact::krUpdateHandlerGeneric handler;
};

// Puts clamps of one triangle beside the wheel, which the tool has to keep off: one for each turn of it about
// the wheel's axis.
inline Mesh AddClamp(const Point& a, const Point& b, const Point& c, Job& job,
                     const std::vector<double>& turns = {0}) {
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (const double turn : turns) {
    // Turns a point about the z axis, which is the wheel's: with a turn of a quarter, (1, 0, z)
    // goes to (0, 1, z).
    const auto place = [turn](const Point& p) {
      return Point(p.x * std::cos(turn) - p.y * std::sin(turn), p.x * std::sin(turn) + p.y * std::cos(turn),
                   p.z);
    };
    triangles.AddTriangle(place(a), place(b), place(c));
  }
  Mesh clamp(kMetric);
  clamp.Assign(triangles);
  krMeshArray clamps;
  clamps.AddMesh(clamp);
  // This is a copy, so the blades and the hub set before stay in it, and the new check surfaces
  // count only once it's handed back. AddShroud fills the same group of surfaces, so a job takes
  // either clamps or a shroud from these helpers.
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetCheckSurfaces(clamps);
  job.SetImpellerGeos(geometry);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetOffsetAndClearanceParams().SetGougeCheckFlg(true);
  return clamp;
}

// Replaces the whole blades from Job's constructor by their flanks and hands in the fillets as a
// group of their own. The shape stays that of job.wheel, so the measuring functions still fit.
inline void GiveFilletsApart(Job& job) {
  krMeshArray flanks, fillets;
  for (int blade = 0; blade < job.wheel.bladeCount; ++blade) {
    flanks.AddMesh(*job.wheel.MakeBlade(blade, Wheel::Part::Flank));
    fillets.AddMesh(*job.wheel.MakeBlade(blade, Wheel::Part::Fillet));
  }
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetBladeSurfaces(flanks);
  geometry.SetFilletSurfaces(fillets);
  job.SetImpellerGeos(geometry);
}

// Closes the wheel at the tips of its blades.
inline meshtools::krMeshPointer AddShroud(Job& job) {
  const auto shroud = Wheel::MakeRevolved(Wheel::GetTip);
  krMeshArray checks;
  checks.AddMesh(*shroud);
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetCheckSurfaces(checks);
  job.SetImpellerGeos(geometry);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetOffsetAndClearanceParams().SetGougeCheckFlg(true);
  impeller.GetTiltParams().SetMinLeadAngle(-90);
  return shroud;
}

// A host that watches a job and may stop it.
struct Watcher : interact::krUpdateHandlerGeneric {
  // Counts how often the job asks, and in which stretch of the progress it does so. The bounds are
  // the shares that placing and linking have in the whole, so they must move along if these shares
  // change. With stopAt at 3, the first two questions get a no and all later ones a yes.
  bool IsAbortRequested() override {
    whilePlaced += percent >= 64 && percent < 80;
    whileLinked += percent >= 90 && percent < 97;
    return ++questions >= stopAt;
  }
  void SetProgress(double value) override {
    // Standstill is counted in questions, not in time: the most that came between two reports of
    // progress. These plain fields are changed here alone, which takes reports that come one at a
    // time, while the atomic counters stand questions from several threads.
    longestStandstill = std::max(longestStandstill, questions - questionsBefore);
    questionsBefore = questions;
    EXPECT_LE(percent, value);
    EXPECT_LE(value, 100);
    largestJump = std::max(largestJump, value - percent);
    percent = value;
  }
  std::atomic<int> questions = 0, whilePlaced = 0, whileLinked = 0;  // cuts of finished layers
  int stopAt = std::numeric_limits<int>::max(), questionsBefore = 0, longestStandstill = 0;
  std::atomic<double> percent = 0;
  double largestJump = 0;
};

// From the nearest surface of the wheel.
struct Distance {
  explicit Distance(const Job& job) : blades(job.wheel.MakeBlades()) {
    // The hub gets number 0 and the blades follow from 1, as the size is read before the new entry
    // exists. The map holds bare pointers: the blades stay alive as a member, but the hub belongs
    // to the job, which should outlive this object.
    std::map<int, const Mesh*> meshes{{0, job.hub.Get()}};
    for (const auto& blade : blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
    tool.emplace(meshes);
  }
  double operator()(const Point& point) const { return tool->GetDistance(point); }

  const meshtools::krMeshes blades;
  std::optional<distTool::krDistToolMeshPoint> tool;
};

// How deep the ball cuts into the wheel, on cuts and on links.
inline std::pair<double, double> MeasureGouges(const Job& job, const cadcam::krToolPath& path) {
  const Distance distance(job);
  std::pair<double, double> deepest;
  const auto positions = cutcheck::GetPositions(path);
  for (size_t i = 1; i < positions.size(); ++i) {
    const Point from = positions[i - 1].tip + positions[i - 1].axis * kBallRadius;
    const Point way = positions[i].tip + positions[i].axis * kBallRadius - from;
    // The ball's centre is followed in steps of less than half a unit: a way of 1.2 gives three
    // steps of 0.4. Steps start at 1, because the segment before has ended on this one's start. A
    // segment that touches a link at either end counts as a link. Depths start at 0, so a path
    // that stays clear gives 0 and not its distance.
    const int steps = 1 + static_cast<int>(way.Length() / 0.5);
    double& worst = positions[i - 1].isLink || positions[i].isLink ? deepest.second : deepest.first;
    for (int k = 1; k <= steps; ++k) worst = std::max(worst, kBallRadius - distance(from + way * k / steps));
  }
  return deepest;
}

// The most that a mill leaves on the fillet along both flanks, away from the blade's ends.
inline double MeasureLeftInFillet(const Wheel& wheel, const cadcam::krToolPath& path, double corner) {
  std::vector<cutcheck::Position> tools;
  const auto positions = cutcheck::GetPositions(path);
  for (size_t i = 1; i < positions.size(); ++i) {
    const cutcheck::Position &from = positions[i - 1], &to = positions[i];
    if (from.isLink || to.isLink) continue;
    const int steps = 1 + static_cast<int>(cadcam::Distance(from.tip, to.tip) / 0.3);
    for (int k = 1; k <= steps; ++k) {
      cutcheck::Position& tool = tools.emplace_back(from);
      tool.tip += (to.tip - from.tip) * k / steps;
      tool.axis = (from.axis + (to.axis - from.axis) * k / steps).Normalized();
    }
  }
  double most = 0;
  for (int place = 0; place < Wheel::kPlaces; ++place) {
    // Places run round the blade, each flank followed by the places round an edge. Dropping eight
    // at both ends of a flank also drops the edge, since its numbers are above kAlong - 8.
    const int along = place % (Wheel::kAlong + Wheel::kRound);
    if (along < 8 || along > Wheel::kAlong - 8) continue;
    const std::vector<Point> column = wheel.MakeColumn(0, place);
    for (int i = 1; i <= Wheel::kArc; ++i) {  // the first one lies below the hub
      double left = 1e308;
      for (const cutcheck::Position& tool : tools) {
        const Point way = column[i] - tool.tip;
        // Distance from the point to a cylinder with a rounded lower rim. For a flat tip, with
        // corner 0, a point 1 above the tip and 3.5 from the axis has nothing below and 0.5
        // beside, so 0.5 is left. The nearest tool counts for each point, then the worst point for
        // the whole.
        const double below = std::max(0.0, corner - way.Dot(tool.axis));
        const double beside = std::max(0.0, way.Cross(tool.axis).Length() - (kBallRadius - corner));
        left = std::min(left, std::hypot(below, beside) - corner);
      }
      most = std::max(most, left);
    }
  }
  return most;
}

// A ring of balls round the tool, as at the corner of a flat tip or of the holder. How deep does it cut?
inline double MeasureRingGouge(const cutcheck::Position& position, double height, double radius,
                               double ballRadius, const Distance& distance) {
  const Point side = cadcam::GetPerpendicular(position.axis), other = position.axis.Cross(side);
  double worst = -1e308;
  for (double angle = 0; angle < 2 * std::numbers::pi; angle += 0.2) {
    const Point out = (side * std::cos(angle) + other * std::sin(angle)) * (radius - ballRadius);
    worst =
        std::max(worst, ballRadius - distance(position.tip + position.axis * (height + ballRadius) + out));
  }
  return worst;
}

// How deep shank and holder come at any position.
inline double MeasureBodyGouge(const cadcam::krToolPath& path, const Distance& distance,
                               const cutcheck::Mill& mill = kMill) {
  double worst = 0;
  for (const auto& position : cutcheck::GetPositions(path)) {
    const double radius = mill.diameter / 2, holder = mill.holderDiameter / 2;
    const auto getRoom = [&](double height) { return distance(position.tip + position.axis * height); };
    for (double height = 2 * radius; height < mill.shankLength - radius;) {
      const double room = getRoom(height);
      // Marches along the shank's axis with steps as long as the free room allows. With a radius
      // of 3 and a room of 10 it goes on by 7, where at least 3 must still be free. Near the wheel
      // it takes steps of one radius, so that it gets on at all.
      worst = std::max(worst, radius - room);
      height += std::max(radius, room - radius);  // up to there the shank is free for certain
    }
    worst = std::max(worst, holder - getRoom(mill.shankLength + holder));
    // The ball above, of radius 15, leaves out the holder's lower rim. The ring's balls have their
    // centres 14 from the axis at height 61 and a radius of 1, so they lie within 15 of the axis
    // point there. If that much is free, the ring needn't be measured.
    if (getRoom(mill.shankLength + 1) < holder)
      worst = std::max(worst, MeasureRingGouge(position, mill.shankLength, holder, 1, distance));
  }
  return worst;
}

}  // namespace impellerjob
