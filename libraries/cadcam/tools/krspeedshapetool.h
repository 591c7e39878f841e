// A tool given by eight values of its outline.
#pragma once

#include "cadcam/toolparts/krrevolvedtool.h"

namespace cadcam {

class KR_EXPORT krSpeedShapeTool : public krToolOf<krSpeedShapeTool, krToolWithHolder> {
 public:
  struct Shape {
    double width = 0;
    double length = 0;
    double cornerRadius = 0;
    double conicLength = 0;
    double conicAngle = 0;  // degrees, as the ramp angle
    double rampAngle = 0;
    double arcRadius = 0;
    double depth = 0;
  };

  krSpeedShapeTool();
  krSpeedShapeTool(const krHolderDefinition& holder, const krArborDefinition& arbor, const Shape& shape,
                   Units units)
      : krToolOf(holder, arbor, units), shape_(shape) {}

  // Values aren't checked.
  const Shape& GetShape() const { return shape_; }
  void SetShape(const Shape& shape) { shape_ = shape; }

  Box GetBoundingBox(int parts) const override;
  void Scale(Units units, const double& factor) override;

 private:
  Shape shape_;
};

}  // namespace cadcam
