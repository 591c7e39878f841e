// A tool made of any number of parts, each with its own place.
#pragma once

#include <vector>

#include "cadcam/toolparts/krtoolpartdefinition.h"
#include "mathdef/krmatrix.h"

namespace cadcam {

class KR_EXPORT krGenericTool : public krToolOf<krGenericTool, krTool> {
 public:
  using Matrix = krMatrix<double, 4, 4>;

  // Copies of a tool share their parts and placements until one changes its units.
  template <class Part>
  using PlacedParts = std::vector<std::pair<misc::krAutoPointer<Part>, misc::krAutoPointer<Matrix>>>;

  krGenericTool() : krToolOf(measures::krUnitsFactory::Metric) {}
  // Placements are in the tool's units, and parts in others are converted into them. A placement that is no
  // rigid motion raises "Non isometric matrix passed to krGenericTool".
  krGenericTool(const PlacedParts<krHolderDefinition>& holders, const PlacedParts<krArborDefinition>& arbors,
                const PlacedParts<krNonCuttingPartDefinition>& nonCuttingParts,
                const PlacedParts<krCuttingPartDefinition>& cuttingParts, Units units);

  const PlacedParts<krHolderDefinition>& GetHolders() const { return holders_; }
  const PlacedParts<krArborDefinition>& GetArbors() const { return arbors_; }
  const PlacedParts<krNonCuttingPartDefinition>& GetNonCuttingParts() const { return nonCuttingParts_; }
  const PlacedParts<krCuttingPartDefinition>& GetCuttingParts() const { return cuttingParts_; }
  // From the lowest placement to the highest top; 0 without parts.
  double GetHoldersHeight() const;
  double GetArborsHeight() const;

  // There is no single one: both raise.
  const krHolderDefinition& GetHolder() const override;
  const krArborDefinition& GetArbor() const override;
  Box GetBoundingBox(int parts) const override;
  void Scale(Units units, const double& factor) override;

 private:
  PlacedParts<krHolderDefinition> holders_;
  PlacedParts<krArborDefinition> arbors_;
  PlacedParts<krNonCuttingPartDefinition> nonCuttingParts_;
  PlacedParts<krCuttingPartDefinition> cuttingParts_;
};

}  // namespace cadcam
