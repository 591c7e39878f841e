/*
 * Checks collision tests that work on the rays of an earlier slice instead of on the body. Rays
 * built by hand show how krRayListChecker answers between and on rays, with and without a period.
 * Then bodies given by formulas are sliced, and krCollCheck2ManifoldFromCut, made from the result,
 * has to collide where the body grown by an offset would. The formulas give the expected
 * distances, and the last test slices the grown body once more to compare its walls.
 */
#include "engine/slicer/krcollcheck2manifoldfromcut.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <utility>

#include "engine/slicer/krslicer.h"
#include "engine/slicer/linkrays.h"
#include "engine/slicer/raystopolylines.h"
#include "engine/slicer/tests/formulabody.h"
#include "mathdef/krangles.h"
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
    // A height that lies on a ray still belongs to the ray below: at v = 1 the free ray at 0
    // decides, at v = 3 the colliding one at 2. Under the first ray and above the last all is
    // free. The ends 1 and 3 themselves collide.
    const struct {
      double u, v;
      bool line, ring;
    } cases[] = {{2, -1, false, false}, {2, 0, false, false}, {2, 1, false, false},     {2, 1.5, true, false},
                 {0, 1.5, false, true}, {1, 2, true, true},   {3, 1.5, true, true},     {5, 1.5, false, true},
                 {5, 2.5, true, true},  {5, 3, true, true},   {5, 3.0001, false, false}};
    for (const auto& [u, v, line, ring] : cases) {
      EXPECT_EQ(checker.Check(u, v), isPeriodic ? ring : line) << u << ", " << v;
      // Two whole turns back must give the same answer on the ring.
      EXPECT_EQ(checker.Check(isPeriodic ? u - 4 * pi : u, v), isPeriodic ? ring : line) << u << ", " << v;
    }
  }
}

// A wall that leans, across the seam of the periodic layer. The gap beside it ends at the upper ray.
TEST(krRayListChecker, WallsRunStraightBetweenTwoRays) {
  for (const bool isPeriodic : {false, true}) {
    // Moves the lower wall that starts at 1 to -1, so that it lies across the seam.
    const double shift = isPeriodic ? -2 : 0;
    const auto rays = misc::MakeAutoPointer<std::list<krRay>>();
    const auto addRay = [&](double v, std::vector<double> ends) {
      bool opens = true;
      std::vector<std::pair<double, bool>> positions;
      for (const double u : ends) {
        // Wrapping changes the order but not which end opens, so each end carries its flag through
        // the sort. The lower ray 1, 2.5, 4, 5 becomes 0.5, 2, 3 and 5.28, and now begins with a
        // closing end.
        positions.emplace_back(isPeriodic ? mathdef::PositiveModulo(u + shift, 2 * pi) : u, opens);
        opens = !opens;
      }
      std::ranges::sort(positions);
      krRay& ray = rays->emplace_back(v);
      for (const auto& [u, isOpening] : positions) ray.AddPosition(u, isOpening);
    };
    addRay(0, {1, 2.5, 4, 5});
    addRay(2, {2, 5.5});
    // Comes before the checker is made, so that it finds the ends of both rays already linked.
    LinkRays(rays->front(), rays->back());
    const krRayListChecker checker(rays, isPeriodic);
    // At v = 1 the left wall, from 1 to 2, stands at 1.5 and the right one, from 5 to 5.5, at
    // 5.25. The gap from 2.5 to 4 has no counterpart above, so u = 3 collides as soon as v leaves
    // the lower ray.
    const struct {
      double u, v;
      bool collides;
    } cases[] = {{1.4, 1, false},    {1.6, 1, true},  {3, 0.01, true},   {5.2, 1, true},
                 {5.3, 1, false},    {0.5, 1, false}, {1.9, 1.9, false}, {1.99, 1.9, true},
                 {1.01, 0.01, true}, {5.5, 2, true},  {5.51, 2, false}};
    // The shifted u isn't wrapped here: 0.5 becomes -1.5, which the checker has to bring into the
    // period itself.
    for (const auto& [u, v, collides] : cases)
      EXPECT_EQ(checker.Check(u + shift, v), collides) << u << ", " << v;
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
  // Gets the number of workers because the threads below all ask this one manifold.
  krCollCheck2ManifoldFromCut manifold(layer, space, 2, 0.002, krOpenMPParams::GetWorkerCount());

  // Each seed has its own generator, so the 4000 points are the same however the threads share
  // them.
  misc::krParallelFor({.chunkSize = 1}, 0, 20, [&](int32_t seed) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<double> share(0, 1);
    for (int i = 0; i < 200; ++i) {
      const double u = 2 * pi * share(random), v = 30 * share(random), depth = getDepth(u, v);
      // The straight distance in space is a little shorter than that along the cylinder.
      if (depth > -2.05 && depth < -1.95) continue;
      // A failed assertion leaves only this seed's function; the other seeds go on.
      ASSERT_EQ(manifold.Check(u, v), depth > -2) << u << ", " << v << " depth " << depth;
      ASSERT_EQ(manifold.CheckAndStoreWitness(u, v), depth > -2);
      ASSERT_EQ(manifold.CheckWitness(u, v), depth > -2);
    }
  });

  // Filled beforehand, to show that GetWitnesses empties what it is given.
  std::vector<uint64_t> witnesses{1, 2, 3};
  EXPECT_TRUE(manifold.CheckAndStoreWitness(3, 20));
  EXPECT_EQ(manifold.GetWitness(), manifold.CollidedBefore);
  // The point is 5 from the centre of a disc of radius 4, so it lies within the offset of 2. But
  // the witness stems from v = 20, and only what was remembered there is asked.
  EXPECT_FALSE(manifold.CheckWitness(3, 25)) << "near the outline, but the rays were remembered";
  manifold.SetWitnesses({});
  manifold.GetWitnesses(witnesses);
  EXPECT_TRUE(witnesses.empty());
}

