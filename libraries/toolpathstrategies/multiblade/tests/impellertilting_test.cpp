// Impeller jobs in which the job or its host say more than how deep to cut: how tools lean, what is left on
// the blades, and which part of them is cut.
#include <gtest/gtest.h>

#include "cadcam/tools/krbarrelmills.h"
#include "collision/checking/colloperation.h"
#include "engine/job/kronthefly5axdatahandler.h"
#include "engine/job/visualizer.h"
#include "mathdef/krangles.h"
#include "misc/tests/scratchfolder.h"
#include "params/krcollctrlparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "params/krimpellertiltparams.h"
#include "params/krimpellertrimandextendparams.h"
#include "params/krswarfmillingbasedtpcalcparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "shapedepot/krshapedepotint.h"
#include "toolpathstrategies/multiblade/tests/impellerjob.h"

namespace {

using namespace impellerjob;

using Pattern = krImpellerPatternParams::Pattern;
using SubPattern = krImpellerPatternParams::SubPattern;
using Strategy = krImpellerTiltParams::TiltStrategy;

constexpr int kBlades = 2;

// A job with a limited number of layers. The short constructor changes only the number of blades;
// the other takes a wheel of any shape. Both leave pattern, tool and tilting as Job sets them, so
// a test states what differs through impeller.
struct SmallJob : Job {
  explicit SmallJob(const misc::krstring& switches, int layers = 2, int blades = kBlades)
      : SmallJob(switches, layers, Wheel{.bladeCount = blades}) {}
  SmallJob(const misc::krstring& switches, int layers, const Wheel& wheel) : Job(wheel) {
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(layers);
    GetMachParam().SetResearchProjectSettings(switches);
  }

  // A shortcut into this job's own parameters. It is bound once the Job base is complete and
  // before the constructor's body uses it. In a copy of the job it would still refer to the first
  // one's parameters.
  krImpellerParams& impeller = GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
};

TEST(ImpellerTilting, FollowsTheJobWithoutGouges) {
  const struct {
    const char* name;
    Pattern pattern;
    SubPattern subPattern;
    Strategy strategy;
    const wchar_t* switches;
    int layers;
    // Where tilting is skipped the shank may stand in the way of something, so MeasureBodyGouge is
    // left out for that case.
    bool isTilted = true;
  } cases[] = {
      {"lines along the blades", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub,
       Strategy::TsTiltLines, L"", 2},
      {"lines from tilted cuts", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub,
       Strategy::TsTiltLines, L"NewInterpolateMode=true", 2},
      {"lines in channels", Pattern::IpRoughing, SubPattern::IspOffsetFromHub, Strategy::TsTiltLines, L"", 3},
      {"along the blades", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub, Strategy::TsSwarfBlades,
       L"", 2},
      {"with the tool's side", Pattern::IpBladeFinishing, SubPattern::IspSwarf, Strategy::TsFixedLeadLagAngle,
       L"", 1},
      {"to the side only", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub,
       Strategy::TsFixedLeadLagAngle, L"OldTilt=true", 2},
      {"all layers alike", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub,
       Strategy::TsFixedLeadLagAngle, L"TiltLater=true", 4},
      {"a repeated pattern", Pattern::IpRoughing, SubPattern::IspOffsetFromHub, Strategy::TsFixedLeadLagAngle,
       L"RotatePattern=true\nSkipTilt=true", 2, false},
      {"only in front of material", Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub,
       Strategy::TsFixedLeadLagAngle, L"RemoveCutsBasedOnNormals=true", 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    SmallJob job(c.switches, c.layers);
    job.impeller.GetPatternParams().SetPattern(c.pattern);
    job.impeller.GetPatternParams().SetSubPattern(c.subPattern);
    job.impeller.GetTiltParams().SetTiltStrategy(c.strategy);
    job.GetMachParam().GetTpCalculationMethodsParams().GetSwarfMillingBasedTpCalcParams().SetExtensionAtEnd(
        3);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    EXPECT_EQ(path.GetPassesCount(), c.layers);
    // A layer has a slice for each blade or, in roughing, for each channel, of which a whole wheel
    // has as many as blades.
    for (const auto& pass : path.GetChildren()) EXPECT_EQ(pass->GetChildren().size(), kBlades);
    const double tolerance = job.GetMachParam().GetCutTolerance();
    EXPECT_LT(MeasureGouges(job, path).first, tolerance);
    if (!c.isTilted) continue;
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), tolerance);
  }
}

// Also where the job gives directions that are beyond the limit: along the blades.
TEST(ImpellerTilting, KeepsWithinTheLimitsOfTheAxis) {
  constexpr double kMost = 65;
  for (const bool isAlongBlades : {false, true}) {
    SCOPED_TRACE(isAlongBlades);
    Job job(Wheel{.bladeCount = 3});
    job.GetMachParam().SetResearchProjectSettings(L"");
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    if (isAlongBlades)
      impeller.GetTiltParams().SetTiltStrategy(krImpellerTiltParams::TiltStrategy::TsSwarfBlades);
    krToolAxisControlParams& control = job.GetMachParam().GetToolAxisControlParams();
    control.SetWOrtAngleLimitFlg(true);
    control.SetWOrtAngleLimitStart(0);
    control.SetWOrtAngleLimitEnd(kMost);
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    EXPECT_GT(positions.size(), 1000);
    double farthest = 0;
    // The angle is measured from z, the wheel's axis, and links are included, so the limit holds
    // between cuts too. An axis with z = 0.5 leans by 60 degrees and passes; one with z = 0.4
    // leans by 66.4 and fails.
    for (const auto& position : positions)
      farthest = std::max(farthest, std::acos(position.axis.z) / mathdef::kDegToRad);
    EXPECT_LT(farthest, kMost + 0.1);
  }
}

// Who gives the directions may want them as they are, whatever is in the way.
TEST(ImpellerTilting, GivenDirectionsCanBeLeftAlone) {
  SmallJob job(L"OldTilt=true\nSkipTiltAway=true", 1);
  job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsTiltLines);
  krShapeDepot::krCollisionsReport report;
  // The body has to dig in here: that shows that the lines were followed although the shank is in
  // the way. FollowsTheJobWithoutGouges expects the same strategy to stay below the tolerance when
  // the tool may turn away.
  EXPECT_GT(MeasureBodyGouge(job.CalcToolPath(report), Distance(job)), 0.5);
}

// Surfaces laid over the blade lead the path; it runs on from layer to layer.
TEST(ImpellerTilting, HelicalPathsKeepToExactContacts) {
  SmallJob job(L"ContactBasedSlicing=true", 3, 1);
  job.impeller.GetPatternParams().SetSubPattern(SubPattern::IspBlendBetwHubAndShroud);
  job.impeller.GetCutParams().SetCutDirection(
      krImpellerCutParams::CutDirection::CdHelicalStartFromLeadingEdge);
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  // The three layers are joined by the helix, so they don't make a pass each.
  EXPECT_EQ(path.GetPassesCount(), 1);
  EXPECT_LT(MeasureGouges(job, path).first, job.GetMachParam().GetCutTolerance());
  EXPECT_LT(MeasureBodyGouge(path, Distance(job)), job.GetMachParam().GetCutTolerance());
}

// By less than 10 degrees within a millimetre of a cut.
void ExpectEvenTurns(const std::vector<cutcheck::Position>& positions, double ballRadius) {
  // A window slides along the path: from catches up with to until their ball centers are at most 1
  // apart in a straight line. With positions 0.4 apart on a straight way, to = 3 is 1.2 away from
  // 0, so from becomes 1 and the axes over 0.8 are compared.
  size_t from = 0;
  for (size_t to = 1; to < positions.size(); ++to) {
    const auto getWay = [&] {
      return cadcam::Distance(positions[from].tip + positions[from].axis * ballRadius,
                              positions[to].tip + positions[to].axis * ballRadius);
    };
    while (getWay() > 1) ++from;
    if (positions[from].isLink || positions[to].isLink) continue;
    // A greater turn has a smaller cosine, so the product has to stay above the limit, about
    // 0.985. After a single step longer than 1, from has caught up with to and an axis is compared
    // with itself.
    EXPECT_GT(positions[from].axis.Dot(positions[to].axis), std::cos(10 * mathdef::kDegToRad)) << to;
  }
}

