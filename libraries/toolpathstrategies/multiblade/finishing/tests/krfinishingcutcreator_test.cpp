/*
 * Slices a formula body round five twisted blades and turns the flows into closed finishing loops,
 * which are then measured against the same formula. The wheel supplies all parts: its distance
 * function tells the slicer what is blocked, its contour and space feed the position creator, and
 * its area is the reference for the loops. Rays must be created before the slice flows, and both
 * before the cuts. One test checks area, direction and blade positions of every loop, the other
 * how well straight steps follow the hub at blunt blade ends.
 */
#include "toolpathstrategies/multiblade/finishing/krfinishingcutcreator.h"

#include <gtest/gtest.h>

#include "engine/slicer/createflows.h"
#include "engine/slicer/krcontourlayerdefinition.h"
#include "engine/slicer/krslicer.h"
#include "engine/slicer/tests/formulabody.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"

namespace {

using namespace RotConfSpace;
using namespace RotConfSpace::test;

// A hub with five twisted blades, and a ball mill of 6 on it. The places where the ball meets a blade are
// given by a formula.
struct Wheel {
  // Half a blade's thickness of 1.2 plus the ball's radius gives 4.2, the distance from the
  // blade's middle at which the centre of a touching ball runs.
  static constexpr double kBallRadius = 3, kHalfWidth = 1.2 + kBallRadius;

  Wheel() {
    std::vector<cadcam::krTPoint2d<double>> profile;
    // The profile runs on past both ends of the blades, which lie at 0.2 and 1.4 radians or about
    // 11 and 80 degrees, so that there is hub left for the loops to turn on.
    for (int i = -20; i <= 110; ++i) {
      const double a = i * pi / 180;
      profile.push_back({100 - 80 * std::sin(a), 60 - 60 * std::cos(a)});
    }
    contour = krContour::FromPoints(profile);
    trailing = contour->GetTAtPoint(100 - 80 * std::sin(0.2), 60 - 60 * std::cos(0.2));
    leading = contour->GetTAtPoint(100 - 80 * std::sin(1.4), 60 - 60 * std::cos(1.4));
  }
  // Angle of a blade's middle line at t. It turns by one radian from the trailing to the leading
  // end and keeps its angle beyond them because t is clamped; the blades stand a fifth of a turn
  // apart.
  double GetMiddle(int blade, double t) const {
    return 2 * pi * blade / 5 + (std::clamp(t, trailing, leading) - trailing) / (leading - trailing);
  }
  // Distance on the hub from the nearest middle line, with the angle turned into a length by the
  // hub's radius at t. Beyond an end the two parts add up as in a right triangle, which gives
  // round ends. For blunt blades the huge factor puts any place past the end far outside.
  double GetDistance(double u, double t) const {
    double nearest = 1e9;
    for (int blade = 0; blade < 5; ++blade) {
      const double beyond = std::max({0.0, trailing - t, t - leading}) * (isBlunt ? 1e9 : 1);
      // The remainder takes the shorter way round, so blades on both sides of the zero angle are
      // measured alike.
      const double sideways = std::remainder(u - GetMiddle(blade, t), 2 * pi) * contour->FindT(t).x;
      nearest = std::min(nearest, std::hypot(beyond, sideways));
    }
    return nearest;
  }
  // In angle and t.
  double GetBladeArea() const {
    // Sums the loop's width in angle over 20000 thin strips, each taken at its middle. The range
    // ends one half width past the blade, so the root never gets a negative number. Between the
    // ends each strip is 8.4 wide, divided by the hub's radius there.
    double area = 0;
    const double from = trailing - kHalfWidth, to = leading + kHalfWidth;
    for (int i = 0; i < 20000; ++i) {
      const double t = from + (to - from) * (i + 0.5) / 20000,
                   beyond = std::max({0.0, trailing - t, t - leading});
      area += 2 * std::sqrt(kHalfWidth * kHalfWidth - beyond * beyond) / contour->FindT(t).x * (to - from) /
              20000;
    }
    return area;
  }

  krRotaryConfigurationSpace Slice() const {
    krSlicerParams params = MakeParams(misc::MakeAutoPointer<krContourLayerDefinition>(space, contour),
                                       [this](double u, double t) { return GetDistance(u, t) < kHalfWidth; });
    params.toolRadius = kBallRadius;
    krRotaryConfigurationSpace result;
    // The list has to exist before the rays are made, since they are written into it.
    result.rays = misc::krAutoPointer<std::list<krRay>>(new std::list<krRay>);
    krSlicer(params).CreateRays(*result.rays, {});
    CreateSliceFlows(result);
    return result;
  }
  misc::krAutoPointer<krToolPositionCreator> MakeCreator() const {
    krToolPositionCreator::Layer layer;
    layer.cylCoordSpace = misc::MakeAutoPointer<cadcam::krTCylCoordSpace<double>>(space);
    layer.contour = misc::MakeAutoPointer<krCachedContour>(contour);
    layer.toolRadius = kBallRadius;
    return misc::MakeAutoPointer<krToolPositionCreator>(layer);
  }

