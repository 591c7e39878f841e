// Whole rotary jobs, from the meshes to the toolpath.
#include "toolpathstrategies/rotary/tpcreatorrotary.h"

#include <gtest/gtest.h>

#include <fstream>
#include <numbers>

#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "cadcam/toolshape/tests/makebyoutline.h"
#include "examples/cutcheck.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krfirstentry.h"
#include "params/krgapsalongcut.h"
#include "params/krleadcontroller.h"
#include "params/krleadinoutcontroller.h"
#include "params/krleadparams.h"
#include "params/krlinkbetweenpasses.h"
#include "params/krlinkbetweenregions.h"
#include "params/krlinkbetweenslices.h"
#include "params/krlinkparams.h"
#include "params/krmovehandling.h"
#include "params/krpercentorvalueparameter.h"
#include "platform/os/messagebox.h"
#include "platform/os/tests/warnings.h"
#include "toolpathstrategies/rotary/tests/bossedshaft.h"
#include "toolpathstrategies/rotary/tests/viewerlog.h"

namespace {

using RotaryParams = krRotaryMachiningBasedTpCalcParams;

// The tests change the public members of the base, such as tool, params and geoSet, before they
// call Calculate, and may calculate the same job again with other settings. What the methods here
// set stays until something else overwrites it.
struct RotaryJob : BossedShaft {
  explicit RotaryJob(double turned = 0) : BossedShaft(turned) {}

  // Puts a new end mill in place of the whole tool, so whatever a test did to the tool before is
  // lost. Further changes to the tool have to come after this call.
  void SetFluteLength(double length) {
    tool = misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
        kMetric, 6, length, 40, cadcam::CreateCylindricalHolder(30, 40, kMetric),
        cadcam::CreateCylindricalArbor(6, 10, kMetric)});
  }
  // Hands out a reference, so a setter called on the result changes this job and needs no writing
  // back.
  RotaryParams& GetRotaryParams() {
    return params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
  }
  // Sets the same angle for the lead of the first entry and for the lead-ins of large and small
  // moves of four kinds of links. Lead-outs keep what they had. Wherever the mill may enter
  // material it then comes down on a ramp, which is why the roughing cases of
  // ClearsTheBarAroundTheBosses can ask for a small linkCut.
  void SwitchRampsOn(double degrees) {
    krLinkParams& links = params.GetLinkParams();
    // An angle alone has no effect to rely on while the lead is switched off, so both are set
    // together.
    const auto set = [&](krLeadController& lead) {
      lead.SetIsUsed(true);
      lead.GetLeadParams().SetAngle(degrees);
    };
    set(links.GetFirstEntry().GetLeadController());
    // The list spells out the base class so that the four addresses convert to one pointer type.
    // Without that the braces would have to deduce a common type by themselves.
    for (krInterlinkHandeler* handling : std::initializer_list<krInterlinkHandeler*>{
             &links.GetGapsAlongCut(), &links.GetLinkBetweenSlices(), &links.GetLinkBetweenPasses(),
             &links.GetLinkBetweenRegions()}) {
      set(handling->GetLargeMoveHandling().GetMoveLeadController().GetLeadInController());
      set(handling->GetSmallMoveHandling().GetMoveLeadController().GetLeadInController());
    }
  }

  // Of a part that is its own stock, thicker by a depth step.
  void FinishLayers(double depthStep, double from, double to) {
    // Sets parameters only. The caller has to put the same meshes into WallSurfaces and
    // StockDefinition, as the stock is made by expanding them, and the value set as tolerance here
    // is how far they grow.
    krCollCtrlOpStockParams& stock = params.GetCollCtrlOpStockParams();
    stock.SetStockOffsetMode(krCollCtrlOpStockParams::StockOffsetMode::SomExpand);
    stock.SetStockDefTolerance(depthStep);
    RotaryParams& rotary = GetRotaryParams();
    rotary.SetMachiningType(RotaryParams::MachiningType::RmbMtFinishing);
    rotary.SetMachiningAreaMode(RotaryParams::MachiningAreaMode::RmbMamWallAndHub);
    // Both settings belong together: TellsWhatAUserForgets uses the same pair under the name
    // stopAtFaces for layers that follow the faces of the part instead of the depth step alone.
    rotary.SetDepthStepMode(RotaryParams::DepthStepMode::DsmFlatlandDetectionMode);
    rotary.SetDepthStepPercentage(0);
    rotary.GetMachiningAreaRoughingParams().SetDepthStep(depthStep);
    rotary.SetAxialLimitFlg(true);
    rotary.SetAxialLimitStart(from);
    rotary.SetAxialLimitEnd(to);
  }

  // Judges positions against the shaft and the bar of the base. A test that puts other meshes into
  // geoSet has to call cutcheck::Check with those, or it would measure the wrong bodies.
  cutcheck::Report Check(const std::vector<cutcheck::Position>& positions) const {
    // The mill is described a second time here, apart from the job's tool, so that the check
    // doesn't rely on what the calculation made of it. It doesn't follow changes of the tool: with
    // another diameter or flute length a test needs its own cutcheck::Tool.
    const cutcheck::Tool mill = cutcheck::MakeTool(
        {.diameter = 6, .fluteLength = 20, .shankLength = 50, .holderLength = 90, .holderDiameter = 30});
    return cutcheck::Check(*shaft, *bar, mill, positions, {.spacing = 2});
  }
};

// Rapid motion counts as a link, and ways up and down if they are wanted. Direct links cut like cuts.
std::vector<cutcheck::Position> GetPositions(const cadcam::krToolPath& path, bool withWays) {
  // Flattens the path into one row of positions, in the order of motion. Callers that pass
  // withWays get feed motion up and down marked as links too, so that cutcheck counts what it
  // removes as linkCut and not as bite.
  std::vector<cutcheck::Position> positions;
  // Reads the first child of the path only, and needs that there is one.
  for (const auto& slice : path.GetChildren().front()->GetChildren()) {
    for (const auto& section : slice->GetChildren()) {
      // The cast gives null for sections that aren't links, so cuts fall through to the test of
      // each move alone.
      const auto* link = dynamic_cast<const cadcam::krTPLink*>(section.Get());
      // A link of the value Connection is a direct one and stays a cut as long as it moves at
      // feed. For example, a ramp at feed is a link with withWays and a cut without, while a
      // Connection at feed is a cut either way.
      const bool isWayUpOrDown = withWays && link && link->GetLinkValue() != cadcam::krTPLink::Connection;
      for (const auto& move : *section) {
        // The move's own flag is still asked, so rapid motion is a link in whatever section it
        // lies.
        positions.push_back({move->GetPosition(), cadcam::krTPoint3d<double>(move->GetToolOrientation()),
                             isWayUpOrDown || move->GetMoveBoolean()});
      }
    }
  }
  return positions;
}

// The length of the cuts whose distance from the axis is the radius, within a hundredth.
double GetLengthAtRadius(const std::vector<cutcheck::Position>& positions, double radius) {
  // Adds up the straight pieces between neighbouring positions. A piece counts if both of its ends
  // are cuts and both lie at the radius, so ramps from one layer to another and the step from a
  // link into a cut add nothing.
  double length = 0;
  for (size_t i = 1; i < positions.size(); ++i) {
    const auto &a = positions[i - 1].tip, &b = positions[i].tip;
    // With a radius of 22.5, ends at 22.495 and 22.509 count and one at 22.52 doesn't. The
    // distance is taken from the x axis, so it makes no difference how far the part is turned.
    const auto isThere = [&](const auto& p) { return std::abs(std::hypot(p.y, p.z) - radius) <= 0.01; };
    if (!positions[i].isLink && !positions[i - 1].isLink && isThere(a) && isThere(b))
      length += Distance(a, b);
  }
  return length;
}

// The most that stands on the shaft, beside the bosses.
double GetMostLeft(const cutcheck::Report& report) {
  // Stays 0 if no needle fits, so it says something only for a report whose needles stand on the
  // shaft.
  double most = 0;
  for (const cutcheck::Needle& needle : report.needles) {
    // The shaft has a radius of 20. Its needles point away from the axis, so their normals have
    // hardly any x, which leaves the end faces out. Those between x = 26 and x = 54 are left out
    // as well, since the bosses keep the mill away there: a needle at x = 20 counts, one at x = 30
    // doesn't.
    const bool isOnShaft = std::abs(std::hypot(needle.base.y, needle.base.z) - 20) < 0.1;
    if (isOnShaft && std::abs(needle.normal.x) < 0.1 && std::abs(needle.base.x - 40) > 14)
      most = std::max(most, needle.GetLeft());
  }
  return most;
}

