/*
 * Drops curves onto surfaces and checks the largest distance reported against the one they were
 * built with. The first test uses thin walls raised from closed profiles, where a curve that
 * rounds an edge could land on the far side. The second uses a wavy surface and compares the time
 * for curves on it with that for curves slightly beside it.
 */
#include "nurbs/kit/kitdropcurve.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>
#include <random>

#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"
#include "nurbs/kit/kitfit.h"

namespace {

using namespace kit;

Surface Raise(const Curve& profile) {
  Curve rows[] = {profile, profile};
  // Coordinates are stored multiplied by the weight, so a lift of 40 needs it too.
  for (cadcam::krControlPoint& p : rows[1].points) p.z += 40 * p.weight;
  return MakeSurfaceOfRows(rows, 1, {0, 0, 1, 1});
}

double GetGap(const Surface& surface, const Curve& curve) {
  const Result<DroppedCurve> dropped = CurveDropper(surface).Drop(curve, 1e-3);
  EXPECT_EQ(dropped.status, Status::Success);
  return dropped.value.distances.largest;
}

// Behind a thin edge the other side is nearly as close.
TEST(KitDropCurve, LevelCurvesRoundThinEdges) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> share(0, 1);
  const Point ends[] = {{30, 0, 0}, {-30, 0, 0}};
  const Curve sides[] = {MakeArcFromBulge(ends[0], ends[1], 0.1), MakeArcFromBulge(ends[1], ends[0], 0.1)};
  const Surface sharp = Raise(Join(sides).value);
  for (int run = 0; run < 300; ++run) {
    // Slows down at the edge, and so is smooth there.
    const double height = share(random), from = -0.5 - 0.4 * share(random), to = 0.5 + 0.4 * share(random);
    std::vector<Point> points;
    std::vector<double> parameters;
    for (int i = 0; i <= 60; ++i) {
      parameters.push_back(std::lerp(from, to, i / 60.0));
      const Interval u = sharp.GetDomainU();
      // The cube takes -0.5 to a share of 0.4375, 0 to the edge at 0.5 and 0.5 to 0.5625, so the
      // curve runs from one side to the other.
      points.push_back(
          Evaluate(sharp, std::lerp(u.low, u.high, 0.5 + 0.5 * std::pow(parameters.back(), 3)), height));
    }
    EXPECT_LE(GetGap(sharp, Interpolate(points, parameters, 3).value), 1e-3)
        << height << " " << from << " " << to;
  }
  for (int run = 0; run < 300; ++run) {
    // A sweep of at least 200 degrees takes the curve round one or both of the thin ends, as they
    // lie 180 degrees apart.
    const double width = 0.3 + 2 * share(random), start = 360 * share(random),
                 sweep = 200 + 160 * share(random);
    const Surface thin = Raise(MakeEllipticArc({}, 30, width, 0, 360).value);
    const Frame level{{0, 0, 40 * share(random)}, {1, 0, 0}, {0, 1, 0}};
    for (const double beside : {0.0, 0.05}) {
      // Both half axes grow by the same amount, so a point lies exactly that far from the ellipse
      // point of the same angle, and the nearest one can only be closer.
      const Curve curve = MakeEllipticArc(level, 30 + beside, width + beside, start, start + sweep).value;
      EXPECT_LE(GetGap(thin, curve), beside + 1e-3) << width << " " << start << " " << sweep;
    }
  }
}

// As the borders of fillets do, which the modeller only made to its tolerance.
TEST(KitDropCurve, CurvesBesideTheirSurfaceTakeNoLonger) {
  constexpr size_t kCount = 40;
  std::vector<Curve> rows(kCount, Curve{3, {}, {0, 0, 0}});
  for (size_t i = 0; i < kCount; ++i) {
    for (size_t j = 0; j < kCount; ++j) {
      const double x = 4.0 * static_cast<double>(i), y = 4.0 * static_cast<double>(j);
      rows[i].points.push_back({x, y, 3 * std::sin(0.1 * x) * std::cos(0.13 * y), 1});
      // Together with the knots put before and behind, this makes four zeros, 1 to 36 and four of
      // 37: 44 knots for 40 points.
      if (j + 2 < kCount) rows[i].knots.push_back(static_cast<double>(j));
    }
    rows[i].knots.insert(rows[i].knots.end(), 3, static_cast<double>(kCount - 3));
  }
  const Surface surface = MakeSurfaceOfRows(rows, 3, rows[0].knots);
  const CurveDropper dropper(surface);
  const auto drop = [&](double gap) {
    std::clock_t time = 0;
    for (int line = 0; line < 20; ++line) {
      std::vector<Point> points;
      for (int i = 0; i <= 120; ++i) {
        const double u = 2 + 0.25 * i, v = 9 + line + 8 * std::sin(0.03 * i);
        points.push_back(Evaluate(surface, u, v) + gap * GetNormal(surface, u, v).value);
      }
      const Curve curve = Interpolate(points, 3).value;
      const std::clock_t start = std::clock();
      const Result<DroppedCurve> dropped = dropper.Drop(curve, 1e-3);
      time += std::clock() - start;
      EXPECT_EQ(dropped.status, Status::Success);
      EXPECT_NEAR(dropped.value.distances.largest, gap, 2e-3);
    }
    return time;
  };
  const std::clock_t timeOnSurface = drop(0);
  // A ratio instead of seconds, as the speed of the machine largely cancels out.
  EXPECT_LT(drop(0.02), 6 * timeOnSurface);
}

}  // namespace
