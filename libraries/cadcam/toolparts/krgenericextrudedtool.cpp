/*
 * Joins a cutting part of its own to the holder and arbor that the base class keeps. Units are
 * therefore changed in two places: the base converts holder and arbor, this class the cutting
 * part. Boxes are united without stacking, and the bits of the arbor and the non-cutting part add
 * nothing.
 */
#include "cadcam/toolparts/krgenericextrudedtool.h"

#include "cadcam/toolparts/krextrudedsoliddefinition.h"

namespace cadcam {

namespace {

constexpr auto kMetric = measures::krUnitsFactory::Metric;

const krExtrudedSolidDefinition* AsExtruded(const krToolPartDefinition& part) {
  return dynamic_cast<const krExtrudedSolidDefinition*>(&part.GetSolidDefinition());
}

}  // namespace

krGenericExtrudedTool::krGenericExtrudedTool()
    : krGenericExtrudedTool(krCuttingPartDefinition(kMetric), krHolderDefinition(kMetric), kMetric) {}

krGenericExtrudedTool::krGenericExtrudedTool(const krCuttingPartDefinition& cuttingPart,
                                             const krHolderDefinition& holder, Units units)
    : krToolOf(holder, CreateCylindricalArbor(0, 0, kMetric), units), cuttingPart_(cuttingPart) {
  cuttingPart_.ChangeUnits(units);
}

krTool::Box krGenericExtrudedTool::GetBoundingBox(int parts) const {
  Box box;
  if (parts & CuttingPart) box.Extend(cuttingPart_.GetSolidDefinition().GetBoundingBox());
  if (parts & HolderPart) box.Extend(GetHolder().GetSolidDefinition().GetBoundingBox());
  return box;
}

double krGenericExtrudedTool::GetOverallLength() const {
  const Box holderBox = GetHolder().GetSolidDefinition().GetBoundingBox();
  // Without a holder box the length is the y extent of the cutting part's contours, measured in
  // their own plane.
  if (!holderBox.IsInitialized()) {
    const krExtrudedSolidDefinition* solid = AsExtruded(cuttingPart_);
    if (!solid) return 0.0;
    kr2dBoundingBox<double> box;
    for (const auto& contour : solid->GetContourAndDirection().contours) box.Extend(contour.GetBoundingBox());
    return box.GetSizeY();
  }
  const krExtrudedSolidDefinition* solid = AsExtruded(GetHolder());
  if (!solid) return 0.0;
  const double direction = solid->GetExtrusionVector().z;
  const double sign = direction > 0 ? 1.0 : direction < 0 ? -1.0 : 0.0;
  // The sweep's direction decides whether the y size is added or taken off: a holder 100 high and
  // 20 deep gives 120 for a negative z, 80 for a positive one and 100 for zero.
  return holderBox.GetSizeZ() - holderBox.GetSizeY() * sign;
}

void krGenericExtrudedTool::Scale(Units units, const double& factor) {
  krExtrudedTool::Scale(units, factor);
  cuttingPart_.ChangeUnits(units, factor == 1.0);
}

}  // namespace cadcam
