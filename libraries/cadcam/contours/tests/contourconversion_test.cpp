/*
 * Checks that nested contours are flattened into single elements and that boxes become polylines,
 * mostly by comparing the results as text.
 */
#include "cadcam/contours/contourconversion.h"

#include <gtest/gtest.h>

#include "cadcam/contours/tests/contourtext.h"

namespace {

using namespace cadcam;
using namespace cadcam::kr2dContourUtils;
using Point = krTPoint2d<double>;
using Line = kr2dLine<double>;
using Arc = kr2dArc<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;

TEST(ContourConversion, FlattensToCopies) {
  const Contour nested =
      Chain(Line({0, 0}, {1, 0}), Chain(Arc({1, 1}, 1, 270, 90), Chain(Line({2, 1}, {2, 2}))),
            PolyLine{{2, 2}, {3, 2}, {3, 3}, {0, 0}});
  Contour flat = Flatten(nested);
  EXPECT_EQ(ToText(flat), "0,0 - 1,0 (90) 2,1 - 2,2 - 3,2 - 3,3 - 0,0");
  // Reversing the result must leave the source alone, which shows that the two share no elements.
  flat.Reverse();
  EXPECT_EQ(nested.GetElements()[0]->GetEndPoint(), Point(1, 0));
  EXPECT_EQ(Flatten(kr2dPoint<double>(1, 2)).GetElements().size(), 1u);
  EXPECT_TRUE(Flatten(Contour()).GetElements().empty());

  ExtractGeometries(nested)[0]->Reverse();
  EXPECT_EQ(nested.GetElements()[0]->GetEndPoint(), Point(1, 0));
}

TEST(ContourConversion, OfBoxes) {
  EXPECT_EQ(ToText(Contour(kr2dPolyLineUtils::CreateFromBoundingBox({{0, 0}, {2, 1}}))),
            "0,0 - 0,1 - 2,1 - 2,0 - 0,0");
  // A default box gives no points rather than a rectangle of no size.
  EXPECT_EQ(ToText(Contour(kr2dPolyLineUtils::CreateFromBoundingBox({}))), "");
}

}  // namespace
