// A shaft with two bosses, from its mesh to the cuts of each layer.
#include "toolpathstrategies/rotary/slicebodies.h"

#include <gtest/gtest.h>

#include <array>
#include <ctime>
#include <functional>
#include <numbers>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "toolpathstrategies/rotary/createcutsforradius.h"
#include "toolpathstrategies/rotary/tests/bossedshaft.h"
#include "toolpathstrategies/rotary/wrappedcontours.h"

namespace {

using namespace kr::Rotary;
using Point3d = cadcam::krTPoint3d<double>;

double GetCutLength(const StockAndPartSlices& slices, const rotary::krRotaryConfig& config) {
  rotary::Logger logger("");
  rotary::DebugHelper debug(&config);
  double length = 0;
  for (const auto& pocket : CreateCutsForRadius(slices, {}, config, logger, debug, "").cuts) {
    for (const auto& region : pocket) {
      for (const CutWithLeads& cut : region) {
        length += Geometry::GetLength(Geometry::PolylineToSegments(cut.cut.points), slices.part.GetRadius());
      }
    }
  }
  return length;
}

TEST(SliceBodies, FindsBossesAtEachLayer) {
  for (const double turned : {0.0, 60.0}) {
    const BossedShaft job(turned);
    const rotary::krRotaryConfig config = job.Read();
    const auto slices = CreateStockAndPartSlices(config, {{0, 22.5}, {0, 20}}, {});
    ASSERT_EQ(slices.size(), 2);
    for (size_t i = 0; i < 2; ++i) {
      const SlicerResult& part = slices[i].part;
      const double radius = part.GetRadius();
      // From x = 27 to 53, and beside the walls.
      const struct {
        double degrees, x;
        bool isFree;
      } cases[] = {{0, 40, false},     {120, 40, false}, {120, 26.9, true}, {120, 27.1, false},
                   {120, 52.9, false}, {0, 53.1, true},  {60, 40, true},    {26, 40, false},
                   {30, 40, true},     {-30, 40, true}};
      for (const auto& c : cases) {
        EXPECT_EQ(part.IsInside({(c.degrees + turned) * mathdef::kDegToRad * radius, c.x}), c.isFree)
            << radius << ": " << c.degrees << " " << c.x;
      }
      ASSERT_TRUE(slices[i].stock.has_value());
      EXPECT_TRUE(slices[i].stock->IsInside({radius, 82.9}));
      EXPECT_FALSE(slices[i].stock->IsInside({radius, 83.1}));
    }
    EXPECT_NEAR(GetCutLength(slices[0], config), 4710, 47);
    EXPECT_NEAR(GetCutLength(slices[1], config), 4160, 42);
  }
}

// A casting whose surface rises and falls by half a millimetre everywhere.
misc::krAutoPointer<cadcam::krTMesh<double>> MakeRoughStock(double radius) {
  cadcam::kr2dPolyLine<double> profile;
  for (int x = 0; x <= 80; x += 2) profile.AddPoint(x, radius);
  const auto smooth = shaft::Revolve(profile, 0.04);
  std::vector<Point3d> points = smooth->GetPoints();
  for (size_t i = 0; i < points.size(); ++i) {
    const double share = 1 + 0.5 / radius * std::sin(static_cast<double>(i * i));
    points[i] = {points[i].x, share * points[i].y, share * points[i].z};
  }
  return misc::MakeAutoPointer<cadcam::krTMesh<double>>(std::move(points), smooth->GetTriangles(),
                                                        smooth->GetUnits());
}

// Far from them a rough stock has far more outlines than the part, and nothing is cut there.
TEST(SliceBodies, FinishesWallsAsIfAllOfTheStockWereKnown) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.stockMesh = MakeRoughStock(22);
  config.cutTolerance = 0.05;
  config.finishing = true;
  const auto slice = [&](bool allOffsets) {
    config.allOffsets = allOffsets;
    return CreateStockAndPartSlices(config, {{0, 22.2}, {0, 21.8}}, {});
  };
  const auto whole = slice(true), nearWalls = slice(false);
  const auto countSegments = [](const SlicerResult& stock) {
    size_t count = 0;
    for (const SegmentVec& loop : stock.GetLoops()) count += loop.size();
    return count;
  };
  for (size_t i = 0; i < whole.size(); ++i) {
    EXPECT_GT(GetCutLength(whole[i], config), 10);
    EXPECT_EQ(GetCutLength(nearWalls[i], config), GetCutLength(whole[i], config));
    EXPECT_LT(3 * countSegments(*nearWalls[i].stock), 2 * countSegments(*whole[i].stock));
  }
}

// Facets make waves where a slope meets the layer. They are no pockets.
TEST(SliceBodies, FindsOneOutlineOnSlopesOfFacets) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  for (const double tolerance : {0.0134, 0.0034}) {
    config.partMesh = shaft::Revolve({{0, 8}, {80, 22}}, tolerance);
    const auto slices = CreateStockAndPartSlices(config, {{0, 18}, {0, 13}}, {});
    for (const StockAndPartSlices& slice : slices) {
      const SlicerResult& part = slice.part;
      // Where the slope begins, where the shaft ends, and the ends of the band.
      EXPECT_EQ(part.GetLoops().size(), 4) << tolerance << " " << part.GetRadius();
      const double start = (part.GetRadius() - 8) * 80 / 14 - 3;
      EXPECT_TRUE(part.IsInside({1, start - 0.15}));
      EXPECT_FALSE(part.IsInside({1, start + 0.15}));
    }
  }
}

// What a lathe has left is hardly a taper, and neither are some journals. Where such a face passes a layer,
// the mill meets the edges of its facets a little before their middles: an outline of a thousand teeth.
TEST(SliceBodies, FindsOneOutlineOnNearlyRoundFaces) {
  constexpr double kLength = 20, kRise = 0.004;  // from the layer to either end
  const C5AxisTool ball{misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krTypedRevolvedTool::Dimensions{
      BossedShaft::kMetric, 6, 20, 40, cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric),
      cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric)})};
  const struct {
    bool isPart;
    const char* switches;
    bool hasBall = false;
  } cases[] = {{false, ""}, {true, ""}, {true, "", true}, {true, "coneAngle=1"}, {true, "offAxisOffset=1"}};
  for (const auto& [isPart, switches, hasBall] : cases) {
    SCOPED_TRACE(testing::Message() << (isPart ? "part " : "stock ") << switches << (hasBall ? "ball" : ""));
    BossedShaft job;
    job.params.SetResearchProjectSettings(misc::krstring(switches));
    rotary::krRotaryConfig config = job.Read(hasBall ? ball : job.axisTool);
    config.useStock = !isPart;
    config.stockTolerance = config.cutTolerance;
    const double layer = 20 / std::cos(config.coneAngle), slope = std::tan(config.coneAngle);
    (isPart ? config.partMesh : config.stockMesh) =
        shaft::Revolve({{0, layer - kRise}, {kLength, layer + slope * kLength + kRise}}, 0.005);
    const StockAndPartSlices slices = CreateStockAndPartSlices(config, {{0, 20}}, {})[0];
    const SlicerResult& body = isPart ? slices.part : *slices.stock;
    size_t segments = 0;
    for (const SegmentVec& loop : body.GetLoops()) segments += loop.size();
    EXPECT_LT(segments, hasBall ? 500 : 100);
    for (const double angle : {0.1, 2.0, 5.0}) {
      EXPECT_EQ(body.IsInside({angle * 20, 0.1 * kLength}), isPart);
      EXPECT_EQ(body.IsInside({angle * 20, 0.9 * kLength}), !isPart);
    }
  }
}

