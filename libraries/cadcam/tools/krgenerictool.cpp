#include "cadcam/tools/krgenerictool.h"

namespace cadcam {

namespace {

using Box = krTool::Box;
using Units = krTool::Units;

template <class Parts>
void ValidateMatrices(const Parts& parts) {
  for (const auto& [part, matrix] : parts) {
    if (!IsIsometric(*matrix)) throw misc::krException(0, L"Non isometric matrix passed to krGenericTool");
  }
}

template <class Parts>
void ExtendByParts(const Parts& parts, Box& box) {
  for (const auto& [part, matrix] : parts) {
    box.Extend(Transform(part->GetSolidDefinition().GetBoundingBox(), *matrix));
  }
}

template <class Parts>
double GetPartsHeight(const Parts& parts) {
  if (parts.empty()) return 0.0;
  double low = std::numeric_limits<double>::max(), high = std::numeric_limits<double>::lowest();
  for (const auto& [part, matrix] : parts) {
    const double z = (*matrix)(2, 3);
    const Box box = part->GetSolidDefinition().GetBoundingBox();
    low = std::min(low, z);
    high = std::max(high, box.IsInitialized() ? z + box.GetSizeZ() : z);
  }
  return high - low;
}

// The parts of other tools stay as they are.
template <class Part>
void ScaleParts(krGenericTool::PlacedParts<Part>& parts, Units units, double factor) {
  krGenericTool::PlacedParts<Part> scaled;
  for (const auto& [part, matrix] : parts) {
    auto newPart = misc::MakeAutoPointer<Part>(*part);
    newPart->ChangeUnits(units, factor == 1.0);
    auto newMatrix = misc::MakeAutoPointer<krGenericTool::Matrix>(*matrix);
    newMatrix->SetColumn(3, matrix->GetColumn(3) * factor);
    scaled.emplace_back(newPart, newMatrix);
  }
  parts.swap(scaled);
}

template <class Part>
krGenericTool::PlacedParts<Part> InUnits(krGenericTool::PlacedParts<Part> parts, Units units) {
  for (auto& [part, matrix] : parts) {
    if (part->GetUnits() == units) continue;
    part = misc::MakeAutoPointer<Part>(*part);
    part->ChangeUnits(units);
  }
  return parts;
}

}  // namespace

krGenericTool::krGenericTool(const PlacedParts<krHolderDefinition>& holders,
                             const PlacedParts<krArborDefinition>& arbors,
                             const PlacedParts<krNonCuttingPartDefinition>& nonCuttingParts,
                             const PlacedParts<krCuttingPartDefinition>& cuttingParts, Units units)
    : krToolOf(units),
      holders_(InUnits(holders, units)),
      arbors_(InUnits(arbors, units)),
      nonCuttingParts_(InUnits(nonCuttingParts, units)),
      cuttingParts_(InUnits(cuttingParts, units)) {
  ValidateMatrices(arbors_);
  ValidateMatrices(holders_);
  ValidateMatrices(cuttingParts_);
  ValidateMatrices(nonCuttingParts_);
}

double krGenericTool::GetHoldersHeight() const {
  return GetPartsHeight(holders_);
}
double krGenericTool::GetArborsHeight() const {
  return GetPartsHeight(arbors_);
}

const krHolderDefinition& krGenericTool::GetHolder() const {
  throw misc::krException(0, L"GetHolder's result is undefined for a GenericTool.");
}
const krArborDefinition& krGenericTool::GetArbor() const {
  throw misc::krException(0, L"GetArbor's result is undefined for a GenericTool.");
}

krTool::Box krGenericTool::GetBoundingBox(int parts) const {
  Box box;
  if (parts & CuttingPart) ExtendByParts(cuttingParts_, box);
  if (parts & NonCuttingPart) ExtendByParts(nonCuttingParts_, box);
  if (parts & ArborPart) ExtendByParts(arbors_, box);
  if (parts & HolderPart) ExtendByParts(holders_, box);
  return box;
}

void krGenericTool::Scale(Units units, const double& factor) {
  ScaleParts(arbors_, units, factor);
  ScaleParts(holders_, units, factor);
  ScaleParts(cuttingParts_, units, factor);
  ScaleParts(nonCuttingParts_, units, factor);
}

}  // namespace cadcam
