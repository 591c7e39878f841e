// Whole impeller jobs, from the meshes of a wheel to the toolpath.
#include "toolpathstrategies/multiblade/tests/impellerjob.h"

#include "mathdef/krangles.h"
#include "misc/settings/krwinregparamstorage.h"
#include "misc/tests/settingsfixture.h"
#include "params/krcollctrlparams.h"
#include "params/krimpellerblendfinishparams.h"
#include "params/krimpelleroffsetandclearanceparams.h"
#include "platform/os/paths.h"

namespace {

using namespace impellerjob;

using Pattern = krImpellerPatternParams::Pattern;

// Calculates whole toolpaths for generated wheels and checks them by geometry, not against stored
// results. A test builds a Job, changes its parameters or surfaces, calculates, and flattens the
// path into positions of tip and axis, each marked as link or cut. Those are measured against the
// wheel, mostly with the cut tolerance as the limit. Since a path without cuts would gouge
// nothing, several tests also ask for a least length, which the first function here sums up over
// neighbours that are both cuts; a step to or from a link adds nothing.
double MeasureCuts(const std::vector<cutcheck::Position>& positions) {
  double length = 0;
  for (size_t i = 1; i < positions.size(); ++i) {
    if (!positions[i - 1].isLink && !positions[i].isLink)
      length += cadcam::Distance(positions[i - 1].tip, positions[i].tip);
  }
  return length;
}

// Clears the switches that Job's constructor has set, so a test that wants others has to set them
// after this call. The result refers to the job's own parameters: changes through it reach the
// next calculation, and it's valid only as long as the job.
krImpellerParams& LimitToOneCut(Job& job) {
  job.GetMachParam().SetResearchProjectSettings(L"");
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  impeller.GetCutParams().SetNoCutsPerSection(1);
  return impeller;
}

TEST(ImpellerJob, FinishesWithoutGouges) {
  const struct {
    const char* name;
    Pattern pattern;
    const wchar_t* switches;
    size_t passes, slices;  // of the path, and of each pass
    bool isTilted;
  } cases[] = {
      {"blades, as sliced", Pattern::IpBladeFinishing, L"GenericSlicing=true", 7, 5, false},
      {"blades, tool upright on the hub", Pattern::IpBladeFinishing, L"SkipTilt=true", 7, 5, false},
      {"blades", Pattern::IpBladeFinishing, L"", 7, 5, true},
      {"blades, tilted together", Pattern::IpBladeFinishing, L"TiltLater=true", 7, 5, true},
      {"hub", Pattern::IpHubFinishing, L"", 1, 25, true},
  };
  // Each case gets a new job, so no parameter or surface is carried over from the one before. The
  // string of switches replaces the one from Job's constructor, also where it's empty.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Job job;
    kr5axParams& params = job.GetMachParam();
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(c.pattern);
    impeller.GetCutParams().SetNoCutsPerSection(5);
    params.SetResearchProjectSettings(c.switches);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    EXPECT_EQ(c.passes, path.GetPassesCount());
    for (const auto& pass : path.GetChildren()) EXPECT_EQ(c.slices, pass->GetChildren().size());
    const auto [onCuts, onLinks] = MeasureGouges(job, path);
    EXPECT_LT(onCuts, params.GetCutTolerance());
    // Without tilting, only the ball on its cuts is held to the tolerance. Links, shank and holder
    // are measured just for the cases in which the tool may lean away from the wheel.
    if (!c.isTilted) continue;
    EXPECT_LT(onLinks, params.GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), params.GetCutTolerance());
  }
}

// Some hosts hand in the flanks alone. The ball would go under them.
TEST(ImpellerJob, KeepsOffTheFeetOfBladesThatComeWithoutTheirFillets) {
  const struct {
    Pattern pattern;
    double fillet;
    bool isCut;  // by the smaller ball
  } cases[] = {{Pattern::IpHubFinishing, 4, true}, {Pattern::IpBladeFinishing, 2.9, false}};
  for (const auto& [pattern, fillet, isCut] : cases) {
    SCOPED_TRACE(fillet);
    const Wheel wheel{.bladeCount = 3, .twist = 0.3, .lean = 0.1};
    Job job(wheel);
    // Two wheels are at work here. The flanks come from a copy with the case's fillet and so end
    // above the hub, with a gap where the fillet would be. The job itself keeps the wheel without
    // that change, and it's this one that MeasureGouges meshes. A ball that slips under the flanks
    // cuts into its blades and shows up there.
    Wheel filleted = wheel;
    filleted.fillet = fillet;
    krMeshArray flanks;
    for (int blade = 0; blade < wheel.bladeCount; ++blade)
      flanks.AddMesh(*filleted.MakeBlade(blade, Wheel::Part::Flank));
    krImpellerGeos geometry = job.GetImpellerGeos();
    geometry.SetBladeSurfaces(flanks);
    job.SetImpellerGeos(geometry);
    kr5axParams& params = job.GetMachParam();
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(pattern);
    impeller.GetCutParams().SetNoCutsPerSection(5);
    params.SetResearchProjectSettings(L"");
    // Has to exist before the calculation, whose warnings it gathers. Being made anew in each
    // round, it doesn't count those of the case before.
    const os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    EXPECT_GT(MeasureCuts(cutcheck::GetPositions(path)), 1000);
    const auto [onCuts, onLinks] = MeasureGouges(job, path);
    EXPECT_LT(onCuts, 0.1);
    EXPECT_LT(onLinks, 0.1);
    // The flag serves as the number of warnings: one for the fillet of 4, which is larger than the
    // ball's radius of 3, and none for 2.9. The assertion also guards the access to the first
    // text.
    ASSERT_EQ(warnings.texts.size(), isCut);
    if (isCut) {
      // The text is checked up to the decimal point only, so that the exact height of the gap may
      // vary with the mesh.
      EXPECT_NE(warnings.texts[0].find(L"The blades end 3."), std::wstring::npos);
    }
  }
}

