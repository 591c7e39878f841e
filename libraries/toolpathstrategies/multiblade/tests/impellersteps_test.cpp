// Whole jobs on wheels whose hubs have steps right beside the blades' edges.
#include <gtest/gtest.h>

#include "toolpathstrategies/multiblade/tests/impellerjob.h"

namespace {

using namespace impellerjob;

using Pattern = krImpellerPatternParams::Pattern;

// The first is how far a step stands out by default. The second is both the stepover that the job
// asks for and the limit by which CountUncutPlaces judges, so changing it moves the two together.
constexpr double kHigh = 4, kStepover = 3;

// The hub's profile with steps at its ends, less than the mill's diameter from the blades.
meshtools::krMeshPointer MakeSteppedHub(bool isAtTrailingEdge, bool isAtLeadingEdge, double high,
                                        double away) {
  std::vector<Wheel::PlanePoint> profile = Wheel().MakeProfile(Wheel::GetHub, 0, 90);
  // These have to be read before the steps go in: afterwards front() and back() are corners of a
  // step.
  const double rim = profile.front().x, top = profile.back().y, eye = profile.back().x;
  // With high 4 and away 0 the step goes from rim + 5 at height 4 in to the rim, then straight
  // down to 0, where the hub's own profile follows.
  if (isAtTrailingEdge)
    profile.insert(profile.begin(), {{rim + away + 5, high}, {rim + away, high}, {rim + away, 0}});
  // Here high counts outwards from the axis: a flat shoulder goes out from the profile's end, and
  // the shaft rises by 5 from its outer corner.
  if (isAtLeadingEdge) profile.insert(profile.end(), {{eye + high, top}, {eye + high, top + 5}});
  const double back = -8, bore = 8;
  // Both ends are read before anything is inserted, so the back reaches out as far as the flange,
  // if there is one, and the bore up to the shaft's end.
  profile.insert(profile.end(), {{bore, profile.back().y}, {bore, back}, {profile.front().x, back}});
  profile.push_back(profile.front());
  return meshtools::RevolveProfileAroundAxis(cadcam::kr2dPolyLine<double>(std::move(profile)), {0, 0, 1},
                                             {0, 0, 0}, 0.01, kMetric, true);
}

struct SteppedJob : Job {
  SteppedJob(Pattern pattern, bool isAtTrailingEdge, bool isAtLeadingEdge, double high = kHigh,
             double away = 0)
      : Job(Wheel{.bladeCount = 2}), body(MakeSteppedHub(isAtTrailingEdge, isAtLeadingEdge, high, away)) {
    krMeshArray hubs;
    hubs.AddMesh(*body);
    // Only the hub is replaced. The rest comes from Job's geometry, of which this is a copy that
    // has to be set again.
    krImpellerGeos geometry = GetImpellerGeos();
    geometry.SetHubSurfaces(hubs);
    SetImpellerGeos(geometry);
    GetMachParam().SetResearchProjectSettings(L"");
    krImpellerParams& impeller = GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(pattern);
    impeller.GetPatternParams().SetSubPattern(krImpellerPatternParams::SubPattern::IspOffsetFromHub);
    impeller.GetMachLayerDefParams().SetDistBetwLayers(3);
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    // One layer will do, since CountUncutPlaces looks only at places where the ball touches the
    // hub.
    impeller.GetMachLayerDefParams().SetNoLayers(1);
    krImpellerCutParams& cuts = impeller.GetCutParams();
    cuts.SetCutsPerSectionMode(krImpellerCutParams::CutsPerSectionMode::CpsMaximalStepover);
    cuts.SetStepover(kStepover);
  }

