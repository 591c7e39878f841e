/*
 * Checks slicers and mesh decimation on shapes whose results can be worked out by hand: tori,
 * tubes, blocks and single faces. Helpers build walls and a floor, a slicer turns them into closed
 * outlines of tool positions, and these are compared with exact radii, areas, numbers of outlines
 * or a separate collision checker. Slicing by plane works on a flat layer, slicing by rotation
 * axis on a layer wrapped round a floor, and the gap slicer on plain plane sections. The
 * decimation tests measure how far the thinned mesh strays from its source. The file tests write
 * slicers and results to a scratch folder and read them back.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <cmath>
#include <ctime>
#include <numbers>

#include "cadcam/measure/krminsquareddistance.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/shapes/krmeshfactory.h"
#include "cadcam/spatial/closestpointontriangle.h"
#include "cadcam/tools/krmills.h"
#include "collision/checking/krgougechecker.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"
#include "meshtools/silhouettes/tests/testwheel.h"
#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"
#include "shapedepot/slicers/krmeshdecimatorif.h"
#include "shapedepot/slicers/krmeshgapslicerbyplaneif.h"
#include "shapedepot/slicers/krmeshslicingutilif.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Mesh = cadcam::krTMesh<double>;
using Slices = krMeshSlicerBase::Slices;

constexpr double kPi = std::numbers::pi;

// Around the z axis, with radii of 40 and 15.
misc::krAutoPointer<Mesh> GetTorus() {
  // Built on the first call and then shared by the tests of a run, so its points must stay as they
  // are. Tests that need to move points make a torus of their own.
  static const auto torus = misc::MakeAutoPointer<Mesh>(cadcam::test::MakeTorus(240, 120, 40, 15));
  return torus;
}

// A tube of radius 20 from -30 to 30 along z, in facets of one degree. Between its points the tube
// is less than 0.001 too narrow, since 20 * (1 - cos(0.5°)) is about 0.0008, which is far below
// the slicing tolerance of 0.01. With the layer 10 above it, outlines are expected at a radius of
// 30.
misc::krAutoPointer<Mesh> MakeFloor() {
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (uint32_t i = 0; i < 360; ++i) {
    for (const double z : {-30.0, 30.0})
      points.push_back({20 * std::cos(i * kPi / 180), 20 * std::sin(i * kPi / 180), z});
    // Even numbers are lower points and odd ones upper points. The remainder joins the last facet
    // to the first: for i = 359, a is 718 and b is 0. Both triangles look away from the axis.
    const uint32_t a = 2 * i, b = 2 * ((i + 1) % 360);
    triangles.push_back({a, b, b + 1});
    triangles.push_back({a, b + 1, a + 1});
  }
  return misc::MakeAutoPointer<Mesh>(points, triangles, measures::krUnitsFactory::Metric);
}

// The base point puts the tip of the tool at a height of 5, where half the width of the torus'
// tube is sqrt(15² - 5²), about 14.14. Tests change single settings afterwards, so new defaults
// here shift the numbers they expect.
krMeshSlicerByPlaneIf MakePlaneSlicer() {
  krMeshSlicerByPlaneIf slicer;
  slicer.SetWalls({GetTorus()});
  slicer.SetTool(misc::MakeAutoPointer<cadcam::krEndMill>());  // 10 mm across
  slicer.SetBasePoint({0, 0, 5});
  return slicer;
}

// The tube is widest above the tip right at the tip's height, so the outlines are circles at 40 ±
// 14.14, moved outwards by the tool's radius of 5: about 20.86 and 59.14.
TEST(MeshSlicerByPlane, OutlinesWhereTheToolCollides) {
  krMeshSlicerByPlaneIf slicer = MakePlaneSlicer();
  slicer.SetWallsOffset(1);
  const double reach = std::sqrt(15 * 15 - 5 * 5);
  // Holds the slicer by reference, so settings made between the calls take effect. The ASSERT
  // leaves just this lambda when it fails, and the test goes on.
  const auto expectRadii = [&](double inner, double outer, double tolerance) {
    Slices slices;
    EXPECT_TRUE(slicer.SliceMesh(slices));
    ASSERT_EQ(slices.size(), 2u);
    double mean[2] = {};
    for (int i = 0; i < 2; ++i) {
      // An outline repeats its first point at its end. The area and distance helpers rely on that,
      // as they walk from point to point without closing the line themselves.
      EXPECT_EQ(slices[i].front(), slices[i].back());
      EXPECT_GT(slices[i].size(), 50u);
      // The radius of the first point stands for the whole circle; the loop below proves that the
      // others agree with it.
      mean[i] = std::hypot(slices[i][0].first.x, slices[i][0].first.y);
      for (const auto& [point, axis] : slices[i]) {
        EXPECT_NEAR(std::hypot(point.x, point.y), mean[i], tolerance);
        EXPECT_NEAR(point.z, 5, 1e-12);
        EXPECT_EQ(axis, Point(0, 0, 1));
      }
    }
    // The order of the two outlines is left open, hence the smaller and the larger one.
    EXPECT_NEAR(std::min(mean[0], mean[1]), inner, tolerance);
    EXPECT_NEAR(std::max(mean[0], mean[1]), outer, tolerance);
  };
  // An offset of 1 makes the tube as much thicker.
  const double thickened = std::sqrt(16 * 16 - 5 * 5);
  // With sqrt(16² - 5²), about 15.20, the circles lie at 19.80 and 60.20.
  expectRadii(40 - thickened - 5, 40 + thickened + 5, 0.03);
  // The second round runs on a single thread as well, so both ways of computing have to give
  // circles of the same accuracy.
  slicer.SetEnableMultithreading(false);
  slicer.SetWallsOffset(0);
  expectRadii(40 - reach - 5, 40 + reach + 5, 0.03);
  // Without a tool the outlines are those of the walls themselves, at 25.86 and 54.14.
  slicer.SetTool({});
  expectRadii(40 - reach, 40 + reach, 0.03);

  // Having no walls is reported by the return value and not by an exception, and no outlines come
  // back.
  Slices slices;
  slicer.SetWalls({});
  EXPECT_FALSE(slicer.SliceMesh(slices));
  EXPECT_TRUE(slices.empty());
}

// The layer reaches from -14 to -10. Within it the tube is widest at the top, with half a width of
// sqrt(15² - 10²), about 11.18, which gives an outer radius of 56.18. If the clip were ignored,
// the middle of the tube would count and give 60.
TEST(MeshSlicerByPlane, LeavesOutWhatIsHigherThanTheClip) {
  krMeshSlicerByPlaneIf slicer = MakePlaneSlicer();
  slicer.SetBasePoint({0, 0, -14});
  slicer.SetUpperClip(4);  // the torus is cut off at -10
  Slices slices;
  slicer.SliceMesh(slices);
  ASSERT_EQ(slices.size(), 2u);
  double outer = 0;
  for (const auto& slice : slices) outer = std::max(outer, std::hypot(slice[0].first.x, slice[0].first.y));
  EXPECT_NEAR(outer, 45 + std::sqrt(15 * 15 - 10 * 10), 0.03);
}

using Face = std::array<Point, 4>;

// Each face is given by its corners, counter-clockwise as its triangles look, and parted evenly. What lies
// round the holes is left out.
misc::krAutoPointer<Mesh> MakeFaces(const std::vector<Face>& faces, const std::vector<Point>& holes = {}) {
  // Each face becomes 12 by 12 cells with four points of their own. Neighbouring cells therefore
  // share places but no point numbers, and the slicer has to find out by itself that they belong
  // together.
  constexpr int kParts = 12;
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (const auto& [a, b, c, d] : faces) {
    // Blends the four corners: i runs from a to b and k from a to d. Edges stay straight, even if
    // the corners were placed on an arc.
    const auto at = [&, &a = a, &b = b, &c = c, &d = d](int i, int k) {
      const double u = i / double{kParts}, v = k / double{kParts};
      return (a * (1 - u) + b * u) * (1 - v) + (d * (1 - u) + c * u) * v;
    };
    for (int i = 0; i < kParts; ++i) {
      for (int k = 0; k < kParts; ++k) {
        const Point corners[] = {at(i, k), at(i + 1, k), at(i + 1, k + 1), at(i, k + 1)};
        // A cell is left out as a whole when its middle is less than 3 away from a hole, so the
        // size of the gap depends on the cells as well.
        const Point middle = (corners[0] + corners[2]) / 2;
        if (std::ranges::any_of(holes, [&](const Point& hole) { return Distance(hole, middle) < 3; }))
          continue;
        const auto first = static_cast<uint32_t>(points.size());
        points.insert(points.end(), std::begin(corners), std::end(corners));
        triangles.emplace_back(first, first + 1, first + 2);
        triangles.emplace_back(first, first + 2, first + 3);
      }
    }
  }
  return misc::MakeAutoPointer<Mesh>(points, triangles, measures::krUnitsFactory::Metric);
}

// The sides of a block, which look out, and its ends. The place of a corner comes from its three coordinates.
struct BlockFaces {
  std::vector<Face> sides, ends;
};
// The two points are limits of the coordinates before getPlace maps them. Just the eight corners
// are mapped, so with polar coordinates the faces are flat between their corners and not bent. The
// sides come in the order low y, high x, high y, low x, and the ends as low z, high z; tests pick
// faces by these places.
template <class GetPlace>
BlockFaces MakeBlock(const Point& low, const Point& high, const GetPlace& getPlace) {
  const auto at = [&](int x, int y, int z) {
    return getPlace(Point(x ? high.x : low.x, y ? high.y : low.y, z ? high.z : low.z));
  };
  return {{{at(0, 0, 0), at(1, 0, 0), at(1, 0, 1), at(0, 0, 1)},
           {at(1, 0, 0), at(1, 1, 0), at(1, 1, 1), at(1, 0, 1)},
           {at(1, 1, 0), at(0, 1, 0), at(0, 1, 1), at(1, 1, 1)},
           {at(0, 1, 0), at(0, 0, 0), at(0, 0, 1), at(0, 1, 1)}},
          {{at(0, 0, 0), at(0, 1, 0), at(1, 1, 0), at(1, 0, 0)},
           {at(0, 0, 1), at(1, 0, 1), at(1, 1, 1), at(0, 1, 1)}}};
}
// Reversing the corners turns the winding of the triangles made from them, and so the side they
// look to.
std::vector<Face> Turned(std::vector<Face> faces) {
  for (Face& face : faces) std::ranges::reverse(face);
  return faces;
}
std::vector<Face> Joined(std::vector<Face> a, const std::vector<Face>& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

// Of the places where the tool collides; holes count against it.
double GetArea(const Slices& slices) {
  // Outlines have the colliding side on their right, so they run clockwise round it when seen from
  // above, and the usual sum of cross products comes out negative. Subtracting makes such an area
  // positive: a clockwise square with sides of 2 gives 4. Holes run the other way and lower the
  // sum.
  double area = 0;
  for (const auto& slice : slices) {
    for (size_t i = 1; i < slice.size(); ++i) area -= slice[i - 1].first.Cross(slice[i].first).z / 2;
  }
  return area;
}

double GetDistance(const Slices& slices, const Point& point) {
  // Compares squared distances and takes the root once at the end. Without outlines the result is
  // infinite, which fails a check for being near.
  double nearest = HUGE_VAL;
  for (const auto& slice : slices) {
    for (size_t i = 1; i < slice.size(); ++i) {
      nearest = std::min(
          nearest, cadcam::krMinSquaredDistance::PointToSegment3d(point, slice[i - 1].first, slice[i].first));
    }
  }
  return std::sqrt(nearest);
}

// Bodies are solid above the layer as well when they were cut off there. Faces that stand by themselves, as
// pockets are given, have no inside.
TEST(MeshSlicerByPlane, ClipsBodiesAndFacesWithoutATrace) {
  const auto keep = [](const Point& p) { return p; };
  // The layer reaches from 0.1 to 5.1, well inside the heights of these shapes, so their ends are
  // outside it. Whether the middle of a body is barred therefore can't be seen from the walls in
  // the layer alone.
  const BlockFaces block = MakeBlock({-30, -30, -20}, {30, 30, 20}, keep),
                   pocket = MakeBlock({-15, -15, -20}, {15, 15, 20}, keep);
  const std::vector<Face> solid = Joined(block.sides, block.ends);
  const BlockFaces hollow = MakeBlock({-15, -15, -15}, {15, 15, 15}, keep);
  const std::vector<Face> cavity = Turned(Joined(hollow.sides, hollow.ends));
  const BlockFaces post = MakeBlock({10, -5, -20}, {30, 45, 20}, keep);
  // The block's square of 60 grows by the tool's radius of 5: 3600 for itself, 1200 for four
  // strips along its sides and 25π for four rounded corners, about 4878.5 in all.
  const double round = 25 * kPi, barred = 60 * 60 + 4 * 60 * 5 + round;
  // Where the tool fits inside, the hole is 10 narrower than the walls are apart: 50 * 50 for the
  // block's sides turned inwards, 20 * 20 for a pocket or cavity 30 wide. The post sticks out of
  // the block by 20 * 15 and makes an outline with five outer corners and one inner one, where two
  // strips overlap by 5 * 5. The two faces sweep two bands of 60 * 10, which overlap by 25, plus a
  // quarter circle at their corner and a half circle at each free end.
  const struct {
    const char* name;
    misc::krAutoPointer<Mesh> walls;
    size_t outlines;
    double area;
  } cases[] = {
      {"body", MakeFaces(solid), 1, barred},
      {"body that faces inwards", MakeFaces(Turned(solid)), 1, barred},
      // One of its holes lies at the height of the clip.
      {"scanned body", MakeFaces(solid, {{30, 0, 5}, {-30, 8, -10}, {-10, 5, 20}}), 1, barred},
      {"pocket given as faces", MakeFaces(Turned(block.sides)), 2, barred - 50 * 50},
      {"body and pocket", MakeFaces(Joined(solid, Turned(pocket.sides))), 2, barred - 20 * 20},
      {"bodies that run through each other", MakeFaces(Joined(solid, Joined(post.sides, post.ends))), 1,
       60 * 60 + 20 * 15 + 5 * (2 * 60 + 2 * 75) - 25 + 5 * round / 4},
      {"one of them faces inwards", MakeFaces(Joined(Turned(solid), Joined(post.sides, post.ends))), 1,
       60 * 60 + 20 * 15 + 5 * (2 * 60 + 2 * 75) - 25 + 5 * round / 4},
      {"hollow body", MakeFaces(Joined(solid, cavity)), 2, barred - 20 * 20},
      {"hollow body that faces inwards", MakeFaces(Turned(Joined(solid, cavity))), 2, barred - 20 * 20},
      {"corner of two faces", MakeFaces({block.sides[0], block.sides[1]}), 1,
       2 * 600 - 25 + round / 4 + round},
  };
  for (const auto& [name, walls, outlines, area] : cases) {
    SCOPED_TRACE(name);
    // A new slicer for each case, so that nothing kept from the walls before can help or harm.
    krMeshSlicerByPlaneIf slicer = MakePlaneSlicer();
    slicer.SetBasePoint({0, 0, 0.1});
    slicer.SetWalls({walls});
    slicer.SetUpperClip(5);
    Slices slices;
    EXPECT_TRUE(slicer.SliceMesh(slices));
    EXPECT_EQ(slices.size(), outlines);
    // The allowed error grows with the area. For the block it is about 4.9, which wouldn't hide a
    // missing rounded corner, worth about 19.6.
    EXPECT_NEAR(GetArea(slices), area, 0.001 * area);
  }
}

// The same about an axis: as without a clip, since all these walls lead straight away from it.
TEST(MeshSlicerByRotationAxis, ClipsBodiesAndFacesWithoutATrace) {
  // Here x is the radius, y the angle and z the height. The block spans radii from 25 to 60, so it
  // begins below the layer at 30 and goes on far above the clip.
  const auto turn = [](const Point& p) { return Point(p.x * std::cos(p.y), p.x * std::sin(p.y), p.z); };
  const BlockFaces block = MakeBlock({25, -0.6, -25}, {60, 0.6, 25}, turn);
  const std::vector<Face> solid = Joined(block.sides, block.ends);
  // The profile is given as pairs of height and radius and is closed by repeating its first point.
  // The ring up to 200 passes the end of the floor at 30, so just its lower end leaves an outline.
  const auto ring = [](double low, double high) {
    return meshtools::RevolveProfileAroundAxis({{low, 25}, {low, 60}, {high, 60}, {high, 25}, {low, 25}},
                                               {0, 0, 1}, {}, 0.001, measures::krUnitsFactory::Metric);
  };
  const struct {
    const char* name;
    misc::krAutoPointer<Mesh> walls;
    size_t outlines;
  } cases[] = {
      {"body", MakeFaces(solid), 1},
      {"body that faces inwards", MakeFaces(Turned(solid)), 1},
      {"pocket given as faces",
       MakeFaces(Turned({block.sides[0], block.sides[2], block.ends[0], block.ends[1]})), 2},
      {"corner of two faces", MakeFaces({block.sides[0], block.ends[0]}), 1},
      {"ring", ring(-20, 20), 2},
      {"ring that is longer than the floor", ring(-20, 200), 1},
  };
  for (const auto& [name, walls, outlines] : cases) {
    SCOPED_TRACE(name);
    // The walls are captured under a name of their own because they come from a structured
    // binding, which not all compilers let a lambda capture directly.
    const auto slice = [&, &walls = walls](double clip) {
      Slices slices;
      krMeshSlicingUtilIf::SliceMeshByRotationAxis(misc::MakeAutoPointer<cadcam::krEndMill>(), clip, {walls},
                                                   {MakeFloor()}, {}, {0, 0, 1}, 0.01, 0, 10, slices);
      EXPECT_EQ(slices.size(), outlines) << clip;
      return slices;
    };
    // A clip of 0 stands for none, which gives the outlines to compare with. Points are checked
    // from the clipped outlines to the whole ones; that nothing is lost the other way rests on the
    // equal number of outlines.
    const Slices whole = slice(0), clipped = slice(4);
    for (const auto& outline : clipped) {
      for (const auto& [point, axis] : outline) ASSERT_LT(GetDistance(whole, point), 0.05);
    }
  }
}

TEST(MeshSlicerByRotationAxis, OutlinesWhereTheToolCollides) {
  // The walls' outlines are checked against krGougeChecker, which tests single tool positions and
  // so serves as a second opinion on where the tool collides.
  const auto tool = misc::MakeAutoPointer<cadcam::krEndMill>();
  // A small torus beside the axis gives a closed outline, and one around it two rings.
  const auto small = misc::MakeAutoPointer<Mesh>(cadcam::test::MakeTorus(60, 40, 6, 3));
  // Moves the torus to x = 38, where it spans 29 to 47 and so passes through the layer at 30 on
  // one side of the axis. The shared torus spans 25 to 55 all the way round.
  small->ChangePoints([](auto& points) {
    for (Point& point : points) point.x += 38;
  });
  Slices slices;
  // The same slices are passed to both calls. The second count of 2 holds just if the outline of
  // the first call was replaced and not added to.
  for (const auto& [wall, count] : {std::pair(small, 1u), {GetTorus(), 2u}}) {
    SCOPED_TRACE(count);
    EXPECT_TRUE(krMeshSlicingUtilIf::SliceMeshByRotationAxis(tool, 0, {wall}, {MakeFloor()}, {}, {0, 0, 1},
                                                             0.01, 0, 10, slices));
    ASSERT_EQ(slices.size(), count);
    krGougeChecker checker;
    krGougeCheckerGeo geo;
    geo.SetMesh(wall);
    checker.SetGeo(geo);
    checker.SetTool(tool);
    // Puts the tip of the tool on the layer at radius 30 and lets the tool point straight away
    // from the axis, as the slicer does.
    const auto collides = [&](double angle, double height) {
      krGougeCheckerStaticCheckResult result;
      const Point axis(std::cos(angle), std::sin(angle), 0);
      checker.StaticCheck({axis * 30 + Point(0, 0, height), axis}, result);
      return result.isColliding;
    };
    for (const auto& slice : slices) {
      EXPECT_EQ(slice.front(), slice.back());
      for (const auto& [point, axis] : slice) {
        EXPECT_NEAR(std::hypot(point.x, point.y), 30, 0.01);
        EXPECT_NEAR(axis.Dot(point), 30, 0.01);
        const double angle = std::atan2(point.y, point.x);
        // On an outline, a small step has to change the answer. An outline may run along one of
        // the two directions, where a step changes nothing, so either one will do. The angle of
        // 0.003 is a step of 0.09 at a radius of 30, about as long as the one in height.
        EXPECT_TRUE(collides(angle, point.z + 0.1) != collides(angle, point.z - 0.1) ||
                    collides(angle + 0.003, point.z) != collides(angle - 0.003, point.z));
      }
      for (size_t i = 1; i < slice.size(); ++i) {
        const Point &from = slice[i - 1].first, &to = slice[i].first, &axis = slice[i].second;
        // Shorter segments are passed over: the step aside would be longer than the segment, and
        // near a bend it could end up across the next one.
        if (Distance(from, to) < 0.1) continue;
        // The cross product of the way and the axis points to the right when seen from outside.
        // This fixes the direction in which outlines run, on which the sign of areas depends.
        const Point right = (to - from).Cross(axis).Normalized() * 0.1;
        for (const bool isRight : {true, false}) {
          const Point beside = (from + to) / 2 + (isRight ? right : -right);
          EXPECT_EQ(collides(std::atan2(beside.y, beside.x), beside.z), isRight);
        }
      }
    }
  }

  // Without a tool the layer meets the torus in two circles.
  krMeshSlicingUtilIf::SliceMeshByRotationAxis({}, 0, {GetTorus()}, {MakeFloor()}, {}, {0, 0, 1}, 0.01, 0, 10,
                                               slices);
  ASSERT_EQ(slices.size(), 2u);
  for (const auto& slice : slices) {
    for (const auto& [point, axis] : slice) {
      EXPECT_NEAR(std::abs(point.z), std::sqrt(15 * 15 - 10 * 10), 0.05);
      EXPECT_NEAR(axis.Dot(point), 30, 0.01);
    }
  }
}

// A square bar of twelve triangles: its four edges stand out of the layer.
TEST(MeshSlicerByRotationAxis, OutlinesOfLargeTrianglesWithoutATool) {
  std::vector<Point> points;
  // The bits of the number choose the corner: bit 0 the side in x, bit 1 the one in y and bit 2
  // the one in z. The triangles below count on this order.
  for (int i = 0; i < 8; ++i) points.emplace_back(i & 1 ? 25 : -25, i & 2 ? 25 : -25, i & 4 ? 20 : -20);
  const std::vector<cadcam::krTTriangle<double>> triangles = {{0, 2, 3}, {0, 3, 1}, {4, 5, 7}, {4, 7, 6},
                                                              {0, 1, 5}, {0, 5, 4}, {2, 6, 7}, {2, 7, 3},
                                                              {0, 4, 6}, {0, 6, 2}, {1, 3, 7}, {1, 7, 5}};
  const auto bar = misc::MakeAutoPointer<Mesh>(points, triangles, measures::krUnitsFactory::Metric);
  Slices slices;
  krMeshSlicingUtilIf::SliceMeshByRotationAxis({}, 0, {bar}, {MakeFloor()}, {}, {0, 0, 1}, 0.01, 0, 10,
                                               slices);
  // The flat sides are 25 from the axis and stay below the layer at 30, while the edges are 35.4
  // away and pass through it. That leaves four separate patches.
  ASSERT_EQ(slices.size(), 4u);
  for (const auto& slice : slices) {
    EXPECT_EQ(slice.front(), slice.back());
    for (const auto& [point, axis] : slice) {
      EXPECT_NEAR(std::hypot(point.x, point.y), 30, 0.01);
      // A side at 25 crosses the circle of 30 where the other coordinate is sqrt(30² - 25²), about
      // 16.58. Inside the bar neither coordinate can be smaller than that on this circle.
      EXPECT_GT(std::min(std::abs(point.x), std::abs(point.y)), std::sqrt(30 * 30 - 25 * 25) - 0.05);
    }
  }
}

// A ring with something on its side: its outlines go round the whole axis.
TEST(MeshSlicerByRotationAxis, OutlinesFollowTheFloorRoundTheAxis) {
  const auto knob = misc::MakeAutoPointer<Mesh>(cadcam::test::MakeTorus(60, 40, 6, 3));
  knob->ChangePoints([](auto& points) {
    // Swapping the coordinates in a cycle turns the torus about another axis without mirroring it,
    // so its triangles still look outwards. It then spans heights from 5 to 23 and overlaps the
    // side of the large ring.
    for (Point& point : points) point = Point(38, 0, 14) + Point(point.z, point.x, point.y);
  });
  Slices slices;
  krMeshSlicingUtilIf::SliceMeshByRotationAxis(misc::MakeAutoPointer<cadcam::krEndMill>(), 0,
                                               {GetTorus(), knob}, {MakeFloor()}, {}, {0, 0, 1}, 0.01, 0, 10,
                                               slices);
  ASSERT_EQ(slices.size(), 2u);
  for (const auto& slice : slices) {
    EXPECT_EQ(slice.front(), slice.back());
    // Sums the signed angles between neighbouring points. An outline round the axis gives a full
    // turn, one that merely closes round the knob would give 0.
    double turn = 0;
    for (size_t i = 1; i < slice.size(); ++i) {
      const Point &a = slice[i - 1].first, &b = slice[i].first, middle = (a + b) / 2;
      // Segments are chords and may dip below the layer by the tolerance of 0.01, with a little
      // room for rounding.
      EXPECT_GT(std::hypot(middle.x, middle.y), 30 - 0.0101);
      turn += std::atan2(a.x * b.y - a.y * b.x, a.x * b.x + a.y * b.y);
    }
    EXPECT_NEAR(std::abs(turn), 2 * kPi, 1e-6);
  }
}

TEST(MeshSlicerByRotationAxis, LeavesOutWhatIsHigherThanTheClip) {
  // A pyramid with its tip towards the axis, half as high as it is long.
  const std::vector<Point> points = {{25, 0, 0}, {65, -10, -20}, {65, 10, -20}, {65, 10, 20}, {65, -10, 20}};
  const std::vector<cadcam::krTTriangle<double>> triangles = {{0, 2, 1}, {0, 3, 2}, {0, 4, 3},
                                                              {0, 1, 4}, {1, 2, 3}, {1, 3, 4}};
  const auto wall = misc::MakeAutoPointer<Mesh>(points, triangles, measures::krUnitsFactory::Metric);
  // At a distance x from the axis the pyramid is (x - 25) / 2 high. It widens outwards, so the
  // clip decides the height: with a clip of 2 the layer ends at 32, and 3.5 plus the tool's radius
  // gives 8.5; with 6 it ends at 36 and gives 10.5.
  for (const double clip : {2.0, 6.0}) {
    Slices slices;
    krMeshSlicingUtilIf::SliceMeshByRotationAxis(misc::MakeAutoPointer<cadcam::krEndMill>(), clip, {wall},
                                                 {MakeFloor()}, {}, {0, 0, 1}, 0.01, 0, 10, slices);
    ASSERT_EQ(slices.size(), 1u);
    double highest = 0;
    for (const auto& [point, axis] : slices[0]) highest = std::max(highest, point.z);
    EXPECT_NEAR(highest, (30 + clip - 25) / 2 + 5, 0.05);
  }
}

// Two upright plates between which the tool just fits. What lies between them is one slot and not many holes.
TEST(MeshSlicerByRotationAxis, FindsWholeSlotsHardlyWiderThanTheTool) {
  for (const double play : {0.02, 0.05}) {
    std::vector<Point> points;
    std::vector<cadcam::krTTriangle<double>> triangles;
    // The plates are 10 plus the play apart, so the middle of the tool has just 0.02 or 0.05 of
    // room across. They stand at an angle of one radian, which doesn't fall on an edge of the
    // floor's facets.
    for (const double aside : {-5 - play / 2, 5 + play / 2}) {
      const auto first = static_cast<uint32_t>(points.size());
      for (const auto& [out, z] : {std::pair(25, -20), {45, -20}, {45, 20}, {25, 20}})
        points.emplace_back(out * std::cos(1) - aside * std::sin(1), out * std::sin(1) + aside * std::cos(1),
                            z);
      triangles.emplace_back(first, first + 1, first + 2);
      triangles.emplace_back(first, first + 2, first + 3);
    }
    const auto plates = misc::MakeAutoPointer<Mesh>(points, triangles, measures::krUnitsFactory::Metric);
    Slices slices;
    krMeshSlicingUtilIf::SliceMeshByRotationAxis(misc::MakeAutoPointer<cadcam::krEndMill>(), 0, {plates},
                                                 {MakeFloor()}, {}, {0, 0, 1}, 0.01, 0, 10, slices);
    // One outline round each plate. The slot is open at its ends, so the barred areas don't touch;
    // if the slicer lost the narrow strip in places, they would grow together and the count would
    // change.
    EXPECT_EQ(slices.size(), 2) << play;
  }
}

TEST(MeshSlicerByRotationAxis, TellsWhetherTheFloorTurnsAboutTheAxis) {
  krMeshSlicingUtilIf::Profile profile;
  EXPECT_TRUE(krMeshSlicingUtilIf::CheckFloorIsRotational({MakeFloor()}, {}, {0, 0, 1}, profile));
  ASSERT_GE(profile.size(), 2u);
  // The profile holds pairs of radius and height and runs from the lower end of the floor to the
  // upper one.
  EXPECT_NEAR(profile.front().first, 20, 1e-9);
  EXPECT_NEAR(profile.back().second, 30, 1e-9);
  EXPECT_FALSE(krMeshSlicingUtilIf::CheckFloorIsRotational({MakeFloor()}, {}, {0, 1, 1}));
  krMeshSlicerByRotationAxisIf slicer;
  slicer.SetFloor({MakeFloor()});
  slicer.SetDirection({0, 1, 1});
  Slices slices;
  // A floor that doesn't turn about the direction is an error and not an empty result. It is
  // raised here although neither walls nor a tool were set.
  EXPECT_THROW(slicer.SliceMesh(slices), misc::krException);
}

// Whether its mesh is fine or has no points but the corners.
TEST(MeshSlicerByRotationAxis, TakesAllFloorsThatGoRoundAndNoOthers) {
  const struct {
    const char* name;
    std::vector<cadcam::krTPoint2d<double>> corners;  // radius and height
    uint32_t sides = 24;
    bool hasEnds = false, isAcross = false, goesRound = true;
  } cases[] = {
      {"groove", {{20, -30}, {20, -5}, {14, -5}, {14, 5}, {20, 5}, {20, 30}}},
      {"collar", {{20, -30}, {20, -5}, {30, -5}, {30, 5}, {20, 5}, {20, 30}}},
      {"cup", {{0, 0}, {20, 0}, {20, 30}}},
      {"cone of few facets", {{20, 0}, {0, 30}}, 8},
      // Its ends have no points but on their rims, as CAD systems mesh them.
      {"bar", {{20, -30}, {20, 30}}, 90, true},
      {"cone with a base", {{0, 0}, {40, 0}, {0, 10}}, 24, false, false, false},
      {"closed bar", {{0, 0}, {24, 0}, {24, 88}, {0, 88}}, 90, false, false, false},
      {"closed stepped bar",
       {{0, 0}, {26, 0}, {26, 42}, {12, 42}, {12, 84}, {0, 84}},
       90,
       false,
       false,
       false},
      {"bar with holes in its ends", {{6, 0}, {20, 0}, {16, 75}, {6, 75}}, 90, false, false, false},
      {"square bar", {{20, -30}, {20, 30}}, 4, true, false, false},
      {"hexagonal bar", {{20, -30}, {20, 30}}, 6, false, false, false},
      {"bar across the axis", {{20, -30}, {20, 30}}, 24, true, true, false},
      {"long tube across the axis", {{20, -300}, {20, 300}}, 360, false, true, false},
  };
  for (const auto& row : cases) {
    for (const uint32_t parts : {1, 20}) {
      SCOPED_TRACE(testing::Message() << row.name << ", " << parts);
      // Place counts steps along the profile, with as many steps per section as there are parts.
      // The last place would fall behind the last section, so it is held there: with three corners
      // and 20 parts, place 40 gives section 1 and a fraction of 1, which is the last corner.
      const auto getPoint = [&](size_t place, double side) {
        const size_t i = std::min(place / parts, row.corners.size() - 2);
        const auto corner = row.corners[i] + (row.corners[i + 1] - row.corners[i]) *
                                                 (static_cast<double>(place - i * parts) / parts);
        const double angle = side * 2 * kPi / row.sides;
        const Point point(corner.x * std::cos(angle), corner.x * std::sin(angle), corner.y);
        // Lays the shape along x while the axis asked about remains z.
        return row.isAcross ? Point(point.z, point.x, point.y) : point;
      };
      const auto last = static_cast<uint32_t>(row.corners.size() - 1) * parts;
      krMeshSlicerBase::Meshes floor = {meshtools::test::MakeGrid(last + 1, row.sides, true, getPoint)};
      for (const uint32_t end : {0u, last}) {
        if (!row.hasEnds) continue;
        // Covers an end with strips between the rim points at an angle and at its opposite, so no
        // point lies inside. At the first and last strip both points coincide, which closes the
        // disc.
        floor.push_back(meshtools::test::MakeGrid(2, row.sides / 2 + 1, false, [&](uint32_t i, double side) {
          return getPoint(end, i ? -side : side);
        }));
      }
      krMeshSlicingUtilIf::Profile profile;
      EXPECT_EQ(krMeshSlicingUtilIf::CheckFloorIsRotational(floor, {}, {0, 0, 1}, profile), row.goesRound);
      if (!row.goesRound) continue;
      for (const auto& corner : row.corners) {
        // The order and number of the profile's points are left open. What counts is that each
        // corner is among them, however finely the mesh was parted.
        double nearest = HUGE_VAL;
        for (const auto& [radius, height] : profile)
          nearest = std::min(nearest, std::hypot(radius - corner.x, height - corner.y));
        EXPECT_LT(nearest, 1e-6) << corner.x << ' ' << corner.y;
      }
    }
  }
}

// Between fillets that differ the floor turns back at one end, where it can't be seen from its other end.
TEST(MeshSlicerByRotationAxis, TakesFloorsBetweenFillets) {
  constexpr double kRadius = 20, kLength = 16;
  constexpr int kFacets = 6, kAround = 90;
  for (const auto& [lower, upper] : {std::pair(3.0, 6.0), {6.0, 3.0}, {2.0, 8.0}}) {
    for (const double eccentricity : {0.0, 0.5}) {
      SCOPED_TRACE(testing::Message() << lower << ' ' << upper << ' ' << eccentricity);
      const auto floor =
          meshtools::test::MakeGrid(2 * kFacets + 2, kAround, true, [&](uint32_t i, uint32_t j) {
            // The first seven rows make the lower fillet and the other seven the upper one. For
            // fillets of 3 and 6 the radius falls from 23 at height 0 to 20 at height 3, stays 20
            // up to height 10 and grows to 26 at height 16.
            const bool isLower = i <= kFacets;
            const double fillet = isLower ? lower : upper, turn = 2 * kPi * j / kAround;
            const double bend = (isLower ? i : 2 * kFacets + 1 - i) * kPi / 2 / kFacets;
            const double radius = kRadius + fillet * (1 - std::sin(bend)),
                         height = fillet * (1 - std::cos(bend));
            // The shift moves the whole floor sideways by 0.5. It is still round, but about
            // another axis, so it must be refused.
            return Point(radius * std::cos(turn) + eccentricity, radius * std::sin(turn),
                         isLower ? height : kLength - height);
          });
      EXPECT_EQ(krMeshSlicingUtilIf::CheckFloorIsRotational({floor}, {}, {0, 0, 1}), eccentricity == 0);
    }
  }
}

TEST(MeshGapSlicerByPlane, KeepsThePiecesOfALineTogether) {
  krMeshGapSlicerByPlaneIf slicer;
  slicer.SetMesh(*GetTorus());
  slicer.SetPlaneCount(3);
  slicer.SetPlaneDistance(4);
  // The flat result has a list of lines per plane. The nested one further down has a list of
  // pieces for each line of a plane, which keeps pieces cut from the same line together.
  std::vector<krMeshGapSlicerByPlaneIf::Polylines> flat;
  slicer.SliceMesh(flat);
  ASSERT_EQ(flat.size(), 3u);
  EXPECT_EQ(flat[1].size(), 2u);

  // A plane through the axis direction meets two rings; half of each is discarded.
  slicer.SetPlaneNormal({0, 3, 0});
  slicer.SetPlaneCount(1);
  slicer.SetDiscardPlaneNormal({0, 0, 1});
  std::vector<std::vector<krMeshGapSlicerByPlaneIf::Polylines>> nested;
  slicer.SliceMesh(nested);
  ASSERT_EQ(nested.size(), 1u);
  ASSERT_EQ(nested[0].size(), 2u);
  for (const auto& pieces : nested[0]) {
    ASSERT_EQ(pieces.size(), 1u);
    // Each ring is a circle of radius 15, of which the half below z = 0 stays: 15π, about 47.1. It
    // has to come as one piece, even if the ring happens to begin within that half.
    EXPECT_NEAR(pieces[0].GetLength(), 15 * kPi, 0.05);
    for (const Point& point : pieces[0].GetPoints()) EXPECT_LT(point.z, 1e-9);
  }
}

// Unlike the area of slices, this one is positive for lines that run counter-clockwise. It is the
// area just for closed lines, since the way from the last point back to the first isn't added.
double GetArea(const cadcam::kr3dPolyLine<double>& line) {
  double area = 0;
  const auto& points = line.GetPoints();
  for (size_t i = 1; i < points.size(); ++i) area += points[i - 1].Cross(points[i]).z / 2;
  return area;
}

TEST(MeshGapSlicerByPlane, DamagedMeshesGiveWhatCleanOnesGive) {
  // One in eight of its patches looks the other way, and there are gaps between them.
  Mesh patches(measures::krUnitsFactory::Metric);
  // The torus lives as long as the program, so the reference stays valid after the returned
  // pointer is gone. The const view picks the accessors that can't change the shared mesh.
  const auto& torus = std::as_const(*GetTorus());
  for (size_t patch = 0; patch < 8; ++patch) {
    const size_t size = torus.GetNumberOfTriangles() / 8;
    std::vector<cadcam::krTTriangle<double>> triangles(torus.GetTriangles().begin() + patch * size,
                                                       torus.GetTriangles().begin() + (patch + 1) * size);
    // Swapping two corners turns the triangles over without moving them.
    if (patch == 3) {
      for (auto& triangle : triangles) std::swap(triangle.vertices[0], triangle.vertices[1]);
    }
    std::vector<Point> points = torus.GetPoints();
    // Patches with neighbouring numbers are 0.01 apart, the first and last 0.07. Both are well
    // below the gap tolerance of 0.5 that this case sets.
    for (Point& point : points) point.x += 0.01 * static_cast<double>(patch);
    patches.Append(Mesh(std::move(points), std::move(triangles), torus.GetUnits()));
  }
  const struct {
    const char* name;
    Mesh mesh;
    double gap;
  } cases[] = {{"clean", torus, 0},
               {"single triangles, some repeated and some turned", cadcam::test::Damage(torus), 0},
               {"triangles that were rounded one by one", cadcam::test::RoundApart(torus, 1e-5), 0},
               {"patches apart", patches, 0.5}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    krMeshGapSlicerByPlaneIf slicer;
    slicer.SetMesh(row.mesh);
    slicer.SetFirstPlanePoint({0, 0, 5});
    slicer.SetFixGaps(row.gap > 0);
    slicer.SetGapTolerance(row.gap);
    std::vector<krMeshGapSlicerByPlaneIf::Polylines> sections;
    slicer.SliceMesh(sections);
    ASSERT_EQ(sections[0].size(), 2u);
    double areas[] = {GetArea(sections[0][0]), GetArea(sections[0][1])};
    if (areas[0] > areas[1]) std::swap(areas[0], areas[1]);
    const double width = std::sqrt(15 * 15 - 5 * 5);
    // At a height of 5 the inner circle has a radius of 25.86 and runs clockwise, which gives
    // about -2101; the outer one has 54.14 and gives about 9209. The signs show that the lines
    // have one direction throughout, although some triangles look the wrong way.
    EXPECT_NEAR(areas[0], -kPi * std::pow(40 - width, 2), 10);
    EXPECT_NEAR(areas[1], kPi * std::pow(40 + width, 2), 10);
    for (const auto& line : sections[0]) EXPECT_TRUE(line.IsClosed());
  }
}

// The scratch folder gives the tests Path, Stored and Store, to name, read and write their files.
class MeshSlicerFiles : public testing::Test, protected ScratchFolder {};

TEST_F(MeshSlicerFiles, GiveBackSlicersAndResults) {
  krMeshSlicerByPlaneIf plane = MakePlaneSlicer(), readPlane;
  plane.SetUseExtendedSlicingParameters(true);
  plane.SetVMax(7);
  EXPECT_TRUE(plane.GetMeshesChangedFlag());
  // The second outline is empty on purpose: it has to come back as an empty one and not vanish.
  const Slices slices = {{{{1, 2, 3}, {4, 5, 6}}, {{7, 8, 9}, {0, 0, 1}}}, {}};
  Slices readSlices;
  plane.SerializeBinary(Path("plane"), slices, true);
  readPlane.DeserializeBinary(Path("plane"), readSlices);
  EXPECT_TRUE(readPlane == plane);
  EXPECT_EQ(readSlices, slices);
  // Proves that the comparison looks at this setting. Otherwise the equality above would say
  // little.
  readPlane.SetVMax(8);
  EXPECT_FALSE(readPlane == plane);
  // Without the flag the meshes aren't written, which keeps the file small. The slicer had walls
  // from the file before; that it can't slice now shows that reading replaces them.
  plane.SerializeBinary(Path("small"), false);
  EXPECT_LT(Stored("small").size(), 2000u);
  readPlane.DeserializeBinary(Path("small"));
  EXPECT_FALSE(readPlane.SliceMesh(readSlices));

  krMeshSlicerByRotationAxisIf axis, readAxis;
  axis.SetFloor({MakeFloor()});
  axis.SetReverseFloor(true);
  axis.SerializeBinary(Path("axis"), true);
  readAxis.DeserializeBinary(Path("axis"));
  EXPECT_TRUE(readAxis == axis);
  // Another slicer's file, and one that ends early.
  EXPECT_THROW(readAxis.DeserializeBinary(Path("plane")), misc::krException);
  Store("short", Stored("axis").substr(0, 1000));
  EXPECT_THROW(readAxis.DeserializeBinary(Path("short")), misc::krException);
  // Neither failed attempt may have changed the slicer: reading has to succeed as a whole before
  // anything is taken over.
  EXPECT_TRUE(readAxis == axis);

  krMeshGapSlicerByPlaneIf gap, readGap;
  std::vector<krMeshGapSlicerByPlaneIf::Polylines> sections, readSections;
  gap.SetMesh(*GetTorus());
  gap.SetGapTolerance(3);
  gap.SliceMesh(sections);
  gap.SerializeBinary(Path("gap"), sections, true);
  readGap.DeserializeBinary(Path("gap"), readSections);
  EXPECT_TRUE(readGap == gap);
  ASSERT_EQ(readSections.size(), 1u);
  EXPECT_EQ(readSections[0][1].GetPoints(), sections[0][1].GetPoints());
}

// The window bits choose the format zlib expects: 15 for a zlib stream, and 16 more, so 31, for
// gzip. Everything is unpacked in one call, so a text that doesn't fit into the buffer of 1 MiB
// fails the check for the end of the stream.
std::string Inflate(const std::string& data, int windowBits) {
  z_stream state{};
  inflateInit2(&state, windowBits);
  std::string text(1 << 20, '\0');
  state.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data.data()));
  state.avail_in = static_cast<uInt>(data.size());
  state.next_out = reinterpret_cast<Bytef*>(text.data());
  state.avail_out = static_cast<uInt>(text.size());
  EXPECT_EQ(inflate(&state, Z_FINISH), Z_STREAM_END);
  text.resize(state.total_out);
  inflateEnd(&state);
  return text;
}

// The last argument is a set of flags: 1 packs the text as zlib, 2 as gzip, 3 does both with gzip
// outermost, and 8 leaves out the meshes. The tool goes to a file of its own next to the dump, so
// the dump names it; the & in that name must be escaped for XML.
TEST_F(MeshSlicerFiles, DumpsAreReadable) {
  krMeshSlicerByPlaneIf slicer = MakePlaneSlicer();
  slicer.SetWalls({misc::MakeAutoPointer<Mesh>(std::vector<Point>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}},
                                               std::vector<cadcam::krTTriangle<double>>{{0, 1, 2, {0, 0, 1}}},
                                               measures::krUnitsFactory::Inch)});
  const Slices slices = {{{{1, 2, 3}, {0, 0, 1}}}};
  EXPECT_TRUE(slicer.Serialize(Path("a&b.xml"), slices, 0));
  const std::string text = Stored("a&b.xml");
  EXPECT_TRUE(
      text.starts_with("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n<krMeshSlicingDump version=\"0\">\n"
                       "<slice by=\"plane\">\n<tool binfile=\"a&amp;b_tool.bin\" />\n"
                       "<upperclip double=\"0.000000\" />\n<tolerance double=\"0.010000\" />\n"));
  EXPECT_NE(text.find("<mesh units=\"inch\">\n<![CDATA[\nsolid"), std::string::npos);
  EXPECT_TRUE(
      text.ends_with("<result>\n<part>\n<position ax=\"1.000000\" ay=\"2.000000\" az=\"3.000000\" "
                     "tx=\"0.000000\" ty=\"0.000000\" tz=\"1.000000\" />\n</part>\n</result>\n"
                     "</krMeshSlicingDump>\n"));
  EXPECT_TRUE(Stored("a&b_tool.bin").starts_with("KRTL"));

  slicer.Serialize(Path("a&b.xml"), slices, 1);
  EXPECT_EQ(Inflate(Stored("a&b.xml"), 15), text);
  slicer.Serialize(Path("a&b.xml"), slices, 2);
  EXPECT_EQ(Inflate(Stored("a&b.xml"), 31), text);
  slicer.Serialize(Path("a&b.xml"), slices, 3);
  EXPECT_EQ(Inflate(Inflate(Stored("a&b.xml"), 31), 15), text);
  // Without slices there is no result part either, so the slice is directly followed by the end of
  // the dump.
  slicer.Serialize(Path("a&b.xml"), 8);
  EXPECT_NE(Stored("a&b.xml").find("<walls>\n<omitted />\n</walls>\n</slice>\n</krMesh"), std::string::npos);

  // Serializing needs a tool. The error must come before the old dump is touched, so that it
  // survives a failed attempt.
  slicer.SetTool({});
  const std::string old = Stored("a&b.xml");
  EXPECT_THROW(slicer.Serialize(Path("a&b.xml"), 0), misc::krException);
  EXPECT_EQ(Stored("a&b.xml"), old);
}

TEST(MeshDecimator, StaysWithinTheTolerance) {
  using Mode = krMeshDecimatorIf::MeshDecimationMode;
  for (const Mode mode : {Mode::Old, Mode::Careful, Mode::Fast}) {
    Mesh mesh = cadcam::test::MakeTorus(120, 60, 40, 15);
    krMeshDecimatorIf::Decimate(mesh, 0.1, mode);
    EXPECT_LT(mesh.GetNumberOfTriangles(), 12000u);
    // A lower limit as well, since a mesh thinned far too much could still be closed.
    EXPECT_GT(mesh.GetNumberOfTriangles(), 500u);
    EXPECT_TRUE(cadcam::test::Measure(mesh).closed);
    for (const auto& triangle : std::as_const(mesh).GetTriangles()) {
      Point middle;
      for (const uint32_t i : triangle.vertices) {
        const Point& point = std::as_const(mesh).GetPoints()[i];
        middle += point * (1.0 / 3);
        // Corners have to lie on the torus to within rounding, so the points that remain may not
        // be moved off its surface. Just the triangles between them may deviate, which the middles
        // below measure: 0.1 of tolerance, 0.02 of bulge and a little room.
        EXPECT_NEAR(std::hypot(std::hypot(point.x, point.y) - 40, point.z), 15, 1e-12);
      }
      // The torus itself bulges by 0.02 over its triangles.
      EXPECT_NEAR(std::hypot(std::hypot(middle.x, middle.y) - 40, middle.z), 15, 0.13);
    }
  }
}

// Goes through all triangles without a search tree: slow, but simple enough to check the decimator
// against.
double GetDistance(const Mesh& mesh, const Point& p) {
  double nearest = 1e308;
  for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
    const cadcam::krTriangleCorners corners{mesh.GetTrianglePoint(i, 0), mesh.GetTrianglePoint(i, 1),
                                            mesh.GetTrianglePoint(i, 2)};
    nearest = std::min(nearest, Distance(p, ClosestPointOnTriangle3d(corners, p)));
  }
  return nearest;
}

TEST(MeshDecimator, BothSurfacesStayWithinTheTolerance) {
  using Mode = krMeshDecimatorIf::MeshDecimationMode;
  // The wire's tube has a radius of 0.1, as much as the tolerance. Nearness alone would let it
  // collapse to a line, yet it has to stay closed.
  const Mesh torus = cadcam::test::MakeTorus(60, 30), wire = cadcam::test::MakeTorus(100, 4, 10, 0.1);
  // At a distance of a million, coordinates have far fewer digits left for details, which tests
  // how the decimator copes with rounding.
  Mesh far = torus;
  far.ChangePoints([](auto& points) {
    for (Point& point : points) point += Point(1e6, 0, 0);
  });
  Mesh blade = cadcam::test::MakeTorus(10, 3);  // flat, and turning on its way round
  blade.ChangePoints([](auto& points) {
    for (Point& p : points) {
      const double angle = std::atan2(p.y, p.x), out = std::hypot(p.x, p.y) - 10, up = 0.02 * p.z;
      // Squeezes the cross-section to a fiftieth of its height and turns it by the angle round the
      // axis. After one round it has made a full turn, so its ends meet again.
      const double radius = 10 + out * std::cos(angle) - up * std::sin(angle);
      p = {radius * std::cos(angle), radius * std::sin(angle), out * std::sin(angle) + up * std::cos(angle)};
    }
  });
  const struct {
    // Clean is a reference to one of the meshes above, but source is a mesh of its own, since the
    // & belongs to the first name alone. That is why temporary damaged meshes may be given for it,
    // but not for clean.
    const Mesh &clean, source;
    double tolerance;
    Mode mode;
  } cases[] = {{torus, torus, 0.1, Mode::Careful},
               {torus, cadcam::test::Damage(torus), 0.1, Mode::Careful},
               {torus, cadcam::test::RoundApart(torus, 1e-6), 0.1, Mode::Careful},
               {far, far, 0.1, Mode::Careful},
               {blade, blade, 0.12, Mode::Careful},
               {wire, wire, 0.1, Mode::Careful},
               {wire, wire, 0.1, Mode::Fast}};
  for (const auto& row : cases) {
    Mesh mesh = row.source;
    krMeshDecimatorIf::Decimate(mesh, row.tolerance, row.mode);
    EXPECT_TRUE(cadcam::test::Measure(mesh).closed);
    // The blade is so coarse that little can be removed, so it needn't shrink.
    if (row.clean.GetNumberOfTriangles() > 100) {
      EXPECT_LT(mesh.GetNumberOfTriangles(), 0.7 * static_cast<double>(row.clean.GetNumberOfTriangles()));
    }
    const Mesh* meshes[] = {&row.clean, &mesh};
    // Measures both ways, from the clean mesh to the result and back. One way alone would miss a
    // part that was lost or one that was added. The middles of the triangles and of their edges
    // are sampled, where a flat triangle strays more than at its corners.
    for (int side = 0; side < 2; ++side) {
      const Mesh& from = *meshes[side];
      for (size_t i = 0; i < from.GetNumberOfTriangles(); ++i) {
        const Point a = from.GetTrianglePoint(i, 0), b = from.GetTrianglePoint(i, 1),
                    c = from.GetTrianglePoint(i, 2);
        for (const Point& p : {(a + b + c) / 3, (a + b) / 2, (b + c) / 2, (c + a) / 2})
          EXPECT_LE(GetDistance(*meshes[1 - side], p), row.tolerance);
      }
    }
  }
}

TEST(MeshDecimator, BordersKeepTheirShape) {
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (uint32_t i = 0; i <= 20; ++i) {
    for (uint32_t k = 0; k <= 20; ++k) {
      points.emplace_back(i, k, 0);
      // Points are numbered 21 * i + k. The last row and column add points but no cells, as a cell
      // reaches to the next row and column.
      if (i == 20 || k == 20) continue;
      const uint32_t a = 21 * i + k;
      triangles.push_back({a, a + 21, a + 22});
      triangles.push_back({a, a + 22, a + 1});
    }
  }
  using Mode = krMeshDecimatorIf::MeshDecimationMode;
  for (const Mode mode : {Mode::Old, Mode::Careful, Mode::Fast}) {
    Mesh sheet(Mesh::Points(points), Mesh::Triangles(triangles), measures::krUnitsFactory::Metric);
    krMeshDecimatorIf::Decimate(sheet, 0.02, mode);
    // The sheet is flat, so its inside can be thinned freely and just a border cut short or pushed
    // out would change the area of 20 * 20. The limit of 120 compares with 800 triangles at the
    // start.
    EXPECT_NEAR(cadcam::test::Measure(sheet).area, 400, 1e-9);
    EXPECT_LT(sheet.GetNumberOfTriangles(), 120u);
  }
}

// Between its corners all points of a cube cost the same. If it's turned, rounding scatters them.
TEST(MeshDecimator, FacesAlongTheAxesTakeNoLonger) {
  constexpr uint32_t kSteps = 24;
  std::vector<Point> points;
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (int face = 0; face < 6; ++face) {
    const auto first = static_cast<uint32_t>(points.size());
    for (uint32_t i = 0; i <= kSteps; ++i) {
      for (uint32_t k = 0; k <= kSteps; ++k) {
        Point& point = points.emplace_back();
        // Half the number of the face picks the axis it is square to, the remainder its side. The
        // other two axes swap places between opposite sides, so that one order of corners makes
        // both look outwards. Each face has its own points, so the edges of the cube have to be
        // joined by the decimator.
        point[face / 2] = face % 2 ? 10 : 0;
        point[(face / 2 + 1 + face % 2) % 3] = 10.0 * i / kSteps;
        point[(face / 2 + 2 - face % 2) % 3] = 10.0 * k / kSteps;
        if (i == kSteps || k == kSteps) continue;
        const uint32_t a = first + (kSteps + 1) * i + k, b = a + kSteps + 1;
        triangles.emplace_back(a, b + 1, b);
        triangles.emplace_back(a, a + 1, b + 1);
      }
    }
  }
  const Mesh cube(std::move(points), std::move(triangles), measures::krUnitsFactory::Metric);
  // Place 0 is for the cube along the axes and place 1 for the turned one. Each is timed twice and
  // the shorter time counts, which evens out disturbances.
  double times[] = {1e308, 1e308};
  for (int i = 0; i < 4; ++i) {
    Mesh mesh = cube;
    if (i % 2) {
      mesh.ChangePoints([](auto& all) {
        for (Point& p : all)
          p = {0.8 * p.x - 0.6 * p.y, 0.48 * p.x + 0.64 * p.y - 0.6 * p.z,
               0.36 * p.x + 0.48 * p.y + 0.8 * p.z};
      });
    }
    const std::clock_t start = std::clock();
    krMeshDecimatorIf::Decimate(mesh, 0.01, krMeshDecimatorIf::MeshDecimationMode::Careful);
    times[i % 2] = std::min(times[i % 2], static_cast<double>(std::clock() - start));
    // Two triangles per face are the least a cube can have, so both runs have to do the whole work
    // and their times can be compared.
    EXPECT_EQ(mesh.GetNumberOfTriangles(), 12u);
  }
  EXPECT_LT(times[0], 6 * times[1]);
}

}  // namespace
