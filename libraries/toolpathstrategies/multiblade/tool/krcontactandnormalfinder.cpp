/*
 * Finds where a ball touches blades or hub, and which way leads off them. Blades are triangles
 * searched through the collision checker, while hub and tips are profiles in radius and height,
 * compared with a point at its own angle. For a tool path, a move's tip and axis give the ball's
 * centre; the nearer of blade and hub point becomes the contact, and the direction back its
 * normal.
 */
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

#include <cmath>

#include "cadcam/spatial/closestpointontriangle.h"

namespace RotConfSpace {

namespace {

void AttachContact(cadcam::kr5axMove& move, const krContactAndNormalFinder::Point& center,
                   const krContactAndNormalFinder::Point& contact) {
  move.SetContactPoint(contact);
  const auto normal = center - contact;
  const double length = normal.Length();
  // A centre that lies on its contact has no direction: the normal stays zero instead of being
  // divided by zero.
  move.SetContactNormal(mathdef::krTVector3<double>(length > 0 ? normal / length : normal));
}

}  // namespace

krContactAndNormalFinder::Point krContactAndNormalFinder::GetBladeContactPoint(
    const krToolPosition& position) const {
  return cadcam::ClosestPointOnTriangle3d(blades_->GetTriangleByIndex(position.GetSphereTriangle()),
                                          position.GetSphereCenter());
}

std::optional<krContactAndNormalFinder::Point> krContactAndNormalFinder::FindNearestBladePoint(
    const Point& center) const {
  const uint64_t triangle = blades_->FindNearestTriangle(center);
  if (triangle == krBallOnContourCollisionChecker::NoTriangle) return std::nullopt;
  return cadcam::ClosestPointOnTriangle3d(blades_->GetTriangleByIndex(triangle), center);
}

std::optional<krContactAndNormalFinder::Point> krContactAndNormalFinder::FindNormalOfBlade(
    const Point& near, const Point& side) const {
  const uint64_t triangle = blades_->FindNearestTriangle(near);
  if (triangle == krBallOnContourCollisionChecker::NoTriangle) return std::nullopt;
  const cc::collTri& corners = blades_->GetTriangleByIndex(triangle);
  const Point normal = (corners.p1 - corners.p0).Cross(corners.p2 - corners.p0);
  if (normal.SquaredLength() == 0) return std::nullopt;
  // The cross product's sign follows the order of the corners, so it is turned to the side asked
  // for.
  return normal.Normalized() * (normal.Dot(side) < 0 ? -1 : 1);
}

double krContactAndNormalFinder::GetHeightAboveHub(const Point& point) const {
  return std::abs(hub_->GetSignedDistance(*space_, point));
}

// Below that face the flanks are near on both sides. Behind a flank that leans over it's the other one.
bool krContactAndNormalFinder::IsOnTip(const Point& contact, const Point& normal, double ballRadius) const {
  constexpr double kFarthest = 0.4;  // of the ball's radius
  constexpr double kFlattest = 0.7, kBehind = 0.8;
  if (!tips) return false;
  const cadcam::krTCylPoint<double> p = space_->ToCylindrical(contact);
  const krContourElement tip = tips->FindNearest({p.radius, p.height});
  if (Distance(tip.GetPoint(), {p.radius, p.height}) > kFarthest * ballRadius) return false;
  const krContourElement::Point out = tip.GetUnitNormal();
  const Point up = space_->ToCartesian({p.radius + out.x, p.height + out.y, p.angle}) - contact;
  // Up is a unit step off the tip's profile, so 0.7 lets the ball's normal lean about 45 degrees
  // from it.
  if (normal.Dot(up) < kFlattest) return false;
  // Looks from one ball radius beneath the contact: the nearest blade point must lie mostly
  // sideways, with less than 0.8 of its way along the normal. Without blades the way is the normal
  // itself, and the answer is false.
  const Point within = contact - normal * ballRadius,
              way = FindNearestBladePoint(within).value_or(contact) - within;
  return std::abs(way.Dot(normal)) < kBehind * way.Length();
}

krContactAndNormalFinder::Point krContactAndNormalFinder::GetWayOffBlade(const krToolPosition& position,
                                                                         double offset) const {
  const Point& center = position.GetSphereCenter();
  const std::optional<Point> contact = FindNearestBladePoint(center);
  if (!contact) return {};
  const Point away = (center - *contact).Normalized();
  const Point along = away - position.GetHubDir() * away.Dot(position.GetHubDir());
  // Above a blade no way along the layer leads off.
  if (along.SquaredLength() <= 0.1) return away * offset;
  // Dividing by the squared length makes up for the slant: where along is 0.5 long the way is 2
  // offsets, of which half, one offset, leads off the blade. The limit of 0.1 above keeps it below
  // about 3.2 offsets.
  const Point way = along / along.SquaredLength() * offset;
  // Layers bend like the hub, which a straight way would leave or cut into.
  const double rise =
      (GetHeightAboveHub(center + way) + GetHeightAboveHub(center - way)) / 2 - GetHeightAboveHub(center);
  // The mean of both sides cancels a plain slope and leaves the bend: heights of 5.3 and 4.9
  // beside 5 give 0.1, which is taken back along the hub direction.
  return way - position.GetHubDir() * rise;
}

krContactAndNormalFinder::Point krContactAndNormalFinder::FindContact(
    const Point& center, const cadcam::kr2dDistCalcPolyLine& hub) const {
  const cadcam::krTCylPoint<double> p = space_->ToCylindrical(center);
  // The hub is round, so its nearest point lies at the centre's own angle, and a search in radius
  // and height is enough.
  const cadcam::krTPoint2d<double> onHub = hub.FindClosest({p.radius, p.height}).closest;
  const Point hubPoint = space_->ToCartesian({onHub.x, onHub.y, p.angle});
  const std::optional<Point> bladePoint = FindNearestBladePoint(center);
  return bladePoint && cadcam::Distance(*bladePoint, center) < cadcam::Distance(hubPoint, center)
             ? *bladePoint
             : hubPoint;
}

// Barrels don't tell where their ball is: it touches the blade where they do.
krContactAndNormalFinder::Point krContactAndNormalFinder::FindBallCenter(const Point& tip,
                                                                         const Point& axis) const {
  constexpr int kSteps = 3;
  const Point widest = tip + axis * toolCenterToTipDist_;
  Point center = widest;
  for (int i = 0; barrel && i < kSteps; ++i) {
    const std::optional<Point> contact = FindNearestBladePoint(center);
    if (!contact || *contact == center) break;
    // Each step starts again from the widest place with a better direction, so shifts don't add
    // up.
    center = widest - barrel->GetShift((center - *contact).Normalized(), axis);
  }
  return center;
}

void krContactAndNormalFinder::AttachContactPointsAndNormals(cadcam::krToolPath& toolPath) const {
  const cadcam::kr2dPolyLine<double> profile = hub_->ToPolyLine();
  const cadcam::kr2dDistCalcPolyLine hub(profile);
  for (const auto& pass : toolPath.GetChildren()) {
    for (const auto& slice : pass->GetChildren()) {
      for (const auto& section : slice->GetChildren()) {
        if (section->GetKind() == cadcam::krTPSectionKind::Link) continue;
        for (const auto& move : *section) {
          const auto own = dynamic_cast<cadcam::kr5axMove*>(move.Get());
          // Moves of other kinds are left as they are.
          if (!own) continue;
          const Point center = FindBallCenter(Point(own->GetPosition()), Point(own->GetToolOrientation()));
          AttachContact(*own, center, FindContact(center, hub));
        }
      }
    }
  }
}

}  // namespace RotConfSpace