// Measures each path in two ways. Lengths at the two layers show that the passes are there and not
// doubled, and the check against the solid bodies shows that they cut what they should without
// harm.
TEST(TPCreatorRotary, ClearsTheBarAroundTheBosses) {
  // The lengths are measured values that the job has to reproduce within one percent, so 4710 may
  // become 4663 to 4757. A wanted change of the pattern or of the stepover moves them, and they
  // have to be taken anew then. For finishing, left is 5.1, since the bar of 25 stands 5 above the
  // shaft of 20 and stays there.
  const struct {
    const char* name;
    std::function<void(RotaryJob&)> prepare;
    double turned, upperLength, lowerLength, left;
  } cases[] = {
      {"one way", [](RotaryJob& job) { job.SwitchRampsOn(3); }, 60, 4710, 4160, 0.05},
      {"spiral",
       [](RotaryJob& job) {
         job.SwitchRampsOn(3);
         job.GetRotaryParams().SetPatternType(RotaryParams::PatternType::RmbPtOffsetSpiral);
       },
       0, 4975, 4396, 0.05},
      {"finishing",
       [](RotaryJob& job) {
         job.GetRotaryParams().SetMachiningType(RotaryParams::MachiningType::RmbMtFinishing);
         job.params.GetLinkParams().SetApproachFeedPlaneIncremental(0.5);
       },
       0, 199, 192, 5.1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    RotaryJob job(c.turned);
    c.prepare(job);
    const cadcam::krToolPath path = job.Calculate(GetTPCreatorFactoryRotary());
    // Lengths are taken from the plain reading of the path, the report further down from the one
    // that can tell ways up and down from cuts.
    const auto cuts = cutcheck::GetPositions(path);
    EXPECT_NEAR(GetLengthAtRadius(cuts, 22.5), c.upperLength, 0.01 * c.upperLength);
    // The window of a hundredth round 20.005 takes cuts from 19.995 to 20.015, so the layer may
    // lie on the shaft or slightly above it.
    EXPECT_NEAR(GetLengthAtRadius(cuts, 20.005), c.lowerLength, 0.01 * c.lowerLength);
    const bool isRoughing =
        job.GetRotaryParams().GetMachiningType() == RotaryParams::MachiningType::RmbMtRoughing;
    // Ramps of roughing count as links here and have a limit of their own. For finishing, feed
    // motion down stays a cut, so its links are rapid and may touch next to nothing.
    const cutcheck::Report report = job.Check(GetPositions(path, isRoughing));
    EXPECT_LT(report.gouge.length, job.params.GetCutTolerance());
    // Without ramps the mill would go down by 2.5 at once.
    EXPECT_LT(report.linkCut.length, isRoughing ? 1.5 : 0.01);
    // One depth step, which is a little higher beside the axis of the mill. Finishing finds the whole bar.
    EXPECT_LT(report.bite.length, isRoughing ? 2.8 : 5.5);
    // The flutes are 20 long and the bar stands 5 above the shaft, so shank and holder have no
    // material within reach and the expected value is exactly 0.
    EXPECT_EQ(report.shank.length, 0);
    EXPECT_EQ(report.holder.length, 0);
    EXPECT_LT(GetMostLeft(report), c.left);
  }
}

// A ball leaves ridges, also if it comes as a bull nose mill or by its outline.
TEST(TPCreatorRotary, CutsByTheShapeOfTheMill) {
  // Calculates the same job with three descriptions of one shape. The corner radius of 5 has to be
  // half the diameter in size, or the bull nose mill would have a flat end and be no ball.
  const auto size = cadcam::test::MakeDimensions();
  const cadcam::krSpherMill ball(size);
  std::vector<cutcheck::Position> expected;
  for (const auto& mill :
       {ball.Clone(), cadcam::krBullMill(size, 5).Clone(), cadcam::test::MakeByOutline(ball).Clone()}) {
    RotaryJob job;
    job.tool = mill;
    job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(5);
    const auto positions = cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary()));
    // The first mill, the plain ball, gives the path that the other two are compared with.
    if (expected.empty()) expected = positions;
    // Has to stop the test if it fails, as the loop below reads expected at the indices of
    // positions.
    ASSERT_EQ(positions.size(), expected.size());
    // An assertion rather than an expectation, so that a shifted path gives one message with the
    // first index that differs and not thousands.
    for (size_t i = 0; i < positions.size(); ++i)
      ASSERT_LT(Distance(positions[i].tip, expected[i].tip), 1e-6) << i;
  }
}

// Where a slope or the end of a shaft meets a layer, facets make waves. No cut may end at each of them.
TEST(TPCreatorRotary, CutsShaftsOfFewFacetsInWholePasses) {
  using Profile = cadcam::kr2dPolyLine<double>;
  // Points are pairs of a place along the axis and a radius. The taper grows from 8 to 22 and so
  // meets one layer after the other. The cone rises to 21, falls steeply to 12 and goes on as a
  // cylinder. Both stay inside the bar of 22.5.
  const Profile taper{{0, 8}, {80, 22}}, cone{{0, 19}, {30, 21}, {50, 12}, {80, 12}};
  const struct {
    const char* name;
    Profile profile;
    double left;
    RotaryParams::PatternType pattern;
  } cases[] = {{"taper", taper, 0, RotaryParams::PatternType::RmbPtOffset},
               {"taper, spiral", taper, 0, RotaryParams::PatternType::RmbPtOffsetSpiral},
               {"cone", cone, 0, RotaryParams::PatternType::RmbPtOffset},
               {"cone, stock to leave", cone, 0.3, RotaryParams::PatternType::RmbPtOffset},
               {"cone, spiral", cone, 0, RotaryParams::PatternType::RmbPtOffsetSpiral}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    RotaryJob job;
    const auto part = shaft::Revolve(c.profile, 0.08);  // some 36 facets round
    // The bar is meshed much finer than the part, so that waves in the cuts can come from the
    // facets of the part only.
    const auto bar = shaft::Revolve({{0, 22.5}, {80, 22.5}}, 0.01);
    using List = std::vector<BossedShaft::Mesh>;
    job.geoSet.RotaryMachiningGeos.WallSurfaces = misc::MakeAutoPointer<List>(List{part});
    job.geoSet.StockDefinition = misc::MakeAutoPointer<List>(List{bar});
    job.GetRotaryParams().SetPatternType(c.pattern);
    job.GetRotaryParams().SetWallSurfacesStockToLeave(c.left);
    const auto positions = cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary()));
    // Holds one length for each unbroken run of cuts. From link, cut, cut, link, cut come two
    // entries: the first with two pieces, the second with one. The piece that leads from a link's
    // last position to the first cut belongs to the run.
    std::vector<double> lengths;
    for (size_t i = 1; i < positions.size(); ++i) {
      if (positions[i].isLink) continue;
      // Has to come before the addition, which needs an entry to add to. For the same reason the
      // path has to begin with a link.
      if (positions[i - 1].isLink) lengths.push_back(0);
      lengths.back() += Distance(positions[i - 1].tip, positions[i].tip);
    }
    ASSERT_FALSE(lengths.empty());
    // Where a cut broke off at each wave there would be scraps shorter than a stepover, so the
    // shortest run tells, not the average.
    EXPECT_GT(std::ranges::min(lengths), job.params.GetMaxStepoverDistance());
    const auto report = cutcheck::Check(*part, *bar, cutcheck::MakeTool({.diameter = 6, .fluteLength = 20}),
                                        positions, {.spacing = 2});
    EXPECT_LT(report.gouge.length, job.params.GetCutTolerance());
  }
}

// Beyond the base point of the axis the innermost layers lie below 0.
TEST(TPCreatorRotary, RoughsTapersInCones) {
  // The bar stands 8 above the part at the thin end and 1 at the thick end. Even layers would
  // leave steps along such a slope.
  const auto part = shaft::Revolve({{0, 8}, {40, 15}}, 0.02), bar = shaft::Revolve({{0, 16}, {40, 16}}, 0.02);
  RotaryJob job;
  using List = std::vector<BossedShaft::Mesh>;
  job.geoSet.RotaryMachiningGeos.WallSurfaces = misc::MakeAutoPointer<List>(List{part});
  job.geoSet.StockDefinition = misc::MakeAutoPointer<List>(List{bar});
  // The part rises by 7 over 40, which is an angle of about 9.93 degrees. The layers get the same
  // slope as the part and so run parallel to its surface.
  const double degrees = std::atan(7.0 / 40) / mathdef::kDegToRad;
  job.params.SetResearchProjectSettings(L"subdivide_factor=16\nconeAngle=" +
                                        misc::krstring(std::to_wstring(degrees)));
  const auto positions = cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary()));
  const auto report = cutcheck::Check(*part, *bar, cutcheck::MakeTool({.diameter = 6, .fluteLength = 20}),
                                      positions, {.spacing = 2});
  EXPECT_LT(report.gouge.length, job.params.GetCutTolerance());
  // Takes the needles everywhere, unlike GetMostLeft, since there are no bosses to leave out. With
  // 8 to remove at the thin end, a limit of 2.6 can't be met unless the layers reach down there.
  double left = 0;
  for (const cutcheck::Needle& needle : report.needles) left = std::max(left, needle.GetLeft());
  EXPECT_LT(left, 2.6);
}

// How deep the flat end of a mill of 6 gets into edges along the x axis, also between positions.
double GetDepthAtEdges(const std::vector<double>& angles, double radius,
                       const std::vector<cutcheck::Position>& positions) {
  // Treats the mill as a cylinder of radius 3 that begins at its tip. An edge is a line along x,
  // so the point to look at has the x of the tip, and nothing has to be searched along the edge.
  double deepest = 0;
  for (size_t i = 1; i < positions.size(); ++i) {
    // A share of 1 is left out because it is the share of 0 of the next piece.
    for (const double share : {0.0, 0.25, 0.5, 0.75}) {
      const auto between = [&](const auto& a, const auto& b) { return a + (b - a) * share; };
      // The mean of two unit vectors is shorter than 1, so the axis is normalized again. Otherwise
      // the height along it would come out too small wherever the mill turns.
      const auto tip = between(positions[i - 1].tip, positions[i].tip),
                 axis = between(positions[i - 1].axis, positions[i].axis).Normalized();
      for (const double angle : angles) {
        const cutcheck::Point edge(tip.x, radius * std::cos(angle), radius * std::sin(angle)),
            way = edge - tip;
        // Height of the edge above the tip, along the axis. Below 0 the edge lies under the mill
        // and the minimum further down is negative, which leaves deepest as it is.
        const double up = way.Dot(axis);
        // An edge is as deep in the mill as the shorter way out, through the end or through the
        // side. One that lies 0.5 above the tip and 2.9 from the axis is 0.1 deep, since 3 - 2.9
        // is less than 0.5.
        deepest = std::max(deepest, std::min(up, 3 - (way - axis * up).Length()));
      }
    }
  }
  return deepest;
}

