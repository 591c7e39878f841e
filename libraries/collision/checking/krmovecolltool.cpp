/*
 * Measures how far a whole tool can go by two means: a straight move whose collision-free fraction
 * becomes a length, and Retract, which pushes the tool along a direction until it is free.
 * MoveAlongVector combines both, the two drops rely on Retract, and GetCheckInfoAlongVector on the
 * move. For a ray, the places beyond the part come from cutting its line with the grown box of the
 * mesh; DropTool2d starts from the lowest z of that box instead.
 */
#include "collision/checking/krmovecolltool.h"

#include <cmath>

#include "cadcam/geometry/krlineintersectors.h"
#include "collision/checking/krretracttool.h"
#include "collision/checking/krstandingpiece.h"

namespace cc {

namespace {

using Box = cadcam::kr3dBoundingBox<double>;

constexpr double kNone = -1e308;
constexpr krPoint kNowhere(kNone, kNone, kNone);

// Where a line passes through the box of the mesh, grown by the tool's size, in the sense of the line: no
// point, one, or two.
std::vector<krPoint> CrossGrownBox(const CollOptMesh& mesh, const krCollTool& tool, const krPoint& point,
                                   const krPoint& unit) {
  // The callers take an empty answer for a tool that meets nothing.
  if (mesh.GetTriangles().empty()) return {};
  Box box = mesh.GetBoundingBox();
  const double size = tool.GetExtenderValue();
  box.Inflate(size, size, size);
  return cadcam::IntersectLineWithBox({point, point + unit}, box, false);
}

}  // namespace

krMoveResult MoveAlongVector(const CollOptMesh& mesh, const krCollTool& tool, const krStaticPos& position,
                             const krPoint& direction, double distance) {
  const krPoint unit = direction.Normalized();
  krStaticPos end = position;
  end.point += unit * distance;
  const krDynamicPos move(position, end);
  const double free = GetCollisionFreeFraction(mesh, tool.GetPrimitives(), move);
  if (free >= 1 - kSlack) return {true, -kNone};
  // Up to kSlack the tool counts as in contact from the start, and the steps below tell whether it
  // is inside the part or only touches it.
  if (free > kSlack) return {false, free * distance};
  const double back = Retract(mesh, tool.GetPrimitives(), position, -unit).distance;
  if (back > 0) return {false, -back};
  // It only touches the part. Unless it leaves that contact at once, it can't go.
  const std::vector<double> contacts = GetCheckInfo(mesh, tool.GetPrimitives(), move);
  // Begin and end of each contact alternate here, as fractions of the move. With {0, 0, 0.4, 0.6}
  // and a distance of 100 the first contact ends at once and the next begins at 40, so the answer
  // is not free, 40.
  if (contacts.size() < 2 || contacts[1] * distance > detail_::kLeft) return {false, 0};
  return contacts.size() > 2 ? krMoveResult{false, contacts[2] * distance} : krMoveResult{true, -kNone};
}

krDrop DropTool3d(const CollOptMesh& mesh, const krCollTool& tool, const krRay& ray) {
  if (!tool.HasExtender()) {
    throw misc::krException(5051, L"Infinite Extender Part must be active for using 3D Drop Tool");
  }
  const krPoint axis = ray.direction.Normalized();
  const std::vector<krPoint> ends = CrossGrownBox(mesh, tool, ray.point, axis);
  if (ends.empty()) return {true, kNowhere, kNowhere};
  if (ends.size() == 1) return {false, ends[0], kNowhere};
  // The line enters the box at ends[0], on the side of the tip, so the shank points through the
  // part and the push along the axis draws the tool out.
  const krRetraction push = Retract(mesh, tool.GetPrimitives(), {ends[0], axis, {1, 0, 0}}, axis);
  return {push.distance <= kSlack, ends[0] + axis * push.distance, push.contact};
}

krDrop2d DropTool2d(const CollOptMesh& mesh, const krCollTool& tool,
                    const cadcam::krTPoint2d<double>& place) {
  if (!tool.HasExtender()) {
    throw misc::krException(5400, L"Infinite Extender Part must be active for u/sing 2D Drop Tool");
  }
  const krPoint up(0, 0, 1);
  // Below the part by the tool's size. With a lowest z of 0 and a size of 50 the start is -50, and
  // a push of 62 gives the height 12.
  const double start = mesh.GetBoundingBox().min.z - tool.GetExtenderValue();
  const krRetraction push =
      Retract(mesh, tool.GetPrimitives(), {{place.x, place.y, start}, up, {1, 0, 0}}, up);
  if (push.distance <= kSlack) return {true, kNone, push.contact};
  return {false, start + push.distance, push.contact};
}

krDrop GetCheckInfoAlongVector(const CollOptMesh& mesh, const krCollTool& tool, const krRay& ray) {
  const krPoint axis = ray.direction.Normalized();
  const std::vector<krPoint> ends = CrossGrownBox(mesh, tool, ray.point, axis);
  if (ends.empty()) return {true, kNowhere, kNowhere};
  if (ends.size() == 1) return {false, ends[0], kNowhere};
  // The move goes against the axis, tip first, from the far end to the near one. Between z 150 and
  // -50 a free fraction of 0.6 stops the tool at 150 - 200 * 0.6 = 30.
  const double free = GetCollisionFreeFraction(mesh, tool.GetPrimitives(), {ends[1], ends[0], axis});
  return {free >= 1 - kSlack, ends[1] + (ends[0] - ends[1]) * free, kNowhere};
}

}  // namespace cc