TEST(ImpellerTilting, PathsDontJerk) {
  const struct {
    const char* name;
    Wheel wheel;
    Strategy strategy;
    int layers;
    Pattern pattern = Pattern::IpBladeFinishing;
  } cases[] = {
      // Where the layer above leans otherwise, the tool turns on its way up.
      {"between layers", {.bladeCount = 1, .twist = 0}, Strategy::TsSwarfBlades, 2},
      // There the loop runs back for a short way before it goes on round the blade.
      {"over the open top",
       {.bladeCount = 1, .thickness = 4, .twist = -0.9, .from = 3, .to = 78},
       Strategy::TsTiltLines,
       3},
      // Only a sharp turn leads back to the given directions right behind what is in the way.
      {"past the hub",
       {.bladeCount = 1, .thickness = 2, .twist = 1.2, .from = 3.5, .to = 82, .lean = 0.2},
       Strategy::TsSwarfBlades,
       1},
      // The lines tell nothing about the arcs.
      {"in channels", {.bladeCount = 7}, Strategy::TsTiltLines, 1, Pattern::IpRoughing},
      // There cuts lean very differently from the links between them.
      {"between cuts of a channel",
       {.bladeCount = 2, .thickness = 3, .twist = -0.5, .from = 10, .to = 80, .lean = 0.4},
       Strategy::TsFixedLeadLagAngle,
       1,
       Pattern::IpRoughing},
      // There the channel's walls turn round the edges, and cuts between them are shorter.
      {"at low edges",
       {.bladeCount = 2, .thickness = 3.3, .twist = -1, .from = 7, .to = 86, .lean = 0.25},
       Strategy::TsFixedLeadLagAngle,
       1,
       Pattern::IpHubFinishing},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    SmallJob job(L"", c.layers, c.wheel);
    job.impeller.GetPatternParams().SetPattern(c.pattern);
    job.impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
    job.impeller.GetCutParams().SetCutsPerSectionMode(
        krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
    job.impeller.GetCutParams().SetStepover(3);
    job.impeller.GetTiltParams().SetTiltStrategy(c.strategy);
    job.impeller.GetCutParams().SetCutDirection(
        krImpellerCutParams::CutDirection::CdHelicalStartFromLeadingEdge);
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    ExpectEvenTurns(positions, kBallRadius);
  }
}

// The uppermost cuts are much shorter than those below, and ways between them go down steeply past an edge.
TEST(ImpellerTilting, HelicesGoDownPastLowEdgesInOnePiece) {
  Job job({.bladeCount = 1, .thickness = 2.2, .twist = -0.9, .from = 26, .to = 66, .lean = 0.1});
  job.GetMachParam().SetResearchProjectSettings(L"");
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetDistBetwLayers(6.4);
  impeller.GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdHelicalStartFromTrailingEdge);
  for (const double corner : {0.6, 1.5}) {
    cutcheck::Mill mill = kMill;
    mill.diameter = corner < 1 ? 11 : 9;
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(mill), corner));
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    int pieces = 0;
    // A piece begins where a cut follows a link, so link, link, cut, link, cut makes two. A cut at
    // the very beginning of a path isn't counted here, while FineTolerancesLeaveCutsWhole counts
    // it.
    for (size_t i = 1; i < positions.size(); ++i) pieces += positions[i - 1].isLink && !positions[i].isLink;
    EXPECT_EQ(pieces, 1) << corner;
  }
}

// Tools that dive deeper than the job allows are held up, and turn on what is left of their way.
TEST(ImpellerTilting, LiftedToolsDontJerk) {
  SmallJob job(L"", 1,
               {.bladeCount = 2, .thickness = 2.7, .twist = -0.6, .from = 8, .to = 86, .lean = -0.34});
  job.impeller.GetPatternParams().SetPattern(Pattern::IpRoughing);
  job.impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
  job.impeller.GetCutParams().SetCutsPerSectionMode(
      krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
  job.impeller.GetCutParams().SetStepover(3);
  job.impeller.GetTiltParams().SetMinLeadAngle(-20);
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  // Within a millimetre of the way, which turns back.
  std::vector<double> ways(positions.size());
  // This is the cosine of no turn at all; greater turns lower it.
  double least = 1;
  // Distance is counted along the way here, not straight as in ExpectEvenTurns: where the way
  // turns back, places close together can be far apart in order, and the tool may well have turned
  // between them. ways sums up the steps, so the difference of two entries is the way between
  // them.
  for (size_t from = 0, to = 1; to < positions.size(); ++to) {
    const auto getCenter = [&](size_t i) { return positions[i].tip + positions[i].axis * kBallRadius; };
    ways[to] = ways[to - 1] + cadcam::Distance(getCenter(to - 1), getCenter(to));
    // ways goes on growing over links, but the window starts afresh at each of them, so it never
    // spans one.
    if (positions[to - 1].isLink || positions[to].isLink) from = to;
    while (ways[to] - ways[from] > 1) ++from;
    least = std::min(least, positions[from].axis.Dot(positions[to].axis));
  }
  EXPECT_GT(positions.size(), 1000);
  EXPECT_GT(least, std::cos(10 * mathdef::kDegToRad));
}

// There a millimetre is a long way; tools turn as slowly on it as on other wheels.
struct JobOnSmallWheel : SmallJob {
  // Ball, mill, holder, meshes and the distance of layers shrink alike, to 0.4 of their size. The
  // cut tolerance and the tests' limits per millimetre stay as they are. Measures on this job have
  // to be given kBall instead of kBallRadius.
  static constexpr double kScale = 0.4, kBall = kScale * kBallRadius;

  explicit JobOnSmallWheel(const Wheel& wheel) : SmallJob(L"", 1, wheel) {
    // Scaling about the origin keeps the order of the points, so the triangles' indices still fit.
    const auto shrink = [](const Mesh& mesh) {
      auto points = mesh.GetPoints();
      for (Point& point : points) point = point * kScale;
      return Mesh(std::move(points), mesh.GetTriangles(), kMetric);
    };
    krMeshArray blades, hubs;
    for (const auto& blade : wheel.MakeBlades()) blades.AddMesh(shrink(*blade));
    hubs.AddMesh(shrink(*hub));
    // A new geometry rather than a copy of Job's, so nothing of full size is left in it.
    krImpellerGeos geometry;
    geometry.SetBladeSurfaces(blades);
    geometry.SetHubSurfaces(hubs);
    SetImpellerGeos(geometry);
    SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krTypedRevolvedTool::Dimensions{
        .units = kMetric,
        .diameter = kScale * kMill.diameter,
        .fluteLength = kScale * kMill.fluteLength,
        .shoulderLength = kScale * kMill.shankLength,
        .holder = cadcam::CreateCylindricalHolder(kScale * kMill.holderDiameter, kScale * 20, kMetric),
        .arbor = cadcam::CreateCylindricalArbor(kScale * kMill.holderDiameter, kScale * 20, kMetric)}));
    impeller.GetMachLayerDefParams().SetDistBetwLayers(kScale * 5);
  }
};

TEST(ImpellerTilting, PathsDontJerkOnSmallWheels) {
  JobOnSmallWheel job({.bladeCount = 2, .thickness = 2.2, .twist = 1.3, .from = 9, .to = 78, .lean = -0.2});
  job.impeller.GetTiltParams().SetMinLeadAngle(-30);
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  EXPECT_GT(positions.size(), 100);
  ExpectEvenTurns(positions, JobOnSmallWheel::kBall);
}

struct Turns {
  double sharpest = 0;      // in radians, within a millimetre
  double leaningShare = 0;  // of the cuts' straight parts: there the tool leans along them by over 30 degrees
};
Turns MeasureTurns(const cadcam::krToolPath& path, double ballRadius = kBallRadius) {
  struct Place {
    Point center, axis;
    int cut;
  };
  // Links are left out, but each one raises the number, so places with the same number belong to
  // one unbroken cut. Link, link, cut, cut, link, cut gives the numbers 2, 2 and 3: they tell cuts
  // apart and don't count them.
  std::vector<Place> places;
  int cuts = 0;
  for (const auto& position : cutcheck::GetPositions(path)) {
    cuts += position.isLink;
    if (!position.isLink) places.push_back({position.tip + position.axis * ballRadius, position.axis, cuts});
  }
  const double beside = 2 * ballRadius;
  Turns turns;
  double straight = 0, leaning = 0;
  // These marks go forward with i and never back. near stops at the first place within 1 behind i,
  // before at the last one that is more than beside behind it, and after at the first one ahead
  // that isn't nearer than beside. Where a cut doesn't reach that far they stop in a neighbouring
  // cut or at the path's end, and isUsable decides whether they will do.
  size_t near = 0, before = 0, after = 0;
  for (size_t i = 1; i < places.size(); ++i) {
    const auto& [center, axis, cut] = places[i];
    // Places of other cuts count as endlessly far, which makes near and before pass over them and
    // isUsable refuse them.
    const auto getWay = [&](size_t j) {
      return places[j].cut == cut ? cadcam::Distance(center, places[j].center) : 1e308;
    };
    while (getWay(near) > 1 && near < i) ++near;
    // Rounding may bring the product of two equal axes slightly above 1, for which acos gives no
    // number.
    turns.sharpest = std::max(turns.sharpest, std::acos(std::min(1.0, places[near].axis.Dot(axis))));
    while (before < i && getWay(before + 1) > beside) ++before;
    while (after + 1 < places.size() && (after < i || getWay(after) < beside)) ++after;
    // Positions rarely lie exactly beside away. With a ball radius of 3, beside is 6, and
    // distances between 3 and 12 will do.
    const auto isUsable = [&](size_t j) { return getWay(j) > beside / 2 && getWay(j) < 2 * beside; };
    if (!isUsable(before) || !isUsable(after)) continue;  // at an end
    const Point in = (center - places[before].center).Normalized();
    const Point out = (places[after].center - center).Normalized();
    // The way in and the way out differ by more than 20 degrees: the cut bends here, as it does
    // round an edge, and isn't straight.
    if (in.Dot(out) < std::cos(20 * mathdef::kDegToRad)) continue;
    // before is usable, so the place just behind i is in the same cut and the step is a true
    // length, not 1e308.
    const double step = getWay(i - 1);
    straight += step;
    // Upright means square to the way. The product with the way's mean direction is the sine of
    // the angle by which the tool leans forward or back, so 0.5 is the limit.
    if (std::abs(axis.Dot((in + out).Normalized())) > std::sin(30 * mathdef::kDegToRad)) leaning += step;
  }
  // This is a share of length, not of positions, so dense positions don't weigh more. Without a
  // straight part it is 0 / 0, which isn't less than any limit and fails the checks on it.
  turns.leaningShare = leaning / straight;
  return turns;
}

