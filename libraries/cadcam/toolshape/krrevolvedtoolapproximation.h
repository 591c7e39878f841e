// A revolved tool as the half-profiles of its parts.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dcontour.h"
#include "cadcam/toolparts/krrevolvedtool.h"

namespace cadcam {

// The solids that a revolved tool consists of, each with its height above the tip, in the order of the
// heights. The shaft of tools that are given by dimensions isn't among them.
struct krStackedSolid {
  krToolPart kind;
  const krSolidDefinition& solid;
  double height;
};
std::vector<krStackedSolid> GetStackedSolids(const krRevolvedTool& tool);

class krRevolvedToolApproximation {
 public:
  using Profile = kr2dContour<double>;

  // The shrink is by how much radii are smaller and the tip is higher; parts with nothing left raise. Arbors
  // and holders that aren't solids of revolution have no profile.
  explicit krRevolvedToolApproximation(const krRevolvedTool& tool, double shrink = 0);

  // The chosen parts joined to one; see krrevolvedprofilenormalization.h for its form.
  Profile GetNormalizedProfile(int parts) const;

 private:
  struct Part {
    krToolPart kind;
    Profile profile;
  };
  Profile shaft_;            // cutting and non-cutting part in one, if the tool is given so
  std::vector<Part> parts_;  // from the tip up
};

}  // namespace cadcam
