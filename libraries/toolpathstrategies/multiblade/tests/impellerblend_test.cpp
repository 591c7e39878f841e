// Impeller jobs that finish the corner between blades and hub.
#include <gtest/gtest.h>

#include <functional>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "toolpathstrategies/multiblade/layers/krleftovers.h"
#include "toolpathstrategies/multiblade/tests/impellerjob.h"

namespace {

using namespace impellerjob;

using Blend = krImpellerBlendFinishParams;
using Direction = krImpellerCutParams::CutDirection;

// Rows fill this both by position and by designator, so the order of the fields counts: a new one
// belongs at the end, with a default, or positional rows such as {"", L"", wheel, direction, 0, 9}
// change their meaning.
struct Case {
  const char* name;
  const wchar_t* switches;
  Wheel wheel;
  Direction direction = Direction::CdZigStartFromLeadEdge;
  size_t passes = 0;  // 0: any number
  // With 0 here there is no reference tool to cut up to: the job then makes no passes and warns,
  // as TellsHowLargeTheReferenceToolHasToBe checks.
  double referenceRadius = 6;
  Blend::SequencingMode sequence = Blend::SequencingMode::SeqSteepFirst;
  double stepover = 2.5;
};

// Puts a case into the machining parameters of a job. Nothing is calculated yet, so a test can
// still exchange geometry, tool, offsets or ranges before it calls CalcToolPath.
struct BlendJob : Job {
  explicit BlendJob(const Case& c) : Job(c.wheel) {
    kr5axParams& params = GetMachParam();
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpBlendFinishing);
    impeller.GetCutParams().SetCutDirection(c.direction);
    Blend& blend = impeller.GetBlendFinishParams();
    blend.SetReferenceToolRadius(c.referenceRadius);
    blend.SetStepover(c.stepover);
    // Blade and hub each have a mode of their own. Both are set to the stepover, so that the one
    // value of the case spaces the cuts on either side of the corner.
    blend.SetBladeSpreadingDeterminationMode(Blend::SpreadingDeterminationMode::SdmStepover);
    blend.SetHubSpreadingDeterminationMode(Blend::SpreadingDeterminationMode::SdmStepover);
    blend.SetSequencingMode(c.sequence);
    // Switches are given as Name=value. Two of them are parted by a line break, as in the narrow
    // cases of LeavesNoRidges.
    params.SetResearchProjectSettings(c.switches);
  }
};

// The ball touches blades and hub, from the line where a larger one touched the blade to that on the hub.
TEST(ImpellerBlend, FinishesTheCornerWithoutGouges) {
  // The cases cover both ways to make the cuts, in layers and, with NewBlendFinish, rolling, each
  // in zigzag and on a helix. On a helix round a single blade exactly one pass is expected, as the
  // cuts are joined.
  constexpr auto kHelical = Direction::CdHelicalStartFromLeadingEdge;
  const Case cases[] = {
      {"layers in a large fillet", L"", {.bladeCount = 2, .fillet = 5}},
      {"layers in a fillet hardly larger than the ball", L"", {.bladeCount = 1, .fillet = 3.02}},
      {"layers in a large fillet of an upright blade", L"", {.bladeCount = 1, .twist = 0, .fillet = 5}},
      {"layers on a helix, tilted together", L"TiltLater=true", {.bladeCount = 1}, kHelical, 1},
      {"layers on a helix in a large fillet", L"", {.bladeCount = 1, .fillet = 5}, kHelical, 1},
      {"rolling round each blade", L"NewBlendFinish=true", {.bladeCount = 2}},
      {"rolling on a helix as high as the blade goes",
       L"NewBlendFinish=true",
       {.bladeCount = 1},
       kHelical,
       1,
       9},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    BlendJob job(c);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    // A case with 0 passes leaves their number open, so only the others are compared.
    EXPECT_TRUE(c.passes == 0 || path.GetPassesCount() == c.passes);
    // Each pass needs at least one cut for every blade. More are allowed, since a pass may be
    // split.
    for (const auto& pass : path.GetChildren()) EXPECT_GE(pass->GetChildren().size(), c.wheel.bladeCount);
    // Cuts and links are measured apart, but both have to stay within the cut tolerance. The body
    // of the tool is checked on its own below.
    const auto [onCuts, onLinks] = MeasureGouges(job, path);
    EXPECT_LT(onCuts, job.GetMachParam().GetCutTolerance());
    EXPECT_LT(onLinks, job.GetMachParam().GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), job.GetMachParam().GetCutTolerance());
  }
}

// Blades go on below the hub's surface. A ball on a hollow end face, far from them, would find them there
// again.
TEST(ImpellerBlend, CutsRoundWhatStandsOutOfTheHubOnly) {
  // The usual profile from 0 to 90 degrees is squeezed into the first 81. From there the face runs
  // inwards from radius 20 at height 60 to radius 11 at height 57.3 when degrees is 90, so it
  // sinks towards the axis.
  const auto getHubWithFace = [](double degrees) {
    return degrees < 81 ? Wheel::GetHub(degrees / 0.9)
                        : Wheel::PlanePoint(101 - degrees, 60 - 0.3 * (degrees - 81));
  };
  BlendJob job({"", L"", {.bladeCount = 1}, Direction::CdHelicalStartFromLeadingEdge, 0, 9});
  krMeshArray hub;
  hub.AddMesh(*Wheel::MakeRevolved(getHubWithFace));
  // Only the hub is exchanged and the blade stays. The changed geometry has to be handed back to
  // the job before the path is calculated.
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetHubSurfaces(hub);
  job.SetImpellerGeos(geometry);
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  const auto [onCuts, onLinks] = MeasureGouges(job, path);
  EXPECT_LT(onCuts, job.GetMachParam().GetCutTolerance());
  EXPECT_LT(onLinks, job.GetMachParam().GetCutTolerance());
}