// Mills are mostly chosen as round as the fillets. The facets at the foot of these don't keep a ball off the
// flank.
TEST(ImpellerJob, BallsFillFilletsThatAreAsRound) {
  // Below a blade that leans the facets are wider.
  const std::pair<Wheel, double> cases[] = {
      {{.bladeCount = 1, .fillet = 0.97 * kBallRadius}, 0.01},
      {{.bladeCount = 1, .fillet = 0.99 * kBallRadius}, 0.01},
      {{.bladeCount = 1, .twist = 1.2, .fillet = 0.998 * kBallRadius, .lean = 0.3}, 0.003},
  };
  for (const auto& [wheel, tolerance] : cases) {
    SCOPED_TRACE(wheel.fillet);
    Job job(wheel);
    LimitToOneCut(job);
    job.GetMachParam().SetCutTolerance(tolerance);
    const auto flank = job.wheel.MakeBlade(0, Wheel::Part::Flank);
    // Holds the flank alone, without the fillet. A ball that rests on the flank has its centre 3
    // away from it, so what exceeds 3 is how far the fillet's facets push it off. Measured against
    // the whole blade, a ball resting on the facets would look just as good as one on the flank.
    const distTool::krDistToolMeshPoint toFlank({{0, flank.Get()}});
    krShapeDepot::krCollisionsReport report;
    double farthest = 0;
    for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
      const Point center = position.tip + position.axis * kBallRadius;
      // Round a trailing edge that leans, the fillet isn't as round as elsewhere.
      const bool isAtEdge = wheel.lean > 0 && std::hypot(center.x, center.y) > 95;
      if (!position.isLink && !isAtEdge)
        farthest = std::max(farthest, toFlank.GetDistance(center) - kBallRadius);
    }
    EXPECT_LT(farthest, 0.03);
  }
}

// Arcs that rise off the hub would meet the blade, which leans over the cut. Without others the mill would
// plunge on what it finishes.
TEST(ImpellerJob, LeadsBesideBladesThatLeanOverTheTool) {
  Job job(Wheel{.bladeCount = 1, .lean = 0.6});
  LimitToOneCut(job);
  job.GetMachParam().SetResearchProjectSettings(L"ArcType=1\nFirstEntryLeadIn=1\nLastExitLeadOut=1");
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  std::vector<double> lengths;
  // Looks into the first cut of the first pass. Lead-in, cut and lead-out are sections of their
  // own, so three lengths are expected in this order, with links left out. The pointer to the last
  // move starts empty in each section, which keeps the step between two sections out of the sums.
  for (const auto& section : path.GetChildren().front()->GetChildren().front()->GetChildren()) {
    if (section->GetKind() == cadcam::krTPSectionKind::Link) continue;
    lengths.push_back(0);
    const cadcam::krCNCMove* last = nullptr;
    for (const auto& move : *section) {
      if (last) lengths.back() += cadcam::Distance(last->GetPosition(), move->GetPosition());
      last = move.Get();
    }
  }
  ASSERT_EQ(lengths.size(), 3);
  // A quarter of a circle with the ball's radius: a quarter of 2 * pi * 3, or about 4.71. A
  // straight plunge or a shortened arc would miss this length.
  const double quarter = mathdef::kPi / 2 * kMill.diameter / 2;
  EXPECT_NEAR(lengths.front(), quarter, 0.1);
  EXPECT_NEAR(lengths.back(), quarter, 0.1);
  EXPECT_LT(MeasureGouges(job, path).first, job.GetMachParam().GetCutTolerance());
}

// Beside the last way up stands a clamp, which the holder would pass at half its clearance.
TEST(ImpellerJob, LinksKeepOffClamps) {
  constexpr double kClearance = 4;
  for (const bool isOfHolder : {false, true}) {
    Job job(Wheel{.bladeCount = 1});
    krImpellerParams& impeller = LimitToOneCut(job);
    krShapeDepot::krCollisionsReport report;
    auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    // The last position that is a cut, found from the back. It's copied, as the list is filled
    // anew after the clamp has been added. The first calculation serves only to find this place.
    const cutcheck::Position end =
        *std::ranges::find(positions.rbegin(), positions.rend(), false, &cutcheck::Position::isLink);
    const Point side = cadcam::GetPerpendicular(end.axis);
    // With the tip at the end of the cut, this point is 106 up the axis and 17 beside it. The
    // holder ends at 100 and has a radius of 15, so the clamp is 6 above and 2 beside it, more
    // than 6 away in all: the cut itself may stay. Going straight up along the axis would bring
    // the holder within 2, half of the clearance of 4.
    const Point corner = end.tip + end.axis * (kMill.holderLength + 1.5 * kClearance) +
                         side * (kMill.holderDiameter + kClearance) / 2;

    // The triangle stretches from the corner away from the holder, which makes the corner its
    // nearest point on the straight way up. So it's enough to follow this one point below.
    AddClamp(corner, corner + side, corner + side + end.axis, job);
    // Either clearance alone must keep the holder off, the one for the holder or the one for check
    // surfaces. Hence one job for each and never both in one.
    krCollCtrlParams& control = job.GetMachParam().GetCollControl();
    (isOfHolder ? control.SetHolderUpperClearance(kClearance)
                : impeller.GetOffsetAndClearanceParams().SetCheckSurfacesClearance(kClearance));
    positions = cutcheck::GetPositions(job.CalcToolPath(report));
    double nearest = 1e308;
    for (size_t i = 1; i < positions.size(); ++i) {
      const cutcheck::Position &from = positions[i - 1], &to = positions[i];
      for (double t = 0; t <= 1; t += 0.02) {
        const Point axis = (from.axis + (to.axis - from.axis) * t).Normalized();
        const Point way = corner - from.tip - (to.tip - from.tip) * t;
        // Height along the axis and distance from it give the way to the holder as a cylinder,
        // from 60 to 100 above the tip. A clamp point at height 106 and radius 17 is hypot(6, 2)
        // away, and one within both limits gives 0. Links and cuts both count here.
        const double height = way.Dot(axis), radius = (way - axis * height).Length();
        nearest = std::min(
            nearest, std::hypot(std::max({0.0, kMill.shankLength - height, height - kMill.holderLength}),
                                std::max(0.0, radius - kMill.holderDiameter / 2)));
      }
    }
    EXPECT_GT(nearest, kClearance - 2 * job.GetMachParam().GetCutTolerance()) << isOfHolder;
  }
}

