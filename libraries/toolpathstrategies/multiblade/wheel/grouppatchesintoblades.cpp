/*
 * Joins surface patches into blades wherever a border of one comes near enough to another. Patches
 * and fillets are first put into one list of boundaries, in which turned copies share a search
 * tree. Each pair of patches that isn't joined yet is then tested in both directions, and a hit
 * merges their sets. Fillets are never grouped or returned; they only keep a border from being
 * joined across them to something farther away.
 */
#include "toolpathstrategies/multiblade/wheel/grouppatchesintoblades.h"

#include <algorithm>
#include <memory>
#include <span>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "misc/krdisjointsets.h"
#include "toolpathstrategies/multiblade/wheel/turnedcopies.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Box = cadcam::kr3dBoundingBox<double>;

// The smallest step, and the widest gap at tips, as parts of the radius.
constexpr double kStep = 0.1;

class Patch {
 public:
  // The borders are only viewed, so the caller's patches must outlive this object. Fillets have
  // none, thus no border of theirs is walked.
  explicit Patch(meshtools::krMeshPointer mesh, std::span<const cadcam::krPointList> borders = {})
      : mesh_(std::move(mesh)), box_(mesh_->GetBoundingBox()), borders_(borders) {}

  const meshtools::krMeshPointer& GetMesh() const { return mesh_; }
  // Its search tree serves this patch, too.
  void SetOriginal(Patch& original, const cadcam::krMatrix<double, 4, 4>& toOriginal) {
    original_ = &original;
    toOriginal_ = toOriginal;
  }

  // A cheap test before the costly walk along borders: boxes farther apart than this along one
  // axis can't hold points that are nearer.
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

  // Whether a border of the other patch comes nearer than the radius at a place that counts at its distance.
  template <class Function>
  bool IsBorderNear(const Patch& other, double radius, const Function& counts) {
    return std::ranges::any_of(other.borders_, [&](const cadcam::krPointList& border) {
      return IsLineNear(border, radius, counts);
    });
  }

 private:
  double GetDistance(Point place) {
    // Turning changes no distances, so the place is moved to the original instead of building
    // another tree for the copy.
    if (original_) return original_->GetDistance(place.Transform(toOriginal_));
    if (!calculator_) {
      calculator_ = std::make_unique<distTool::krDistToolMeshPoint>(
          std::map<int, const cadcam::krTMesh<double>*>{{0, &*mesh_}});
    }
    return calculator_->GetDistance(place);
  }

  // As far as a point is farther away than the radius, nothing next to it can be near.
  template <class Function>
  bool IsLineNear(const cadcam::krPointList& line, double radius, const Function& counts) {
    const auto isNear = [&](const Point& place, double found) {
      return found < radius && counts(place, found);
    };
    if (line.size() == 1) return isNear(line[0], GetDistance(line[0]));
    // With a radius of 5 and a distance of 8, the next 3 can be skipped; at 5.2 the smallest step
    // of 0.5 applies instead of 0.2.
    double skip = 0;  // from the start of the segment
    for (size_t i = 1; i < line.size(); ++i) {
      const Point way = line[i] - line[i - 1];
      const double length = way.Length();
      while (skip < length) {
        const Point place = line[i - 1] + way * (skip / length);
        const double found = GetDistance(place);
        if (isNear(place, found)) return true;
        skip += std::max(found - radius, kStep * radius);
      }
      // What is left carries over to the next segment: a skip of 3 on one of length 2 starts 1
      // into the next. Segments without length are passed over before anything is divided by it.
      skip -= length;
    }
    return false;
  }

  meshtools::krMeshPointer mesh_;
  Box box_;
  std::span<const cadcam::krPointList> borders_;
  std::unique_ptr<distTool::krDistToolMeshPoint> calculator_;
  Patch* original_ = nullptr;
  cadcam::krMatrix<double, 4, 4> toOriginal_;
};

// Keeps pointers into the vector, so it must not grow or be reordered afterwards.
void SetOriginals(const cadcam::krTCylCoordSpace<double>& space, std::vector<Patch>& patches) {
  meshtools::krMeshes meshes;
  for (const Patch& patch : patches) meshes.push_back(patch.GetMesh());
  const std::vector<krTurnedCopy> copies = FindTurnedCopies(meshes, space);
  for (size_t i = 0; i < patches.size(); ++i) {
    if (copies[i].original != i) patches[i].SetOriginal(patches[copies[i].original], copies[i].toOriginal);
  }
}

}  // namespace

std::vector<meshtools::krMeshes> GroupPatchesIntoBlades(
    const std::vector<meshtools::krSurfacePatch>& patches, const meshtools::krMeshes& fillets,
    const cadcam::krTCylCoordSpace<double>& space, double radius,
    const std::function<bool(const cadcam::krTPoint3d<double>&)>& isTip) {
  // Also refuses NaN. Without a positive radius the smallest step would vanish, and the walk could
  // stand still on a surface that it touches.
  if (!(radius > 0)) {
    throw misc::krException(0, L"RotConfSpace::GroupPatchesIntoBlades: The radius must be positive");
  }
  // Patches come first, so that their indices here are the same as in the sets.
  std::vector<Patch> boundaries;
  for (const auto& patch : patches) boundaries.emplace_back(patch.mesh, patch.borders);
  for (const auto& fillet : fillets) boundaries.emplace_back(fillet);
  SetOriginals(space, boundaries);
  // A fillet's upper border, say, may come near to the next blade's fillet or run through it, but lies on its
  // own blade's side.
  const auto comesNearest = [&](const Patch& own, Patch& other) {
    return other.IsBorderNear(own, radius, [&](const Point& place, double distance) {
      // With a radius of 5, a gap of 0.4 counts even at a tip, one of 0.6 only elsewhere.
      return (distance < kStep * radius || !isTip(place)) &&
             std::ranges::none_of(boundaries, [&](Patch& patch) {
               return &patch != &own && &patch != &other && patch.IsNear(place, distance);
             });
    });
  };
  misc::krDisjointSets sets(patches.size());
  for (size_t i = 0; i < patches.size(); ++i) {
    for (size_t j = i + 1; j < patches.size(); ++j) {
      Patch &a = boundaries[i], &b = boundaries[j];
      if (!a.IsBoxNear(b, radius) || sets.Find(i) == sets.Find(j)) continue;
      // Both directions are needed, since a border may end at the middle of a patch whose own
      // borders are far away.
      if (comesNearest(a, b) || comesNearest(b, a)) sets.Join(i, j);
    }
  }
  std::vector<meshtools::krMeshes> blades;
  std::vector<size_t> numbers(patches.size());
  for (size_t i = 0; i < patches.size(); ++i) {
    const size_t first = sets.Find(i);
    // Relies on a set being represented by its lowest index, whose number is then known before the
    // other members look it up.
    if (first == i) {
      numbers[i] = blades.size();
      blades.emplace_back();
    }
    blades[numbers[first]].push_back(patches[i].mesh);
  }
  return blades;
}

}  // namespace RotConfSpace
