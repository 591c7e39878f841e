/*
 * Puts questions with answers worked out by hand to one instance of each kind of element. A row
 * names the element, the question and its input, then the distance, normal and contact point to
 * expect; a single loop asks and compares all three. Distances are negative inside the element. A
 * point inside is its own contact point, and the normal is zero where several directions are
 * equally good.
 */
#include "collision/contact/werkzeug.h"

#include <gtest/gtest.h>

#include "collision/contact/asytonne.h"
#include "collision/contact/kegelstumpf.h"
#include "collision/contact/linse.h"
#include "collision/contact/torus.h"

namespace {

using namespace prof;

// Picks the method the loop calls. For a point the direction in the row stays empty.
enum Frage { Zum_Punkt, Zur_Geraden, Zur_Ebene };

// Height 2, radius 1.5, standing on z = 0.
const Zylinder_flach flat(2, 1.5, 0);
// Reaches from z = -1 to 4, so its middle is at 1.5.
const Zylinder_hoch tall(5, 1, -1);
const Torus torus(4, 1, 0);
// The radius grows from 1 to 3 over a height of 10, so 0.2 for each unit of z.
const Konus_links_hoch cone(10, 1, 3, 0);
// The radius grows from 3 to 4 over a height of 2, so 0.5 for each unit of z.
const Konus_links_flach flatCone(2, 3, 4, 0);
// 2 thick and 4 across: both faces belong to spheres of radius (2² + 1²) / 2 = 2.5, with centres
// at z = 2.5 and -0.5.
const Linse lens(2, 4, 0);
const Linse_flach flatLens(2, 6, 1, 0);
// Radius 2 at both ends, height 10, and a side curved with radius 20.
const AsyTonne barrel(2, 2, 10, 20, 0);

// Worked out by hand.
TEST(Werkzeug, AnswersKnownQuestions) {
  // s and f are the lengths of (1, 0.2) and (1, 0.5), the side normals of the two cones before
  // scaling. wide is the barrel's largest radius, at half height: 2 + 20 - √(20² - 5²), about
  // 2.635.
  const double s = std::sqrt(1.04), f = std::sqrt(1.25), wide = 22 - std::sqrt(375);
  // up is the depth below the cone's top at which the line r = 0.5 is as far from the top as from
  // the side: up = (2.5 - 0.2 up) / s, so up = 2.5 / (s + 0.2) = 2.5 (s - 0.2), because s² - 0.2²
  // = 1. far follows in the same way for the axis, and cut for the flat cone at r = 3.5.
  const double onTube = std::sqrt(0.5), up = 2.5 * (s - 0.2), far = 3 * (s - 0.2), cut = 0.5 / (f + 0.5);
  const struct {
    const Werkzeug& werkzeug;
    Frage frage;
    Vektor point, direction;  // of the line, or the plane's normal
    double distance;
    Vektor normal;  // before it is brought to unit length; zero where it is not unique
    Vektor contact;
  } cases[] = {
      {flat, Zum_Punkt, {0, 0, 3}, {}, 1, {0, 0, 1}, {0, 0, 2}},
      {flat, Zum_Punkt, {2.5, 0, 3}, {}, std::sqrt(2), {1, 0, 1}, {1.5, 0, 2}},
      {flat, Zum_Punkt, {1.2, 0, 0.2}, {}, -0.2, {0, 0, -1}, {1.2, 0, 0.2}},
      {flat, Zum_Punkt, {0.2, 0, 1}, {}, -1, {}, {0.2, 0, 1}},
      {flat, Zum_Punkt, {1, 0, 0.5}, {}, -0.5, {}, {1, 0, 0.5}},
      {flat, Zur_Geraden, {1, 0, 5}, {0, 0, 1}, -0.5, {1, 0, 0}, {1, 0, 1}},
      {flat, Zur_Geraden, {-5, 0, 1.2}, {10, 0, 0}, -0.8, {0, 0, 1}, {0, 0, 1.2}},
      {flat, Zur_Geraden, {3, 0, 0}, {0, 1, 1}, 1.5, {1, 0, 0}, {1.5, 0, 0}},
      {flat, Zur_Ebene, {1.5, 0, 0.3}, {1, 0, -1}, -0.15, {1, 0, -1}, {1.35, 0, 0.15}},
      {flat, Zur_Ebene, {2, 0, 0}, {1, 0, -1}, 0.5 / std::sqrt(2), {1, 0, -1}, {1.5, 0, 0}},
      {tall, Zum_Punkt, {0, 0, 1.5}, {}, -1, {}, {0, 0, 1.5}},
      {tall, Zum_Punkt, {0.3, 0, 0.2}, {}, -0.7, {1, 0, 0}, {0.3, 0, 0.2}},
      {torus, Zum_Punkt, {4.5, 0, 1}, {}, -0.5, {1, 0, 0}, {4.5, 0, 1}},
      {torus, Zur_Geraden, {6, 0, 0}, {0, 0, 1}, 1, {1, 0, 0}, {5, 0, 1}},
      {torus, Zur_Geraden, {-10, 0, 3}, {20, 0, 0}, 1, {0, 0, 1}, {0, 0, 2}},
      {torus, Zur_Geraden, {6, 0, 1}, {1, 0, 1}, std::sqrt(2) - 1, {1, 0, -1}, {4 + onTube, 0, 1 - onTube}},
      {torus, Zur_Ebene, {0, 0, 3}, {0, 0, -1}, 1, {0, 0, 1}, {0, 0, 2}},
      {torus, Zur_Ebene, {3, 0, 0}, {1, 0, 0}, -1, {1, 0, 0}, {3, 0, 1}},
      {cone, Zum_Punkt, {0, 0, 5}, {}, -2 / s, {}, {0, 0, 5}},
      {cone, Zum_Punkt, {1.5, 0, -1}, {}, f, {0.5, 0, -1}, {1, 0, 0}},
      {cone, Zur_Geraden, {5, 0, 0}, {0, 0, 1}, 2, {1, 0, 0}, {3, 0, 10}},
      {cone, Zur_Geraden, {0.5, 0, 0}, {0, 0, 1}, -up, {}, {0.5, 0, 10 - up}},
      {cone, Zur_Ebene, {0, 0, 5}, {0, 0, 1}, -2 / s, {0, 0, 1}, {0, 0, 5}},
      {cone, Zur_Ebene, {5, 0, 0}, {1, 0, 0}, 2, {1, 0, 0}, {3, 0, 10}},
      // along the side
      {cone, Zur_Ebene, {1 + s, 0, 0}, {1, 0, -0.2}, 1, {1, 0, -0.2}, {3 - far / 5, 0, 10 - far}},
      {flatCone, Zur_Ebene, {2.8, 0, 0}, {1, 0, -0.5}, -0.2 / f, {1, 0, -0.5}, {3.3, 0, 1}},
      {flatCone, Zum_Punkt, {6, 0, 5}, {}, std::sqrt(13), {2, 0, 3}, {4, 0, 2}},
      {flatCone, Zum_Punkt, {4.5, 0, 0.5}, {}, f, {1, 0, -0.5}, {3.5, 0, 1}},
      {flatCone, Zur_Geraden, {3.5, 0, 0}, {0, 0, 1}, -cut, {}, {3.5, 0, 2 - cut}},
      {flatCone, Zur_Geraden, {0, 0, 0.5}, {1, 0, 1}, -1, {}, {0.5, 0, 1}},
      {lens, Zum_Punkt, {1, 0, 1}, {}, std::sqrt(3.25) - 2.5, {}, {1, 0, 1}},
      {lens, Zum_Punkt, {1, 0, 1.5}, {}, std::sqrt(5) - 2.5, {1, 0, 2}, {1, 0, 1.5}},
      {lens, Zur_Geraden, {3, 0, 0}, {0, 0, 1}, 1, {1, 0, 0}, {2, 0, 1}},
      {lens, Zur_Geraden, {0, 0, -1}, {1, 0, 1}, std::sqrt(6.125) - 2.5, {1, 0, -1}, {1.75, 0, 0.75}},
      {lens, Zur_Ebene, {1, 0, 0}, {1, 0, 0}, std::sqrt(3.25) - 2.5, {1, 0, 0}, {1, 0, 1}},
      {flatLens, Zum_Punkt, {0.5, 0, 1.5}, {}, -0.5, {0, 0, 1}, {0.5, 0, 1.5}},
      {flatLens, Zur_Ebene, {4, 0, 0}, {1, 0, 0}, 1, {1, 0, 0}, {3, 0, 1}},
      {barrel, Zum_Punkt, {0, 0, 5}, {}, -wide, {}, {0, 0, 5}},
      {barrel, Zum_Punkt, {0, 0, 2}, {}, -2, {0, 0, -1}, {0, 0, 2}},
      {barrel, Zur_Geraden, {wide + 1, 0, 0}, {0, 0, 1}, 1, {1, 0, 0}, {wide, 0, 5}},
      {barrel, Zur_Ebene, {0, 0, 5}, {0, 0, 1}, -wide, {0, 0, 1}, {0, 0, 5}},
      {barrel, Zur_Ebene, {0, 0, 11}, {0, 0, -1}, 1, {0, 0, 1}, {0, 0, 10}},
  };
  for (const auto& c : cases) {
    // The loop variable has to be a reference, for the row number, counted from 0, is taken from
    // its address.
    SCOPED_TRACE(testing::Message() << "row " << &c - cases);
    // The conversions to Kontakt give all branches one type. Only the plane's normal is brought to
    // unit length; a line's direction goes in as written, such as (10, 0, 0).
    const Kontakt found = c.frage == Zum_Punkt ? Kontakt(c.werkzeug.AbstandPunkt(c.point))
                          : c.frage == Zur_Geraden
                              ? Kontakt(c.werkzeug.AbstandGerade(c.point, c.direction))
                              : c.werkzeug.AbstandEbene(c.point, c.direction.Normalized());
    EXPECT_NEAR(found.abstand, c.distance, 1e-12);
    // A zero normal stands for no unique direction and has no length to divide by, so it is
    // compared as it is.
    const Vektor normal = c.normal == Vektor() ? c.normal : c.normal.Normalized();
    EXPECT_LT(Distance(found.normale, normal), 1e-12)
        << found.normale.x << " " << found.normale.y << " " << found.normale.z;
    EXPECT_LT(Distance(found.punkt, c.contact), 1e-12)
        << found.punkt.x << " " << found.punkt.y << " " << found.punkt.z;
  }
}

}  // namespace
