/*
 * Keeps the parts of a tool as a stack in which each part is drawn in its own frame, starting at
 * the bottom. Places in the stack are not stored: GetPartDefinitions and Measure walk the list
 * from the first part and add up the tops of the bounding boxes. The order of the list therefore
 * decides where a part stands. Parts are checked once, when the list is handed in.
 */
#include "cadcam/toolparts/krtoolpartscontainer.h"

#include <optional>

#include "cadcam/toolparts/krrevolvedsoliddefinition.h"
#include "cadcam/toolparts/krtoolpartprofilevalidation.h"

namespace cadcam {

namespace {

void Validate(const krToolPartDefinition& part) {
  const krToolPart kind = part.GetKind();
  // Arbors and holders are taken here without a look at their solid or profile.
  if (kind != CuttingPart && kind != NonCuttingPart) return;
  ValidateToolPartProfile(ExtractSolid<krRevolvedSolidDefinition>(part.GetSolidDefinition()).GetProfile(),
                          kind == CuttingPart ? kCuttingPartProfileRules : kNonCuttingPartProfileRules);
}

}  // namespace

krToolPartsContainer::krToolPartsContainer(const std::vector<Part>& parts) : parts_(parts) {
  for (const Part& part : parts_) Validate(*part);
}

krToolPartsContainer::krToolPartsContainer(const krToolPartsContainer& other) {
  parts_.reserve(other.parts_.size());
  for (const Part& part : other.parts_) parts_.push_back(part->ClonePart());
}

void krToolPartsContainer::ChangeUnits(measures::krUnitsFactory::Units units, bool keepValues) {
  // The conversion works on clones that are swapped in at the end, so a part that fails to convert
  // leaves the container unchanged.
  krToolPartsContainer changed(*this);
  for (const Part& part : changed.parts_) part->ChangeUnits(units, keepValues);
  parts_.swap(changed.parts_);
}

std::vector<krToolPartsContainer::PlacedPart> krToolPartsContainer::GetPartDefinitions(int kinds) const {
  std::vector<PlacedPart> result;
  double z = 0;
  for (const Part& part : parts_) {
    if (part->GetKind() & kinds) result.push_back({part, z});
    // Parts of other kinds still lift those above them: with heights 10, 5 and 20 below it, a
    // holder stands at 35 even if only holders are asked for. An empty solid adds nothing.
    const Box box = part->GetSolidDefinition().GetBoundingBox();
    if (box.IsInitialized()) z += box.max.z;
  }
  return result;
}

krToolPartsContainer::Measures krToolPartsContainer::Measure() const {
  Measures result;
  std::optional<double> minZ;
  double top = 0;
  for (const Part& part : parts_) {
    const krSolidDefinition& solid = part->GetSolidDefinition();
    Box box = solid.GetBoundingBox();
    if (!box.IsInitialized()) continue;
    box.min.z += top;
    box.max.z += top;
    // The first solid sets the top, even below zero; later ones can only raise it. Heights 10 and
    // 5 give tops 10 and 15.
    top = minZ ? std::max(top, box.max.z) : box.max.z;
    minZ = std::min(minZ.value_or(box.min.z), box.min.z);
    const krToolPart kind = part->GetKind();
    (kind == CuttingPart      ? result.cutting
     : kind == NonCuttingPart ? result.nonCutting
     : kind == ArborPart      ? result.arbors
                              : result.holders)
        .Extend(box);
    if (kind == CuttingPart) {
      result.maxCuttingDiameter =
          std::max(result.maxCuttingDiameter, 2 * CastToRevolvedSolid(solid).GetMaxRadius());
    }
  }
  result.minZ = minZ.value_or(0);
  return result;
}

}  // namespace cadcam
