/*
 * Checks fitting, flattening and searching of curves against answers that are known beforehand or
 * found by brute force. Points of a helix feed the fitting test directly and, through
 * MakeWildCurve, become the awkward curve on which flattening, plane crossings, closest points and
 * corners are tried. Input that has to be refused shows in the status returned beside the value.
 * The tests share no state, so each can run alone.
 */
#include "nurbs/kit/kitfit.h"

#include <gtest/gtest.h>

#include <cmath>

#include "nurbs/kit/kitcurvesearch.h"
#include "nurbs/kit/kitpolyline.h"

namespace {

using namespace kit;

Point GetHelix(double t) {
  return {10 * std::cos(t), 10 * std::sin(t), t};
}

// Steps of 0.1 in t turn by less than 6 degrees, so 10000 points make about 159 turns and 200
// points about three.
std::vector<Point> GetHelixPoints(int count) {
  std::vector<Point> points;
  for (int i = 0; i < count; ++i) points.push_back(GetHelix(0.1 * i));
  return points;
}

TEST(KitFit, CurvePassesItsPoints) {
  const std::vector<Point> points = GetHelixPoints(10000);
  for (int degree : {1, 2, 3, 5}) {
    const Result<Curve> curve = Interpolate(points, degree);
    ASSERT_EQ(curve.status, Status::Success);
    // Interpolate is given no parameters above, so this check relies on it placing the points at
    // the same chord parameters that are computed here.
    const std::vector<double> parameters = GetChordParameters(points);
    for (size_t i = 0; i < points.size(); i += 7) {
      ASSERT_LT((Evaluate(curve.value, parameters[i]) - points[i]).Length(), 1e-9) << degree;
    }
  }
  // The first two points coincide, which leaves three different ones: enough for degree 2, but
  // degree 3 needs four.
  const std::vector<Point> few = {{0, 0, 0}, {0, 0, 0}, {1, 1, 0}, {2, 0, 0}};
  EXPECT_EQ(Interpolate(few, 2).status, Status::Success);
  EXPECT_EQ(Interpolate(few, 3).status, Status::InvalidInput);
  EXPECT_EQ(Interpolate(few, 0).status, Status::InvalidInput);
  EXPECT_EQ(Interpolate({}, 1).status, Status::InvalidInput);
}

// A curve with corners, loops and different weights.
Curve MakeWildCurve() {
  Curve curve = Interpolate(GetHelixPoints(200), 3).value;
  for (size_t i = 0; i < curve.points.size(); ++i) {
    // The weights stay between 0.5 and 1.5, so none comes near zero.
    const double weight = 1 + 0.5 * std::sin(5.0 * double(i));
    // The shift repeats after 3, 5 and 2 points in x, y and z; for i = 7 it is (1, 2, 1).
    curve.points[i] = ToControlPoint(ToPoint(curve.points[i]) + Point(i % 3, i % 5, i % 2), weight);
  }
  // Each piece starts where the one before it ends. The two joints are the corners that
  // SmoothPiecesEndAtCorners counts on.
  const Curve pieces[] = {curve, MakeLine(GetEnd(curve), {0, 0, 0}), MakeLine({0, 0, 0}, {50, 1, 1})};
  return Join(pieces).value;
}

TEST(KitPolyline, StaysWithinTheTolerance) {
  const Curve curve = MakeWildCurve();
  for (double tolerance : {0.5, 0.01, 1e-4}) {
    const auto polyline = MakePolyline(curve, tolerance).value;
    double error = 0;
    for (size_t i = 1; i < polyline.size(); ++i) {
      EXPECT_EQ(polyline[i].point, Evaluate(curve, polyline[i].t));
      const Point start = polyline[i - 1].point, chord = polyline[i].point - start;
      for (int k = 1; k < 20; ++k) {
        const Point p = Evaluate(curve, std::lerp(polyline[i - 1].t, polyline[i].t, k / 20.0)) - start;
        // The clamp measures to the chord as a segment, not as an endless line, so a curve that
        // swings past an end of the chord counts with its distance from that end.
        error = std::max(error,
                         (p - std::clamp(p.Dot(chord) / chord.SquaredLength(), 0.0, 1.0) * chord).Length());
      }
    }
    EXPECT_LE(error, tolerance);
    // For a tolerance of 0.01 the largest error must lie between 0.003 and 0.01, so a polyline
    // with far too many points fails as well.
    EXPECT_GT(error, 0.3 * tolerance);  // and not for nothing
  }
  EXPECT_EQ(MakePolyline(curve, 0).status, Status::InvalidInput);
  // Comparisons with NaN are false, so a plain test for tolerance <= 0 would let it through.
  EXPECT_EQ(MakePolyline(curve, NAN).status, Status::InvalidInput);
}

TEST(KitCurveSearch, CrossingsAreWhereTheHeightChangesItsSign) {
  const Curve curve = MakeWildCurve();
  const Point origin(0.3, 0.2, 2), normal(1, 2, -0.5);
  const std::vector<double> crossings = FindPlaneCrossings(curve, origin, normal);
  // The normal is not of unit length, so this is the distance from the plane times about 2.29.
  // Signs and zeros are the same.
  const auto getHeight = [&](double t) { return (Evaluate(curve, t) - origin).Dot(normal); };
  const Interval domain = curve.GetDomain();
  size_t changes = 0;
  for (int i = 0; i < 100000; ++i) {
    const auto at = [&](int step) { return domain.low + domain.GetLength() * step / 100000; };
    // Two crossings within one step would cancel out and go uncounted, which is why the steps are
    // so fine.
    changes += (getHeight(at(i)) < 0) != (getHeight(at(i + 1)) < 0);
  }
  EXPECT_EQ(crossings.size(), changes);
  EXPECT_GT(changes, 3);
  for (double t : crossings) EXPECT_NEAR(getHeight(t), 0, 1e-11);
}

TEST(KitCurveSearch, CrossingsAtKnotsAndTouches) {
  const Curve corner{1, {{0, 0, 0, 1}, {2, 0, 0, 1}, {4, 2, 0, 1}, {6, 0, 0, 1}}, {0, 0, 1, 2, 2 + 1, 3}};
  // x reaches 2 exactly at the knot t = 1, where two spans meet, and the crossing must be reported
  // once, not once per span.
  EXPECT_EQ(FindPlaneCrossings(corner, {2, 0, 0}, {1, 0, 0}), std::vector<double>{1});
  // y rises to 2 at t = 2 and falls again. Such a touch counts although the height doesn't change
  // its sign.
  EXPECT_EQ(FindPlaneCrossings(corner, {0, 2, 0}, {0, 1, 0}), std::vector<double>{2});
  // The first piece lies in the plane.
  EXPECT_EQ(FindPlaneCrossings(corner, {0, 0, 0}, {0, 1, 0}), (std::vector<double>{1, 3}));
}

TEST(KitCurveSearch, ClosestPointAgreesWithDenseSamples) {
  const Curve curve = MakeWildCurve();
  const Interval domain = curve.GetDomain();
  for (int k = 0; k < 60; ++k) {
    const Point point(15 * std::sin(7.0 * k), 15 * std::cos(3.0 * k), 5 * std::sin(k));
    double nearest = 1e9;
    for (int i = 0; i <= 20000; ++i) {
      nearest =
          std::min(nearest, (Evaluate(curve, domain.low + domain.GetLength() * i / 20000) - point).Length());
    }
    const CurveFoot foot = FindClosestPoint(curve, point);
    EXPECT_EQ(foot.point, Evaluate(curve, foot.t));
    // One-sided, because samples can miss the true minimum: the search may come nearer than all of
    // them, but not stay farther away.
    EXPECT_LE((foot.point - point).Length(), nearest + 1e-9) << k;
  }
}

TEST(KitCurveSearch, SmoothPiecesEndAtCorners) {
  const Curve curve = MakeWildCurve();
  EXPECT_EQ(GetSmoothPieces(curve, 0.36).size(), 3);
  // No corner can turn by more than 180 degrees, so nothing is split.
  EXPECT_EQ(GetSmoothPieces(curve, 180).size(), 1);
}

TEST(KitFit, DerivativesMakeACubicWhole) {
  // A cubic comes back from some of its points, with all derivatives or those at its ends.
  const auto get = [](double t) { return Point(t * t * t, 3 * t - t * t, 5 - 2 * t * t * t + t); };
  const auto getWay = [](double t) { return Point(3 * t * t, 3 - 2 * t, 1 - 6 * t * t); };
  const std::vector<double> parameters = {0, 0.2, 0.7, 1.5, 2};
  std::vector<Point> points, ways;
  for (const double t : parameters) {
    points.push_back(get(t));
    ways.push_back(getWay(t));
  }
  // Points and derivatives at both ends of a span determine its cubic, so the original must come
  // back between the points too, at the same parameters.
  for (const std::vector<Point>& derivatives :
       {ways, SpreadEndDerivatives(points, parameters, ways.front(), ways.back())}) {
    const Result<Curve> curve = InterpolateWithDerivatives(points, parameters, derivatives);
    ASSERT_EQ(curve.status, Status::Success);
    for (double t = 0; t <= 2; t += 0.05) EXPECT_LT((Evaluate(curve.value, t) - get(t)).Length(), 1e-12) << t;
  }
  // Now there are four derivatives for five points.
  ways.pop_back();
  EXPECT_EQ(InterpolateWithDerivatives(points, parameters, ways).status, Status::InvalidInput);
}

}  // namespace