// In radians, while the tip goes on by a millimetre.
double GetSharpestTurnOfTips(const cadcam::krToolPath& path) {
  const auto positions = cutcheck::GetPositions(path);
  // Here the way of the tip counts, not that of the ball as in MeasureTurns: the tip may nearly
  // stand still while the tool turns about it.
  std::vector<double> ways(positions.size());
  double sharpest = 0;
  for (size_t i = 1, from = 0; i < positions.size(); ++i) {
    ways[i] = ways[i - 1] + cadcam::Distance(positions[i - 1].tip, positions[i].tip);
    // A link, and the first position behind it, move the window's start to themselves, so the turn
    // there is 0.
    if (positions[i].isLink || positions[i - 1].isLink) from = i;
    while (from + 1 < i && ways[i] - ways[from] > 1) ++from;
    const double turn = std::acos(std::min(1.0, positions[from].axis.Dot(positions[i].axis)));
    // The window keeps at least one step, however long. A turn over more than a millimetre is
    // spread over its way, so 0.4 radians over a step of 4 count as 0.1. Over a shorter way the
    // turn counts as it is and isn't scaled up.
    sharpest = std::max(sharpest, turn / std::max(1.0, ways[i] - ways[from]));
  }
  return sharpest;
}

// Round the edges the tool has to turn, but only there.
TEST(ImpellerTilting, ToolsTurnEvenlyRoundTwistedBladesAndStandUprightAlongThem) {
  for (const Wheel& wheel :
       {Wheel{.bladeCount = 3, .thickness = 2.2, .twist = 1.3, .from = 9, .to = 78, .lean = -0.2},
        {.bladeCount = 3, .thickness = 2.6, .twist = 1.2, .from = 2, .to = 85, .lean = -0.1}}) {
    SmallJob job(L"", 1, wheel);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    // The three checks pull against each other: the body must stay clear of the wheel and the tool
    // must turn slowly, yet it may hardly lean along straight cuts.
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), job.GetMachParam().GetCutTolerance());
    const Turns turns = MeasureTurns(path);
    EXPECT_LT(turns.sharpest, 10 * mathdef::kDegToRad);
    EXPECT_LT(turns.leaningShare, 0.05);
  }
}

// Where low blades end, their fillets reach the tips: no flank is left there that could be led on to the hub.
TEST(ImpellerTilting, FlatTipsGoRoundBladesWhoseFilletsReachTheTips) {
  const auto measure = [](bool isApart) {
    SmallJob job(L"", 2, {.bladeCount = 1, .thickness = 2, .twist = -1, .from = 2, .fillet = 4, .lean = 0.3});
    if (isApart) GiveFilletsApart(job);
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    double length = 0;
    for (size_t i = 1; i < positions.size(); ++i) {
      if (!positions[i].isLink && !positions[i - 1].isLink)
        length += cadcam::Distance(positions[i - 1].tip, positions[i].tip);
    }
    return length;
  };
  // One job is the other's yardstick, so no length has to be written down here. A cut that is lost
  // or goes astray in just one of them moves the ratio off 1.
  EXPECT_NEAR(measure(true) / measure(false), 1, 0.01);
}

// Layers above the hub end before the blade does, where that is lower. There the tool lies along the blade
// as it does below, not as it does at the blade's end. Large fillets have their feet far out below blades
// that hang over the hub.
TEST(ImpellerTilting, ToolsLieAlongTheBladesOnAllLayers) {
  for (const Wheel& wheel :
       {Wheel{.bladeCount = 1, .twist = -0.6, .from = 10, .to = 80},
        {.bladeCount = 1, .twist = -0.6, .from = 10, .to = 80, .fillet = 3},
        {.bladeCount = 1, .thickness = 3.6, .twist = 0.6, .from = 6, .to = 84, .fillet = 4, .lean = -0.17},
        // Hardly higher than wide at its outer end, where it lies over the hub.
        {.bladeCount = 1, .thickness = 1.5, .twist = 0.3, .from = 9, .to = 81, .fillet = 4.75, .lean = 0.3},
        // Its fillets reach farther out than the blades' tips.
        {.bladeCount = 5, .twist = -0.6, .from = 2, .fillet = 4}}) {
    SCOPED_TRACE(wheel.fillet);
    struct Line {
      Point foot, direction;
      bool isOnSide;
    };
    std::vector<Line> lines;
    // Each line is the way of a ball's center up the blade: foot and top are taken kBallRadius off
    // the surface at heights 0 and 1. Places are numbered through all blades, so the quotient is
    // the blade and the remainder the place on it.
    for (int i = 0; i < wheel.bladeCount * Wheel::kPlaces; ++i) {
      const int blade = i / Wheel::kPlaces, place = i % Wheel::kPlaces;
      const Point foot = wheel.GetPlace(blade, place, 0, kBallRadius),
                  top = wheel.GetPlace(blade, place, 1, kBallRadius);
      // Along a blade's outline kAlong places on a flank are followed by kRound places round an
      // edge, and the remainder tells to which of the two a place belongs.
      lines.push_back(
          {foot, (top - foot).Normalized(), place % (Wheel::kAlong + Wheel::kRound) < Wheel::kAlong});
    }
    // This is the square of the distance, which is enough to find the least and to compare with 1.
    // Below the foot it is taken to the foot itself; above the top the line goes on without end.
    const auto getDistance = [](const Line& line, const Point& point) {
      const Point way = point - line.foot;
      return way.Dot(line.direction) < 0 ? way.SquaredLength() : way.Cross(line.direction).SquaredLength();
    };
    for (const auto& [pattern, subPattern] :
         {std::pair(Pattern::IpBladeFinishing, SubPattern::IspOffsetFromHub),
          {Pattern::IpBladeFinishing, SubPattern::IspOffsetFromShroud},
          {Pattern::IpRoughing, SubPattern::IspOffsetFromHub}}) {
      SmallJob job(L"", 5, wheel);
      if (wheel.bladeCount > 1) GiveFilletsApart(job);
      job.impeller.GetPatternParams().SetPattern(pattern);
      job.impeller.GetPatternParams().SetSubPattern(subPattern);
      job.impeller.GetCutParams().SetCutsPerSectionMode(
          krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
      job.impeller.GetCutParams().SetStepover(30);
      job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsSwarfBlades);
      krShapeDepot::krCollisionsReport report;
      int places = 0, leaning = 0;
      for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
        const Point center = position.tip + position.axis * kBallRadius;
        const Line& line = *std::ranges::min_element(
            lines, {}, [&](const Line& candidate) { return getDistance(candidate, center); });
        // Roughing cuts lie between the blades, too.
        if (position.isLink || !line.isOnSide || getDistance(line, center) > 1) continue;
        // Only positions close to the line of a flank get here; round the edges the tool may turn
        // away from the lines.
        ++places;
        leaning += position.axis.Dot(line.direction) < std::cos(20 * mathdef::kDegToRad);
      }
      EXPECT_GT(places, 100);
      // This divides whole numbers: with 199 places the limit is 9, so 8 of them may lean by more
      // than 20 degrees.
      EXPECT_LT(leaning, places / 20);
    }
  }
}

// A fillet at the shroud ends beside the blade and beyond its edges. The lines of the flanks don't lead
// there.
TEST(ImpellerTilting, ToolsLieAlongFlanksBetweenTwoFillets) {
  constexpr double kFillet = 3;
  const Wheel wheel{.bladeCount = 1, .twist = -0.44, .from = 5, .to = 55, .fillet = 2.5, .lean = 0.08};
  // A column goes up the blade at one place of its outline, from the fillet at the hub over a
  // straight flank into the fillet at the shroud. Columns have equally many points, kArc + 2 at
  // the foot, 9 between and 11 on the upper arc, on which the triangles below rely.
  const auto makeColumn = [&](int place) {
    const auto getPlace = [&](double height, double away) { return wheel.GetPlace(0, place, height, away); };
    // Heights are shares of the way from hub to tip, so the fillet's radius is turned into one:
    // where the blade is 20 high, 3 becomes 0.15.
    const double depth = kFillet / (Wheel::GetWayFromHub(getPlace(1, 0)).first);
    std::vector<Point> column = wheel.MakeColumn(0, place);
    // Only the lower part of the wheel's own column is kept. The rest is built anew, straight from
    // its last point to where the upper arc begins.
    column.resize(Wheel::kArc + 2);
    const Point foot = column.back(), way = getPlace(1 - depth, 0) - foot;
    // Neither end is added here: 0 would repeat the foot, and 10 the first point of the arc below.
    for (int i = 1; i < 10; ++i) column.push_back(foot + way * (i / 10.0));
    for (double degrees = 0; degrees <= 90; degrees += 9) {
      // At 0 degrees the arc leaves the flank at height 1 - depth without any way to the side, and
      // at 90 it meets the shroud at height 1, kFillet beside the blade.
      const double a = degrees * mathdef::kDegToRad;
      column.push_back(getPlace(1 - depth * (1 - std::sin(a)), kFillet * (1 - std::cos(a))));
    }
    return column;
  };
  cadcam::krTriangleCollector<double> triangles(1e-9);
  // Every second place is used for the mesh. The remainder leads from the last column back to the
  // first, which closes the blade all round.
  for (int place = 0; place < Wheel::kPlaces; place += 2) {
    const std::vector<Point> column = makeColumn(place), next = makeColumn((place + 2) % Wheel::kPlaces);
    for (size_t i = 1; i < column.size(); ++i) {
      // The two triangles between neighbouring columns go round the same way, so their normals
      // point to the same side.
      triangles.AddTriangle(column[i - 1], next[i - 1], next[i]);
      triangles.AddTriangle(column[i - 1], next[i], column[i]);
    }
  }
  Mesh blade(kMetric);
  blade.Assign(triangles);
  krMeshArray blades, shroud;
  blades.AddMesh(blade);
  shroud.AddMesh(*Wheel::MakeRevolved(Wheel::GetTip));
  SmallJob job(L"SkipTilt=true", 3, wheel);  // however the shank has to leave these directions
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetBladeSurfaces(blades);
  geometry.SetShroudSurfaces(shroud);
  job.SetImpellerGeos(geometry);
  job.impeller.GetPatternParams().SetSubPattern(SubPattern::IspBlendBetwHubAndShroud);
  job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsSwarfBlades);

  krShapeDepot::krCollisionsReport report;
  double sum = 0;
  int count = 0;
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    const Point center = position.tip + position.axis * kBallRadius;
    for (int place = 0; place < Wheel::kPlaces && !position.isLink; ++place) {
      if (place % (Wheel::kAlong + Wheel::kRound) >= Wheel::kAlong) continue;
      const Point foot = wheel.GetPlace(0, place, 0, kBallRadius),
                  line = (wheel.GetPlace(0, place, 1, kBallRadius) - foot).Normalized();
      // A position is compared with each line that passes within 0.5 of the ball's center, so it
      // may count more than once. Where a fillet leads the ball away from the lines, it isn't
      // compared at all.
      if ((center - foot).Cross(line).Length() > 0.5) continue;
      sum += mathdef::GetAngle3d(position.axis, line) / mathdef::kDegToRad;
      ++count;
    }
  }
  // Below this the mean would say little, and without any count it would be 0 / 0.
  ASSERT_GT(count, 100);
  EXPECT_LT(sum / count, 8);
}

