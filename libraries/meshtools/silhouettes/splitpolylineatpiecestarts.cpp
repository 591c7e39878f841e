/*
 * Cuts a polyline where given pieces start and gives each cut point a normal blended from its
 * neighbours. Each cut is made in what the previous one left over, so the pieces must come in the
 * polyline's order.
 */
#include "meshtools/silhouettes/splitpolylineatpiecestarts.h"

#include "cadcam/planar/kr3dpolylineutils.h"

namespace RotConfSpace {

std::vector<cadcam::kr3dPolyLine<double>> SplitPolylineAtPieceStarts(
    const cadcam::kr3dPolyLine<double>& polyline,
    const std::vector<misc::krAutoPointer<cadcam::kr3dGeometry<double>>>& pieces, krPointNormals& normals) {
  if (polyline.GetPoints().empty() || pieces.empty()) return {};
  std::vector<cadcam::kr3dPolyLine<double>> parts;
  cadcam::kr3dPolyLine<double> rest = polyline;
  for (size_t i = 1; i + 1 < pieces.size(); ++i) {
    const double t = cadcam::kr3dPolyLineUtils::GetClosestParameter(rest, pieces[i]->GetStartPoint());
    auto [part, behind] = cadcam::kr3dPolyLineUtils::SplitAtParameter(rest, t);
    const auto &before = part.GetPoints(), &after = behind.GetPoints();
    // A cut at an end leaves no neighbour to blend from, so the whole split is given up; normals
    // added for earlier cuts stay.
    if (before.size() < 2 || after.size() < 2) return {};
    InterpolateJunctionNormal(before[before.size() - 2], after[0], after[1], normals);
    parts.push_back(std::move(part));
    rest = std::move(behind);
  }
  parts.push_back(std::move(rest));
  return parts;
}

void InterpolateJunctionNormal(const cadcam::krTPoint3d<double>& before,
                               const cadcam::krTPoint3d<double>& point,
                               const cadcam::krTPoint3d<double>& behind, krPointNormals& normals) {
  const auto first = normals.find(before), second = normals.find(behind);
  if (before == behind || first == normals.end() || second == normals.end()) return;
  // A point 1 away from the first neighbour, with 4 between both, takes 3/4 of the first normal
  // and 1/4 of the second.
  const double weight = Distance(before, point) / Distance(before, behind);
  const auto normal = first->second * (1 - weight) + second->second * weight;
  // A normal that the point already has is kept; opposite ones may cancel out to zero, which can't
  // be normalized.
  normals.try_emplace(point, normal.SquaredLength() > 0 ? normal.Normalized() : normal);
}

}  // namespace RotConfSpace