// Far out, too, where only holders get: their flat undersides may just touch a round face.
TEST(SliceBodies, FindsOneOutlineWhereHoldersGrazeRoundFaces) {
  constexpr double kLayer = 12, kShoulder = 20, kStickout = 50, kHolderRadius = 15;
  BossedShaft job;
  job.params.SetResearchProjectSettings(L"");
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  config.radialLimitApplied = true;
  for (const double rise : {-0.002, 0.002, 0.004}) {
    SCOPED_TRACE(rise);
    const double flange = kLayer + kStickout + rise;
    config.partMesh = shaft::Revolve({{0, 10}, {kShoulder, 10}, {kShoulder, flange}, {60, flange}}, 0.01);
    const SlicerResult part = CreateStockAndPartSlices(config, {{0, kLayer}}, {})[0].part;
    size_t segments = 0;
    for (const SegmentVec& loop : part.GetLoops()) segments += loop.size();
    EXPECT_LT(segments, 100);
    const double free = kShoulder - (rise > 0 ? kHolderRadius : config.toolRadius);
    for (const double angle : {0.1, 2.0, 5.0}) {
      EXPECT_TRUE(part.IsInside({angle * kLayer, free - 0.1}));
      EXPECT_FALSE(part.IsInside({angle * kLayer, free + 0.1}));
    }
  }
}

// What hardly stands out of a layer is met on a short way round the part only, however wide the mill is.
// That's so on thicker shafts, too, where the layer is mapped in finer steps, and beside a collar that is
// solid on the layer above.
TEST(SliceBodies, FindsLowBumps) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  constexpr double kLayer = 20, kTop = kLayer + 0.02, kPlace = 40;
  for (const double collar : {19, 25}) {
    const auto bar = shaft::Revolve({{0, 19}, {60, 19}, {60, collar}, {80, collar}}, 0.01);
    for (int degrees = 1; degrees < 360; degrees += 23) {
      const double angle = degrees * mathdef::kDegToRad;
      const Point3d out(0, std::cos(angle), std::sin(angle));
      const auto shaft = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*bar);
      std::vector<Point3d> needle;
      for (const auto& [x, radius] : {std::pair(-0.1, 18.0), {0.1, 18.0}, {0.0, kTop}})
        needle.push_back(Point3d(kPlace + x, 0, 0) + out * radius);
      shaft->Append({std::move(needle), {{0, 1, 2}}, BossedShaft::kMetric});
      config.partMesh = shaft;
      const auto slices = CreateStockAndPartSlices(config, {{0, 22}, {0, kLayer}}, {});
      for (const auto& [aside, isFree] :
           {std::pair(-3.1, true), {-2.9, false}, {0.1, false}, {2.9, false}, {3.1, true}})
        EXPECT_EQ(slices[1].part.IsInside({angle * kLayer, kPlace + aside}), isFree)
            << collar << " " << degrees << " " << aside;
    }
  }
}

// A groove that the mill just fits, beside a wider one that isn't as deep. Its walls may lean back, and its
// layers may be cones.
TEST(SliceBodies, FindsGroovesHardlyWiderThanTheMill) {
  constexpr double kLayer = 7;
  const C5AxisTool ball{misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krTypedRevolvedTool::Dimensions{
      BossedShaft::kMetric, 6, 20, 40, cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric),
      cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric)})};
  const struct {
    double draft, degrees;
    bool hasBall;
  } cases[] = {{0, 0, false}, {0.3, 0, false}, {0.3, 0, true}, {0, 5, false}, {0.1, -5, false}};
  for (const auto& [draft, degrees, hasBall] : cases) {
    BossedShaft job;
    job.params.SetResearchProjectSettings(L"coneAngle=" + misc::krstring(std::to_wstring(degrees)));
    rotary::krRotaryConfig config = job.Read(hasBall ? ball : job.axisTool);
    config.useStock = false;
    // A ball touches walls that lean back above its tip.
    const double width = 2 * config.toolRadius * (hasBall ? std::hypot(1, draft) - draft : 1);
    const double sine = std::sin(config.coneAngle), cosine = std::cos(config.coneAngle);
    for (const double play : {0.02, 0.2}) {
      for (const double start : {30.0, 30.17}) {
        SCOPED_TRACE(testing::Message()
                     << draft << " " << degrees << " " << hasBall << " " << play << " " << start);
        const double end = start + width + play;
        // Along the layers and across them.
        const auto lean = [=, draft = draft](double from, double side, double height) {
          return cadcam::krTPoint2d<double>(from + side * draft * (height - kLayer), height);
        };
        std::vector<cadcam::krTPoint2d<double>> profile{
            {0, 14},         lean(start, -1, 14), lean(start, -1, 6), lean(end, 1, 6),
            lean(end, 1, 9), {end + 15, 9},       {end + 15, 14},     {80, 14}};
        for (auto& p : profile) p = {p.x * cosine - p.y * sine, p.x * sine + p.y * cosine};
        config.partMesh = shaft::Revolve(cadcam::kr2dPolyLine<double>(profile));
        const auto slices = CreateStockAndPartSlices(config, {{0, kLayer}}, {});
        for (const double side : {-1.0, 1.0}) {
          const auto isFree = [&](double aside) {
            const double along = (start + end) / 2 + side * aside;
            return slices[0].part.IsInside({1, along * cosine - kLayer * sine});
          };
          EXPECT_TRUE(isFree(play / 2 - 0.01));
          EXPECT_FALSE(isFree(play / 2 + 0.01));
        }
      }
    }
  }
}

