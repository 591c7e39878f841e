// Whole jobs for hubs with rims, steps and marks: tools pass over what is too low to stay away from.
#include <functional>

#include "meshtools/silhouettes/tests/testwheel.h"
#include "toolpathstrategies/multiblade/tests/impellerjob.h"

namespace {

using namespace impellerjob;

using Pattern = krImpellerPatternParams::Pattern;
using Type = krImpellerPatternParams::RoughingType;
using Height = std::function<double(double degrees, double angle)>;  // above the hub's profile

// A whole body with its back and its bore. The profile goes on beyond both ends of the blades.
meshtools::krMeshPointer MakeBody(const Height& getHeight) {
  // Rows lie a quarter of a degree apart: 104 degrees give 417 rows, so heights that depend on
  // whole or quarter degrees hit a row exactly.
  constexpr int kFirst = -8, kLast = 96, kSteps = 4, kAround = 180;
  constexpr uint32_t kRows = (kLast - kFirst) * kSteps + 1;
  // The tangent comes from two hub points 0.02 degrees apart. Turned by a right angle it points
  // out of the hub, and the height is measured along it, not along the radius.
  const auto getPlace = [](double degrees, double height) {
    const Wheel::PlanePoint along = Wheel::GetHub(degrees + 0.01) - Wheel::GetHub(degrees - 0.01);
    return Wheel::GetHub(degrees) + Wheel::PlanePoint(along.y, -along.x).Normalized() * height;
  };
  // These four rows close the section: along the bore at radius 8, down to the back at -10, out
  // below the rim, and up to the first profile point. That last one has height 0, so a height
  // function has to be 0 at kFirst, or the ends don't meet.
  const Wheel::PlanePoint rest[] = {
      {8, Wheel::GetHub(kLast).y}, {8, -10}, {Wheel::GetHub(kFirst).x, -10}, getPlace(kFirst, 0)};
  return meshtools::test::MakeGrid(kRows + 4, kAround, true, [&](uint32_t i, uint32_t j) {
    const double degrees = kFirst + i / double{kSteps}, angle = 2 * std::numbers::pi * j / kAround;
    const auto p = i < kRows ? getPlace(degrees, getHeight(degrees, angle)) : rest[i - kRows];
    return Point(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
  });
}

// How deep the mill cuts into these points.
double MeasureDepth(const cadcam::krToolPath& path, const std::vector<Point>& points, double corner) {
  // The mill is a flat of radius kBallRadius - corner with a rounded rim. Beside the flat and
  // below the corner's centre the distance to that centre counts: with corner 1, a point 0.5 up
  // and 0.5 beyond the flat is 1 - 0.707 = 0.293 deep. Elsewhere the nearer of bottom and side
  // counts. Points outside leave the result at 0.
  double deepest = 0;
  for (const auto& position : cutcheck::GetPositions(path)) {
    for (const Point& point : points) {
      const Point way = point - position.tip;
      const double height = way.Dot(position.axis);
      // No point is deeper than it is high above the tip, so one below the deepest so far can't
      // change the result.
      if (height < deepest || height > kMill.fluteLength) continue;
      const double aside = way.Cross(position.axis).Length() - (kBallRadius - corner);
      const double depth = height < corner && aside > 0 ? corner - std::hypot(aside, corner - height)
                                                        : std::min(height, corner - aside);
      deepest = std::max(deepest, depth);
    }
  }
  return deepest;
}

struct RimsJob : Job {
  RimsJob(int bladeCount, Pattern pattern, const Height& height, double corner = kBallRadius)
      : Job(Wheel{.bladeCount = bladeCount}), body(MakeBody(height)), millCorner(corner) {
    // Only the hub is replaced. The blades that Job has generated stay, and rise from the new
    // body.
    krMeshArray hubs;
    hubs.AddMesh(*body);
    krImpellerGeos geometry = GetImpellerGeos();
    geometry.SetHubSurfaces(hubs);
    SetImpellerGeos(geometry);
    if (corner < kBallRadius)
      SetToolInfo(misc::MakeAutoPointer<cadcam::krBullMill>(GetDimensions(kMill), corner));
    GetMachParam().SetResearchProjectSettings(L"");
    krImpellerParams& impeller = GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(pattern);
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    impeller.GetMachLayerDefParams().SetNoLayers(1);
    impeller.GetCutParams().SetNoCutsPerSection(2);
  }

  // How deep the mill cuts into what stands higher than this above the hub's profile.
  double MeasureDepthAbove(double height) {
    // Only the mesh's own corners are measured, so what is looked for has to lie on rows of the
    // grid.
    std::vector<Point> high;
    for (const Point& point : body->GetPoints()) {
      if (Wheel::GetWayFromHub(point).first > height) high.push_back(point);
    }
    // Without points, or without passes below, the depth would be 0 and the tests would pass for
    // nothing.
    EXPECT_FALSE(high.empty());
    krShapeDepot::krCollisionsReport report;
    const cadcam::krToolPath& path = CalcToolPath(report);
    EXPECT_GT(path.GetPassesCount(), 0);
    return MeasureDepth(path, high, millCorner);
  }

  const meshtools::krMeshPointer body;
  const double millCorner;
};

TEST(ImpellerRims, ToolsPassOverWhatStandsOutOfTheHubALittle) {
  // Every height here is 0 or 0.76, so the limit of 0.9 * 0.76 = 0.684 picks the raised rows
  // alone. Each lip is one row, 28 or 384, as -8 + 28 / 4 = -1 and -8 + 384 / 4 = 88.
  constexpr double kHigh = 0.76;
  const Height step = [](double degrees, double) { return degrees > 90 ? kHigh : 0; },
               lips = [](double degrees, double) { return degrees == -1 || degrees == 88 ? kHigh : 0; },
               bosses =
                   [](double degrees, double angle) {
                     // The bosses begin at 0, 1.5, 3, 4.5 and 6 radians. The last one runs over
                     // the full turn into the first, which makes four.
                     return degrees > 87 && degrees < 91 && std::fmod(angle, 1.5) < 0.3 ? kHigh : 0;
                   },
               boss = [](double degrees, double angle) {
                 return degrees > 86 && degrees < 91 && std::abs(angle - 3) < 0.5 ? kHigh : 0;
               };
  const struct {
    const char* name;
    int blades;
    Pattern pattern;
    Height height;
    double corner = kBallRadius;  // of the mill
    Type type = Type::RtFlowline;
  } cases[] = {{"finished blades behind sealing lips", 1, Pattern::IpBladeFinishing, lips},
               {"a finished hub with sealing lips", 2, Pattern::IpHubFinishing, lips},
               {"a finished hub with a step", 2, Pattern::IpHubFinishing, step, 1},
               {"channels behind a step", 2, Pattern::IpRoughing, step, 1},
               {"channels of which some have a boss", 3, Pattern::IpRoughing, bosses, 1},
               {"adaptive paths in channels of which one has a boss", 5, Pattern::IpRoughing, boss, 1,
                Type::RtAdaptive}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    RimsJob job(c.blades, c.pattern, c.height, c.corner);
    job.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams().GetPatternParams().SetRoughingType(
        c.type);
    // It has to stand before the calculation, which MeasureDepthAbove starts.
    const os::test::Warnings warnings;
    EXPECT_LT(job.MeasureDepthAbove(0.9 * kHigh), 1.5 * job.GetMachParam().GetCutTolerance());
    EXPECT_EQ(warnings.texts, std::vector<std::wstring>());
  }
}

// Without sharp edges they are one surface with the floor.
TEST(ImpellerRims, MarksAndBalancingCutsMayLieBetweenTheBlades) {
  for (const double height : {1.5, -1.5}) {
    SCOPED_TRACE(height);
    RimsJob job(2, Pattern::IpHubFinishing, [height](double degrees, double angle) {
      // The height grows from the mark's border inwards and is full where this reaches 3: at 48 of
      // 51 degrees along the hub, and 0.05 radians from its sides.
      const double inside = std::min(6 - std::abs(degrees - 45), 60 * (0.15 - std::abs(angle - 2)));
      return height * std::clamp(inside / 3, 0.0, 1.0);
    });
    // For a cut the hub around it is measured: -0.1 leaves out the sunken points, but takes in
    // those at height 0.
    EXPECT_LT(job.MeasureDepthAbove(height > 0 ? 0.9 * height : -0.1),
              1.5 * job.GetMachParam().GetCutTolerance());
  }
}

// The boss is one surface with the floor, whose profile has corners there.
TEST(ImpellerRims, ABossMayLieBehindTheBladesAndACollarInFrontOfThem) {
  constexpr double kBoss = 0.6, kCollar = 8;
  RimsJob job(2, Pattern::IpHubFinishing, [](double degrees, double angle) {
    // Divided by 0.25 this is full one row inside the border, so along the hub the boss rises
    // within a quarter of a degree.
    const double inside = std::min(2 - std::abs(degrees + 4), 60 * (0.15 - std::abs(angle - 2)));
    return degrees > 92 ? kCollar : kBoss * std::clamp(inside / 0.25, 0.0, 1.0);
  });
  EXPECT_LT(job.MeasureDepthAbove(0.9 * kBoss), 1.5 * job.GetMachParam().GetCutTolerance());
}

}  // namespace