// However little walls are moved, they stay whole, without pockets that a tool would plunge into one by one.
// Below 0 nothing moves.
TEST(krCollCheck2ManifoldFromCut, KeepsWallsWhole) {
  const auto layer = misc::MakeAutoPointer<CylinderLayer>();
  const auto slice = [&](const misc::krAutoPointer<krCollCheck2Manifold>& manifold) {
    // The empty formula is never called, as the manifold replaces it in the next line.
    krSlicerParams params = MakeParams(layer, {});
    params.collCheck = manifold;
    params.wantsOutlines = params.wantsWitnesses = true;
    krRotaryConfigurationSpace space;
    krSlicer(params).CreateRotaryConfigurationSpace(space);
    return space;
  };
  // Five blades that lean and bend.
  const auto getDepth = [](double u, double v) {
    // Half the thickness, 2, less the distance from the middle of the blade, both measured along
    // u. Repeating each 4 * pi on a circumference of 20 * pi makes five blades.
    return 2 - std::abs(std::remainder(10 * u - 0.4 * v - 0.02 * v * v, 4 * pi));
  };
  const auto space =
      slice(misc::MakeAutoPointer<FormulaBody>([&](double u, double v) { return getDepth(u, v) > 0; }));
  // One outline for each blade; without this the counts after moving would mean nothing.
  ASSERT_EQ(TraceOutlines(*space.rays).size(), 5);
  for (const double offset : {-0.2, 0.01, 0.05, 0.2, 1.0}) {
    const auto moved = slice(misc::MakeAutoPointer<krCollCheck2ManifoldFromCut>(
        layer, space, offset, 0.002, krOpenMPParams::GetWorkerCount()));
    EXPECT_EQ(TraceOutlines(*moved.rays).size(), 5) << "moved by " << offset;
    for (const krRay& ray : *moved.rays) {
      if (ray.GetV() < 3 || ray.GetV() > 27) continue;  // there the walls end
      for (const krPosition& position : ray.GetPositions()) {
        // The derivative of the blade's middle line, 0.4 * v + 0.02 * v * v.
        const double slope = 0.4 + 0.04 * ray.GetV();
        // Dividing by the hypotenuse turns a distance along u into one square to the wall. At v =
        // 10 the slope is 0.8, so an offset of 1 appears as about 1.28 along u. A negative offset
        // counts as 0.
        EXPECT_NEAR(-getDepth(position.u, ray.GetV()) / std::hypot(1, slope), std::max(offset, 0.0), 0.05)
            << "moved by " << offset << " at " << position.u << ", " << ray.GetV();
      }
    }
  }
}

}  // namespace
