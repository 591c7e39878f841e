// A revolved tool made of any stack of revolved parts.
#pragma once

#include "cadcam/toolparts/krrevolvedtool.h"
#include "cadcam/toolparts/krtoolpartscontainer.h"
#include "misc/krstring.h"

namespace cadcam {

// Its shape is that of the parts alone; arbor and holder of the base are what a host asks for by name.
class KR_EXPORT krGenericRevolvedTool : public krToolOf<krGenericRevolvedTool, krRevolvedTool> {
 public:
  using Parts = std::vector<krToolPartsContainer::Part>;

  krGenericRevolvedTool();
  // The parts are shared with the caller until the tool is copied or changes its units, unless they are in
  // other units.
  krGenericRevolvedTool(const Parts& parts, Units units);
  // Copies of arbor and holder are put on top of the parts.
  krGenericRevolvedTool(const krHolderDefinition& holder, const krArborDefinition& arbor, const Parts& parts,
                        Units units);
  krGenericRevolvedTool(const krHolderDefinition& holder, const krArborDefinition& arbor,
                        const krNonCuttingPartDefinition& nonCuttingPart,
                        const krCuttingPartDefinition& cuttingPart, Units units);

  const krToolPartsContainer& GetPartsContainer() const { return parts_; }
  const misc::krstring& GetName() const { return name_; }
  void SetName(const misc::krstring& name) { name_ = name; }

  // The largest of the cutting parts; 0 without any.
  double GetToolDiameter() const override { return parts_.Measure().maxCuttingDiameter; }
  Box GetBoundingBox(int parts) const override;
  void Scale(Units units, const double& factor) override;

 private:
  krToolPartsContainer parts_;
  misc::krstring name_;
};

}  // namespace cadcam
