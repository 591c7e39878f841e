/*
 * Checks cylinders and cones, in their flat and tall variants, against the brute-force oracle. A
 * Form holds the numbers from which both the element and the oracle's outline are built, so the
 * two describe the same body. The comparison accepts whichever of several equally near points is
 * reported, so chosen lines and planes pin that down, and further values cover almost level edges
 * and refused proportions.
 */
#include "collision/contact/kegelstumpf.h"

#include <gtest/gtest.h>

#include "collision/contact/fehler.h"
#include "collision/contact/tests/orakel.h"

namespace {

using prof::Vektor;

struct Form {
  double height, bottomRadius, topRadius, z;
};

// Bottom face, side and top face. The axis is no piece, since it isn't part of the surface.
prof::Orakel makeOracle(const Form& form) {
  const prof::Profilpunkt bottom{form.z, form.bottomRadius}, top{form.z + form.height, form.topRadius};
  return prof::Orakel({{{bottom.z, 0}, bottom}, {bottom, top}, {top, {top.z, 0}}});
}

// One pass with random points and one on a grid of halves, where points can fall exactly on axis,
// faces and rims.
void expectAgreement(const prof::Werkzeug& element, const Form& form) {
  for (const bool onGrid : {false, true}) {
    const auto [faults, text] = compareWithOracle(element, makeOracle(form), 200, onGrid, 2);
    EXPECT_EQ(faults, 0) << form.height << " " << form.bottomRadius << " " << form.topRadius << " " << form.z
                         << (onGrid ? " on the grid\n" : "\n") << text;
  }
}

TEST(Kegelstumpf, CylindersAgreeWithTheOracle) {
  for (const Form& form : {Form{2, 1.5, 1.5, 0}, {1, 5, 5, -0.5}, {4, 2, 2, 0}, {2e-9, 2, 2, 16}}) {
    expectAgreement(prof::Zylinder_flach(form.height, form.bottomRadius, form.z), form);
  }
  for (const Form& form : {Form{5, 1, 1, -1}, {8, 1.5, 1.5, 0}, {80, 12.5, 12.5, 0}}) {
    expectAgreement(prof::Zylinder_hoch(form.height, form.bottomRadius, form.z), form);
  }
}

TEST(Kegelstumpf, ConesAgreeWithTheOracle) {
  for (const Form& form : {Form{2, 3, 4, 0}, {4, 1, 4, -2}, {1, 0.5, 60, 0}, {3e-8, 0.5, 50, 0}}) {
    expectAgreement(prof::Konus_links_flach(form.height, form.bottomRadius, form.topRadius, form.z), form);
    // The same cone upside down: the radii change places, while z remains the bottom.
    const Form mirrored{form.height, form.topRadius, form.bottomRadius, form.z};
    expectAgreement(prof::Konus_rechts_flach(form.height, form.topRadius, form.bottomRadius, form.z),
                    mirrored);
  }
  for (const Form& form : {Form{10, 1, 3, 0}, {6, 0.5, 1, -3}}) {
    expectAgreement(prof::Konus_links_hoch(form.height, form.bottomRadius, form.topRadius, form.z), form);
    const Form mirrored{form.height, form.topRadius, form.bottomRadius, form.z};
    expectAgreement(prof::Konus_rechts_hoch(form.height, form.topRadius, form.bottomRadius, form.z),
                    mirrored);
  }
}

// The deciding point of a line or plane is not unique where it runs along a face or the side.
TEST(Kegelstumpf, ChoosesTheContactPoint) {
  const prof::Zylinder_flach flat(2, 1.5, 0);
  const prof::Zylinder_hoch tall(5, 1, -1);
  // A horizontal direction stands for the edge from point to point + direction, another one for an
  // endless line. The last line for flat passes through (0, 0, 1), 1 from both faces and 1.5 from
  // the side, hence -1. The body of tall runs from -1 to 4, so its half height is 1.5.
  const struct {
    const prof::Werkzeug& element;
    Vektor point, direction;
    double distance;
    Vektor contact;
  } lines[] = {
      {flat, {3, 0, 5}, {0, 0, 1}, 1.5, {1.5, 0, 1}},        // beside the side, at half the height
      {flat, {0.3, 0, 0}, {0, 0, 1}, -1, {0.3, 0, 1}},       // between the faces
      {flat, {-5, 0, 3}, {10, 0, 0}, 1, {0, 0, 2}},          // over the top, on the axis
      {flat, {-1, 0.5, 3}, {0.5, 0, 0}, 1, {-0.5, 0.5, 2}},  // the end of an edge over the top
      {flat, {-1, 0, 0}, {1, 0, 1}, -1, {0, 0, 1}},         {tall, {0, 0, 9}, {0, 0, 1}, -1, {0, 0, 1.5}},
  };
  for (const auto& [element, point, direction, distance, contact] : lines) {
    const prof::Kontakt found = element.AbstandGerade(point, direction);
    EXPECT_NEAR(found.abstand, distance, 1e-12);
    EXPECT_LT(Distance(found.punkt, contact), 1e-12)
        << found.punkt.x << " " << found.punkt.y << " " << found.punkt.z;
  }
  EXPECT_LT(Distance(flat.AbstandEbene({2, 0, 0}, {-1, 0, 0}).punkt, {1.5, 0, 1}), 1e-12);
  // The plane was given with a normal towards the body; the reported normal points from the body
  // to the plane.
  EXPECT_LT(Distance(flat.AbstandEbene({2, 0, 0}, {-1, 0, 0}).normale, {1, 0, 0}), 1e-12);
  EXPECT_LT(Distance(flat.AbstandEbene({7, 5, 3}, {0, 0, -1}).punkt, {0, 0, 2}), 1e-12);
}

// An edge that falls by 3 in 100,000 comes 0.0015 closer on its way from the axis to the rim.
TEST(Kegelstumpf, FollowsAnAlmostHorizontalEdgeToTheRim) {
  const prof::Zylinder_flach disc(10, 50, 0);
  // Above the rim at x = 50 the edge has fallen by 0.006 * 150 / 200 = 0.0045, to 10.5003, and the
  // face is at 10.
  EXPECT_NEAR(disc.AbstandGerade({-100, 0, 10.5048}, {200, 0, -0.006}).abstand, 0.5003, 1e-7);
  // From axis to rim this edge falls by only 5e-9, which the tolerance of 1e-9 still tells apart.
  EXPECT_NEAR(disc.AbstandGerade({-100, 0, 10.50180001}, {200, 0, -2e-8}).abstand, 0.501799995, 1e-9);
}

TEST(Kegelstumpf, RefusesOtherProportions) {
  // A height equal to the diameter belongs to the flat cylinder and not to the tall one.
  EXPECT_NO_THROW(prof::Zylinder_flach(2, 1, 0));
  EXPECT_THROW(prof::Zylinder_hoch(2, 1, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Zylinder_flach(2.1, 1, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Zylinder_flach(5e-10, 1, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Zylinder_flach(NAN, 1, 0), prof::WerkzeugFehler);
  EXPECT_NO_THROW(prof::Konus_links_flach(4, 1, 4, 0));
  EXPECT_THROW(prof::Konus_links_hoch(4, 1, 4, 0), prof::WerkzeugFehler);
  // Refused because it widens from 1 to 4; the accepted ones above narrow upwards.
  EXPECT_THROW(prof::Konus_rechts_flach(4, 1, 4, 0), prof::WerkzeugFehler);
  EXPECT_THROW(prof::Konus_links_hoch(10, 0, 3, 0), prof::WerkzeugFehler);
}

}  // namespace
