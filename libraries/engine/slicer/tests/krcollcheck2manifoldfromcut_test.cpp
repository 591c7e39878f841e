#include "engine/slicer/krcollcheck2manifoldfromcut.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "engine/slicer/krslicer.h"
#include "engine/slicer/tests/formulabody.h"
#include "misc/threads/kropenmpparams.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;
using std::numbers::pi;

// Rays at v = 0, 1 and 2: free, with one interval, and colliding all along.
TEST(krRayListChecker, TheRayBelowDecides) {
  for (const bool isPeriodic : {false, true}) {
    const auto rays = misc::MakeAutoPointer<std::list<krRay>>();
    rays->emplace_back(0, true);
    krRay& middle = rays->emplace_back(1);
    middle.AddPosition(1, !isPeriodic);  // on the periodic layer the interval runs across the seam
    middle.AddPosition(3, isPeriodic);
    rays->emplace_back(2);
    rays->emplace_back(3, true);
    const krRayListChecker checker(rays, isPeriodic);
    const struct {
      double u, v;
      bool line, ring;
    } cases[] = {{2, -1, false, false}, {2, 0, false, false}, {2, 1, false, false},     {2, 1.5, true, false},
                 {0, 1.5, false, true}, {1, 2, true, true},   {3, 1.5, true, true},     {5, 1.5, false, true},
                 {5, 2.5, true, true},  {5, 3, true, true},   {5, 3.0001, false, false}};
    for (const auto& [u, v, line, ring] : cases) {
      EXPECT_EQ(checker.Check(u, v), isPeriodic ? ring : line) << u << ", " << v;
      EXPECT_EQ(checker.Check(isPeriodic ? u - 4 * pi : u, v), isPeriodic ? ring : line) << u << ", " << v;
    }
  }
}

// Discs on a cylinder of radius 10, one of them on the seam, grown by 2.
TEST(krCollCheck2ManifoldFromCut, GrowsWhatCollided) {
  const auto layer = misc::MakeAutoPointer<CylinderLayer>();
  const std::vector<Disc> discs = {{0, 8, 5}, {30, 20, 4}};
  const auto getDepth = [&](double u, double v) { return GetDepth(discs, 10 * u, v, 20 * pi); };
  krRotaryConfigurationSpace space;
  krSlicer(MakeParams(layer, [&](double u, double v) {
    return getDepth(u, v) > 0;
  })).CreateRotaryConfigurationSpace(space);
  krCollCheck2ManifoldFromCut manifold(layer, space, 2, 0.002, krOpenMPParams::GetWorkerCount());

  misc::krParallelFor({.chunkSize = 1}, 0, 20, [&](int32_t seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> share(0, 1);
    for (int i = 0; i < 200; ++i) {
      const double u = 2 * pi * share(random), v = 30 * share(random), depth = getDepth(u, v);
      // The straight distance in space is a little shorter than that along the cylinder.
      if (depth > -2.05 && depth < -1.95) continue;
      ASSERT_EQ(manifold.Check(u, v), depth > -2) << u << ", " << v << " depth " << depth;
      ASSERT_EQ(manifold.CheckAndStoreWitness(u, v), depth > -2);
      ASSERT_EQ(manifold.CheckWitness(u, v), depth > -2);
    }
  });

  std::vector<uint64_t> witnesses{1, 2, 3};
  EXPECT_TRUE(manifold.CheckAndStoreWitness(3, 20));
  EXPECT_EQ(manifold.GetWitness(), manifold.CollidedBefore);
  EXPECT_FALSE(manifold.CheckWitness(3, 25)) << "near the outline, but the rays were remembered";
  manifold.SetWitnesses({});
  manifold.GetWitnesses(witnesses);
  EXPECT_TRUE(witnesses.empty());
}

}  // namespace
