// Brings tools with a flat tip as far down beside a blade as their shape allows.
#pragma once

#include "collision/checking/krcheckcolltool.h"
#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

// An end mill with the stock to leave, a little slimmer for the tolerance.
class krFlatTip {
 public:
  // The flank is as high as the tool reaches beside the blade.
  krFlatTip(const meshtools::krMeshes& surfaces, const krSwarfTool& tool, const krSwarfParams& params,
            double height);

  // The path comes from where a ball in the tool's flank fits.
  std::vector<krSwarfPathPoint> SlideDown(const krSwarfFlank& flank, const krBullNoseDropper& floor,
                                          const std::vector<krSwarfPathPoint>& path) const;

 private:
  double tolerance_;
  cc::CollOptMesh surfaces_;
  std::vector<cc::krCollPrimitive> tip_, whole_;
};
