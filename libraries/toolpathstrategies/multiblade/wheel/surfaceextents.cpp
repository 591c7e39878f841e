/*
 * Measures surfaces by going through their points or triangles, mostly in the wheel's plane of
 * radius and height. Heights are signed distances from a profile, and reach is the parameter along
 * it; GetReach can take a range of heights as a filter, and IsBeside compares two ranges. Ranges
 * start out inverted, so surfaces without a matching point give a minimum above the maximum.
 */
#include "toolpathstrategies/multiblade/wheel/surfaceextents.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace RotConfSpace {

using Point = cadcam::krTPoint3d<double>;

krRange GetHeights(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                   const meshtools::krMeshes& meshes) {
  krRange range = {1e308, -1e308};
  for (const auto& mesh : meshes) {
    for (const Point& point : std::as_const(*mesh).GetPoints()) {
      const double height = contour.GetSignedDistance(space, point);
      range.min = std::min(range.min, height);
      range.max = std::max(range.max, height);
    }
  }
  return range;
}

krRange GetReach(const cadcam::krTCylCoordSpace<double>& space, const krContour& contour,
                 const meshtools::krMeshes& meshes, const krRange& heights) {
  krRange range = {1e308, -1e308};
  for (const auto& mesh : meshes) {
    for (const Point& point : std::as_const(*mesh).GetPoints()) {
      const double height = contour.GetSignedDistance(space, point);
      // Both bounds belong to the range. The test comes first, which spares the rest for points
      // that don't count.
      if (height < heights.min || height > heights.max) continue;
      const auto place = space.ToCylindrical(point);
      const double t = contour.GetTAtPoint(place.radius, place.height);
      range = {std::min(range.min, t), std::max(range.max, t)};
    }
  }
  return range;
}

bool IsBeside(const krRange& other, const krRange& blades) {
  // Negative if the ranges don't meet, which counts as beside. For blades from 0 to 10 and another
  // range from 6 to 20, 4 is shared, less than 5, so that is beside, too. Exactly half is not.
  const double shared = std::min(blades.max, other.max) - std::max(blades.min, other.min);
  return shared < 0.5 * (blades.max - blades.min);
}

double GetSize(const meshtools::krMeshes& meshes) {
  cadcam::kr3dBoundingBox<double> box;
  for (const auto& mesh : meshes) box.Extend(mesh->GetBoundingBox());
  return box.GetDiagonalLength();
}

double GetSizeOfProfile(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& meshes) {
  cadcam::kr2dBoundingBox<double> box;
  for (const auto& mesh : meshes) {
    for (const Point& point : std::as_const(*mesh).GetPoints()) {
      const auto place = space.ToCylindrical(point);
      box.Extend({place.radius, place.height});
    }
  }
  return box.GetDiagonalLength();
}

double GetShareAside(const cadcam::krTCylCoordSpace<double>& space, const meshtools::krMeshes& meshes) {
  double area = 0, missing = 0;
  for (const auto& mesh : meshes) {
    for (size_t i = 0; i < mesh->GetNumberOfTriangles(); ++i) {
      const Point a = mesh->GetTrianglePoint(i, 0), b = mesh->GetTrianglePoint(i, 1),
                  c = mesh->GetTrianglePoint(i, 2);
      // The normal is twice as long as the triangle's area, which weights large triangles more;
      // the factor cancels in the quotient. The other vector points round the axis at the
      // triangle's middle, where a surface of revolution has no part of its normal.
      const Point normal = (b - a).Cross(c - a),
                  around = space.GetRotationAxis().Cross((a + b + c) / 3 - space.GetOrigin());
      const double radius = around.Length();
      area += normal.Length();
      // A middle on the axis has no direction round it, so such a triangle adds to the area alone.
      if (radius > 0) missing += std::abs(normal.Dot(around)) / radius;
    }
  }
  return missing / area;
}

std::vector<cadcam::krPointList> GetStretches(const std::vector<cadcam::krPointList>& lines,
                                              const std::function<bool(const Point&)>& isWanted) {
  std::vector<cadcam::krPointList> stretches;
  for (const cadcam::krPointList& line : lines) {
    bool goesOn = false;
    for (const Point& point : line) {
      // The exchange yields the state of the point before and stores the new one, so a stretch
      // begins where the two differ. Points that are wanted, wanted, unwanted, wanted give
      // stretches of two points and one. Lines are never joined, not even a closed one across its
      // start.
      const bool wasWanted = std::exchange(goesOn, isWanted(point));
      if (!goesOn) continue;
      if (!wasWanted) stretches.emplace_back();
      stretches.back().push_back(point);
    }
  }
  return stretches;
}

}  // namespace RotConfSpace
