// Regions are worked on again and again: ring after ring of a pocket, rests of one tool for the next, cells
// and slots that are united and then offset.
#include <gtest/gtest.h>

#include <cmath>

#include "cadcam/measure/krplanarmeasures.h"
#include "cadcam/offset/kr2dcontouroffsetter.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using kr2dContourOffsetter::Offset;
using mathdef::kPi;
using Point = krTPoint2d<double>;
using PolyLine = kr2dPolyLine<double>;
using Contours = std::vector<kr2dContour<double>>;

size_t CountElements(const Contours& contours) {
  size_t count = 0;
  for (const auto& contour : contours) count += contour.GetElements().size();
  return count;
}
// Whatever the direction of outer boundaries.
double GetArea(const Contours& contours) {
  double area = 0;
  for (const auto& contour : contours) area += GetContourSignedArea(contour.GetElements());
  return std::abs(area);
}

TEST(RegionsAgain, RingsKeepTheirNumberOfElements) {
  for (const int count : {100, 1000, 4000}) {
    PolyLine circle;
    for (int i = 0; i < count; ++i) {
      circle.AddPoint(50 * std::cos(2 * kPi * i / count), 50 * std::sin(2 * kPi * i / count));
    }
    circle.Close();
    for (const double step : {1.0, -1.0}) {
      Contours ring{kr2dContour<double>(circle)};
      for (int i = 1; i <= 12; ++i) {
        ring = Offset(ring, step);
        EXPECT_LE(CountElements(ring), 2 * count + 4) << count << ' ' << step << ' ' << i;
      }
      EXPECT_NEAR(GetArea(ring) / (kPi * std::pow(50 + 12 * step, 2)), 1, 10.0 / count / count);
    }
  }
}

TEST(RegionsAgain, PolylineRingsKeepTheirNumberOfPoints) {
  const PolyLine corner{{0, 0}, {100, 0}, {100, 50}, {50, 50}, {50, 100}, {0, 100}, {0, 0}};
  std::vector<PolyLine> ring{corner};
  for (int i = 1; i <= 12; ++i) {
    ring = kr2dContourOffsetter::OffsetPolylinesToPolylines(ring, -1, 0.01);
    ASSERT_EQ(ring.size(), 1);
    EXPECT_LT(ring[0].GetPoints().size(), 150) << i;
  }
  // Five round corners and a sharp one, each ring within the tolerance.
  const double round = 5 * kPi / 4 * 144, length = 400 + 5 * kPi / 2 * 12;
  EXPECT_NEAR(ring[0].Area(), 7500 + 12 * 400 + round - 144, 12 * 0.01 * length);
}

}  // namespace
}  // namespace cadcam
