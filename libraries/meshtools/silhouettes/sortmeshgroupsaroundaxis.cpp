/*
 * Puts groups of meshes in order by angle, then turns that order so that it starts behind the
 * widest gap. All angles are taken before any group is moved, so the list is unchanged if a group
 * without points raises.
 */
#include "meshtools/silhouettes/sortmeshgroupsaroundaxis.h"

#include <algorithm>

#include "mathdef/krangles.h"

namespace meshtools {
namespace {

double GetAngle(const cadcam::krTCylCoordSpace<double>& space, const krMeshes& group) {
  const cadcam::krTPoint3d<double>* farthest = nullptr;
  // Below zero, so that even a point on the axis counts.
  double distance = -1;
  for (const krMeshPointer& mesh : group) {
    for (const auto& point : std::as_const(*mesh).GetPoints()) {
      const double d = (point - space.GetOrigin()).Cross(space.GetRotationAxis()).SquaredLength();
      if (!(d > distance)) continue;
      distance = d;
      farthest = &point;
    }
  }
  if (!farthest) throw misc::krException(0, L"A group of meshes has no points");
  return space.GetAngle(*farthest);
}

}  // namespace

void SortMeshGroupsAroundAxis(const cadcam::krTCylCoordSpace<double>& space, std::vector<krMeshes>& groups) {
  std::vector<std::pair<double, size_t>> order;
  for (size_t i = 0; i < groups.size(); ++i) order.emplace_back(GetAngle(space, groups[i]), i);
  std::sort(order.begin(), order.end());

  double widest = 0;
  size_t first = 0;
  for (size_t i = 0; i < order.size(); ++i) {
    // The last group's gap leads round to the first. Angles of 10, 200 and 290 degrees have gaps
    // of 190, 90 and 80, so the order becomes 200, 290, 10.
    const size_t next = (i + 1) % order.size();
    const double gap = mathdef::AngleDifferenceCCW(order[i].first, order[next].first);
    if (!(gap > widest)) continue;
    widest = gap;
    first = next;
  }
  std::rotate(order.begin(), order.begin() + first, order.end());

  std::vector<krMeshes> sorted;
  for (const auto& [angle, index] : order) sorted.push_back(std::move(groups[index]));
  groups = std::move(sorted);
}

}  // namespace meshtools