// The edges of a shaft with 20 sides stand 0.015 above the innermost layer, and lie between its cuts.
TEST(TPCreatorRotary, LinksKeepTheTolerance) {
  RotaryJob job;
  // With a radius of 20 and 20 sides the middle of a side lies 0.246 below the circle, and with 19
  // sides it would be 0.273. A tolerance of 0.247 therefore gives just 20 sides.
  const auto part = shaft::Revolve({{0, 20}, {40, 20}}, 0.247), bar = shaft::Revolve({{0, 22}, {40, 22}});
  using List = std::vector<BossedShaft::Mesh>;
  job.geoSet.RotaryMachiningGeos.WallSurfaces = misc::MakeAutoPointer<List>(List{part});
  job.geoSet.StockDefinition = misc::MakeAutoPointer<List>(List{bar});
  job.params.SetResearchProjectSettings(L"pattern=1");  // straight round the shaft
  job.GetRotaryParams().SetRadialLimitFlg(true);
  // Puts the first depth step at 21.985, so that a step of 2 ends at 19.985. The edges at 20 then
  // stand out by 0.015, more than the mill may cut into them.
  job.GetRotaryParams().SetRadialLimitEnd(21.985);
  job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(2);
  const auto positions = cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary()));
  // Makes sure that the innermost layer was cut at all, or the next check would pass for nothing.
  // One turn there is about 125.6 long, so 600 are a little less than five turns.
  EXPECT_GT(GetLengthAtRadius(positions, 19.985), 20 * 30);
  std::vector<double> edges;
  // One edge for each 18 degrees, beginning at 0. The check relies on shaft::Revolve placing its
  // corners at the same angles.
  for (int i = 0; i < 20; ++i) edges.push_back(i * mathdef::kPi / 10);
  EXPECT_LT(GetDepthAtEdges(edges, 20, positions), job.params.GetCutTolerance());
}

// Near the axis the tip hardly moves while the mill turns in a hole, but its side reaches the mouth.
TEST(TPCreatorRotary, KeepsTheToleranceAboveARadialLimit) {
  // Each half is an outline without a hole, and both together surround the hole along the line y =
  // 0.
  std::vector<cadcam::kr2dContour<double>> halves;  // of a block with a hole of radius 6 in its middle
  for (const double side : {1, -1}) {
    cadcam::kr2dPolyLine<double> half{{60, 0}, {60, 20 * side}, {0, 20 * side}, {0, 0}};
    // Runs along half the rim, from x = 24 over (30, 6) or (30, -6) to x = 36. The straight pieces
    // before and after it lie on the line where the halves meet.
    for (int i = 0; i <= 60; ++i) {
      const double angle = i * mathdef::kPi / 60;
      half.AddPoint(30 - 6 * std::cos(angle), 6 * side * std::sin(angle));
    }
    half.AddPoint(60, 0);
    halves.emplace_back(half);
  }
  // Extruded by 40 from -20, the block is as thick as it is wide and has the axis in its middle.
  const cadcam::krExtrudedSolidDefinition block({.contours = halves, .planeOffset = -20}, {0, 0, 40},
                                                BossedShaft::kMetric);
  // The corners of the block lie at 28.3 from the axis, so a bar of 29 just contains it.
  const auto part = cadcam::CreateExtrudedSolidMesh(block, 0, 0.01, 0),
             bar = shaft::Revolve({{0, 29}, {60, 29}});
  RotaryJob job;
  using List = std::vector<BossedShaft::Mesh>;
  job.geoSet.RotaryMachiningGeos.WallSurfaces = misc::MakeAutoPointer<List>(List{part});
  job.geoSet.StockDefinition = misc::MakeAutoPointer<List>(List{bar});
  job.GetRotaryParams().SetRadialLimitFlg(true);
  // Lets the mill go down the hole almost to the axis. There a turn of the mill moves the tip by
  // very little, and only a measure at the mouth shows how far the side swings.
  job.GetRotaryParams().SetRadialLimitEnd(0.5);
  const auto positions = cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary()));
  ASSERT_FALSE(positions.empty());
  // The finer step makes the check look between positions, where the side of a turning mill may
  // bulge into the mouth although both ends of the move are right.
  const auto report = cutcheck::Check(*part, *bar, cutcheck::MakeTool({.diameter = 6, .fluteLength = 40}),
                                      positions, {.spacing = 1, .step = 0.1});
  EXPECT_LT(report.gouge.length, 1.5 * job.params.GetCutTolerance());
}

// Both sides of a slot are cut until hardly a web stays at the axis. Other parts get no layer there for the
// ends of their bar.
TEST(TPCreatorRotary, CutsThroughTheAxisWhereAPartIsSlotted) {
  using Profile = cadcam::kr2dPolyLine<double>;
  // The outline lies in the plane of the axis and is extruded by 30 across it. The fork has a slot
  // 8 wide from x = 30 to its end, enough for the mill of 6.
  const struct {
    const char* name;
    Profile outline;
    // For the solid, steps of 4 from the bar's 22 give 18, 14, 10, 6 and 2, and the next would lie
    // beyond the axis. The fork gets a layer closer to the axis than these.
    double lowest;
  } cases[] = {{"fork",
                {{0, -15}, {60, -15}, {60, -4}, {30, -4}, {30, 4}, {60, 4}, {60, 15}, {0, 15}, {0, -15}},
                0.31},
               {"solid", {{0, -15}, {60, -15}, {60, 15}, {0, 15}, {0, -15}}, 2}};
  for (const auto& [name, outline, lowest] : cases) {
    SCOPED_TRACE(name);
    const cadcam::krExtrudedSolidDefinition solid(
        {.contours = {cadcam::kr2dContour<double>(outline)}, .planeOffset = -15}, {0, 0, 30},
        BossedShaft::kMetric);
    // The bar stands out by 3 at both ends. Material beyond the part is what could tempt the job
    // into a layer at the axis for the solid too.
    const auto part = cadcam::CreateExtrudedSolidMesh(solid, 0, 0.01, 0),
               bar = shaft::Revolve({{-3, 22}, {63, 22}});
    RotaryJob job;
    using List = std::vector<BossedShaft::Mesh>;
    job.geoSet.RotaryMachiningGeos.WallSurfaces = misc::MakeAutoPointer<List>(List{part});
    job.geoSet.StockDefinition = misc::MakeAutoPointer<List>(List{bar});
    job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(4);
    const auto positions = cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary()));
    // Looks at links as well as cuts, so no motion may come closer to the axis than the lowest
    // layer.
    double nearest = 100;
    for (const auto& position : positions)
      nearest = std::min(nearest, std::hypot(position.tip.y, position.tip.z));
    EXPECT_NEAR(nearest, lowest, 0.02);
    const auto report = cutcheck::Check(*part, *bar, cutcheck::MakeTool({.diameter = 6, .fluteLength = 40}),
                                        positions, {.spacing = 2});
    EXPECT_LT(report.gouge.length, 1.5 * job.params.GetCutTolerance());
  }
}

