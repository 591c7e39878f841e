// What is told of whole stretches must never change an answer.
#include "collision/checking/krmoveseries.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "cadcam/tools/krmills.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
constexpr auto mm = measures::krUnitsFactory::Metric;

// A wall that bends and leans, of cells as wide as they are asked for, with a floor of two large triangles.
cc::CollOptMesh::Mesh MakeWall(double x, int cells) {
  std::vector<Point> points;
  cadcam::krTMesh<double>::Triangles triangles;
  for (int i = 0; i <= cells; ++i) {
    for (int j = 0; j <= 8; ++j) {
      // The wall is 120 long and 30 high. With 70 cells they are about 1.7 wide, with 9 about
      // 13.3, so small and large triangles are both tried.
      const double along = -60 + 120.0 * i / cells, height = 30.0 * j / 8;
      points.emplace_back(x + 0.2 * height + 6 * std::sin(along / 15), along, height);
    }
  }
  for (uint32_t i = 0; i < static_cast<uint32_t>(cells); ++i) {
    for (uint32_t j = 0; j < 8; ++j) {
      // Each column has 9 points, so b is the point beside a at the same height. For i = 1 and j =
      // 2, a is 11 and b is 20, which gives the triangles 11, 20, 21 and 11, 21, 12.
      const uint32_t a = 9 * i + j, b = a + 9;
      triangles.emplace_back(a, b, b + 1);
      triangles.emplace_back(a, b + 1, a + 1);
    }
  }
  // Must be taken before the corners of the floor are added, as it is the index of the first of
  // them.
  const auto first = static_cast<uint32_t>(points.size());
  // The corners come row by row, so first + 1 and first + 2 are opposite each other and the two
  // triangles share the diagonal from first to first + 3.
  for (const double y : {-90, 90})
    for (const double side : {-90, 90}) points.emplace_back(side, y, -0.5);
  triangles.emplace_back(first, first + 1, first + 3);
  triangles.emplace_back(first, first + 3, first + 2);
  return misc::MakeAutoPointer<cadcam::krTMesh<double>>(points, triangles, mm);
}

cc::krCollOpMeshSet MakeSet(double corner) {
  const cadcam::krTypedRevolvedTool::Dimensions dimensions{
      .units = mm,
      .diameter = 6,
      .fluteLength = 12,
      .shoulderLength = 25,
      .holder = cadcam::CreateCylindricalHolder(30, 40, mm),
      .arbor = cadcam::CreateCylindricalArbor(14, 20, mm)};
  misc::krAutoPointer<cadcam::krTool> tool;
  // A corner of zero stands for the ball mill, any larger one for a bull mill with that corner.
  if (corner > 0) {
    tool = misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, corner);
  } else {
    tool = misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions);
  }
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = parts.checkShoulder = parts.checkArbor = parts.checkHolder = true;
  cc::krCollOpMeshSet set(tool, parts);
  // Two meshes with different offsets and cell sizes, so that an answer found for one can't simply
  // be used for the other.
  set.AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{MakeWall(12, 70)}), {}, 0.001);
  set.AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{MakeWall(-14, 9)}),
              cc::krCollOpToolParams::FromOffset(0.3), 0.001);
  return set;
}

TEST(krMoveSeries, AnswersAsTheSetDoes) {
  for (const double corner : {0.0, 1.0}) {
    const cc::krCollOpMeshSet set = MakeSet(corner);
    int touching = 0, free = 0;
    for (int seed = 0; seed < 60; ++seed) {
      std::mt19937 random(seed);
      std::uniform_real_distribution<double> draw(-1, 1);
      // From wandering slowly to jumping about.
      const double step = 0.02 * std::exp2(seed % 8);
      Point place(8 * draw(random), 40 * draw(random), 4 + 5 * draw(random));
      double lean = 0.3 * draw(random), turn = draw(random);
      const auto stand = [&] {
        // The axis has length 1 for any lean and turn.
        return cc::krStaticPos(
            place, {std::sin(lean) * std::cos(turn), std::sin(lean) * std::sin(turn), std::cos(lean)},
            Point(0, 1, 0));
      };
      const Point way(0.3 * draw(random), draw(random), 0.1 * draw(random));
      std::vector path{stand()};
      for (int i = 0; i < 200; ++i) {
        // A steady drift with some trembling: neighbouring positions stay close when the step is
        // small, and the path still gets somewhere.
        place += way * step + Point(draw(random), draw(random), draw(random)) * (0.3 * step);
        lean += 0.02 * step * draw(random);
        turn += 0.05 * step;
        path.push_back(stand());
      }
      const std::vector<bool> answers = cc::krMoveSeries(path).CheckMoves(set);
      // The path has 201 positions, and each neighbouring pair makes one move.
      ASSERT_EQ(answers.size(), 200);
      for (size_t i = 0; i < answers.size(); ++i) {
        // Asking the set about the move alone is the measure; the series may be quicker but not
        // different.
        const bool expected = set.CheckMove({path[i], path[i + 1]});
        ++(expected ? touching : free);
        ASSERT_EQ(answers[i], expected) << "corner " << corner << ", path " << seed << ", move " << i;
      }
    }
    // Both answers have to be frequent among the 12000 moves of each tool, or agreement would
    // prove little.
    EXPECT_GT(touching, 1000);
    EXPECT_GT(free, 1000);
  }
}

