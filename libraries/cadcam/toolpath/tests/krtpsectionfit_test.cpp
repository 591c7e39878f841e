/*
 * Checks helix fits against points computed from a radius, a sweep and a rise. Helix builds both
 * the fit and the moves on it, so the tests can place a further move exactly on the curve or
 * slightly off it. A fit takes its end from its last move, so it needs one before it has a shape.
 */
#include "cadcam/toolpath/krtpsectionfit.h"

#include <gtest/gtest.h>

#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using Point = krCNCMove::Point;
using Move = krTPSectionFit::Move;

constexpr double kTolerance = 0.01;

Move MakeMove(const Point& position, const krCNCMove::Vector& orientation = {0, 0, 1}) {
  return misc::MakeAutoPointer<kr3axMove>(position, orientation, 0, false, 0, 0);
}

// A helix about the z axis from (radius, 0, 0), with a move every 3 degrees or so and at its end.
struct Helix {
  double radius, sweep, rise;  // radians, and per radian

  Point At(double part) const {
    const double angle = part * sweep;
    return {radius * std::cos(angle), radius * std::sin(angle), rise * angle};
  }
  krTPHelixFit Fit() const {
    std::vector<Move> moves;
    // Counting starts at 1 because the start is handed over separately and is no move of the fit.
    for (int i = 1; i <= 100; ++i) moves.push_back(MakeMove(At(i * 0.01)));
    // A positive size is tan(sweep / 4), for a sweep of 4 tan(1) = 1.557. For a negative sweep it
    // measures the rest of the full turn and gets a minus sign: -4 leaves 2.283, which gives
    // -0.642.
    const double size = std::abs(std::tan((sweep > 0 ? sweep : sweep + 2 * mathdef::kPi) / 4));
    return {MakeMove(At(0)), {0, 0, 1}, sweep > 0 ? size : -size, kTolerance, 1.0, moves};
  }
};

// The sweeps run both ways, above and below half a turn, and the rises are positive, negative and
// zero.
const Helix kHelices[] = {{5, 4, 0.3}, {5, 1, -2}, {5, -4, 0.3}, {5, -1, 1}, {2, -5.5, 0}};

TEST(krTPHelixFit, RunsThroughItsMoves) {
  for (const Helix& helix : kHelices) {
    const krTPHelixFit fit = helix.Fit();
    EXPECT_NEAR(fit.GetHelix().GetSweepAngle(), helix.sweep, 1e-12);
    for (double part : {0.0, 0.3, 1.0}) {
      const Point p(fit.GetHelix().GetPointAt(part * helix.sweep));
      EXPECT_LT(Distance(p, helix.At(part)), 1e-12) << helix.sweep << " at " << part;
    }
  }
}

TEST(krTPHelixFit, TakesOnlyMovesOnTheHelix) {
  for (const Helix& helix : kHelices) {
    krTPHelixFit fit = helix.Fit();
    // The tenth move lies at 0.10 and the ninth at 0.09, so 0.095 fits between them.
    const auto tenth = std::next(fit.begin(), 9);
    const Move between = MakeMove(helix.At(0.095));
    EXPECT_EQ((*fit.InsertMove(tenth, between)).Get(), between.Get()) << helix.sweep;
    EXPECT_EQ((*std::prev(tenth)).Get(), between.Get());
    // The added move lies before the end at 1, so it must go in front of the last move: a new last
    // move would change the helix.
    fit.AddMove(MakeMove(helix.At(0.995)));
    EXPECT_EQ(fit.GetMovesCount(), 102u);
    EXPECT_LT(Distance((*std::prev(fit.end()))->GetPosition(), helix.At(1)), 1e-12);

    const Point p = helix.At(0.096);
    // 0.096 fits between its neighbours, so the first three fail for their height, their radius or
    // their tilt. The last one lies on the helix but out of order.
    for (const Move& wrong : {MakeMove(p + Point(0, 0, 1.1 * kTolerance)), MakeMove(1.01 * p),
                              MakeMove(p, {0, 0.02, 1}), MakeMove(helix.At(0.3))}) {
      EXPECT_THROW(fit.InsertMove(tenth, wrong), misc::krException) << helix.sweep;
    }
    // A point between start and first move is refused as well: nothing can be prepended to a
    // helix.
    EXPECT_THROW(fit.PrependMove(MakeMove(helix.At(0.005))), misc::krException);
    EXPECT_EQ(fit.GetMovesCount(), 102u);
  }
}

TEST(krTPHelixFit, ScalesWhatItStores) {
  krTPHelixFit fit = Helix{5, 4, 0.3}.Fit();
  const krTPHelixFit copy = fit;
  fit.ScaleShape(2);
  // ScaleShape covers the start and the tolerance, while the moves are scaled one by one. The next
  // insertion succeeds only if both have grown alike.
  for (const Move& move : fit) move->Scale(2);
  EXPECT_NO_THROW(fit.AddMove(MakeMove(Helix{10, 4, 0.6}.At(0.995))));
  EXPECT_EQ(fit.GetDistanceTolerance(), 2 * kTolerance);
  EXPECT_EQ(fit.GetStartMove().GetPosition(), Point(10, 0, 0));
  EXPECT_EQ(copy.GetStartMove().GetPosition(), Point(5, 0, 0));
}

TEST(krTPHelixFit, NeedsMovesAndABulge) {
  const Move start = MakeMove({1, 0, 0});
  const std::vector<Move> one = {MakeMove({0, 1, 1})};
  EXPECT_THROW(krTPHelixFit(start, {0, 0, 1}, 0.4, 1, 1, {}), misc::krException);
  EXPECT_THROW(krTPHelixFit(start, {0, 0, 1}, 0, 1, 1, one), misc::krException);
  krTPHelixFit fit(start, {0, 0, 1}, 0.4, 1, 1, one);
  // The move equals the end that the fit already has.
  EXPECT_THROW(fit.AddMove(one[0]), misc::krException);
  fit.EraseMoves(fit.begin(), fit.end());
  // Without a last move there is no end point, so neither the helix nor a place on it can be
  // worked out.
  EXPECT_THROW(fit.GetHelix(), misc::krException);
  EXPECT_THROW(fit.AddMove(one[0]), misc::krException);
}

}  // namespace
}  // namespace cadcam
