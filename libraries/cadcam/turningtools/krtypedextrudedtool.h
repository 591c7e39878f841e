// The base of the turning tools: a flat insert clamped in a holder.
//
// Outlines lie in the frame of the insert: its cutting corner's arc, or else its middle, is at the origin,
// and the holder's body lies towards -y.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/mesh/krcachedbox.h"
#include "cadcam/toolparts/krextrudedsoliddefinition.h"
#include "cadcam/toolparts/krgenericextrudedtool.h"
#include "cadcam/turningtools/krturningsoliddefinition.h"

namespace cadcam {

class KR_EXPORT krTypedExtrudedTool : public krExtrudedTool {
 public:
  double GetThickness() const { return thickness_; }
  virtual kr2dContour<double> GetInsertOutline() const = 0;
  // For the generic tool the holder ends where the insert's shank begins; a drawing shows it up to the
  // insert's base, which only matters for grooving tools.
  virtual kr2dContour<double> GetHolderOutline(bool forGenericTool) const = 0;

  // Insert and holder as the generic tool has them.
  Box GetBoundingBox(int parts) const override;
  void Scale(Units units, const double& factor) override;

 protected:
  // The usual thickness.
  krTypedExtrudedTool(const krHolderDefinition& holder, Units units)
      : krTypedExtrudedTool(holder, units == measures::krUnitsFactory::Inch ? 0.11 : 3.0, units) {}
  // A thickness up to 1e-12 raises 2325 on top of 2338.
  krTypedExtrudedTool(const krHolderDefinition& holder, double thickness, Units units);

  virtual void ScaleInsert(double factor) = 0;
  // Raises when the holder is given in another way.
  const krTurningSolidDefinition& GetTurningHolder() const {
    return ExtractSolid<krTurningSolidDefinition>(GetHolder().GetSolidDefinition());
  }

 private:
  double thickness_;
  krCachedBox<double> insertBox_, holderBox_;
};

// Sweeps an outline in the insert's frame across the insert. The offset is how far it begins below the
// insert's face.
krExtrudedSolidDefinition ExtrudeTurningOutline(const kr2dContour<double>& outline, krToolHand hand,
                                                double depth, double offset, double tolerance,
                                                measures::krUnitsFactory::Units units);
// The same for an outline of the holder.
krExtrudedSolidDefinition ExtrudeHolderOutline(const kr2dContour<double>& outline,
                                               const krTypedExtrudedSolidDefinition& holder,
                                               double tolerance);

namespace krTypedExtrudedToolConverter {

// A tolerance up to 1e-12 raises.
KR_EXPORT misc::krAutoPointer<krGenericExtrudedTool> ToGenericExtrudedTool(const krTypedExtrudedTool& tool,
                                                                           double tolerance);
// Drawings of the insert and the holder: mirrored in the insert's x for right-hand holders, or for left-hand
// ones instead, then turned by 90 degrees, which brings the cutting edge to the side, less the angle. A
// holder without an outline raises.
KR_EXPORT kr2dContour<double> GetCuttingPartContour(const krTypedExtrudedTool& tool, double degrees = 0,
                                                    bool mirrored = false);
KR_EXPORT kr2dContour<double> ConvertHolder(const krTypedExtrudedTool& tool, double degrees = 0,
                                            bool mirrored = false);

}  // namespace krTypedExtrudedToolConverter

}  // namespace cadcam
