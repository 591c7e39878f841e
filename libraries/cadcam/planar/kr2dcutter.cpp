#include "cadcam/planar/kr2dcutter.h"

#include <algorithm>

#include "cadcam/contours/krgeometryevaluator.h"
#include "cadcam/contours/krgeometryutils.h"
#include "cadcam/contours/krintersection.h"
#include "cadcam/contours/krpolylineintersection.h"

namespace intersect {

using namespace cadcam;

std::vector<double> kr2dCutter::Cut(const kr2dGeometry<double>& geometry) const {
  const Arc* arc = krGeometryUtils::FindArc(geometry);
  const bool isOnBoundary =
      arc ? IsArcOnBoundary(*arc) : IsLineOnBoundary(Line(geometry.GetStartPoint(), geometry.GetEndPoint()));
  if (isOnBoundary) return {0, 1};
  std::vector<double> cuts{0, 1};
  GetSplitParameters(geometry, cuts);
  std::sort(cuts.begin(), cuts.end());
  cuts.erase(std::unique(cuts.begin(), cuts.end()), cuts.end());
  std::vector<double> outside;
  for (size_t i = 1; i < cuts.size(); ++i) {
    if (IsInside(krGeometryEvaluator::GetPointFromParameter(geometry, (cuts[i - 1] + cuts[i]) * 0.5))) {
      continue;
    }
    const bool continues = !outside.empty() && outside.back() == cuts[i - 1];
    if (continues) {
      outside.back() = cuts[i];
    } else {
      outside.insert(outside.end(), {cuts[i - 1], cuts[i]});
    }
  }
  return outside;
}

kr2dCutter::Box kr2dCircleCutter::GetBoundingBox() const {
  return Box(circle_.GetCenter(), circle_.GetCenter()).Inflate(circle_.GetRadius());
}

kr2dContour<double> kr2dCircleCutter::BuildBoundary() const {
  kr2dContour<double> boundary;
  boundary.AddGeometry(misc::MakeAutoPointer<Arc>(circle_));
  return boundary;
}

bool kr2dCircleCutter::IsArcOnBoundary(const Arc& arc) const {
  return arc.GetCenter() == circle_.GetCenter() && arc.GetRadius() == circle_.GetRadius();
}

void kr2dCircleCutter::GetSplitParameters(const kr2dGeometry<double>& geometry,
                                          std::vector<double>& parameters) const {
  krIntersection::GetIntersectionParameters(geometry, circle_, parameters);
}

bool kr2dCircleCutter::IsInside(const Point& p) const {
  const double radius = circle_.GetRadius();
  return Distance(p, circle_.GetCenter()) < radius - (radius + 1) * 1e-12;
}

kr2dPolygonBasedCutter::kr2dPolygonBasedCutter(kr2dPolyLine<double> polygon) : polygon_(std::move(polygon)) {
  if (!polygon_.IsClosed()) throw misc::krException(0, L"The polygon of a cutter must be closed.");
}

bool kr2dPolygonBasedCutter::IsLineOnBoundary(const Line& line) const {
  const Point start = line.GetStartPoint(), end = line.GetEndPoint();
  return std::any_of(polygon_.GetLinesBegin(), polygon_.GetLinesEnd(), [&](const Line& edge) {
    return (edge.GetStartPoint() == start && edge.GetEndPoint() == end) ||
           (edge.GetStartPoint() == end && edge.GetEndPoint() == start);
  });
}

void kr2dPolygonBasedCutter::GetSplitParameters(const kr2dGeometry<double>& geometry,
                                                std::vector<double>& parameters) const {
  krIntersection::GetParametersAlongPolyLine(geometry, polygon_, parameters);
}

bool kr2dPolygonBasedCutter::IsInside(const Point& p) const {
  return GetPointLocation(p, polygon_, 1e-12) == PointLocation::Inside;
}

}  // namespace intersect
