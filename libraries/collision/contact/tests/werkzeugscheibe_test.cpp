/*
 * Compares a slice cut from a ball, and a flat disc without thickness, with the brute-force
 * oracle. The outlines are built by hand from the ball's equation.
 */
#include "collision/contact/werkzeugscheibe.h"

#include <gtest/gtest.h>

#include "collision/contact/fehler.h"
#include "collision/contact/kreisscheibe.h"
#include "collision/contact/kugel.h"
#include "collision/contact/tests/orakel.h"

namespace {

using namespace prof;

TEST(Werkzeugscheibe, AgreesWithTheOracle) {
  const Kugel ball(5, 0);
  const struct {
    double bottom, top;
  } cuts[] = {{2, 8}, {1, 5}, {6, 7}, {0, 5}, {5, 10}, {-1, 3}};
  for (const auto& [bottom, top] : cuts) {
    // The ball reaches from z = 0 to 10. The cut from -1 to 3 goes beyond it, and without the
    // limits radius(-1) would take the root of 25 - 36.
    const double z0 = std::max(bottom, 0.0), z1 = std::min(top, 10.0);
    const auto radius = [](double z) { return std::sqrt(25 - (z - 5) * (z - 5)); };
    // The arc starts at the upper cut because its sense runs from +z to +r. For the cut {2, 8}
    // both ends have radius √(25 - 9) = 4.
    const Orakel oracle({{{z1, 0}, {z1, radius(z1)}},
                         {{z1, radius(z1)}, {z0, radius(z0)}, true, {5, 0}},
                         {{z0, radius(z0)}, {z0, 0}}});
    for (const bool onGrid : {false, true}) {
      const auto [faults, text] =
          compareWithOracle(Werkzeugscheibe(ball, bottom, top), oracle, 200, onGrid, 5);
      EXPECT_EQ(faults, 0) << bottom << " to " << top << (onGrid ? " on the grid\n" : "\n") << text;
    }
  }
  EXPECT_THROW(Werkzeugscheibe(ball, 3, 3), WerkzeugFehler);
}

TEST(Kreisscheibe, AgreesWithTheOracle) {
  // With no thickness, the outline runs out to the rim and back along the same line.
  const Orakel oracle({{{4, 0}, {4, 3}}, {{4, 3}, {4, 0}}});
  const Kreisscheibe disc(3, 4);
  // The rim is farthest from the origin: √(3² + 4²) = 5.
  EXPECT_EQ(disc.GetHuellradius(), 5);
  for (const bool onGrid : {false, true}) {
    const auto [faults, text] = compareWithOracle(disc, oracle, 200, onGrid, 9);
    EXPECT_EQ(faults, 0) << (onGrid ? "on the grid\n" : "") << text;
  }
}

}  // namespace