// Its facets lie otherwise beside each blade.
TEST(ImpellerBlend, FlatTipsCutHubsThatArentAlikeBesideAllBlades) {
  // 52 facets for 5 blades make 10.4 for each, so the edges between facets shift from blade to
  // blade. A multiple of 5, such as 50, would look the same beside each of them and test nothing.
  constexpr int kFacets = 52;
  constexpr double kCorner = 0.6;
  // Row i is the point of the hub's profile at i degrees, column j one of 52 directions round the
  // axis. The angle stops one facet short of the full turn, so no column repeats the first one.
  const auto hub = meshtools::test::MakeGrid(91, kFacets, true, [](uint32_t i, uint32_t j) {
    const Wheel::PlanePoint p = Wheel::GetHub(i);
    const double angle = 2 * std::numbers::pi * j / kFacets;
    return Point(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
  });
  BlendJob job({"", L"", {.bladeCount = 5}});
  krMeshArray hubs;
  hubs.AddMesh(*hub);
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetHubSurfaces(hubs);
  job.SetImpellerGeos(geometry);
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(kMill), kCorner));
  // It knows the hub only. With the blades in it, the nearest distance could come from a flank and
  // say nothing of how close the mill gets to the hub.
  const distTool::krDistToolMeshPoint distance(std::map<int, const cadcam::krTMesh<double>*>{{0, hub.Get()}});
  krShapeDepot::krCollisionsReport report;
  double nearest = 1e308;
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    if (position.isLink) continue;
    const Point side = cadcam::GetPerpendicular(position.axis), other = position.axis.Cross(side);
    // The rounded corner of the mill is a tube of radius kCorner round a circle, which lies
    // kCorner above the tip and has the radius kBallRadius - kCorner. 60 points of that circle, 6
    // degrees apart, stand for the whole edge.
    for (int i = 0; i < 60; ++i) {
      const double a = 2 * std::numbers::pi * i / 60;
      const Point out = (side * std::cos(a) + other * std::sin(a)) * (kBallRadius - kCorner);
      nearest = std::min(nearest, distance.GetDistance(position.tip + position.axis * kCorner + out));
    }
  }
  // Where the mill just touches the hub, the circle is kCorner away from it. Less means that it
  // cut into the hub, more that it never reached it, so both sides are bounded.
  EXPECT_NEAR(nearest, kCorner, 0.02);
}

// A flat tip bridges the hollow of a fillet that is wider than itself. One that is nearly a ball doesn't,
// unless that hollow is as narrow as the ball.
TEST(ImpellerBlend, WarnsOfWhatFlatTipsLeave) {
  // For a ball of radius 3 the 0.07 comes from 3 - sqrt(3² - 0.625²), with half the stepover under
  // the root. The limit is five times that, so ordinary ridges between cuts don't count as much.
  constexpr double kStepover = 1.25, kMuch = 0.35;  // a ball leaves 0.07 between such cuts
  const struct {
    const char* name;
    const wchar_t* switches;
    // The corner is the rounding of the mill's edge, where 0 asks for a plain end mill. The stock
    // is left on blade and hub alike.
    double corner, stock;
    bool leavesMuch;
    double fillet = 5;
  } cases[] = {
      {"layers, flat", L"", 0, 0, true},
      {"layers, round", L"", 2.5, 0, false},
      {"layers, round, with stock", L"", 2.5, 0.5, false},
      {"layers, round, in a fillet nearly as wide as the mill", L"", 2.4, 0, true, 2.9},
      {"rolling, flat", L"NewBlendFinish=true", 0, 0, true},
      {"rolling, round", L"NewBlendFinish=true", 2.5, 0, false},
  };
  // The names are bound by position, not by name. Corner and stock are both doubles, so swapping
  // them in the struct would still compile.
  for (const auto& [name, switches, corner, stock, leavesMuch, fillet] : cases) {
    SCOPED_TRACE(name);
    BlendJob job({.name = name,
                  .switches = switches,
                  .wheel = {.bladeCount = 1, .fillet = fillet},
                  .stepover = kStepover});
    if (corner > 0) {
      job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(kMill), corner));
    } else {
      job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
    }
    auto& offsets =
        job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams().GetOffsetAndClearanceParams();
    // Both sides get the same stock, so the surface aimed at is the part moved outwards evenly.
    // That is why one number can be taken off the measured rest below.
    offsets.SetBladeOffset(stock);
    offsets.SetHubOffset(stock);
    // It has to exist before the path is calculated, as the warnings of that calculation are what
    // it is to collect.
    const os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    // Only what stays beyond the wanted stock counts: with 0.5 of stock, a measured rest of 0.6 is
    // a surplus of 0.1 and no reason to warn.
    const double left = MeasureLeftInFillet(job.wheel, job.CalcToolPath(report), corner) - stock;
    // The measured rest and the warning are checked apart, so a warning without much material left
    // fails as well as much material left without a warning.
    EXPECT_EQ(left > kMuch, leavesMuch) << left;
    EXPECT_EQ(warnings.texts.size(), leavesMuch ? 1 : 0) << left;
  }
}

// That of new jobs is 0.
TEST(ImpellerBlend, TellsHowLargeTheReferenceToolHasToBe) {
  constexpr double kFillet = 5;
  // The second radius is 5.5, just more than the fillet of 5, so the tool can't have fitted into
  // it and something is left to cut.
  for (const double radius : {0.0, 1.1 * kFillet}) {
    BlendJob job({.name = "",
                  .switches = L"",
                  .wheel = {.bladeCount = 1, .fillet = kFillet},
                  .referenceRadius = radius});
    const os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    EXPECT_EQ(job.CalcToolPath(report).GetPassesCount() > 0, radius > 0);
    // Either the job cuts and keeps quiet, or it makes no pass and says once why. The loop below
    // then makes sure that the warning names the parameter to change.
    EXPECT_EQ(warnings.texts.size(), radius > 0 ? 0 : 1);
    for (const std::wstring& warning : warnings.texts)
      EXPECT_NE(warning.find(L"ReferenceToolRadius"), std::wstring::npos);
  }
}