// Hosts hand over all that a machine's table carries, whatever the mill. Most of it is far from the wheel.
TEST(ImpellerJob, FineMillsMayHaveAWholeTableAsClamp) {
  Job job(Wheel{.bladeCount = 1});
  LimitToOneCut(job);
  cutcheck::Mill mill = kMill;
  // Only the diameter has to change, since GetDimensions doesn't read the corner radius. The
  // triangle below is some 2000 wide and lies under the wheel at a height of -40. What is checked
  // is that the job gets through and still cuts, not how near it comes.
  mill.diameter = 1;
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(GetDimensions(mill)));
  AddClamp({-1000, -600, -40}, {1000, -600, -40}, {0, 1200, -40}, job);
  krShapeDepot::krCollisionsReport report;
  EXPECT_GT(MeasureCuts(cutcheck::GetPositions(job.CalcToolPath(report))), 200);
}

// The hub comes with the nut before the blades, which is wider than the hub there.
TEST(ImpellerJob, KeepsOffWhatStandsOutOfTheHub) {
  Job job(Wheel{.bladeCount = 1});
  LimitToOneCut(job);
  std::vector<Wheel::PlanePoint> profile;
  for (int degrees = 0; degrees <= 90; ++degrees) profile.push_back(Wheel::GetHub(degrees));
  // Pairs of radius and height that continue the hub's curve. They go out to 32 between the
  // heights 61 and 75 for the nut, then down a bore of radius 8 to below the wheel and back out to
  // the rim at 100. The order matters, as the points form one outline that is then turned about
  // the z axis.
  profile.insert(profile.end(), {{20, 61}, {32, 61}, {32, 75}, {8, 75}, {8, -8}, {100, -8}, {100, 0}});
  const auto hub = meshtools::RevolveProfileAroundAxis(cadcam::kr2dPolyLine<double>(std::move(profile)),
                                                       {0, 0, 1}, {0, 0, 0}, 0.01, kMetric, true);
  krMeshArray hubs;
  hubs.AddMesh(*hub);
  krImpellerGeos geometry = job.GetImpellerGeos();
  geometry.SetHubSurfaces(hubs);
  job.SetImpellerGeos(geometry);
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  EXPECT_GT(MeasureCuts(positions), 200);
  // Measured against the hub handed in, since Distance would take the plain one that the job was
  // built with, which has no nut. Links are included, for these too have to go round it.
  const distTool::krDistToolMeshPoint distance({{0, hub.Get()}});
  double nearest = 1e308;
  for (const cutcheck::Position& position : positions)
    nearest = std::min(nearest, distance.GetDistance(position.tip + position.axis * kBallRadius));
  EXPECT_GT(nearest, kBallRadius - job.GetMachParam().GetCutTolerance());
}

// The tool can't get out of a tent over the wheel, and the host learns of it.
TEST(ImpellerJob, ReportsLinksThatHaveNoFreeWay) {
  for (const bool isClosed : {false, true}) {
    Job job(Wheel{.bladeCount = 1});
    LimitToOneCut(job);
    const double turn = 2 * mathdef::kPi / 3;
    // Three triangles, a third of a turn apart, meet in a tip at height 1000. At the foot each is
    // 500 from the axis and reaches 900 to both sides. Neighbours would just meet at 500 *
    // tan(60°), about 866, so they overlap and leave no slit for the tool.
    if (isClosed) AddClamp({0, 0, 1000}, {500, -900, -1000}, {500, 900, -1000}, job, {0, turn, 2 * turn});
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    // The cuts are made in both cases. Only the flag of the path and the report tell that links
    // collide, and without the tent both must stay clear, or hosts would be alarmed for nothing.
    EXPECT_LT(0, MeasureCuts(cutcheck::GetPositions(path)));
    EXPECT_EQ(isClosed, path.Collide());
    EXPECT_EQ(isClosed ? cadcam::krCNCMove::kColliding : 0, report.GetCollisionInfo());
  }
}

