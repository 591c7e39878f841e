// Search orders, corners, outlines about an axis and the sides of blades.
#include <gtest/gtest.h>

#include <array>
#include <numbers>

#include "cadcam/mesh/krtrianglecollector.h"
#include "meshtools/revolved/computemeridiansilhouette.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "meshtools/revolved/krsequence.h"
#include "meshtools/revolved/profilecontour.h"
#include "meshtools/silhouettes/findoutlinecorners.h"
#include "meshtools/silhouettes/partitionbladesilhouette.h"
#include "meshtools/silhouettes/tests/testwheel.h"

namespace {

using meshtools::test::PlanePoint;
using meshtools::test::Point;
using meshtools::test::Wheel;
using RotConfSpace::FindOutlineCorners;

// Reads the values one by one in the order in which the sequence gives them, so that the tests
// compare the order of a search and not just which values it visits.
std::vector<double> GetValues(const RotConfSpace::krSequence& sequence) {
  std::vector<double> values;
  for (uint32_t i = 0; i < sequence.GetCount(); ++i) values.push_back(sequence.GetValue(i));
  return values;
}

TEST(krSequence, SearchesFromTheMiddle) {
  using Values = std::vector<double>;
  using RotConfSpace::krSequenceCoarseToFineMiddleToBorders;
  using RotConfSpace::krSequenceFromMiddleToBorders;
  // With an even count two values are equally near to the middle, and the flag decides which comes
  // first: of 0 to 5 it is 3 without the flag and 2 with it. With an odd count such as 7 both
  // searches begin at 3, and the flag decides which side follows.
  const struct {
    uint32_t count;
    Values values, lowerFirst;
  } cases[] = {
      {1, {0}, {0}},
      {2, {1, 0}, {0, 1}},
      {3, {1, 2, 0}, {1, 0, 2}},
      {6, {3, 2, 4, 1, 5, 0}, {2, 3, 1, 4, 0, 5}},
      {7, {3, 4, 2, 5, 1, 6, 0}, {3, 2, 4, 1, 5, 0, 6}},
  };
  for (const auto& [count, values, lowerFirst] : cases) {
    // Going from 0 to count - 1 in count values gives steps of exactly 1, so that doubles can be
    // compared without a tolerance.
    EXPECT_EQ(GetValues(krSequenceFromMiddleToBorders(0, count - 1, count, false)), values);
    EXPECT_EQ(GetValues(krSequenceFromMiddleToBorders(0, count - 1, count, true)), lowerFirst);
  }
  // A fraction is taken as the widest step. Steps of 0.3 don't divide the range from 0 to 1, so it
  // gets four of 0.25, and both borders are among the values.
  EXPECT_EQ(GetValues(krSequenceFromMiddleToBorders(0, 1, 0.3, false)), (Values{0.5, 0.75, 0.25, 1, 0}));
  const krSequenceCoarseToFineMiddleToBorders fine(0, 16, 1.0);
  // Each round halves the spacing: 8, then 4 and 12, then 6, 10, 2 and 14, then the odd numbers.
  // Within a round the values nearest to the middle come first, the lower one before the upper.
  // The borders 0 and 16 are not among them.
  EXPECT_EQ(GetValues(fine), (Values{8, 4, 12, 6, 10, 2, 14, 7, 9, 5, 11, 3, 13, 1, 15}));
  // Neighbours are values that came earlier in the search. The first value has none, while number
  // 3, which is 6, lies between 4 and 8, both of which have been visited by then.
  EXPECT_FALSE(fine.GetValueWithNeighbours(0).lower || fine.GetValueWithNeighbours(0).upper);
  EXPECT_EQ(fine.GetValueWithNeighbours(3).lower, 4);
  EXPECT_EQ(fine.GetValueWithNeighbours(3).upper, 8);
}

TEST(FindOutlineCorners, SeesRoundedCornersOnce) {
  using Points = std::vector<PlanePoint>;
  using Corners = std::set<size_t>;
  // The limit is 15 degrees.
  const double angle = std::numbers::pi / 12;
  // The last point repeats the first one, which closes the outline. Its corner must be reported
  // once, as index 0 and not as 4 too.
  const Points square = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
  // The same square beginning in the middle of a side: the start goes straight on and is no
  // corner, so neither 0 nor 5 is expected.
  const Points fromMiddle = {{0.5, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}, {0.5, 0}};
  // The right angle is spread over points 1 to 3, which turn by about 18, 53 and 18 degrees. Each
  // is above the limit, but they are one corner, and the sharpest point stands for it.
  const Points rounded = {{0, 0}, {0.98, 0}, {0.995, 0.005}, {1, 0.02}, {1, 1}};
  // Starts within a corner, whose sharpest point comes last.
  const Points split = {{0.01, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0.002}, {0.01, 0}};
  // Both inner points turn by about 45 degrees, but in opposite directions and within 0.0015 of
  // each other. The line goes on as before, so there is no corner.
  const Points zigzag = {{0, 0}, {0.5, 0.001}, {0.501, 0}, {1, 0}};
  EXPECT_EQ(FindOutlineCorners(square, 0.01, 0.04, angle), (Corners{0, 1, 2, 3}));
  EXPECT_EQ(FindOutlineCorners(fromMiddle, 0.01, 0.04, angle), (Corners{1, 2, 3, 4}));
  EXPECT_EQ(FindOutlineCorners(rounded, 0.01, 0.1, angle), Corners{2});
  EXPECT_EQ(FindOutlineCorners(split, 0.01, 0.04, angle), (Corners{1, 2, 3, 4}));
  EXPECT_EQ(FindOutlineCorners(zigzag, 0.01, 0.04, angle), Corners{});
  // The end of this strip is slightly pointed. Its middle, point 2, turns by about 23 degrees,
  // which is above the limit, yet just the corners beside it with about 79 degrees each count.
  const Points shortEdge = {{0, 0}, {1, 0}, {1.01, 0.05}, {1, 0.1}, {0, 0.1}};
  EXPECT_EQ(FindOutlineCorners(shortEdge, 0.01, 0.04, angle), (Corners{1, 3}));
  // The same strip as a closed outline that begins at the blunt point. That point must not become
  // a corner for being the start.
  const Points fromShortEdge = {{1.01, 0.05}, {1, 0.1}, {0, 0.1}, {0, 0}, {1, 0}, {1.01, 0.05}};
  EXPECT_EQ(FindOutlineCorners(fromShortEdge, 0.01, 0.04, angle), (Corners{1, 2, 3, 4}));
  // The turns of this step cancel out like those of the zigzag, but they are 0.05 apart instead of
  // 0.0014, and here both are corners.
  const Points step = {{0, 0}, {0.5, 0}, {0.5, 0.05}, {1, 0.05}};
  EXPECT_EQ(FindOutlineCorners(step, 0.01, 0, angle), (Corners{1, 2}));
  // Points in space work as well as points in a plane.
  const std::vector<Point> bent = {{0, 0, 0}, {0, 0, 5}, {0, 5, 5}};
  EXPECT_EQ(FindOutlineCorners(bent, 0.01, 0, angle), Corners{1});
  // The tolerance grows with the square, so the corners must be the same at every size.
  for (const double side : {1e-3, 251.0, 1e5}) {
    Points large = square;
    for (PlanePoint& point : large) point = point * side;
    EXPECT_EQ(FindOutlineCorners(large, 0.01 * side, 0, angle), (Corners{0, 1, 2, 3})) << side;
  }
}

TEST(ComputeMeridianSilhouette, EnclosesWhatTurns) {
  // A tube about another axis sweeps a circle; so does a ring of separate pieces.
  const auto tube = meshtools::test::MakeGrid(61, 60, true, [](uint32_t i, uint32_t j) {
    // Steps of 6 degrees both ways. The 61st row is at the full turn and falls on the first one
    // again, which closes the ring.
    const double u = i * std::numbers::pi / 30, v = j * std::numbers::pi / 30;
    return Point((50 + 10 * std::cos(v)) * std::cos(u), (50 + 10 * std::cos(v)) * std::sin(u),
                 10 * std::sin(v));
  });
  // Heights count from the given point on the axis. The lowest point of the tube is at -10 and the
  // origin at 3, so the outline begins at -13.
  const auto circle = RotConfSpace::ComputeMeridianSilhouette({0, 0, 3}, {0, 0, 1}, {tube}, 1e-12);
  EXPECT_TRUE(circle.IsClosed());
  // A circle of 60 straight pieces has an area of about 313.6 instead of 314.2, hence the wide
  // tolerance.
  EXPECT_NEAR(circle.Area(), 100 * std::numbers::pi, 1);
  EXPECT_NEAR(circle.GetBoundingBox().min.y, -13, 1e-9);
  // Without meshes there is nothing to enclose, and the outline has no points.
  EXPECT_TRUE(RotConfSpace::ComputeMeridianSilhouette({}, {0, 0, 1}, {}, 1e-12).GetPoints().empty());
}

// No edge of theirs runs along the axis.
TEST(ComputeMeridianSilhouette, KnowsThatBarsAreSolid) {
  constexpr double kRadius = 10, kLow = -4;
  // Few corners give broad faces whose middles are much nearer to the axis than their edges: with
  // four corners 7.07 instead of 10. Very many give long, thin triangles.
  for (const int corners : {4, 5, 60, 100'000}) {
    for (const double length : {3.0, 15.0, 200.0}) {
      cadcam::krTriangleCollector<double> triangles(1e-9);
      const auto getCorner = [&](int i, double height) {
        // The last side ends at the full turn, where its corner differs from the first one by no
        // more than rounding.
        const double angle = 2 * std::numbers::pi * i / corners;
        return Point(3 + kRadius * std::cos(angle), kRadius * std::sin(angle), height);
      };
      for (int i = 0; i < corners; ++i) {
        const Point a = getCorner(i, kLow), b = getCorner(i + 1, kLow);
        const Point c = getCorner(i, kLow + length), d = getCorner(i + 1, kLow + length);
        triangles.AddTriangle(a, b, d);
        triangles.AddTriangle(a, d, c);
        // The ends are fans of triangles from corner 0. The first and the last side contain this
        // corner themselves, so their triangles would have no area.
        if (i == 0 || i == corners - 1) continue;
        triangles.AddTriangle(getCorner(0, kLow), b, a);
        triangles.AddTriangle(getCorner(0, kLow + length), c, d);
      }
      const auto bar = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
      bar->Assign(triangles);
      const auto outline = RotConfSpace::ComputeMeridianSilhouette({3, 0, 0}, {0, 0, 1}, {bar}, 0.01);
      // A solid bar shows a rectangle from the axis to its corners, 10 wide and as high as the bar
      // is long. Were it taken for a hollow shell, the inner part would be missing. The sign of
      // the area depends on the direction of the outline and doesn't matter here.
      EXPECT_NEAR(std::abs(outline.Area()), kRadius * length, 0.01 * kRadius * length)
          << corners << " corners, length " << length;
    }
  }
}

// It comes nearest to the axis in the middle of a face.
TEST(ComputeMeridianSilhouette, ShowsTheNearSideOfPlates) {
  for (const double angle : {0.0, 0.3, 1.2}) {
    std::vector<Point> corners;
    for (int i = 0; i < 8; ++i) {
      // The bits of the number choose the corner of the box: the first one x, the second y and the
      // third the height.
      const double x = i & 1 ? 12 : 10, y = i & 2 ? 40 : -30;
      corners.emplace_back(x * std::cos(angle) - y * std::sin(angle),
                           x * std::sin(angle) + y * std::cos(angle), i & 4 ? 25 : 5);
    }
    cadcam::krTriangleCollector<double> triangles(1e-9);
    // Each face lists its corners in the order round its border, so that two triangles from the
    // first corner cover it.
    for (const auto& [a, b, c, d] :
         {std::array{0, 1, 3, 2}, {4, 6, 7, 5}, {0, 4, 5, 1}, {2, 3, 7, 6}, {0, 2, 6, 4}, {1, 5, 7, 3}}) {
      triangles.AddTriangle(corners[a], corners[b], corners[c]);
      triangles.AddTriangle(corners[a], corners[c], corners[d]);
    }
    const auto plate = misc::MakeAutoPointer<cadcam::krTMesh<double>>(measures::krUnitsFactory::Metric);
    plate->Assign(triangles);
    const auto outline = RotConfSpace::ComputeMeridianSilhouette({}, {0, 0, 1}, {plate}, 0.01);
    // The farthest corner is at about 41.8. The nearest place is 10 away, on the face where y is
    // 0, whereas the nearest corners are at about 31.6. Going by corners alone would give an area
    // of about 203 instead of 635.
    const double area = 20 * (std::hypot(12, 40) - 10);
    EXPECT_NEAR(std::abs(outline.Area()), area, 0.002 * area);
  }
}

// Both flanks have their own facets. Seen about the axis, the tip between them is a line on which all corners
// of its triangles lie, but for rounding.
TEST(ComputeMeridianSilhouette, ShowsTheTipsOfStraightBladesOnCones) {
  constexpr uint32_t kRows = 11;
  constexpr double kHeight = 50;
  // The blade's middle goes from 75 at the bottom to 50 at the top, as on a cone.
  const auto getMiddle = [](double height) { return 50 + (kHeight - height) / 2; };
  for (int turn = 0; turn < 20; ++turn) {
    const auto blade = meshtools::test::MakeGrid(kRows, 4, true, [&](uint32_t i, uint32_t corner) {
      // Squaring the share puts the rows of one flank at other heights than those of the other:
      // row 5 is at 25 on the first and at 12.5 on the second. So the triangles of the tip run
      // aslant between both.
      const double share = i / (kRows - 1.0), height = kHeight * (corner < 2 ? share : share * share);
      const double x = getMiddle(height) + (corner == 1 || corner == 2 ? 10 : -10), y = corner < 2 ? 1 : -1;
      // The turns are in radians, which gives coordinates with different rounding each time.
      const double sine = std::sin(turn), cosine = std::cos(turn);
      return Point(x * cosine - y * sine, x * sine + y * cosine, height);
    });
    const auto outline = RotConfSpace::ComputeMeridianSilhouette({}, {0, 0, 1}, {blade}, 1e-12);
    for (const PlanePoint& p : outline.GetPoints()) {
      if (p.x > getMiddle(p.y)) {
        // The corners of the tip are 1 beside its middle and therefore 0.006 to 0.008 farther from
        // the axis than it. The tolerance is below that, so an outline along the middle of the tip
        // fails.
        EXPECT_NEAR(p.x, std::hypot(getMiddle(p.y) + 10, 1), 1e-3) << turn;
      }
    }
  }
}

// On a cone, and in a groove.
TEST(ComputeMeridianTop, ShowsTheFootOfWalls) {
  using PlanePoint = cadcam::krTPoint2d<double>;
  // Two corners at the same distance from the axis are the top and the foot of a wall, as at 10,
  // 15 and 16. The groove lies between the last two.
  const std::vector<PlanePoint> corners{{0, 12}, {10, 12}, {10, 6}, {15, 3},
                                        {15, 1}, {16, 1},  {16, 2}, {20, 0}};
  cadcam::kr2dPolyLine<double> profile;  // along the axis, and away from it
  for (const PlanePoint& p : corners) profile.AddPoint({p.y, p.x});
  const auto body =
      meshtools::RevolveProfileAroundAxis(profile, {0, 0, 1}, {}, 0.001, measures::krUnitsFactory::Metric);
  // The origin is at height 3, so the result is 3 lower than the corners, which the comparison
  // below adds again.
  const auto top = RotConfSpace::ComputeMeridianTop({0, 0, 3}, {0, 0, 1}, {body});
  for (const PlanePoint& corner : corners) {
    EXPECT_TRUE(std::ranges::any_of(
        top.GetPoints(),
        [&](const PlanePoint& p) { return (p - corner + PlanePoint(0, 3)).Length() < 0.01; }))
        << corner.x << ' ' << corner.y;
  }
}

TEST(PartitionBladeSilhouette, FindsTheCornersOfBlades) {
  const Wheel wheel;
  // Reversing the hub's contour must swap the leading and the trailing edge, as they are told
  // apart by its direction.
  for (const bool reverse : {false, true}) {
    const auto hub =
        RotConfSpace::ExtractProfileContour({wheel.MakeHub()}, {}, {0, 0, 1}, {.reverse = reverse});
    const auto blade =
        RotConfSpace::PartitionBladeSilhouette({}, {0, 0, 1}, wheel.MakeBlades(), *hub.contour, 1e-12);
    const PlanePoint corners[] = {wheel.hub(wheel.bladeStart), wheel.hub(wheel.bladeEnd),
                                  wheel.tips(wheel.bladeStart), wheel.tips(wheel.bladeEnd)};
    const auto expectNear = [](const PlanePoint& a, const PlanePoint& b) {
      EXPECT_LT((b - a).Length(), 0.3) << a.x << " " << a.y << " instead of " << b.x << " " << b.y;
    };
    // The flag serves as an index: without reversal the trailing edge goes from corner 0 to 2 and
    // the leading one from 1 to 3, with it the other way round.
    expectNear(blade.trailingEdge.GetStartPoint(), corners[reverse]);
    expectNear(blade.trailingEdge.GetEndPoint(), corners[2 + reverse]);
    expectNear(blade.leadingEdge.GetStartPoint(), corners[!reverse]);
    expectNear(blade.leadingEdge.GetEndPoint(), corners[3 - reverse]);
    expectNear(blade.topContour->GetElements().front().GetPoint(), corners[2 + reverse]);
    // Both curves share this point, so it must be equal and not just near.
    EXPECT_EQ(blade.top.GetEndPoint(), blade.leadingEdge.GetEndPoint());
    EXPECT_NEAR(blade.rootLength, 0.93 * hub.contour->GetLength(), 3);
  }
}

TEST(PartitionBladeSilhouette, BladesMayHaveRootsOnEitherSideOfTheHub) {
  constexpr double kHub = 50, kTip = 54;
  // The tips stand 4 above the hub. A root of 3 reaches less far into it than that, but one of 6
  // reaches farther, and in that case the test passes true for isKnown.
  const struct {
    bool runsUpwards;  // the profile, with the blade to its right
    double root;
    bool isKnown = false;
  } cases[] = {{true, 0.5}, {false, 0.5}, {true, 3}, {false, 3}, {true, 6, true}};
  for (const auto& [runsUpwards, root, isKnown] : cases) {
    SCOPED_TRACE((runsUpwards ? "up, root " : "down, root ") + std::to_string(root));
    const PlanePoint low(kHub, 0), high(kHub, 40);
    const auto hub =
        RotConfSpace::krContour::FromPoints({runsUpwards ? low : high, runsUpwards ? high : low});
    const auto blade = meshtools::test::MakeGrid(2, 10, false, [&](uint32_t i, uint32_t j) {
      return Point(i == 0 ? kHub - root : kTip, 0, 5 + 30 * j / 9.0);
    });
    const auto sides = RotConfSpace::PartitionBladeSilhouette({}, {0, 0, 1}, {blade}, *hub, 1e-12, isKnown);
    // Had the wrong side been taken for the outer one, the top would lie at the root, for example
    // at 47 instead of 54.
    for (const PlanePoint& p : sides.top.GetPoints()) EXPECT_NEAR(p.x, kTip, 0.01);
  }
}

TEST(PartitionBladeSilhouette, TipsMayBend) {
  for (const PlanePoint& corner : {PlanePoint(56, 12), PlanePoint(60, 20), PlanePoint(80, 36)}) {
    Wheel wheel;
    // Both ends are taken before the formula is replaced, and the new one holds copies of them, so
    // it doesn't call itself.
    const PlanePoint start = wheel.tips(0), end = wheel.tips(1);
    wheel.tips = [=](double s) {
      // Two straight lines that meet at the corner in the middle: a share of 0.25 is halfway along
      // the first, 0.75 halfway along the second.
      return s < 0.5 ? start + (corner - start) * (2 * s) : corner + (end - corner) * (2 * s - 1);
    };
    const auto hub = RotConfSpace::ExtractProfileContour({wheel.MakeHub()}, {}, {0, 0, 1}, {}).contour;
    const auto sides = RotConfSpace::PartitionBladeSilhouette({}, {0, 0, 1}, wheel.MakeBlades(), *hub, 1e-12);
    // The bend must not be taken for an end of the top.
    EXPECT_LT((sides.top.GetStartPoint() - wheel.tips(wheel.bladeStart)).Length(), 0.5);
    EXPECT_LT((sides.top.GetEndPoint() - wheel.tips(wheel.bladeEnd)).Length(), 0.5);
  }
}

TEST(PartitionBladeSilhouette, RunsOnAlongTheTipsBesideRoundedCorners) {
  constexpr double kRounding = 0.2;
  std::vector<PlanePoint> outline = {{20, 0}, {100, 0}};
  // One quarter circle from 0 to 90 degrees at the outer corner and one from 90 to 180 at the
  // inner one, each in eight steps.
  for (const auto& [center, from] : {std::pair(PlanePoint(100 - kRounding, 30 - kRounding), 0.0),
                                     std::pair(PlanePoint(20 + kRounding, 30 - kRounding), 0.5)}) {
    for (int i = 0; i <= 8; ++i) {
      const double angle = (from + i / 16.0) * std::numbers::pi;
      outline.push_back(center + PlanePoint(std::cos(angle), std::sin(angle)) * kRounding);
    }
    if (from == 0) {
      // The points between the roundings are added after the first arc, which keeps the outline in
      // order.
      for (int r = 95; r > 20; r -= 5) outline.emplace_back(r, 30);
    }
  }
  outline.push_back(outline.front());
  const auto ring = meshtools::test::MakeGrid(outline.size(), 60, true, [&](uint32_t i, uint32_t j) {
    const double angle = j * std::numbers::pi / 30;
    return Point(outline[i].x * std::cos(angle), outline[i].x * std::sin(angle), outline[i].y);
  });
  const auto hub = RotConfSpace::krContour::FromPoints({{100, 0}, {20, 0}});
  const auto top = RotConfSpace::PartitionBladeSilhouette({}, {0, 0, 1}, {ring}, *hub, 1e-12).topContour;
  EXPECT_NEAR(top->GetLength(), 80, 2 * kRounding);
  // Beyond its ends the contour goes on straight. Had it ended on the first facet of a rounding,
  // which slopes by about 5.6 degrees, it would be off by about 1 after a length of 10.
  for (const double t : {-10.0, top->GetLength() + 10}) EXPECT_NEAR(top->FindT(t).GetPoint().y, 30, 0.01);
}

// Fillets widen the root, which reaches into the hub: its outline has corners there and bends without any.
TEST(PartitionBladeSilhouette, EdgesBeginAtTheHubAboveWideRoots) {
  const Wheel wheel;
  const auto hub = RotConfSpace::ExtractProfileContour({wheel.MakeHub()}, {}, {0, 0, 1}, {}).contour;
  constexpr double kFirst = 0.05, kLast = 0.84;
  for (const double fillet : {1.0, 2.0, 2.8, 4.0}) {
    constexpr uint32_t kArc = 20, kColumns = 120;
    const auto blade = meshtools::test::MakeGrid(kArc + 3, kColumns, false, [&](uint32_t i, uint32_t j) {
      // Row 0 is within the hub, rows 1 to 21 form the fillet and row 22 is the tip. The cast
      // comes first because 0 - 1 would wrap around in an unsigned number.
      const double a = std::numbers::pi / 2 * std::clamp(int(i) - 1, 0, int(kArc)) / kArc;
      // At the hub the root is wider by the whole fillet at either end, and at the upper end of
      // the arc by nothing. Dividing by the length turns this into a share of the hub.
      const double wider = fillet * (1 - std::sin(a)) / hub->GetLength();
      const double s = std::lerp(kFirst - wider, kLast + wider, j / (kColumns - 1.0));
      const PlanePoint up = wheel.tips(s) - wheel.hub(s);
      const double above = fillet * (1 - std::cos(a)) / up.Length();
      // The first row lies a tenth of the blade's height below the hub, so that the outline
      // crosses the hub instead of ending on it.
      const PlanePoint p = wheel.hub(s) + up * (i == 0 ? -0.1 : i == kArc + 2 ? 1 : above);
      return Point(p.x, 0, p.y);
    });
    const auto sides = RotConfSpace::PartitionBladeSilhouette({}, {0, 0, 1}, {blade}, *hub, 1e-12);
    const auto expectNear = [&](const PlanePoint& a, const PlanePoint& b, double distance) {
      EXPECT_LT((b - a).Length(), distance)
          << "fillet " << fillet << ": " << a.x << " " << a.y << " instead of " << b.x << " " << b.y;
    };
    // On the hub the edge may begin anywhere within the fillet, so the tolerance grows with it.
    // The tips are out of its reach and keep a fixed one.
    expectNear(sides.trailingEdge.GetStartPoint(), wheel.hub(kFirst), fillet + 1);
    expectNear(sides.leadingEdge.GetStartPoint(), wheel.hub(kLast), fillet + 1);
    expectNear(sides.trailingEdge.GetEndPoint(), wheel.tips(kFirst), 0.5);
    expectNear(sides.leadingEdge.GetEndPoint(), wheel.tips(kLast), 0.5);
  }
}

}  // namespace