// A mushroom whose ball has its centre in the tip: when the tool rocks, the ball stays where it is and the
// rim dips.
TEST(krMoveSeries, RimsOfCutBallsAreSeen) {
  cc::krCollOpMeshSet set = MakeSet(0);
  // Only the fine wall without offset and its floor stay.
  set.GetEntries().pop_back();
  const cc::krCollPiece dome{cc::krCollSphere{10}, 0, cc::krCollOrigin::Side, cc::krCollCut{10, 14}};
  // Puts the dome in place of the mill's shape; the entry keeps its mesh.
  set.GetEntries()[0].tool = misc::MakeAutoPointer<const cc::krCollTool>(
      std::array<std::vector<cc::krCollPrimitive>, cc::krCollTool::PartCount>{
          std::vector{cc::krCollPrimitive(dome)}},
      0, 10);
  std::vector<cc::krStaticPos> path;
  for (int i = 0; i <= 64; ++i) {
    // Upright and leaning positions take turns, so each move has one end of either kind.
    const double lean = i % 2 ? 0.05 : 0;
    // The tip stays 0.2 above the floor at -0.5. Leaning by 0.05 lowers a rim 10 out by about 0.5,
    // from -0.3 to -0.8, and so into the floor. Judging by the ball's centre alone, which hardly
    // moves, would miss it.
    path.emplace_back(Point(-40, 0.1 * i, -0.3), Point(std::sin(lean), 0, std::cos(lean)), Point(0, 1, 0));
  }
  EXPECT_FALSE(set.CheckPosition(path[0]));
  EXPECT_TRUE(set.CheckPosition(path[1]));
  EXPECT_EQ(cc::krMoveSeries(path).CheckMoves(set), std::vector<bool>(64, true));
}

// Balls are asked about whole surroundings.
TEST(krCollOpMeshSet, BallsKnowWhatIsNear) {
  cc::krCollOpPartsParams parts;
  parts.checkCuttingPart = true;
  // The flutes end at 3, the radius, so the cutting part is no more than the lower half of the
  // ball.
  const cadcam::krSpherMill::Dimensions dimensions{
      mm, 6, 3, 3, cadcam::krHolderDefinition(mm), cadcam::krArborDefinition(mm)};
  cc::krCollOpMeshSet set(misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions), parts);
  // There is no ball height before a mesh is added.
  EXPECT_FALSE(set.GetBallHeight());
  set.AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{MakeWall(12, 70)}), {}, 0);
  set.AddMesh(misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{MakeWall(-14, 9)}),
              cc::krCollOpToolParams::FromOffset(0.3), 0);
  // The height of the ball's centre over the tip, needed below to place the tool by its centre.
  ASSERT_EQ(set.GetBallHeight(), 3);
  // With shoulder, arbor and holder checked as well, the tool isn't a mere ball.
  EXPECT_FALSE(MakeSet(0).GetBallHeight());

  std::mt19937 random(5);
  std::uniform_real_distribution<double> draw(-1, 1);
  // One after the other.
  const auto findNearest = [&](const Point& centre, double reach, double farther) {
    std::vector<double> distances;
    for (uint64_t i = 0; i < set.GetTriangleCount(); ++i)
      distances.push_back(set.GetContact(centre, {i}).distance);
    const double nearest = std::ranges::min(distances);
    cc::krCollOpMeshSet::Triangles triangles;
    for (uint64_t i = 0; i < distances.size(); ++i)
      if (nearest < reach && distances[i] <= nearest + farther) triangles.push_back(i);
    return triangles;
  };
  int counts[3] = {};
  for (int i = 0; i < 2000; ++i) {
    const Point centre(16 * draw(random), 50 * draw(random), 12 + 14 * draw(random));
    // Between 0.05 and 2.05, so never zero.
    const double reach = 0.05 + 2 * std::abs(draw(random));
    // An answer for every place the centre can take within reach, whatever the axis. Unknown
    // promises nothing.
    const auto touch = set.CheckBall(centre, reach);
    ++counts[static_cast<int>(touch)];
    // Going through all triangles is slow, so one centre in twenty has to do.
    if (i % 20 == 0) {
      cc::krCollOpMeshSet::Triangles nearest = set.FindNearest(centre, reach, 9);
      // The set promises no order, while the list to compare with ascends.
      std::ranges::sort(nearest);
      EXPECT_EQ(nearest, findNearest(centre, reach, 9));
    }
    cc::krCollOpMeshSet::Triangles near = set.FindNear(centre, reach);
    for (double left = reach; left > 0.01; left /= 2) {
      const Point axis = Point(draw(random), draw(random), draw(random)).Normalized();
      // The factor 0.99 keeps the moved centre inside the reach in spite of rounding.
      const Point aside = Point(draw(random), draw(random), draw(random)).Normalized() * (0.99 * left);
      // Going back by the radius along the axis puts the ball's centre exactly at centre + aside,
      // however the tool leans.
      const cc::krStaticPos position(centre + aside - axis * 3, axis, cadcam::GetPerpendicular(axis));
      const bool expected = set.CheckPosition(position);
      if (touch != cc::krCollOpMeshSet::Touch::Unknown) {
        EXPECT_EQ(expected, touch == cc::krCollOpMeshSet::Touch::Everywhere);
      }
      // CheckNear may shorten the list it is given, and the next position can lie on another side,
      // so it gets a copy.
      cc::krCollOpMeshSet::Triangles asked = near;
      EXPECT_EQ(set.CheckNear(position, 0, asked), expected);
    }
    // Halving towards the middle only drops what is too far.
    const cc::krStaticPos middle(centre - Point(0, 0, 3), {0, 0, 1}, {1, 0, 0});
    for (double left = reach; left > 0.01; left /= 2) {
      // Here the list itself is passed on and may shrink each time. The second argument tells how
      // far later questions may still move away, and the answer must stay the same with what is
      // left.
      EXPECT_EQ(set.CheckNear(middle, left / 2, near), set.CheckPosition(middle));
    }
  }
  // Each of the three answers has to occur often enough to be tested.
  for (const int count : counts) EXPECT_GT(count, 50);
}

}  // namespace
