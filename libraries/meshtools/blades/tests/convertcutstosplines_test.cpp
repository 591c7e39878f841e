/*
 * Makes noisy cuts of blades whose shape is known by formula, has ConvertCutsToSplines turn them
 * into surfaces and measures how far these stray from the formula. MakeCut and GetDistance take
 * the same blade and the same turn about the axis, which is what makes their points comparable.
 * The random generators have fixed seeds and are handed on by reference, so a change in the order
 * of the draws changes the cuts that follow. The other tests feed small hand-made points to the
 * steps that pull zigzags together, mend normals and sort cuts.
 */
#include "meshtools/blades/convertcutstosplines.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "meshtools/blades/cleancutresult.h"
#include "meshtools/blades/fixcutnormals.h"
#include "meshtools/blades/removezigzags.h"
#include "meshtools/blades/tests/testblade.h"
#include "misc/tests/getexception.h"

namespace meshtools {
namespace {

using CutType = krRotarySliceNoToolResult::CutType;
using Point = cadcam::krTPoint3d<double>;
using test::TestBlade;

Point TurnAboutZ(const Point& p, double angle) {
  const double c = std::cos(angle), s = std::sin(angle);
  return {c * p.x - s * p.y, s * p.x + c * p.y, p.z};
}

// A cut through a blade at a height, with points as irregular as a mesh gives them.
krRotarySliceNoToolResult::Cut MakeCut(const TestBlade& blade, double v, double turn, std::mt19937& random) {
  std::uniform_real_distribution<double> any(0, 1);
  // Both ends are put in by hand, so that an open cut reaches the ends of its face whatever the
  // random values are.
  std::vector<double> us = {0, 1};
  for (int i = 0; i < 600; ++i) us.push_back(any(random));
  std::ranges::sort(us);
  krRotarySliceNoToolResult::Cut cut;
  for (const double u : us) {
    const Point point = TurnAboutZ(blade.GetPoint(u, v), turn);
    // The angle jumps from pi to -pi at the negative x axis. The side turned by 3.1 has points on
    // both sides of that jump.
    cut.Points.push_back(
        {point, std::atan2(point.y, point.x), 100 + point.z, TurnAboutZ(blade.GetNormal(u, v), turn)});
  }
  if (blade.part == 1) {
    cut.Type = CutType::ClosedOutside;
    // On a whole section u = 0 and u = 1 are the same point, so one of them goes. Of the 602
    // points 601 are left, and a shift of up to 500 stays within them.
    cut.Points.pop_back();
    std::rotate(cut.Points.begin(), cut.Points.begin() + static_cast<int>(any(random) * 500),
                cut.Points.end());
  }
  // The normals stay as they are, so the direction of a cut doesn't tell which side is outside.
  if (any(random) < 0.5) std::ranges::reverse(cut.Points);
  return cut;
}

// Of the place from the blade's section at this height, with a normal that looks the same way.
double GetDistance(const TestBlade& blade, double v, double turn, const krSplinePlace& place) {
  double nearest = 1e308;
  for (int i = 0; i <= 4000; ++i) {
    const double u = i / 4000.0;
    const double distance = Distance(TurnAboutZ(blade.GetPoint(u, v), turn), place.point);
    // Without the check of the normal, a place on one side of the thin blade could be measured
    // against the other side. 0.9 lets the normals differ by about 25 degrees; if none agrees,
    // 1e308 comes back and the caller's limit fails.
    if (distance < nearest && TurnAboutZ(blade.GetNormal(u, v), turn).Dot(place.normal) > 0.9)
      nearest = distance;
  }
  return nearest;
}

TEST(ConvertCutsToSplines, SurfacesFollowTheBladesWhateverTheOrderOfTheCuts) {
  const struct {
    const char* name;
    std::vector<std::pair<TestBlade, double>> faces;  // each turned about the axis
  } cases[] = {
      {"one blade", {{{}, 0.3}}},
      {"three blades", {{{}, 0}, {{}, 2}, {{}, 4}}},
      {"sides of their own", {{{.part = 0.5}, 0}, {{.start = 0.5, .part = 0.5}, 0}}},
      {"one side across the seam", {{{.part = 0.5}, 3.1}}},
      {"one side beside closed blades", {{{}, 0}, {{}, 2}, {{.part = 0.5}, 4}}},
      {"a closed blade beside sides", {{{}, 0}, {{.part = 0.5}, 2}, {{.part = 0.5}, 4}}},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    std::mt19937 random(11);
    krRotarySliceNoToolResult result;
    for (int i = 0; i <= 20; ++i) {
      auto& layer = result.Layers.emplace_back();
      layer.OffsetBlendValue = i / 20.0;
      for (const auto& [blade, turn] : row.faces)
        layer.Cuts.push_back(MakeCut(blade, i / 20.0, turn, random));
      // Cuts that exist twice, and layers with a cut too many.
      if (i == 7) layer.Cuts.push_back(layer.Cuts.back());
      if (i == 9) layer.Cuts.push_back(MakeCut({.twist = 1}, i / 20.0, 5, random));
      // And one that leaves the mesh half-way.
      if (i == 19) {
        // Has to come before the shuffle, as Cuts[0] belongs to the first face only until then.
        layer.Cuts[0].Type = CutType::Open;
        layer.Cuts[0].Points.resize(layer.Cuts[0].Points.size() / 2);
      }
      std::ranges::shuffle(layer.Cuts, random);
    }
    const auto splines = ConvertCutsToSplines(result, {.tolerance = 0.01});
    ASSERT_EQ(splines.size(), row.faces.size());
    // The blade whose cut was opened in layer 19 still has to come out closed.
    EXPECT_EQ(std::ranges::count_if(splines, [](const auto& spline) { return spline->IsUPeriodic(); }),
              std::ranges::count_if(row.faces, [](const auto& face) { return face.first.part == 1; }));
    for (const auto& spline : splines) {
      EXPECT_LT(spline->GetUEntries().size(), 400u);
      double largest = 0;
      // 0 and 0.45 are heights of layers, the latter of the one with a cut too many. 0.33 lies
      // between layers 6 and 7, and 0.98 between the halved cut at 0.95 and the top.
      for (const double v : {0.0, 0.33, 0.45, 0.98}) {
        for (double u = 0; u < 1; u += 0.0137) {
          // The splines are in no agreed order, so the nearest of the faces counts.
          double nearest = 1e308;
          for (const auto& [blade, turn] : row.faces)
            nearest = std::min(nearest, GetDistance(blade, v, turn, spline->EvaluateNormal(u, v)));
          largest = std::max(largest, nearest);
        }
      }
      EXPECT_LT(largest, 0.05);
    }
  }
}

TEST(ConvertCutsToSplines, RefusesABladeThatMissesALayer) {
  std::mt19937 random(1);
  krRotarySliceNoToolResult result;
  for (int i = 0; i < 3; ++i) {
    auto& layer = result.Layers.emplace_back();
    layer.OffsetBlendValue = i / 2.0;
    // Layer 1 has two cuts like the others, but its second one lies at 0.9 instead of 3. Counting
    // the cuts wouldn't show that a blade is missing.
    layer.Cuts = {MakeCut({}, i / 2.0, 0, random), MakeCut({}, i / 2.0, i == 1 ? 0.9 : 3, random)};
  }
  EXPECT_TRUE(misc::GetException([&] { ConvertCutsToSplines(result, {.tolerance = 0.01}); })
                  .GetMessage()
                  .Wide()
                  .ends_with(L"A blade has no cut in layer 1."));
}

std::vector<CutPoint> MakePoints(const std::vector<std::pair<double, double>>& places) {
  std::vector<CutPoint> points;
  for (const auto& [x, y] : places) points.push_back({{x, y, 0}, x, y, {0, 1, 0}, true});
  return points;
}

TEST(RemoveZigzags, PullsThePointsAroundAWayBackTogether) {
  // Forward to 5, back to 4.6 and forward again.
  std::vector<CutPoint> points =
      MakePoints({{0, 0}, {1, 0}, {2, 0}, {3, 0}, {4.7, 0}, {5, 0.01}, {4.6, 0.02}, {6, 0}, {7, 0}});
  RemoveZigzags(points, false);
  // The points at 5 and 4.6 meet in their middle, (5 + 4.6) / 2 = 4.8. The one at 4.7 can stay,
  // since x no longer falls after it.
  const double expected[] = {0, 1, 2, 3, 4.7, 4.8, 4.8, 6, 7};
  for (size_t i = 0; i < points.size(); ++i) EXPECT_NEAR(points[i].position.x, expected[i], 1e-12) << i;
  EXPECT_NEAR(points[5].u, 4.8, 0.01);
  EXPECT_FALSE(points[5].isBorder);

  // The same in the corner where a closed cut begins, and a bend that is no way back.
  points = MakePoints({{4.6, 0.02}, {6, 0}, {7, 0}, {7, 5}, {0, 5}, {0, 0}, {3, 0}, {5, 0.01}});
  // Copied before the first call changes the points. Closed, the last point at 5 and the first at
  // 4.6 are neighbours and meet at 4.8; open, they are the two ends, and the first one stays at
  // 4.6.
  std::vector<CutPoint> open = points;
  RemoveZigzags(points, true);
  RemoveZigzags(open, false);
  EXPECT_NEAR(points[0].position.x, 4.8, 1e-12);
  EXPECT_NEAR(points[7].position.x, 4.8, 1e-12);
  EXPECT_EQ(points[3].position, Point(7, 5, 0));
  EXPECT_EQ(open[0].position.x, 4.6);
}

TEST(FixCutNormals, PutsPeaksBetweenTheirNeighbours) {
  std::vector<double> u;
  for (int i = 0; i < 10; ++i) u.push_back(i * 0.01);
  std::vector<CutPoint> points(10);
  for (CutPoint& point : points) point.normal = {0, 0, 1};
  points[3].normal = {0, 0, -1};
  points[0].normal = points[6].normal = {1, 0, 0};  // just at the limit
  FixCutNormals(points, u);
  EXPECT_EQ(points[3].normal, Point(0, 0, 1));
  EXPECT_EQ(points[0].normal, Point(1, 0, 0));
  EXPECT_EQ(points[6].normal, Point(1, 0, 0));
  // Near peaks take along what lies between them.
  for (double& value : u) value *= 0.01;
  points.back().normal = {0, 1, 0};
  points[2].normal = points[5].normal = {0, 0, -1};
  FixCutNormals(points, u);
  // The sum is 1 for a normal along x, y or z and no less for a unit normal between two of these,
  // while a peak left at -z would give -1.
  for (size_t i = 1; i < 9; ++i)
    EXPECT_GT(points[i].normal.x + points[i].normal.y + points[i].normal.z, 0.99) << i;
}

TEST(SortCutsByAngle, StartsBehindTheLargestGap) {
  const auto sort = [](const std::vector<double>& angles) {
    krCutLayers layers(1);
    // The second point is the same in every cut, so the order can come only from the first one,
    // whose angle also tells the cuts apart afterwards.
    for (const double angle : angles)
      layers[0].Cuts.emplace_back().Points = {{{}, angle, 0, {}}, {{}, 1, 5, {}}};
    SortCutsByAngle(layers);
    std::vector<double> result;
    for (const auto& cut : layers[0].Cuts) result.push_back(cut.Points[0].u);
    return result;
  };
  // The gaps are 2, 2 and, from 4 round to 0, about 2.28, so the order starts at 0. In the next
  // line the largest gap is the 3.18 from 3 round to -0.1.
  EXPECT_EQ(sort({4, 0, 2}), std::vector<double>({0, 2, 4}));
  EXPECT_EQ(sort({3, -0.1, 0.1}), std::vector<double>({-0.1, 0.1, 3}));
}

}  // namespace
}  // namespace meshtools
