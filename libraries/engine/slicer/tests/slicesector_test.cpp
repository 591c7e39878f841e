/*
 * Slices bodies given by formulas and compares the rays that SliceSector writes into the space
 * with the same formulas. On the cylinder u is an angle, 10 * u the length along the circumference
 * of 20 pi, and v runs along the axis. The first test checks the order, links and places of the
 * positions, then asks a checker built from the rays about random points. The second checks the
 * witness numbers and counts the searches for them.
 */
#include "engine/slicer/slicesector.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>

#include "engine/slicer/krraylistchecker.h"
#include "engine/slicer/tests/formulabody.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;

// Discs that come again in each sector of a cylinder, also across the borders of sectors.
TEST(SliceSector, SeesTheWholeBody) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> share(0, 1);
  for (const int sectorCount : {1, 2, 5, 13}) {
    for (int body = 0; body < 20; ++body) {
      SCOPED_TRACE(std::to_string(sectorCount) + " " + std::to_string(body));
      const double width = 20 * pi / sectorCount;
      std::vector<Disc> discs(1 + random() % 3);
      for (Disc& disc : discs)
        disc = {width * share(random), 30 * share(random),
                (0.1 + 0.5 * share(random)) * std::min(width, 15.0)};
      const auto getDepth = [&](double u, double v) {
        double depth = -1e9;
        for (const Disc& disc : discs) {
          // The signed way from the nearest copy of the disc, at most half a width long. With 5
          // sectors the width is 12.57, so 10 becomes -2.57.
          const double aside = std::remainder(10 * u - disc.u, width);
          for (const double other : {aside, std::abs(aside) - width})
            depth = std::max(depth, disc.radius - std::hypot(other, v - disc.v));
        }
        return depth;
      };
      krRotaryConfigurationSpace space;
      SliceSector(MakeParams(misc::MakeAutoPointer<CylinderLayer>(),
                             [&](double u, double v) { return getDepth(u, v) > 0; }),
                  sectorCount, space);
      for (const krRay& ray : *space.rays) {
        // The body is the same in each sector, and a ray around the cylinder enters it as often as
        // it leaves. A ray wholly inside or outside has 0 positions.
        EXPECT_EQ(ray.GetPositions().size() % static_cast<size_t>(2 * sectorCount), 0);
        double before = -1;
        for (const krPosition& position : ray.GetPositions()) {
          EXPECT_GT(position.u, before);
          EXPECT_LT(position.u, 2 * pi);
          before = position.u;
          EXPECT_NEAR(getDepth(position.u, ray.GetV()), 0, 0.01);
          EXPECT_EQ(position.witness, 7);
          EXPECT_EQ(&position.GetNext().GetPrevious(), &position);
          EXPECT_EQ(&position.GetPrevious().GetNext(), &position);
        }
      }
      const krRayListChecker checker(space.rays, true);
      for (int i = 0; i < 1000; ++i) {
        const double u = 2 * pi * share(random), v = 30 * share(random), depth = getDepth(u, v);
        // Between two rays the border is known only roughly, so points less than 1 away from it
        // don't count.
        if (std::abs(depth) < 1) continue;
        ASSERT_EQ(checker.Check(u, v), depth > 0) << u << ", " << v << " depth " << depth;
      }
    }
  }
}

// A disc in each of 13 sectors, in stripes that are numbered disc by disc, but for one that counts backwards.
TEST(SliceSector, FindsWitnessesOfAllSectorsWithFewSearches) {
  constexpr int kSectors = 13;
  constexpr double kWidth = 20 * pi / kSectors;
  // Static, since the local struct below can't use automatic variables of the test.
  static const auto collides = [](double u, double v) {
    return std::hypot(std::remainder(10 * u - 2.4, kWidth), (v - 15) / 5) < 2;
  };
  // At u = 0.6 and v = 10 disc 1 and stripe 3 make 103. Disc 4 has 496 at that height, so adding
  // 100 per sector fails there.
  static const auto getNumber = [](double u, double v) {
    const auto disc = static_cast<uint64_t>(10 * u / kWidth), stripe = static_cast<uint64_t>(v / 3);
    return 100 * disc + (disc == 4 ? 99 - stripe : stripe);
  };
  // Threads have witnesses of their own.
  static thread_local uint64_t witness;
  struct Body : FormulaBody {
    Body() : FormulaBody(collides) {}
    bool CheckAndStoreWitness(double u, double v) override {
      // The first sector is left out here and in the count of positions below, so that both cover
      // the same 12 sectors.
      searches += 10 * u > kWidth;
      witness = getNumber(u, v);
      return collides(u, v);
    }
    // As with facets, a little deeper others are touched, too.
    bool CheckWitness(double u, double v) override {
      const double deeper = 0.0005;
      return collides(u, v) &&
             (witness == getNumber(u, v) || (collides(u - deeper, v) && collides(u + deeper, v)));
    }
    void SetWitness(uint64_t number) override { witness = number; }
    uint64_t GetWitness() const override { return witness; }
    std::atomic<size_t> searches = 0;
  };
  krSlicerParams params = MakeParams(misc::MakeAutoPointer<CylinderLayer>(), collides);
  const auto body = misc::MakeAutoPointer<Body>();
  params.collCheck = body;
  krRotaryConfigurationSpace space;
  SliceSector(params, kSectors, space);
  size_t count = 0;
  for (const krRay& ray : *space.rays) {
    for (const krPosition& position : ray.GetPositions()) {
      if (10 * position.u < kWidth) continue;
      EXPECT_EQ(position.witness, getNumber(position.u, ray.GetV()));
      ++count;
    }
  }
  // Less than one full search for four positions: most witnesses must come from cheaper checks.
  EXPECT_LT(body->searches, count / 4);
}

}  // namespace
