/*
 * Turns a place on a layer, given by t along the contour, angle about the part and distance from
 * the layer, into a tool position with the ball's centre and the directions that go with it. The
 * creating methods set or copy these coordinates first and leave the rest to UpdateSphereCenter,
 * so a change to one of them takes effect only after that call. TurnAboutPart instead turns
 * finished positions as they are, while GoRoundPart and FollowLayer put more positions into a
 * finished cut where its straight steps would stray too far.
 */
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

#include <cmath>
#include <iterator>

#include "engine/slicer/krcontourlayerdefinition.h"
#include "mathdef/krangles.h"
#include "mathdef/krmatrix.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"

namespace RotConfSpace {

namespace {

constexpr double kTurn = 2 * mathdef::kPi;

// Takes positions about the part, with all that was taken out of their cuts.
class PartTurn {
 public:
  using Point = krToolPosition::Point;

  PartTurn(const cadcam::krTCylCoordSpace<double>& space, double angle)
      : origin_(space.GetOrigin()), angle_(angle) {
    rotation_.SetRotationAroundAxis(space.GetRotationAxis(), angle * mathdef::kRadToDeg);
  }

  void operator()(krToolPosition& position) const {
    position.SetAngleAroundPart(position.GetAngleAroundPart() + angle_);
    position.SetSphereCenter(TurnPoint(position.GetSphereCenter()));
    position.SetToolDir(TurnDirection(position.GetToolDir()));
    position.SetHubDir(TurnDirection(position.GetHubDir()));
    position.SetCutDir(TurnDirection(position.GetCutDir()));
    position.SetTiltAround(TurnDirection(position.GetTiltAround()));
    if (position.referencePoint) position.referencePoint = TurnPoint(*position.referencePoint);
    if (position.referenceNormal) position.referenceNormal = TurnDirection(*position.referenceNormal);
    // The number belongs to a triangle at the old angle, so it can't come along to the new one.
    position.SetSphereTriangle(krToolPosition::NoTriangle);
    if (!position.GetReservoir()) return;
    // A position in a reservoir may have a reservoir of its own, so the call goes down through all
    // levels. Left unturned, these would stand at the old angle when a cut is interpolated along
    // them.
    for (const auto& taken : *position.GetReservoir()) (*this)(*taken);
  }

 private:
  Point TurnDirection(Point direction) const { return direction.Rotate(rotation_); }
  Point TurnPoint(const Point& point) const { return origin_ + TurnDirection(point - origin_); }

