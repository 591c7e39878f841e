/*
 * Tests evaluation, derivatives, cutting and normals of rational surfaces. Most tests start from
 * MakeOpenSurface and pass it through MakeSurface, which clamps u, before they evaluate it.
 * EvaluateByCurves offers a second way to the same points through curve functions, and the other
 * checks compare functions of the surface with each other. The last test cuts a ball instead,
 * whose normals are known.
 */
#include "nurbs/kit/kitsurface.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "nurbs/kit/kitbuildsurface.h"
#include "nurbs/kit/kitconics.h"

namespace {

using namespace kit;

// A rational surface; u is unclamped.
Surface MakeOpenSurface() {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> offset(-1, 1), weight(0.5, 2);
  // Degrees 3 and 2 with 6 by 5 points need 6 + 3 + 1 = 10 and 5 + 2 + 1 = 8 knots. The domain of
  // u runs from the fourth knot to the fourth from the end, 3 to 6.
  Surface surface{3, 2, 6, 5, {}, {0, 1, 2, 3, 4.5, 5, 6, 7, 8, 9}, {0, 0, 0, 1, 1.5, 2, 2, 2}};
  for (size_t i = 0; i < surface.rows; ++i) {
    for (size_t j = 0; j < surface.columns; ++j) {
      surface.net.push_back(ToControlPoint(
          {3.0 * i + offset(random), 4.0 * j + offset(random), 5 * offset(random)}, weight(random)));
    }
  }
  return surface;
}

// The point of a surface by its definition, one curve after the other.
Point EvaluateByCurves(const Surface& surface, double u, double v) {
  Curve across{surface.degreeU, {}, surface.knotsU};
  for (size_t i = 0; i < surface.rows; ++i) {
    Curve row{surface.degreeV, {}, surface.knotsV};
    for (size_t j = 0; j < surface.columns; ++j) row.points.push_back(surface.GetPoint(i, j));
    // A piece that starts at v has the point at v as its first control point, weight included.
    // Evaluate would return a plain point and lose the weight that the curve across needs. v must
    // stay below the last knot, or the piece would be empty.
    across.points.push_back(CutPiece(row, {v, surface.knotsV.back()}).points.front());
  }
  return Evaluate(across, u);
}

TEST(KitSurface, ClampingKeepsTheSurface) {
  const Surface open = MakeOpenSurface();
  const Result<Surface> clamped = MakeSurface(open);
  ASSERT_EQ(clamped.status, Status::Success);
  EXPECT_EQ(clamped.value.GetDomainU(), (Interval{3, 6}));
  for (double u : {3.0, 3.7, 5.0, 5.99}) {
    for (double v : {0.0, 0.4, 1.2, 1.9}) {
      EXPECT_LT((Evaluate(clamped.value, u, v) - EvaluateByCurves(open, u, v)).Length(), 1e-12)
          << u << " " << v;
    }
  }
  // Clamping a clamped surface must change nothing, not even by rounding.
  EXPECT_EQ(MakeSurface(clamped.value).value, clamped.value);
}

TEST(KitSurface, DerivativesAgreeWithDifferences) {
  const Surface surface = MakeSurface(MakeOpenSurface()).value;
  // The place lies between the knots 3 and 4.5 in u and 1 and 1.5 in v, so steps of h cross no
  // knot and both sides belong to the same polynomials.
  const double u = 4.1, v = 1.2, h = 1e-5;
  SurfaceDerivatives middle, before, behind, below, above;
  const auto evaluate = [&](double du, double dv, SurfaceDerivatives& result) {
    EvaluateDerivatives(surface, u + du, v + dv, 3, Side::Right, Side::Right, result);
  };
  evaluate(0, 0, middle), evaluate(-h, 0, before), evaluate(h, 0, behind), evaluate(0, -h, below),
      evaluate(0, h, above);
  for (int i = 0; i < 3; ++i) {
    // Each difference yields a derivative one order higher, and orders up to 3 were computed, so i
    // + j ends at 2.
    for (int j = 0; i + j < 3; ++j) {
      const Point byU = (behind[i][j] - before[i][j]) / (2 * h), byV = (above[i][j] - below[i][j]) / (2 * h);
      EXPECT_LT((byU - middle[i + 1][j]).Length(), 1e-6 * (1 + byU.Length())) << i << j;
      EXPECT_LT((byV - middle[i][j + 1]).Length(), 1e-6 * (1 + byV.Length())) << i << j;
    }
  }
}

TEST(KitSurface, GridAgreesWithSinglePoints) {
  const Surface surface = MakeSurface(MakeOpenSurface()).value;
  // -1 lies outside the domain of v and 6 and 2 are its upper ends; the grid must treat them like
  // single points.
  const std::vector<double> u = {3, 3.3, 5, 6}, v = {-1, 0.2, 1.5, 1.9, 2};
  const std::vector<Point> points = EvaluateGrid(surface, u, v);
  for (size_t i = 0; i < u.size(); ++i) {
    for (size_t j = 0; j < v.size(); ++j) {
      // The grid stores all v for the first u, then all v for the next.
      EXPECT_LT((points[i * v.size() + j] - Evaluate(surface, u[i], v[j])).Length(), 1e-13);
    }
  }
}

TEST(KitSurface, PieceLiesOnTheSurface) {
  const Surface surface = MakeSurface(MakeOpenSurface()).value;
  const Surface piece = CutPiece(surface, {3.5, 5.5}, {0.1, 1.7});
  EXPECT_EQ(piece.GetDomainU(), (Interval{3.5, 5.5}));
  EXPECT_EQ(piece.GetDomainV(), (Interval{0.1, 1.7}));
  for (double u : {3.5, 4.0, 4.6, 5.5}) {
    for (double v : {0.1, 0.9, 1.5, 1.7}) {
      // The piece keeps the parameters of the whole, so both are evaluated at the same u and v.
      EXPECT_LT((Evaluate(piece, u, v) - Evaluate(surface, u, v)).Length(), 1e-12);
    }
  }
  // Beyond its border it counts as the border.
  EXPECT_EQ(Evaluate(piece, 9, -9), Evaluate(piece, 5.5, 0.1));
}

// The round corner of a part far from the origin, cut a hair beside its knots.
TEST(KitSurface, NormalsOnBordersBesideKnots) {
  // Coordinates of some hundreds leave fewer digits for the tiny distances between control points
  // beside the cuts.
  const Point centre(200, 100, 300);
  const Curve profile = MakeEllipticArc({centre, {1, 0, 0}, {0, 0, 1}}, 2, 2, -90, 90).value;
  const Surface ball = MakeRevolvedSurface(centre, {0, 0, 1}, profile, 0, 360).value;
  const Interval domainU = ball.GetDomainU(), domainV = ball.GetDomainV();
  for (const double gap : {1e-16, 1e-14, 1e-12, 1e-10, 1e-9, 1e-8, 1e-6}) {
    // With a gap of 1e-8, u covers the shares 0.24999999 to 0.50000001 of the domain, which leaves
    // slivers of spans at its borders.
    const Interval u{domainU.low + (0.25 - gap) * domainU.GetLength(),
                     domainU.low + (0.5 + gap) * domainU.GetLength()},
        v{domainV.low + (0.5 - gap) * domainV.GetLength(), domainV.high};
    const Surface corner = CutPiece(ball, u, v);
    for (int i = 0; i <= 8; ++i) {
      for (int j = 0; j <= 8; ++j) {
        const double atU = std::lerp(u.low, u.high, i / 8.0), atV = std::lerp(v.low, v.high, j / 8.0);
        const Result<Point> normal = GetNormal(corner, atU, atV);
        ASSERT_EQ(normal.status, Status::Success);
        const Point out = (Evaluate(corner, atU, atV) - centre).Normalized();
        // On a ball the direction from the centre is the true normal. The sign is left open, and
        // 0.9999 allows an error of about 0.8 degrees.
        EXPECT_GT(std::abs(normal.value.Dot(out)), 0.9999) << gap << " " << i << " " << j;
      }
    }
  }
}

}  // namespace
