#include "cadcam/tools/krgenericrevolvedtool.h"

namespace cadcam {

namespace {

using Parts = krGenericRevolvedTool::Parts;

Parts WithArborAndHolder(Parts parts, const krArborDefinition& arbor, const krHolderDefinition& holder) {
  parts.push_back(arbor.ClonePart());
  parts.push_back(holder.ClonePart());
  return parts;
}

// Callers share their parts: those in other units are converted on copies.
Parts InUnits(Parts parts, krTool::Units units) {
  for (auto& part : parts) {
    if (part->GetUnits() == units) continue;
    part = part->ClonePart();
    part->ChangeUnits(units);
  }
  return parts;
}

}  // namespace

krGenericRevolvedTool::krGenericRevolvedTool()
    : krToolOf(CreateCylindricalHolder(0, 0, Units::Metric), CreateCylindricalArbor(1.0, 0.5, Units::Metric),
               Units::Metric) {}

krGenericRevolvedTool::krGenericRevolvedTool(const Parts& parts, Units units)
    : krToolOf(krHolderDefinition(units), krArborDefinition(units), units), parts_(InUnits(parts, units)) {}

krGenericRevolvedTool::krGenericRevolvedTool(const krHolderDefinition& holder, const krArborDefinition& arbor,
                                             const Parts& parts, Units units)
    : krToolOf(holder, arbor, units), parts_(InUnits(WithArborAndHolder(parts, arbor, holder), units)) {}

krGenericRevolvedTool::krGenericRevolvedTool(const krHolderDefinition& holder, const krArborDefinition& arbor,
                                             const krNonCuttingPartDefinition& nonCuttingPart,
                                             const krCuttingPartDefinition& cuttingPart, Units units)
    : krGenericRevolvedTool(holder, arbor, Parts{cuttingPart.ClonePart(), nonCuttingPart.ClonePart()},
                            units) {}

krTool::Box krGenericRevolvedTool::GetBoundingBox(int parts) const {
  const krToolPartsContainer::Measures measures = parts_.Measure();
  Box box;
  if (parts & CuttingPart) box.Extend(measures.cutting);
  if (parts & NonCuttingPart) box.Extend(measures.nonCutting);
  if (parts & ArborPart) box.Extend(measures.arbors);
  if (parts & HolderPart) box.Extend(measures.holders);
  return box;
}

void krGenericRevolvedTool::Scale(Units units, const double& factor) {
  krRevolvedTool::Scale(units, factor);
  parts_.ChangeUnits(units, factor == 1.0);
}

}  // namespace cadcam