// All blades are alike but for what sticks out of one, or stands beside it.
TEST(ImpellerJob, SeesWhatOneOfManyAlikeBladesHas) {
  const auto setUp = [](Job& job) {
    job.GetMachParam().SetResearchProjectSettings(L"");
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(1);
  };
  krShapeDepot::krCollisionsReport report;
  Job plain;
  setUp(plain);
  auto positions = cutcheck::GetPositions(plain.CalcToolPath(report));
  // Has to come before the links are erased. Without them the end of one cut and the start of the
  // next would be neighbours, and the way between them would count as cut.
  const double length = MeasureCuts(positions);
  // Half way along a flank of the third blade to be cut.
  std::erase_if(positions, &cutcheck::Position::isLink);
  const auto& place = positions[positions.size() / 2];
  const Point center = place.tip + place.axis * kBallRadius;
  const auto blades = plain.wheel.MakeBlades();
  std::map<int, const Mesh*> meshes;
  for (const auto& blade : blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
  // Where the ball touches the blade in the plain job. Only blades are searched, so a hub that is
  // nearer can't be taken for the place.
  const Point contact = distTool::krDistToolMeshPoint(meshes).FindClosest(center).closest;
  // Half way between contact and centre is 1.5 inside the ball of radius 3. The plain path would
  // thus run right through this tip, and a job that copies the cuts of one blade to the others
  // without looking would do so again. The triangle stands on the blade with a foot that is 2
  // wide.
  const Point tip = (center + contact) / 2, side = cadcam::GetPerpendicular((center - contact).Normalized());

  for (const bool isClamp : {false, true}) {
    SCOPED_TRACE(isClamp);
    Job job;
    setUp(job);
    if (isClamp) {
      AddClamp(tip, contact + side, contact - side, job);
    } else {
      // The same triangle, this time as a further mesh among the blade surfaces. The blades come
      // from the first job's wheel, which is the same default wheel as this job's.
      cadcam::krTriangleCollector<double> triangles(1e-9);
      triangles.AddTriangle(tip, contact + side, contact - side);
      Mesh burr(kMetric);
      burr.Assign(triangles);
      krMeshArray surfaces;
      for (const auto& blade : blades) surfaces.AddMesh(*blade);
      surfaces.AddMesh(burr);
      krImpellerGeos geometry = job.GetImpellerGeos();
      geometry.SetBladeSurfaces(surfaces);
      job.SetImpellerGeos(geometry);
    }
    const auto found = cutcheck::GetPositions(job.CalcToolPath(report));
    double nearest = 1e308;
    for (size_t i = 1; i < found.size(); ++i) {
      const Point from = found[i - 1].tip + found[i - 1].axis * kBallRadius,
                  to = found[i].tip + found[i].axis * kBallRadius;
      for (double t = 0; t <= 1; t += 0.1)
        nearest = std::min(nearest, cadcam::Distance(from + (to - from) * t, tip));
    }
    EXPECT_GT(nearest, kBallRadius - job.GetMachParam().GetCutTolerance());
    // Keeping off by leaving out a whole blade would pass the check above. So the cuts may lose at
    // most a twentieth of their length and have to give way only round the obstacle.
    EXPECT_GT(MeasureCuts(found), 0.95 * length);
  }
}

// With few of its blades given, a wheel has channels of more than half a turn.
TEST(ImpellerJob, FinishesTheHubOfWideChannels) {
  using Direction = krImpellerCutParams::CutDirection;
  for (const auto direction :
       {Direction::CdZigStartFromTrailEdge, Direction::CdHelicalStartFromLeadingEdge}) {
    SCOPED_TRACE(static_cast<int>(direction));
    Job job(Wheel{.bladeCount = 1});
    kr5axParams& params = job.GetMachParam();
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(krImpellerPatternParams::Pattern::IpHubFinishing);
    impeller.GetCutParams().SetNoCutsPerSection(3);
    impeller.GetCutParams().SetCutDirection(direction);
    params.SetResearchProjectSettings(L"");
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    // The single channel goes from one side of the blade round to the other, and its three cuts
    // must lie in one pass for the helix as well as for the separate cuts. The check guards the
    // access to the first pass that follows.
    ASSERT_EQ(path.GetPassesCount(), 1);
    EXPECT_EQ(path.GetChildren().front()->GetChildren().size(), 3);
    const auto [onCuts, onLinks] = MeasureGouges(job, path);
    EXPECT_LT(std::max(onCuts, onLinks), params.GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), params.GetCutTolerance());
  }
}

// Layer by layer without a break.
TEST(ImpellerJob, FinishesABladeAlongAHelix) {
  using SubPattern = krImpellerPatternParams::SubPattern;
  const std::pair<SubPattern, const wchar_t*> cases[] = {
      {SubPattern::IspOffsetFromHub, L""},
      {SubPattern::IspOffsetFromHub, L"TiltLater=true"},
      {SubPattern::IspOffsetFromShroud, L""},
      {SubPattern::IspBlendBetwHubAndShroud, L"ContactBasedSlicing=true"},
  };
  for (const auto& [from, switches] : cases) {
    SCOPED_TRACE(std::to_string(static_cast<int>(from)) + misc::ToNarrowString(switches));
    Job job(Wheel{.bladeCount = 1});
    kr5axParams& params = job.GetMachParam();
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetSubPattern(from);
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(3);
    impeller.GetCutParams().SetCutDirection(krImpellerCutParams::CutDirection::CdHelicalStartFromLeadingEdge);
    params.SetResearchProjectSettings(switches);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    // Three layers that are cut one by one make a pass each. A single pass tells that they have
    // been joined, whether the helix starts from the hub, from the tips or blends between both.
    EXPECT_EQ(1, path.GetPassesCount());
    const auto [onCuts, onLinks] = MeasureGouges(job, path);
    EXPECT_LT(onCuts, params.GetCutTolerance());
    EXPECT_LT(onLinks, params.GetCutTolerance());
    EXPECT_LT(MeasureBodyGouge(path, Distance(job)), params.GetCutTolerance());
  }
}

// Unlike LimitToOneCut this leaves the switches and the number of cuts as they are. A test that
// doesn't set the switches itself goes on with those of Job's constructor.
void LimitLayers(Job& job, int count) {
  krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(count);
}

// Where fillets meet, cuts run round the whole wheel. One sector is smoothed and tilted for all.
TEST(ImpellerJob, CutsRoundAllBladesRepeatThemselves) {
  constexpr int kBlades = 13;
  Job job(Wheel{.bladeCount = kBlades, .fillet = 5});
  job.GetMachParam().SetResearchProjectSettings(L"");
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  EXPECT_LT(MeasureGouges(job, path).first, job.GetMachParam().GetCutTolerance());
  auto positions = cutcheck::GetPositions(path);
  std::erase_if(positions, &cutcheck::Position::isLink);
  std::vector<double> slopes;
  // Turning about the wheel's axis leaves the z part of a tool axis as it is. If one sector is
  // repeated for all 13 blades, the same value therefore comes once for each of them, and sorting
  // brings these together.
  for (const auto& position : positions) slopes.push_back(position.axis.z);
  std::ranges::sort(slopes);
  size_t single = 0;
  // Counts the values that differ from both neighbours by more than rounding does. Some may
  // remain, such as those near the start and end of a cut, but with sectors calculated one by one
  // nearly all would be single. The first and the last value have just one neighbour and are left
  // out.
  for (size_t i = 1; i + 1 < slopes.size(); ++i)
    single += slopes[i] - slopes[i - 1] > 1e-9 && slopes[i + 1] - slopes[i] > 1e-9;
  EXPECT_LT(single, 100);
}

// There is no helix round a blade whose edges aren't cut.
TEST(ImpellerJob, CutsEachSideOfABladeThatIsOpenAtItsEdges) {
  Job job(Wheel{.bladeCount = 1});
  LimitLayers(job, 3);
  job.GetMachParam().SetResearchProjectSettings(L"");
  krImpellerCutParams& cuts =
      job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
  cuts.SetBladeFinishingMode(krImpellerCutParams::BladeFinishingMode::BfmFullTrimTrailLeadEdge);
  cuts.SetCutDirection(krImpellerCutParams::CutDirection::CdHelicalStartFromLeadingEdge);
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  int count = 0;
  // Each step from a link to a cut starts a new cut. Three layers on two sides give 6, while the
  // helix that the parameters ask for would give 1. The first cut counts only because a link leads
  // to it.
  for (size_t i = 1; i < positions.size(); ++i) count += positions[i - 1].isLink && !positions[i].isLink;
  EXPECT_EQ(6, count);
}