// The warning is asked for directly, without a tool path. It comes once in each case, and only its
// text depends on how the range of the cuts is determined.
TEST(ImpellerBlend, TellsOfTheReferenceToolOnlyWhereCutsEndAtIt) {
  using Range = Blend::RangeDeterminationMode;
  // A side that follows the other one inherits its end, so one side at the reference tool is
  // enough in the first two rows. In the third each side only points to the other, and in the last
  // the hub's cuts are counted.
  const struct {
    Range blade, hub;
    bool isTold;
  } cases[] = {{Range::RdmReferenceTool, Range::RdmSameAsOtherSide, true},
               {Range::RdmSameAsOtherSide, Range::RdmReferenceTool, true},
               {Range::RdmSameAsOtherSide, Range::RdmSameAsOtherSide, false},
               {Range::RdmReferenceTool, Range::RdmCutCount, false}};
  for (const auto& [blade, hub, isTold] : cases) {
    BlendJob job({.name = "", .switches = L"", .wheel = {}});
    kr5axParams& params = job.GetMachParam();
    Blend& blend = params.GetTpCalculationMethodsParams().GetImpellerParams().GetBlendFinishParams();
    blend.SetBladeRangeDeterminationMode(blade);
    blend.SetHubRangeDeterminationMode(hub);
    RotConfSpace::krLeftovers leftovers;
    leftovers.isAll = true;
    const os::test::Warnings warnings;
    leftovers.WarnUser(params);
    // This has to stop the test if it fails, because the next check reads the first text.
    ASSERT_EQ(warnings.texts.size(), 1);
    EXPECT_EQ(warnings.texts[0].find(L"ReferenceToolRadius") != std::wstring::npos, isTold)
        << static_cast<int>(blade) << ' ' << static_cast<int>(hub);
  }
}

// Wedged into a right angle, a disc stays away from where a ball gets by 0.59 of its radius at most.
TEST(ImpellerBlend, FlatTipsGoAsFarIntoTheCornerAsTheyFit) {
  // The disc is the flat part inside the rounded edge, of radius 3 - 1.5 = 1.5. At 45 degrees in a
  // right angle its middle is one radius from the corner, where a ball of that size stays 0.41 of
  // it away. The difference is 0.59 of the radius.
  constexpr double kCorner = 1.5;
  BlendJob job({.name = "", .switches = L"", .wheel = {.bladeCount = 1}, .stepover = 1.25});
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(kMill), kCorner));
  const os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  // This wheel only serves as a measure: its fillet is what a ball would leave in the corner, so
  // the result is how much farther out the flat tip stays. The job itself cuts its own wheel.
  const Wheel leftByBall{.bladeCount = 1, .fillet = kBallRadius};
  // The limit is 0.59 * 1.5 + 0.15, about 1.04. The 0.15 leaves room for what stays between cuts.
  EXPECT_LT(MeasureLeftInFillet(leftByBall, job.CalcToolPath(report), kCorner),
            0.59 * (kBallRadius - kCorner) + 0.15);
}

// The outer cuts of neighbours run together where the hub is narrow, and are no farther apart for that.
TEST(ImpellerBlend, FlatTipsBesideNamedFilletsMakeAsManyCutsAsBalls) {
  // Both runs share wheel, stepover and reference radius and differ in the tool alone, so a
  // difference in the count can only come from the shape of the tip.
  const auto countCuts = [](bool isBall) {
    BlendJob job({.name = "",
                  .switches = L"",
                  .wheel = {.bladeCount = 7, .twist = 0.6, .fillet = 4.5},
                  .referenceRadius = 7.5});
    GiveFilletsApart(job);
    if (!isBall) job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(kMill), 2.5));
    const os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    return job.CalcToolPath(report).GetPassesCount();
  };
  EXPECT_EQ(countCuts(false), countCuts(true));
}

