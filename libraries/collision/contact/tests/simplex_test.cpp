/*
 * Checks points, edges and triangles against tool elements: distances in a turned and shifted
 * frame, distances to a bare point, refused input and the contacts along a translation. Expected
 * values come from geometry simple enough to do in the head, from a nested search for the minimum,
 * or from the same question asked at the origin. One test counts the calls a search makes, to show
 * that a triangle carries its last result into the next question.
 */
#include "collision/contact/simplex.h"

#include <gtest/gtest.h>

#include "collision/contact/dreieck.h"
#include "collision/contact/fehler.h"
#include "collision/contact/kante.h"
#include "collision/contact/kegelstumpf.h"
#include "collision/contact/kugel.h"
#include "collision/contact/punkt.h"
#include "collision/contact/tests/orakel.h"

namespace {

using prof::Vektor;

void expectNear(const Vektor& a, const Vektor& b) {
  EXPECT_LT(Distance(a, b), 1e-9) << a.x << " " << a.y << " " << a.z << ", not " << b.x << " " << b.y << " "
                                  << b.z;
}

// What holds for a tool at the origin holds for one that stands elsewhere, with everything turned along.
TEST(Simplex, AnswersInTheWorld) {
  const prof::Zylinder_hoch shank(30, 5, 0);
  const Vektor corners[] = {{9, -4, 20}, {12, 3, 45}, {16, -9, 30}};
  const prof::Kontakt expected = prof::Dreieck(corners[0], corners[1], corners[2]).AbstandWerkzeug({}, shank);
  // Tool and triangle must be clearly apart here, so that the normal compared below has a definite
  // direction.
  ASSERT_GT(expected.abstand, 0.1);
  // The axis (0, 0, -1) has no part in the xy plane and takes the constructor's branch for
  // vertical axes; the others take the general one.
  for (const Vektor& axis : {Vektor(0.6, 0, 0.8), Vektor(0, 0, -1), Vektor(-0.48, 0.64, -0.6)}) {
    const prof::Tippunkt tip({100, -20, 3}, axis);
    const auto place = [&](int i) { return punktInWelt(tip, corners[i]); };
    const prof::Kontakt contact = prof::Dreieck(place(0), place(1), place(2)).AbstandWerkzeug(tip, shank);
    EXPECT_NEAR(contact.abstand, expected.abstand, 1e-9);
    expectNear(contact.normale, richtungInWelt(tip, expected.normale));
    expectNear(contact.punkt, punktInWelt(tip, expected.punkt));
    // Pins the tool's z axis to the given axis, which the distances alone would not show.
    expectNear(punktInWelt(tip, {0, 0, 2}), Vektor(100, -20, 3) + axis * 2);
  }
}

// A ball that counts how often a search asks for the position of a profile point. The counter is
// mutable because the overridden method is const.
class CountingBall : public prof::Kugel {
 public:
  using Kugel::Kugel;
  mutable int calls = 0;

 protected:
  prof::Profillage Lage(prof::Profilpunkt point) const override {
    ++calls;
    return Kugel::Lage(point);
  }
};

TEST(Simplex, ASearchStartsWhereTheLastOneEnded) {
  const CountingBall ball(1, -1);
  // The ball has its centre at the origin and radius 1, so the corner (3, 0, 0) is nearest, at 3 -
  // 1 = 2.
  prof::Dreieck triangle({9, 0, 0}, {9, 5, 1}, {3, 0, 0});
  EXPECT_NEAR(triangle.AbstandWerkzeug({}, ball).abstand, 2, 1e-12);
  // The same triangle object must be asked again, for a new one would have no earlier result to
  // start from.
  ball.calls = 0;
  EXPECT_NEAR(triangle.AbstandWerkzeug({}, ball).abstand, 2, 1e-12);
  EXPECT_EQ(ball.calls, 1);
}

TEST(Simplex, MeasuresToAPoint) {
  const Vektor a(0, 0, 0), b(4, 0, 0), c(0, 3, 1);
  const prof::Dreieck triangle(a, b, c);
  // s runs along the edge from a to b and t from there to c, which covers the whole triangle: t =
  // 1 is c for any s.
  const auto bruteForce = [&](const Vektor& p) {
    return prof::convexMinimum(
        [&](double s) {
          return prof::convexMinimum(
              [&](double t) { return Distance(a + (b - a) * s * (1 - t) + (c - a) * t, p); }, 0, 1);
        },
        0, 1);
  };
  for (double x = -3; x < 7; x += 1.7) {
    for (double y = -3; y < 6; y += 1.3) {
      // With z = x - y the points lie on both sides of the triangle's plane, beside it as well as
      // over it.
      const Vektor p(x, y, x - y);
      EXPECT_NEAR(triangle.AbstandPunkt(p), bruteForce(p), 1e-7) << x << " " << y;
    }
  }
  // 1000 long but only 2e-4 wide; the sharp corner at the origin is nearest, 0.001 away.
  const prof::Dreieck needle({0, 0, 0}, {1000, 1e-4, 0}, {1000, -1e-4, 0});
  EXPECT_DOUBLE_EQ(needle.AbstandPunkt({-0.001, 0, 0}), 0.001);
  EXPECT_DOUBLE_EQ(prof::Kante(a, b).AbstandPunkt({2, 0, 1}), 1);
  EXPECT_DOUBLE_EQ(prof::Kante(a, b).AbstandPunkt({-2, 0, 0}), 2);
  EXPECT_DOUBLE_EQ(prof::Punkt(b).AbstandPunkt({4, 3, 4}), 5);
}

TEST(Simplex, RefusesWhatHasNoExtentOrIsNoNumber) {
  EXPECT_THROW(prof::Dreieck({0, 0, 0}, {1, 1, 1}, {2, 2, 2}), prof::DreiecksFehler);
  EXPECT_THROW(prof::Dreieck({0, 0, 0}, {1, 0, 0}, {0, NAN, 0}), prof::DreiecksFehler);
  // A length of 1e-10 already counts as no extent.
  EXPECT_THROW(prof::Kante({0, 0, 0}, {0, 1e-10, 0}), prof::SimplexFehler);
  EXPECT_THROW(prof::Tippunkt({0, NAN, 0}, {0, 0, 1}), prof::TippunktFehler);
  EXPECT_THROW(prof::Tippunkt({0, 0, 0}, {0, 0, INFINITY}), prof::TippunktFehler);
  // Without a translation there is no direction along which to look for contacts.
  EXPECT_THROW(prof::Punkt({9, 0, 0}).KollisionsIntervall({}, prof::Kugel(1, 0), {0, 0, 0}),
               prof::WerkzeugFehler);
}

TEST(Simplex, FindsTheContactsAlongATranslation) {
  const prof::Kugel ball(2, -2);
  // The ends are multiples of the translation and may exceed 1: the ball of radius 2 touches when
  // its centre is at 8 and at 12, so at 8/4 = 2 and 12/4 = 3.
  const auto interval = prof::Punkt({10, 0, 0}).KollisionsIntervall({}, ball, {4, 0, 0});
  ASSERT_TRUE(interval);
  EXPECT_NEAR(interval->first, 2, 1e-9);
  EXPECT_NEAR(interval->second, 3, 1e-9);
  // The point passes 0.001 outside the ball's radius, so there is no interval.
  EXPECT_FALSE(prof::Punkt({10, 2.001, 0}).KollisionsIntervall({}, ball, {4, 0, 0}));
}

}  // namespace
