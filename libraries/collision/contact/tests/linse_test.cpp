/*
 * Checks lenses, bounded by two equal arcs that meet at the rim and, in the flat variant, by a
 * level disc at top and bottom, against an outline worked out here from height and width. Chosen
 * values cover a line that grazes the rim, the bounding radius and the refused forms.
 */
#include "collision/contact/linse.h"

#include <gtest/gtest.h>

#include "collision/contact/fehler.h"
#include "collision/contact/tests/orakel.h"

namespace {

TEST(Linse, AgreesWithTheOracle) {
  const struct {
    double height, width, flatRadius, bottom;
  } forms[] = {{2, 4, 0, 0}, {4, 4, 0, -1}, {0.5, 10, 0, 3}, {2, 6, 1, 0}, {2, 4, 1, -5}, {3, 80, 20, 0}};
  for (const auto& [height, width, flat, bottom] : forms) {
    const double top = bottom + height, middle = bottom + height / 2, arch = width - 2 * flat;
    // How far the arcs' centres lie beyond the middle, from (height / 2 + offset)² = offset² +
    // (arch / 2)². Height 2 and arch 4 give 12 / 8 = 1.5, so the radius is 1 + 1.5 = 2.5 to the
    // top and sqrt(1.5² + 2²) = 2.5 to the rim.
    const double offset = (arch * arch - height * height) / (4 * height);
    const prof::Profilpunkt rim{middle, width / 2};
    const prof::Orakel oracle({{{top, 0}, {top, flat}},
                               {{top, flat}, rim, true, {middle - offset, flat}},
                               {rim, {bottom, flat}, true, {middle + offset, flat}},
                               {{bottom, flat}, {bottom, 0}}});
    const prof::Linse_flach lens(height, width, flat, bottom);
    for (const bool onGrid : {false, true}) {
      const auto [faults, text] = compareWithOracle(lens, oracle, 200, onGrid, 5);
      EXPECT_EQ(faults, 0) << height << " " << width << " " << flat << (onGrid ? " on the grid\n" : "\n")
                           << text;
    }
  }
}

// The line passes the rim at a fifth of a picometre: too close for a direction from there.
TEST(Linse, MeasuresALineThatAllButTouchesTheRim) {
  const prof::Linse_flach lens(0.0921549583654247, 49.439776109403347, 0.7045262244057412,
                               -17.695751812973405);
  const prof::Vektor from(6.9567704605781815, -23.654849466644272, -17.649917568117782);
  const prof::Vektor to(6.8753017560930063, -23.782692603776841, -17.649533813857516);
  EXPECT_NEAR(lens.AbstandGerade(from, to - from).abstand, 0, 1e-9);
}

TEST(Linse, KnowsItsFarthestPoint) {
  EXPECT_DOUBLE_EQ(prof::Linse(2, 4, 0).GetHuellradius(), std::sqrt(5));
  // The top on the axis, at 5, beats the rim, which is sqrt(4² + 2²) = 4.47 away.
  EXPECT_DOUBLE_EQ(prof::Linse(2, 4, 3).GetHuellradius(), 5);
  EXPECT_DOUBLE_EQ(prof::Linse(2, 4, -5).GetHuellradius(), 5);
  EXPECT_DOUBLE_EQ(prof::Linse_flach(2, 6, 1, 0).GetHuellradius(), std::sqrt(10));
}

TEST(Linse, RefusesOtherForms) {
  EXPECT_THROW(prof::Linse(5, 4, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Linse(0, 4, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Linse(NAN, 4, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Linse(2, 4, INFINITY), prof::WerkzeugFehler);
  // The arched part is 3.9 - 2 = 1.9 wide, less than the height of 2. Equal to the height, as in
  // the last case, is accepted.
  EXPECT_THROW(prof::Linse_flach(2, 3.9, 1, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Linse_flach(2, 6, -0.1, 0), prof::WerkzeugFehler);
  EXPECT_NO_THROW(prof::Linse_flach(2, 4, 1, 0));
}

}  // namespace
