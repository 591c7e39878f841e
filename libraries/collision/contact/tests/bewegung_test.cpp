/*
 * Checks when a moving tool touches a triangle or a point, and when the wall of a hollow tool
 * does. A motion gives position and axis for t from 0 to 1, and the intervals of contact it yields
 * are compared with distances or depths sampled at many t. A counting wrapper around the simplex
 * also limits the distance queries, as a search that is right but creeps would otherwise pass.
 * Random cases come from fixed seeds, and several tests demand a least number of contacts so that
 * they can't pass on misses alone.
 */
#include "collision/contact/bewegung.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "collision/contact/dreieck.h"
#include "collision/contact/fehler.h"
#include "collision/contact/hohlwerkzeug.h"
#include "collision/contact/kegelstumpf.h"
#include "collision/contact/kreisscheibe.h"
#include "collision/contact/kugel.h"
#include "collision/contact/punkt.h"
#include "collision/contact/torus.h"

namespace {

using namespace prof;

// Counts how often the distance of a piece of a mesh is asked for.
template <class Art>
class Zaehler : public Simplex {
 public:
  explicit Zaehler(const Art& simplex) : simplex_(simplex) {}
  Ecken GetEcken() const override { return simplex_.GetEcken(); }
  // Counts, then forwards, so the search sees the same distances as without the wrapper. Sampling
  // through the same wrapper raises the count too.
  Kontakt AbstandWerkzeug(const Tippunkt& tip, const Werkzeug& element) override {
    ++count;
    return simplex_.AbstandWerkzeug(tip, element);
  }
  double AbstandPunkt(const Vektor& point) const override { return simplex_.AbstandPunkt(point); }
  int count = 0;

 private:
  // Held by value, so the wrapper may be built from a temporary Dreieck or Punkt.
  Art simplex_;
};

// Numbers, points and axes from one seeded generator, so that a failing index turns up again on
// the next run.
class Zufall {
 public:
  explicit Zufall(unsigned seed) : random_(seed) {}
  double Number(double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(random_);
  }
  Vektor Point(double size) { return {Number(-size, size), Number(-size, size), Number(-size, size)}; }
  Vektor Axis() { return Point(1).Normalized(); }

