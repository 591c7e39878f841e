/*
 * Checks that a ball answers as the brute-force oracle does, for random points and for points on a
 * grid, and that radii just below 1e-9 and NaN are refused.
 */
#include "collision/contact/kugel.h"

#include <gtest/gtest.h>

#include "collision/contact/fehler.h"
#include "collision/contact/tests/orakel.h"

namespace {

TEST(Kugel, AgreesWithTheOracle) {
  const struct {
    double radius, bottom;
  } balls[] = {{2, -3}, {5, 0}, {0.5, 10}};
  for (const auto& [radius, bottom] : balls) {
    const double middle = bottom + radius;
    // Turned about the axis, a half circle from the top point to the bottom one gives the ball.
    const prof::Orakel oracle({{{bottom + 2 * radius, 0}, {bottom, 0}, true, {middle, 0}}});
    const prof::Kugel ball(radius, bottom);
    for (const bool onGrid : {false, true}) {
      const auto [faults, text] = compareWithOracle(ball, oracle, 100, onGrid, 1);
      EXPECT_EQ(faults, 0) << radius << (onGrid ? " on the grid\n" : "\n") << text;
    }
  }
}

TEST(Kugel, RefusesRadii) {
  EXPECT_NO_THROW(prof::Kugel(1e-9, 0));
  EXPECT_THROW(prof::Kugel(9e-10, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Kugel(NAN, 0), prof::WerkzeugFehler);
}

}  // namespace