// How far the flutes of a mill with a round corner stay off the wheel at each place of its cuts, negative
// where they cut in. From the start of the flutes on they may be a cone.
std::vector<double> MeasureGaps(const std::vector<cutcheck::Position>& positions, double corner, double taper,
                                const Distance& distance) {
  // Looking at one position in five keeps the time bearable, for with a corner of 1.2 each takes 9
  // heights with 90 directions, which is 810 searches for the nearest surface.
  constexpr int kEvery = 5;
  std::vector<double> gaps;
  for (size_t i = 0; i < positions.size(); i += kEvery) {
    const cutcheck::Position& position = positions[i];
    if (position.isLink) continue;
    const Point side = cadcam::GetPerpendicular(position.axis), other = position.axis.Cross(side);
    double nearest = 1e308;
    for (double height = corner; height < kMill.fluteLength - corner; height += 2) {
      // The mill is taken as a pile of rings of balls that have the corner's radius, so their
      // centres lie that much inside its surface. With a corner of 1.2 and a taper of 3 degrees
      // the centres start 1.8 from the axis, and 10 higher they are at 1.8 + 10 * tan(3°), about
      // 2.32. Taking the corner off the distance gives the gap at the surface.
      const double radius = kBallRadius - corner + (height - corner) * std::tan(taper * mathdef::kDegToRad);
      for (int k = 0; k < 90; ++k) {
        const double a = 2 * std::numbers::pi * k / 90;
        const Point out = (side * std::cos(a) + other * std::sin(a)) * radius;
        nearest = std::min(nearest, distance(position.tip + position.axis * height + out) - corner);
      }
    }
    gaps.push_back(nearest);
  }
  return gaps;
}

// Cuts are made for balls as wide as the tool, which is narrower where it leans off the blade.
TEST(ImpellerJob, FlatTipsTouchTheBladesThatTheyFinish) {
  using Direction = krImpellerCutParams::CutDirection;
  using SubPattern = krImpellerPatternParams::SubPattern;
  const struct {
    const char* name;
    double corner, taper, fillet;
    int bladeCount;
    Direction direction;
    SubPattern from = SubPattern::IspOffsetFromHub;
  } cases[] = {
      {"bull nose", 1.2, 0, 0, 5, Direction::CdZigStartFromLeadEdge},
      {"bull nose above fillets", 1.2, 0, 2.5, 5, Direction::CdZigStartFromLeadEdge},
      {"small corner", 0.3, 0, 0, 5, Direction::CdZigStartFromLeadEdge},
      {"cone", 1.2, 3, 0, 5, Direction::CdZigStartFromLeadEdge},
      {"helix", 1.2, 0, 0, 1, Direction::CdHelicalStartFromLeadingEdge},
      {"bull nose at the tips", 1.2, 0, 2.5, 5, Direction::CdZigStartFromLeadEdge,
       SubPattern::IspOffsetFromShroud},
      {"small corner at the tips", 0.3, 0, 0, 5, Direction::CdZigStartFromLeadEdge,
       SubPattern::IspOffsetFromShroud},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Job job(Wheel{.bladeCount = c.bladeCount, .fillet = c.fillet});
    if (c.taper > 0) {
      job.SetToolInfo(misc::MakeAutoPointer<cadcam::krTaperMill>(
          GetDimensions(kMill), cadcam::krTaperedTool::Taper{c.taper, c.corner}));
    } else {
      job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(kMill), c.corner));
    }
    // A helix leads from one layer to the next and so needs two. The other cases get a single
    // layer, and in either way there is one pass.
    LimitLayers(job, c.bladeCount == 1 ? 2 : 1);
    kr5axParams& params = job.GetMachParam();
    params.SetResearchProjectSettings(L"");
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetMachLayerDefParams().SetDistBetwLayers(2);
    impeller.GetCutParams().SetCutDirection(c.direction);
    impeller.GetPatternParams().SetSubPattern(c.from);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    EXPECT_EQ(path.GetPassesCount(), 1);
    std::vector<double> gaps = MeasureGaps(cutcheck::GetPositions(path), c.corner, c.taper, Distance(job));
    // Enough places must have been measured for the smallest and the largest gap to mean anything.
    // It also keeps the access to the first and last one valid.
    ASSERT_GT(gaps.size(), 30);
    std::ranges::sort(gaps);
    // Sorted, the first gap tells whether the mill cuts in anywhere, and the last whether it loses
    // touch anywhere. Both are needed: a path that stays well off the blades would pass the first
    // check alone.
    EXPECT_GT(gaps.front(), -params.GetCutTolerance());
    // At the tips the tool also rests on their faces, which the meshes lack.
    const bool isAtTips = c.from == SubPattern::IspOffsetFromShroud;
    EXPECT_LT(isAtTips ? gaps[gaps.size() * 3 / 4] : gaps.back(), 2 * params.GetCutTolerance());
  }
}