// All round and on all layers; beside a wall that leans back down to the last one where the mill fits.
TEST(SliceBodies, FindsGroovesAsWideAsTheMill) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  constexpr double kLayer = 9;
  for (const double start : {30.0, 30.17}) {
    for (const double play : {-0.01, 0.0, 0.001, 0.003}) {
      for (const bool leansBack : {false, true}) {
        SCOPED_TRACE(testing::Message() << play << " at " << start << (leansBack ? ", leaning" : ""));
        const double end = start + 2 * config.toolRadius + play, lean = leansBack ? 1 : 0;
        config.partMesh = shaft::Revolve(
            {{0, 14}, {start, 14}, {start, 6}, {end - 3 * lean, 6}, {end + 5 * lean, 14}, {80, 14}}, 0.01);
        const double deeper = kLayer - 1;
        for (const auto& slice : CreateStockAndPartSlices(config, {{0, kLayer}, {0, deeper}}, {})) {
          const double radius = slice.part.GetRadius();
          const bool fits = play >= 0 && !(leansBack && radius == deeper);
          for (double angle = 0.1; angle < 6; angle += 0.37)
            EXPECT_EQ(slice.part.IsInside({angle * radius, (start + end) / 2}), fits) << radius;
        }
      }
    }
  }
}

// On a layer below its middle such a groove looks wider than the mill, and facets stand in the way on its
// floor.
TEST(SliceBodies, FindsGroovesWithTheRadiusOfABall) {
  constexpr double kFloor = 8, kRadius = 3;
  const BossedShaft job;
  for (const double thinner : {0.0, 0.02, 0.05, 0.3}) {
    const C5AxisTool ball{misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krTypedRevolvedTool::Dimensions{
        BossedShaft::kMetric, 2 * (kRadius - thinner), 20, 40,
        cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric),
        cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric)})};
    rotary::krRotaryConfig config = job.Read(ball);
    config.useStock = false;
    for (const double middle : {30.0, 30.17}) {
      cadcam::kr2dPolyLine<double> profile{{0, 14}};
      constexpr int kFacets = 28;
      for (int i = 0; i <= kFacets; ++i) {
        const double turn = mathdef::kPi * i / kFacets;
        if (i == 0) profile.AddPoint(middle - kRadius, 14);
        profile.AddPoint(middle - kRadius * std::cos(turn), kFloor + kRadius * (1 - std::sin(turn)));
      }
      profile.AddPoint(middle + kRadius, 14);
      profile.AddPoint(60, 14);
      config.partMesh = shaft::Revolve(profile, 0.01);
      for (const StockAndPartSlices& slice :
           CreateStockAndPartSlices(config, {{0, 12}, {0, 10}, {0, 9}, {0, kFloor}}, {})) {
        const double radius = slice.part.GetRadius();
        for (double angle = 0.1; angle < 6; angle += 0.37)
          EXPECT_TRUE(slice.part.IsInside({angle * radius, middle}))
              << thinner << " at " << middle << ": " << radius;
      }
    }
  }
}

constexpr double kSlotFloor = 8;

// The side and the floor of a slot that leads to the axis, and the surface of the shaft around it. Slots run
// along the shaft and have round ends; the shortest are holes.
misc::krAutoPointer<cadcam::krTMesh<double>> MakeShaftWithSlot(double radius, double from, double to,
                                                               double angle, double rise = 0,
                                                               double beside = 0) {
  constexpr double kOutside = 20;
  const auto getOutside = [=](double x) { return kOutside + rise * (x - 30); };  // the shaft may be a taper
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto addQuad = [&](const Point3d& a, const Point3d& b, const Point3d& c, const Point3d& d) {
    triangles.AddTriangle(a, b, c);
    triangles.AddTriangle(a, c, d);
  };
  const auto turn = [](double x, double degrees, double out, double aside) {
    const double a = degrees * mathdef::kDegToRad;
    return Point3d(x, out * std::cos(a) - aside * std::sin(a), out * std::sin(a) + aside * std::cos(a));
  };
  for (int degrees = 0; degrees < 360; degrees += 3) {
    for (int x = 0; x < 60; ++x) {
      const double aside = kOutside * std::sin((degrees + 1.5 - angle) * mathdef::kDegToRad);
      if (std::hypot(aside, x + 0.5 - std::clamp(x + 0.5, from, to)) < radius + 1 &&
          std::cos((degrees - angle) * mathdef::kDegToRad) > 0)
        continue;
      const double out = getOutside(x), next = getOutside(x + 1);
      addQuad(turn(x, degrees, out, 0), turn(x + 1, degrees, next, 0), turn(x + 1, degrees + 3, next, 0),
              turn(x, degrees + 3, out, 0));
    }
  }
  std::vector<std::pair<double, double>> outline;  // along the shaft, and aside
  for (int side = -90; side <= 270; side += 5) {
    const double a = side * mathdef::kDegToRad;
    outline.emplace_back((side <= 90 ? to : from) + radius * std::cos(a), beside + radius * std::sin(a));
    if (side == 90 && from < to) outline.emplace_back(from, beside + radius);
  }
  if (from < to) outline.emplace_back(to, beside - radius);
  for (size_t i = 1; i < outline.size(); ++i) {
    const auto at = [&](bool isFloor, size_t corner) {
      const auto& [x, aside] = outline[corner];
      return turn(x, angle, isFloor ? kSlotFloor : getOutside(x), aside);
    };
    addQuad(at(true, i - 1), at(true, i), at(false, i), at(false, i - 1));
    if (i > 1) triangles.AddTriangle(at(true, 0), at(true, i - 1), at(true, i));
  }
  const auto shaft = misc::MakeAutoPointer<cadcam::krTMesh<double>>(BossedShaft::kMetric);
  shaft->Assign(triangles);
  return shaft;
}

// On all layers: a mill that found the hole on a deeper one first would plunge into full material.
TEST(SliceBodies, FindsHolesHardlyWiderThanTheMill) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  for (const double play : {0.15, 0.4}) {
    for (const auto& [place, angle] : {std::pair(30.0, 47.0), {30.21, 180.3}, {30.43, 0.0}, {30.6, 300.1}}) {
      config.partMesh = MakeShaftWithSlot(config.toolRadius + play / 2, place, place, angle);
      for (const StockAndPartSlices& slice :
           CreateStockAndPartSlices(config, {{0, 18}, {0, 14}, {0, 10}}, {})) {
        const double radius = slice.part.GetRadius();
        const auto isFree = [&](double along) {
          return slice.part.IsInside({angle * mathdef::kDegToRad * radius, place + along});
        };
        EXPECT_TRUE(isFree(0)) << play << " " << place << " " << radius;
        EXPECT_FALSE(isFree(play / 2 + 0.01)) << play << " " << place << " " << radius;
      }
    }
  }
}