// Where a cut turns round the end of a wall that hangs over the channel, the tool has to lean. Cuts half way
// to the other wall needn't follow.
TEST(ImpellerTilting, ToolsStandUprightBetweenWalls) {
  for (const Wheel& wheel :
       {Wheel{.bladeCount = 2, .thickness = 2.5, .twist = 1, .from = 10, .to = 80, .lean = -0.2},
        {.bladeCount = 2, .thickness = 2.5, .twist = -1, .from = 20, .to = 80, .lean = 0.2},
        {.bladeCount = 2, .thickness = 2.5, .twist = -1, .from = 20, .to = 80, .lean = 0.4}}) {
    JobOnSmallWheel job(wheel);
    job.impeller.GetPatternParams().SetPattern(Pattern::IpHubFinishing);
    job.impeller.GetCutParams().SetCutsPerSectionMode(
        krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
    job.impeller.GetCutParams().SetStepover(JobOnSmallWheel::kBall);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    EXPECT_LT(MeasureTurns(path, JobOnSmallWheel::kBall).leaningShare, 0.05);
  }
}

// Cuts between the walls of a channel lead as far as those along them.
TEST(ImpellerTilting, ToolsLeadAlikeInAllOfAChannel) {
  // Kept in radians for the comparison with asin. The job takes degrees, so it is converted back
  // for that.
  constexpr double kLead = 15 * mathdef::kDegToRad;
  // In the second direction cuts run to and fro. The lead is measured against the direction of
  // motion, so neighbouring cuts have to lean to opposite sides.
  for (const auto direction : {krImpellerCutParams::CutDirection::CdZigStartFromLeadEdge,
                               krImpellerCutParams::CutDirection::CdZigZagStartFromLeadEdge}) {
    SmallJob job(L"", 1, {.bladeCount = 7, .thickness = 3, .twist = -0.35});
    job.impeller.GetPatternParams().SetPattern(Pattern::IpHubFinishing);
    job.impeller.GetCutParams().SetCutsPerSectionMode(krImpellerCutParams::CutsPerSectionMode::CpsFixedCount);
    job.impeller.GetCutParams().SetNoCutsPerSection(7);
    job.impeller.GetCutParams().SetCutDirection(direction);
    job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsFixedLeadLagAngle);
    job.impeller.GetTiltParams().SetLeadAngle(kLead * mathdef::kRadToDeg);
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    int cuts = 0;
    double length = 0, sum = 0;
    for (size_t i = 1; i < positions.size(); ++i) {
      if (!positions[i].isLink && !positions[i - 1].isLink) {
        const Point way = positions[i].tip - positions[i - 1].tip;
        length += way.Length();
        // The product is positive where the tool's upper end leans ahead. Divided by the length,
        // the sum is the mean sine of the lead over the cut: 0.259 stands for 15 degrees.
        sum += way.Dot(positions[i].axis);
        continue;
      }
      // This is reached at links, so a cut is judged once it is over; further links find length 0
      // and pass. Pieces of 60 or less aren't judged.
      if (length > 60) {
        ++cuts;
        EXPECT_NEAR(std::asin(sum / length), kLead, 4 * mathdef::kDegToRad) << cuts;
      }
      length = sum = 0;
    }
    // Seven channels with seven cuts each would make 49, so on average one in each may be short or
    // missing.
    EXPECT_GE(cuts, 7 * 6);
  }
}

// The ball that stands for a flat tip goes on evenly along the end of a wall that hangs over the hub. The tip
// itself stays behind while the tool gets up there.
TEST(ImpellerTilting, FlatTipsTurnEvenlyBelowWallsThatLean) {
  Job job({.bladeCount = 6, .thickness = 2.5, .twist = -1.3, .from = 19.7, .to = 73.7, .lean = 0.4});
  job.GetMachParam().SetResearchProjectSettings(L"");
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetPattern(Pattern::IpHubFinishing);
  impeller.GetCutParams().SetCutsPerSectionMode(krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
  impeller.GetCutParams().SetStepover(2 * kBallRadius);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
  krShapeDepot::krCollisionsReport report;
  EXPECT_LT(GetSharpestTurnOfTips(job.CalcToolPath(report)), 10 * mathdef::kDegToRad);
}

// Round a thin edge the tip of such a tool goes a shorter way than its ball.
TEST(ImpellerTilting, FlatTipsTurnEvenlyRoundThinEdges) {
  using Direction = krImpellerCutParams::CutDirection;
  const Wheel straight{
      .bladeCount = 1, .thickness = 1.9, .twist = 0.31, .from = 6.9, .to = 82.8, .lean = -0.23};
  const Wheel twisted{.bladeCount = 1,
                      .thickness = 2.03,
                      .twist = -1.12,
                      .from = 3.11,
                      .to = 85.6,
                      .fillet = 3.11,
                      .lean = 0.18};
  const cutcheck::Mill wide{
      .diameter = 8, .fluteLength = 26, .shankLength = 69, .holderLength = 100, .holderDiameter = 36};
  const cutcheck::Mill narrow{
      .diameter = 5.36, .fluteLength = 19, .shankLength = 64, .holderLength = 100, .holderDiameter = 24};
  // Here the lead's limits make the tool turn nearly as fast as it may.
  const Wheel thick{.bladeCount = 1,
                    .thickness = 2.61,
                    .twist = -1.02,
                    .from = 6.52,
                    .to = 78.9,
                    .fillet = 2.58,
                    .lean = 0.32};
  const cutcheck::Mill round{.diameter = 5.14,
                             .fluteLength = 17.4,
                             .cornerRadius = 0.98,
                             .shankLength = 70,
                             .holderLength = 100,
                             .holderDiameter = 20};
  // And here its ball has to turn faster: only along its own way it turns slowly enough.
  const Wheel leaning{.bladeCount = 1,
                      .thickness = 1.99,
                      .twist = -1.1,
                      .from = 6.57,
                      .to = 85.2,
                      .fillet = 2.63,
                      .lean = 0.33};
  const cutcheck::Mill flat{
      .diameter = 5.16, .fluteLength = 12.4, .shankLength = 58.8, .holderLength = 100, .holderDiameter = 33};
  const struct {
    Wheel wheel;
    cutcheck::Mill mill;
    double layerDistance, tolerance;
    Direction direction;
    int layers = 100;
  } cases[] = {{straight, wide, 4.4, 0.01, Direction::CdZigStartFromLeadEdge},
               {twisted, narrow, 3.69, 0.03, Direction::CdZigStartFromTrailEdge},
               {thick, round, 2.15, 0.01, Direction::CdZigStartFromLeadEdge, 2},
               {leaning, flat, 3.69, 0.01, Direction::CdZigStartFromTrailEdge, 2}};
  for (const auto& c : cases) {
    Job job(c.wheel);
    job.GetMachParam().SetResearchProjectSettings(L"");
    job.GetMachParam().SetCutTolerance(c.tolerance);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetMachLayerDefParams().SetDistBetwLayers(c.layerDistance);
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(c.layers);
    impeller.GetCutParams().SetCutDirection(c.direction);
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(c.mill), c.mill.cornerRadius));
    krShapeDepot::krCollisionsReport report;
    // Half of the diameter serves as the ball's radius, whatever corner the mill has, so the turn
    // is related to the way of a ball as wide as the mill.
    const double turn = MeasureTurns(job.CalcToolPath(report), c.mill.diameter / 2).sharpest;
    EXPECT_LT(turn, 10 * mathdef::kDegToRad) << c.mill.diameter;
  }
}

