// What a host's own bugs hand in to planar geometry ends in an error, or in any answer at all.
#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/contours/resamplepolyline.h"
#include "cadcam/contours/tests/contourtext.h"
#include "cadcam/intersect/krcontourinclusion.h"
#include "cadcam/measure/kr2dpolylinereduction.h"
#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/planar/kr2dpolygonboolean.h"
#include "cadcam/planar/krsplitgeometries.h"
#include "cadcam/shapes/convexhulltriangles.h"
#include "cadcam/shapes/triangulateregion.h"
#include "misc/tests/wrongcalls.h"

namespace cadcam {
namespace {

// The calls run with values that break the preconditions of geometry functions. Their results are
// dropped, since what matters is how each call ends.
TEST(WrongPlanarInput, EndsInAnAnswerOrAnError) {
  // Every ordered comparison with this value is false, so a range check written the wrong way
  // round would let it through.
  const double none = std::nan("");
  // The full circle serves as both operands of the union, so the two boundaries coincide all
  // along.
  const std::vector<kr2dContour<double>> disc{Chain(kr2dArc<double>({0, 0}, 5, 0, 360))};
  // The first point of the broken polyline is finite, so looking at the start alone wouldn't
  // reveal the bad one.
  const kr2dPolyLine<double> square{{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}},
      broken{{0, 0}, {none, none}, {1, 1}, {0, 1}};
  // Indices of 700,000,000 lie far beyond lists of two or five entries, and -1 as size_t is the
  // largest count there is. Used unchecked, they would lead to reads outside the lists or to a
  // huge allocation.
  ExpectErrorsOrAnswers({
      {"common arcs without a tolerance",
       [&] { kr2dPolygonBoolean::Run(disc, disc, kr2dPolygonBoolean::Operation::Union, 0); },
       "tolerance is too small"},
      {"farthest of points that are no numbers", [&] { GetMaxPointDistance(square, broken); }, "not finite"},
      {"simplified without a tolerance",
       [&] { kr2dPolyLineUtils::Simplify({{none, 0}, {none, 1}, {none, 2}, {none, 3}}, none); }, ""},
      {"cut at a point that is no number",
       [&] { krSplitGeometries::SplitGeometries({kr2dLine<double>({none, 0}, {1, 0})}, 1e-6); }, "KR_ASSERT"},
      {"-1 points", [] { ResamplePolyLine({{0, 0, 0}, {1, 0, 0}}, static_cast<size_t>(-1)); }, "KR_ASSERT"},
      {"too few inclusion numbers", [&] { kr2dContourUtils::GetOuterPolyLines({square, square}, {0}); },
       "Index out of bounds"},
      {"parent of another list", [] { kr2dContourUtils::CalculateDepths({0, 700'000'000}); },
       "Index out of bounds"},
      {"corner of another list", [&] { TriangulateRegion(square.GetPoints(), {{0, 1, 700'000'000}}); },
       "Index out of bounds"},
      {"hull of numbers a hundred orders apart",
       [] {
         std::vector<krTPoint3d<double>> triangles;
         // Next to 1, an offset of 1e-100 is lost in a sum of doubles, and products of several
         // such offsets can underflow to zero, so tests for the side of a plane may see flat
         // triangles.
         ConvexHullTriangles<double>(
             {{0, 0, 0}, {1, 1e-100, 0}, {1e-100, 1, 1e-90}, {0, 1e-95, 1}, {1, 1, 1}}, triangles, 0, true);
       },
       ""},
  });
}

}  // namespace
}  // namespace cadcam
