// What the map tells is what the exact check says.
#include "toolpathstrategies/rotary/layermap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <limits>
#include <random>

#include "cadcam/tools/krmills.h"
#include "collision/checking/krcollopmeshset.h"
#include "toolpathstrategies/rotary/conelayerdefinition.h"
#include "toolpathstrategies/rotary/tests/bossedshaft.h"

namespace {

using namespace kr::Rotary;

constexpr auto mm = measures::krUnitsFactory::Metric;

// Only "ball" and "bull" are looked for, and another name falls through to the end mill. The three
// shapes share one set of dimensions, so they differ just in the form of their end.
misc::krAutoPointer<cadcam::krTool> MakeMill(const std::string& shape) {
  const cadcam::krTypedRevolvedTool::Dimensions size{.units = mm,
                                                     .diameter = 6,
                                                     .fluteLength = 4,
                                                     .shoulderLength = 9,
                                                     .holder = cadcam::CreateCylindricalHolder(30, 30, mm),
                                                     .arbor = cadcam::CreateCylindricalArbor(12, 5, mm)};
  if (shape == "ball") return misc::MakeAutoPointer<cadcam::krSpherMill>(size);
  if (shape == "bull") return misc::MakeAutoPointer<cadcam::krBullMill>(size, 1.2);
  return misc::MakeAutoPointer<cadcam::krEndMill>(size);
}

// The holder is so low that it touches the bosses, too.
TEST(LayerMap, AnswersAsTheExactCheck) {
  const misc::krAutoPointer<cadcam::krTMesh<double>> parts[] = {
      shaft::MakeBossedPart(20), shaft::Revolve({{0, 8}, {30, 17}, {45, 17}, {45, 6}, {60, 9}}, 0.02)};
  const ConeLayerDefinition::Space space({0, 0, 0}, {1, 0, 0});
  // The fixed seed makes a failure come back at the same places on the next run.
  std::mt19937 random(1);
  for (const std::string shape : {"end", "bull", "ball"}) {
    for (const auto& part : parts) {
      cc::krCollOpPartsParams checked;
      checked.checkArbor = checked.checkHolder = true;
      checked.checkCuttingPart = checked.checkShoulder = true;
      cc::krCollOpMeshSet body(MakeMill(shape), checked);
      const auto mesh = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{part});
      body.AddMesh(mesh, cc::krCollOpToolParams::FromOffset(0.2), 0.002);
      const BodyMap map(*mesh, space, 2, 1.2);
      for (const double radius : {3.0, 7.5, 12.0, 16.9}) {
        const LayerMap layer(map, *body.GetEntries()[0].tool, radius);
        const ConeLayerDefinition surface(part->GetBoundingBox(), space, {0, radius}, 0, 0.01);
        int known = 0;
        constexpr int kPlaces = 4000;
        for (int i = 0; i < kPlaces; ++i) {
          // Heights from -20 to 100 reach past both ends of the revolved part, which spans 0 to
          // 60, so places beside the part are asked for, too.
          const double angle = std::uniform_real_distribution(0.0, 6.28)(random),
                       height = std::uniform_real_distribution(-20.0, 100.0)(random);
          // The map may leave a place undecided. Such places are skipped here and limited by the
          // count below.
          const auto stretch = layer.Find(angle, height);
          if (!stretch) continue;
          ++known;
          ASSERT_GE(stretch->end, angle);
          // One answer has to hold for the whole stretch, so it is tried at its start, in its
          // middle and 1e-9 before its end. The end itself isn't tried, as the answer may change
          // there.
          for (const double place : {angle, stretch->end - 1e-9, (angle + stretch->end) / 2}) {
            const cadcam::krFrame3d frame = surface.GetFrame(place, height);
            ASSERT_EQ(body.CheckPosition({frame.GetOrigin(), frame.GetMainAxis(), frame.GetReferenceAxis()}),
                      stretch->collides)
                << shape << " " << radius << " " << place << " " << height;
          }
        }
        // Without this a map that never answers would pass. More than 2400 of the 4000 places must
        // be decided for each mill, part and radius.
        EXPECT_GT(known, 0.6 * kPlaces) << shape << " " << radius;
      }
    }
  }
}

// Their facets run along all of them.
TEST(LayerMap, LongTapersTakeHardlyLongerThanCylinders) {
  const auto measure = [](double end) {
    const auto part = shaft::Revolve({{0, 50}, {2000, end}}, 0.002);
    const cc::CollOptMesh mesh(nullptr, std::vector{part});
    // The least of three runs counts, since other load on the machine can only make a run longer.
    std::clock_t least = std::numeric_limits<std::clock_t>::max();
    for (int run = 0; run < 3; ++run) {
      const std::clock_t start = std::clock();
      const BodyMap map(mesh, {{0, 0, 0}, {1, 0, 0}}, 2, 2);
      least = std::min(least, std::clock() - start);
    }
    return static_cast<double>(least);
  };
  // Both parts are 2000 long and start at radius 50. One falls to 45, the other stays a cylinder.
  // Only the ratio of the times matters, so the unit of the clock cancels out.
  EXPECT_LT(measure(45), 3 * measure(50));
}

}  // namespace