  const meshtools::krMeshPointer body;
};

// Places on the hub, from step to step, that the ball could touch and doesn't come near.
int CountUncutPlaces(const SteppedJob& job, const cadcam::krToolPath& path) {
  // The hub has number 0, so the map's size is the next free number: the two blades get 1 and 2.
  // The map holds bare pointers, so blades has to live as long as distance is used.
  std::map<int, const Mesh*> meshes{{0, job.body.Get()}};
  const auto blades = job.wheel.MakeBlades();
  for (const auto& blade : blades) meshes[static_cast<int>(meshes.size())] = blade.Get();
  const distTool::krDistToolMeshPoint distance(meshes);
  const auto positions = cutcheck::GetPositions(path);
  int uncut = 0;
  for (double degrees = 1; degrees < 90; degrees += 8) {
    const auto hub = Wheel::GetHub(degrees), along = (hub - Wheel::GetHub(degrees - 0.01)).Normalized();
    const double r = hub.x + along.y * kBallRadius, z = hub.y - along.x * kBallRadius;
    // On a ring the places are about 3 apart whatever its radius, so wide rings get more of them.
    for (double angle = 0; angle < 2 * std::numbers::pi; angle += 3 / r) {
      const Point center(r * std::cos(angle), r * std::sin(angle), z);
      // A step or a blade is in the way there. The small margin keeps places on the faceted hub
      // itself, to which the distance may come out a little less than the radius.
      if (distance.GetDistance(center) < kBallRadius - 0.05) continue;
      bool isCut = false;
      for (size_t i = 1; i < positions.size() && !isCut; ++i) {
        if (positions[i].isLink || positions[i - 1].isLink) continue;
        const Point from = positions[i - 1].tip + positions[i - 1].axis * kBallRadius;
        const Point way = positions[i].tip + positions[i].axis * kBallRadius - from;
        // This leads to the nearest point of the straight way between two centers. Equal centers
        // would make it 0 / 0, hence the lower bound of the divisor.
        const double share =
            std::clamp((center - from).Dot(way) / std::max(way.SquaredLength(), 1e-12), 0.0, 1.0);
        isCut = (from + way * share - center).Length() < kStepover;
      }
      uncut += !isCut;
    }
  }
  return uncut;
}

// Nothing is missing there: the steps are the part itself.
TEST(ImpellerSteps, ChannelsAreCutUpToStepsBesideTheBlades) {
  const struct {
    const char* name;
    Pattern pattern;
    bool isAtTrailingEdge, isAtLeadingEdge;
  } cases[] = {{"roughing beside a flange behind the blades", Pattern::IpRoughing, true, false},
               {"roughing beside a shaft in front of them", Pattern::IpRoughing, false, true},
               {"roughing between the two", Pattern::IpRoughing, true, true},
               {"finishing the hub between them", Pattern::IpHubFinishing, true, true}};
  for (const auto& [name, pattern, isAtTrailingEdge, isAtLeadingEdge] : cases) {
    SCOPED_TRACE(name);
    SteppedJob job(pattern, isAtTrailingEdge, isAtLeadingEdge);
    const os::test::Warnings warnings;
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath path = job.CalcToolPath(report);
    EXPECT_EQ(CountUncutPlaces(job, path), 0);
    EXPECT_EQ(warnings.texts, std::vector<std::wstring>());
    const distTool::krDistToolMeshPoint distance({{0, job.body.Get()}});
    double nearest = 1e308;
    // Links count here too, so the ball has to keep off the hub on its way between cuts as well.
    for (const cutcheck::Position& position : cutcheck::GetPositions(path))
      nearest = std::min(nearest, distance.GetDistance(position.tip + position.axis * kBallRadius));
    EXPECT_GT(nearest, kBallRadius - 1.5 * job.GetMachParam().GetCutTolerance());
  }
}

// Where the tool has come down in rapid motion. Cuts begin at the trailing edge.
std::vector<cadcam::krCNCMove> FindStartsOfFeed(SteppedJob& job) {
  krImpellerCutParams& cuts =
      job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams().GetCutParams();
  cuts.SetStepover(4 * kStepover);
  cuts.SetCutDirection(krImpellerCutParams::CutDirection::CdZigStartFromTrailEdge);
  krShapeDepot::krCollisionsReport report;
  std::vector<cadcam::krCNCMove> starts;
  // It is carried over from section to section, so a cut whose rapid approach lies in another
  // section, slice or pass is found as well.
  const cadcam::krCNCMove* last = nullptr;
  const cadcam::krToolPath path = job.CalcToolPath(report);
  for (const auto& pass : path.GetChildren()) {
    for (const auto& slice : pass->GetChildren()) {
      for (const auto& section : slice->GetChildren()) {
        for (const auto& move : *section) {
          if (last && last->GetMoveBoolean() && !move->GetMoveBoolean()) starts.push_back(*last);
          last = &*move;
        }
      }
    }
  }
  return starts;
}

// Beside a step a larger mill has ended its cuts earlier, and left a corner.
TEST(ImpellerSteps, ToolsFeedFromTheTipsOnBesideStepsOnly) {
  for (const bool beginsBesideStep : {true, false}) {
    SCOPED_TRACE(beginsBesideStep);
    SteppedJob job(Pattern::IpHubFinishing, beginsBesideStep, !beginsBesideStep);
    const auto starts = FindStartsOfFeed(job);
    const auto fromTips = std::ranges::count_if(
        starts, [](const cadcam::krCNCMove& start) { return Wheel::IsAboveTips(start.GetPosition()); });
    EXPECT_FALSE(starts.empty());
    // Cuts begin at the trailing edge, so a step there makes all of them start above the tips, and
    // a step at the other end none.
    EXPECT_EQ(fromTips, beginsBesideStep ? std::ssize(starts) : 0);
  }
}

// The corner is as high as the step, and wider than a smaller mill that the step doesn't stop.
TEST(ImpellerSteps, ToolsComeDownAwayFromStepsThatAreHigherThanTheBlades) {
  const std::pair<Pattern, double> cases[] = {{Pattern::IpHubFinishing, 0},
                                              {Pattern::IpBladeFinishing, 2 * kBallRadius}};
  for (const auto& [pattern, away] : cases) {
    SCOPED_TRACE(away);
    SteppedJob job(pattern, true, false, 2 * Wheel::GetTip(0).y, away);
    const distTool::krDistToolMeshPoint distance({{0, job.body.Get()}});
    const auto starts = FindStartsOfFeed(job);
    EXPECT_FALSE(starts.empty());
    for (const cadcam::krCNCMove& start : starts) {
      const Point center = start.GetPosition() + Point(start.GetToolOrientation()) * kBallRadius;
      // Touching would be one radius, so this leaves at least 0.4 of it as room between ball and
      // step.
      EXPECT_GT(distance.GetDistance(center), 1.4 * kBallRadius);
      EXPECT_TRUE(Wheel::IsAboveTips(start.GetPosition()));
    }
  }
}

}  // namespace
