/*
 * Moves the balls of a cut from their layer to a level between it and the next, then turns those
 * that meet a blade about the part's axis. Lifting comes first, since turning works with the
 * radius and height that it sets. A second pass over the finished cut adds positions where a blade
 * reaches between two neighbours. Contours are built on demand and kept by level.
 */
#include "toolpathstrategies/multiblade/tool/krretracttolayer.h"

#include <cmath>
#include <iterator>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "params/krtpengineex.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

const krContour& krRetractToLayer::GetContour(double level) {
  misc::krAutoPointer<krContour>& contour = contours_[level];
  if (!contour) {
    contour = contourCreator_->CreateLayer(std::lerp(layer_.hubOffset, layer_.upperHubOffset, level),
                                           std::lerp(layer_.shroudOffset, layer_.upperShroudOffset, level),
                                           std::lerp(layer_.blendValue, layer_.upperBlendValue, level));
  }
  // A contour without elements stays in the map, so asking for its level again throws again
  // without building it anew.
  if (!contour || contour->GetElements().empty())
    throw krTpengineEx(0, L"Nothing is left of a level between two layers: choose fewer of them");
  return *contour;
}

void krRetractToLayer::Lift(double level, krToolPosition& position) {
  // The signed distance from level 0 is laid off along the normal of the new contour: a ball 3 off
  // its layer ends 3 off the foot point there, at an unchanged angle.
  const double height = GetContour(0).GetSignedDistance(space_, position.GetSphereCenter());
  cadcam::krTCylPoint<double> place = space_.ToCylindrical(position.GetSphereCenter());
  const krContour& contour = GetContour(level);
  const krContourElement foot = contour.FindT(contour.GetTAtPoint(place.radius, place.height));
  const krContour::Point center = foot.GetPoint() + foot.GetUnitNormal() * height;
  position.SetR(center.x);
  position.SetH(center.y);
  position.SetSphereCenter(space_.ToCartesian({center.x, center.y, place.angle}));
}

bool krRetractToLayer::TurnAside(krToolPosition& position, double farthest, bool towardsLargerAngles) const {
  const double angle = space_.GetAngle(position.GetSphereCenter());
  using Checker = krBallOnContourCollisionChecker;
  const Checker::Ball ball{position.GetR(), position.GetH()};
  // The limit is a length along the arc, the checker wants radians: 6 at radius 50 gives 0.12.
  const Checker::Contact contact =
      blades_->MoveOutOfCollision(ball, angle, towardsLargerAngles, Checker::NoTriangle, farthest / ball.r);
  const double free = contact.angle;
  // Negated so that an angle that is not a number is refused too. A limit of zero refuses
  // everything, so a ball that didn't rise isn't turned.
  if (!(position.GetR() * std::abs(free - angle) < farthest)) return false;
  position.SetAngleAroundPart(position.GetAngleAroundPart() + free - angle);
  position.SetSphereCenter(space_.ToCartesian({position.GetR(), position.GetH(), free}));
  return true;
}

void krRetractToLayer::ApplyRetract(double level, krCut& cut, bool turnsToLargerAngles) {
  if (level == 0) return;
  // Farther off than the flattest blades ask for the ball would be in another channel.
  constexpr double kFlattestBlade = 3;
  for (const auto& position : cut) {
    const krToolPosition::Point from = position->GetSphereCenter();
    Lift(level, *position);
    const double rise = cadcam::Distance(from, position->GetSphereCenter());
    if (blades_) TurnAside(*position, kFlattestBlade * rise, turnsToLargerAngles);
    position->SetReservoir({});
  }
  // Blades may bend more there than on the layer.
  for (auto from = cut.begin(), to = from;
       blades_ && from != cut.end() && (to = std::next(from)) != cut.end();) {
    const auto middle = krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(**from, **to, 0.5);
    const double length = cadcam::Distance((*from)->GetSphereCenter(), (*to)->GetSphereCenter());
    if (length > tolerance_ && blades_->Check(middle->GetSphereCenter(), -tolerance_ / 2) &&
        TurnAside(*middle, length / 2, turnsToLargerAngles)) {
      // The start stays put, so the next round tests the half between it and the new position. It
      // moves on once that stretch is short, clear or can't be turned.
      cut.insert(to, middle);
    } else {
      from = to;
    }
  }
}

}  // namespace RotConfSpace