// Cuts round a blade leave no step where they meet their start.
TEST(ImpellerTilting, FlatTipsEndRoundBladesWhereTheyBegan) {
  SmallJob job(L"", 2,
               {.bladeCount = 1, .thickness = 2, .twist = -1.1, .from = 6.6, .fillet = 2.6, .lean = 0.33});
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  int cuts = 0;
  // start is the first position behind the last link, so at the end of a cut it still marks its
  // beginning. The end is known by the link that follows; a cut without one goes uncounted.
  for (size_t i = 0, start = 0; i + 1 < positions.size(); ++i) {
    if (positions[i].isLink) start = i + 1;
    if (positions[i].isLink || !positions[i + 1].isLink) continue;
    ++cuts;
    EXPECT_LT(cadcam::Distance(positions[start].tip, positions[i].tip), 1e-6);
    EXPECT_LT(cadcam::Distance(positions[start].axis, positions[i].axis), 1e-6);
  }
  // These are the cuts round one blade on two layers.
  EXPECT_EQ(cuts, 2);
}

// Arcs lead from wall to wall, round a single blade nearly once round the wheel: the tool turns with them,
// rather than to lie down at their ends. What is left along both walls is cut at the end.
TEST(ImpellerTilting, ToolsStandUprightOnArcs) {
  for (const Wheel& wheel : {Wheel{.bladeCount = 1},
                             {.bladeCount = 3, .lean = 0.2},
                             {.bladeCount = 5},
                             {.bladeCount = 7, .lean = -0.1}}) {
    SmallJob job(L"", 1, wheel);
    job.impeller.GetPatternParams().SetPattern(Pattern::IpRoughing);
    job.impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
    job.impeller.GetCutParams().SetStepover(5);
    krShapeDepot::krCollisionsReport report;
    EXPECT_LT(MeasureTurns(job.CalcToolPath(report)).leaningShare, 0.03) << wheel.bladeCount;
  }
}

// Below a shroud cuts are torn. What is left of them needn't lean for the sake of the places that are lost.
TEST(ImpellerTilting, TornCutsBelowAShroudLeanLittle) {
  Job job({.bladeCount = 5, .thickness = 2.43, .twist = -1.02, .from = 5.79, .to = 85.6, .lean = 0.109});
  AddShroud(job);
  constexpr double kRadius = 2.74;
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions({.diameter = 2 * kRadius,
                                                                            .fluteLength = 13.1,
                                                                            .cornerRadius = kRadius,
                                                                            .shankLength = 48.6,
                                                                            .holderLength = 88.6,
                                                                            .holderDiameter = 28.8})));
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetPatternParams().SetSubPattern(SubPattern::IspOffsetFromShroud);
  impeller.GetCutParams().SetRestMaterialHandlingMode(
      krImpellerCutParams::RestMaterialHandlingMode::RmHmRoughAllLayers);
  impeller.GetMachLayerDefParams().SetDistBetwLayers(3.69);
  job.GetMachParam().SetResearchProjectSettings(L"");
  const os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  double length = 0, leaning = 0;
  for (size_t i = 1; i < positions.size(); ++i) {
    const auto &from = positions[i - 1], &to = positions[i];
    if (from.isLink || to.isLink) continue;
    // The step of the ball's center: the tip's own step, and what the turning axis adds at a
    // height of kRadius.
    const Point way = to.tip - from.tip + (to.axis - from.axis) * kRadius;
    length += way.Length();
    if (std::abs(way.Dot(to.axis)) > way.Length() / 2) leaning += way.Length();  // by over 30 degrees
  }
  // Cuts torn to almost nothing would lean little, too, so enough has to be left.
  EXPECT_GT(length, 1000);
  EXPECT_LT(leaning / length, 0.44);  // on most of that the shroud leaves no choice
}

// On the fourth layer the cut round a leaning blade can just stay whole, but only with a tool that lies on
// its side for half of the way.
TEST(ImpellerTilting, CutsAlongBladesArePartedRatherThanLeanOnHalfOfTheirWay) {
  const Wheel wheel{.bladeCount = 2,
                    .thickness = 3.4961475,
                    .twist = 0.012622984,
                    .from = 5.4688075,
                    .to = 85.713463,
                    .lean = 0.3270965};
  constexpr double kRadius = 2.5266986;
  SmallJob job(L"", 5, wheel);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions({.diameter = 2 * kRadius,
                                                                            .fluteLength = 10.660097,
                                                                            .cornerRadius = kRadius,
                                                                            .shankLength = 41.441419,
                                                                            .holderLength = 81.441419,
                                                                            .holderDiameter = 30.885744})));
  job.impeller.GetPatternParams().SetSubPattern(SubPattern::IspOffsetFromShroud);
  job.impeller.GetMachLayerDefParams().SetDistBetwLayers(2.8596041);
  job.impeller.GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromLeadEdge);
  job.impeller.GetCutParams().SetCutMethod(krImpellerCutParams::CutMethod::CmClimb);
  job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsSwarfBlades);
  // Finds the direction of the nearest line up a blade, edges included. The share along a line
  // isn't let below 0, so below the foot the distance is taken to the foot; above the top the line
  // goes on.
  const auto getNearestLine = [&](const Point& center) {
    std::pair<double, Point> nearest{HUGE_VAL, {}};
    for (int i = 0; i < wheel.bladeCount * Wheel::kPlaces; ++i) {
      const int blade = i / Wheel::kPlaces, place = i % Wheel::kPlaces;
      const Point foot = wheel.GetPlace(blade, place, 0, kRadius);
      const Point up = (wheel.GetPlace(blade, place, 1, kRadius) - foot).Normalized();
      const double distance = (center - foot - up * std::max(0.0, (center - foot).Dot(up))).Length();
      if (distance < nearest.first) nearest = {distance, up};
    }
    return nearest.second;
  };
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  double length = 0, lying = 0;
  for (size_t i = 1; i < positions.size(); ++i) {
    const auto &from = positions[i - 1], &to = positions[i];
    if (from.isLink || to.isLink) continue;
    const Point center = to.tip + to.axis * kRadius;
    const double way = cadcam::Distance(from.tip + from.axis * kRadius, center);
    length += way;
    if (to.axis.Dot(getNearestLine(center)) < 0.5) lying += way;  // by over 60 degrees
  }
  // Parting a cut may take some of its length away. This bounds the loss, so lying can't be
  // avoided by leaving the cuts out.
  EXPECT_GT(length, 1500);
  EXPECT_LT(lying / length, 0.02);
  ExpectEvenTurns(positions, kRadius);
}

// Between two positions the ball may lie deeper than such a tolerance.
TEST(ImpellerTilting, FineTolerancesLeaveCutsWhole) {
  const std::pair<Wheel, int> cases[] = {
      {{.bladeCount = 2, .thickness = 1, .twist = -0.7, .from = 5, .to = 76}, 1},
      {{.bladeCount = 1, .thickness = 1.4, .twist = -1.2, .from = 9, .to = 85, .lean = 0.2}, 1},
      {{.bladeCount = 1, .thickness = 1.1, .twist = -0.8, .from = 8.2, .to = 76.8, .lean = 0.1}, 5},
  };
  for (const auto& [wheel, layers] : cases) {
    SmallJob job(L"", layers, wheel);
    job.GetMachParam().SetCutTolerance(0.001);
    krShapeDepot::krCollisionsReport report;
    int cuts = 0;
    // A path that begins with a cut at once has that one counted as well.
    bool wasLink = true;
    for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
      cuts += wasLink && !position.isLink;
      wasLink = position.isLink;
    }
    // For the three wheels these are 2, 1 and 5 cuts; one that is torn would add to them.
    EXPECT_EQ(cuts, wheel.bladeCount * layers);
  }
}

// Remembers only the names of the groups that drawings belong to, which is what the tests ask for.
// Nothing is shown, and clearing doesn't forget them.
struct Viewer : glimpse::Viewer {
  void Add(const glimpse::Drawing& drawing) override { groups.insert(drawing.group); }
  void SetGroupVisibility(const std::string&, bool) override {}
  void Show() override {}
  void Clear() override {}
  void RegisterCallback(const std::string&, std::function<void(const std::string&)>) override {}
  std::set<std::string> groups;
};

// Also where the slices were tilted before, and are kept in files.
TEST(ImpellerTilting, ShowsItsStepsToDevelopers) {
  for (int i = 0; i < 2; ++i) {
    const auto viewer = std::make_shared<Viewer>();
    glimpse::Visualizer::SetViewer(viewer);
    SmallJob job(L"MultibladeDebugVisualization=32\nSmoothMethod=1", 1, 1);
    krShapeDepot::krCollisionsReport report;
    job.CalcToolPath(report);
    // The viewer is taken away right after the calculation, so nothing of later jobs is drawn into
    // it. The pointer held here keeps the names for the checks.
    glimpse::Visualizer::SetViewer(nullptr);
    for (const char* step : {"/CutsBeforeTilting", "/Iteration_1/RawCollisionMaps/2D/Map_1",
                             "/Iteration_1/InitialPathBeforeSmoothing", "/Iteration_1/SmoothedPath"}) {
      // It doesn't matter which cut shows a step, so only the start and the end of the name are
      // compared.
      EXPECT_TRUE(std::ranges::any_of(viewer->groups, [step](const std::string& group) {
        return group.starts_with("32_Tilting/Cut_") && group.ends_with(step);
      })) << step;
    }
  }
}