// Two ring grooves, and between them flats for a spanner, which take one wall of each away.
TEST(TPCreatorRotary, CutsRingGroovesOfTheMillsWidthBesideFlats) {
  // The grooves reach from x = 4 to 10 and from 16 to 22, just as wide as the mill, and the flats
  // lie between them. Revolve makes one wide groove of them first, and the body with the flats
  // then fills its middle.
  constexpr double kWidth = 6, kFloor = 10, kFlats = 11, kRadius = 14, kFrom = 10, kTo = 16;
  const auto part = shaft::Revolve({{0, kRadius},
                                    {kFrom - kWidth, kRadius},
                                    {kFrom - kWidth, kFloor},
                                    {kTo + kWidth, kFloor},
                                    {kTo + kWidth, kRadius},
                                    {26, kRadius}}),
             bar = shaft::Revolve({{0, 15}, {26, 15}});
  cadcam::kr2dPolyLine<double> outline;
  for (int degrees = 0; degrees <= 360; degrees += 3) {
    // Taking 360 as 0 makes the last point equal to the first to the last digit, which sine and
    // cosine of a full turn wouldn't do.
    const double angle = degrees % 360 * mathdef::kDegToRad;
    // A circle cut off at 11 on two sides. At 0 degrees the radius is 11, at 36 degrees 13.6, and
    // from about 38 degrees on the circle of 14 is nearer. Near 90 degrees the quotient gets huge
    // and the minimum drops it.
    const double radius = std::min(kRadius, kFlats / std::abs(std::cos(angle)));
    outline.AddPoint(radius * std::cos(angle), radius * std::sin(angle));
  }
  const cadcam::krExtrudedSolidDefinition flats(
      {.contours = {cadcam::kr2dContour<double>(outline)}, .planeOffset = kFrom}, {0, 0, kTo - kFrom},
      BossedShaft::kMetric);
  // With 2 as the last argument the extrusion runs along the axis of the shaft. With 0, as for the
  // fork, the first coordinate of the outline does. Append changes the mesh of part itself, so it
  // has to be done before the jobs use it.
  part->Append(*cadcam::CreateExtrudedSolidMesh(flats, 0, 0.01, 2));
  auto size = cadcam::test::MakeDimensions();
  size.diameter = kWidth;
  // From a flat end over a small corner to a full ball, since half the width as corner leaves
  // nothing flat.
  for (const double corner : {0.0, 1.0, kWidth / 2}) {
    SCOPED_TRACE(corner);
    RotaryJob job;
    job.tool = corner == 0 ? cadcam::krEndMill(size).Clone() : cadcam::krBullMill(size, corner).Clone();
    job.geoSet.RotaryMachiningGeos.WallSurfaces->front() = part;
    job.geoSet.StockDefinition->front() = bar;
    job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(2);
    const auto report = cutcheck::Check(
        *part, *bar, cutcheck::MakeTool({.diameter = kWidth, .fluteLength = 20, .cornerRadius = corner}),
        cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary())), {.spacing = 2, .step = 0.5});
    EXPECT_LT(report.gouge.length, 1.5 * job.params.GetCutTolerance());
    for (const cutcheck::Needle& needle : report.needles) {
      // How far the needle is from the middle of the nearer groove. The middles lie 6 on either
      // side of x = 13, at 7 and 19, so a needle at x = 7.5 gives 0.5.
      const double fromMiddle =
          std::abs(std::abs(needle.base.x - (kFrom + kTo) / 2) - (kTo - kFrom + kWidth) / 2);
      const bool isOnFloor = fromMiddle < 1 && std::abs(needle.normal.x) < 0.1;
      // Steps of 2 from the bar's 15 give layers at 13 and 11, while 9 would lie below the floor
      // at 10, so about 1 stays. At a distance of 1 from the middle a ball of radius 3 leaves
      // another 0.17, which makes 1.17 and still passes.
      EXPECT_TRUE(!isOnFloor || needle.GetLeft() < 1.2) << needle.base.x << " " << needle.base.y;
    }
  }
}

// As drawings with rounded numbers have them. The second layer would lie 0.004 below the flats.
TEST(TPCreatorRotary, CutsFlatsThatLieALittleAboveALayer) {
  // The bar of 14 and steps of 2.5 give layers at 11.5 and 9, and the flats are at 9.004.
  constexpr double kSide = 9.004, kLength = 40;
  std::vector<cutcheck::Point> corners;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (uint32_t i = 0; i < 4; ++i) {
    // The corners of a square lie farther out than its sides by the root of 2. The extra 0.3 keeps
    // the flats from being square to y or z, where rounding could happen to help.
    const double angle = 0.3 + i * mathdef::kPi / 2, radius = kSide * std::numbers::sqrt2;
    for (const double x : {0.0, kLength})
      corners.emplace_back(x, radius * std::cos(angle), radius * std::sin(angle));
    // Even indices are the corners at x = 0, odd ones those at the other end. The remainder leads
    // the last side back to the first corner: for i = 3, a is 6 and b is 0.
    const uint32_t a = 2 * i, b = (a + 2) % 8;
    // Two triangles for each of the four sides. The ends of the bar stay open in this mesh.
    triangles.insert(triangles.end(), {{a, b, a + 1}, {b, b + 1, a + 1}});
  }
  RotaryJob job;
  using List = std::vector<BossedShaft::Mesh>;
  job.geoSet.RotaryMachiningGeos.WallSurfaces =
      misc::MakeAutoPointer<List>(List{misc::MakeAutoPointer<cadcam::krTMesh<double>>(
          cadcam::krTMesh<double>(std::move(corners), std::move(triangles), BossedShaft::kMetric))});
  job.geoSet.StockDefinition = misc::MakeAutoPointer<List>(List{shaft::Revolve({{0, 14}, {kLength, 14}})});
  const auto positions = cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary()));
  // Four flats, each cut along its whole length at least once. The window of GetLengthAtRadius is
  // wide enough for cuts at 9 as well as at 9.004, so this asks whether the flats are cut and not
  // at which of the two heights.
  EXPECT_GT(GetLengthAtRadius(positions, kSide), 4 * kLength);
}

// Calculates the job twice, first with the chuck present but its check switched off, then with the
// check on. In the second path a move has to carry flags just where the mill reaches the chuck.
TEST(TPCreatorRotary, ReportsCutsThatRunIntoAChuck) {
  constexpr double kChuckEnd = 6;
  RotaryJob job;
  job.geoSet.CheckSurfaces[0] =
      misc::MakeAutoPointer<std::vector<BossedShaft::Mesh>>(1, shaft::Revolve({{-10, 40}, {kChuckEnd, 40}}));
  EXPECT_EQ(job.Calculate(GetTPCreatorFactoryRotary()).CountCollisions(), 0) << "nothing is to be checked";
  krCollCtrlOpParams& control = job.params.GetCollControl().GetCollCtrlOperations().front();
  control.SetStatus(true);
  control.SetCheckSurfaces(true);
  const cadcam::krToolPath path = job.Calculate(GetTPCreatorFactoryRotary());
  int count = 0;
  for (const auto& slice : path.GetChildren().front()->GetChildren()) {
    for (const auto& section : slice->GetChildren()) {
      if (section->GetKind() == cadcam::krTPSectionKind::Link) continue;
      // Larger than any x, so the first move of a section is judged by its end alone.
      double before = 1e9;
      for (const auto& move : *section) {
        // A move touches the chuck if either end does, so the end nearer to it decides.
        const double x = move->GetPosition().x, lowest = std::min(x, before);
        // The chuck ends at 6 and the mill has a radius of 3, so tips below x = 9 collide. A move
        // from 12 to 8 has a room of -1 and must be flagged, one from 12 to 10 has 1 and must not.
        // Within 0.1 of the border either answer is accepted.
        const double room = lowest - kChuckEnd - 3;
        EXPECT_TRUE(std::abs(room) < 0.1 || (room < 0) == (move->GetMoveFlags() != 0)) << x;
        count += move->GetMoveFlags() != 0;
        before = x;
      }
    }
  }
  // Without flagged moves in some number the loop would have compared nothing of interest.
  EXPECT_GT(count, 10);
}

// A clamp hangs over the shaft beside its end, above the holder: only ways up and down pass it. Where there
// is no other way, the host hears of it.
TEST(TPCreatorRotary, LinksKeepOffClampsAsFarAsAsked) {
  constexpr double kWanted = 3;
  constexpr double kLow = 116, kEnd = 13.5;  // the mill turns 1.5 beside it
  constexpr double kHolderRadius = 15, kHolderLow = 50, kHolderHigh = 90;
  using Point = cadcam::krTPoint3d<double>;
  const auto clamp = misc::MakeAutoPointer<cadcam::krTMesh<double>>(BossedShaft::kMetric);
  // Both corners are given as place along the axis, radius and degrees. The clamp begins at x =
  // 13.5 and 116 from the axis, and spans 80 degrees, which getRoom has to repeat for its samples.
  shaft::AddBoss(*clamp, {kEnd, kLow, 20}, {30, 120, 100});
  // Distance between the holder and the inner edge of the clamp that faces the mill, for one place
  // of the tool. The edge is sampled in steps of half a degree, about 1 apart at that radius.
  const auto getRoom = [&](const Point& tip, const Point& axis) {
    double room = 1e308;
    for (double degrees = 20; degrees <= 100; degrees += 0.5) {
      const double angle = degrees * mathdef::kDegToRad;
      const Point way = Point(kEnd, kLow * std::cos(angle), kLow * std::sin(angle)) - tip;
      // The holder is a cylinder round the axis of the tool, so height and distance from that axis
      // are enough. A sample 19 aside and 95 high is 4 beyond the side and 5 above the top, which
      // gives a room of 6.4. Inside the holder both parts are 0.
      const double height = way.Dot(axis), aside = (way - axis * height).Length();
      room = std::min(room, std::hypot(std::max(0.0, aside - kHolderRadius),
                                       std::max({0.0, kHolderLow - height, height - kHolderHigh})));
    }
    return room;
  };
  // The same room can be asked for in two ways, as something to leave on the clamp or as a
  // clearance round the holder, and both have to give the same result.
  for (const bool isOfClamp : {true, false}) {
    RotaryJob job;
    job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(5);
    job.geoSet.CheckSurfaces[0] = misc::MakeAutoPointer<std::vector<BossedShaft::Mesh>>(1, clamp);
    krCollCtrlParams& control = job.params.GetCollControl();
    krCollCtrlOpParams& operation = control.GetCollCtrlOperations().front();
    operation.SetStatus(true);
    operation.SetCheckSurfaces(true);
    if (isOfClamp) {
      operation.SetStockToLeaveXY(kWanted);
    } else {
      control.SetHolderLowerClearance(kWanted);
      control.SetHolderUpperClearance(kWanted);
    }
    double least = 1e308;
    Point last;
    for (const auto& move : job.Calculate(GetTPCreatorFactoryRotary())) {
      const Point way = move->GetPosition() - last, axis(move->GetToolOrientation());
      // Motion along the tool's own axis has no cross product with it. Other links pass at other
      // heights and aren't what is measured here.
      const bool isVertical = way.Cross(axis).Length() < 1e-6;
      // The first two conditions don't change inside the loop. They make it skip moves that cut or
      // go sideways.
      for (double share = 0; move->GetMoveBoolean() && isVertical && share <= 1; share += 0.05) {
        // Flagged moves are left out, since they are the ones for which the host was told that
        // there is no room.
        if (move->GetMoveFlags() == 0) least = std::min(least, getRoom(last + way * share, axis));
      }
      last = move->GetPosition();
    }
    EXPECT_GT(least, kWanted - 0.1) << isOfClamp;
    // The start value of 1e308 would satisfy the check above if no way up or down had been
    // measured.
    EXPECT_LT(least, 30) << "the mill passes the clamp nowhere";
  }
}

