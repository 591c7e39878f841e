// A turning-style tool whose cutting part has any solid.
#pragma once

#include "cadcam/toolparts/krrevolvedtool.h"

namespace cadcam {

class KR_EXPORT krGenericExtrudedTool : public krToolOf<krGenericExtrudedTool, krExtrudedTool> {
 public:
  krGenericExtrudedTool();
  krGenericExtrudedTool(const krCuttingPartDefinition& cuttingPart, const krHolderDefinition& holder,
                        Units units);

  const krCuttingPartDefinition& GetCuttingPart() const { return cuttingPart_; }

  // Cutting part and holder, each in its own frame.
  Box GetBoundingBox(int parts) const override;
  // Of an extruded holder, or of an extruded cutting part without a holder; else 0.
  double GetOverallLength() const override;
  void Scale(Units units, const double& factor) override;

 private:
  krCuttingPartDefinition cuttingPart_;
};

}  // namespace cadcam