TEST(ImpellerTilting, ShowsEachLayerToDevelopers) {
  const auto viewer = std::make_shared<Viewer>();
  glimpse::Visualizer::SetViewer(viewer);
  // 24 is 8 + 16, the numbers in front of the groups looked for below, so one value asks for both.
  SmallJob job(L"MultibladeDebugVisualization=24\nSkipTilt=true", 2, 1);
  krShapeDepot::krCollisionsReport report;
  job.CalcToolPath(report);
  glimpse::Visualizer::SetViewer(nullptr);
  for (const char* group :
       {"08_Slicing/Layers/2D/", "08_Slicing/Layers/3D/", "16_FinishingCuts/05_AfterTilting/"}) {
    for (const char* layer : {"0", "1"}) {
      const std::string name = std::string(group) + layer;
      EXPECT_TRUE(std::ranges::any_of(viewer->groups, [&](const auto& shown) {
        return shown.starts_with(name);
      })) << name;
    }
  }
}

// Turns the lines that it's offered, or refuses.
struct Host : krOnTheFly5axDataHandler {
  bool ExchangeImpellerFinishingTiltData(const krImpellerFinishingTiltPositions&,
                                         krImpellerFinishingTiltLines& lines) override {
    blades = lines.GetBladesBothSideLines().size();
    for (const auto& blade : lines.GetBladesBothSideLines()) {
      for (const auto* side : {&blade.GetTiltInfoLeft(), &blade.GetTiltInfoRight()}) {
        // The new end is a unit away from the first, in the line's direction raised by 0.1 and
        // made a unit again. A flat line of length 1 turns up by about 5.7 degrees, a longer one
        // by less.
        for (const auto& [place, line] : *side) {
          *line->second = *line->first + (*line->second - *line->first + Point(0, 0, 0.1)).Normalized();
          given.push_back(*line);
        }
      }
    }
    // This decides whether there is a path at all: the test expects an empty one if it is false.
    return accepts;
  }
  bool accepts = true;
  size_t blades = 0;
  std::vector<std::pair<krTiltPosition, krTiltPosition>> given;
};

TEST(ImpellerTilting, ToolsLeanAsTheHostSays) {
  for (const bool accepts : {true, false}) {
    SmallJob job(L"", 1);
    Host host;
    host.accepts = accepts;
    job.SetOnTheFly5axDataHandler(host);
    job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsTiltLines);
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    EXPECT_EQ(host.blades, kBlades);
    // Four lines for each blade, those of both sides together. A host that refuses has been
    // offered them, too.
    EXPECT_EQ(host.given.size(), 4 * kBlades);
    EXPECT_EQ(positions.empty(), !accepts);
    if (!accepts) continue;
    int followed = 0;
    for (const auto& [from, to] : host.given) {
      // Looks for the cut position whose ball is nearest to the line's start and keeps how well
      // its axis agrees with the line. The host has made the lines a unit long, so the product is
      // a cosine; 0.05 radians are nearly 3 degrees.
      double nearest = 1e9, turn = 0;
      for (const auto& position : positions) {
        const double distance = cadcam::Distance(position.tip + position.axis * kBallRadius, *from);
        if (position.isLink || distance >= nearest) continue;
        nearest = distance;
        turn = position.axis.Dot(*to - *from);
      }
      followed += turn > std::cos(0.05);
    }
    EXPECT_GT(followed, 2 * kBlades);  // some are in the way of something now
  }
}

// Changes one of the lines that it's offered.
struct FaultyHost : krOnTheFly5axDataHandler {
  explicit FaultyHost(const std::function<void(krTiltLine&)>& change) : change(change) {}
  // Serves finishing and roughing alike, as the entries of both lists are pairs with the line in
  // second place. The list is copied, its second line changed and the copy returned, so the caller
  // has to set it. at() throws if there is no second line.
  template <class T>
  T Change(const T& lines) {
    T changed = lines;
    change(changed.at(1).second);
    return changed;
  }
  bool ExchangeImpellerFinishingTiltData(const krImpellerFinishingTiltPositions&,
                                         krImpellerFinishingTiltLines& lines) override {
    // Finishing gives lines for the two sides of each blade. Index 1 is the second blade, which
    // the message calls blade 2, and its left side is the one that is changed.
    auto blades = lines.GetBladesBothSideLines();
    blades.at(1).SetTiltInfoLeft(Change(blades.at(1).GetTiltInfoLeft()));
    lines.SetBladesBothSideLines(blades);
    return true;
  }
  // Roughing gives lines for the walls of a channel. The test expects the same words as for
  // finishing: the blade at the right of the channel is named as blade 2, touched at its left.
  bool ExchangeImpellerRoughingTiltData(const krImpellerRoughingTiltPositions&,
                                        krImpellerRoughingTiltLines& lines) override {
    lines.SetRightBladeTiltLines(Change(lines.GetRightBladeTiltLines().GetTiltInfo()));
    return true;
  }
  const std::function<void(krTiltLine&)> change;
};

TEST(ImpellerTilting, TheHostHearsWhichOfItsLinesHasNoDirection) {
  // change spoils a line, code is that of the first entry in the exception's history, text is what
  // the failing step itself says, and reason ends the sentence that names the line.
  const struct {
    std::function<void(krTiltLine&)> change;
    unsigned code;
    std::wstring text, reason;
  } cases[] = {
      {[](krTiltLine& line) { line->second->y = std::nan(""); }, 0, L"", L" has an end that isn't finite."},
      {[](krTiltLine& line) { line->first->x = -HUGE_VAL; }, 0, L"", L" has an end that isn't finite."},
      {[](krTiltLine& line) { line = {}; }, 0, L"Accessing KR_NULL pointer:\n ", L" lacks an end."},
      {[](krTiltLine& line) { line->second = {}; }, 0, L"Accessing KR_NULL pointer:\n ", L" lacks an end."},
      {[](krTiltLine& line) { *line->second = *line->first; }, 2189, L"Can't normalize null vector.:\n ",
       L" has equal ends."},
  };
  for (const Pattern pattern : {Pattern::IpBladeFinishing, Pattern::IpRoughing}) {
    for (const auto& c : cases) {
      SmallJob job(L"", 1);
      FaultyHost host(c.change);
      job.SetOnTheFly5axDataHandler(host);
      job.impeller.GetPatternParams().SetPattern(pattern);
      job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsTiltLines);
      krShapeDepot::krCollisionsReport report;
      // What the message says matters here, not only that something is thrown, so the exception is
      // caught by hand. A calculation that goes through reaches the failure.
      try {
        job.CalcToolPath(report);
        ADD_FAILURE() << misc::ToNarrowString(c.reason);
      } catch (const misc::krException& e) {
        EXPECT_EQ(e.GetHistory().at(0).first, c.code);
        EXPECT_EQ(misc::ToNarrowString(e.GetMessageWithHistory()),
                  misc::ToNarrowString(L"Exception raised in calculation routine:\n" + c.text +
                                       L"Tilt line 2 at the left of blade 2" + c.reason));
      }
    }
  }
}

using OffsetMode = krImpellerOffsetAndClearanceParams::VariableOffsetMode;

struct OffsetJob : SmallJob {
  explicit OffsetJob(OffsetMode mode, const misc::krstring& switches = L"") : SmallJob(switches, 1, 1) {
    impeller.GetOffsetAndClearanceParams().SetVariableOffsetMode(mode);
  }

  // The least and the greatest distance of the ball from the blade, beside its edges. It must not leave its
  // layer for the hub.
  std::pair<double, double> MeasureOffsets() {
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = CalcToolPath(report);
    EXPECT_LT(MeasureGouges(*this, path).first, GetMachParam().GetCutTolerance());
    const auto blade = wheel.MakeBlade(0);
    const distTool::krDistToolMeshPoint distance({{0, blade.Get()}});
    // The least begins far too great, so the first position sets it. The greatest begins with 0
    // and stays there if the ball never leaves the blade.
    std::pair<double, double> range(1e9, 0);
    for (const auto& position : cutcheck::GetPositions(path)) {
      const Point center = position.tip + position.axis * kBallRadius;
      // Leaves out links and the surroundings of the edges: what is higher than 50 or farther than
      // 90 from the axis.
      if (position.isLink || center.z > 50 || std::hypot(center.x, center.y) > 90) continue;
      // The distance is that of the ball's center, so a ball that just touches has offset 0.
      const double offset = distance.GetDistance(center) - kBallRadius;
      range = {std::min(range.first, offset), std::max(range.second, offset)};
    }
    return range;
  }
};

TEST(ImpellerTilting, OffsetsOfTheBladesVary) {
  const ScratchFolder folder;
  // The last number of a line is the offset: the least, 0.2, and the greatest, 2.4, have to be
  // found again on the path. The folder has to outlive the calculation that is given the file.
  folder.Store("offsets.txt", "0 0 0.2\n0 1 2.4\n0 2 2.4\n0 3 0.2\n0 4 0.2\n");
  const auto [least, most] =
      OffsetJob(OffsetMode::VomDisabled, L"VariableOffsets=" + folder.Path("offsets.txt")).MeasureOffsets();
  EXPECT_NEAR(least, 0.2, 0.3);
  EXPECT_NEAR(most, 2.4, 0.3);
}

