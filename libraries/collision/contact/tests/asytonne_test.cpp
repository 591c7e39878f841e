#include "collision/contact/asytonne.h"

#include <gtest/gtest.h>

#include "collision/contact/fehler.h"
#include "collision/contact/kegelstumpf.h"
#include "collision/contact/tests/orakel.h"
#include "collision/primitives/krcollbarrelparams.h"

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
  EXPECT_DOUBLE_EQ(AsyTonne(1, 2, 1, 1, -2).GetHuellradius(), 1 + std::sqrt(2));
  EXPECT_DOUBLE_EQ(AsyTonne(1, 2, 1, 1, 0).GetHuellradius(), std::sqrt(5));
}

TEST(AsyTonne, RefusesOtherShapes) {
  EXPECT_THROW(AsyTonne(4, 4, 6, 2.9, 0), WerkzeugFehler);  // the arc doesn't reach
  EXPECT_THROW(AsyTonne(2, 6, 3, 5, 0), WerkzeugFehler);    // its centre lies above
  EXPECT_THROW(AsyTonne(0, 4, 6, 5, 0), WerkzeugFehler);
  EXPECT_THROW(AsyTonne(4, 4, 6, NAN, 0), WerkzeugFehler);
}

TEST(CreateElement, ChoosesTheClass) {
  const auto isA = [](const cc::krElement& element, const auto& type) { return typeid(*element) == type; };
  EXPECT_TRUE(isA(cc::CreateConeElement(10, 3, 3, 0), typeid(Zylinder_hoch)));
  EXPECT_TRUE(isA(cc::CreateConeElement(6, 3, 3, 0), typeid(Zylinder_flach)));
  EXPECT_TRUE(isA(cc::CreateConeElement(10, 1, 4, 0), typeid(Konus_links_hoch)));
  EXPECT_TRUE(isA(cc::CreateConeElement(4, 4, 1, 0), typeid(Konus_rechts_flach)));
  EXPECT_TRUE(isA(cc::CreateBarrelElement(3, 3, 6, 5, 0), typeid(AsyTonne)));
  EXPECT_TRUE(isA(cc::CreateBarrelElement(3, 3, 6, 1e6, 0), typeid(Zylinder_flach)));
  EXPECT_THROW(cc::CreateConeElement(10, 0, 3, 0), WerkzeugFehler);
  EXPECT_THROW(cc::CreateBarrelElement(3, 3, 6, 2, 0), WerkzeugFehler);
}

TEST(CollBarrelParams, DeriveTheirOtherDimensions) {
  const cc::krTolerance tolerance(measures::krUnitsFactory::Metric, 0.01);
  const cc::krCollBarrelParams barrel({6, 4, 5, 0}, 0, tolerance);
  EXPECT_DOUBLE_EQ(barrel.GetCentreHeight(), 3);
  EXPECT_DOUBLE_EQ(barrel.GetBottomRadius(), 4);
  EXPECT_NEAR(barrel.GetElement().RadiusInHoehe(3), 5, 1e-12);
  EXPECT_THROW(cc::krCollBarrelParams({10, 4, 5, 0}, 0, tolerance), WerkzeugFehler);
  const cc::krCollBarrelAdvancedParams advanced({6, 6, 7, 2, 3}, 0, tolerance);
  EXPECT_DOUBLE_EQ(advanced.GetBottomRadius(), 6);
  EXPECT_DOUBLE_EQ(advanced.GetTopAboveCentre(), 3);
  EXPECT_NEAR(advanced.GetElement().RadiusInHoehe(3), 7, 1e-12);
}

}  // namespace
