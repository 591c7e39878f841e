/*
 * Checks how moves are built, blended, scaled, cloned, paired and compared. The helpers build
 * moves through their setters, and ExpectNear compares vectors by the length of their difference.
 * The six-axis tests go back and forth between a side angle and a side vector. The angle has a
 * meaning only together with the tool orientation, so a new orientation needs a new angle for the
 * same side. Random directions come from generators with fixed seeds, so a failure can be
 * repeated.
 */
#include "cadcam/toolpath/krcncmove.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/toolpath/krmovepair.h"
#include "cadcam/toolpath/krmovescompmethods.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using Point = krCNCMove::Point;
using Vector = krCNCMove::Vector;

// Three normally distributed coordinates favour no direction, so the normalized vector is spread
// evenly over the sphere. Points from a cube would crowd towards its corners.
Vector RandomUnit(std::mt19937& random) {
  std::normal_distribution<double> coordinate;
  return Vector(coordinate(random), coordinate(random), coordinate(random)).Normalized();
}

template <class Move>
Move MakeMove(const Point& position, const Vector& orientation = {0, 0, 1}) {
  Move move;
  move.SetPosition(position);
  move.SetToolOrientation(orientation);
  return move;
}

kr6axMove MakeSixAxisMove(const Vector& orientation, double sideAngle) {
  auto move = MakeMove<kr6axMove>({}, orientation);
  // The angle is set last because SetToolOrientation changes a side angle that is already there,
  // to keep the side near its direction.
  move.SetSideAngle(sideAngle);
  return move;
}

Vector GetSide(const kr6axMove& move) {
  return kr6axMove::ComputeSideVector(move.GetToolOrientation(), move.GetSideAngle());
}

void ExpectNear(const Vector& actual, const Vector& expected) {
  EXPECT_LT((actual - expected).Length(), 1e-12) << actual.x << " " << actual.y << " " << actual.z;
}

TEST(krCNCMove, BlendTakesWhatCannotBeMixedFromTheSecond) {
  // The weighted orientations add up to (0.5, 0, 1.5), which the blend normalizes. The move value
  // is 0.75 * 10 + 0.25 * 20 = 12.5. Scalar, flags and boolean aren't averaged but come from b.
  const krCNCMove a({0, 0, 0}, {0, 0, 2}, 1, true, 5, 10), b({4, 8, 0}, {2, 0, 0}, 2, false, 7, 20);
  const krCNCMove blend(0.75, a, 0.25, b);
  EXPECT_EQ(blend.GetPosition(), Point(1, 2, 0));
  ExpectNear(blend.GetToolOrientation(), Vector(0.5, 0, 1.5).Normalized());
  EXPECT_EQ(blend.GetMoveValue(), 12.5);
  EXPECT_EQ(blend.GetMoveScalar(), 2);
  EXPECT_EQ(blend.GetMoveFlags(), 7u);
  EXPECT_FALSE(blend.GetMoveBoolean());
  // Equal parts of +z and -z cancel to the zero vector, which can't be normalized into an
  // orientation.
  EXPECT_THROW(krCNCMove(0.5, a, 0.5, krCNCMove({}, {0, 0, -2}, 0, false, 0, 0)), krcadcamException);
}

TEST(kr5axMove, BlendNeedsContactDataOfBoth) {
  const kr5axMove none, a({}, {2, 0, 0}, {0, 0, 1}, 3, true), b({}, {4, 0, 0}, {0, 1, 0}, 4, true);
  // Unlike the tool orientation, the contact normal is mixed without normalizing. Ids 3 and 4
  // differ and become 0, while equal ids survive. One partner without contact data is enough to
  // lose the point and the normal to their defaults.
  const kr5axMove mixed(0.5, a, 0.5, b), same(0.5, a, 0.5, a), lost(0.5, a, 0.5, none);
  EXPECT_TRUE(mixed.HasContactData());
  EXPECT_EQ(mixed.GetContactPoint(), Point(3, 0, 0));
  EXPECT_EQ(mixed.GetContactNormal(), Vector(0, 0.5, 0.5));
  EXPECT_EQ(mixed.GetContactId(), 0u);
  EXPECT_EQ(same.GetContactId(), 3u);
  EXPECT_FALSE(lost.HasContactData());
  EXPECT_EQ(lost.GetContactPoint(), Point());
  EXPECT_EQ(lost.GetContactNormal(), Vector(0, 0, 1));
}

