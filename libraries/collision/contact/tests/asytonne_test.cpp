/*
 * Checks the barrel, whose side is an arc, against the brute-force oracle, for both ways of
 * building it: from radii, height and arc radius, and from a circle cut at two heights. The oracle
 * gets the same outline as pieces with the arc running from the top down, the order its arcs need.
 * Bounding radius, clipping at the axis and refused shapes are held against values worked out by
 * hand.
 */
#include "collision/contact/asytonne.h"

#include <gtest/gtest.h>

#include "collision/contact/fehler.h"
#include "collision/contact/tests/orakel.h"

namespace {

using namespace prof;

// Flat and tall, even and uneven ones, with the arc's centre on either side of the axis.
TEST(AsyTonne, AgreesWithTheOracle) {
  const struct {
    double bottom, top, height, arc, z;
  } forms[] = {{4, 4, 6, 5, 0},   {2, 2, 10, 20, 0}, {3, 2, 10, 20, -4},
               {5, 5, 10, 20, 0}, {8, 7, 3, 2, 1},   {1, 2, 1, 1, -2}};
  for (const auto& form : forms) {
    const Profilpunkt bottom{form.z, form.bottom}, top{form.z + form.height, form.top};
    const Profilpunkt centre = getTonnenzentrum(bottom, top, form.arc);
    const Orakel oracle({{{top.z, 0}, top}, {top, bottom, true, centre}, {bottom, {bottom.z, 0}}});
    const AsyTonne barrel(form.bottom, form.top, form.height, form.arc, form.z);
    for (const bool onGrid : {false, true}) {
      const auto [faults, text] = compareWithOracle(barrel, oracle, 200, onGrid, 13);
      EXPECT_EQ(faults, 0) << form.bottom << " " << form.arc << (onGrid ? " on the grid\n" : "\n") << text;
    }
  }
  // The farthest point lies on the arc: its centre, at height -1 and radius 1, is sqrt(2) from the
  // origin, and the arc adds 1. With the bottom at 0, that direction would meet the circle at
  // height 1.71, above the top at 1, so the upper corner decides with sqrt(5).
  EXPECT_DOUBLE_EQ(AsyTonne(1, 2, 1, 1, -2).GetHuellradius(), 1 + std::sqrt(2));
  EXPECT_DOUBLE_EQ(AsyTonne(1, 2, 1, 1, 0).GetHuellradius(), std::sqrt(5));
}

// Pieces of a circle with its centre before, on and beyond the axis; within, above and below the heights.
TEST(AsyTonne, TakesAnyPieceOfAnArc) {
  const struct {
    Profilpunkt centre;
    double radius, bottom, top;
  } forms[] = {
      {{5, 2}, 4, 3, 8}, {{0, 3}, 5, 1, 4}, {{0, 0}, 5, -4, -1}, {{3, -6}, 10, 4, 9}, {{9, -2}, 8, 2, 5}};
  for (const auto& form : forms) {
    const auto rim = [&](double z) {
      const double height = z - form.centre.z;
      return Profilpunkt{z, form.centre.r + std::sqrt(form.radius * form.radius - height * height)};
    };
    const Profilpunkt bottom = rim(form.bottom), top = rim(form.top);
    const Orakel oracle({{{top.z, 0}, top}, {top, bottom, true, form.centre}, {bottom, {bottom.z, 0}}});
    const AsyTonne barrel(form.centre, form.radius, form.bottom, form.top);
    const auto [faults, text] = compareWithOracle(barrel, oracle, 200, false, 17);
    EXPECT_EQ(faults, 0) << form.centre.z << " " << form.centre.r << "\n" << text;
  }
  // The circle meets the axis at heights -4 and 4, as 5² - 3² = 4², so a bottom at -9 moves up to
  // -4. From 4 to 6 nothing is left of it, and a centre at radius -5 lets it touch the axis in a
  // single point.
  EXPECT_EQ(AsyTonne({0, -3}, 5, -9, 1).GetUnten(), Profilpunkt(-4, 0));
  EXPECT_THROW(AsyTonne({0, -3}, 5, 4, 6), WerkzeugFehler);
  EXPECT_THROW(AsyTonne({0, -5}, 5, -1, 1), WerkzeugFehler);
}

TEST(AsyTonne, RefusesOtherShapes) {
  EXPECT_THROW(AsyTonne(4, 4, 6, 2.9, 0), WerkzeugFehler);  // the arc doesn't reach
  EXPECT_THROW(AsyTonne(2, 6, 3, 5, 0), WerkzeugFehler);    // its centre lies above
  EXPECT_THROW(AsyTonne(0, 4, 6, 5, 0), WerkzeugFehler);
  EXPECT_THROW(AsyTonne(4, 4, 6, NAN, 0), WerkzeugFehler);
}

}  // namespace