// The limit lies just in front of where the mill would follow the shoulder. Roughing clears the shaft there,
// as far as the mill's side reaches.
TEST(TPCreatorRotary, FinishesAsFarAsAxialLimitsLetTheMill) {
  // The limit comes to 36.8. A mill whose centre stops there reaches 39.8, while one that touches
  // the shoulder would stand at 37.
  constexpr double kShoulder = 40, kMillRadius = 3, kLimit = kShoulder - kMillRadius - 0.2, kDepthStep = 0.2;
  using List = std::vector<BossedShaft::Mesh>;
  const auto part = misc::MakeAutoPointer<List>(
      List{shaft::Revolve({{20, 20}, {kShoulder, 20}, {kShoulder, 25}, {60, 25}}, 0.04)});
  RotaryJob job;
  job.params.SetResearchProjectSettings(L"");
  job.params.SetCutTolerance(0.05);
  job.geoSet.RotaryMachiningGeos.WallSurfaces = job.geoSet.StockDefinition = part;
  job.FinishLayers(kDepthStep, 20, kLimit);
  const auto positions = cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary()));
  const auto mill = cutcheck::MakeTool({.diameter = 2 * kMillRadius, .fluteLength = 20});
  double least = kShoulder;  // x of what is left
  // The stock here is the bar of the base and not the thin layer that the job calculates with, so
  // a place the mill doesn't reach has clearly more than a depth step on it.
  const cutcheck::Report report = cutcheck::Check(*part->front(), *job.bar, mill, positions);
  for (const cutcheck::Needle& needle : report.needles) {
    // Needles on the shoulder's wall point along x and are skipped, since the limit keeps the mill
    // off that wall.
    if (std::abs(needle.normal.x) < 0.1 && needle.GetLeft() > kDepthStep)
      least = std::min(least, needle.base.x);
  }
  // With the numbers above, nothing thicker than a depth step may stand before x = 39.7.
  EXPECT_GT(least, kLimit + kMillRadius - 0.1);
}

// Whoever finishes up to a shoulder sets the limit a mill's radius before it, and whoever wants the whole
// shaft as far beyond its ends. The shoulder is cut, and the end faces aren't, as with limits a little to one
// side.
TEST(TPCreatorRotary, FinishesWallsThatTheMillTouchesAtAxialLimits) {
  constexpr double kAside = 0.001;
  // In the first two cases the mill has a radius of 5 and touches the shoulder at 45 from exactly
  // 40. In the third the radius is 4 and the shaft ends at 52 + 25 = 77, so -4 and 81 are the
  // places where the mill just touches the end faces.
  const struct {
    const char* name;
    double diameter, shoulder, from, to, aside, direction;
  } cases[] = {{"up to a shoulder", 10, 45, 0, 40, kAside, 1},
               {"from a shoulder on, since the axis points the other way", 10, 45, 0, 40, kAside, -1},
               {"whole", 8, 52, -4, 81, -kAside, 1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    using List = std::vector<BossedShaft::Mesh>;
    const auto part = misc::MakeAutoPointer<List>(List{shaft::Revolve(
        {{0, 10}, {25, 10}, {25, 13}, {c.shoulder, 13}, {c.shoulder, 16}, {c.shoulder + 25, 16}})});
    // A positive aside moves both limits outwards, so the mill surely reaches the wall it touches.
    // A negative one moves them inwards, so it surely misses the end faces. At 0 the job has to
    // decide by itself, and should decide like the case with the aside.
    const auto getCuts = [&](double aside) {
      RotaryJob job;
      auto size = cadcam::test::MakeDimensions();
      size.diameter = c.diameter;
      job.tool = cadcam::krEndMill(size).Clone();
      job.params.SetCutTolerance(0.002);
      job.geoSet.RotaryMachiningGeos.WallSurfaces = job.geoSet.StockDefinition = part;
      // Places count along the axis, so the limit of 40 becomes -40 where the axis points the
      // other way.
      job.FinishLayers(1, c.direction * (c.from - aside), c.direction * (c.to + aside));
      // Has to follow FinishLayers, which sets another area mode.
      job.GetRotaryParams().SetMachiningAreaMode(RotaryParams::MachiningAreaMode::RmbMamWallOnly);
      job.GetRotaryParams().SetRotationAxisDirection({c.direction, 0, 0});
      return cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary()));
    };
    const auto getLength = [](const std::vector<cutcheck::Position>& positions) {
      double length = 0;
      for (size_t i = 1; i < positions.size(); ++i)
        if (!positions[i].isLink) length += Distance(positions[i - 1].tip, positions[i].tip);
      return length;
    };
    const double expected = getLength(getCuts(c.aside));
    // Lengths are compared and not positions, since shifted limits move the ends of the cuts. A
    // wall more or less changes the length by far more than two percent.
    EXPECT_NEAR(getLength(getCuts(0)), expected, 0.02 * expected);
  }
}

// Down a taper each layer begins beside the one above. The mill goes there over that one, and then down as
// slowly as into any material.
TEST(TPCreatorRotary, FinishesTapersWithoutLeavingThem) {
  constexpr double kDepthStep = 0.2;
  using List = std::vector<BossedShaft::Mesh>;
  // The radius falls by 2 over a length of 10, so about ten layers of 0.2 lie one beside the other
  // down the slope.
  const auto part = misc::MakeAutoPointer<List>(List{shaft::Revolve({{20, 20}, {30, 18}}, 0.04)});
  RotaryJob job;
  job.params.SetResearchProjectSettings(L"");
  job.params.SetCutTolerance(0.05);
  job.geoSet.RotaryMachiningGeos.WallSurfaces = job.geoSet.StockDefinition = part;
  job.FinishLayers(kDepthStep, 20, 30);
  // Makes larger gaps between passes count as small ones, so that the mill may go from one layer
  // to the next without lifting off.
  job.params.GetLinkParams().GetLinkBetweenPasses().GetGapSize().SetPercent(200);
  const cadcam::krToolPath path = job.Calculate(GetTPCreatorFactoryRotary());
  int waysThroughTheAir = 0, layers = 0;
  double radius = 0;
  // Begins as true so that the approach at the start of the path isn't counted.
  bool isRapid = true;
  for (const auto& move : path) {
    const double next = std::hypot(move->GetPosition().y, move->GetPosition().z);
    // Counts the changes from feed to rapid motion, so a way of several rapid moves is one.
    waysThroughTheAir += move->GetMoveBoolean() && !isRapid;
    isRapid = move->GetMoveBoolean();
    // A move at feed that comes nearer to the axis by more than 0.18 is a step to the next layer.
    // The first move can't count, since radius begins at 0.
    if (!isRapid && radius - next > 0.9 * kDepthStep) {
      ++layers;
      EXPECT_NEAR(move->GetMoveScalar(), job.params.GetPlungeFeedRate(), 1);
    }
    radius = next;
  }
  // Guards the check of the feed rate above, which runs only where a step down was found.
  EXPECT_GE(layers, 7);
  EXPECT_EQ(waysThroughTheAir, 1);  // the last one
  const auto mill = cutcheck::MakeTool({.diameter = 6, .fluteLength = 20});
  EXPECT_LT(cutcheck::Check(*part->front(), *job.bar, mill, cutcheck::GetPositions(path)).gouge.length,
            job.params.GetCutTolerance());
}