TEST(ImpellerBlend, ReportsProgressAndStopsAnywhere) {
  const Case cases[] = {
      {"layers", L"", {.bladeCount = 1, .fillet = 5}},
      {"rolling", L"NewBlendFinish=true", {.bladeCount = 1}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    BlendJob job(c);
    krShapeDepot::krCollisionsReport report;
    // The first run goes through to the end. It tells how often the handler is asked, which the
    // runs below need to choose where to stop.
    Watcher whole;
    job.SetUpdateHandler(whole);
    job.CalcToolPath(report);
    // Progress may stand still for less than a quarter of the questions in a row, whatever their
    // number is.
    EXPECT_LT(whole.longestStandstill, whole.questions / 4);
    for (const double share : {0.0, 0.75}) {  // rolling, the ball is on its way then
      Watcher stopping;
      // Questions are counted from 1, so a share of 0 stops at the very first one. With 400
      // questions in the whole run, 0.75 stops at number 301.
      stopping.stopAt = 1 + static_cast<int>(share * whole.questions);
      // Each run needs a fresh watcher, set before the calculation. The job itself is used again
      // after it was stopped, so breaking off must leave it able to calculate anew.
      job.SetUpdateHandler(stopping);
      try {
        job.CalcToolPath(report);
        // Getting here means that the calculation ended as if nobody had stopped it.
        ADD_FAILURE() << "not stopped at " << share;
      } catch (const misc::krException& e) {
        // Stopping has to give a single entry, not one for each level that the exception passes.
        // The check also guards front() below.
        ASSERT_EQ(e.GetHistory().size(), 1) << share;
        EXPECT_EQ(e.GetHistory().front().first, 6000) << share;
      }
    }
  }
}

// Beside such fillets the ball runs round the whole wheel, in them round each blade.
TEST(ImpellerBlend, FinishesTheHubWhereFilletsOfNeighboursMeet) {
  BlendJob job({"", L"", {.bladeCount = 13, .fillet = 5}});
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  const auto [onCuts, onLinks] = MeasureGouges(job, path);
  EXPECT_LT(onCuts, job.GetMachParam().GetCutTolerance());
  EXPECT_LT(onLinks, job.GetMachParam().GetCutTolerance());
  // They meet at the leading edges only. Elsewhere the ball leaves them and goes on over the hub.
  const Distance distance(job);
  // Only the first blade is measured. The ball is then sought near its foot, so that ways beside
  // other blades don't count as far from it.
  const distTool::krDistToolMeshPoint toBlades({{0, distance.blades.front().Get()}});
  double widest = 0;
  for (const auto& position : cutcheck::GetPositions(path)) {
    const Point center = position.tip + position.axis * kBallRadius;
    // These are cuts low on the wheel, within 10 of this blade, with the ball touching the hub or
    // nearly so.
    if (!position.isLink && center.z < 10 && toBlades.GetDistance(center) < 10 &&
        Wheel::GetWayFromHub(center).first < kBallRadius + 0.1)
      widest = std::max(widest, toBlades.GetDistance(center));
  }
  // A ball that only followed the blade would stay about its radius away from it. Half a
  // millimetre more shows that it went on over the hub.
  EXPECT_GT(widest, kBallRadius + 0.5);
}

// Where cuts lie doesn't depend on how much of the blades is finished, in large fillets either.
TEST(ImpellerBlend, FinishesSidesAndPocketsWithTheSameCuts) {
  using Finishing = krImpellerCutParams::BladeFinishingMode;
  using Range = Blend::RangeDeterminationMode;
  // The modes differ in how many cuts a pass has, not in how many passes there are. Two blades
  // give 2 cuts round them or along one side each, and 4 if both sides are cut one by one.
  struct {
    const char* name;
    Finishing mode;
    size_t blades, passes, cutsPerPass;
  } const cases[] = {
      {"all round", Finishing::BfmFull, 2, 5, 2},
      {"one side of each blade", Finishing::BfmLeftSide, 2, 5, 2},
      {"both sides one by one", Finishing::BfmFullTrimTrailLeadEdge, 2, 5, 4},
      {"the channel between two blades", Finishing::BfmPocket, 2, 5, 2},
      {"no channel beside a single blade", Finishing::BfmPocket, 1, 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    BlendJob job({"", L"SkipTilt=true", {.bladeCount = 5, .fillet = 5}});
    krMeshArray blades;
    // The wheel is laid out for 5 blades but only the first ones are handed in, so two of them are
    // neighbours with one channel between them, and a single one has none.
    for (size_t i = 0; i < c.blades; ++i) blades.AddMesh(*job.wheel.MakeBlade(static_cast<int>(i)));
    krImpellerGeos geometry = job.GetImpellerGeos();
    geometry.SetBladeSurfaces(blades);
    job.SetImpellerGeos(geometry);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetCutParams().SetBladeFinishingMode(c.mode);
    Blend& blend = impeller.GetBlendFinishParams();
    // Counts take the place of the reference tool here, so the number of passes is known
    // beforehand. It is 5, one more than 1 for the blade and 3 for the hub.
    blend.SetBladeRangeDeterminationMode(Range::RdmCutCount);
    blend.SetHubRangeDeterminationMode(Range::RdmCutCount);
    blend.SetBladeCutCount(1);
    blend.SetHubCutCount(3);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    ASSERT_EQ(path.GetPassesCount(), c.passes);
    for (const auto& pass : path.GetChildren()) EXPECT_EQ(pass->GetChildren().size(), c.cutsPerPass);
  }
}

// Of what the reference tool left, no more stays than between cuts a stepover apart on a plane.
TEST(ImpellerBlend, LeavesNoRidges) {
  constexpr auto kZig = Direction::CdZigStartFromLeadEdge,
                 kHelical = Direction::CdHelicalStartFromLeadingEdge;
  // Eleven thin, twisted and leaning blades stand so close that the large reference tool doesn't
  // get down to the hub between them. Then more is left than in the corner alone.
  const Wheel narrow{.bladeCount = 11, .thickness = 2, .twist = 1, .from = 5, .to = 86, .lean = -0.2};
  const Case cases[] = {
      {"layers in a large fillet", L"", {.bladeCount = 1, .fillet = 4}, kZig},
      {"layers in a fillet as large as the ball",
       L"",
       {.bladeCount = 1, .thickness = 2.9, .twist = 0.73, .from = 7, .fillet = 3, .lean = 0.01},
       kZig},
      {"layers in a large fillet that is narrower round the blade's end",
       L"",
       {.bladeCount = 1,
        .thickness = 2.46,
        .twist = -0.89,
        .from = 5.8,
        .to = 78.5,
        .fillet = 4.5,
        .lean = 0.115},
       kZig},
      {"layers on a helix", L"", {.bladeCount = 1}, kHelical},
      {"rolling over a fillet as large as the ball, up a blade lower than the reference tool",
       L"NewBlendFinish=true",
       {.bladeCount = 1, .fillet = 3},
       kZig,
       0,
       8},
      {"rolling up a blade that leans far", L"NewBlendFinish=true", {.bladeCount = 1, .lean = 0.3}, kZig},
      {"layers between blades that keep the reference tool off the hub", L"SkipTilt=true", narrow, kZig, 0,
       9},
      {"rolling between them", L"NewBlendFinish=true\nSkipTilt=true", narrow, kZig, 0, 9},
  };
  // The case is copied, because the stepover is set to 1 for every row before the job is made.
  for (Case c : cases) {
    SCOPED_TRACE(c.name);
    c.stepover = 1;
    BlendJob job(c);
    krShapeDepot::krCollisionsReport report;
    cadcam::kr3dDistCalcPolyLineOpt cuts;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    for (size_t i = 1; i < positions.size(); ++i) {
      const auto &a = positions[i - 1], &b = positions[i];
      // The cuts are added piece by piece and not as one polyline, so that no straight line
      // bridges a link and hides a gap.
      if (!a.isLink && !b.isLink) cuts.AddLine({a.tip + a.axis * kBallRadius, b.tip + b.axis * kBallRadius});
    }
    cuts.Init();
    const Distance distance(job);
    // Tells whether a ball of this radius has room at a center, with a little overlap allowed. The
    // smaller of the distances to the part and to the endless hub decides.
    const auto fits = [&](const Point& center, double radius, double tolerance) {
      // The hub goes on beyond its ends.
      return std::min(distance(center), Wheel::GetWayFromHub(center).first) > radius - tolerance;
    };
    // The last cut may end a stepover before what the reference tool reached.
    const double larger = c.referenceRadius - c.stepover;
    double widest = 0;
    for (const auto& mesh : {job.hub, distance.blades.front()}) {
      for (uint32_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
        const Point a = mesh->GetTrianglePoint(i, 0), b = mesh->GetTrianglePoint(i, 1),
                    c3 = mesh->GetTrianglePoint(i, 2), place = (a + b + c3) / 3;
        const Point normal = cadcam::GetFaceNormal(a, b, c3).Normalized();
        // What is left to cut are the triangles that the ball can touch at their middle but the
        // larger tool can't. The others are skipped: either the ball doesn't get there, or the
        // place was finished before.
        if (!fits(place + normal * kBallRadius, kBallRadius, 0.02) ||
            fits(place + normal * larger, larger, 0.15))
          continue;
        // The distance goes from the surface to the path of the ball's center. It is about the
        // ball's radius where a cut touches the place, and grows with the distance to the nearest
        // cut.
        widest = std::max(widest, cuts.Calculate(place).distance);
      }
    }
    // If no triangle had passed the choice above, this would still be 0 and the upper limit would
    // hold for nothing.
    EXPECT_GT(widest, kBallRadius);
    // Halfway between two cuts on a plane the center is hypot(3, 0.5), about 3.04, away. The
    // factor 0.6 instead of 0.5 gives 3.06, to which the tolerance is added.
    EXPECT_LT(widest, std::hypot(kBallRadius, 0.6 * c.stepover) + job.GetMachParam().GetCutTolerance());
  }
}

// Where neighbours leave it room, the reference tool cut the blades from its line upwards.
TEST(ImpellerBlend, GoesHigherUpOnlyBesideCloseNeighbours) {
  constexpr double kReference = 9, kStepover = 1;
  const Wheel narrow{.bladeCount = 11, .thickness = 2, .twist = 1, .from = 5, .to = 86, .lean = -0.2};
  // One entry for each way to cut, layers first and rolling second. The last check relies on that
  // order.
  std::vector<double> lengths;
  for (const wchar_t* switches : {L"SkipTilt=true", L"NewBlendFinish=true\nSkipTilt=true"}) {
    SCOPED_TRACE(switches);
    BlendJob job({.name = "",
                  .switches = switches,
                  .wheel = narrow,
                  .referenceRadius = kReference,
                  .stepover = kStepover});
    const Distance distance(job);
    const distTool::krDistToolMeshPoint toBlade({{0, distance.blades.front().Get()}});
    // Sets the reference tool against the blade where the ball touches it. The place was cut
    // before if that tool's center is more than 9 + 1 = 10 above the hub, a stepover over its own
    // line, and nothing else is in its way.
    const auto isCutBefore = [&](const Point& center) {
      const Point contact = toBlade.FindClosest(center).closest;
      const Point larger = contact + (center - contact).Normalized() * kReference;
      return Wheel::GetWayFromHub(larger).first > kReference + kStepover &&
             distance(larger) > kReference - 0.01;
    };
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    double length = 0, again = 0;
    lengths.push_back(0);
    for (size_t i = 1; i < positions.size(); ++i) {
      const auto &a = positions[i - 1], &b = positions[i];
      const Point from = a.tip + a.axis * kBallRadius, to = b.tip + b.axis * kBallRadius;
      if (a.isLink || b.isLink) continue;
      // This sum takes in the cuts on the hub, too. The two sums below count only where the ball
      // touches the first blade.
      lengths.back() += cadcam::Distance(from, to);
      if (toBlade.GetDistance(to) > kBallRadius + 0.05) continue;
      length += cadcam::Distance(from, to);
      // Both ends of the piece have to lie where the reference tool has been, so a piece that only
      // just crosses the border isn't counted as cut again.
      if (isCutBefore(from) && isCutBefore(to)) again += cadcam::Distance(from, to);
    }
    // The rest are ways in and out, and such between two close places.
    EXPECT_GT(length, 0);
    EXPECT_LT(again, 0.3 * length);
  }
  // Rolling, there are as many cuts as the widest place wants, but not everywhere.
  EXPECT_LT(lengths[1], lengths[0]);
}

// The ball touches the hub beside the fillet, and goes up to where the reference tool touched the blade.
TEST(ImpellerBlend, FinishesFilletsWithStockOnTheBladeAlone) {
  // The hub's offset isn't touched, so each surface has its own target distance: 3.6 from the
  // blade and 3 from the hub for a ball of radius 3.
  constexpr double kStock = 0.6;
  const Wheel wheel{.bladeCount = 1, .twist = 0, .fillet = 5};
  BlendJob job({"", L"", wheel});
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetOffsetAndClearanceParams().SetBladeOffset(kStock);
  const auto blade = wheel.MakeBlade(0);
  const distTool::krDistToolMeshPoint toBlade({{0, blade.Get()}}), toHub({{0, job.hub.Get()}});
  krShapeDepot::krCollisionsReport report;
  // Each of the three is taken over the whole path, so they usually come from different cuts: the
  // closest to the blade, the closest to the hub and the highest above it.
  double nearest = 1e308, lowest = 1e308, highest = 0;
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    if (position.isLink) continue;
    const Point center = position.tip + position.axis * kBallRadius;
    nearest = std::min(nearest, toBlade.GetDistance(center));
    lowest = std::min(lowest, toHub.GetDistance(center));
    highest = std::max(highest, Wheel::GetWayFromHub(center).first);
  }
  const double tolerance = job.GetMachParam().GetCutTolerance();
  EXPECT_NEAR(nearest, kBallRadius + kStock, tolerance);
  EXPECT_NEAR(lowest, kBallRadius, tolerance);
  // A reference ball of radius 6 that touches the hub beside an upright blade has its center 6
  // above it. The last cut may miss that height by one stepover of 2.5.
  EXPECT_NEAR(highest, 6, 2.5);
}

// Both blend finishes say so, and don't look for ways through the fillet that lead nowhere. Round the ends of
// a blade that leans and twists its fillet is narrower.
TEST(ImpellerBlend, LeavesFilletsAloneThatTheReferenceToolFittedAllRound) {
  // In the first two rows the fillet of 6.5 is wider than the reference tool of 6, so nothing is
  // left, however fine the stepover. In the third 3.85 is smaller than the fillet of 4, too, but
  // near the ends there is still something to cut.
  const struct {
    Wheel wheel;
    double referenceRadius;
    bool isCut;
    double stepover = 2.5;
  } cases[] = {
      {{.bladeCount = 1, .twist = 0, .from = 9, .fillet = 6.5}, 6, false},
      {{.bladeCount = 1, .twist = 0, .from = 9, .fillet = 6.5}, 6, false, 0.3},
      {{.bladeCount = 1, .thickness = 2.2, .twist = -0.3, .from = 8.8, .to = 77, .fillet = 4, .lean = 0.05},
       3.85,
       true},
  };
  for (const wchar_t* switches : {L"", L"NewBlendFinish=true"}) {
    for (const auto& c : cases) {
      BlendJob job({.name = "",
                    .switches = switches,
                    .wheel = c.wheel,
                    .referenceRadius = c.referenceRadius,
                    .stepover = c.stepover});
      krShapeDepot::krCollisionsReport report;
      EXPECT_EQ(!cutcheck::GetPositions(job.CalcToolPath(report)).empty(), c.isCut)
          << switches << ' ' << c.referenceRadius << ' ' << c.stepover;
    }
  }
}

// Hands in a blade whose fillet differs from place to place. Gives its columns.
std::vector<std::vector<Point>> HandInFillet(const std::function<double(int place)>& getFillet, Job& job) {
  // Every column is taken from a copy of the job's wheel that has the fillet of that place all
  // over. The columns are then joined to one closed mesh, which needs them to have equally many
  // points. The first index of the result is the place, the second the point up the column.
  std::vector<std::vector<Point>> columns;
  for (int place = 0; place < Wheel::kPlaces; ++place) {
    Wheel wheel = job.wheel;
    wheel.fillet = getFillet(place);
    columns.push_back(wheel.MakeColumn(0, place));
  }
  krMeshArray blades;
  blades.AddMesh(*meshtools::test::MakeGrid(columns.front().size(), Wheel::kPlaces, true,
                                            [&](uint32_t i, uint32_t j) { return columns[j][i]; }));
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetBladeSurfaces(blades);
  job.SetImpellerGeos(geometry);
  return columns;
}

// Calculates the path anew at each call and strings the centers of the ball together in cutting
// order, without those on links. The result is empty if nothing is cut, which callers check before
// they measure distances where that could happen.
cadcam::kr3dPolyLine<double> GetCenters(Job& job) {
  krShapeDepot::krCollisionsReport report;
  cadcam::kr3dPolyLine<double> centers;
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    if (!position.isLink) centers.AddPoint(position.tip + position.axis * kBallRadius);
  }
  return centers;
}

