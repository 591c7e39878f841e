#include "toolpathstrategies/multiblade/grouppatchesintoblades.h"

#include <algorithm>
#include <memory>
#include <numeric>

#include "cadcam/mesh/krdisttoolmeshpoint.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Box = cadcam::kr3dBoundingBox<double>;

// Where a border lies this near to another surface, as a part of the radius, the blade goes on there.
constexpr double kSeam = 0.1;

class Patch {
 public:
  explicit Patch(const meshtools::krSurfacePatch& patch)
      : mesh_(patch.mesh), box_(mesh_->GetBoundingBox()), borders_(patch.borders) {}

  bool IsBoxNear(const Patch& other, double distance) const {
    for (int i = 0; i < 3; ++i) {
      if (box_.min[i] > other.box_.max[i] + distance || other.box_.min[i] > box_.max[i] + distance)
        return false;
    }
    return true;
  }

  bool IsNear(const Point& place, double distance) {
    for (int i = 0; i < 3; ++i) {
      if (place[i] > box_.max[i] + distance || place[i] < box_.min[i] - distance) return false;
    }
    return GetDistance(place) < distance;
  }

  // Whether a border of the other patch meets this one, or comes nearer than the radius where it is no seam.
  template <class Function>
  bool IsBorderNear(const Patch& other, double radius, const Function& isSeam) {
    return std::ranges::any_of(other.borders_, [&](const cadcam::krPointList& border) {
      return IsLineNear(border, radius, isSeam);
    });
  }

 private:
  double GetDistance(const Point& place) {
    if (!calculator_) {
      calculator_ = std::make_unique<distTool::krDistToolMeshPoint>(
          std::map<int, const cadcam::krTMesh<double>*>{{0, &*mesh_}});
    }
    return calculator_->GetDistance(place);
  }

  // As far as a point is farther away than the radius, nothing next to it can be near.
  template <class Function>
  bool IsLineNear(const cadcam::krPointList& line, double radius, const Function& isSeam) {
    double skip = 0;  // from the start of the segment
    for (size_t i = 1; i < line.size(); ++i) {
      const Point way = line[i] - line[i - 1];
      const double length = way.Length();
      while (skip < length) {
        const Point place = line[i - 1] + way * (skip / length);
        const double found = GetDistance(place);
        if (found < kSeam * radius || (found < radius && !isSeam(place))) return true;
        skip += std::max(found - radius, kSeam * radius);
      }
      skip -= length;
    }
    return false;
  }

  meshtools::krMeshPointer mesh_;
  Box box_;
  const std::vector<cadcam::krPointList>& borders_;
  std::unique_ptr<distTool::krDistToolMeshPoint> calculator_;
};

// Joins sets, each of which is known by its first member.
class Sets {
 public:
  explicit Sets(size_t size) : parents_(size) { std::iota(parents_.begin(), parents_.end(), size_t(0)); }

  size_t Find(size_t i) {
    while (parents_[i] != i) i = parents_[i] = parents_[parents_[i]];
    return i;
  }
  void Join(size_t i, size_t j) {
    const auto [first, second] = std::minmax({Find(i), Find(j)});
    parents_[second] = first;
  }

 private:
  std::vector<size_t> parents_;
};

}  // namespace

std::vector<meshtools::krMeshes> GroupPatchesIntoBlades(
    const std::vector<meshtools::krSurfacePatch>& patches, double radius,
    const std::function<bool(const cadcam::krTPoint3d<double>&)>& isTip) {
  if (!(radius > 0)) {
    throw misc::krException(0, L"RotConfSpace::GroupPatchesIntoBlades: The radius must be positive");
  }
  std::vector<Patch> boundaries(patches.begin(), patches.end());
  // A fillet's upper border, say, may come near to the next blade's fillet.
  const auto comesNear = [&](const Patch& own, Patch& other) {
    return other.IsBorderNear(own, radius, [&](const Point& place) {
      return isTip(place) || std::ranges::any_of(boundaries, [&](Patch& patch) {
               return &patch != &own && patch.IsNear(place, kSeam * radius);
             });
    });
  };
  Sets sets(patches.size());
  for (size_t i = 0; i < patches.size(); ++i) {
    for (size_t j = i + 1; j < patches.size(); ++j) {
      Patch &a = boundaries[i], &b = boundaries[j];
      if (!a.IsBoxNear(b, radius) || sets.Find(i) == sets.Find(j)) continue;
      if (comesNear(a, b) || comesNear(b, a)) sets.Join(i, j);
    }
  }
  std::vector<meshtools::krMeshes> blades;
  std::vector<size_t> numbers(patches.size());
  for (size_t i = 0; i < patches.size(); ++i) {
    const size_t first = sets.Find(i);
    if (first == i) {
      numbers[i] = blades.size();
      blades.emplace_back();
    }
    blades[numbers[first]].push_back(patches[i].mesh);
  }
  return blades;
}

}  // namespace RotConfSpace
