/*
 * Checks that loose elements in any order and direction are chained into contours, with ends
 * within a tolerance brought together. The inputs are small heaps whose outcome is known
 * beforehand, such as slots of a known area or chains with known joints. The last test covers the
 * stricter call that accepts one contour only.
 */
#include "cadcam/contours/buildcontours.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dline.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using kr2dContourConnector::ConnectIntoOneContour;
using kr2dGeometryUtils::BuildContours;
using misc::MakeAutoPointer;
using Point = krTPoint2d<double>;
using Contour = kr2dContour<double>;

constexpr double kTolerance = 0.01;

// Counter-clockwise, of area 6 + pi.
Contour MakeSlot(double x) {
  // A rectangle of 3 by 2 between two half discs of radius 1, reaching from x - 1 to x + 4.
  Contour slot;
  slot.AddGeometry(MakeAutoPointer<kr2dLine<double>>(Point(x, -1), Point(x + 3, -1)));
  slot.AddGeometry(MakeAutoPointer<kr2dArc<double>>(Point(x + 3, 0), 1.0, 270.0, 180.0));
  slot.AddGeometry(MakeAutoPointer<kr2dLine<double>>(Point(x + 3, 1), Point(x, 1)));
  slot.AddGeometry(MakeAutoPointer<kr2dArc<double>>(Point(x, 0), 1.0, 90.0, 180.0));
  return slot;
}

TEST(BuildContours, FindsSlotsInAHeap) {
  std::mt19937 random(19);
  std::uniform_real_distribution<double> noise(-0.001, 0.001);
  for (int round = 0; round < 300; ++round) {
    Contour heap;
    // At steps of 6 the slots are 1 apart, far more than the tolerance, so none can join its
    // neighbour.
    for (int i = 0; i < 5; ++i) heap.AppendContour(MakeSlot(6 * i));
    for (auto& element : heap.GetElements()) {
      if (const auto line = element.DynamicCast<kr2dLine<double>>()) {
        // Only the starts of lines move, by less than 0.0015, so two of the four joints of each
        // slot open, but stay well within the tolerance of 0.01.
        line->SetStartPoint(line->GetStartPoint() + Point(noise(random), noise(random)));
      }
      if (random() % 2) element->Reverse();
    }
    std::shuffle(heap.GetElements().begin(), heap.GetElements().end(), random);
    const std::vector<Contour> slots = BuildContours(heap, kTolerance);
    ASSERT_EQ(slots.size(), 5u) << round;
    for (const Contour& slot : slots) {
      ASSERT_TRUE(slot.IsClosed()) << round;
      ASSERT_NEAR(std::abs(GetContourSignedArea(slot.GetElements())), 6 + mathdef::kPi, 0.02) << round;
    }
  }
}

TEST(BuildContours, TakesClosedRunsAsTheyAre) {
  // The closed slot stands between the parts of an open triangle, whose ends miss each other by
  // 0.005 and 0.001. The slot comes out first and with its exact length, then the triangle with
  // all three lines.
  Contour mixed(kr2dPolyLine<double>{{50, 0}, {51, 0}});
  mixed.AppendContour(MakeSlot(0));
  mixed.AppendContour(Contour(kr2dPolyLine<double>{{51, 0.005}, {51, 1}, {50.001, 0}}));
  const std::vector<Contour> contours = BuildContours(mixed, kTolerance);
  ASSERT_EQ(contours.size(), 2u);
  EXPECT_EQ(contours[0].GetLength(), MakeSlot(0).GetLength());
  EXPECT_EQ(contours[1].GetElements().size(), 3u);
  EXPECT_TRUE(contours[1].IsClosed());
}

TEST(BuildContours, KeepsOpenChainsAndDropsShortOnes) {
  // The second line ends 0.004 above the start of the first, so the chain starts with the second
  // and the joint moves to the mean, 0.002. The lines of length 0.005 and 0 are below the
  // tolerance and vanish.
  Contour loose(kr2dPolyLine<double>{{2, 0}, {3, 0}});
  loose.AppendContour(Contour(kr2dPolyLine<double>{{1, 0}, {2, 0.004}}));
  loose.AppendContour(Contour(kr2dPolyLine<double>{{9, 0}, {9.005, 0}}));
  loose.AddGeometry(MakeAutoPointer<kr2dLine<double>>(Point(7, 7), Point(7, 7)));
  const std::vector<Contour> contours = BuildContours(loose, kTolerance);
  ASSERT_EQ(contours.size(), 1u);
  EXPECT_EQ(contours[0].GetStartPoint(), Point(1, 0));
  EXPECT_EQ(contours[0].GetElements()[0]->GetEndPoint(), Point(2, 0.002));
  EXPECT_EQ(contours[0].GetEndPoint(), Point(3, 0));
  EXPECT_TRUE(BuildContours(Contour(), kTolerance).empty());
}

TEST(BuildContours, TakesNegativeTolerancesForNone) {
  // The ends meet exactly, so the chain of length 4 + 3 = 7 forms even without a tolerance.
  const Contour loose(kr2dPolyLine<double>{{0, 0}, {4, 0}, {4, 3}});
  const std::vector<Contour> contours = BuildContours(loose, -kTolerance);
  ASSERT_EQ(contours.size(), 1u);
  EXPECT_EQ(contours[0].GetLength(), 7);
}

TEST(BuildContours, RefusesEndsThatAreNotFinite) {
  const Contour loose(kr2dPolyLine<double>{{0, 0}, {4, 0}, {NAN, 10}, {1, 1}});
  EXPECT_THROW(BuildContours(loose, kTolerance), misc::krException);
}

TEST(BuildContours, DoesNotChainCircles) {
  Contour loose(kr2dPolyLine<double>{{0, 0}, {1, 0}});
  // The circle starts and ends at 1,0, right at the joint of the two lines, and must not take part
  // in their chain.
  loose.AddGeometry(MakeAutoPointer<kr2dArc<double>>(Point(2, 0), 1.0, 180.0, 360.0));
  loose.AppendContour(Contour(kr2dPolyLine<double>{{1, 0.005}, {0, 1}}));
  const std::vector<Contour> contours = BuildContours(loose, kTolerance);
  ASSERT_EQ(contours.size(), 2u);
  EXPECT_NEAR(contours[0].GetLength(), 2 * mathdef::kPi, 1e-9);
  EXPECT_EQ(contours[1].GetElements().size(), 2u);
}

TEST(ConnectIntoOneContour, RefusesSeveral) {
  Contour loose = MakeSlot(0);
  std::swap(loose.GetElements()[1], loose.GetElements()[2]);
  EXPECT_NEAR(std::abs(ConnectIntoOneContour(loose, 1e-4, kTolerance).SignedArea()), 6 + mathdef::kPi, 1e-3);
  // The second slot makes two contours, which is an error here.
  loose.AppendContour(MakeSlot(9));
  EXPECT_THROW(ConnectIntoOneContour(loose, 1e-4, kTolerance), krcadcamException);
}

}  // namespace
}  // namespace cadcam