// Inside of such a blade the ball would have room for cuts, too.
TEST(ImpellerBlend, ThickBladesGetTheSameCutsAsASingleOne) {
  // Gives the length of the cuts for each blade, so that wheels with one and with two blades can
  // be compared. Cuts inside of a blade would add to it.
  const auto measure = [](int bladeCount) {
    BlendJob job({.name = "",
                  .switches = L"SkipTilt=true",
                  .wheel = {.bladeCount = bladeCount, .thickness = 14, .twist = 0, .from = 8, .to = 75}});
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    double length = 0;
    for (size_t i = 1; i < positions.size(); ++i) {
      if (!positions[i - 1].isLink && !positions[i].isLink)
        length += cadcam::Distance(positions[i - 1].tip, positions[i].tip);
    }
    return length / bladeCount;
  };
  const double alone = measure(1);
  // Without a lower limit two jobs that cut nothing would agree as well.
  EXPECT_GT(alone, 1000);
  EXPECT_NEAR(measure(2), alone, 0.01 * alone);
}

TEST(ImpellerBlend, ThickBladesMayBeGivenTwice) {
  BlendJob job({.name = "",
                .switches = L"",
                .wheel = {.bladeCount = 1, .thickness = 9, .twist = 0.5, .from = 8, .to = 75}});
  krMeshArray blades;
  // Both meshes are blade 0, so they cover each other exactly. The job must take that without a
  // word.
  for (int i = 0; i < 2; ++i) blades.AddMesh(*job.wheel.MakeBlade(0));
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetBladeSurfaces(blades);
  job.SetImpellerGeos(geometry);
  const os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  job.CalcToolPath(report);
  EXPECT_EQ(warnings.texts, std::vector<std::wstring>());
}