// Most mills have a neck that is a little thinner than their flutes. Deep in a hole it would come closer to
// the rim than these, and they would cut into the rim on their way out. Mills for undercuts may stand there.
TEST(SliceBodies, KeepsFlutesFromUnderTheRimsOfHoles) {
  constexpr double kHole = 12, kPlace = 30, kRim = 20;
  constexpr auto kMetric = BossedShaft::kMetric;
  const cadcam::krTypedRevolvedTool::Dimensions size{kMetric,
                                                     6,
                                                     7,
                                                     40,
                                                     cadcam::CreateCylindricalHolder(30, 40, kMetric),
                                                     cadcam::CreateCylindricalArbor(6, 10, kMetric),
                                                     cadcam::krShoulderDefinitionExtender(5.7, 7, kMetric)};
  auto slotSize = size, thinSize = size;
  thinSize.shoulder.emplace(4, 7, kMetric);
  slotSize.fluteLength = 2;
  slotSize.shoulder.emplace(3, 2, kMetric);
  // The flutes end in a chamfer, and above the neck comes the shank.
  using Outline = cadcam::kr2dPolyLine<double>;
  using Solid = cadcam::krRevolvedSolidDefinition;
  const cadcam::krGenericRevolvedTool drawn(
      size.holder, size.arbor,
      cadcam::krNonCuttingPartDefinition(
          Solid(Outline{{0, 0}, {2.85, 0}, {2.85, 20}, {4, 22}, {4, 33}, {0, 33}}, kMetric)),
      cadcam::krCuttingPartDefinition(Solid(Outline{{0, 0}, {3, 0}, {3, 6.5}, {2.85, 7}, {0, 7}}, kMetric)),
      kMetric);
  const struct {
    const char* name;
    misc::krAutoPointer<cadcam::krTool> mill;
    bool isForUndercuts = false;
  } cases[] = {{"end mill", misc::MakeAutoPointer<cadcam::krEndMill>(size)},
               {"ball", misc::MakeAutoPointer<cadcam::krSpherMill>(size)},
               {"drawn", drawn.Clone()},
               {"shank of a smaller mill", misc::MakeAutoPointer<cadcam::krEndMill>(thinSize)},
               {"slot mill",
                misc::MakeAutoPointer<cadcam::krSlotMill>(
                    slotSize, cadcam::krSlotMill::Corners{.radius = 0, .upperRadius = 0}),
                true}};
  // How far the mill gets from the middle until a side so far from its axis touches the rim.
  const auto getAngle = [](double side) {
    return std::acos(side / std::hypot(kHole, kRim)) - std::atan2(kRim, kHole);
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const BossedShaft job;
    const C5AxisTool mill(c.mill);
    rotary::krRotaryConfig config = job.Read(mill);
    config.useStock = false;
    config.partMesh = MakeShaftWithSlot(kHole, kPlace, kPlace, 0);
    for (const StockAndPartSlices& slice : CreateStockAndPartSlices(config, {{0, 16.2}, {0, 12}}, {})) {
      const double radius = slice.part.GetRadius();
      const auto isFree = [&](double side) { return slice.part.IsInside({getAngle(side) * radius, kPlace}); };
      EXPECT_TRUE(isFree(3.04)) << radius;
      EXPECT_EQ(isFree(2.96), c.isForUndercuts) << radius;
    }
  }
}

// With stock to leave, too: the room beside a flat mill's edge is round.
TEST(SliceBodies, NecksKeepNoMillOutOfValleys) {
  const cadcam::krHolderDefinition holder = cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric);
  const cadcam::krArborDefinition arbor = cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric);
  cadcam::krEndMill::Dimensions size{BossedShaft::kMetric, 6, 7, 40, holder, arbor};
  const C5AxisTool plain(misc::MakeAutoPointer<cadcam::krEndMill>(size));
  size.shoulder.emplace(5.7, 7, BossedShaft::kMetric);
  const C5AxisTool necked(misc::MakeAutoPointer<cadcam::krEndMill>(size));
  BossedShaft job;
  job.params.GetTpCalculationMethodsParams()
      .GetRotaryMachiningBasedTpCalcParams()
      .SetWallSurfacesStockToLeave(1);
  const auto slice = [&](const C5AxisTool& mill) {
    rotary::krRotaryConfig config = job.Read(mill);
    config.useStock = false;
    config.partMesh = shaft::Revolve({{0, 22}, {22, 22}, {30, 12}, {38, 22}, {60, 22}});
    return CreateStockAndPartSlices(config, {{0, 17.6}}, {})[0].part;
  };
  const SlicerResult valley = slice(plain), same = slice(necked);
  EXPECT_TRUE(valley.IsInside({0, 30}));
  for (double x = 25; x < 35; x += 0.01) EXPECT_EQ(same.IsInside({0, x}), valley.IsInside({0, x})) << x;
}

// Whole, on all layers, and also where they are just as wide as the mill: it can't cut here and there.
TEST(SliceBodies, FindsWholeKeywaysHardlyWiderThanTheMill) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  for (const double angle : {0.0, 47.0, 180.3}) {
    for (const double play : {-0.01, 0.0, 0.003, 0.0078, 0.0083, 0.013, 0.05}) {
      SCOPED_TRACE(testing::Message() << play << " at " << angle);
      config.partMesh = MakeShaftWithSlot(config.toolRadius + play / 2, 15.3, 45.2, angle);
      int free = 0, places = 0;
      for (const StockAndPartSlices& slice :
           CreateStockAndPartSlices(config, {{0, 19}, {0, 16}, {0, 13}, {0, 10}}, {})) {
        const double middle = angle * mathdef::kDegToRad * slice.part.GetRadius();
        for (double x = 15.5; x < 45; x += 0.37, ++places) free += slice.part.IsInside({middle, x});
      }
      EXPECT_EQ(free, play < 0 ? 0 : places);
    }
  }
}

// An axis that was typed in inches lies a hair beside the middle of keyways, and the mill leans in them.
TEST(SliceBodies, FindsWholeKeywaysBesideTheAxis) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  for (const double beside : {0.002, -0.005, 0.01}) {
    for (const double angle : {0.0, 47.0}) {
      config.partMesh = MakeShaftWithSlot(config.toolRadius, 15.3, 45.2, angle, 0, beside);
      for (const StockAndPartSlices& slice :
           CreateStockAndPartSlices(config, {{0, 19}, {0, 17}, {0, 15}, {0, 13}}, {})) {
        const double radius = slice.part.GetRadius(),
                     middle =
                         radius * (angle * mathdef::kDegToRad + 2 * beside / (radius + 20));  // half way up
        for (double x = 15.5; x < 45; x += 1.37)
          EXPECT_TRUE(slice.part.IsInside({middle, x}))
              << beside << " " << angle << " " << radius << " " << x;
      }
    }
  }
}