TEST(kr6axMove, SideTurnsWithTheTool) {
  // The smallest turn that carries +z onto the orientation carries the side along.
  ExpectNear(kr6axMove::ComputeSideVector({0, 0, 1}, 0), {1, 0, 0});
  // The quarter turn about the y axis that carries +z onto +x carries +x onto -z.
  ExpectNear(kr6axMove::ComputeSideVector({1, 0, 0}, 0), {0, 0, -1});
  ExpectNear(kr6axMove::ComputeSideVector({0, 1, 0}, 0), {1, 0, 0});
  // The angle counts counterclockwise about the orientation: at 0 the side would be +x here, and a
  // quarter turn about -y brings it to +z.
  ExpectNear(kr6axMove::ComputeSideVector({0, -1, 0}, mathdef::kPi / 2), {0, 0, 1});
  // Half a turn about any axis in the xy plane leads to -z, so no smallest turn is singled out.
  // The side for this case is fixed as +x.
  ExpectNear(kr6axMove::ComputeSideVector({0, 0, -1}, 0), {1, 0, 0});

  std::mt19937 random(7);
  std::uniform_real_distribution<double> angles(-mathdef::kPi, mathdef::kPi);
  for (int i = 0; i < 1000; ++i) {
    const Vector up = RandomUnit(random);
    const double angle = angles(random);
    const Vector side = kr6axMove::ComputeSideVector(up, angle);
    EXPECT_NEAR(side.Dot(up), 0, 1e-14);
    EXPECT_NEAR(kr6axMove::ComputeSideAngle(up, side), angle, 1e-12);
  }
}

TEST(kr6axMove, RefusesWrongSides) {
  const Vector up(0, 0, 1);
  EXPECT_NO_THROW(kr6axMove::ComputeSideVector(up, -mathdef::kPi));
  // Both ends of the range from -pi to pi belong to it, and the slack beyond them is less than
  // 2e-12.
  EXPECT_THROW(kr6axMove::ComputeSideVector(up, mathdef::kPi + 2e-12), misc::krException);
  EXPECT_THROW(kr6axMove::ComputeSideVector({0, 0, 1.1}, 0), misc::krException);
  // (2, 0, 0) is perpendicular to up but too long. (0.6, 0, 0.8) has length 1, but its dot product
  // with up is 0.8.
  EXPECT_THROW(kr6axMove::ComputeSideAngle(up, {2, 0, 0}), misc::krException);
  EXPECT_THROW(kr6axMove::ComputeSideAngle(up, {0.6, 0, 0.8}), misc::krException);
  // A zero vector is no error: it stands for a move without a side.
  EXPECT_EQ(kr6axMove::ComputeSideAngle(up, {}), kr6axMove::kNoSideAngle);
}

TEST(kr6axMove, NewOrientationKeepsTheSideNearItsDirection) {
  std::mt19937 random(8);
  for (int i = 0; i < 1000; ++i) {
    // The angles end at 0.003 * 999 = 2.997, below pi, so GetSide can compute a side for each of
    // them.
    kr6axMove move = MakeSixAxisMove(RandomUnit(random), 0.003 * i);
    const Vector side = GetSide(move), up = RandomUnit(random);
    move.SetToolOrientation(3.0 * up);
    ExpectNear(move.GetToolOrientation(), up);
    // The expected side is the old one projected onto the plane perpendicular to the new
    // orientation and brought back to length 1.
    ExpectNear(GetSide(move), (side - side.Dot(up) * up).Normalized());
  }
}

TEST(kr6axMove, UnitVectorsKeepTheirBits) {
  std::mt19937 random(9);
  for (int i = 0; i < 100; ++i) {
    const Vector up = RandomUnit(random);
    kr6axMove move;
    // Normalizing a vector that already has length 1 can still change its last bits, so the setter
    // has to give back what it was given.
    move.SetToolOrientation(up);
    EXPECT_EQ(move.GetToolOrientation(), up);
  }
}

TEST(kr6axMove, OrientationAlongTheSideChangesNothing) {
  kr6axMove move = MakeSixAxisMove({0, 0, 1}, 0);
  // At angle 0 the side is +x. An orientation along it leaves nothing of the side to project, and
  // a zero vector has no direction. After either exception the move must still hold its old
  // orientation and angle.
  for (const Vector& wrong : {Vector(1, 0, 0), Vector(0, 0, 0)}) {
    EXPECT_THROW(move.SetToolOrientation(wrong), krcadcamException);
    EXPECT_EQ(move.GetToolOrientation(), Vector(0, 0, 1));
    EXPECT_EQ(move.GetSideAngle(), 0);
  }
}