  cadcam::krTCylCoordSpace<double> space{{0, 0, 0}, {0, 0, 1}, {1, 0, 0}};
  misc::krAutoPointer<krContour> contour;
  double trailing, leading;  // the ends of the blades' middles
  bool isBlunt = false;      // they end as wide as they are
};

// Signed area in angle and t, positive when the cut runs counterclockwise. Needs a closed cut with
// at least one position. Round a rectangle of 1 radian by 2 in t that stands on t = 0, only the
// way back along the top counts: the turn is -1 at a mean t of 2, which gives +2.
double GetArea(const krCut& cut) {
  double area = 0;
  for (auto b = std::next(cut.begin()); b != cut.end(); ++b) {
    const krToolPosition &from = **std::prev(b), &to = **b;
    // Takes the turn nearest to zero, or a step over the full turn would count as almost a whole
    // round.
    const double turn =
        mathdef::WrapToNearest(0, to.GetAngleAroundPart() - from.GetAngleAroundPart(), 2 * pi);
    area -= turn * (from.GetT() + to.GetT()) / 2;
  }
  return area;
}

TEST(krFinishingCutCreator, EachBladeGetsOneLoopOfTheRightArea) {
  const Wheel wheel;
  for (const bool isClockwise : {false, true}) {
    krFinishingCutCreator::Options options;
    options.edgeDistance = Wheel::kHalfWidth;
    options.isClockwise = isClockwise;
    krImpellerLayer layer;
    krFinishingCutCreator(wheel.MakeCreator(), options).CreateCuts(wheel.Slice(), layer);
    ASSERT_EQ(layer.GetBlades().size(), 5);
    for (const auto& blade : layer.GetBlades()) {
      const krSlice& slice = *blade->front();
      EXPECT_EQ(slice.IsClockwise(), isClockwise);
      const krCut& cut = *slice.front();
      EXPECT_TRUE(cut.IsClosed());
      EXPECT_EQ(cut.front()->GetSphereCenter(), cut.back()->GetSphereCenter());
      EXPECT_NEAR(GetArea(cut), (isClockwise ? -1 : 1) * wheel.GetBladeArea(), 0.002 * wheel.GetBladeArea());
      EXPECT_EQ(blade->areas.size(), 2);

      for (const auto& p : cut) {
        EXPECT_NEAR(wheel.GetDistance(p->GetAngleAroundPart(), p->GetT()), Wheel::kHalfWidth, 0.02);
        const auto place = wheel.space.ToCylindrical(p->GetSphereCenter());
        EXPECT_NEAR(wheel.contour->GetSignedDistance(wheel.space, p->GetSphereCenter()), 3, 1e-3);
        EXPECT_NEAR(place.radius, p->GetR(), 1e-9);
        // Blade positions 0 to 1 lie on the right flank, 2 to 3 on the left one.
        const double u = p->GetBladePosition();
        ASSERT_TRUE(u >= 0 && u < 4);
        const bool isInside = p->GetT() > wheel.trailing && p->GetT() < wheel.leading;
        int index = 0;
        // Middles are about 1.26 radians apart, so a limit of 0.6 can fit one blade only. A ball
        // of the loop is at most about 4.2 / 20 = 0.21 radians from its own blade's middle.
        while (std::abs(std::remainder(p->GetAngleAroundPart() - wheel.GetMiddle(index, p->GetT()), 2 * pi)) >
               0.6)
          ++index;
        const bool isRight =
            std::remainder(p->GetAngleAroundPart() - wheel.GetMiddle(index, p->GetT()), 2 * pi) > 0;
        // The flanks take the first and third unit of the blade position, the ways round the two
        // ends the second and fourth.
        EXPECT_EQ(isInside, u < 1 || (u >= 2 && u < 3)) << u << " " << p->GetT();
        EXPECT_TRUE(!isInside || isRight == (u < 1));
      }
    }
  }
}

// There the loop goes round the hub, from one wall to the other.
TEST(krFinishingCutCreator, LoopsStayOnTheLayerWhereBladesEndBluntly) {
  constexpr double kTolerance = 0.005;
  Wheel wheel;
  wheel.isBlunt = true;
  krFinishingCutCreator::Options options;
  options.edgeDistance = Wheel::kHalfWidth;
  options.tolerance = kTolerance;
  krImpellerLayer layer;
  krFinishingCutCreator(wheel.MakeCreator(), options).CreateCuts(wheel.Slice(), layer);
  ASSERT_EQ(layer.GetBlades().size(), 5);
  for (const auto& blade : layer.GetBlades()) {
    const krCut& cut = *blade->front()->front();
    for (auto p = cut.begin(), next = std::next(p); next != cut.end(); p = next++) {
      // The middle of a straight step is where it leaves the curved layer most. Going 8.4 round
      // the hub in one step, at a radius of about 21, would miss it by some 0.4, so positions must
      // be put in between.
      const auto middle = ((*p)->GetSphereCenter() + (*next)->GetSphereCenter()) / 2;
      EXPECT_NEAR(wheel.contour->GetSignedDistance(wheel.space, middle), Wheel::kBallRadius, 2 * kTolerance);
    }
  }
}

}  // namespace