// Far from the hub's edges the ball fits between these blades, but at neither end of their channel. How far
// it keeps from them differs from layer to layer, and so does where it fits.
TEST(ImpellerBlend, FinishesTheHubBetweenBladesThatAreCloserAtTheirEnds) {
  constexpr double kStepover = 1.5;
  BlendJob job({.name = "",
                .switches = L"SkipTilt=true",
                .wheel = {.bladeCount = 11,
                          .thickness = 1.95,
                          .twist = -1.15,
                          .from = 8.7,
                          .to = 81.6,
                          .fillet = 1.74,
                          .lean = 0.35},
                .referenceRadius = 9,
                .stepover = kStepover});
  krMeshArray blades;
  for (int blade = 0; blade < 2; ++blade) blades.AddMesh(*job.wheel.MakeBlade(blade));
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetBladeSurfaces(blades);
  job.SetImpellerGeos(geometry);
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  // The end of the cuts on the blade is now given by a count. What is looked at below is the hub
  // between the blades.
  impeller.GetBlendFinishParams().SetBladeRangeDeterminationMode(Blend::RangeDeterminationMode::RdmCutCount);
  const cadcam::kr3dDistCalcPolyLineOpt toCenters(GetCenters(job));
  double widest = 0;
  for (double degrees = 25; degrees < 60; ++degrees) {
    // From one blade to the other.
    const Point from = job.wheel.GetMiddle(0, degrees, 0), to = job.wheel.GetMiddle(1, degrees, 0);
    const double radius = std::hypot(from.x, from.y), start = std::atan2(from.y, from.x);
    // The remainder lies between minus and plus half a turn, so the way leads through the channel
    // and not round the back of the wheel. From an angle of 3.0 to one of -2.7 it gives 0.58
    // instead of -5.7.
    const double turn = std::remainder(std::atan2(to.y, to.x) - start, 2 * std::numbers::pi);
    // Only the middle of the channel is sampled. Nearer to the blades their fillets cover the hub,
    // and these places wouldn't lie on the surface.
    for (double share = 0.3; share < 0.7; share += 0.02) {
      const double angle = start + share * turn;
      const Point place(radius * std::cos(angle), radius * std::sin(angle), from.z);
      widest = std::max(widest, toCenters.Calculate(place).distance);
    }
  }
  // The last cuts beside both blades may be nearly two stepovers apart.
  EXPECT_LT(widest, std::hypot(kBallRadius, kStepover));
}