// A short part at the end of a long bar. Layers above the part clear all of the bar, or deeper ones would
// take several steps at once there. Finishing of walls cuts along the end of the part only.
TEST(TPCreatorRotary, ClearsLongBarsLayerByLayer) {
  // The layers lie at 15.5, 13 and 10.5, all outside the part's 10, and the next would be inside
  // it.
  constexpr double kRadius = 10, kLength = 10, kBarRadius = 18, kDepthStep = 2.5;
  using List = std::vector<BossedShaft::Mesh>;
  for (const double barLength : {18, 60}) {
    SCOPED_TRACE(barLength);
    RotaryJob job;
    const auto bar = shaft::Revolve({{0, kBarRadius}, {barLength, kBarRadius}});
    job.geoSet.RotaryMachiningGeos.WallSurfaces =
        misc::MakeAutoPointer<List>(List{shaft::Revolve({{0, kRadius}, {kLength, kRadius}})});
    job.geoSet.StockDefinition = misc::MakeAutoPointer<List>(List{bar});
    job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(kDepthStep);
    // Feed motion down counts as cutting here, so a plunge through several layers would show up in
    // the bite.
    const auto roughing = GetPositions(job.Calculate(GetTPCreatorFactoryRotary()), false);
    // With needles on a wire in the middle of the bar.
    const auto report =
        cutcheck::Check(*shaft::Revolve({{kLength + 0.5, 0.3}, {barLength, 0.3}}), *bar,
                        cutcheck::MakeTool({.diameter = 6, .fluteLength = 20}), roughing, {.spacing = 0.7});
    // The lower bound shows that the free bar is cut in full steps, the upper one that no step was
    // left out: two at once would give about 5, and 3.5 is the most that passes.
    EXPECT_GT(report.bite.length, 0.9 * kDepthStep);
    EXPECT_LT(report.bite.length, 1.4 * kDepthStep);
    EXPECT_LT(report.linkCut.length, 0.1);

    // Goes on with the same job, so part, bar and depth step are those of the roughing above.
    job.GetRotaryParams().SetMachiningType(RotaryParams::MachiningType::RmbMtFinishing);
    double outermost = 0;
    for (const auto& [tip, axis, isLink] : cutcheck::GetPositions(job.Calculate(GetTPCreatorFactoryRotary())))
      if (!isLink) outermost = std::max(outermost, std::hypot(tip.y, tip.z));
    // Shows that the end of the part is cut at all. The upper bound then shows that no cut follows
    // the bar outside the part.
    EXPECT_GT(outermost, 1);
    EXPECT_LT(outermost, kRadius);
  }
}

// The bar is 5 too thick, and both bodies are meshed to 0.003.
TEST(TPCreatorRotary, TellsWhenNoLayerHasCuts) {
  std::wstring warning;
  // The handler holds a reference to the local string above, so it has to be taken away before the
  // test ends.
  os::SetMessageBoxHandler([&](const std::wstring& text, const std::wstring&, uint32_t) {
    warning = text;
    return 1;
  });
  constexpr auto kFlatLands = RotaryParams::DepthStepMode::DsmFlatlandDetectionMode,
                 kEven = RotaryParams::DepthStepMode::DsmLinearTraversalMode;
  // Layers are counted from the bar's 25. A step of 4.9 gives 20.1, just above the shaft. One of
  // 5.1 gives 19.9, which is inside it, and goes on to 4.6 as the innermost. With 24 there is a
  // single layer at 1, and with 26 the first would be beyond the axis.
  const struct {
    double depthStep;
    RotaryParams::DepthStepMode mode;
    double tolerance;
    std::vector<const wchar_t*> texts;  // none where there are cuts
  } cases[] = {
      {4.9, kEven, 0.01, {}},
      {5.1,
       kEven,
       0.01,
       {L"The toolpath is empty: ", L"lies 19.90 mm from the axis, the innermost 4.60 mm."}},
      {24, kEven, 0.01, {L"The toolpath is empty: ", L"lies 1.00 mm from the axis."}},
      {26, kEven, 0.01, {L"The toolpath is empty: ", L"No layer lies within the stock."}},
      {5.1, kFlatLands, 0.003, {}},
      {5.1, kFlatLands, 0.002, {L"The toolpath is empty: ", L"19.90 mm", L"meshed at least as finely as"}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.depthStep << " " << c.tolerance);
    // The string outlives a case, so a warning of the case before would otherwise be taken for one
    // of this.
    warning.clear();
    RotaryJob job;
    job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(c.depthStep);
    job.GetRotaryParams().SetDepthStepMode(c.mode);
    job.params.SetCutTolerance(c.tolerance);
    // An empty path and a warning have to come together: neither may occur without the other.
    EXPECT_EQ(job.Calculate(GetTPCreatorFactoryRotary()).GetMovesCount() == 0, !c.texts.empty());
    EXPECT_EQ(warning.empty(), c.texts.empty());
    for (const wchar_t* text : c.texts)
      EXPECT_NE(warning.find(text), std::wstring::npos) << misc::ToNarrowString(warning);
  }
  // Takes the handler away again, or messages of later tests would go to a string that no longer
  // exists.
  os::SetMessageBoxHandler({});
}

// Reaches from x = 0 to x = 80, the length that the texts in
// TellsWhenNothingLiesBetweenTheAxialLimits speak of.
BossedShaft::Mesh MakeBar(double radius) {
  return shaft::Revolve({{0, radius}, {80, radius}});
}

// Whatever the depth step is. Positions count along the axis, like the limits.
TEST(TPCreatorRotary, TellsWhenNothingLiesBetweenTheAxialLimits) {
  const std::wstring start =
      L"The toolpath is empty: nothing lies between the axial limits. Along the axis, ";
  // In inches the end reads 80 / 25.4 = 3.1496. With the axis reversed, x = 80 counts as -80, so
  // limits from 10 to 70 miss the bar although the same numbers would hit it the other way round.
  // The last case touches the end at 80, and touching isn't enough.
  const struct {
    const char* name;
    double direction, from, to;
    bool isInch, hasStock;
    std::wstring text;
  } cases[] = {
      {"beside the bar", 1, 90, 120, false, true, L"part and stock reach from 0.00 mm to 80.00 mm."},
      {"in inches", 1, 90, 120, true, true, L"part and stock reach from 0.0000 inch to 3.1496 inch."},
      {"an axis that points backwards", -1, 10, 70, false, true,
       L"part and stock reach from -80.00 mm to 0.00 mm."},
      {"at the very end, without stock", 1, 80, 120, false, false,
       L"the part reaches from 0.00 mm to 80.00 mm."},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    RotaryJob job;
    job.GetRotaryParams().SetRotationAxisDirection({c.direction, 0, 0});
    job.GetRotaryParams().SetAxialLimitFlg(true);
    job.GetRotaryParams().SetAxialLimitStart(c.from);
    job.GetRotaryParams().SetAxialLimitEnd(c.to);
    if (!c.hasStock) {
      // Stock of another type than surfaces doesn't count, so the text speaks of the part alone.
      job.params.GetCollCtrlOpStockParams().SetStockType(krCollCtrlOpStockParams::StockType::StBoundingBox);
      job.geoSet.RotaryMachiningGeos.WallSurfaces->front() = MakeBar(25);
    }
    if (c.isInch) {
      constexpr auto kInch = measures::krUnitsFactory::Inch;
      // Params, tool and meshes carry their units separately and have to change together.
      job.params.ChangeUnits(kInch);
      job.tool->ChangeUnits(kInch);
      for (const auto& mesh : {job.shaft, job.bar}) mesh->ChangeUnits(kInch);
    }
    // Collects messages for as long as it lives, so it has to exist before Calculate runs.
    const os::test::Warnings warnings;
    EXPECT_EQ(job.Calculate(GetTPCreatorFactoryRotary()).GetMovesCount(), 0);
    // Compares the whole list, so a second warning would fail the test as well.
    EXPECT_EQ(warnings.texts, std::vector<std::wstring>{start + c.text});
  }
}

