// Plane contours swept along a vector, each a body of its own.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/toolparts/krsoliddefinition.h"

namespace cadcam {

class KR_EXPORT krExtrudedSolidDefinition : public krSolidDefinition {
 public:
  using Point = krTPoint3d<double>;

  struct ContourAndDirection {
    std::vector<kr2dContour<double>> contours{};
    double planeOffset = 0;  // the contours' z in the solid's own frame
    // The coordinate that is 1 names the part's axis which the contours' normal becomes.
    Point axisPoint{0, 1, 0};
  };

  explicit krExtrudedSolidDefinition(Units units) : krSolidDefinition(units) {}
  krExtrudedSolidDefinition(const ContourAndDirection& contours, const Point& extrusion, Units units)
      : krSolidDefinition(units), extrusion_(extrusion) {
    SetContourAndDirection(contours);
  }
  // Closes gaps in the contours first. Those that consist of gaps only are left out; one that can't be closed
  // raises "The contour is invalid, repairing it failed!".
  krExtrudedSolidDefinition(const std::vector<kr2dContour<double>>& contours, double tolerance,
                            const Point& extrusion, double planeOffset, Units units,
                            const Point& axisPoint = {0, 1, 0});

  void SetContourAndDirection(const ContourAndDirection& contours);
  const ContourAndDirection& GetContourAndDirection() const { return contours_; }
  // The contours as closed polygons; those without an area are left out.
  const std::vector<kr2dPolyLine<double>>& GetPolygons() const { return polygons_; }
  const Point& GetExtrusionVector() const { return extrusion_; }
  void SetExtrusionVector(const Point& extrusion) { extrusion_ = extrusion; }

  void Scale(Units units, const double& factor) override;
  Box GetBoundingBox() const override;
  void AcceptVisitor(krSolidDefinitionVisitorGetter& visitor) const override { visitor.Visit(*this); }
  misc::krAutoPointer<krSolidDefinition> Clone() const override;

 private:
  ContourAndDirection contours_;
  std::vector<kr2dPolyLine<double>> polygons_;
  Point extrusion_;
};

}  // namespace cadcam
