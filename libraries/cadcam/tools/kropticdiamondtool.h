// A single-point diamond tool.
//
// Its nose arc lies in the plane y = 0 around the origin. In the geometric model the body extends along +z,
// over its width in y and over its thickness along -x.
#pragma once

#include <array>

#include "cadcam/toolparts/krrevolvedtool.h"
#include "mathdef/krmatrix.h"
#include "mathdef/krtplane.h"

namespace cadcam {

class KR_EXPORT krOpticDiamondTool : public krToolOf<krOpticDiamondTool, krToolWithHolder> {
 public:
  enum ClearanceType : uint32_t { CT_CONICAL, CT_CYLINDRICAL };
  enum RadiusType : uint32_t { RT_FULL, RT_LEFT, RT_RIGHT };
  using Point = krTPoint3d<double>;
  using Plane = krTPlane<double>;

  // Angles are in degrees.
  struct Shape {
    double radius = 0.5;
    double includedAngle = 60;
    ClearanceType clearanceType = CT_CONICAL;
    double clearanceAngle = 25;
    double rakeAngle = -15;
    RadiusType radiusType = RT_FULL;
    double length = 4;
    double width = 2;
    double thickness = 1;
  };

  krOpticDiamondTool();
  // Wrong values raise 3400 to 3404; a body too narrow or too short for the nose raises 3407 or 3408.
  krOpticDiamondTool(const krHolderDefinition& holder, const krArborDefinition& arbor, const Shape& shape,
                     Units units);

  const Shape& GetShape() const { return shape_; }

  // The surface below the cutting edge: a cone or a cylinder, swept by its generators.
  struct ClearanceSurface {
    Point origin, axis, reference;
    double radius;
    double slope;   // the radius' growth along the axis
    double factor;  // by which offsets are divided to give the radius' change
  };
  struct SurfacePoint {
    Point point, generator, normal;
  };
  ClearanceSurface GetClearanceSurface() const;
  // The angle in radians turns about the axis, from the reference direction on.
  static SurfacePoint GetClearanceSurfacePoint(const ClearanceSurface& surface, double angle, double offset);

  // Front, back, two sides, top, rake plane, nose height, the plane beside the rake, two slant planes, and
  // the side of a half nose, which stands at the given height. All lie inside the tool by the offset.
  using BoundingPlanes = std::array<Plane, 11>;
  BoundingPlanes ComputeBoundingPlanes(double sideHeight, double offset) const;
  // A matrix Q with x' Q x = 0 for the surface's points, reduced by the offset.
  krMatrix<double, 4, 4> ComputeClearanceQuadric(double offset) const;

  Box GetBoundingBox(int parts) const override;
  void Scale(Units units, const double& factor) override;

 private:
  void Validate() const;
  Point GetNosePoint() const;

  Shape shape_;
};

}  // namespace cadcam