// Where the tool goes straight on, machines needn't slow down for a place at which it was checked.
TEST(ImpellerJob, PathsHaveNoNeedlessShortMoves) {
  const struct {
    const char* name;
    Wheel wheel;
    Pattern pattern;
    double corner;
  } cases[] = {
      {"round blades",
       {.bladeCount = 2, .thickness = 3.5, .twist = -0.4, .from = 2.6, .to = 77, .fillet = 1.2, .lean = 0.27},
       Pattern::IpBladeFinishing,
       kBallRadius},
      {"flat tips in fillets",
       {.bladeCount = 2,
        .thickness = 1.4,
        .twist = -0.55,
        .from = 5.4,
        .to = 84,
        .fillet = 1.4,
        .lean = 0.26},
       Pattern::IpBlendFinishing,
       2},
  };
  for (const auto& c : cases) {
    Job job(c.wheel);
    job.GetMachParam().SetResearchProjectSettings(L"");
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(c.pattern);
    // The other case keeps the ball mill from Job's constructor.
    if (c.corner < kBallRadius)
      job.SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(kMill), c.corner));
    impeller.GetBlendFinishParams().SetReferenceToolRadius(6);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(2.3);
    impeller.GetCutParams().SetCutsPerSectionMode(
        krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
    impeller.GetCutParams().SetStepover(2);
    krShapeDepot::krCollisionsReport report;
    const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
    int moves = 0, shortMoves = 0;
    for (size_t i = 1; i < positions.size(); ++i) {
      const double length = cadcam::Distance(positions[i - 1].tip, positions[i].tip);
      // Moves of no length are those where only the axis turns or a position is repeated; the tip
      // doesn't travel, so they're neither counted nor taken as short.
      if (positions[i - 1].isLink || positions[i].isLink || length == 0) continue;
      ++moves;
      shortMoves += length < 0.01;
    }
    EXPECT_GT(moves, 1000) << c.name;
    // A share, because the number of moves depends on the wheel. For 1001 moves the limit is just
    // above 2, so two short ones would still pass and three would not. The least number of moves
    // before it keeps the share from resting on a handful.
    EXPECT_LT(shortMoves, 0.002 * moves) << c.name;
  }
}

TEST(ImpellerJob, PointsLieNoFartherApartThanAsked) {
  constexpr double kDistance = 0.05;
  Job job({.bladeCount = 1});
  kr5axParams& params = job.GetMachParam();
  params.SetResearchProjectSettings(L"");
  params.SetDistanceFlag(true);
  params.SetDistance(kDistance);
  krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
  impeller.GetMachLayerDefParams().SetNoLayers(1);
  krShapeDepot::krCollisionsReport report;
  const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
  double longest = 0;
  for (size_t i = 1; i < positions.size(); ++i) {
    if (!positions[i - 1].isLink && !positions[i].isLink)
      longest = std::max(longest, cadcam::Distance(positions[i - 1].tip, positions[i].tip));
  }
  // The longest step must come near the asked 0.05 from both sides, between 0.025 and 0.055. The
  // lower limit shows that the distance really sets the spacing, instead of the points being much
  // denser for other reasons. The upper one has some room, as the tip travels a little farther
  // than the centre where the axis turns.
  EXPECT_GT(longest, 0.5 * kDistance);
  EXPECT_LE(longest, 1.1 * kDistance);  // it's kept by the ball's centre
}

// Lying along a blade that leans, the tip bridges the fillet, where no ridge between layers would be as high.
// One that is too narrow for the ball isn't this job's.
TEST(ImpellerJob, WarnsOfFilletsThatFlatTipsBridge) {
  // The radii are 3.24 and 2.1, one above and one below the ball's 3. In both cases more than 1 is
  // left in the fillet, but only for the wider one may the job warn.
  for (const double fillet : {1.08 * kBallRadius, 0.7 * kBallRadius}) {
    Job job({.bladeCount = 1,
             .thickness = 1.8,
             .twist = 0.31,
             .from = 6.4,
             .to = 78.5,
             .fillet = fillet,
             .lean = 0.23});
    job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
    kr5axParams& params = job.GetMachParam();
    params.SetResearchProjectSettings(L"");
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetSubPattern(krImpellerPatternParams::SubPattern::IspOffsetFromShroud);
    impeller.GetTiltParams().SetTiltStrategy(krImpellerTiltParams::TiltStrategy::TsSwarfBlades);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(2.8);
    const os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    // A corner of 0 stands for the flat tip of the end mill. The path is calculated within this
    // line, so the warnings counted next are those of this run.
    EXPECT_GT(MeasureLeftInFillet(job.wheel, job.CalcToolPath(report), 0), 1);
    EXPECT_EQ(warnings.texts.size(), fillet > kBallRadius ? 1 : 0) << fillet;
  }
}

// Below edges that the ball cuts into, a flat tip without a round corner passes a little farther off.
TEST(ImpellerJob, FlatTipsCutDeeperThanTheBladesWithoutAWarning) {
  constexpr double kDepth = 0.3;
  Job job(Wheel{.bladeCount = 2});
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(GetDimensions(kMill)));
  LimitLayers(job, 3);
  kr5axParams& params = job.GetMachParam();
  params.SetResearchProjectSettings(L"");
  krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
  impeller.GetMachLayerDefParams().SetDistBetwLayers(2);
  // Negative offsets move the finished surface into the blades and the hub, here by 0.3. The three
  // layers must all be cut and not be given up because the tip passes farther off than a ball
  // would.
  impeller.GetOffsetAndClearanceParams().SetBladeOffset(-kDepth);
  impeller.GetOffsetAndClearanceParams().SetHubOffset(-kDepth);
  os::test::Warnings warnings;
  krShapeDepot::krCollisionsReport report;
  EXPECT_EQ(job.CalcToolPath(report).GetPassesCount(), 3);
  // Comparing the texts themselves, and not their number, prints an unexpected warning when the
  // test fails.
  EXPECT_EQ(warnings.texts, std::vector<std::wstring>());
}

// The blades come without the faces at their tips, and are thicker than the ball.
TEST(ImpellerJob, BallsDontEnterOpenBlades) {
  constexpr double kRadius = 1;
  const Wheel wheel{.bladeCount = 2, .thickness = 6};
  Job job(wheel);
  LimitLayers(job, 3);
  // The radius shrinks to 1 while half of the blade's thickness is 3. So the ball would fit
  // between the two flanks, where no mesh at the tips would stop it.
  cadcam::krTypedRevolvedTool::Dimensions mill = GetDimensions(kMill);
  mill.diameter = 2 * kRadius;
  job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(mill));
  krShapeDepot::krCollisionsReport report;
  double deepest = -1e308;
  int above = 0;
  for (const auto& position : cutcheck::GetPositions(job.CalcToolPath(report))) {
    const Point center = position.tip + position.axis * kRadius;
    // Over the tips the ball may pass above a blade, so these places aren't measured. They're
    // counted, as a path that never gets there wouldn't show whether the ball drops into the
    // opening.
    if (Wheel::IsAboveTips(center)) {
      ++above;
      continue;
    }
    for (int blade = 0; blade < wheel.bladeCount; ++blade) {
      for (double degrees = wheel.from; degrees <= wheel.to; ++degrees) {
        // Samples the middle of each blade at every degree of its length and at several shares of
        // its height. A centre that is nearer to such a point than half the thickness lies between
        // the flanks, which makes the value positive. With a half of 3 and a distance of 4 it's
        // -1, as it should be.
        for (const double height : {0.2, 0.4, 0.6, 0.8, 0.9})
          deepest = std::max(deepest, wheel.thickness / 2 -
                                          cadcam::Distance(center, wheel.GetMiddle(blade, degrees, height)));
      }
    }
  }
  EXPECT_GT(above, 0);
  EXPECT_LT(deepest, 0);
}

