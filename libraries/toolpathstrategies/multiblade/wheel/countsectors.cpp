#include "toolpathstrategies/multiblade/wheel/countsectors.h"

#include <atomic>
#include <bit>
#include <cmath>
#include <utility>
#include <vector>

#include "cadcam/mesh/krindextable.h"
#include "cadcam/spatial/krtriangletree.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;

constexpr int kMostSectors = 200;

// Finds most points that lie at the same place as another.
class Places {
 public:
  explicit Places(double tolerance) : tolerance_(tolerance) {}

  void Add(const Point& point) {
    const auto index = static_cast<uint32_t>(points_.size());
    const auto isSame = [&](uint32_t i) { return IsSame(points_[i], point); };
    if (table_.FindOrInsert(Hash(point), index, isSame) == index) points_.push_back(point);
  }
  bool Has(const Point& point) const {
    return table_.Find(Hash(point), [&](uint32_t i) { return IsSame(points_[i], point); }) !=
           cadcam::krIndexTable::kNone;
  }

 private:
  bool IsSame(const Point& a, const Point& b) const {
    return cadcam::SquaredDistance(a, b) <= tolerance_ * tolerance_;
  }
  uint32_t Hash(const Point& point) const {
    // Points on round numbers must not lie on the border of two cells.
    constexpr double kCell = 16, kShift = 0.37;
    const auto getCell = [&](double x) {
      return std::bit_cast<uint64_t>(std::floor(x / (kCell * tolerance_) + kShift) + 0.5);
    };
    return cadcam::krIndexTable::Hash({getCell(point.x), getCell(point.y), getCell(point.z)});
  }

  double tolerance_;
  std::vector<Point> points_;
  cadcam::krIndexTable table_;
};

class Repetition {
 public:
  Repetition(const meshtools::krMeshes& surfaces, const cadcam::krTCylCoordSpace<double>& space,
             double tolerance)
      : space_(space), tolerance_(tolerance), places_(tolerance) {
    size_t triangleCount = 0, cornerCount = 0;
    for (const auto& mesh : surfaces) {
      triangleCount += mesh->GetTriangles().size();
      cornerCount += mesh->GetPoints().size();
    }
    std::vector<cadcam::krTriangleCorners> triangles;
    triangles.reserve(triangleCount);
    points_.reserve(triangleCount + cornerCount);
    const auto add = [&](const Point& point) {
      points_.push_back(space.ToCylindrical(point));
      places_.Add(point);
    };
    for (const auto& mesh : surfaces) {
      std::vector<char> isTaken(mesh->GetPoints().size(), false);
      for (const auto& triangle : mesh->GetTriangles()) {
        Point corners[3];
        for (int i = 0; i < 3; ++i) {
          const auto corner = triangle.vertices[i];
          corners[i] = mesh->GetPoints()[corner];
          if (!std::exchange(isTaken[corner], true)) add(corners[i]);
        }
        triangles.push_back({corners[0], corners[1], corners[2]});
        add((corners[0] + corners[1] + corners[2]) / 3);
      }
    }
    tree_ = cadcam::krTriangleTree(std::move(triangles));
  }

  // What stood out anywhere would have to stand out one sector on, and so all round. But on a wheel that runs
  // out of true, little steps from sector to sector add up to the other side.
  bool HasSectors(int count) const {
    const double sector = 2 * mathdef::kPi / count;
    return RepeatsAfter(sector) && (count < 4 || RepeatsAfter(count / 2 * sector));
  }

 private:
  // Whether all surfaces come to lie on others when they are turned by the angle.
  bool RepeatsAfter(double angle) const {
    // A few points tell most angles that are wrong.
    constexpr size_t kFew = 16;
    for (size_t i = 0; i < points_.size(); i += points_.size() / kFew + 1) {
      if (!IsOnSurface(points_[i], angle)) return false;
    }
    std::atomic<bool> repeats = true;
    misc::krParallelFor({.chunkSize = 1000}, 0, static_cast<int32_t>(points_.size()), [&](int32_t i) {
      if (repeats && !IsOnSurface(points_[static_cast<size_t>(i)], angle)) repeats = false;
    });
    return repeats;
  }

  bool IsOnSurface(cadcam::krTCylPoint<double> place, double angle) const {
    place.angle += angle;
    const Point point = space_.ToCartesian(place);
    // Sectors are mostly parted into the same triangles.
    if (places_.Has(point)) return true;
    return tree_.Visit(
        [&](const auto& box) { return box.GetSquaredDistance(point) <= tolerance_ * tolerance_; },
        [&](uint32_t, const cadcam::krTriangleCorners& triangle) {
          return cadcam::Distance(cadcam::ClosestPointOnTriangle3d(triangle, point), point) <= tolerance_;
        });
  }

  const cadcam::krTCylCoordSpace<double>& space_;
  double tolerance_;
  std::vector<cadcam::krTCylPoint<double>> points_;  // corners and middles of all triangles
  Places places_;
  cadcam::krTriangleTree tree_;
};

}  // namespace

int CountSectors(const meshtools::krMeshes& surfaces, const cadcam::krTCylCoordSpace<double>& space,
                 double tolerance) {
  const Repetition repetition(surfaces, space, tolerance);
  for (int count = kMostSectors; count > 1; --count) {
    if (repetition.HasSectors(count)) return count;
  }
  return 1;
}

}  // namespace RotConfSpace