 private:
  std::mt19937 random_;
};

TEST(Bewegung, TurnsTheAxisFromStartToEnd) {
  // A turn of 90 degrees: half way the axis stands at 45 degrees, with both parts sqrt(0.5), while
  // the origin moves straight from (1, 2, 3) to (3, 2, 3).
  const Bewegung quarter({1, 2, 3}, {0, 0, 1}, {3, 2, 3}, {1, 0, 0});
  const double half = std::sqrt(0.5);
  EXPECT_LT(Distance(quarter.TippunktBei(0.5).z, {half, 0, half}), 1e-15);
  EXPECT_EQ(quarter.TippunktBei(0.5).ursprung, Vektor(2, 2, 3));
  // Opposite axes leave the plane of the turn open, so only what holds in each such plane is
  // asked: the end is reached, and half way the axis is perpendicular to the start.
  const Bewegung back({0, 0, 0}, {0, 0, 1}, {0, 0, 0}, {0, 0, -1});
  EXPECT_LT(Distance(back.TippunktBei(1).z, {0, 0, -1}), 1e-15);
  EXPECT_NEAR(back.TippunktBei(0.5).z.z, 0, 1e-15);
}

// The interval holds exactly the moments at which the distance is 0 or less.
TEST(Bewegung, FindsFirstAndLastContact) {
  const Zylinder_hoch cylinder(20, 3, 0);
  const Kugel ball(4, 0);
  const Kreisscheibe disc(5, 2);
  const Werkzeug* const elements[] = {&cylinder, &ball, &disc};
  Zufall random(7);
  int touching = 0, calls = 0;
  for (int i = 0; i < 400; ++i) {
    const Werkzeug& element = *elements[i % 3];
    const Vektor axis = random.Axis();
    // Odd cases only slide, even ones turn as well. As i % 3 picks the element, each element meets
    // both kinds.
    const Vektor endAxis = i % 2 ? axis : (axis + random.Point(0.5)).Normalized();
    const Bewegung motion(random.Point(15), axis, random.Point(15), endAxis);
    const Vektor corner = random.Point(10);
    Zaehler triangle(Dreieck(corner, corner + random.Point(8), corner + random.Point(8)));
    const auto interval = motion.KollisionsIntervall(element, triangle);
    // Read before the sampling below, which asks through the same counter.
    calls += triangle.count;
    touching += interval.has_value();
    for (int k = 0; k <= 200; ++k) {
      const double t = k / 200.0;
      const double distance = triangle.AbstandWerkzeug(motion.TippunktBei(t), element).abstand;
      const bool isWithin = interval && t >= interval->first - 1e-7 && t <= interval->second + 1e-7;
      EXPECT_TRUE(isWithin || distance > 0) << i << " at " << t;
    }
    if (!interval) continue;
    for (const double t : {interval->first, interval->second}) {
      // An end at 0 or 1 may only mean that the motion starts or stops in contact; one strictly
      // between has to be a moment of distance 0.
      if (t > 0 && t < 1) {
        EXPECT_NEAR(triangle.AbstandWerkzeug(motion.TippunktBei(t), element).abstand, 0, 1.1e-8) << i;
      }
    }
  }
  EXPECT_GT(touching, 50);
  EXPECT_LT(calls, 3000);
}

// A shank that turns close to a wall, around the wall's normal and a little off it.
TEST(Bewegung, PassesAWallInFewSteps) {
  const Zylinder_hoch shank(100, 5, 0);
  // The wall stands 2.5e-6 away from the side of the shank, with its normal along x.
  const Dreieck wall({5 + 2.5e-6, -500, -500}, {5 + 2.5e-6, 500, -500}, {5 + 2.5e-6, 0, 800});
  const auto turn = [&](const Vektor& pivot) {
    Zaehler counter(wall);
    // Turns the axis by 0.1 radians about pivot. The short form of the rotation is enough because
    // pivot is perpendicular to the axis.
    const Vektor axis = Vektor(0, 0, 1), end = axis * std::cos(0.1) + pivot.Cross(axis) * std::sin(0.1);
    const auto interval = Bewegung({0, 0, 0}, axis, {0, 0, 0}, end).KollisionsIntervall(shank, counter);
    EXPECT_LT(counter.count, 20);
    return interval;
  };
  EXPECT_FALSE(turn({1, 0, 0}));
  // With the pivot off by 0.001 the axis gains 0.001 * sin(0.1), about 1e-4, towards the wall. At
  // the height of 100 that makes 0.01, far more than the gap.
  EXPECT_TRUE(turn(Vektor(1, 0.001, 0).Normalized()));
}

// Finishing: the tool leans over while it slides across a surface, closer to it than a thousandth.
TEST(Bewegung, SlidesOverASurfaceInFewSteps) {
  const Kugel ball(5, 0);
  const Zylinder_hoch shank(30, 5, 0);
  const Torus bull(4, 2, 0);
  for (const Werkzeug* element : {(const Werkzeug*)&ball, (const Werkzeug*)&shank, (const Werkzeug*)&bull}) {
    // Puts the tool 1e-5 above the plane z = 0. Seen from the tool, straight down is -cos(lean) in
    // height and sin(lean) in radius, and Reichweite tells how far the element extends that way
    // from its origin.
    const auto standAt = [&](double x, double lean) -> std::pair<Vektor, Vektor> {
      return {{x, 0, element->Reichweite({-std::cos(lean), std::sin(lean)}) + 1e-5},
              {std::sin(lean), 0, std::cos(lean)}};
    };
    const auto [start, startAxis] = standAt(0, 0.4);
    // The origin moves on a straight line while the reach of the shank, 5 * sin(lean), bends. Over
    // 0.002 radians the two part by about 1e-6, so the gap of 1e-5 stays open.
    const auto [end, endAxis] = standAt(0.5, 0.402);
    const Bewegung motion(start, startAxis, end, endAxis);
    int calls = 0;
    for (double x = -8; x < 8; x += 0.25) {
      Zaehler counter(Dreieck({x, -0.5, 0}, {x + 0.5, -0.5, 0}, {x, 0.5, 0}));
      EXPECT_FALSE(motion.KollisionsIntervall(*element, counter)) << x;
      calls += counter.count;
    }
    // For 64 triangles, so about three queries each.
    EXPECT_LT(calls, 200);
  }
}

// The far rim of the face sweeps through the height of the point below its middle, which it never touches.
TEST(Bewegung, TiltsOverAPointInFewSteps) {
  const Zylinder_hoch shank(30, 5, 0);
  Zaehler point(Punkt({0, 0, -1e-6}));
  // Measured in the tool, the point's height is -1e-6 times the cosine of the lean, so it stays
  // below the face, though the rim comes down by 5 * sin(0.3), about 1.5.
  const Bewegung motion({0, 0, 0}, {0, 0, 1}, {0, 0, 0}, {std::sin(0.3), 0, std::cos(0.3)});
  EXPECT_FALSE(motion.KollisionsIntervall(shank, point));
  EXPECT_LT(point.count, 20);
}

// The rim of a face stays as near to a triangle all along as rounding may be, while the tool turns a little.
// Nearness that no step can resolve counts as a touch.
TEST(Bewegung, SlidesAlongAlmostTouchingFacesInFewSteps) {
  const Zylinder_flach shank(22, 25, 0);
  constexpr double kTurn = 8e-7;
  // Leaning by kTurn lifts the top face at x = -20 by 20 * kTurn = 1.6e-5, and the origin sinks by
  // as much, so the gap there hardly changes on the way.
  const Bewegung motion({0, -24, 0}, {0, 0, 1}, {0, 24, -20 * kTurn}, Vektor(kTurn, 0, 1).Normalized());
  for (const double gap : {1.3e-8, 5e-8, 1e-6, 1e-4}) {
    Zaehler triangle(Dreieck({-20, -5, 22 + gap}, {-14, -1, 22 + gap}, {-20, -1, 22 + gap}));
    const auto interval = motion.KollisionsIntervall(shank, triangle);
    EXPECT_LT(triangle.count, 1000) << gap;
    // Only the gap of 1e-4 has to come out free; for the smaller ones either answer passes, and
    // the number of queries is what counts.
    EXPECT_TRUE(gap < 1e-4 || !interval);
  }
}

TEST(Bewegung, EndsOnAnEndlessWay) {
  Punkt point({0.3, 0, 0});
  const auto interval =
      Bewegung({-1e12, 0, 0}, {0, 0, 1}, {1e13, 0, 0}, {0, 0, 1}).KollisionsIntervall(Kugel(1, -1), point);
  // The ball is centred on its origin and gets to the point after 1e12 of 1.1e13, at 1/11. It
  // touches for a length of 2, about 1.8e-13 of the way, which is less than the tolerance below.
  ASSERT_TRUE(interval);
  EXPECT_NEAR(interval->first, 1 / 11.0, 1e-12);
}

TEST(Bewegung, FindsWhenAPointPassesAHeight) {
  Zufall random(3);
  for (int i = 0; i < 200; ++i) {
    const Bewegung motion(random.Point(10), random.Axis(), random.Point(10), random.Axis());
    const Vektor point = random.Point(10);
    const double height = random.Number(-5, 5);
    const auto crossings = motion.HoehenDurchgaenge(point, height, 0, 1);
    size_t changes = 0;
    const auto isAbove = [&](double t) { return punktInWerkzeug(motion.TippunktBei(t), point).z > height; };
    // Changes of side over 1000 small steps give a count of the crossings that doesn't depend on
    // the solver.
    for (int k = 0; k < 1000; ++k) changes += isAbove(k / 1000.0) != isAbove((k + 1) / 1000.0);
    EXPECT_EQ(crossings.size(), changes) << i;
    for (const double t : crossings) {
      EXPECT_NEAR(punktInWerkzeug(motion.TippunktBei(t), point).z, height, 1e-9);
    }
  }
  // The point stays exactly at the height asked for and doesn't change sides, so no moment is
  // listed.
  const Bewegung level({0, 0, 0}, {0, 0, 1}, {5, 0, 0}, {0, 0, 1});
  EXPECT_TRUE(level.HoehenDurchgaenge({1, 1, 2}, 2, 0, 1).empty());
}

// Touching the wall of a tube means touching a cylinder without lying in its bore: sampled points of the
// triangle tell.
TEST(HohlWerkzeug, FindsContactsWithTheWall) {
  const Zylinder_hoch outer(20, 6, 0), inner(20, 5, 0);
  const HohlWerkzeug tube(outer, inner);
  // Tries a grid of 1891 points of the triangle, those with i + k up to 60, against the wall:
  // height 0 to 20, radius 5 to 6. A hit proves a touch but a miss proves nothing, so the result
  // is used in one direction only.
  const auto touches = [](const Tippunkt& tip, const Vektor(&corners)[3]) {
    for (int i = 0; i <= 60; ++i) {
      for (int k = 0; k <= 60 - i; ++k) {
        const Vektor p = punktInWerkzeug(tip, corners[0] + (corners[1] - corners[0]) * (i / 60.0) +
                                                  (corners[2] - corners[0]) * (k / 60.0));
        if (p.z >= 0 && p.z <= 20 && vecLen2(p) >= 5 && vecLen2(p) <= 6) return true;
      }
    }
    return false;
  };
  Zufall random(11);
  int touching = 0, between = 0;
  for (int i = 0; i < 100; ++i) {
    const Vektor axis = (Vektor(0, 0, 1) + random.Point(0.2)).Normalized();
    const Bewegung motion({random.Number(-9, 9), 0, -25}, axis, {random.Number(-9, 9), 3, 15}, {0, 0, 1});
    const Vektor corner = random.Point(3);
    const Vektor corners[] = {corner, corner + random.Point(3), corner + random.Point(3)};
    const auto intervals = tube.KollisionsIntervalle(motion, corners);
    touching += !intervals.empty();
    // More than one interval means that the tube came free between two touches, a case the test
    // has to meet.
    between += intervals.size() > 1;
    for (int k = 0; k <= 40; ++k) {
      const double t = k / 40.0;
      const bool isWithin = std::any_of(
          intervals.begin(), intervals.end(),
          [&](const Bewegung::Intervall& range) { return t >= range.first && t <= range.second; });
      EXPECT_TRUE(isWithin || !touches(motion.TippunktBei(t), corners)) << i << " at " << t;
      // The other direction: within an interval the triangle must not lie in the bore, and it must
      // reach the outer cylinder.
      if (isWithin) {
        const Tippunkt tip = motion.TippunktBei(t);
        EXPECT_FALSE(tube.IsInBohrung(tip, corners)) << i << " at " << t;
        EXPECT_LE(Dreieck(corners[0], corners[1], corners[2]).AbstandWerkzeug(tip, outer).abstand, 1e-7);
      }
    }
  }
  EXPECT_GT(touching, 20);
  EXPECT_GT(between, 5);
}

// A tube that turns far may pass a point with its wall several times.
TEST(HohlWerkzeug, FindsEveryPassOfAPoint) {
  const Zylinder_hoch outer(20, 6, 0), inner(20, 5, 0);
  const HohlWerkzeug tube(outer, inner);
  Zufall random(1);
  int touching = 0;
  for (int i = 0; i < 2000; ++i) {
    const Vektor start = random.Axis(), end = random.Axis();
    const auto place = [&](const Vektor& axis) {
      // Places the tool so that the world's origin lies 0 to 20 high in it and 0 to 8 from its
      // axis: in the bore, in the wall or outside.
      return axis * -random.Number(0, 20) - axis.Cross(random.Axis()).Normalized() * random.Number(0, 8);
    };
    const Bewegung motion(place(start), start, place(end), end);
    const Vektor point(0, 0, 0);
    const auto intervals = tube.KollisionsIntervalle(motion, {&point, 1});
    for (int k = 0; k <= 200; ++k) {
      const Vektor p = punktInWerkzeug(motion.TippunktBei(k / 200.0), point);
      constexpr double kDeep = 1e-3;
      // How deep the point lies in the wall, negative outside it: the least of its distances to
      // inner side, outer side, bottom and top. Radius 5.4 at height 10 gives min(0.4, 0.6, 10,
      // 10) = 0.4.
      const double depth = std::min({vecLen2(p) - 5, 6 - vecLen2(p), p.z, 20 - p.z});
      if (std::abs(depth) < kDeep) continue;
      const bool isWithin =
          std::any_of(intervals.begin(), intervals.end(), [&](const Bewegung::Intervall& range) {
            return k / 200.0 >= range.first && k / 200.0 <= range.second;
          });
      EXPECT_EQ(isWithin, depth > 0) << i << " at " << k / 200.0 << ", depth " << depth;
      touching += isWithin;
    }
  }
  // Counts samples, not motions; there are 402,000 of them at most.
  EXPECT_GT(touching, 10000);
}

// A long holder turns while it is drawn over a triangle. The way of one corner through the bore bends so that
// it dips into the wall for a short time, and lies deep in the bore half way.
TEST(HohlWerkzeug, FindsTheWallBesideBentWays) {
  const Zylinder_hoch outer(150, 30, 0), inner(150, 25, 0);
  const HohlWerkzeug holder(outer, inner);
  Zufall random(5);
  int dipping = 0, inside = 0;
  for (int i = 0; i < 2000; ++i) {
    const Vektor axis = random.Axis(), pivot = axis.Cross(random.Axis()).Normalized();
    const Vektor out = axis.Cross(random.Axis()).Normalized();
    const double angle = random.Number(0.01, 0.2), dip = random.Number(0, 1), height = random.Number(20, 130);
    const auto axisAt = [&](double t) {
      // Zero at t = dip, so out and height describe the corner's place in the tool at that moment.
      const double turn = angle * (t - dip);
      return axis * std::cos(turn) + pivot.Cross(axis) * std::sin(turn);
    };
    // The corner is the origin. It neither comes nor goes at the moment when it dips in.
    const Vektor way = axis * random.Number(-150, 150) + out * (angle * height * pivot.Cross(out).Dot(axis));
    // At t = dip the corner is 24.9 to 25.5 from the axis, with the bore ending at 25. The turn
    // alone would change that distance at the rate angle * height * pivot.Cross(out).Dot(axis);
    // the part of way along out cancels it.
    const Vektor place = -(out * random.Number(24.9, 25.5) + axis * height);
    const Bewegung motion(place - way * dip, axisAt(0), place + way * (1 - dip), axisAt(1));
    const Vektor corners[] = {{}, out * -5 + axis * random.Number(-5, 5), out * -5 + random.Point(3)};
    // Even cases use the dipping corner alone. In odd ones the other two lie about 5 nearer to the
    // axis at that moment, so the triangle hangs into the bore.
    const Ecken used(corners, i % 2 ? 3 : 1);
    const auto intervals = holder.KollisionsIntervalle(motion, used);
    for (int k = 0; k <= 100; ++k) {
      const double t = k / 100.0;
      const bool isWithin = std::ranges::any_of(
          intervals, [&](const Bewegung::Intervall& range) { return t >= range.first && t <= range.second; });
      double depth = -HUGE_VAL;
      for (const Vektor& corner : used) {
        const Vektor p = punktInWerkzeug(motion.TippunktBei(t), corner);
        depth = std::max(depth, std::min({vecLen2(p) - 25, 30 - vecLen2(p), p.z, 150 - p.z}));
      }
      // The depth is that of the deepest corner, and points between corners aren't looked at. So a
      // dip of 5e-3 or more without an interval is a fault, but an interval without a dip is not.
      ASSERT_TRUE(isWithin || depth < 5e-3) << i << " at " << t << ", depth " << depth;
      dipping += depth > 2e-3 && depth < 0.6;
      inside += !isWithin;
    }
  }
  EXPECT_GT(std::min(dipping, inside), 10000);
}

// What lies in the mouth of the bore touches nothing, however the last digits fall.
TEST(HohlWerkzeug, LeavesTheMouthOfTheBoreFree) {
  const Zylinder_hoch outer(20, 6, 0), inner(20, 5, 0);
  const HohlWerkzeug tube(outer, inner);
  // The axis consists of thirds, which a double can't hold exactly, so heights measured in the
  // tool may miss 0 by their last digits.
  const Vektor axis = Vektor(-1, 2, 2).Normalized(), across = axis.Cross({0, 0, 1}).Normalized();
  const Vektor turned = (axis + across * 1e-3).Normalized();
  const struct {
    const char* name;
    Vektor from, to, endAxis;
    bool touches;
  } cases[] = {
      {"sliding across the mouth", across * -3, across * 3, axis, false},
      {"sliding on to the wall", across * -3, across * 6, axis, true},
      {"entering by a hundredth", axis * 0.005, axis * -0.005, turned, false},
      {"leaving by a hundredth", axis * -19.995, axis * -20.005, turned, false},
  };
  for (const auto& [name, from, to, endAxis, touches] : cases) {
    for (double y = -1; y <= 1; y += 0.125) {
      // The corners lie in the plane through the world's origin across the axis. Sliding keeps it
      // level with the mouth, and no corner gets as far as 4 from the axis unless the tool slides
      // on to 6. The last two cases carry it through the bottom or the top, from 0.005 on one side
      // to 0.005 on the other.
      const Vektor corner = across.Cross(axis) * y;
      const Vektor corners[] = {corner, corner + across * 0.5, corner + across.Cross(axis) * 0.5};
      const Bewegung motion(from, axis, to, endAxis);
      EXPECT_EQ(!tube.KollisionsIntervalle(motion, corners).empty(), touches) << name << " at " << y;
      EXPECT_EQ(!tube.KollisionsIntervalle(motion, {corners, 1}).empty(), touches) << name << " at " << y;
    }
  }
}

// A tube that rocks below a piece takes up one of its ends, then none, then the other.
TEST(HohlWerkzeug, RocksFreeBelowWhatLiesAcrossItsMouth) {
  const Zylinder_hoch outer(20, 6, 0), inner(20, 5, 0);
  const HohlWerkzeug tube(outer, inner);
  const Vektor corners[] = {{0, -3, 0.03}, {0, 3, 0.03}, {1, 0, 0.03}};
  for (const double turn : {0.02, 0.1, 0.3}) {
    // The middle of the upper mouth is at the world's origin at start and end. Half way the tool
    // stands upright with its origin at -20 * cos(turn), so the mouth is at 20 - 20 * cos(turn):
    // 0.004 for a turn of 0.02, still below the corners at 0.03, and 0.1 for a turn of 0.1, above
    // them.
    const Vektor start(0, -std::sin(turn), std::cos(turn)), end(0, std::sin(turn), std::cos(turn));
    const Bewegung motion(start * -20, start, end * -20, end);
    EXPECT_TRUE(tube.KollisionsIntervalle(motion, corners).empty()) << turn;
  }
}

TEST(HohlWerkzeug, RefusesPairsThatDoNotFit) {
  const Zylinder_hoch cylinder(20, 6, 0), wide(20, 7, 0), low(19, 5, 0);
  // An inner cylinder as wide as the outer one is accepted, a wider or a lower one is not. Parts
  // that aren't cylinders get an error type of their own.
  EXPECT_NO_THROW(HohlWerkzeug(cylinder, cylinder));
  EXPECT_THROW(HohlWerkzeug(cylinder, wide), HohlWerkzeugFehler);
  EXPECT_THROW(HohlWerkzeug(cylinder, low), HohlWerkzeugFehler);
  EXPECT_THROW(HohlWerkzeug(Kugel(5, 0), cylinder), NichtAlsHohlWerkzeugTeilMoeglichFehler);
  EXPECT_THROW(HohlWerkzeug(cylinder, Kreisscheibe(5, 0)), NichtAlsHohlWerkzeugTeilMoeglichFehler);
}

}  // namespace