// The host gets rails first, and gives offsets along them then.
TEST(ImpellerTilting, TheHostOffsetsBladesAlongRails) {
  krShapeDepot::krCollisionsReport report;
  OffsetJob rails(OffsetMode::VomCreateRails);
  EXPECT_THROW(rails.CalcToolPath(report), misc::krException);
  krOnTheFly5axData data(kMetric);
  data.SetImpellerOffsetRailVec({krImpellerOffsetRail(0), krImpellerOffsetRail(0.5)});
  rails.SetOnTheFly5axData(data);
  // This calculation makes no cuts. It fills in the rails that were asked for, at 0 and 0.5, and
  // the next line fetches them from the job.
  EXPECT_EQ(rails.CalcToolPath(report).GetPassesCount(), 0);
  data = rails.GetOnTheFly5AxData();
  ASSERT_EQ(data.GetImpellerOffsetRailVec().size(), 2);
  const Distance distance(rails);
  for (const krImpellerOffsetRail& rail : data.GetImpellerOffsetRailVec()) {
    EXPECT_GT(rail.GetPoints().size(), 1000);
    // A rail's points are centers of a ball that touches the wheel, so they lie kBallRadius off
    // it.
    for (const auto& [bladePosition, point] : rail.GetPoints()) {
      ASSERT_TRUE(bladePosition >= 0 && bladePosition <= 4);
      ASSERT_NEAR(distance(point), kBallRadius, 0.2);  // coarse
    }
  }

  OffsetJob job(OffsetMode::VomApplyOffsets);
  EXPECT_THROW(job.CalcToolPath(report), misc::krException);
  // The test has set no values yet: these tables came with the rails, one for each, and hold the
  // places for which offsets are wanted.
  std::vector<krImpellerOffsetValues> values = data.GetImpellerOffsetValuesVec();
  ASSERT_EQ(values.size(), 2);
  for (krImpellerOffsetValues& table : values) {
    krImpellerOffsetValues::Offsets offsets = table.GetOffsets();
    // The rail at 0 gets 0.3 and the one at 0.5 gets 1. The job cuts a single layer, on which only
    // the first may show, so the least and the greatest offset measured below are both 0.3.
    for (auto& [bladePosition, offset] : offsets) offset = table.GetV() == 0 ? 0.3 : 1;
    table.SetOffsets(offsets);
  }
  data.SetImpellerOffsetValuesVec(values);
  job.SetOnTheFly5axData(data);
  const auto [least, most] = job.MeasureOffsets();
  EXPECT_NEAR(least, 0.3, 0.05);
  EXPECT_NEAR(most, 0.3, 0.05);
}

// The flank lies along the blade, so an angle that the job keeps round the tool can't apply to it. The second
// style turns the way in by this angle instead.
TEST(ImpellerTilting, AngularClearanceLeavesSwarfPassesWhole) {
  constexpr double kExtension = 4, kAngle = 10;
  const auto calculate = [&](const wchar_t* switches, double angle) {
    SmallJob job(switches, 1, Wheel{.bladeCount = 1, .twist = 0.5});
    job.impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
    job.impeller.GetTrimAndExtendParams().SetTrailTangentialExtensionLen(kExtension);
    job.GetMachParam().GetCollControl().SetAngularClearance(angle);
    krShapeDepot::krCollisionsReport report;
    auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    // Without links, front() and back() are the two ends of the pass.
    std::erase_if(positions, [](const auto& position) { return position.isLink; });
    return positions;
  };
  for (const bool isSecondStyle : {false, true}) {
    const wchar_t* switches = isSecondStyle ? L"SecondStyleSwarf=true" : L"";
    const auto plain = calculate(switches, 0), turned = calculate(switches, kAngle);
    ASSERT_GT(plain.size(), 100);
    ASSERT_EQ(plain.size(), turned.size());
    // The way in has length kExtension and swings by kAngle about its inner end, so its start
    // moves along a chord: 2 * 4 * sin(5 degrees), about 0.7. The first style has to leave the
    // start in place, and in both styles the other end stays where it is.
    const double way = isSecondStyle ? 2 * kExtension * std::sin(kAngle / 2 * mathdef::kDegToRad) : 0;
    EXPECT_NEAR(cadcam::Distance(plain.front().tip, turned.front().tip), way, 0.05);
    EXPECT_NEAR(cadcam::Distance(plain.back().tip, turned.back().tip), 0, 1e-9);
  }
}

// Roughing has left something all along the blade, which the mill's side meets before its tip is down.
// On its way up it would leave marks on the blade.
TEST(ImpellerTilting, SwarfPassesComeAndGoBesideTheBladeAtFeed) {
  constexpr double kStock = 0.5;
  // The mill begins where the blade is several layers high: above low ends it is clear of it anyway.
  SmallJob job(L"", 1, Wheel{.bladeCount = 1, .twist = 0.5, .from = 45});
  job.impeller.GetPatternParams().SetSubPattern(SubPattern::IspSwarf);
  cutcheck::Mill mill = kMill;
  mill.fluteLength = 40;  // as high as the blade
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
  krShapeDepot::krCollisionsReport report;
  const auto blade = job.wheel.MakeBlade(0);
  const distTool::krDistToolMeshPoint toBlade({{0, blade.Get()}});
  double roomBefore = 1e308, roomAfterwards = 1e308;  // in rapid motion
  bool hasCut = false;
  const cadcam::krCNCMove* last = nullptr;
  for (const auto& move : job.CalcToolPath(report)) {
    // Turns true with the first move at feed and stays so, which parts rapid motion into that
    // before and that after it. The path's first move has no start and is left out.
    hasCut |= last && !move->GetMoveBoolean();
    double& room = hasCut ? roomAfterwards : roomBefore;
    const Point tip = move->GetPosition(), axis(move->GetToolOrientation());
    // Moves at feed skip this loop, as they may come near the blade. A rapid move is looked at in
    // steps of a twentieth, with the axis that the tool has at its end.
    for (double share = 0; last && move->GetMoveBoolean() && share <= 1; share += 0.05) {
      // At each place a ball of radius kBallRadius is led up the axis, one unit at a time, as far
      // as the flutes go, since the side may touch where the tip is clear.
      const Point place = last->GetPosition() + (tip - last->GetPosition()) * share;
      for (double height = kBallRadius; height < mill.fluteLength; ++height)
        room = std::min(room, toBlade.GetDistance(place + axis * height) - kBallRadius);
    }
    last = move.Get();
  }
  // Before the cut the stock is still there and has to be cleared. Afterwards it is gone, and it's
  // enough to keep off the blade itself.
  EXPECT_GT(roomBefore, kStock);
  EXPECT_GT(roomAfterwards, 2 * job.GetMachParam().GetCutTolerance());
}

// A ball corner at the tip goes over into a long arc that is widest at GetHeight(). above is how
// far the flutes go on beyond that height, negative if they end below it.
struct BarrelMill {
  static constexpr double kCorner = 2;
  double diameter, profile, above = 0;

  // The corner's ball touches the arc from within, so their centers are profile - kCorner apart.
  // Sideways the arc's center lies profile - diameter / 2 from the axis, on which the ball's
  // center is, and Pythagoras gives the height between them. A mill 8 wide with a profile of 48
  // has 2 + sqrt(46 * 46 - 44 * 44), about 15.4. The diameter must be at least 2 * kCorner.
  double GetHeight() const {  // where it is widest
    return kCorner + std::sqrt(std::pow(profile - kCorner, 2) - std::pow(profile - diameter / 2, 2));
  }
  misc::krAutoPointer<cadcam::krTool> Make() const {
    using Barrel = cadcam::krBarrelAdvancedMill;
    // With a negative above the flutes end before the arc reaches diameter, which is then the
    // width it would have if it went on.
    const double height = GetHeight(), flutes = height + above;
    return misc::MakeAutoPointer<Barrel>(
        cadcam::krTypedRevolvedTool::Dimensions{.units = kMetric,
                                                .diameter = diameter,
                                                .fluteLength = flutes,
                                                .shoulderLength = 60,
                                                .holder = cadcam::CreateCylindricalHolder(30, 20, kMetric),
                                                .arbor = cadcam::CreateCylindricalArbor(30, 20, kMetric)},
        Barrel::Shape{
            .profileRadius = profile,
            .cornerRadius = kCorner,
            .fluteHeight = {Barrel::FluteHeightDefinition::FluteLength, flutes, kMetric},
            .axialPosition = {Barrel::AxialPositionDefinition::AxialDistance, height, kMetric},
            .radialPosition = {Barrel::RadialPositionDefinition::MaximumDiameter, diameter, kMetric}});
  }
};