TEST(krCNCMove, ScalesLengthsOnly) {
  // Files may hold angles that no side can be computed from.
  kr6axMove move = MakeSixAxisMove({0, 0, 1}, 4);
  move.SetPosition({1, 2, 3});
  move.SetContactNormal({0, 0, 1});
  move.Scale(25.4);
  EXPECT_EQ(move.GetPosition(), 25.4 * Point(1, 2, 3));
  EXPECT_EQ(move.GetContactNormal(), Vector(0, 0, 1));
  EXPECT_EQ(move.GetSideAngle(), 4);
  // A contact normal that was set alone doesn't count as contact data.
  EXPECT_FALSE(move.HasContactData());
}

TEST(krCNCMove, CloneKeepsTheClassAndSharesTheMark) {
  kr5axMarkedMove move;
  move.SetMark(misc::MakeAutoPointer<krMoveMark>());
  move.SetContactPoint({1, 2, 3});
  const auto copy = move.Clone();
  copy->Scale(2);
  // The visit picks the lambda by the class of the object behind the pointer, so a clone cut down
  // to a base class would end in the second one.
  VisitWith(*copy, krOverloaded{[&](const kr5axMarkedMove& own) {
                                  EXPECT_EQ(own.GetMark().Get(), move.GetMark().Get());
                                  EXPECT_EQ(own.GetContactPoint(), Point(2, 4, 6));
                                },
                                [](const krCNCMove&) { ADD_FAILURE() << "another class"; }});
  EXPECT_EQ(move.GetContactPoint(), Point(1, 2, 3));
}

TEST(krMovePair, MixesEqualKindsOnly) {
  const auto cnc = misc::MakeAutoPointer<krCNCMove>(), threeAxis = MakeMove<kr3axMove>({4, 0, 0}).Clone();
  const auto sixAxis = misc::MakeAutoPointer<kr6axMove>();
  const auto middle = krMovePair{misc::MakeAutoPointer<kr3axMove>(), threeAxis}.InterpolateAtRatio(1, 4);
  EXPECT_EQ(middle->GetType(), krMoveType::ThreeAxis);
  EXPECT_EQ(middle->GetPosition(), Point(1, 0, 0));
  // The extra parentheses keep the macro from splitting its argument at the commas inside the
  // braces.
  EXPECT_THROW((krMovePair{cnc, threeAxis}.Interpolate(0.5, 0.5)), misc::krException);
  // Equal kinds alone are not enough: two six-axis moves as constructed are refused too.
  EXPECT_THROW((krMovePair{sixAxis, sixAxis}.Interpolate(0.5, 0.5)), misc::krException);
}

TEST(krMovesCompMethods, ExactCompare) {
  const auto cnc = MakeMove<krCNCMove>({});
  const auto threeAxis = MakeMove<kr3axMove>({});
  const auto fiveAxis = MakeMove<kr5axMove>({});
  const auto marked = MakeMove<kr5axMarkedMove>({});
  const auto near = MakeMove<kr5axMove>({0.5, 0, 0}), far = MakeMove<kr5axMove>({1, 0, 0});
  // The cosine to +z is 5 / sqrt(26) = 0.981, just below the limit of 0.99 used in the comparison.
  const auto tilted = MakeMove<kr5axMove>({}, {1, 0, 5});
  const auto sideless = MakeSixAxisMove({0, 0, 1}, kr6axMove::kNoSideAngle);
  // The cosines of the side angles' differences are 0.99995 for 0.01 and 0.878 for 0.5, on either
  // side of 0.99.
  const auto side = MakeSixAxisMove({0, 0, 1}, 0), sameSide = MakeSixAxisMove({0, 0, 1}, 0.01);
  const auto otherSide = MakeSixAxisMove({0, 0, 1}, 0.5);
  const struct {
    const char* name;
    const krCNCMove &a, &b;
    bool equal;
  } cases[] = {
      {"another kind", cnc, threeAxis, false},
      {"marks don't count", fiveAxis, marked, true},
      {"near", fiveAxis, near, true},
      {"the tolerance is exclusive", fiveAxis, far, false},
      {"tilted", fiveAxis, tilted, false},
      {"both without side", sideless, sideless, true},
      {"one without side", side, sideless, false},
      {"nearly the same side", side, sameSide, true},
      {"another side", side, otherSide, false},
  };
  for (const auto& [name, a, b, equal] : cases) {
    EXPECT_EQ(krMovesCompMethods::ExactCompare(a, b, 1, 0.99), equal) << name;
    EXPECT_EQ(krMovesCompMethods::ExactCompare(b, a, 1, 0.99), equal) << name;
  }
}

}  // namespace
}  // namespace cadcam
