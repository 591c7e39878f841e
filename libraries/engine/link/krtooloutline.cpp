/*
 * Takes a tool's profile contour apart into points of radius and height, once, in the constructor;
 * the queries afterwards only read that chain. They rely on heights that don't fall from one point
 * to the next, which the constructor enforces.
 */
#include "engine/link/krtooloutline.h"

#include <algorithm>

#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"
#include "params/krtpengineex.h"

krToolOutline::krToolOutline(const C5AxisTool& tool)
    : toolRadius_(tool.GetDiameter() / 2),
      cornerRadius_(tool.GetCornerRadius()),
      fluteLength_(tool.GetTool()->GetFluteLength()) {
  const auto profile = cadcam::krToolProfileContourExtractor::GetContour(*tool.GetTool(), cadcam::AllParts);
  if (!profile) throw krTpengineEx(0, L"Only tools that turn have an outline");
  constexpr double kFineness = 0.002;  // of the tool's radius
  const auto polyline =
      cadcam::kr2dGeometryPolygonizer<double>::Polygonize(*profile, kFineness * toolRadius_);
  // GetLength() is the height of the point stored last, or 0 at first, so a dip in the profile is
  // lifted to it: heights 0, 5, 4.9 become 0, 5, 5.
  for (const auto& p : polyline.GetPoints()) points_.emplace_back(p.x, std::max(p.y, GetLength()));
  // The face at the upper end leads back to the axis.
  while (points_.size() > 2 && points_[points_.size() - 2].y >= GetLength()) points_.pop_back();
}

double krToolOutline::GetRadius(double height) const {
  if (points_.size() < 2 || height < 0 || height > GetLength()) return -1;
  size_t i = points_.size() - 2;  // most of a tool is one long piece at its upper end
  while (i > 0 && points_[i].y > height) --i;
  const auto &low = points_[i], &high = points_[i + 1];
  const double rise = high.y - low.y;
  // For points (3, 0), (5, 10), (8, 10), (8, 50), height 5 gives 4, and height 10 gives 8 because
  // the search from above stops at the upper point of the step.
  return rise > 0 ? low.x + (high.x - low.x) * (height - low.y) / rise : high.x;
}

double krToolOutline::GetWidestRadius(double length) const {
  // Between two points the radius is linear, so the points and the radius at the length itself are
  // enough. The -1 for heights off the tool becomes 0.
  double widest = std::max(0.0, GetRadius(length));
  for (const auto& p : points_) {
    if (p.y <= length) widest = std::max(widest, p.x);
  }
  return widest;
}