// The track of a barrel cam, as a mill of this width leaves it.
misc::krAutoPointer<cadcam::krTMesh<double>> MakeCam(double width) {
  constexpr int kPlaces = 360, kFloor = 14, kRadius = 20;
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto getPlace = [=](int place, int side, int radius) {
    const double turn = place * 2 * mathdef::kPi / kPlaces, slope = 6 * std::cos(turn) / radius,
                 out = side * width / 2 / std::hypot(1, slope),
                 angle = turn - std::asin(out * slope / radius);
    return Point3d(30 + 6 * std::sin(turn) + out, radius * std::cos(angle), radius * std::sin(angle));
  };
  const auto getEnd = [](int place, double x) {
    const double turn = place * 2 * mathdef::kPi / kPlaces;
    return Point3d(x, kRadius * std::cos(turn), kRadius * std::sin(turn));
  };
  for (int place = 0; place < kPlaces; ++place) {
    std::vector<Point3d> last;
    for (const int i : {place, place + 1}) {
      std::vector<Point3d> line{getEnd(i, 0)};
      for (int radius = kRadius; radius >= kFloor; --radius) line.push_back(getPlace(i, -1, radius));
      for (int radius = kFloor; radius <= kRadius; ++radius) line.push_back(getPlace(i, 1, radius));
      line.push_back(getEnd(i, 60));
      for (size_t k = 1; k < last.size(); ++k) {
        triangles.AddTriangle(last[k - 1], last[k], line[k]);
        triangles.AddTriangle(last[k - 1], line[k], line[k - 1]);
      }
      last = std::move(line);
    }
  }
  const auto cam = misc::MakeAutoPointer<cadcam::krTMesh<double>>(BossedShaft::kMetric);
  cam->Assign(triangles);
  return cam;
}

// In one piece, on all layers: the mill would be lifted out again and again.
TEST(SliceBodies, FindsWholeTracksHardlyWiderThanTheMill) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  for (const double play : {0.05, 0.1, 0.3}) {
    config.partMesh = MakeCam(2 * config.toolRadius + play);
    for (const StockAndPartSlices& slice : CreateStockAndPartSlices(config, {{0, 18}, {0, 16}}, {})) {
      // Its walls, the ends of the cam, and those of the band.
      EXPECT_EQ(slice.part.GetLoops().size(), 6) << play << " " << slice.part.GetRadius();
      for (double turn = 0; turn < kTurn; turn += 0.01) {
        EXPECT_TRUE(slice.part.IsInside({turn * slice.part.GetRadius(), 30 + 6 * std::sin(turn)}))
            << play << " " << slice.part.GetRadius() << " " << turn;
      }
    }
  }
}

// Where a layer comes out of a taper the mill enters the slot from the side.
TEST(SliceBodies, FollowsKeywaysAlongTapers) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  config.largestRadius = 24;
  for (const double angle : {0.0, 47.0, 180.3}) {
    for (const double play : {0.0, 0.003, 0.005, 0.0078, 0.013}) {
      SCOPED_TRACE(testing::Message() << play << " at " << angle);
      config.partMesh = MakeShaftWithSlot(config.toolRadius + play / 2, 15.3, 45.2, angle, 0.1);
      for (const StockAndPartSlices& slice :
           CreateStockAndPartSlices(config, {{0, 22}, {0, 20}, {0, 18}, {0, 16}, {0, 14}}, {})) {
        const double radius = slice.part.GetRadius(), middle = angle * mathdef::kDegToRad * radius;
        for (double x = 15.5; x < 45; x += 0.37) {
          if (20 + 0.1 * (x - 3 - 30) < radius + 0.5) continue;  // the mill also stands beside the taper
          EXPECT_TRUE(slice.part.IsInside({middle, x})) << radius << " " << x;
          for (const double aside : {-0.5, 0.5})
            EXPECT_FALSE(slice.part.IsInside({middle + aside, x})) << radius << " " << x;
        }
      }
    }
  }
}

// The face rises through the layer below the mill's rim when its axis is at 30.3.
TEST(SliceBodies, FollowsKeywaysAlongNearlyRoundFaces) {
  BossedShaft job;
  job.params.SetResearchProjectSettings(L"");
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  constexpr double kLayer = 20, kAngle = 47 * mathdef::kDegToRad, kFarFromSlot = kAngle + 2;
  for (const double play : {0.0, 0.003, 0.0078, 0.05}) {
    config.partMesh = MakeShaftWithSlot(config.toolRadius + play / 2, 15.3, 45.2, 47, 0.0003);
    const SlicerResult part = CreateStockAndPartSlices(config, {{0, kLayer}}, {})[0].part;
    for (double x = 15.5; x < 45; x += 0.5) {
      EXPECT_TRUE(part.IsInside({kAngle * kLayer, x})) << play << " " << x;
      EXPECT_EQ(part.IsInside({kFarFromSlot * kLayer, x}), x < 30.3) << play << " " << x;
    }
  }
}

// A round corner lets the mill into the first layer in any case. It goes on as long as it fits, and not into
// slots that are narrower.
TEST(SliceBodies, FollowsKeywaysDownThatRoundCornersEnter) {
  const BossedShaft job;
  const C5AxisTool mill{misc::MakeAutoPointer<cadcam::krBullMill>(
      cadcam::krTypedRevolvedTool::Dimensions{BossedShaft::kMetric, 6, 20, 40,
                                              cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric),
                                              cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric)},
      2)};
  rotary::krRotaryConfig config = job.Read(mill);
  config.useStock = false;
  for (const double angle : {0.0, 47.0, 180.3}) {
    for (const double play : {-0.1, 0.0, 0.002, 0.0078, 0.05}) {
      SCOPED_TRACE(testing::Message() << play << " at " << angle);
      config.partMesh = MakeShaftWithSlot(config.toolRadius + play / 2, 15.3, 45.2, angle);
      for (const StockAndPartSlices& slice :
           CreateStockAndPartSlices(config, {{0, 19}, {0, 16}, {0, 13}, {0, 10}}, {})) {
        const double radius = slice.part.GetRadius(), middle = angle * mathdef::kDegToRad * radius;
        const bool fits = play >= 0 || radius == 19;
        for (double x = 15.5; x < 45; x += 0.37)
          EXPECT_EQ(slice.part.IsInside({middle, x}), fits) << radius << " " << x;
        for (const double x : {15.32, 45.18})  // a key must go in
          EXPECT_EQ(slice.part.IsInside({middle, x}), fits) << radius << " " << x;
        const bool isWider = slice.part.IsInside({middle + play / 2 + config.cutTolerance, 30});
        EXPECT_EQ(isWider, radius == 19) << radius;
      }
    }
  }
}

