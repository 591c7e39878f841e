/*
 * Tests that polygons made from contours with arcs get their arcs back, with the original contours
 * as references. The shapes are polygonized with the same tolerance that RestoreArcs receives,
 * then turned, reversed or cut before they are restored. Elements, area and length of the result
 * are compared with the shape or with the changed polygon.
 */
#include "cadcam/contours/restorearcs.h"

#include <gtest/gtest.h>

#include <random>

#include "cadcam/geometry/kr2darc.h"
#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/measure/krplanarmeasures.h"

namespace cadcam {
namespace {

using kr2dContourUtils::RestoreArcs;
using misc::MakeAutoPointer;
using Point = krTPoint2d<double>;
using Contour = kr2dContour<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;

// Shared by polygonizing and restoring, so that the chords deviate from their arcs by no more than
// the restoring expects.
constexpr double kChordTolerance = 0.01;

// Runs counterclockwise: along the bottom, around (3, 0), back along the top and around (0, 0) to
// the start.
Contour MakeSlot() {
  Contour slot;
  slot.AddGeometry(MakeAutoPointer<Line>(Point(0, -1), Point(3, -1)));
  slot.AddGeometry(MakeAutoPointer<Arc>(Point(3, 0), 1.0, 270.0, 180.0));
  slot.AddGeometry(MakeAutoPointer<Line>(Point(3, 1), Point(0, 1)));
  slot.AddGeometry(MakeAutoPointer<Arc>(Point(0, 0), 1.0, 90.0, 180.0));
  return slot;
}
Contour MakeCircle(double sweep) {
  Contour circle;
  circle.AddGeometry(MakeAutoPointer<Arc>(Point(5, 5), 2.0, 30.0, sweep));
  return circle;
}
// A half disc: its straight side has both ends on the arc.
Contour MakeHalfDisc() {
  Contour disc;
  disc.AddGeometry(MakeAutoPointer<Arc>(Point(0, 0), 1.0, 0.0, 180.0));
  // The side is built from the ends of the contour while it holds only the arc, so it closes the
  // shape exactly.
  disc.AddGeometry(MakeAutoPointer<Line>(disc.GetEndPoint(), disc.GetStartPoint()));
  return disc;
}

// Whatever the direction and the starting point of the polygon, the shape comes back exactly.
TEST(RestoreArcs, BringsPolygonizedShapesBack) {
  for (const Contour& shape : {MakeSlot(), MakeCircle(360), MakeCircle(-360), MakeHalfDisc()}) {
    const auto polyline = kr2dGeometryPolygonizer<double>::Polygonize(shape, kChordTolerance);
    // The last point repeats the first, so it is no starting point of its own.
    for (size_t begin = 0; begin + 1 < polyline.GetPoints().size(); ++begin) {
      for (const bool isReversed : {false, true}) {
        kr2dPolyLine<double> turned = polyline;
        // The iterator has to come from the copy that is turned, not from polyline.
        turned.SetBegin(turned.GetPoints().begin() + static_cast<std::ptrdiff_t>(begin));
        if (isReversed) turned.Reverse();
        const Contour restored = RestoreArcs({Contour(turned)}, {shape}, kChordTolerance)[0];
        ASSERT_TRUE(restored.IsClosed());
        // A run of a single chord stays a line.
        EXPECT_NEAR(std::abs(GetContourSignedArea(restored.GetElements())),
                    std::abs(GetContourSignedArea(shape.GetElements())), 0.01);
        // A start within an arc or a side splits that element in two, which allows for one more.
        EXPECT_LE(restored.GetElements().size(), shape.GetElements().size() + 1);
      }
    }
  }
}

TEST(RestoreArcs, KeepsChordsThatCutAcrossAnArc) {
  const Contour circle = MakeCircle(360);
  kr2dPolyLine<double> polyline = kr2dGeometryPolygonizer<double>::Polygonize(circle, kChordTolerance);
  auto& points = polyline.GetPoints();
  // Removes points 5 to 11, so that one long chord leads from point 4 to the old point 12.
  points.erase(points.begin() + 5, points.begin() + 12);
  const double area = polyline.SignedArea();
  const Contour restored = RestoreArcs({Contour(polyline)}, {circle}, kChordTolerance)[0];
  // An arc, the long chord and another arc. The chord has both ends on the circle, but what lies
  // between them is too far from it.
  EXPECT_EQ(restored.GetElements().size(), 3u);
  // The area is compared with that of the cut polygon, not the circle, and with its sign, so the
  // direction has to be kept too.
  EXPECT_NEAR(GetContourSignedArea(restored.GetElements()), area, 0.1);
}

// Polygons of arcs that are metres away from the origin match them only within rounding.
TEST(RestoreArcs, WorksAnywhereInThePlane) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> coordinate(-20000, 20000), radius(0.1, 5000), angle(0, 360);
  for (int round = 0; round < 500; ++round) {
    Contour reference;
    reference.AddGeometry(MakeAutoPointer<Arc>(Point(coordinate(random), coordinate(random)), radius(random),
                                               angle(random), 2 * angle(random) - 360));
    const auto chords = kr2dGeometryPolygonizer<double>::Polygonize(reference, kChordTolerance);
    // Fewer than three points make at most a single chord, which would stay a line.
    if (chords.GetPoints().size() < 3) continue;
    const Contour restored = RestoreArcs({Contour(chords)}, {reference}, kChordTolerance)[0];
    ASSERT_EQ(restored.GetElements().size(), 1u) << round;
    EXPECT_NEAR(restored.GetLength(), reference.GetLength(), 1e-6);
  }
}

TEST(RestoreArcs, WithoutReferencesKeepsTheElements) {
  const Contour slot = MakeSlot();
  const Contour restored = RestoreArcs({slot}, {}, kChordTolerance)[0];
  EXPECT_EQ(restored.GetElements().size(), 4u);
  // The lengths are compared exactly, since the elements should come through without being
  // recalculated.
  EXPECT_EQ(restored.GetLength(), slot.GetLength());
}

}  // namespace
}  // namespace cadcam
