// Finds blades that are alike but for a turn about the part: the way of a tool round one serves the others,
// too.
#pragma once

#include <optional>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "mathdef/krmatrix.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"

class krBladeShape {
 public:
  using Turn = cadcam::krMatrix<double, 4, 4>;

  // The space must outlive it.
  krBladeShape(const meshtools::krMeshes& surfaces, const cadcam::krTCylCoordSpace<double>& space);

  // Which turn about the part lays this blade on the other one. Empty if they lie farther apart anywhere.
  std::optional<Turn> FindTurnOnto(const krBladeShape& other, double tolerance) const;
  // For other surfaces: whether they lie alike beside both blades, as far as this from them.
  bool SurroundsAlike(const krBladeShape& blade, const krBladeShape& other, const Turn& turn, double reach,
                      double tolerance) const;

 private:
  // Whether the middles of all triangles turn onto the other surfaces; with a reach, of those that are as
  // near to the blade.
  bool TurnsOnto(const krBladeShape& other, const Turn& turn, double tolerance,
                 const krBladeShape* blade = nullptr, double reach = 0) const;

  const cadcam::krTCylCoordSpace<double>& space_;
  meshtools::krMeshes surfaces_;
  distTool::krDistToolMeshPoint distance_;
  double area_ = 0, angle_ = 0;  // the angle is that of the middle
};