// Where a window goes through the wall of a tube, a mill that is widest at its tip must not get under that
// wall: it would cut into it on its way out.
TEST(TPCreatorRotary, KeepsWideEndsFromUnderTheWallOfATube) {
  using cutcheck::ToolPart;
  constexpr double kBore = 9, kWall = 14;
  // The profile returns to its first point and so encloses the wall alone, with the bore left
  // open.
  const auto makeTube = [](double from, double to, double outside) {
    return shaft::Revolve({{from, kBore}, {to, kBore}, {to, outside}, {from, outside}, {from, kBore}});
  };
  const auto part = makeTube(0, 8, kWall), bar = makeTube(-1, 31, kWall + 1),
             solidBar = shaft::Revolve({{-1, kWall + 1}, {31, kWall + 1}});
  part->Append(*makeTube(22, 30, kWall));
  // Joins the two tubes from 60 to 360 degrees and leaves a window over the first 60, from x = 8
  // to x = 22. It overlaps each tube by 0.1 so that no gap stays between the bodies.
  shaft::AddBoss(*part, {7.9, kBore, 60}, {22.1, kWall, 360});
  auto dimensions = cadcam::test::MakeDimensions();
  dimensions.diameter = 4;
  auto shortDimensions = dimensions;
  shortDimensions.fluteLength = 2;
  cutcheck::Tool ball = cutcheck::MakeTool({.diameter = 4, .fluteLength = 2, .cornerRadius = 2});
  // Mirrors the lower half of the ball at a height of 2. A disc from 1.5 to 2 comes again from 2
  // to 2.5 with its radii exchanged. Going from the top disc down keeps the heights rising, and
  // the index starts from the size before anything is added.
  for (size_t i = ball.size(); i-- > 0;) {
    // A copy and not a reference, since push_back may move the discs to other memory.
    const cutcheck::Disc low = ball[i];
    ball.push_back({4 - low.high, 4 - low.low, low.highRadius, low.lowRadius});
  }
  // Has the radius of the neck of 2.4 that the lollipops below get. It begins at 3, inside the
  // ball, which is still wider there.
  ball.push_back({3, 20, 1.2, 1.2, ToolPart::Shank});
  // Radius at the top of the flutes: the mill is 2 wide at its tip and narrows by 20 degrees over
  // a height of 2, which leaves about 1.27.
  const double neck = 2 - 2 * std::tan(20 * mathdef::kDegToRad);
  using Outline = cadcam::kr2dPolyLine<double>;
  using Solid = cadcam::krRevolvedSolidDefinition;
  constexpr auto kMetric = BossedShaft::kMetric;
  // The outline of the part that doesn't cut begins at its own 0, on top of the 2 of the flutes.
  // Its step at 10 therefore stands at 12 in the shape that the check uses.
  const cadcam::krGenericRevolvedTool drawn(
      dimensions.holder, dimensions.arbor,
      cadcam::krNonCuttingPartDefinition(
          Solid(Outline{{0, 0}, {neck, 0}, {neck, 10}, {3, 10}, {3, 18}, {0, 18}}, kMetric)),
      cadcam::krCuttingPartDefinition(Solid(Outline{{0, 0}, {2, 0}, {neck, 2}, {0, 2}}, kMetric)), kMetric);
  // Has a cutting part only, so its long neck counts as flutes, and the shape in the table has no
  // shank.
  const cadcam::krGenericRevolvedTool whole(
      {misc::MakeAutoPointer<cadcam::krCuttingPartDefinition>(
          Solid(Outline{{0, 0}, {2, 0}, {neck, 2}, {neck, 20}, {0, 20}}, kMetric))},
      kMetric);
  // Each mill comes with a shape made by hand, which has to agree with it. If a dimension changes
  // in one, the other has to follow, or the check measures a different mill.
  const struct {
    const char* name;
    misc::krAutoPointer<cadcam::krTool> mill;
    cutcheck::Tool shape;
    BossedShaft::Mesh stock;
  } cases[] = {
      {"lollipop", misc::MakeAutoPointer<cadcam::krLolMill>(dimensions, 2.4), ball, bar},
      {"lollipop in a solid bar", misc::MakeAutoPointer<cadcam::krLolMill>(dimensions, 2.4), ball, solidBar},
      {"dove mill",
       misc::MakeAutoPointer<cadcam::krDoveMill>(shortDimensions, cadcam::krTaperedTool::Taper{.angle = 20}),
       {{0, 2, 2, neck}, {2, 20, neck, neck, ToolPart::Shank}},
       bar},
      {"dove mill with its shank",
       drawn.Clone(),
       {{0, 2, 2, neck}, {2, 12, neck, neck, ToolPart::Shank}, {12, 20, 3, 3, ToolPart::Shank}},
       bar},
      {"dove mill with nothing but flutes", whole.Clone(), {{0, 2, 2, neck}, {2, 20, neck, neck}}, bar}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    RotaryJob job;
    job.tool = c.mill;
    using List = std::vector<BossedShaft::Mesh>;
    job.geoSet.RotaryMachiningGeos.WallSurfaces = misc::MakeAutoPointer<List>(List{part});
    job.geoSet.StockDefinition = misc::MakeAutoPointer<List>(List{c.stock});
    job.params.SetMaxStepoverDistance(1);
    // Steps of 1.7 from the bar's 15 give 13.3, 11.6, 9.9 and 8.2. The last lies inside the bore
    // of 9, so the mill has to pass through the wall, where it could get under it.
    job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(1.7);
    const auto positions = GetPositions(job.Calculate(GetTPCreatorFactoryRotary()), true);
    const auto report = cutcheck::Check(*part, *c.stock, c.shape, positions, {.spacing = 0.7});
    EXPECT_LT(report.gouge.length, 1.5 * job.params.GetCutTolerance());
    EXPECT_LT(report.shank.length, 1.5 * job.params.GetCutTolerance());
    // It still goes through.
    const auto isThrough = [&](const cutcheck::Position& place) {
      // The window reaches from x = 8 to x = 22, and a mill of radius 2 fits in with its centre
      // between 10 and 20. Keeping out of the tube altogether would avoid all gouges, so this asks
      // for a position below the wall.
      return std::hypot(place.tip.y, place.tip.z) < kBore + 0.01 && 10 < place.tip.x && place.tip.x < 20;
    };
    EXPECT_TRUE(std::ranges::any_of(positions, isThrough));
  }
}

// Deep in a slot a mill leans over to the walls, and only its neck is beside the rims. One for undercuts
// stands under them, and under the end of a counterbore. What the flutes cut there on their way in or out
// comes as a collision.
TEST(TPCreatorRotary, KeepsFlutesOffRimsOnTheirWayOut) {
  constexpr double kRadius = 20, kFloor = 8, kWidth = 10;
  // The angle at which the circle is 5 away from the middle of the slot, about 14.5 degrees. The
  // walls thus run parallel at 5 on both sides, from the rims at 19.4 down to the floor at 8.
  const double rim = std::asin(kWidth / 2 / kRadius);
  cadcam::kr2dPolyLine<double> outline{{kFloor, kWidth / 2}};
  constexpr int kSteps = 120;
  for (int i = 0; i <= kSteps; ++i) {
    // lerp gives exactly the two ends for 0 and 1, so the last point is the other rim.
    const double angle = std::lerp(rim, 2 * mathdef::kPi - rim, static_cast<double>(i) / kSteps);
    outline.AddPoint(kRadius * std::cos(angle), kRadius * std::sin(angle));
  }
  outline.AddPoint(kFloor, -kWidth / 2);
  outline.Close();
  const cadcam::krExtrudedSolidDefinition slotted({.contours = {cadcam::kr2dContour<double>(outline)}},
                                                  {0, 0, 60}, BossedShaft::kMetric);
  const auto slot = cadcam::CreateExtrudedSolidMesh(slotted, 0, 0.01, 2),
             bar = shaft::Revolve({{-2, 22}, {62, 22}});
  auto dimensions = cadcam::test::MakeDimensions();
  dimensions.diameter = 6;
  // The slot is 12 deep, measured from the circle, so at its floor flutes of 7 end below the rims
  // and the neck stands beside them.
  dimensions.fluteLength = 7;
  // The neck of 5.7 is 0.15 narrower than the flutes on each side. That is how far the mill can
  // lean over and get its flutes under a rim.
  const auto endMill = misc::MakeAutoPointer<cadcam::krEndMill>(dimensions.WithShoulder(5.7, 7));
  const auto lollipop = misc::MakeAutoPointer<cadcam::krLolMill>(dimensions, 3.5);
  const struct {
    const char* name;
    misc::krAutoPointer<cadcam::krTool> mill;
    BossedShaft::Mesh part, stock;
  } cases[] = {{"relieved neck", endMill, slot, bar},
               {"lollipop", lollipop, slot, bar},
               {"counterbore", lollipop,
                shaft::Revolve({{0, 6}, {40, 6}, {40, 14}, {60, 14}, {60, 20}, {0, 20}, {0, 6}}),
                shaft::Revolve({{-2, 5}, {62, 5}, {62, 22}, {-2, 22}, {-2, 5}})}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    RotaryJob job;
    job.tool = c.mill;
    job.geoSet.RotaryMachiningGeos.WallSurfaces->front() = c.part;
    job.geoSet.StockDefinition->front() = c.stock;
    size_t cuts = 0;
    for (const auto& move : job.Calculate(GetTPCreatorFactoryRotary())) {
      const auto& tip = move->GetPosition();
      // Asks for the one bit, since the flags may hold others that say nothing of a collision.
      EXPECT_EQ(move->GetMoveFlags() & cadcam::krCNCMove::kColliding, 0)
          << tip.x << " " << tip.y << " " << tip.z;
      // Counts positions closer than 12 to the axis, to show that the mill works deep down, where
      // the flutes can get under something.
      cuts += std::hypot(tip.y, tip.z) < 12;
    }
    EXPECT_GT(cuts, 0);
  }
}

