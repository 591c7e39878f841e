/*
 * Checks how a plane layer turns u and v into points and frames, and how far they range over a
 * bounding box. Both axes come from the normal and the reference: u follows the reference within
 * the plane, and v is the normal crossed with u. The last test checks that the key changes with
 * the geometry but not with the lengths of the vectors.
 */
#include "engine/slicer/krplanelayerdefinition.h"

#include <gtest/gtest.h>

namespace {

using RotConfSpace::krPlaneLayerDefinition;
using Point = krPlaneLayerDefinition::Point;

const cadcam::kr3dBoundingBox<double> kBounds({-1, -2, -3}, {4, 5, 6});

// The constructor writes the normalized tool axis back into its argument, so this takes a copy. A
// zero axis stands for the normal.
krPlaneLayerDefinition MakeLayer(const Point& normal, const Point& reference, Point toolAxis = {},
                                 const Point& origin = {1, 1, 1}) {
  return krPlaneLayerDefinition(kBounds, origin, normal, reference, toolAxis);
}

void ExpectNear(const Point& a, const Point& b) {
  EXPECT_LT(Distance(a, b), 1e-12) << a.x << a.y << a.z;
}

TEST(krPlaneLayerDefinition, AxesAndRanges) {
  Point toolAxis(0, 0, -2);
  // The reference loses its part along the normal, so (5, 1, 0) gives u = (1, 0, 0), and v becomes
  // (0, 0, -1).
  const krPlaneLayerDefinition layer(kBounds, {1, 1, 1}, {0, 3, 0}, {5, 1, 0}, toolAxis);
  EXPECT_EQ(toolAxis, Point(0, 0, -1));
  ExpectNear(layer.GetPoint(0, 0), {1, 1, 1});
  ExpectNear(layer.GetPoint(1, 0), {2, 1, 1});
  ExpectNear(layer.GetPoint(0, 1), {1, 1, 0});
  EXPECT_EQ(layer.GetFrame(2, 3).GetOrigin(), layer.GetPoint(2, 3));
  EXPECT_EQ(layer.GetFrame(2, 3).GetMainAxis(), toolAxis);
  // With the origin at (1, 1, 1), u is x - 1 and v is 1 - z. So x from -1 to 4 gives -2 to 3, and
  // z from -3 to 6 gives -5 to 4.
  EXPECT_DOUBLE_EQ(layer.GetUMin(), -2);
  EXPECT_DOUBLE_EQ(layer.GetUMax(), 3);
  EXPECT_DOUBLE_EQ(layer.GetVMin(), -5);
  EXPECT_DOUBLE_EQ(layer.GetVMax(), 4);
  EXPECT_EQ(layer.GetUDistance(3, 1, 7), 2);
}

// A reference along the normal says nothing about the plane's axes.
TEST(krPlaneLayerDefinition, AxesArePerpendicularForAnyReference) {
  const Point normals[] = {{1, 0, 0}, {0, 0, -5}, {1, 2, 3}, {1, 3.141592653589793, 9.869604401089358}};
  for (const Point& normal : normals)
    for (const Point& reference : {normal, -2.0 * normal, Point(), Point(1, 1, 0)}) {
      const krPlaneLayerDefinition layer = MakeLayer(normal, reference);
      const Point u = layer.GetPoint(1, 0) - layer.GetPoint(0, 0),
                  v = layer.GetPoint(0, 1) - layer.GetPoint(0, 0);
      // This fixes the handedness too, which swapped axes would break.
      ExpectNear(u.Cross(v), normal.Normalized());
      EXPECT_NEAR(u.Length(), 1, 1e-12);
      ExpectNear(layer.GetFrame(0, 0).GetMainAxis(), normal.Normalized());
    }
  EXPECT_THROW(MakeLayer({}, {1, 0, 0}), krcadcamException);
}

TEST(krPlaneLayerDefinition, KeyTellsLayersApart) {
  const misc::krstring key = MakeLayer({0, 0, 1}, {1, 0, 0}).GetKey();
  EXPECT_EQ(ToNarrowString(key).size(), 40);
  EXPECT_EQ(MakeLayer({0, 0, 2}, {3, 0, 0}).GetKey(), key);
  EXPECT_NE(MakeLayer({0, 0, 1}, {0, 1, 0}).GetKey(), key);
  EXPECT_NE(MakeLayer({0, 0, 1}, {1, 0, 0}, {1, 0, 0}).GetKey(), key);
  EXPECT_NE(MakeLayer({0, 0, 1}, {1, 0, 0}, {}, {1, 1, 1.0000001}).GetKey(), key);
}

}  // namespace