  Point origin_;
  double angle_;
  cadcam::krMatrix<double, 3, 3> rotation_;
};

}  // namespace

krToolPositionCreator::PositionPtr krToolPositionCreator::CreateAt(double t, double angle,
                                                                   bool isLeadingToTrailing) const {
  auto position = std::make_shared<krToolPosition>();
  position->SetT(t);
  position->SetAngleAroundPart(angle);
  UpdateSphereCenter(*position, isLeadingToTrailing, true, true);
  return position;
}

krToolPositionCreator::PositionPtr krToolPositionCreator::CreateToolPositionByPoint(
    const Point& sphereCenter) const {
  const auto place = layer_.cylCoordSpace->ToCylindrical(sphereCenter);
  const krContour& contour = *layer_.contour->GetContour();
  auto position = std::make_shared<krToolPosition>();
  position->SetT(contour.GetTAtPoint(place.radius, place.height));
  position->SetAngleAroundPart(place.angle);
  const krContourElement element = contour.FindT(position->GetT());
  const cadcam::krTPoint2d<double> normal = element.GetUnitNormal();
  // The inverse of what UpdateSphereCenter does: with a tool radius of 3, a centre that lies 5 off
  // the contour along its normal gives a layer distance of 2, and 2 + 3 along the normal lead back
  // to it.
  position->SetLayerDistance(
      (cadcam::krTPoint2d<double>(place.radius, place.height) - element.GetPoint()).Dot(normal) -
      layer_.toolRadius);
  UpdateSphereCenter(*position, false, true, true);
  // The centre rebuilt from t, angle and distance can miss the given one, by rounding or beside a
  // corner where the normal doesn't pass through it. The given one therefore has the last word.
  position->SetSphereCenter(sphereCenter);
  return position;
}

krToolPositionCreator::PositionPtr krToolPositionCreator::CreateToolPositionOnSurface(
    const krPosition& position, bool isLeadingToTrailing, double angleHint) const {
  auto created =
      CreateAt(position.GetV(), mathdef::WrapToNearest(angleHint, position.u, kTurn), isLeadingToTrailing);
  created->SetOnSurface(true);
  created->flank = position.opens ? krFlank::Left : krFlank::Right;
  if (usesWitness_) {
    created->SetSphereTriangle(position.witness);
  } else if (layer_.bladeChecker) {
    created->SetSphereTriangle(layer_.bladeChecker->FindNearestTriangle(created->GetSphereCenter()));
  }
  return created;
}

krToolPositionCreator::PositionPtr krToolPositionCreator::CreateToolPositionInterpolatedInArea(
    const krPosition& leftWall, double fraction, bool isLeadingToTrailing, double angleHint) const {
  const krPosition& rightWall = leftWall.GetChainedPosition(true);
  if (fraction <= 0) return CreateToolPositionOnSurface(leftWall, isLeadingToTrailing, angleHint);
  if (fraction >= 1) return CreateToolPositionOnSurface(rightWall, isLeadingToTrailing, angleHint);
  // Walls may lie on both sides of the zero angle: from 6.0 to 0.5 the difference of -5.5 becomes
  // a width of about 0.78. A width of 0 means that the area starts and ends at the same angle, and
  // counts as a whole turn.
  const double width = mathdef::PositiveModulo(rightWall.u - leftWall.u, kTurn);
  const double angle = leftWall.u + (width > 0 ? width : kTurn) * fraction;
  return CreateAt(leftWall.GetV(), mathdef::WrapToNearest(angleHint, angle, kTurn), isLeadingToTrailing);
}

double krToolPositionCreator::GetWidth(const krToolPosition& left, const krToolPosition& right) {
  constexpr double kOverlap = 0.5;
  const double width = right.GetAngleAroundPart() - left.GetAngleAroundPart();
  if (width >= -kOverlap && width <= kTurn + kOverlap) return width;
  // Angles that are whole turns apart are brought together here: from 6.0 to 0.4 the width is
  // about 0.68. The shift by 1e-9 keeps a width that rounding has put just below a whole number of
  // turns near 0, instead of making it nearly a full turn.
  return mathdef::PositiveModulo(width + 1e-9, kTurn) - 1e-9;
}

krToolPositionCreator::PositionPtr krToolPositionCreator::CreateToolPositionInterpolatedInArea(
    const krToolPosition& left, const krToolPosition& right, double fraction,
    bool isLeadingToTrailing) const {
  const double width = GetWidth(left, right);
  // What belongs to a wall comes from that wall.
  const krToolPosition& nearer = fraction < 0.5 ? left : right;
  auto created = std::make_shared<krToolPosition>(nearer);
  created->SetReservoir({});
  created->SetSideTiltReport({});
  created->isTemporary = false;
  // Between the walls the ball touches neither, so the contact copied from the nearer one has to
  // go. At exactly 0 or 1 it stays.
  if (fraction > 0 && fraction < 1) {
    created->SetOnSurface(false);
    created->SetSphereTriangle(krToolPosition::NoTriangle);
  }
  created->SetAngleAroundPart(left.GetAngleAroundPart() + width * fraction);
  created->SetLayerDistance(left.GetLayerDistance() +
                            (right.GetLayerDistance() - left.GetLayerDistance()) * fraction);
  // Leaves the tool's direction alone, since that is mixed from both walls below. The axis to tilt
  // around has to be renewed before UpdateToolDirReverse reads the tilts off the new direction.
  UpdateSphereCenter(*created, isLeadingToTrailing, true);
  // Directions turn about the wheel's axis together with their place: in a wide channel those of the walls
  // may point against each other. The lead is measured from the cut's.
  const auto& space = *layer_.cylCoordSpace;
  const auto turn = [&space](const Point& direction, double angle) {
    auto place = space.ToCylindrical(space.GetOrigin() + direction);
    place.angle += angle;
    return space.ToCartesian(place) - space.GetOrigin();
  };
  const auto mix = [&](const Point& atLeft, const Point& atRight) {
    // Both directions are first brought to the new angle and only then mixed. With a width of 2
    // and a fraction of 0.25, the left one turns by 0.5 and the right one by -1.5, which is the
    // same place.
    return mathdef::TurnTowards(turn(atLeft, width * fraction), turn(atRight, width * (fraction - 1)),
                                fraction);
  };
  created->SetToolDir(mix(left.GetToolDir(), right.GetToolDir()));
  // A zero vector stands for a missing cut direction. If either wall lacks one, the copy keeps
  // what the nearer wall had.
  if (left.GetCutDir() != Point() && right.GetCutDir() != Point())
    created->SetCutDir(mix(left.GetCutDir(), right.GetCutDir()));
  UpdateToolDirReverse(*created);
  return created;
}

krToolPositionCreator::PositionPtr krToolPositionCreator::CreateToolPositionDetached(
    const krToolPosition& from, double t, double angle, uint64_t triangle, bool isLeadingToTrailing) const {
  auto created = from.Clone();
  created->SetReservoir({});
  created->SetT(t);
  created->SetAngleAroundPart(angle);
  created->SetSphereTriangle(triangle);
  // Flank, tilts and layer distance come from the copied position. The tool's direction is built
  // anew from these tilts, as the old one belonged to another place.
  UpdateSphereCenter(*created, isLeadingToTrailing, true, true);
  return created;
}

void krToolPositionCreator::UpdateSphereCenter(krToolPosition& position, bool isLeadingToTrailing,
                                               bool renewsTiltAround, bool renewsToolDir) const {
  const auto& space = *layer_.cylCoordSpace;
  const krContourElement element = layer_.contour->FindT(position.GetT());
  const cadcam::krTPoint2d<double> normal = element.GetUnitNormal();
  const cadcam::krTPoint2d<double> center =
      element.GetPoint() + normal * (position.GetLayerDistance() + layer_.toolRadius);
  const double angle = position.GetAngleAroundPart();
  position.SetR(center.x);
  position.SetH(center.y);
  position.SetSphereCenter(space.ToCartesian({center.x, center.y, angle}));
  position.SetHubDir(TurnAboutAxis(space, normal, angle));

  if (renewsTiltAround && layer_.tiltsAroundToolpath) {
    // Without a twist the axis runs along the contour's tangent in the meridian plane; a twist
    // leans it towards the direction round the part. For cuts from leading to trailing it points
    // the other way.
    const double twist = twistAngle_ ? twistAngle_(position.GetT()) : 0;
    const Point along = TurnAboutAxis(space, element.GetTangent().Normalized(), angle) * std::cos(twist) +
                        space.GetTangentDirection(angle) * std::sin(twist);
    position.SetTiltAround(isLeadingToTrailing ? -along : along);
  }
  // Has to come last, because the tilts are applied to the hub direction and tilt axis set above.
  if (renewsToolDir) UpdateToolDir(position);
}

void krToolPositionCreator::TurnAboutPart(krToolPosition& position, double angle) const {
  PartTurn(*layer_.cylCoordSpace, angle)(position);
}

void krToolPositionCreator::TurnAboutPart(krSlice& slice, double angle) const {
  // One rotation serves the whole slice. A position must not occur twice in it, reservoirs
  // included, as each occurrence would turn it again.
  const PartTurn turn(*layer_.cylCoordSpace, angle);
  for (const auto& cut : slice) {
    for (const auto& position : *cut) turn(*position);
  }
}

void krToolPositionCreator::GoRoundPart(krCut& cut, double tolerance) const {
  // New positions go in before "to", from which the loop then goes on, so they aren't divided
  // again. Iterators have to stay valid when the cut grows.
  for (auto from = cut.begin(), to = from; from != cut.end() && ++to != cut.end(); from = to) {
    const krToolPosition &start = **from, &end = **to;
    // So close to the axis a chord can hardly stray, and the division by the radius below would
    // fail at 0.
    if (start.GetR() <= tolerance) continue;
    const double angle = start.GetAngleAroundPart();
    const double turn = std::remainder(end.GetAngleAroundPart() - angle, kTurn);
    // The longest turn whose chord stays within the tolerance of its arc, which must be above 0.
    // With a radius of 50 and a tolerance of 0.01 it is about 0.04, so a turn of 0.5 is cut into
    // 13 steps by 12 new positions.
    const double step = 2 * std::acos(1 - tolerance / start.GetR());
    const int count = static_cast<int>(std::ceil(std::abs(turn) / step));
    for (int i = 1; i < count; ++i) {
      const double share = static_cast<double>(i) / count;
      const PositionPtr between = CreateToolPositionInterpolatedAlongCut(start, end, share);
      between->SetAngleAroundPart(angle + share * turn);  // not as on the chord
      UpdateSphereCenter(*between);
      cut.insert(to, between);
    }
  }
}

void krToolPositionCreator::FollowLayer(krCut& cut, double tolerance) const {
  constexpr double kLongestHalf = 0.9;  // of the way that it halves
  const auto getHeight = [this](const krToolPosition& position) {
    return layer_.contour->GetContour()->GetSignedDistance(*layer_.cylCoordSpace, position.GetSphereCenter());
  };
  for (auto from = cut.begin(), to = from; from != cut.end() && (to = std::next(from)) != cut.end();) {
    const PositionPtr middle = CreateToolPositionInterpolatedAlongCut(**from, **to, 0.5);
    // The middle should be as high above the contour as its ends are on average: with both at 2
    // and the middle at 1.7, it rises by 0.3 along the hub direction. A negative value lowers it.
    const double rise = (getHeight(**from) + getHeight(**to)) / 2 - getHeight(*middle);
    const Point &start = (*from)->GetSphereCenter(), &end = (*to)->GetSphereCenter();
    const Point raised = middle->GetSphereCenter() + middle->GetHubDir() * rise;
    // Steps get shorter each time, or it would never end beside a corner of the layer.
    const double length = cadcam::Distance(start, end), longest = kLongestHalf * length;
    if (std::abs(rise) <= tolerance || length <= tolerance || cadcam::Distance(start, raised) > longest ||
        cadcam::Distance(end, raised) > longest) {
      from = to;
      continue;
    }
    middle->SetSphereCenter(raised);
    const auto place = layer_.cylCoordSpace->ToCylindrical(middle->GetSphereCenter());
    middle->SetR(place.radius);
    middle->SetH(place.height);
    // "from" stays where it is, so the next pass checks the first half of the divided step. The
    // loop moves on only when that half needs no further position.
    cut.insert(to, middle);
  }
}

}  // namespace RotConfSpace
