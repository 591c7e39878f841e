// Sections of a mesh by planes across all three axes, with their gaps closed together.
#pragma once

#include <array>
#include <vector>

#include "meshtools/krlinkedpoints.h"
#include "meshtools/rebuildmesh.h"

namespace meshtools {

class krSectionGrid {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Section = std::vector<krLinkedPoint>;

  krSectionGrid(cadcam::krTMesh<double> mesh, const krRebuildOptions& options);

  // By the numbers of the planes.
  const std::vector<Section>& GetSections(int axis) const { return axes_[axis].sections; }
  double GetPlace(int axis, uint32_t plane) const { return axes_[axis].start + plane * options_.distance; }
  // The number of the first plane that a coordinate doesn't lie beyond.
  uint32_t FindSlab(int axis, double coordinate) const;

 private:
  struct Axis {
    double start = 0;
    std::vector<Section> sections;
    std::vector<size_t> cutCounts;            // of the points that come from the mesh, by section
    std::vector<std::vector<uint32_t>> ends;  // of the lines, by section
  };
  class GapCloser;

  krRebuildOptions options_;
  std::array<Axis, 3> axes_;
};

}  // namespace meshtools
