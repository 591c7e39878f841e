#include "toolpathstrategies/multiblade/wheel/countsectors.h"

#include <atomic>
#include <utility>
#include <vector>

#include "cadcam/spatial/krtriangletree.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;

constexpr int kMostSectors = 200;

class Repetition {
 public:
  Repetition(const meshtools::krMeshes& surfaces, const cadcam::krTCylCoordSpace<double>& space,
             double tolerance)
      : space_(space), tolerance_(tolerance) {
    size_t triangleCount = 0, cornerCount = 0;
    for (const auto& mesh : surfaces) {
      triangleCount += mesh->GetTriangles().size();
      cornerCount += mesh->GetPoints().size();
    }
    std::vector<cadcam::krTriangleCorners> triangles;
    triangles.reserve(triangleCount);
    points_.reserve(triangleCount + cornerCount);
    for (const auto& mesh : surfaces) {
      std::vector<char> isTaken(mesh->GetPoints().size(), false);
      for (const auto& triangle : mesh->GetTriangles()) {
        Point corners[3];
        for (int i = 0; i < 3; ++i) {
          const auto corner = triangle.vertices[i];
          corners[i] = mesh->GetPoints()[corner];
          if (!std::exchange(isTaken[corner], true)) points_.push_back(space.ToCylindrical(corners[i]));
        }
        triangles.push_back({corners[0], corners[1], corners[2]});
        points_.push_back(space.ToCylindrical((corners[0] + corners[1] + corners[2]) / 3));
      }
    }
    tree_ = cadcam::krTriangleTree(std::move(triangles));
  }

  bool IsEmpty() const { return points_.empty(); }

  // What stood out anywhere would have to stand out one sector on, and so all round. But on a wheel that runs
  // out of true, little steps from sector to sector add up to the other side.
  bool HasSectors(int count) const {
    const double sector = 2 * mathdef::kPi / count;
    return RepeatsAfter(sector) && (count < 4 || RepeatsAfter(count / 2 * sector));
  }

 private:
  // Whether all surfaces come to lie on others when they are turned by the angle.
  bool RepeatsAfter(double angle) const {
    std::atomic<bool> repeats = true;
    misc::krParallelFor({.chunkSize = 1000}, 0, static_cast<int32_t>(points_.size()), [&](int32_t i) {
      if (repeats && !IsOnSurface(points_[static_cast<size_t>(i)], angle)) repeats = false;
    });
    return repeats;
  }

  bool IsOnSurface(cadcam::krTCylPoint<double> place, double angle) const {
    place.angle += angle;
    const Point point = space_.ToCartesian(place);
    return tree_.Visit(
        [&](const auto& box) { return box.GetSquaredDistance(point) <= tolerance_ * tolerance_; },
        [&](uint32_t, const cadcam::krTriangleCorners& triangle) {
          return cadcam::Distance(cadcam::ClosestPointOnTriangle3d(triangle, point), point) <= tolerance_;
        });
  }

  const cadcam::krTCylCoordSpace<double>& space_;
  double tolerance_;
  std::vector<cadcam::krTCylPoint<double>> points_;  // corners and middles of all triangles
  cadcam::krTriangleTree tree_;
};

}  // namespace

int CountSectors(const meshtools::krMeshes& surfaces, const cadcam::krTCylCoordSpace<double>& space,
                 double tolerance) {
  const Repetition repetition(surfaces, space, tolerance);
  if (repetition.IsEmpty()) return 1;
  for (int count = kMostSectors; count > 1; --count) {
    if (repetition.HasSectors(count)) return count;
  }
  return 1;
}

}  // namespace RotConfSpace
