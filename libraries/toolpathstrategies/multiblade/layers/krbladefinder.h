// Tells which of several blades is the nearest.
#pragma once

#include <map>
#include <optional>
#include <vector>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "meshtools/krmeshes.h"

namespace RotConfSpace {

// Puts the meshes of several blades into one distance tool and translates the key of the closest
// mesh back into the index of its blade.
class krBladeFinder {
 public:
  explicit krBladeFinder(const std::vector<meshtools::krMeshes>& blades) {
    std::map<int, const cadcam::krTMesh<double>*> meshes;
    // Keys count the meshes through: blades with 2 and 1 meshes give owners_ = {0, 0, 1}, so key 2
    // means blade 1.
    for (size_t i = 0; i < blades.size(); ++i) {
      for (const auto& mesh : blades[i]) {
        meshes.emplace(static_cast<int>(owners_.size()), mesh.Get());
        owners_.push_back(i);
      }
    }
    distance_.emplace(meshes);
  }

  size_t Find(const cadcam::krTPoint3d<double>& point) const {
    return owners_[distance_->FindClosest(point).meshKey];
  }
  // Of that blade.
  cadcam::krTPoint3d<double> FindPoint(const cadcam::krTPoint3d<double>& point) const {
    return distance_->FindClosest(point).closest;
  }

 private:
  std::vector<size_t> owners_;  // of the meshes
  std::optional<distTool::krDistToolMeshPoint> distance_;
};

}  // namespace RotConfSpace