// The reference tool fitted into the fillet of one flank only.
TEST(ImpellerBlend, FinishesTheSmallerOneOfTwoFillets) {
  constexpr double kLarge = 6.5, kSmall = 2;
  constexpr int kHalf = Wheel::kPlaces / 2;
  for (const wchar_t* switches : {L"", L"NewBlendFinish=true"}) {
    for (const int smallSide : {0, 1}) {
      BlendJob job({"", switches, {.bladeCount = 1, .twist = 0.3, .from = 8}});
      const auto getFillet = [&](int place) {
        // It is 0 along the flank and rises towards 1 round the blade's end that follows it. So
        // the fillet goes smoothly from 2 to 6.5 at one end and back from 6.5 to 2 at the other,
        // without a step where the halves meet.
        const double roundEdge = std::max(0, place % kHalf - Wheel::kAlong) / double{Wheel::kRound};
        return std::lerp(kSmall, kLarge, place / kHalf == smallSide ? roundEdge : 1 - roundEdge);
      };
      const auto columns = HandInFillet(getFillet, job);
      const cadcam::kr3dPolyLine<double> centers = GetCenters(job);
      SCOPED_TRACE(testing::Message() << switches << " " << smallSide);
      ASSERT_FALSE(centers.GetPoints().empty());
      // The ball comes as near as one that touches hub and blade; the reference tool stayed 1.6 away.
      const cadcam::kr3dDistCalcPolyLineOpt toCenters(centers);
      for (int place = 20; place < Wheel::kAlong; place += 20) {
        // This point is near the middle of the fillet's arc, on the flank with the small one. In a
        // right angle a ball of radius 3 stays 0.41 * (3 - 2) away from it, the reference tool
        // 0.41 * (6 - 2).
        const Point& inFillet = columns[smallSide * kHalf + place][Wheel::kArc / 2 + 1];
        EXPECT_LT(toCenters.Calculate(inFillet).distance - kBallRadius, 0.7) << place;
      }
    }
  }
}

// In the middle of the blade the reference tool fitted into the fillet.
TEST(ImpellerBlend, FinishesFilletsThatAreNarrowerAtTheBladesEnd) {
  // The ball fits into the narrow part and the reference tool doesn't, while the wide part has
  // room for both. So there is something to cut near the trailing edge only.
  constexpr double kWide = 5, kReference = 4.5, kNarrow = 3.2;
  constexpr int kHalf = Wheel::kPlaces / 2, kEnd = 25;
  for (const wchar_t* switches : {L"", L"NewBlendFinish=true"}) {
    SCOPED_TRACE(switches);
    BlendJob job({.name = "",
                  .switches = switches,
                  .wheel = {.bladeCount = 1, .twist = 0, .from = 9},
                  .referenceRadius = kReference,
                  .stepover = 1.25});
    // One flank begins at the trailing edge, the other one ends there.
    const auto columns = HandInFillet(
        [&](int place) {
          // Places round the blade's end count as the end of the flank before them, so the fillet
          // doesn't change on the way round.
          const int along = std::min(place % kHalf, Wheel::kAlong);
          const int fromEnd = place < kHalf ? along : Wheel::kAlong - along;
          // Up to 25 places from the trailing edge the fillet is 3.2, from 45 on it is 5, and at
          // 35 it is 4.1. The reference tool fits from about 40 on.
          return std::lerp(kNarrow, kWide, std::clamp((fromEnd - kEnd) / 20.0, 0.0, 1.0));
        },
        job);
    const cadcam::kr3dPolyLine<double> centers = GetCenters(job);
    ASSERT_FALSE(centers.GetPoints().empty());
    const cadcam::kr3dDistCalcPolyLineOpt toCenters(centers);
    for (int place = 3; place < kEnd; place += 3) {
      // The two columns lie opposite each other, equally far from the trailing edge, because the
      // flanks are numbered in opposite directions.
      for (const int column : {place, kHalf + Wheel::kAlong - place}) {
        for (const int i : {5, 10, 15})
          EXPECT_LT(toCenters.Calculate(columns[column][i]).distance - kBallRadius, 0.15)
              << column << ' ' << i;
      }
    }
  }
}

// Beside an upright blade the reference tool touched the hub there, whatever is left on it.
TEST(ImpellerBlend, RollsFromTheReferenceLineIntoFillets) {
  BlendJob job({"", L"NewBlendFinish=true", {.bladeCount = 1, .twist = 0, .fillet = 4}});
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetOffsetAndClearanceParams().SetBladeOffset(0.3);
  impeller.GetOffsetAndClearanceParams().SetHubOffset(0.3);
  krShapeDepot::krCollisionsReport report;
  double widest = 0;
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    const Point center = position.tip + position.axis * kBallRadius;
    // An untwisted blade stands along the plane y = 0, so the size of y is how far the ball is
    // from the blade's middle. The limits on z keep the ways round its ends out.
    if (!position.isLink && center.z > 15 && center.z < 30) widest = std::max(widest, std::abs(center.y));
  }
  // Half the thickness leads to the flank, and the reference ball of radius 6 touches the hub 6
  // farther out. The stock of 0.3 doesn't move that line.
  EXPECT_NEAR(widest, job.wheel.thickness / 2 + 6, 0.8);
}