// Hubs may be cut so deep that the ball's centre runs below their surface.
TEST(ImpellerJob, CutsHubsDeeperThanTheBallIsLarge) {
  using SubPattern = krImpellerPatternParams::SubPattern;
  constexpr double kDepth = 4;
  for (const SubPattern pattern : {SubPattern::IspOffsetFromHub, SubPattern::IspBlendBetwHubAndShroud}) {
    SCOPED_TRACE(static_cast<int>(pattern));
    Job job(Wheel{.bladeCount = 1});
    krImpellerParams& impeller = LimitToOneCut(job);
    impeller.GetPatternParams().SetSubPattern(pattern);
    impeller.GetOffsetAndClearanceParams().SetHubOffset(-kDepth);
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = job.CalcToolPath(report);
    ASSERT_EQ(1, path.GetPassesCount());
    for (const auto& position : cutcheck::GetPositions(path)) {
      if (position.isLink) continue;
      // The height of the ball's centre over the hub, negative below the surface. Its radius of 3
      // less a depth of 4 gives -1 on every cut. An unsigned distance would be 1 on either side
      // and couldn't tell a centre above the hub from one below.
      const double height = Wheel::GetWayFromHub(position.tip + position.axis * kBallRadius).first;
      ASSERT_NEAR(height, kBallRadius - kDepth, 0.02);
    }
  }
}

TEST(ImpellerJob, FinishesLeadingEdgesAlone) {
  Job job;
  LimitLayers(job, 2);
  job.GetMachParam().SetResearchProjectSettings(
      L"SideEntry=true\nCoverMinVMinU=1\nCoverMinVMaxU=2\nCoverMaxVMinU=1\nCoverMaxVMaxU=2");
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  ASSERT_EQ(2, path.GetPassesCount());
  for (const auto& position : cutcheck::GetPositions(path)) {
    if (position.isLink) continue;
    // The leading edges lie at the upper end of the blades. A cut that ran on along the flanks
    // towards the trailing edges would soon come below this height.
    ASSERT_GT(position.tip.z, 45);
  }
  EXPECT_LT(MeasureGouges(job, path).first, job.GetMachParam().GetCutTolerance());
}

TEST(ImpellerJob, TellsWhereTheToolTouches) {
  Job job;
  LimitLayers(job, 1);
  job.GetMachParam().SetResearchProjectSettings(L"ContactInfo=1");
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  const Distance distance(job);
  double worst = 0;
  int contacts = 0;
  for (const auto& pass : path.GetChildren()) {
    for (const auto& slice : pass->GetChildren()) {
      for (const auto& section : slice->GetChildren()) {
        if (section->GetKind() == cadcam::krTPSectionKind::Link) continue;
        for (const auto& move : *section) {
          // The contact is kept in the five-axis move itself, so the tree of passes, slices and
          // sections is walked down to its moves here. The cast is to a reference: a move of
          // another type throws and fails the test instead of being passed over.
          const Point contact = dynamic_cast<const cadcam::kr5axMove&>(*move).GetContactPoint();
          worst = std::max(worst, distance(contact));
          ++contacts;
        }
      }
    }
  }
  EXPECT_GT(contacts, 100);
  // A contact has to lie on the wheel, so its distance should be 0 but for the error of the
  // meshes. The centre or the tip given by mistake would be farther off at many places.
  EXPECT_LT(worst, 0.02);
}

