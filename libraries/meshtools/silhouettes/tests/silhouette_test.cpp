// Where generated blades end, and the surfaces next to them.
#include <gtest/gtest.h>

#include "cadcam/mesh/kropenmeshtraits.h"
#include "meshtools/revolved/removemeshesoncontoursurface.h"
#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"
#include "meshtools/silhouettes/splitpolylineatpiecestarts.h"
#include "meshtools/silhouettes/tests/testwheel.h"

namespace {

using namespace RotConfSpace;
using Analyzer = krImpellerSilhouetteAnalyzer;
using meshtools::krMeshes;
using meshtools::test::MakeGrid;
using meshtools::test::PlanePoint;
using meshtools::test::Point;
using meshtools::test::Wheel;

// The axis is that of z, and angles count from x.
const cadcam::krTCylCoordSpace<double> kSpace({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
constexpr krRailTolerances kTolerances = {0.1, 0.5};

misc::krAutoPointer<krContour> MakeContour(const std::function<PlanePoint(double)>& formula) {
  std::vector<PlanePoint> points;
  for (int i = 0; i <= 400; ++i) points.push_back(formula(i / 400.0));
  return krContour::FromPoints(points);
}

// How far a flank is from the middle of the blade: 0 at 0.1 and 0.9, and at most 1.6 at 0.5. The
// root makes the ends round. Outside of them the product is negative, so it is limited to 0 before
// the root is taken.
double GetThickness(double s) {
  return 4 * std::sqrt(std::max(0.0, (s - 0.1) * (0.9 - s)));
}

// One side of a blade, or a part of it: along the hub from 0 to 1 and up from 0 to 1.
struct Patch {
  double side, from, to, low = 0, high = 1;
  double foot = 1;  // how much thicker the blade is at the lower end
};

// Ends are round. The columns of both flanks differ, so that their borders don't share
// points.
krMeshes MakePatches(const Wheel& wheel, const std::vector<Patch>& patches) {
  krMeshes meshes;
  for (const Patch& patch : patches) {
    const uint32_t columns = patch.side > 0 ? 41 : 36;
    meshes.push_back(MakeGrid(12, columns, false, [&](uint32_t i, uint32_t j) {
      // The second flank counts its columns backwards, which turns its triangles round, so that
      // both flanks have the blade on the same side of their surface.
      const uint32_t column = patch.side > 0 ? j : columns - 1 - j;
      const double s = patch.from + (patch.to - patch.from) * column / (columns - 1);
      const double height = std::lerp(patch.low, patch.high, i / 11.0);
      const PlanePoint p = wheel.GetPlace(s, height);
      // The share along the hub also serves as the angle in radians, so the blade winds about the
      // axis. Dividing by the distance from the axis turns a thickness into an angle. The factor
      // for the foot fades to 1 at the patch's upper end.
      return wheel.GetPoint(p, s + patch.side * GetThickness(s) * std::lerp(patch.foot, 1, i / 11.0) / p.x);
    }));
  }
  return meshes;
}

// The distance without its sign, as it doesn't matter on which side of the contour a point lies.
double GetHeight(const krContour& contour, const Point& p) {
  return std::abs(contour.GetSignedDistance(kSpace, p));
}

TEST(krImpellerSilhouetteAnalyzer, FindsWhereBladesMeetHubAndTop) {
  const Wheel wheel;
  const auto hub = MakeContour(wheel.hub), top = MakeContour(wheel.tips);
  const struct {
    const char* name;
    krMeshes blade;
  } cases[] = {
      {"two flanks", MakePatches(wheel, {{1, 0.1, 0.9}, {-1, 0.1, 0.9}})},
      {"patches side by side", MakePatches(wheel, {{1, 0.1, 0.4}, {1, 0.4, 0.9}, {-1, 0.1, 0.9}})},
      {"patches on top of each other",
       MakePatches(wheel, {{1, 0.1, 0.9, 0, 0.5}, {1, 0.1, 0.9, 0.5, 1}, {-1, 0.1, 0.9}})},
      {"a long patch beside two short ones",
       MakePatches(wheel, {{1, 0.1, 0.4, 0, 0.5}, {1, 0.1, 0.4, 0.5, 1}, {1, 0.4, 0.9}, {-1, 0.1, 0.9}})},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The contour before the tolerances goes up the edge at 0.1 from hub to tips, and the rails
    // are expected to begin there.
    const Analyzer::SwarfRails rails = Analyzer::FindSwarfRails(
        c.blade, kSpace, *hub, *top,
        *MakeContour([&](double s) { return wheel.hub(0.1) + (wheel.tips(0.1) - wheel.hub(0.1)) * s; }),
        kTolerances);
    EXPECT_EQ(rails.surfaces.size(), c.blade.size());
    const std::pair<const cadcam::kr3dPolyLine<double>*, const krContour*> both[] = {{&rails.lower, &*hub},
                                                                                     {&rails.upper, &*top}};
    for (const auto& [rail, contour] : both) {
      // One flank has 41 columns and the other 36, so a rail with fewer points than this lacks one
      // of them or was thinned out.
      ASSERT_GT(rail->GetPoints().size(), 70);
      EXPECT_TRUE(rail->IsClosed());
      double low = 1e9, high = -1e9, length = 0;
      for (const Point& p : rail->GetPoints()) {
        EXPECT_LT(GetHeight(*contour, p), 0.01);
        // Radius and height give the place along the contour, whatever the angle.
        const auto place = kSpace.ToCylindrical(p);
        const double t = contour->GetTAtPoint(place.radius, place.height);
        low = std::min(low, t);
        high = std::max(high, t);
      }
      for (size_t i = 1; i < rail->GetPoints().size(); ++i)
        length += Distance(rail->GetPoints()[i - 1], rail->GetPoints()[i]);
      const auto start = kSpace.ToCylindrical(rail->GetStartPoint());
      // Both values come from the same point by the same calculation, so they can be equal without
      // a tolerance.
      EXPECT_EQ(contour->GetTAtPoint(start.radius, start.height), low);
      // The blade goes from 0.1 to 0.9 of the contour.
      EXPECT_NEAR(high - low, 0.8 * contour->GetLength(), 0.03 * contour->GetLength());
      // There on one flank and back on the other.
      double flanks = 0;
      for (const double side : {1.0, -1.0}) {
        // The comparison gives 1 for the top and 0 for the hub, which are the heights that
        // GetPlace expects.
        const double height = contour == &*top;
        Point previous;
        for (int i = 0; i <= 200; ++i) {
          const double s = 0.1 + 0.8 * i / 200;
          const PlanePoint p = wheel.GetPlace(s, height);
          const Point point = wheel.GetPoint(p, s + side * GetThickness(s) / p.x);
          // The expected length is measured on the formula itself, in finer steps than the mesh
          // has. A rail that leaves out a flank, or runs along one twice, would be far off.
          if (i > 0) flanks += Distance(previous, point);
          previous = point;
        }
      }
      EXPECT_NEAR(length, flanks, 0.01 * flanks);
    }
  }
}

TEST(krImpellerSilhouetteAnalyzer, NoticesBladesThatRunIntoEachOther) {
  Wheel wheel;
  const auto hub = MakeContour(wheel.hub), top = MakeContour(wheel.tips);
  krMeshes blades;
  for (int count = 0; count < 2; ++count) {
    // Turns the blade about the axis by count radians. The first round has one blade at its usual
    // place, and the second adds another one radian farther.
    wheel.place = [&](const Point& p) {
      const double c = std::cos(count), s = std::sin(count);
      return Point(p.x * c - p.y * s, p.x * s + p.y * c, p.z);
    };
    for (const auto& flank : MakePatches(wheel, {{1, 0.1, 0.9}, {-1, 0.1, 0.9}})) blades.push_back(flank);
    const auto rails = Analyzer::FindSwarfRails(blades, kSpace, *hub, *top,
                                                *krContour::FromPoints({wheel.hub(0.1)}), kTolerances);
    // A single blade leaves nothing over. With two, the rails of one of them remain and are
    // reported.
    EXPECT_EQ(rails.others.has_value(), count > 0);
  }
}

TEST(krImpellerSilhouetteAnalyzer, NoticesBladesWithoutEdges) {
  const Wheel wheel;
  // The flanks end at 0.2 and 0.8, where each is still about 1.06 away from the middle. The gap of
  // about 2.1 between them is wider than both tolerances, so no rail can close round the blade.
  const auto rails = Analyzer::FindSwarfRails(MakePatches(wheel, {{1, 0.2, 0.8}, {-1, 0.2, 0.8}}), kSpace,
                                              *MakeContour(wheel.hub), *MakeContour(wheel.tips),
                                              *krContour::FromPoints({wheel.hub(0.1)}), kTolerances);
  EXPECT_TRUE(rails.others);
}

TEST(krImpellerSilhouetteAnalyzer, TellsLowEdgesFromTops) {
  Wheel wheel;
  // The blade grows from 4 to 34 in height, while its direction turns from along the axis to away
  // from it. The formula holds a copy of the hub's, so it doesn't depend on the wheel.
  wheel.tips = [hub = wheel.hub](double s) {
    const double a = s * std::numbers::pi / 2;
    return hub(s) + PlanePoint(std::sin(a), std::cos(a)) * (4 + 30 * s);
  };
  krMeshes blade = MakePatches(wheel, {{1, 0.15, 0.9}, {-1, 0.15, 0.9}});
  blade.push_back(meshtools::test::MakeGrid(2, 2, false, [&](uint32_t row, uint32_t column) {
    // A sloping face, 2 wide, that rises from the hub at 0.02 to the tips at 0.15, where the
    // flanks begin.
    const PlanePoint p = row == 0 ? wheel.hub(0.02) : wheel.tips(0.15);
    return wheel.GetPoint(p, (column == 0 ? -1 : 1) / p.x);
  }));
  const auto rails =
      Analyzer::FindSwarfRails(blade, kSpace, *MakeContour(wheel.hub), *MakeContour(wheel.tips),
                               *krContour::FromPoints({wheel.hub(0.1)}), kTolerances);
  // The two flanks and the sloping face. It reaches the tips but must not be left out as a top
  // would be.
  EXPECT_EQ(rails.surfaces.size(), 3);
}

TEST(krImpellerSilhouetteAnalyzer, LeavesOutSharpSeamsIfAsked) {
  const Wheel wheel;
  const auto hub = MakeContour(wheel.hub), top = MakeContour(wheel.tips);
  cadcam::krOpenMesh mesh;
  // Flanks from a tenth of the height upwards, and below them feet that are twice as thick at the
  // hub. Where both meet, the surface bends sharply, which makes a seam in addition to the borders
  // on the hub.
  for (const auto& patch : MakePatches(wheel, {{1, 0.1, 0.9, 0.1, 1},
                                               {-1, 0.1, 0.9, 0.1, 1},
                                               {1, 0.1, 0.9, 0, 0.1, 2},
                                               {-1, 0.1, 0.9, 0, 0.1, 2}}))
    meshtools::CreateOpenMesh(mesh, *patch);
  for (const bool isAsked : {false, true}) {
    const auto curves =
        Analyzer::ClassifySilhouetteCurves(mesh, kSpace, *hub, *top, kTolerances.join, 0.5, isAsked);
    // The curves in first are those near the hub. If the seam is among them, some of their points
    // are a tenth of the blade's height away from it. Without it all lie on the hub itself.
    double highest = 0;
    for (const auto& curve : curves.first) {
      for (const Point& p : curve.points) highest = std::max(highest, GetHeight(*hub, p));
    }
    EXPECT_EQ(highest < 0.01, isAsked) << highest;
    // The flag doesn't affect the upper curves: there is one for each flank.
    EXPECT_EQ(curves.second.size(), 2);
  }
}

// Its seams with the flanks are no rails, nor is it a top that closes the blade.
TEST(krImpellerSilhouetteAnalyzer, FollowsFilletsAtAShroud) {
  const Wheel wheel;
  const auto hub = MakeContour(wheel.hub), top = MakeContour(wheel.tips);
  const struct {
    const char* name;
    double lowEnd;     // the flanks' share of the height at the trailing end
    double widths[2];  // of the upper fillet beside either flank
  } cases[] = {{"fillets overlap at the low end", -0.01, {1, 1}},
               {"two faces of the fillet turn away", 0.7, {3, 4}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // Rows are the borders of both fillets. Flanks and edges take turns, each from 0 to 1.
    const auto getPoint = [&](uint32_t row, int face, double share) {
      // The four faces go once round the blade: there on one flank, round the end, back on the
      // other flank and round the other end. On a flank the share moves along the blade, on an end
      // it turns through half a circle.
      const double along = face % 2 ? 1 : share, round = face % 2 ? std::numbers::pi * share : 0;
      const double side = face < 2 ? 1 : -1, place = face < 2 ? along : 1 - along;
      // Across goes from 1 on one flank to -1 on the other, so the fillet's width changes
      // gradually round the ends.
      const double across = side * std::cos(round),
                   upperWidth = std::lerp(c.widths[0], c.widths[1], (1 + across) / 2);
      // The second row is the upper border of the lower fillet. At the low end it is at 0.85 -
      // lowEnd: with -0.01 that is 0.86, above the lower border of the upper fillet at 0.85, so
      // they overlap. With 0.7 it stays at 0.15 all along.
      const double heights[] = {0, std::lerp(0.85 - c.lowEnd, 0.15, place), 0.85, 1};
      // Half the thickness: 2 at the hub, 1 on the flanks, and at the top 1 plus the width of the
      // upper fillet.
      const double width = 1 + (row == 0 ? 1 : row == 3 ? upperWidth : 0);
      // The ends bulge along the hub by a hundredth of the width, so a width of 2 adds 0.02 to the
      // share.
      const double s = 0.1 + 0.8 * place + side * std::sin(round) * width / 100;
      const PlanePoint p = wheel.GetPlace(s, heights[row]);
      return wheel.GetPoint(p, s + across * width / p.x);
    };
    krMeshes blade;
    for (int face = 0; face < 4; ++face) {
      const uint32_t steps = face % 2 ? 4 : 20;
      // Each face has three meshes: the lower fillet, the part between the fillets and the upper
      // fillet.
      for (uint32_t row = 0; row < 3; ++row) {
        blade.push_back(MakeGrid(2, steps + 1, false, [&](uint32_t i, uint32_t j) {
          return getPoint(row + i, face, 1.0 * j / steps);
        }));
      }
    }
    const auto rails = Analyzer::FindSwarfRails(blade, kSpace, *hub, *top,
                                                *krContour::FromPoints({wheel.hub(0.1)}), kTolerances);
    EXPECT_FALSE(rails.others);
    for (const auto& [rail, contour] : {std::pair(&rails.lower, &*hub), {&rails.upper, &*top}}) {
      // Each flank covers 0.8 of the contour, so a rail on one side alone would stay well below
      // this limit if it didn't wind.
      EXPECT_GT(rail->GetLength(), 1.5 * contour->GetLength());  // there and back
      double farthest = 0;
      for (const Point& p : rail->GetPoints()) farthest = std::max(farthest, GetHeight(*contour, p));
      // The seams beside the fillets are far from both contours, so a rail that strays onto one of
      // them fails here.
      EXPECT_LT(farthest, 0.01);
    }
  }
}

// The top of a blade that leans stands askew.
class ClosedBlade : public testing::TestWithParam<double> {};

TEST_P(ClosedBlade, HasAnUpperRail) {
  const Wheel wheel;
  const auto hub = MakeContour(wheel.hub), top = MakeContour(wheel.tips);
  const auto makePatch = [&](uint32_t first, uint32_t last, uint32_t start, uint32_t columns) {
    return MakeGrid(last - first + 1, columns, columns == 80, [&](uint32_t row, uint32_t number) {
      // The columns go round the blade and start again after 80, so a patch may begin anywhere.
      const uint32_t i = first + row, column = (start + number) % 80;
      // Columns at the same distance from column 0 on either flank get the same angle, and so
      // exactly the same place along the hub.
      const double round = 2 * std::numbers::pi * std::min(column, 80 - column) / 80;
      const double s = 0.5 - 0.4 * std::cos(round);
      // Rows up to 11 form the wall. Row 12 has no thickness and lies on the middle line, so the
      // strip between 11 and 12 closes the blade at the top.
      const double side = i > 11 ? 0 : column < 40 ? std::sin(round) : -std::sin(round);
      // The blade leans: with 0.2, row 11 is at 1.2 of the height in the middle of one flank and
      // at 0.8 on the other, while row 12 stays at 1.
      const double height = std::min(1.0, i / 11.0) * (1 + GetParam() * side);
      const PlanePoint p = wheel.GetPlace(s, height);
      return wheel.GetPoint(p, s + 7 * side / p.x);
    });
  };
  const auto makeRows = [&](uint32_t first, uint32_t last) { return makePatch(first, last, 0, 80); };
  const auto find = [&](const krMeshes& blade) {
    return Analyzer::FindSwarfRails(blade, kSpace, *hub, *top, *krContour::FromPoints({wheel.hub(0.1)}),
                                    kTolerances);
  };
  // The same blade without a top is the standard for those that have one. Its rail has 80 points
  // and repeats the first.
  const Analyzer::SwarfRails open = find({makeRows(0, 11)});
  ASSERT_EQ(open.upper.GetPoints().size(), 81);
  // The top belongs to the mesh of the wall, is a mesh of its own, or is two meshes that meet in
  // the middle of either flank. Each half has 41 columns, since it includes both of its borders.
  for (const krMeshes& blade :
       {krMeshes{makeRows(0, 12)}, krMeshes{makeRows(0, 11), makeRows(11, 12)},
        krMeshes{makeRows(0, 11), makePatch(11, 12, 20, 41), makePatch(11, 12, 60, 41)}}) {
    const Analyzer::SwarfRails rails = find(blade);
    ASSERT_EQ(rails.surfaces.size(), 1);
    // Two triangles for each square of the wall. Any more would belong to the top.
    EXPECT_EQ(rails.surfaces[0]->GetNumberOfTriangles(), 2 * 11 * 80);
    EXPECT_EQ(rails.lower.GetPoints(), open.lower.GetPoints());
    EXPECT_EQ(rails.upper.GetPoints(), open.upper.GetPoints());
  }
}
// The parameter is the share of its height by which the upper border rises on one flank and falls
// on the other.
INSTANTIATE_TEST_SUITE_P(Slopes, ClosedBlade, testing::Values(0.2, 0.25));

TEST(krImpellerSilhouetteAnalyzer, LeavesOutFacesOfTheTop) {
  const Wheel wheel;
  const auto hub = MakeContour(wheel.hub), top = MakeContour(wheel.tips);
  krMeshes blade = MakePatches(wheel, {{1, 0.1, 0.9}, {-1, 0.1, 0.9}});
  blade.push_back(MakeGrid(4, 40, false, [&](uint32_t i, uint32_t j) {
    // The four rows go from one flank to the other, at 1, 1/3, -1/3 and -1 of the thickness, and
    // all of them lie on the contour of the tips.
    const double s = 0.1 + 0.8 * j / 39, side = 1 - i / 1.5;
    return wheel.GetPoint(wheel.tips(s), s + side * GetThickness(s) / wheel.tips(s).x);
  }));
  const auto kept = RemoveMeshesOnContourSurface(blade, kSpace, *top, 0.5);
  ASSERT_EQ(kept.size(), 2);
  // What is kept must be the same mesh and not a copy.
  EXPECT_EQ(kept[0].Get(), blade[0].Get());
  // It may stand across the contour, however near it is.
  const auto strip = MakeGrid(2, 40, false, [&](uint32_t i, uint32_t j) {
    // The strip goes down from the contour by a hundredth of the blade's height. All of it is
    // within the tolerance of 5, but it doesn't lie along the contour's surface and so must stay.
    const double s = 0.1 + 0.8 * j / 39;
    return wheel.GetPoint(wheel.GetPlace(s, 1 - 0.01 * i), s);
  });
  EXPECT_EQ(RemoveMeshesOnContourSurface({strip}, kSpace, *top, 5).size(), 1);
  // A blade without such a side has a point in its place.
  const auto point = RotConfSpace::krContour::FromPoints({wheel.tips(0.5)});
  // A single point has no surface on which a mesh could lie, so nothing goes, even with a
  // tolerance of 100.
  EXPECT_EQ(RemoveMeshesOnContourSurface(blade, kSpace, *point, 100).size(), blade.size());
}

krSilhouetteCurve MakeCurve(const std::vector<Point>& points) {
  // One number for each piece between two points, all of them 0. There must be at least one point,
  // or the count would wrap around.
  return {std::vector<uint32_t>(points.size() - 1), points};
}

TEST(krImpellerSilhouetteAnalyzer, JoinsTheNearestEnds) {
  // The second curve runs towards the first, so it has to be turned round before they can be
  // joined. Their ends are 2 apart, which the tolerances of 2.1 and 1.9 below enclose.
  const Analyzer::Curves line = {MakeCurve({{0, 0, 0}, {5, 0, 0}}), MakeCurve({{10, 0, 0}, {7, 0, 0}})};
  // Others are curves that may serve as bridges, and those that are used disappear from their
  // list. Of the three between 5 and 7, the first leaves gaps of 0.1 but is short, the second
  // leaves none but makes a detour of about 18, and the third is 5 away. So the first is taken,
  // turned round. A gap of exactly the tolerance still counts, as where one curve closes with 1.
  const struct {
    const char* name;
    Analyzer::Curves curves, others;
    double tolerance;
    bool isJoined;
    size_t count, othersLeft;
    std::vector<Point> points;
  } cases[] = {
      {"a small gap", line, {}, 2.1, true, 1, 0, {{0, 0, 0}, {5, 0, 0}, {7, 0, 0}, {10, 0, 0}}},
      {"too wide a gap", line, {}, 1.9, false, 2, 0, {{0, 0, 0}, {5, 0, 0}}},
      {"over others, the cheapest way",
       line,
       {MakeCurve({{7, 0, 0.1}, {6, 0, 0}, {5, 0, 0.1}}), MakeCurve({{5, 0, 0}, {6, 9, 0}, {7, 0, 0}}),
        MakeCurve({{5, 5, 0}, {7, 5, 0}})},
       0.2,
       true,
       1,
       2,
       {{0, 0, 0}, {5, 0, 0}, {5, 0, 0.1}, {6, 0, 0}, {7, 0, 0.1}, {7, 0, 0}, {10, 0, 0}}},
      {"both begin there",
       {MakeCurve({{1, 0, 0}, {5, 0, 0}}), MakeCurve({{0, 0, 0}, {-5, 0, 0}})},
       {},
       2,
       true,
       1,
       0,
       {{-5, 0, 0}, {0, 0, 0}, {1, 0, 0}, {5, 0, 0}}},
      {"one curve closes",
       {MakeCurve({{0, 0, 0}, {5, 0, 0}, {0, 1, 0}})},
       {},
       1,
       true,
       1,
       0,
       {{0, 0, 0}, {5, 0, 0}, {0, 1, 0}, {0, 0, 0}}},
      {"a piece at a step of a border goes on",
       {MakeCurve({{0, 0, 0}, {9, 0, 0}}), MakeCurve({{9, 0.6, 0}, {9.5, 0.6, 0}})},
       {MakeCurve({{9, 0, 0}, {9, 0.6, 0}})},
       1,
       true,
       1,
       0,
       {{0, 0, 0}, {9, 0, 0}, {9, 0, 0}, {9, 0.6, 0}, {9, 0.6, 0}, {9.5, 0.6, 0}}},
      {"it closes where nothing else is near",
       {MakeCurve({{0, 0, 0}, {0.5, 0, 0}}), MakeCurve({{5, 0, 0}, {9, 0, 0}})},
       {},
       1,
       true,
       2,
       0,
       {{0, 0, 0}, {0.5, 0, 0}, {0, 0, 0}}},
      {"closed ones stay",
       {MakeCurve({{0, 0, 0}, {5, 0, 0}, {0, 0, 0}}), MakeCurve({{0, 0, 1}, {5, 0, 0}, {0, 0, 1}})},
       {},
       9,
       false,
       2,
       0,
       {{0, 0, 0}, {5, 0, 0}, {0, 0, 0}}},
  };
  // Each case is copied, as joining changes both of its lists.
  for (auto c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(Analyzer::JoinNearestEnds(c.curves, c.others, c.tolerance, 10), c.isJoined);
    EXPECT_EQ(c.curves.size(), c.count);
    EXPECT_EQ(c.others.size(), c.othersLeft);
    EXPECT_EQ(c.curves[0].points, c.points);
  }
}

TEST(krImpellerSilhouetteAnalyzer, CutsSpikesShort) {
  // In the first case the line turns back at 5 and passes within 0.05 of where it came from, so
  // the tip goes. At a distance of 0.5 it stays, and so does an end that steps aside without
  // turning back. In the last one the spike is where a closed curve begins, so the curve has to
  // begin and close at another point.
  const struct {
    std::vector<Point> points, expected;
  } cases[] = {
      {{{0, 0, 0}, {5, 0, 0}, {4, 0.05, 0}, {9, 0, 0}}, {{0, 0, 0}, {4, 0.05, 0}, {9, 0, 0}}},
      {{{0, 0, 0}, {5, 0, 0}, {4, 0.5, 0}}, {{0, 0, 0}, {5, 0, 0}, {4, 0.5, 0}}},
      {{{0, 0, 0}, {5, 0, 0}, {5, 0.05, 0}}, {{0, 0, 0}, {5, 0, 0}, {5, 0.05, 0}}},
      {{{-1, 0, 0}, {5, 0, 0}, {5, 5, 0}, {0, 5, 0}, {0, 0, 0}, {-1, 0, 0}},
       {{5, 0, 0}, {5, 5, 0}, {0, 5, 0}, {0, 0, 0}, {5, 0, 0}}},
  };
  for (const auto& c : cases) {
    krSilhouetteCurve curve = MakeCurve(c.points);
    Analyzer::RemoveSpikes(curve, 0.1);
    EXPECT_EQ(curve.points, c.expected);
  }
}

TEST(ProjectPointsOnHub, PutsBallsOntoTheHub) {
  // The hub is a cylinder with a radius of 50 and a height of 60.
  const Wheel wheel = {.hub = [](double s) { return PlanePoint(50, 60 * s); }};
  const auto contour = MakeContour(wheel.hub);
  krHubProjection projection;
  projection.hub = misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, krMeshes{wheel.MakeHub(10, 720)});
  projection.toolDiameter = 6;
  projection.hubOffset = 0.5;
  // The ball's centre belongs at 50 + 6 / 2 + 0.5 = 53.5. The points start inside the hub, too
  // near to it and too far away, and must all end there with their angle and height unchanged.
  for (const double radius : {45.0, 52.0, 62.0}) {
    std::vector<Point> points = {wheel.GetPoint({radius, 20}, 1)};
    ProjectPointsOnHub(projection, kSpace, *contour, points);
    EXPECT_LT(Distance(points[0], wheel.GetPoint({53.5, 20}, 1)), 0.01);
  }
  // One point is above the end of the hub, and the other is 20 away from its surface. Neither can
  // be put onto it.
  for (const Point& beside : {Point(50, 0, 100), Point(70, 0, 20)}) {
    std::vector<Point> points = {beside};
    EXPECT_THROW(ProjectPointsOnHub(projection, kSpace, *contour, points), misc::krException);
  }
}

TEST(SplitPolylineAtPieceStarts, CutsNextToTheStarts) {
  using Line = cadcam::kr3dLine<double>;
  std::vector<misc::krAutoPointer<cadcam::kr3dGeometry<double>>> pieces;
  // The pieces run beside the polyline at a distance of 1, so their starts aren't on it and the
  // cuts fall on the nearest places, at 2.5 and 7. The first and the last start make no cut.
  for (const double x : {0.0, 2.5, 7.0, 10.0}) pieces.emplace_back(new Line({x, 1, 0}, {x + 1, 1, 0}));
  const cadcam::kr3dPolyLine<double> polyline(
      std::vector<Point>{{0, 0, 0}, {2, 0, 0}, {4, 0, 0}, {10, 0, 0}});
  krPointNormals normals = {{{2, 0, 0}, {0, 0, 1}}, {{4, 0, 0}, {0, 1, 0}}, {{10, 0, 0}, {0, -1, 0}}};
  const auto parts = SplitPolylineAtPieceStarts(polyline, pieces, normals);
  ASSERT_EQ(parts.size(), 3);
  EXPECT_EQ(parts[0].GetPoints(), (std::vector<Point>{{0, 0, 0}, {2, 0, 0}, {2.5, 0, 0}}));
  EXPECT_EQ(parts[1].GetPoints(), (std::vector<Point>{{2.5, 0, 0}, {4, 0, 0}, {7, 0, 0}}));
  EXPECT_EQ(parts[2].GetPoints(), (std::vector<Point>{{7, 0, 0}, {10, 0, 0}}));
  // The cut at 2.5 is a quarter of the way from 2 to 4, so the normals count 0.75 and 0.25. That
  // gives (0, 0.25, 0.75), which has the direction of (0, 1, 3).
  EXPECT_LT(Distance(normals.at({2.5, 0, 0}), Point(0, 1, 3).Normalized()), 1e-12);

  // With two pieces there is no start between the first and the last, so the polyline comes back
  // whole.
  pieces.resize(2);
  EXPECT_EQ(SplitPolylineAtPieceStarts(polyline, pieces, normals).at(0).GetPoints(), polyline.GetPoints());
  // Opposite normals leave none; a cut at the start leaves nothing before it.
  InterpolateJunctionNormal({4, 0, 0}, {7, 0, 0}, {10, 0, 0}, normals);
  // The point at 7 is halfway between 4 and 10, so both normals have the same weight and their sum
  // has no direction.
  EXPECT_EQ(normals.at({7, 0, 0}), Point());
  pieces = {pieces[0], pieces[0], pieces[1]};
  EXPECT_TRUE(SplitPolylineAtPieceStarts(polyline, pieces, normals).empty());
}

}  // namespace
