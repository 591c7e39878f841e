/*
 * Compares the torus with the brute-force oracle for several proportions, then checks one large
 * element and the refusal of bad radii. The oracle gets the same outline piece by piece, so the
 * two answers share no formula for the shape.
 */
#include "collision/contact/torus.h"

#include <gtest/gtest.h>

#include "collision/contact/dreieck.h"
#include "collision/contact/fehler.h"
#include "collision/contact/tests/orakel.h"

namespace {

TEST(Torus, AgreesWithTheOracle) {
  const struct {
    double ring, tube, bottom;
  } forms[] = {{4, 1, 0}, {1, 3, -2}, {0.5, 0.5, 0}, {45, 5, 0}};
  for (const auto& [ring, tube, bottom] : forms) {
    const double middle = bottom + tube, top = middle + tube;
    // The outline runs from the axis along the flat top, round the outer half of the tube and back
    // along the bottom. The arc must start at the top, as its sense is from +z to +r.
    const prof::Orakel oracle({{{top, 0}, {top, ring}},
                               {{top, ring}, {bottom, ring}, true, {middle, ring}},
                               {{bottom, ring}, {bottom, 0}}});
    for (const bool onGrid : {false, true}) {
      const auto [faults, text] = compareWithOracle(prof::Torus(ring, tube, bottom), oracle, 200, onGrid, 3);
      EXPECT_EQ(faults, 0) << ring << " " << tube << (onGrid ? " on the grid\n" : "\n") << text;
    }
  }
}

// So far from the origin the digits end before the tolerance of the search does.
TEST(Torus, MeasuresLargeElements) {
  const prof::Torus torus(0.5, 1912, 6);
  prof::Dreieck triangle({3592.0093266977146, 10604.652838815342, 662.17381083661348},
                         {10593.997425181853, 12448.081807497163, 8202.4953170625886},
                         {-1040.5713977022369, 2681.5235687408076, -6055.1216155917809});
  // Only the end of the search without an exception is checked, not the distance.
  EXPECT_NO_THROW(triangle.AbstandWerkzeug({}, torus));
}

TEST(Torus, RefusesRadii) {
  EXPECT_THROW(prof::Torus(4, 0, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Torus(-1, 1, 0), prof::WerkzeugFehler);
  // NAN fails every ordered comparison, so a check for values that are too small would not by
  // itself catch it.
  EXPECT_THROW(prof::Torus(NAN, 1, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Torus(4, 1, NAN), prof::WerkzeugFehler);
}

}  // namespace
