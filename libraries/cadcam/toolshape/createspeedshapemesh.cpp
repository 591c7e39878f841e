#include "cadcam/toolshape/createspeedshapemesh.h"

#include <algorithm>
#include <cmath>

#include "cadcam/mesh/krtrianglecollector.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using Shape = krSpeedShapeTool::Shape;
using Point = krTPoint3d<double>;
using mathdef::kDegToRad, mathdef::kPi;
constexpr auto kMetric = measures::krUnitsFactory::Metric;

void Shrink(Shape& shape, double offset) {
  const auto shrink = [](double& length, double by, double smallest) {
    length = length - smallest > by ? length - by : std::min(length, smallest);
  };
  shrink(shape.width, 2 * offset, 0.1);
  shrink(shape.conicLength, 2 * offset, 0.1);
  shrink(shape.depth, 2 * offset, 0.1);
  shrink(shape.cornerRadius, offset, 0);
  shrink(shape.arcRadius, offset, 0.5);
}

double GetTopRadius(const Shape& shape) {
  return shape.width / 2 + shape.conicLength * std::tan(shape.conicAngle * kDegToRad);
}

// The body ends where it has become as narrow as it can: without a flat bottom, or else without a top.
double GetDepth(const Shape& shape) {
  const double flat = shape.width / 2 - shape.cornerRadius, radius = shape.arcRadius;
  const double inward = std::min(radius, flat > 1e-6 ? flat : GetTopRadius(shape));
  return std::min(shape.depth, std::sqrt(std::max(0.0, inward * (2 * radius - inward))));
}

// One cross-section at a place behind the front: from the middle of its top down the negative side in y, and
// up the other. All have the same number of points.
std::vector<Point> MakeSlice(const Shape& shape, double behind) {
  const double cone = shape.conicAngle * kDegToRad, radius = shape.cornerRadius, top = shape.conicLength;
  const double rise = behind * std::tan(shape.rampAngle * kDegToRad);
  const double narrowing =
      shape.arcRadius - std::sqrt(std::max(0.0, (shape.arcRadius - behind) * (shape.arcRadius + behind)));
  const double topWidth = GetTopRadius(shape) - narrowing;
  const double flat = shape.width / 2 - radius - narrowing + rise * std::tan(cone), centre = radius + rise;
  const double arc = kPi / 2 - cone;
  // Some 0.05 long. A corner smaller than that still is as high and as wide as its radius.
  const int steps = std::max(1, static_cast<int>(arc * radius / 0.05 + 0.5));

  // Where the two sides would pass each other they end in the middle, on the corner or on the flank.
  const double endWidth = flat + radius * std::sin(arc), endHeight = centre - radius * std::cos(arc);
  const double meeting = endWidth > 0 ? centre - std::sqrt(std::max(0.0, (radius - flat) * (radius + flat)))
                         : topWidth > endWidth ? std::lerp(endHeight, top, -endWidth / (topWidth - endWidth))
                                               : endHeight;
  std::vector<Point> side{{-behind, topWidth, top}};
  for (int i = steps; i >= 0; --i) {
    const double angle = i * arc / steps;
    const double width = flat + radius * std::sin(angle);
    side.push_back(width > 0 ? Point(-behind, width, centre - radius * std::cos(angle))
                             : Point(-behind, 0, meeting));
  }
  std::vector<Point> slice{{-behind, 0, top}};
  for (const Point& p : side) slice.push_back({p.x, -p.y, p.z});
  slice.insert(slice.end(), side.rbegin(), side.rend());
  return slice;
}

// In millimetres, as all lengths above are meant.
krTMesh<double> CreateMetricMesh(Shape shape, double offset) {
  if (offset != 0) Shrink(shape, offset);
  const double depth = GetDepth(shape);
  const int count = static_cast<int>(std::max(depth, 10.0));
  krTriangleCollector<double> triangles(1e-12);
  const Point shift(-offset, 0, offset);
  const auto add = [&](const Point& a, const Point& b, const Point& c) {
    triangles.AddTriangle(a + shift, b + shift, c + shift);
  };
  const auto front = MakeSlice(shape, 0);
  for (size_t j = 1; j + 1 < front.size(); ++j) add(front[0], front[j], front[j + 1]);
  auto slice = front;
  for (int i = 1; i <= count; ++i) {
    const auto next = MakeSlice(shape, i * depth / count);
    for (size_t j = 0; j < slice.size(); ++j) {
      const size_t k = (j + 1) % slice.size();
      add(slice[j], next[j], slice[k]);
      add(next[j], next[k], slice[k]);
    }
    slice = next;
  }
  for (size_t j = 1; j + 1 < slice.size(); ++j) add(slice[0], slice[j + 1], slice[j]);
  krTMesh<double> mesh(kMetric);
  mesh.Assign(triangles);
  return mesh;
}

}  // namespace

krTMesh<double> CreateSpeedShapeMesh(const Shape& shape, double offset,
                                     measures::krUnitsFactory::Units units) {
  krSpeedShapeTool tool(krHolderDefinition{units}, krArborDefinition{units}, shape, units);
  tool.ChangeUnits(kMetric);
  krTMesh<double> mesh =
      CreateMetricMesh(tool.GetShape(), offset * measures::krUnitsFactory::GetScaleFactor(units, kMetric));
  mesh.ChangeUnits(units);
  return mesh;
}

}  // namespace cadcam