// A wide mill fits a flat that lies right on a layer at hardly more than one angle. Otherwise a whole depth
// step would stay there, also below a radial limit.
TEST(SliceBodies, FindsFlatsThatLieOnALayer) {
  constexpr double kDistance = 9, kLength = 60;
  const BossedShaft job;
  const C5AxisTool mill{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
      BossedShaft::kMetric, 16, 20, 40, cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric),
      cadcam::CreateCylindricalArbor(16, 10, BossedShaft::kMetric)})};
  rotary::krRotaryConfig config = job.Read(mill);
  config.useStock = false;
  for (const double turned : {0.0, 0.3}) {
    std::vector<Point3d> corners;  // of a square bar
    std::vector<cadcam::krTTriangle<double>> triangles;
    for (uint32_t i = 0; i < 4; ++i) {
      const double angle = turned + (i + 0.5) * mathdef::kPi / 2, radius = kDistance * std::numbers::sqrt2;
      for (const double x : {0.0, kLength})
        corners.emplace_back(x, radius * std::cos(angle), radius * std::sin(angle));
      const uint32_t a = 2 * i, b = (a + 2) % 8;
      triangles.insert(triangles.end(), {{a, b, a + 1}, {b, b + 1, a + 1}});
    }
    config.partMesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(
        cadcam::krTMesh<double>(std::move(corners), std::move(triangles), BossedShaft::kMetric));
    for (const bool isLimited : {false, true}) {
      config.radialLimitApplied = isLimited;
      const auto layers = isLimited ? std::vector<ConeNormalDistance>{{0, kDistance}}
                                    : std::vector<ConeNormalDistance>{{0, 11}, {0, kDistance}};
      const SlicerResult flat = CreateStockAndPartSlices(config, layers, {}).back().part;
      for (int side = 0; side < 4; ++side) {
        const double middle = (turned + side * mathdef::kPi / 2) * kDistance;
        for (double x = 1; x < kLength; x += 3.7) {
          EXPECT_TRUE(flat.IsInside({middle, x})) << turned << " " << isLimited << " " << side << " " << x;
          EXPECT_FALSE(flat.IsInside({middle + 0.05, x}));
        }
      }
    }
  }
}

// Their round ends have short edges, as turned faces have. Such floors are no less flat than others, and
// neither are those of narrow slots.
TEST(SliceBodies, FindsFloorsOfSlotsThatLieOnALayer) {
  const BossedShaft job;
  const C5AxisTool thinMill{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
      BossedShaft::kMetric, 0.7, 20, 40, cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric),
      cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric)})};
  const struct {
    const C5AxisTool& tool;
    double radius, start, end;
  } cases[] = {{job.axisTool, 3, 15.3, 45.2}, {thinMill, 0.35, 28.3, 31.2}};
  for (const auto& [tool, millRadius, start, end] : cases) {
    rotary::krRotaryConfig config = job.Read(tool);
    config.useStock = false;
    for (const double angle : {0.0, 47.0, 180.3}) {
      for (const double play : {0.02, 0.5, 4.0}) {
        if (play > 1.4 * millRadius) continue;
        SCOPED_TRACE(testing::Message() << millRadius << " " << play << " at " << angle);
        config.partMesh = MakeShaftWithSlot(millRadius + play / 2, start, end, angle);
        const SlicerResult floor =
            CreateStockAndPartSlices(config, {{0, kSlotFloor + 2}, {0, kSlotFloor}}, {}).back().part;
        const double middle = angle * mathdef::kDegToRad * kSlotFloor;
        for (double x = start + 0.1; x < end; x += 0.37) EXPECT_TRUE(floor.IsInside({middle, x})) << x;
        EXPECT_FALSE(floor.IsInside({middle + 0.1, (start + end) / 2}));
      }
    }
  }
}

// A groove all along a shaft whose floor is an arc, or flat between fillets. Both sides together have so many
// facets; an odd number has one in the middle of the arc.
misc::krAutoPointer<cadcam::krTMesh<double>> MakeShaftWithGroove(double width, double fillet, int facets,
                                                                 double angle, double outside) {
  constexpr double kLength = 12;
  std::vector<std::pair<double, double>> outline;  // how far out, and aside
  const double beside = width / 2 - fillet;
  for (int i = 0; i <= facets; ++i) {
    const double turn = mathdef::kPi * i / facets, out = kSlotFloor + fillet * (1 - std::sin(turn));
    if (2 * i <= facets) outline.emplace_back(out, beside + fillet * std::cos(turn));
    if (2 * i >= facets) outline.emplace_back(out, -beside + fillet * std::cos(turn));
  }
  const double mouth = std::asin(width / 2 / outside);
  constexpr int kSides = 120;
  for (int i = 0; i <= kSides; ++i) {
    const double turn = kTurn - mouth - (kTurn - 2 * mouth) * i / kSides;
    outline.emplace_back(outside * std::cos(turn), outside * std::sin(turn));
  }
  outline.push_back(outline.front());
  cadcam::krTriangleCollector<double> triangles(1e-9);
  const auto at = [&](size_t corner, double x) {
    const auto& [out, aside] = outline[corner];
    return Point3d(x, out * std::cos(angle) - aside * std::sin(angle),
                   out * std::sin(angle) + aside * std::cos(angle));
  };
  for (size_t i = 1; i < outline.size(); ++i) {
    triangles.AddTriangle(at(i - 1, 0), at(i, 0), at(i, kLength));
    triangles.AddTriangle(at(i - 1, 0), at(i, kLength), at(i - 1, kLength));
  }
  const auto shaft = misc::MakeAutoPointer<cadcam::krTMesh<double>>(BossedShaft::kMetric);
  shaft->Assign(triangles);
  return shaft;
}

// Facets stand in the way of round corners there, with their middles or their edges. Otherwise a whole depth
// step would stay, also in grooves that are no deeper.
TEST(SliceBodies, FindsHollowFloorsThatLieOnALayer) {
  const BossedShaft job;
  const struct {
    double diameter, corner, width, fillet;
    int facets;
  } cases[] = {
      {6, 3, 6, 3, 21}, {6, 3, 10, 5, 37},   {4, 2, 6, 3, 21},     {4, 2, 6, 3, 28},
      {2, 1, 2, 1, 16}, {2, 1, 10, 5, 36},   {1, 0.5, 1, 0.5, 13}, {1, 0.5, 6, 3, 28},  // balls
      {8, 1, 8, 1, 12}, {3, 0.5, 3, 0.5, 8}, {4, 1, 12, 5, 26},
  };
  for (const auto& c : cases) {
    const cadcam::krTypedRevolvedTool::Dimensions size{
        BossedShaft::kMetric,
        c.diameter,
        20,
        40,
        cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric),
        cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric)};
    const C5AxisTool ball{misc::MakeAutoPointer<cadcam::krSpherMill>(size)};
    const C5AxisTool bull{misc::MakeAutoPointer<cadcam::krBullMill>(size, c.corner)};
    rotary::krRotaryConfig config = job.Read(2 * c.corner == c.diameter ? ball : bull);
    config.useStock = false;
    for (const double outside : {kSlotFloor + 2, 20.0}) {
      SCOPED_TRACE(testing::Message() << c.diameter << " " << c.corner << " in " << c.width << " " << c.fillet
                                      << ", shaft " << outside);
      constexpr double kAngle = 0.3;
      config.partMesh = MakeShaftWithGroove(c.width, c.fillet, c.facets, kAngle, outside);
      const SlicerResult floor =
          CreateStockAndPartSlices(config, {{0, kSlotFloor + 2}, {0, kSlotFloor}}, {}).back().part;
      for (double x = 0.3; x < 12; x += 0.7) EXPECT_TRUE(floor.IsInside({kAngle * kSlotFloor, x})) << x;
    }
  }
}