// What a mill leaves above its wide end hangs over. Such a mill goes through the bar at feed only, others
// come down rapidly to the layer above.
TEST(TPCreatorRotary, MovesNoWideEndRapidlyThroughTheBar) {
  using cadcam::krEndMill, cadcam::krLolMill;
  const auto dimensions = cadcam::test::MakeDimensions();
  const struct {
    const char* name;
    misc::krAutoPointer<cadcam::krTool> mill;
    double depthStep;
    bool leavesOverhang;
  } cases[] = {
      {"end mill", misc::MakeAutoPointer<krEndMill>(dimensions), 2.4, false},
      {"dove mill",
       misc::MakeAutoPointer<cadcam::krDoveMill>(dimensions, cadcam::krTaperedTool::Taper{.angle = 10}), 2.4,
       true},
      {"lollipop", misc::MakeAutoPointer<krLolMill>(dimensions, 5), 4.9, false},
      {"lollipop, deep", misc::MakeAutoPointer<krLolMill>(dimensions, 5), 6, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    RotaryJob job;
    job.tool = c.mill;
    job.params.GetLinkParams().SetApproachFeedPlaneIncremental(0.2);
    // Gives room for two layers above the shaft, whatever the step is. With 2.4 the bar has 25.04,
    // and the layers lie at 22.64 and 20.24.
    const double barRadius = 20 + 2.1 * c.depthStep;
    job.geoSet.StockDefinition->front() = MakeBar(barRadius);
    job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(c.depthStep);
    double lowest = 1e9;  // in rapid motion
    for (const auto& move : job.Calculate(GetTPCreatorFactoryRotary()))
      if (move->GetMoveBoolean())
        lowest = std::min(lowest, std::hypot(move->GetPosition().y, move->GetPosition().z));
    // Works both ways: a mill that leaves an overhang must stay outside the bar in rapid motion,
    // and one that doesn't must come inside, or it would lose time.
    EXPECT_EQ(lowest > barRadius, c.leavesOverhang) << lowest;
  }
}

// Each of them costs a tool or the spindle, or leaves what nobody expects.
TEST(TPCreatorRotary, TellsWhatAUserForgets) {
  using Mode = RotaryParams::MachiningAreaMode;
  const auto finish = [](RotaryJob& job, Mode mode) {
    job.GetRotaryParams().SetMachiningType(RotaryParams::MachiningType::RmbMtFinishing);
    job.GetRotaryParams().SetMachiningAreaMode(mode);
  };
  // Leaves a bar in the stock definition but chooses a type that doesn't use it, which is what the
  // first warning is about.
  const auto forgetStockType = [](RotaryJob& job, double radius) {
    job.params.GetCollCtrlOpStockParams().SetStockType(krCollCtrlOpStockParams::StockType::StBoundingBox);
    job.geoSet.StockDefinition->front() = MakeBar(radius);
  };
  const auto setDepthStep = [](RotaryJob& job, double step) {
    // Makes the flutes shorter than the steps that the cases ask for, since the warning depends on
    // both.
    job.SetFluteLength(3);
    job.GetRotaryParams().GetMachiningAreaRoughingParams().SetDepthStep(step);
  };
  const auto stopAtFaces = [](RotaryJob& job) {
    job.GetRotaryParams().SetDepthStepMode(RotaryParams::DepthStepMode::DsmFlatlandDetectionMode);
    job.GetRotaryParams().SetDepthStepPercentage(0);
  };
  // Cases with a warning are followed by similar ones that must stay silent. An empty warning
  // means that none may come, and as the last field it can be left out.
  const struct {
    const char* name;
    std::function<void(RotaryJob&)> prepare;
    std::wstring warning = {};
  } cases[] = {
      {"no stock type", [&](RotaryJob& job) { forgetStockType(job, 35); },
       L"The stock doesn't count, since its type isn't \"surfaces\": it reaches 35.00 mm from the axis, but "
       L"the "
       L"tool moves as if nothing stood beyond 25.00 mm."},
      {"a bar as wide as the part", [&](RotaryJob& job) { forgetStockType(job, 25); }},
      {"the first bar",
       [&](RotaryJob& job) {
         forgetStockType(job, 35);
         finish(job, Mode::RmbMamWallAndHub);
       }},
      {"a wide stepover", [](RotaryJob& job) { job.params.SetMaxStepoverDistance(9); },
       L"Ridges stay between the cuts: the stepover is 9.00 mm, but the tool is only 6.00 mm wide."},
      {"as wide as the mill", [](RotaryJob& job) { job.params.SetMaxStepoverDistance(6); }},
      {"a single cut round each wall",
       [&](RotaryJob& job) {
         job.params.SetMaxStepoverDistance(9);
         finish(job, Mode::RmbMamWallOnly);
       }},
      {"short flutes", [&](RotaryJob& job) { setDepthStep(job, 4.5); },
       L"The depth step is 4.50 mm, but the tool only cuts on 3.00 mm of its length."},
      {"layers nearer than the depth step",
       [&](RotaryJob& job) {
         setDepthStep(job, 4.5);
         stopAtFaces(job);
         // Only 2.5 lie between this bar and the shaft of 20, less than the 3 that the flutes cut,
         // so the step of 4.5 is never taken in full.
         job.geoSet.StockDefinition->front() = MakeBar(22.5);
       }},
      {"stock outside the radial limit",
       [&](RotaryJob& job) {
         setDepthStep(job, 4.5);
         job.GetRotaryParams().SetRadialLimitFlg(true);
         // Leaves 1 between the limit and the shaft, so the flutes are long enough here too.
         job.GetRotaryParams().SetRadialLimitEnd(21);
       }},
      {"faces are finished",
       [&](RotaryJob& job) {
         setDepthStep(job, 100);
         stopAtFaces(job);
         finish(job, Mode::RmbMamWallAndHub);
       }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    RotaryJob job;
    c.prepare(job);
    const os::test::Warnings warnings;
    // A warning doesn't stop the job: there is a path in each of the cases.
    EXPECT_GT(job.Calculate(GetTPCreatorFactoryRotary()).GetMovesCount(), 0);
    EXPECT_EQ(warnings.texts,
              c.warning.empty() ? std::vector<std::wstring>() : std::vector<std::wstring>{c.warning});
  }
}

// The switches "log" and "debug" show developers what a job did, up to its cuts.
TEST(TPCreatorRotary, ShowsDevelopersWhereCutsComeFrom) {
  const std::string log = testing::TempDir() + "rotarylog.csv";
  // A log of an earlier run would otherwise stand in front of this one, and only the first line is
  // read below.
  std::remove(log.c_str());
  RotaryJob job;
  job.GetRotaryParams().SetPatternType(RotaryParams::PatternType::RmbPtOffsetSpiral);
  job.params.SetResearchProjectSettings(
      L"debug=1\nrot_islices_enabled=1\nrot_islices_constant_depth_step=2\nlog=" +
      misc::krstring(log.c_str()));
  const auto viewer = std::make_shared<ViewerLog>();
  // The viewer is set for the whole program and not for this job, so it is taken away again after
  // the second calculation.
  glimpse::Visualizer::SetViewer(viewer);
  job.Calculate(GetTPCreatorFactoryRotary());
  // Roughing and finishing write into the same viewer log, so the groups searched below may come
  // from either.
  job.GetRotaryParams().SetMachiningType(RotaryParams::MachiningType::RmbMtFinishing);  // with leads
  job.Calculate(GetTPCreatorFactoryRotary());
  glimpse::Visualizer::SetViewer(nullptr);
  for (const char* group :
       {"tree/slicing/1/", "/part/", "/stock/", "tree/pocketing/", "closed loops",
        "after trimming for wrap/offset 0", "after stitching for wrap/offset 0", "/trimContours;",
        "after trimming small segments/offset 0", "after stitching/offset 0", "result.helical",
        "afterLeads/pocket [0]/region [0]/cut [0]/cut", "afterLeads/pocket [0]/region [0]/cut [0]/leadIn"})
    EXPECT_NE(viewer->log.find(group), std::string::npos) << group;
  std::string stages;
  // The first line of the log holds the names of its columns, and one of them is looked for.
  std::getline(std::ifstream(log), stages);
  EXPECT_NE(stages.find(",conversion - duration,"), std::string::npos) << stages;
  std::remove(log.c_str());
}

// The farthest that a point of one path's cuts lies from the cuts of the other.
double GetFarthest(const std::vector<cutcheck::Position>& from, const std::vector<cutcheck::Position>& to) {
  // Works in one direction only: a short path that lies on a long one gives 0, however much of the
  // long one it leaves out. Callers have to ask both ways. Without cuts in the second path the
  // result is 1e9, which no tolerance lets pass.
  double farthest = 0;
  for (const cutcheck::Position& position : from) {
    if (position.isLink) continue;
    double nearest = 1e9;
    for (size_t i = 1; i < to.size(); ++i) {
      if (to[i].isLink || to[i - 1].isLink) continue;
      const auto &start = to[i - 1].tip, way = to[i].tip - start;
      const double square = way.SquaredLength();
      // Place of the nearest point on the piece, held between its ends. For a piece from x = 0 to
      // x = 10 and a point at x = 12 and y = 1, 1.2 becomes 1 and the distance is 2.24. A piece
      // without length takes its start and avoids a division by 0.
      const double share = square > 0 ? std::clamp((position.tip - start).Dot(way) / square, 0.0, 1.0) : 0;
      nearest = std::min(nearest, Distance(position.tip, start + way * share));
    }
    farthest = std::max(farthest, nearest);
  }
  return farthest;
}

// Compares three paths: the job on many threads, the same job on one, and the job with the part
// turned by 60 degrees. The first two have to be identical, while the turned one may differ by
// rounding and by other facets.
TEST(TPCreatorRotary, TurnsThePathWithThePart) {
  constexpr double kDegrees = 60;
  const auto calculate = [](double degrees) {
    return cutcheck::GetPositions(RotaryJob(degrees).Calculate(GetTPCreatorFactoryRotary()));
  };
  // Inside this loop each job runs on one thread.
  std::vector<cutcheck::Position> jobs[2];
  // Each run writes to an element of its own, so the results need no lock.
  misc::krParallelFor({.chunkSize = 1}, 0, 2, [&](int32_t i) { jobs[i] = calculate(i * kDegrees); });
  auto& [expected, turned] = jobs;
  // Compares without a tolerance, as the number of threads may not change even the last digit.
  const auto isSame = [](const cutcheck::Position& a, const cutcheck::Position& b) {
    return a.tip == b.tip && a.axis == b.axis && a.isLink == b.isLink;
  };
  EXPECT_TRUE(std::ranges::equal(calculate(0), expected, isSame)) << "many threads give another path";

  const double c = mathdef::FastCos(kDegrees * mathdef::kDegToRad),
               s = mathdef::FastSin(kDegrees * mathdef::kDegToRad);
  // Turns the expected tips about the x axis and in place, so the comparison with the path of many
  // threads has to come first. Both new coordinates are worked out from the old ones before the
  // tip is replaced. The axes stay as they were, since GetFarthest doesn't read them.
  for (auto& [tip, axis, isLink] : expected) tip = {tip.x, c * tip.y - s * tip.z, s * tip.y + c * tip.z};
  // Either path keeps the cut tolerance.
  EXPECT_LT(GetFarthest(expected, turned), 0.02);
  // The other direction finds cuts that exist in the turned path only.
  EXPECT_LT(GetFarthest(turned, expected), 0.02);
}

}  // namespace