// The barrel's flank cuts all of the blades above the fillets, also where they are lower than the mill is
// widest, and nothing else touches anything, also on the way from one place to the next. Its flutes end where
// it is widest, go on above that, or end below it, as those of conical barrels do.
TEST(ImpellerTilting, CutsWholeBladesWithTheFlanksOfBarrels) {
  constexpr double kRadius = 3, kCorner = BarrelMill::kCorner;
  constexpr double kSpacing = 3;
  const struct {
    double profile, above, fillet;
    bool leavesRests;  // above a fillet that is wider than the mill, or along a nearly straight flank
    double twist = 1;
  } cases[] = {{40, 0, 0, false},      {40, 0, 4, true},    {40, 6, 0, false},       {15, 5, 0, false},
               {40, 0, 0, false, 0.3}, {85, -15, 0, false}, {250, -86, 0, true, 0.3}};
  for (const auto& [profile, above, fillet, leavesRests, twist] : cases) {
    SCOPED_TRACE(testing::Message() << profile << ' ' << above << ' ' << fillet);
    // Where the arc would be widest.
    const double arcRadius =
        kRadius + (above < 0 ? profile - std::sqrt(profile * profile - above * above) : 0);
    // If the flutes end below the widest place, the arc is made wider so that their radius is
    // kRadius at the upper end. For a profile of 85 and an end 15 below, the arc's radius is 3 +
    // 85 - sqrt(7000), about 4.33.
    const BarrelMill barrel{2 * arcRadius, profile, above};
    const auto mill = barrel.Make();
    os::test::Warnings warnings;
    SmallJob job(L"", 2, Wheel{.bladeCount = 2, .twist = twist, .fillet = fillet});
    // SmallJob has limited the layers; here they have to go up the whole blade, 3 apart.
    job.impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
    job.impeller.GetMachLayerDefParams().SetDistBetwLayers(kSpacing);
    job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsSwarfBlades);
    if (fillet > 0) GiveFilletsApart(job);
    job.SetToolInfo(mill);
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));

    const auto makeCheck = [&](const std::vector<cc::CollOptMesh::Mesh>& meshes) {
      cc::krCollOpPartsParams parts;
      parts.checkCuttingPart = parts.checkShoulder = parts.checkArbor = parts.checkHolder = true;
      cc::CollOperation check(kMetric, misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, meshes), parts, 0.001);
      check.SetTool(mill);
      return check;
    };
    const auto blades = job.wheel.MakeBlades();
    cc::CollOperation onBlades = makeCheck({blades.begin(), blades.end()}), onHub = makeCheck({job.hub});
    // The tool is taken smaller by the tolerance, so touching a blade on purpose doesn't count,
    // but digging in deeper does.
    const auto inside = cc::krCollOpToolParams::FromOffset(-job.GetMachParam().GetCutTolerance());
    std::vector<cc::krStaticPos> tools;
    int gouges = 0;
    for (size_t i = 1; i < positions.size(); ++i) {
      const auto &from = positions[i - 1], &to = positions[i];
      if (from.isLink || to.isLink) continue;
      // Besides the end of a step its middle is tried, where the tool may dig in though it does so
      // at neither end. The same places are kept in tools for the search for rests below.
      for (const double share : {0.5, 1.0}) {
        tools.push_back({from.tip + (to.tip - from.tip) * share,
                         (from.axis + (to.axis - from.axis) * share).Normalized(),
                         {1, 0, 0}});
        gouges += onBlades.CheckPosition(tools.back(), inside) || onHub.CheckPosition(tools.back(), inside);
      }
    }
    EXPECT_EQ(gouges, 0);

    // The corner is a ball on the axis.
    const double widest = barrel.GetHeight(), top = widest + above;
    // Up to this height the surface is the corner's ball, above it the arc. They meet on the line
    // through their centers, kCorner beyond the ball's own. With profile 40 and diameter 6 the
    // mill is widest at 10.66, and start is 2 * (1 - 8.66 / 38), about 1.54.
    const double start = kCorner * (1 - (widest - kCorner) / (profile - kCorner));
    // How far a place is from the tool's surface, negative inside. On the arc this is measured
    // square to the axis: the distance from the axis less the mill's radius at that height, which
    // is arcRadius at the widest place and shrinks away from it. What lies above the flutes isn't
    // cut by them and counts as endlessly far.
    const auto getGap = [&](const Wheel::Point& place, const cc::krStaticPos& tool) {
      const Wheel::Point way = place - tool.point;
      const double height = way.Dot(tool.axis);
      if (height > top) return 1e308;
      if (height < start) return (way - tool.axis * kCorner).Length() - kCorner;
      return (way - tool.axis * height).Length() - arcRadius + profile -
             std::sqrt(profile * profile - (height - widest) * (height - widest));
    };
    // So much stays a layer above the uppermost cut, or beside twisted blades.
    const double allowed = std::max(0.1, 0.05 + kSpacing * kSpacing / (2 * profile));
    // By the bound above a profile of 40 may leave 0.05 + 9 / 80, about 0.16, and one of 250 gets
    // the least allowance, 0.1.
    int places = 0, left = 0;
    for (int i = 0; i < Wheel::kPlaces; i += 4) {
      if (i % (Wheel::kPlaces / 2) > Wheel::kAlong) continue;
      for (const double height : {0.2, 0.4, 0.6, 0.8, 0.95}) {
        const Wheel::Point place = job.wheel.GetPlace(0, i, height);
        // So near the hub the ball or the fillet is in the way of the mill's flank.
        if (Wheel::GetWayFromHub(place).first < std::max(kRadius, fillet)) continue;
        ++places;
        // A place is left if none of the tools, from whichever cut, comes close enough to it.
        left += std::ranges::none_of(tools, [&](const auto& tool) { return getGap(place, tool) < allowed; });
      }
    }
    // At most 2 in 100 places may be left, or 5 where rests are expected. In those cases there has
    // to be exactly one warning, and otherwise none: the flag counts as 1 or 0.
    EXPECT_LE(left, places / (leavesRests ? 20 : 50)) << places;
    EXPECT_EQ(warnings.texts.size(), leavesRests);
  }

  // Roughing with such a mill is refused by an exception.
  SmallJob job(L"", 1);
  job.SetToolInfo(BarrelMill{2 * kRadius, 40}.Make());
  job.impeller.GetPatternParams().SetPattern(Pattern::IpRoughing);
  krShapeDepot::krCollisionsReport report;
  EXPECT_THROW(job.CalcToolPath(report), misc::krException);
}

// Their flutes touch blades on purpose, but no shroud.
TEST(ImpellerTilting, BarrelsLeanAwayFromShrouds) {
  const BarrelMill barrel{8, 48};
  SmallJob job(L"", 6, 3);
  const auto shroud = AddShroud(job);
  job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsSwarfBlades);
  job.SetToolInfo(barrel.Make());
  const os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  const distTool::krDistToolMeshPoint toShroud({{0, shroud.Get()}});
  int places = 0;
  double room = 1e308;  // where the mill is widest
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    if (position.isLink) continue;
    ++places;
    // Measured from the axis at the widest height, about 15.4 above the tip. There the shroud has
    // to be half a diameter, 4, away but for the tolerance.
    room = std::min(room, toShroud.GetDistance(position.tip + position.axis * barrel.GetHeight()));
  }
  EXPECT_GT(places, 100);
  EXPECT_GT(room, barrel.diameter / 2 - job.GetMachParam().GetCutTolerance());
}

// Also round the ends of blades that are much lower than its flutes are long.
TEST(ImpellerTilting, TurnsConicalBarrelsEvenly) {
  constexpr double kRadius = 9, kProfile = 600, kAbove = -84;
  // The flutes end 84 below the widest place with a radius of 9; the arc would grow to 9 + 600 -
  // sqrt(600 * 600 - 84 * 84), about 14.9.
  const double arcRadius = kRadius + kProfile - std::sqrt(kProfile * kProfile - kAbove * kAbove);
  os::test::Warnings warnings;
  SmallJob job(L"", 1, 1);
  job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsSwarfBlades);
  job.SetToolInfo(BarrelMill{2 * arcRadius, kProfile, kAbove}.Make());
  krShapeDepot::krCollisionsReport report;
  // kRadius, that of the flutes' upper end, is used in place of a ball's, so turns are related to
  // the way of a point 9 above the tip.
  EXPECT_LT(MeasureTurns(job.CalcToolPath(report), kRadius).sharpest, 10 * mathdef::kDegToRad);
}

// In front, the channels between eighteen blades are 6 mm wide. Who takes the mill that the job asks for
// doesn't hear of them again.
TEST(ImpellerTilting, TellsHowThickBarrelsMayBeInNarrowChannels) {
  const std::wstring text = L"it is too thick for the channels there, in which one of up to ";
  // Gives the width that the warning names for a mill of this diameter, or 0 if there is no such
  // warning.
  const auto findWidth = [&](double diameter, const Wheel& wheel = {.bladeCount = 18, .thickness = 2}) {
    SmallJob job(L"", 2, wheel);
    krMeshArray blades;
    // Two neighbours are enough to bound a channel; the hub stays that of the whole wheel.
    for (const int blade : {0, 1}) blades.AddMesh(*job.wheel.MakeBlade(blade));
    krImpellerGeos geometry = job.GetImpellerGeos();
    geometry.SetBladeSurfaces(blades);
    job.SetImpellerGeos(geometry);
    job.impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(false);
    job.impeller.GetTiltParams().SetTiltStrategy(Strategy::TsSwarfBlades);
    job.SetToolInfo(BarrelMill{diameter, 40, 6}.Make());
    os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    job.CalcToolPath(report);
    for (const std::wstring& warning : warnings.texts) {
      const size_t at = warning.find(text);
      // The number stands right behind the text, and stod stops at whatever follows it.
      if (at != std::wstring::npos) return std::stod(warning.substr(at + text.size()));
    }
    return 0.0;
  };
  // A mill of 8 is too thick for channels of 6, so a width is named. Taken as the diameter it must
  // bring no such warning, so the number has to be one that the job itself accepts.
  const double width = findWidth(8);
  EXPECT_NEAR(width, 6, 0.3);
  EXPECT_EQ(findWidth(width), 0);
  // The foot of these blades is wider than the mill, their channels all the more.
  EXPECT_EQ(findWidth(5, {.bladeCount = 2, .thickness = 4, .fillet = 6}), 0);
}

}  // namespace