// Of over 70 degrees.
int CountCorners(const SlicerResult& slice) {
  int corners = 0;
  for (const SegmentVec& angles : slice.GetLoops()) {
    const SegmentVec loop = Geometry::ScaleX(angles, slice.GetRadius());
    for (size_t i = 1; i < loop.size(); ++i) {
      const auto before = loop[i - 1].end - loop[i - 1].start, after = loop[i].end - loop[i].start;
      corners += before.Dot(after) < 0.34 * before.Length() * after.Length();
    }
  }
  return corners;
}

// An end mill needs no more room at the ends of a hole, where it would cut hooks.
TEST(SliceBodies, FollowsRoundHolesSmoothly) {
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  for (const double wider : {0.1, 0.82, 1.38}) {
    config.partMesh = MakeShaftWithSlot(config.toolRadius + wider, 30.21, 30.21, 47);
    for (const StockAndPartSlices& slice : CreateStockAndPartSlices(config, {{0, 18}, {0, 14}}, {}))
      EXPECT_EQ(CountCorners(slice.part), 0) << wider << " " << slice.part.GetRadius();
  }
}

misc::krAutoPointer<cadcam::krTMesh<double>> MakeSculptedShaft(
    const std::function<double(double x, double angle)>& getRadius) {
  constexpr int kSides = 120, kRows = 50;
  constexpr double kLength = 20;
  const auto getPoint = [&](int row, int side) {
    const double x = kLength * row / kRows, angle = kTurn * (side % kSides) / kSides,
                 radius = getRadius(x, angle);
    return Point3d(x, radius * std::cos(angle), radius * std::sin(angle));
  };
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (int side = 0; side < kSides; ++side) {
    for (int row = 0; row < kRows; ++row) {
      triangles.AddTriangle(getPoint(row, side), getPoint(row + 1, side), getPoint(row + 1, side + 1));
      triangles.AddTriangle(getPoint(row, side), getPoint(row + 1, side + 1), getPoint(row, side + 1));
    }
    triangles.AddTriangle({0, 0, 0}, getPoint(0, side), getPoint(0, side + 1));
    triangles.AddTriangle({kLength, 0, 0}, getPoint(kRows, side + 1), getPoint(kRows, side));
  }
  const auto shaft = misc::MakeAutoPointer<cadcam::krTMesh<double>>(BossedShaft::kMetric);
  shaft->Assign(triangles);
  return shaft;
}

// A screw without an edge, whose flanks lean all round: some of them seem to be two sides of a groove that
// the mill just fits, but lie far apart round the part. And a cone with valleys, whose tips seem to be the
// ends of grooves. No outline jumps to and fro there, but for small steps of the screw's where they turn
// back.
TEST(SliceBodies, FollowsLeaningWallsSmoothly) {
  const auto screw = MakeSculptedShaft([](double x, double angle) {
    return 14 + 2 * std::sin(2 * angle + 0.3 * x) + std::sin(angle - 0.21 * x);
  });
  const auto cone = MakeSculptedShaft([](double x, double angle) {
    return 13 + 0.25 * x - (1.5 + 0.04 * x) * std::pow(std::abs(std::cos(2.5 * angle)), 1.5);
  });
  const BossedShaft job;
  const cadcam::krTypedRevolvedTool::Dimensions size{
      BossedShaft::kMetric,
      6,
      40,
      60,
      cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric),
      cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric)};
  for (const C5AxisTool& mill : {C5AxisTool{misc::MakeAutoPointer<cadcam::krSpherMill>(size)},
                                 C5AxisTool{misc::MakeAutoPointer<cadcam::krBullMill>(size, 1.0)}}) {
    rotary::krRotaryConfig config = job.Read(mill);
    config.useStock = false;
    for (const auto& [shaft, most] : {std::pair(screw, 30), std::pair(cone, 3)}) {
      config.partMesh = shaft;
      const SlicerResult part = CreateStockAndPartSlices(config, {{0, 15}}, {})[0].part;
      EXPECT_LT(CountCorners(part), most);
    }
  }
}

// Between ribs all round a shaft the mill has less room than the places of its walls are known by.
TEST(SliceBodies, KeepsOffRibsBetweenWhichTheMillJustFits) {
  constexpr int kRibs = 20;
  constexpr double kPitch = kTurn / kRibs, kLayer = 20, kPlay = 1e-5;
  const BossedShaft job;
  rotary::krRotaryConfig config = job.Read();
  config.useStock = false;
  const double half =
      kPitch / 2 - std::atan((config.toolRadius + kPlay) / (kLayer + 0.1 * config.cutTolerance));
  cadcam::krTriangleCollector<double> triangles(1e-9);
  for (int rib = 0; rib < kRibs; ++rib) {
    const auto at = [&](int corner) {
      const double angle = (rib + 0.3) * kPitch + (corner & 1 ? half : -half), radius = corner & 2 ? 25 : 10;
      return Point3d(corner & 4 ? 20 : 10, radius * std::cos(angle), radius * std::sin(angle));
    };
    for (const auto& [a, b, c, d] :
         {std::array{0, 2, 3, 1}, {4, 5, 7, 6}, {0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}}) {
      triangles.AddTriangle(at(a), at(b), at(c));
      triangles.AddTriangle(at(a), at(c), at(d));
    }
  }
  const auto part = misc::MakeAutoPointer<cadcam::krTMesh<double>>(BossedShaft::kMetric);
  part->Assign(triangles);
  config.partMesh = part;
  config.partAxialRange = {10, 20};
  const SlicerResult slice = CreateStockAndPartSlices(config, {{0, kLayer}}, {})[0].part;
  for (int rib = 0; rib < kRibs; ++rib) {
    for (double x = 10.5; x < 20; x += 0.3)
      EXPECT_FALSE(slice.IsInside({(rib + 0.3) * kPitch * kLayer, x})) << rib << " " << x;
  }
}

// Small mills on thick shafts: a map of each layer would take longer than all else.
TEST(SliceBodies, HurriesThroughSolidLayers) {
  const BossedShaft job;
  const C5AxisTool ball{misc::MakeAutoPointer<cadcam::krSpherMill>(cadcam::krTypedRevolvedTool::Dimensions{
      BossedShaft::kMetric, 1, 20, 40, cadcam::CreateCylindricalHolder(30, 40, BossedShaft::kMetric),
      cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric)})};
  rotary::krRotaryConfig config = job.Read(ball);
  config.useStock = false;
  config.partMesh = shaft::Revolve({{0, 20}, {30, 20}});
  config.partAxialRange = {0, 30};
  const auto measure = [&](int count) {
    std::vector<ConeNormalDistance> layers;
    for (int i = 0; i < count; ++i) layers.push_back({0, 19.5 - 0.1 * i});
    std::clock_t least = std::numeric_limits<std::clock_t>::max();
    for (int run = 0; run < 3; ++run) {
      const std::clock_t start = std::clock();
      CreateStockAndPartSlices(config, layers, {});
      least = std::min(least, std::clock() - start);
    }
    return static_cast<double>(least);
  };
  // About 4 times as long, and 22 times with maps.
  const double first = measure(1);
  EXPECT_LT(measure(25), 10 * first);
}