// It touched the blade above the fillet, and not only its foot. The cuts aren't torn there.
TEST(ImpellerBlend, RollsUpFilletsThatTheReferenceToolNearlyFits) {
  const Wheel wheel{.bladeCount = 1, .thickness = 1.8, .twist = 0.2, .fillet = 4.5, .lean = 0.04};
  // At 4.6 the reference tool is only 0.1 larger than the fillet, so the strip left between its
  // two lines of contact is hard to tell from none at all.
  BlendJob job({"", L"NewBlendFinish=true", wheel, Direction::CdZigStartFromLeadEdge, 0, 4.6});
  krShapeDepot::krCollisionsReport report;
  double highest = 0;
  int pieces = 0;
  bool wasLink = true;
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    const Point center = position.tip + position.axis * kBallRadius;
    if (!position.isLink) highest = std::max(highest, Wheel::GetWayFromHub(center).first);
    // Counts the beginnings of cuts: a position that cuts right after a link. As wasLink starts
    // out true, a path that begins with a cut counts that one as well.
    pieces += wasLink && !position.isLink;
    wasLink = position.isLink;
  }
  EXPECT_GT(highest, wheel.fillet);
  EXPECT_LT(pieces, 10);
}

// The way round the rim is made for the reference tool, too, which needs more room there.
TEST(ImpellerBlend, RollsOnTheHubUpToItsRim) {
  using PlanePoint = Wheel::PlanePoint;
  const struct {
    const char* name;
    // A plain function pointer is enough, as the lambdas below capture nothing.
    PlanePoint (*getHub)(double degrees);
    double from;
  } cases[] = {
      {"with the side of its disc",
       [](double degrees) {
         // The first point lies at radius 100 and height -10, and the usual profile from 0 to 90
         // is spread over the degrees from 1 to 90. Between them is the side of the disc.
         return degrees < 1 ? PlanePoint(100, -10) : Wheel::GetHub((degrees - 1) * 90 / 89);
       },
       3},
      {"rising like that of a dish", [](double degrees) { return Wheel::GetHub(degrees * 110 / 90 - 20); },
       -15},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const auto hub = Wheel::MakeRevolved(c.getHub);
    const Wheel wheel{.bladeCount = 1, .from = c.from};
    BlendJob job({"", L"NewBlendFinish=true", wheel, Direction::CdZigStartFromLeadEdge, 1, 8});
    krImpellerGeos geometry = job.GetImpellerGeos();
    krMeshArray hubs;
    hubs.AddMesh(*hub);
    geometry.SetHubSurfaces(hubs);
    job.SetImpellerGeos(geometry);
    const auto blade = job.wheel.MakeBlade(0);
    // Built from the hub handed in here, since the job's usual one has another rim.
    const distTool::krDistToolMeshPoint toPart({{0, blade.Get()}, {1, hub.Get()}});
    krShapeDepot::krCollisionsReport report;
    double farthest = 0;
    int count = 0;
    for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
      const Point center = position.tip + position.axis * kBallRadius;
      // Only cuts out at the rim are of interest, so everything nearer than 90 to the wheel's axis
      // is skipped.
      if (position.isLink || std::hypot(center.x, center.y) < 90) continue;
      farthest = std::max(farthest, toPart.GetDistance(center));
      ++count;
    }
    EXPECT_GT(count, 100);
    // The ball has to stay in touch with hub or blade all along there. If it kept the distance
    // that the larger reference tool needs, it would lift off.
    EXPECT_LT(farthest, kBallRadius + 0.03);
  }
}

// The shroud only says how high the blades are.
TEST(ImpellerBlend, LinksReachThroughTheShroud) {
  // Adds up the moves that end on a link. Both runs are the same but for the shroud, so a longer
  // sum can only come from links that go round it.
  const auto getLinkLength = [](bool hasShroud) {
    BlendJob job({"", L"NewBlendFinish=true", {.bladeCount = 1}});
    krImpellerGeos geometry = job.GetImpellerGeos();
    krMeshArray shroud;
    shroud.AddMesh(*Wheel::MakeRevolved(Wheel::GetTip));
    if (hasShroud) geometry.SetShroudSurfaces(shroud);
    job.SetImpellerGeos(geometry);
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    double length = 0;
    for (size_t i = 1; i < positions.size(); ++i)
      length += positions[i].isLink ? cadcam::Distance(positions[i - 1].tip, positions[i].tip) : 0;
    return length;
  };
  // Links may become somewhat longer, as the height of the blades is now given by another surface,
  // but ways round the shroud would take far more than half as much again.
  EXPECT_LT(getLinkLength(true), 1.5 * getLinkLength(false));
}

// Cuts that don't lie side by side are no helix: half way round, all ways from one to the next would meet.
TEST(ImpellerBlend, HelicesLeaveNothingBetweenAlternatingCuts) {
  using Sequence = Blend::SequencingMode;
  // Both sequences are run with the same wheel, helix direction and reference radius, so their
  // cuts can be laid over each other.
  const auto getCenters = [](Sequence sequence) {
    BlendJob job({"", L"", {.bladeCount = 1}, Direction::CdHelicalStartFromLeadingEdge, 0, 6, sequence});
    krShapeDepot::krCollisionsReport report;
    std::vector<Point> centers;
    for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
      if (!position.isLink) centers.push_back(position.tip + position.axis * kBallRadius);
    }
    return centers;
  };
  cadcam::kr3dPolyLine<double> alternating;
  for (const Point& center : getCenters(Sequence::SeqInsideOutAlt)) alternating.AddPoint(center);
  const cadcam::kr3dDistCalcPolyLineOpt distance(alternating);
  double widest = 0;
  for (const Point& center : getCenters(Sequence::SeqSteepFirst))
    widest = std::max(widest, distance.Calculate(center).distance);
  // The limit is 0.6 * 2.5 = 1.5. Cuts of the two sequences may be shifted by half a stepover,
  // 1.25, but where one is missing the gap would reach up to 2.5.
  EXPECT_LT(widest, 0.6 * Case{}.stepover);
}

}  // namespace