TEST(ImpellerJob, ReportsProgressAndCanBeStoppedFromItsLayersToItsLinks) {
  using SubPattern = krImpellerPatternParams::SubPattern;
  const struct {
    const char* name;
    Pattern pattern;
    SubPattern subPattern;
    double longestStandstill;  // share of all questions
    int whilePlaced;           // questions for each cut
  } cases[] = {
      {"hub", Pattern::IpHubFinishing, SubPattern::IspOffsetFromHub, 0.7, 1},
      {"channels in arcs", Pattern::IpRoughing, SubPattern::IspOffsetFromHub, 0.5, 0},
      {"with the tool's side", Pattern::IpBladeFinishing, SubPattern::IspSwarf, 1, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Job job(Wheel{.bladeCount = 3});
    LimitLayers(job, 1);
    krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(c.pattern);
    impeller.GetPatternParams().SetSubPattern(c.subPattern);
    impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
    impeller.GetCutParams().SetNoCutsPerSection(3);
    impeller.GetCutParams().SetStepover(5);
    job.GetMachParam().SetResearchProjectSettings(L"");
    Watcher host;
    // Takes the place of the handler that Job's constructor has set. As stopAt keeps its default,
    // the job runs to its end, and how often it asks stands for how soon it could be stopped.
    job.SetUpdateHandler(host);
    krShapeDepot::krCollisionsReport report;
    const auto& cuts = job.CalcToolPath(report).GetChildren().front()->GetChildren();
    EXPECT_LT(host.largestJump, 30);
    // The limit is a share of all questions: for the hub, with 1000 of them, fewer than 700 may
    // come between two reports. A share of 1 still asks that they don't all fall into one gap.
    EXPECT_LT(host.longestStandstill, c.longestStandstill * host.questions);
    // Each cut must bring at least one question while it's placed, where the case asks for it, and
    // one while it's linked. So a host needn't wait for more than about a cut. A factor of 0 asks
    // for nothing.
    EXPECT_GE(host.whilePlaced, c.whilePlaced * cuts.size());
    EXPECT_GE(host.whileLinked, cuts.size());
  }
}

// They come from hidden bodies and empty files. What is left of a part or stock must be enough all the same.
TEST(ImpellerJob, LeavesOutEmptyMeshes) {
  const auto calculate = [](bool hasEmptyMeshes) {
    Job job(Wheel{.bladeCount = 2});
    LimitToOneCut(job);
    if (hasEmptyMeshes) {
      krMeshArray empty;
      empty.AddMesh(Mesh(kMetric));
      // Both lists start as copies of the one with the empty mesh, so it comes before the real
      // ones. Code that takes the first mesh as a sample, or counts meshes, is put to the test
      // that way. Shroud and check surfaces hold nothing but the empty mesh.
      krMeshArray blades = empty, hubs = empty;
      for (const auto& blade : job.wheel.MakeBlades()) blades.AddMesh(*blade);
      hubs.AddMesh(*job.hub);
      krImpellerGeos geometry;
      geometry.SetBladeSurfaces(blades);
      geometry.SetHubSurfaces(hubs);
      geometry.SetShroudSurfaces(empty);
      geometry.SetCheckSurfaces(empty);
      job.SetImpellerGeos(geometry);
      krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
      // With the check on, the empty check surfaces are really looked at. The plain job hasn't
      // been given this flag here, and yet both have to yield the same path.
      impeller.GetOffsetAndClearanceParams().SetGougeCheckFlg(true);
    }
    krShapeDepot::krCollisionsReport report;
    return cutcheck::GetPositions(job.CalcToolPath(report));
  };
  const auto expected = calculate(false), positions = calculate(true);
  ASSERT_EQ(positions.size(), expected.size());
  // The tips are compared exactly and not within a tolerance, for an empty mesh must not change
  // even the rounding. The sizes are compared first, since the loop reads both lists by one index.
  for (size_t i = 0; i < positions.size(); ++i) ASSERT_EQ(positions[i].tip, expected[i].tip) << i;
}

TEST(ImpellerJob, SaysWhatCannotBeMachined) {
  krMeshArray empty;
  empty.AddMesh(Mesh(kMetric));
  const struct {
    const char* name;
    std::function<void(Job&)> prepare;
    const wchar_t* reason;
  } cases[] = {
      {"nothing but empty blades",
       [&](Job& job) {
         krImpellerGeos geometry = job.GetImpellerGeos();
         geometry.SetBladeSurfaces(empty);
         job.SetImpellerGeos(geometry);
       },
       L"needs blade surfaces"},
      {"an empty stock", [&](Job& job) { job.SetStockDefinition(empty); }, L"stock of the impeller job"},
      // A slip of the decimal point. It would take all memory.
      {"a mill of 0.01 mm",
       [](Job& job) {
         cadcam::krTypedRevolvedTool::Dimensions mill = GetDimensions(kMill);
         mill.diameter = 0.01;
         job.SetToolInfo(misc::MakeAutoPointer<cadcam::krSpherMill>(mill));
       },
       L"tool is too small"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Job job;
    // The change comes after the job has been built in full, so each case spoils one thing in a
    // job that is otherwise valid. The reason found can then only come from that.
    c.prepare(job);
    krShapeDepot::krCollisionsReport report;
    try {
      job.CalcToolPath(report);
      // Reached only if the calculation doesn't throw. An exception with another text fails below
      // and prints its whole message, which includes the causes it was wrapped around.
      ADD_FAILURE();
    } catch (const misc::krException& failure) {
      EXPECT_NE(failure.GetMessageWithHistory().Wide().find(c.reason), std::wstring::npos)
          << misc::ToNarrowString(failure.GetMessageWithHistory());
    }
  }
}

struct CachedImpellerJob : misc::Settings {};

TEST_F(CachedImpellerJob, TiltsEqualCutsOnce) {
  // The cache is switched on and led to the fixture's folder before the first job is made. In this
  // way the first run finds no results from elsewhere that would spoil the expected action.
  misc::krWinRegParamStorage storage(L"KR", L"tpengine", L"Caching");
  storage.WriteInt(L"Enabled", 1);
  storage.WriteString(L"Path", os::FromNativePath(folder.native()));
  // In channels, stretches of several cuts are tilted once more where tools turn too sharply.
  for (const auto pattern : {Pattern::IpBladeFinishing, Pattern::IpRoughing}) {
    std::vector<cutcheck::Position> first;
    // Two equal jobs, one after the other. For each operation the first must report action 1 and
    // the second action 2. The next pattern starts with 1 again, so its results mustn't be mixed
    // up with those of the pattern before, although wheel and tool are the same.
    for (const int action : {1, 2}) {
      Job job(Wheel{.bladeCount = 2, .thickness = 3, .twist = -0.5, .from = 10, .to = 80, .lean = 0.4});
      LimitLayers(job, 1);
      job.GetMachParam().SetResearchProjectSettings(L"");
      krImpellerParams& impeller = job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
      impeller.GetPatternParams().SetPattern(pattern);
      impeller.GetPatternParams().SetRoughingType(krImpellerPatternParams::RoughingType::RtAdaptive);
      impeller.GetCutParams().SetStepover(3);
      krShapeDepot::krCollisionsReport report;
      const auto positions = cutcheck::GetPositions(job.CalcToolPath(report));
      EXPECT_FALSE(job.GetCachingInfo().empty());
      for (const krCachedOperationInfo& info : job.GetCachingInfo())
        EXPECT_EQ(static_cast<int>(info.GetCacheFileAction()), action);
      // The first run is what the second is compared with, down to the last bit of tip and axis: a
      // path from the cache must not differ from a calculated one. In the first run the comparison
      // is of the list with its own copy.
      if (action == 1) first = positions;
      ASSERT_EQ(positions.size(), first.size());
      for (size_t i = 0; i < positions.size(); ++i) {
        EXPECT_EQ(positions[i].tip, first[i].tip);
        EXPECT_EQ(positions[i].axis, first[i].axis);
      }
    }
  }
}

}  // namespace
