/*
 * Compares curves mostly by sampling them at matching parameters, since cutting, raising the
 * degree, reversing and joining may change control points and knots but must leave the shape. The
 * parameterized tests share one fixture that builds a seeded random curve from a degree and an end
 * type, so the operations are tried on clamped and open knots. The plain tests take hand-made
 * curves with known points, length or defects, and two extreme ones with many spans.
 */
#include "nurbs/kit/kitcurve.h"

#include <gmock/gmock.h>

#include <cmath>
#include <ctime>
#include <numbers>
#include <random>

#include "nurbs/kit/kitpolyline.h"

namespace {

using namespace kit;

void ExpectNear(const Point& a, const Point& b, double tolerance) {
  EXPECT_LE((a - b).Length(), tolerance)
      << a.x << " " << a.y << " " << a.z << " and " << b.x << " " << b.y << " " << b.z;
}

// A rational curve of random points with a double knot, clamped or not.
Curve MakeRandomCurve(int degree, bool isClamped, unsigned seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> coordinate(-10, 10), weight(0.5, 2), step(0.2, 1);
  Curve curve{degree, {}, {}};
  const int count = degree + 6;
  for (int i = 0; i < count; ++i) {
    curve.points.push_back(
        ToControlPoint({coordinate(random), coordinate(random), coordinate(random)}, weight(random)));
  }
  double knot = 3;
  for (int i = 0; i < count + degree + 1; ++i) {
    // Clamped ends repeat a knot degree + 1 times. The knot at index degree + 2 is doubled by the
    // one behind it, and tests below look it up at that index. Degree 1 gets no double knot, as
    // that would tear the curve apart.
    const bool isRepeated = (isClamped && (i <= degree || i > count)) || (degree > 1 && i == degree + 3);
    curve.knots.push_back(i == 0 || isRepeated ? knot : knot += step(random));
  }
  return curve;
}

struct CurveCase {
  int degree;
  bool isClamped;
};

class KitCurves : public testing::TestWithParam<CurveCase> {
 protected:
  const Curve curve = MakeRandomCurve(GetParam().degree, GetParam().isClamped, 7);
  // Needs the curve, so it has to stay declared after it: members are initialized in the order of
  // their declaration.
  const Interval domain = curve.GetDomain();
  double At(double share) const { return domain.low + share * domain.GetLength(); }
  // The parameter of the other curve is counted from its own start, so its domain may be shifted
  // against the piece. With a scale of 1 both must run at the same speed.
  void ExpectSame(const Curve& other, const Interval& piece, double scale = 1) const {
    ASSERT_EQ(CheckCurve(other), Status::Success);
    for (int i = 0; i <= 50; ++i) {
      const double t = piece.low + piece.GetLength() * i / 50;
      ExpectNear(Evaluate(other, other.GetDomain().low + (t - piece.low) * scale), Evaluate(curve, t), 1e-11);
    }
  }
};

INSTANTIATE_TEST_SUITE_P(, KitCurves,
                         testing::Values(CurveCase{1, true}, CurveCase{2, true}, CurveCase{3, false},
                                         CurveCase{3, true}, CurveCase{5, false}),
                         [](const auto& info) {
                           return std::to_string(info.param.degree) +
                                  (info.param.isClamped ? "Clamped" : "Open");
                         });

TEST_P(KitCurves, DerivativesAgreeWithDifferences) {
  ASSERT_EQ(CheckCurve(curve), Status::Success);
  for (double t : {At(0.13), At(0.52), At(0.91)}) {
    // Central differences of one order must match the next order. A much smaller step would drown
    // in rounding, as the difference is divided by 2 * h. The three places must not have a knot
    // within the step, where higher derivatives may jump.
    const double h = 1e-5;
    Point low[4], middle[4], high[4];
    EvaluateDerivatives(curve, t - h, 3, Side::Right, low);
    EvaluateDerivatives(curve, t, 3, Side::Right, middle);
    EvaluateDerivatives(curve, t + h, 3, Side::Right, high);
    for (int k = 0; k < 3; ++k) {
      ExpectNear((high[k] - low[k]) / (2 * h), middle[k + 1], 1e-5 * (1 + middle[k + 1].Length()));
    }
  }
}

TEST_P(KitCurves, DerivativesHaveTwoSidesAtKnots) {
  const double knot = curve.knots[static_cast<size_t>(curve.degree) + 2], h = 1e-9;
  Point left[4], right[4], before[4], behind[4];
  EvaluateDerivatives(curve, knot, 3, Side::Left, left);
  EvaluateDerivatives(curve, knot, 3, Side::Right, right);
  // Just beside the knot both sides agree, so these two stand for the limits that Left and Right
  // must give at the knot itself.
  EvaluateDerivatives(curve, knot - h, 3, Side::Right, before);
  EvaluateDerivatives(curve, knot + h, 3, Side::Left, behind);
  for (int k = 0; k < 4; ++k) {
    ExpectNear(left[k], before[k], 1e-5 * (1 + left[k].Length()));
    ExpectNear(right[k], behind[k], 1e-5 * (1 + right[k].Length()));
  }
  const int jump = curve.degree;  // at a single knot this derivative is the first that jumps
  if (jump <= kMaxOrder) {
    EXPECT_GT((left[jump] - right[jump]).Length(), 1e-3);
  }
}

TEST_P(KitCurves, PiecesLieOnTheCurve) {
  const Interval piece{At(0.2), At(0.77)};
  const Curve cut = CutPiece(curve, piece);
  EXPECT_EQ(cut.GetDomain(), piece);
  ExpectSame(cut, piece);
  ExpectSame(CutPiece(curve, domain), domain);
  ExpectSame(ElevateDegree(curve, curve.degree + 2), domain);
}

// Rounding puts cuts there that were meant to go through the knot.
TEST_P(KitCurves, PiecesKeepTheirDerivativesBesideKnots) {
  const double knot = curve.knots[static_cast<size_t>(curve.degree) + 2];
  // 1e-15 is about the last bit of these knots. With a gap of -1e-15 the right piece begins with a
  // sliver of the span before the knot, and its derivatives there must still be those behind the
  // knot.
  for (const double gap : {-1e-12, -1e-15, 0.0, 1e-15, 1e-12}) {
    SCOPED_TRACE(gap);
    const double cut = knot + gap;
    const Curve pieces[] = {CutPiece(curve, {domain.low, cut}), CutPiece(curve, {cut, domain.high})};
    EXPECT_EQ(pieces[0].GetDomain(), (Interval{domain.low, cut}));
    EXPECT_EQ(pieces[1].GetDomain(), (Interval{cut, domain.high}));
    for (const Side side : {Side::Left, Side::Right}) {
      Point expected[4], found[4];
      EvaluateDerivatives(curve, knot, 3, side, expected);
      EvaluateDerivatives(pieces[side == Side::Left ? 0 : 1], cut, 3, side, found);
      for (int k = 0; k < 4; ++k) ExpectNear(found[k], expected[k], 1e-9 * (1 + expected[k].Length()));
    }
  }
}

TEST_P(KitCurves, ReversingTwiceGivesTheCurveBack) {
  const Curve reversed = Reverse(curve);
  ExpectNear(Evaluate(reversed, At(0.3)), Evaluate(curve, At(0.7)), 1e-11);
  EXPECT_EQ(Reverse(reversed).points, curve.points);
  EXPECT_THAT(Reverse(reversed).knots, testing::Pointwise(testing::DoubleNear(1e-12), curve.knots));
}

TEST_P(KitCurves, PiecesJoinToTheWholeCurve) {
  const double middle = At(0.4);
  // The second piece is one degree higher, so joining has to bring both to a common degree and
  // still keep the parameters.
  const Curve pieces[] = {CutPiece(curve, {domain.low, middle}),
                          ElevateDegree(CutPiece(curve, {middle, domain.high}), curve.degree + 1)};
  const Result<Curve> joined = Join(pieces);
  ASSERT_EQ(joined.status, Status::Success);
  ExpectSame(joined.value, domain);
}

TEST(KitCurve, ClampedCurveKeepsItsControlPointsToTheLastBit) {
  const Curve curve = MakeRandomCurve(4, true, 3);
  EXPECT_EQ(CutPiece(curve, curve.GetDomain()), curve);
}

TEST(KitCurve, JoiningBridgesGaps) {
  // The gap of 0.001 is closed by leaving out the later start, (10, 0.001, 0); the gap of 5 gets a
  // line of its own from (20, 0, 0) to (20, 5, 0).
  const Curve lines[] = {MakeLine({0, 0, 0}, {10, 0, 0}), MakeLine({10, 0.001, 0}, {20, 0, 0}),
                         MakeLine({20, 5, 0}, {30, 5, 0})};
  const Curve joined = Join(lines).value;
  std::vector<Point> points;
  for (const auto& p : joined.points) points.push_back(ToPoint(p));
  EXPECT_THAT(points, testing::ElementsAre(Point(0, 0, 0), Point(10, 0, 0), Point(20, 0, 0), Point(20, 5, 0),
                                           Point(30, 5, 0)));
  EXPECT_EQ(Join({}).status, Status::InvalidInput);
}

TEST(KitCurve, QuarterCircleHasItsLength) {
  const double w = std::sqrt(0.5);
  // Control points are stored multiplied by their weight: the middle one is the corner (2, 2, 0).
  // Radius 2 times a quarter turn gives the length pi.
  const Curve arc{2, {{2, 0, 0, 1}, {2 * w, 2 * w, 0, w}, {0, 2, 0, 1}}, {0, 0, 0, 1, 1, 1}};
  EXPECT_NEAR(GetLength(arc), std::numbers::pi, 1e-12);
  EXPECT_NEAR(Evaluate(arc, 0.3).Length(), 2, 1e-15);
  EXPECT_TRUE(IsRational(arc));
}

TEST(KitCurve, RefusesWhatIsNoCurve) {
  const Curve good{1, {{0, 0, 0, 1}, {1, 0, 0, 1}}, {0, 0, 1, 1}};
  EXPECT_EQ(CheckCurve(good), Status::Success);
  const auto expectRefused = [&](auto&& change) {
    Curve curve = good;
    change(curve);
    EXPECT_EQ(CheckCurve(curve), Status::InvalidInput);
  };
  // The knots change along with the degree so that their number, points + degree + 1, stays right
  // and only the degree can be refused.
  expectRefused([](Curve& c) { c.degree = 0, c.knots = {0, 1, 2}; });
  expectRefused([](Curve& c) { c.degree = -1, c.knots = {0, 1}; });
  expectRefused([](Curve& c) { c.degree = 2, c.knots = {0, 0, 0, 1, 1}; });
  expectRefused([](Curve& c) { c.knots = {0, 0, 1}; });
  expectRefused([](Curve& c) { c.knots = {0, 1, 0, 1}; });
  expectRefused([](Curve& c) { c.knots = {0, 1, 1, 2}; });
  expectRefused([](Curve& c) { c.knots[3] = NAN; });
  expectRefused([](Curve& c) { c.points[1].weight = 0; });
  expectRefused([](Curve& c) { c.points[1].x = INFINITY; });
}

TEST(KitCurve, APointHasNoLengthAndCostsNoTime) {
  // The control points differ in their last bits only, so lengths are pure rounding noise, where a
  // relative error bound might never be met. The 200 knots added to the four zeros end in four of
  // 197, which clamps both ends.
  Curve point{3, {}, {0, 0, 0, 0}};
  for (int i = 0; i < 200; ++i) {
    point.points.push_back({7.3 + 1e-15 * (i % 3), 1.1 - 2e-16 * (i % 2), 0.9, 1});
    point.knots.push_back(std::min(i + 1.0, 197.0));
  }
  ASSERT_EQ(CheckCurve(point), Status::Success);
  EXPECT_LT(GetLength(point), 1e-12);
}

// As outlines have them that were drawn in short lines. Looking at all knots for each would take 20 seconds.
TEST(KitCurve, ManySpansBecomeAPolyline) {
  constexpr size_t kCount = 200000;
  Curve curve{1, {}, {0}};
  for (size_t i = 0; i <= kCount; ++i) {
    const double t = static_cast<double>(i);
    curve.points.push_back({std::cos(1e-4 * t), std::sin(1e-4 * t), 0, 1});
    curve.knots.push_back(t);
  }
  curve.knots.push_back(curve.knots.back());
  const std::clock_t start = std::clock();
  // Degree 1 keeps its corners even where the tolerance would allow far longer chords: the steps
  // are 1e-4 on a circle of radius 1.
  EXPECT_EQ(MakePolyline(curve, 1e-3).value.size(), kCount + 1);
  EXPECT_LT(std::clock() - start, 5 * CLOCKS_PER_SEC);
}

}  // namespace
