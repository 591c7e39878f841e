/*
 * Tests the geometry of a tool position made of two contact points and two centre points.
 * MakePosition fixes the contacts at heights 0 and 10 on the z axis, so the tests vary the
 * centres. The two centres together give the tool's axis, and a centre with its contact gives the
 * direction away from that contact.
 */
#include "toolpathstrategies/multiblade/swarf/krswarftoolposition.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "misc/krcadcamexception.h"

namespace {

using Point = krSwarfToolPosition::Point;

krSwarfToolPosition MakePosition(const Point& lowerCenter, const Point& upperCenter) {
  krSwarfToolPosition position({1, {0, 0, 0}, {1, 0, 0}}, {2, {0, 0, 10}, {1, 0, 0}});
  position.SetLowerCenterPoint(lowerCenter);
  position.SetUpperCenterPoint(upperCenter);
  return position;
}

TEST(SwarfToolPosition, ShiftsAlongItsAxis) {
  krSwarfToolPosition position = MakePosition({3, 0, 0}, {3, 6, 8});
  EXPECT_EQ(position.CalcShiftedUpperContactPoint(2), Point(0, 0, 12));
  // The axis from (3, 0, 0) to (3, 6, 8) is 10 long, so -5 moves both centres back by half of it,
  // which is (0, -3, -4).
  position.ShiftCenterPoints(-5);
  EXPECT_EQ(position.GetCenterPoints(), std::make_pair(Point(3, -3, -4), Point(3, 3, 4)));

  // Equal centres give no axis to shift along, so they stay where they are.
  krSwarfToolPosition still = MakePosition({3, 0, 0}, {3, 0, 0});
  still.ShiftCenterPoints(5);
  EXPECT_EQ(still.GetUpperCenterPoint(), Point(3, 0, 0));
}

TEST(SwarfToolPosition, MovesAwayFromItsContacts) {
  const krSwarfToolPosition position = MakePosition({3, 0, 0}, {0, 3, 10});
  EXPECT_EQ(position.CalcNormMoveDirection(true, false), Point(1, 0, 0));
  EXPECT_EQ(position.CalcNormMoveDirection(false, true), Point(0, 1, 0));
  EXPECT_NEAR(position.CalcNormMoveDirection(true, true).x, std::sqrt(0.5), 1e-15);
  EXPECT_EQ(position.CalcNormMoveDirection(false, false), Point());
  EXPECT_EQ(MakePosition({3, 0, 0}, {-3, 0, 10}).CalcNormMoveDirection(true, true), Point());

  const krSwarfToolPosition touching = MakePosition({0, 0, 0}, {0, 3, 10});
  // A centre on its own contact has no direction: this query answers with a zero vector, while the
  // next one throws.
  EXPECT_EQ(touching.CalcNormMoveDirection(true, false), Point());
  EXPECT_THROW(touching.CalcNormLowerContactToCenterDir(), krcadcamException);
}

TEST(SwarfToolPosition, SnapsOnlyNearlyUprightPositionsOfTheCAxis) {
  const auto snaps = [](double degrees, bool isCAxisPosition) {
    const double angle = degrees * std::numbers::pi / 180;
    krSwarfToolPosition position = MakePosition({}, {std::sin(angle), 0, std::cos(angle)});
    position.SetCAxPos(isCAxisPosition);
    return position.CalcSnappedToolAxisIfCAxPos() == Point(0, 0, 1);
  };
  // The limit lies between 1 and 3 degrees from upright, and an axis that points down is not
  // turned up.
  EXPECT_TRUE(snaps(1, true));
  EXPECT_FALSE(snaps(1, false));
  EXPECT_FALSE(snaps(3, true));
  EXPECT_FALSE(snaps(179, true));
}

}  // namespace