// Around the axis the mill cuts the end of the shaft while its holder passes a narrow boss far out.
TEST(SliceBodies, KeepsHoldersOffBossesNearTheAxis) {
  const BossedShaft job;
  const C5AxisTool shortTool{misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
      BossedShaft::kMetric, 6, 10, 13, cadcam::CreateCylindricalHolder(10, 40, BossedShaft::kMetric),
      cadcam::CreateCylindricalArbor(6, 10, BossedShaft::kMetric)})};
  rotary::krRotaryConfig config = job.Read(shortTool);
  config.useStock = false;
  constexpr double kLayer = 0.5;
  for (const double place : {21, 70, 112}) {
    const auto shaft = shaft::Revolve({{0, 20}, {80, 20}}, 0.01);
    shaft::AddBoss(*shaft, {0, 19, place - 1}, {12, 25, place + 1});
    config.partMesh = shaft;
    const auto slices = CreateStockAndPartSlices(config, {{0, kLayer}}, {});
    // The holder reaches over the boss if it stands within 3.5 mm of its side.
    for (const auto& [turned, isFree] :
         {std::pair(0, false), {-8, false}, {8, false}, {-12, true}, {12, true}})
      EXPECT_EQ(slices[0].part.IsInside({(place + turned) * mathdef::kDegToRad * kLayer, -3.5}), isFree)
          << place << " " << turned;
  }
}

// Near a cone's tip the way round is short, but the mill leans: between two positions its axis must keep the
// tolerance also where its side passes the part.
TEST(AddContours, KeepsTheToleranceAlongLeaningMills) {
  constexpr double kPosition = 84, kRadius = 2, kReach = 25;
  const double angle = 10 * mathdef::kDegToRad,
               distance = (kRadius - std::tan(angle) * kPosition) * std::cos(angle);
  for (const bool isOutermost : {false, true}) {
    BossedShaft job;
    job.params.SetResearchProjectSettings(L"coneAngle=10");
    auto& limits = job.params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
    limits.SetRadialLimitFlg(isOutermost);
    limits.SetRadialLimitStart(distance - 1);
    limits.SetRadialLimitEnd(distance);
    const rotary::krRotaryConfig config = job.Read();
    CreateCutsForRadiusResult cuts;
    cuts.helicalLoops = {{{{0, kPosition}, {3, kPosition}}}};
    slice target;
    rotary::AddContours(cuts, config, distance, target);
    const rotary::CylinderSpace space(config.axis.base, config.axis.direction);
    const auto getPointOnAxis = [&](const CIntersectionPoint& p) {
      const CIntersectionPoint converted = rotary::ConvertPointToCartesian(p, space);
      return converted.position + Point3d(converted.toolAxis) * kReach;
    };
    const double expected = kRadius + kReach * std::cos(angle);
    const auto& points = target.GetContList().front()->points;
    for (auto next = std::next(points.begin()); next != points.end(); ++next) {
      const CIntersectionPoint &a = *std::prev(next), &b = *next;
      EXPECT_NEAR(space.ToCylindrical(getPointOnAxis(b)).radius, expected, 1e-5);
      EXPECT_NEAR(space.ToCylindrical((getPointOnAxis(a) + getPointOnAxis(b)) * 0.5).radius, expected, 0.015);
    }
  }
}

// The slicer has found room for the tip on the cut. On a cone the same offset is another angle at each
// height.
TEST(AddContours, MillsBesideTheAxisKeepTheirTipsOnTheCut) {
  constexpr double kOffset = 2;
  const SegmentVec cut{{{0, 20}, {1, 20}}, {{1, 20}, {1.2, 60}}, {{1.2, 60}, {0.4, 60}}};
  for (const char* degrees : {"0", "10", "-15"}) {
    SCOPED_TRACE(degrees);
    BossedShaft job;
    job.params.SetResearchProjectSettings(L"offAxisOffset=2\nconeAngle=" + misc::krstring(degrees));
    const rotary::krRotaryConfig config = job.Read();
    CreateCutsForRadiusResult cuts;
    cuts.helicalLoops = {cut};
    slice target;
    rotary::AddContours(cuts, config, 22, target);
    const rotary::CylinderSpace space(config.axis.base, config.axis.direction);
    double least = 0, most = 0;
    for (const CIntersectionPoint& point : target.GetContList().front()->points) {
      const CIntersectionPoint converted = rotary::ConvertPointToCartesian(point, space);
      const auto tip = space.ToCylindrical(converted.position);
      EXPECT_TRUE(std::ranges::any_of(cut,
                                      [&](const Segment& s) {
                                        const Point way = s.end - s.start,
                                                    to = Point(tip.angle, tip.height) - s.start;
                                        const double share =
                                            std::clamp(to.Dot(way) / way.SquaredLength(), 0.0, 1.0);
                                        return (to - way * share).Length() < 1e-4;
                                      }))
          << tip.angle << " " << tip.height;
      const Point3d axis(converted.toolAxis), across = config.axis.direction.Cross(axis).Normalized();
      least = std::min(least, (converted.position - config.axis.base).Dot(across));
      most = std::max(most, (converted.position - config.axis.base).Dot(across));
    }
    EXPECT_NEAR(least, -kOffset, 1e-3);
    EXPECT_NEAR(most, kOffset, 1e-3);
  }
}

TEST(AddContours, RefusesMorePointsThanControlsTake) {
  CreateCutsForRadiusResult cuts;
  cuts.helicalLoops = {{{{0, 0}, {kTurn, 2}}, {{0, 2}, {kTurn, 4}}}};
  const auto countPoints = [&](double distance, double degrees) {
    BossedShaft job;
    job.params.SetDistanceFlag(true);
    job.params.SetDistance(distance);
    job.params.SetMaxAngleChangeFlg(true);
    job.params.SetMaxAngleChange(degrees);
    slice target;
    rotary::AddContours(cuts, job.Read(), 20, target);
    return target.GetContList().front()->points.size();
  };
  EXPECT_NEAR(countPoints(0.1, 5), 2 * 20 * kTurn / 0.1, 10);
  for (const double tiny : {1e-5, 1e-8, 1e-300}) {
    EXPECT_THROW(countPoints(tiny, 5), misc::krException) << tiny;
    EXPECT_THROW(countPoints(0.1, tiny), misc::krException) << tiny;
  }
}

}  // namespace
