// The half of krToolPositionCreator that needs no layer.
#include <algorithm>
#include <cmath>
#include <iterator>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;

double Mix(double a, double b, double fraction) {
  return a + (b - a) * fraction;
}

// Directions that were never set are zero.
Point TurnKnown(const Point& a, const Point& b, double fraction) {
  // If both are unknown, the result is zero as well.
  if (a == Point()) return b;
  return b == Point() ? a : mathdef::TurnTowards(a, b, fraction);
}

// The place on the straight way between two others, in coordinates around the axis.
void SetCylindricalPlace(krToolPosition& position, const krToolPosition& a, const krToolPosition& b,
                         double fraction) {
  // Puts a at angle 0 and b at the turn between them. Two radii of 10 a quarter turn apart give x
  // = y = 5 halfway, so the radius shrinks to 7.07 at 45 degrees.
  const double turn = b.GetAngleAroundPart() - a.GetAngleAroundPart();
  const double x = Mix(a.GetR(), b.GetR() * std::cos(turn), fraction);
  const double y = b.GetR() * std::sin(turn) * fraction;
  position.SetR(std::hypot(x, y));
  position.SetH(Mix(a.GetH(), b.GetH(), fraction));
  // Without radii the angles still tell the way.
  position.SetAngleAroundPart(a.GetAngleAroundPart() +
                              (a.GetR() > 0 && b.GetR() > 0
                                   ? std::atan2(y, x)
                                   : mathdef::WrapToNearest(0, turn, 2 * mathdef::kPi) * fraction));
}

// The frame in which tilts are measured: away from the hub, along the axis to tilt around, and sideways.
struct TiltFrame {
  // The hub direction must have unit length, or the projection below would leave part of it in the
  // axis.
  explicit TiltFrame(const krToolPosition& position) : up(position.GetHubDir()) {
    const Point& wanted =
        position.GetTiltAround() == Point() ? position.GetCutDir() : position.GetTiltAround();
    const Point level = wanted - up * wanted.Dot(up);
    // An axis along the hub direction leaves nothing to normalize, so a perpendicular one stands
    // in.
    along = level.SquaredLength() > 1e-24 ? level.Normalized() : cadcam::GetPerpendicular(up);
    // Mirroring the side lets the same positive side tilt lean the tool to the other hand.
    side = along.Cross(up) * (position.IsTiltLeft() ? -1 : 1);
  }
  Point up, along, side;
};

// One of the stretches from a position over those taken out behind it to the next one.
struct Stretch {
  const krToolPosition* before;
  const krToolPosition* after;
  krToolPosition::Reservoir::iterator afterInReservoir;
  double fraction;
};

// Asks about the stretches in order and stops at the first that contains accepts, or else at the
// last one. The callback may also set the fraction, which is why it is called even where its
// answer no longer matters. Without a reservoir the iterator stays unset and must not be used.
template <class Contains>
Stretch FindStretch(const krToolPosition& before, const krToolPosition& after, const Contains& contains) {
  Stretch stretch{&before, &after, {}, 0};
  if (!before.GetReservoir()) {
    contains(stretch);
    return stretch;
  }
  auto& reservoir = *before.GetReservoir();
  for (auto i = reservoir.begin(); i != reservoir.end(); ++i) {
    stretch.after = i->get();
    stretch.afterInReservoir = i;
    if (contains(stretch)) return stretch;
    stretch.before = stretch.after;
  }
  stretch.after = &after;
  stretch.afterInReservoir = reservoir.end();
  contains(stretch);
  return stretch;
}

double GetShare(double from, double to, double value) {
  // Works for falling ranges too: 4 between 5 and 3 gives 0.5. Equal ends would divide by zero.
  return from == to ? 0 : std::clamp((value - from) / (to - from), 0.0, 1.0);
}

// Positions that were taken out keep the shape of the cut, not how the tool leans: it may have been tilted
// since.
krToolPositionCreator::PositionPtr CreateIn(const Stretch& stretch, krToolPosition& before,
                                            const krToolPosition& after, double share) {
  auto created = krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(
      *stretch.before, *stretch.after, stretch.fraction);
  if (before.GetReservoir()) {
    auto& reservoir = *before.GetReservoir();
    auto rest = std::make_shared<krToolPosition::Reservoir>();
    // Splits the reservoir at the new position. With three positions taken out and a place found
    // between the first two, before keeps the first and the new one gets the others, so the order
    // along the cut survives. This changes before.
    rest->splice(rest->end(), reservoir, stretch.afterInReservoir, reservoir.end());
    if (!rest->empty()) created->SetReservoir(rest);
    created->SetToolDir(TurnKnown(before.GetToolDir(), after.GetToolDir(), share));
    // The tilts still belong to the direction mixed within the stretch and have to follow the new
    // one.
    krToolPositionCreator::UpdateToolDirReverse(*created);
  }
  return created;
}

}  // namespace

Point krToolPositionCreator::AxisLimit::Keep(const Point& direction) const {
  const double angle = mathdef::GetAngle3d(axis, direction);
  const double allowed = std::clamp(angle, lowest, highest);
  // The clamp returns an angle within the limits unchanged, so the exact comparison holds and such
  // directions pass untouched.
  if (allowed == angle) return direction;
  const Point sideways = direction - axis * direction.Dot(axis);
  const Point away =
      sideways.SquaredLength() > 1e-24 ? sideways.Normalized() : cadcam::GetPerpendicular(axis);
  // Turns the direction within the plane it spans with the axis: at 50 degrees with a highest
  // angle of 30 it ends at 30. The axis must have unit length.
  return axis * std::cos(allowed) + away * std::sin(allowed);
}

misc::krAutoPointer<krToolPositionCreator> krToolPositionCreator::GetLayerIndependendCreator() const {
  misc::krAutoPointer<krToolPositionCreator> creator(new krToolPositionCreator);
  // The axis limit is the only member that UpdateToolDir reads.
  creator->axisLimit_ = axisLimit_;
  return creator;
}

double krToolPositionCreator::InterpolateBladePosition(double a, double b, double fraction) {
  if (a == -1 || b == -1) return -1;
  // Blade positions go round in a circle of 4, and -1 means none. Halfway from 3.5 to 0.5 the
  // second becomes 4.5, the mix 4, and the result 0.
  return mathdef::PositiveModulo(Mix(a, mathdef::WrapToNearest(a, b, 4), fraction), 4);
}

krToolPositionCreator::PositionPtr krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(
    const krToolPosition& before, const krToolPosition& after, double fraction) {
  // What can't be mixed comes from the nearer one.
  auto created = std::make_shared<krToolPosition>(fraction < 0.5 ? before : after);
  // The reservoir belongs to the way behind the position copied from; CreateIn hands the new one
  // its own share.
  created->SetReservoir({});
  created->SetSideTiltReport({});
  created->isTemporary = created->isMarked = created->isColliding = false;
  created->keepsDirection = created->isEndMarker = false;

  const auto mix = [fraction](const auto& a, const auto& b) { return a + (b - a) * fraction; };
  created->SetSphereCenter(mix(before.GetSphereCenter(), after.GetSphereCenter()));
  SetCylindricalPlace(*created, before, after, fraction);
  created->SetT(mix(before.GetT(), after.GetT()));
  created->SetHeight(mix(before.GetHeight(), after.GetHeight()));
  created->SetLayerDistance(mix(before.GetLayerDistance(), after.GetLayerDistance()));
  created->SetBladePosition(
      InterpolateBladePosition(before.GetBladePosition(), after.GetBladePosition(), fraction));
  // Where only one side has a value, that of the nearer position stays, even if it is none.
  if (before.v && after.v) created->v = mix(*before.v, *after.v);
  if (before.referencePoint && after.referencePoint)
    created->referencePoint = mix(*before.referencePoint, *after.referencePoint);
  if (before.referenceNormal && after.referenceNormal)
    created->referenceNormal = mix(*before.referenceNormal, *after.referenceNormal);
  if (before.leastLean && after.leastLean) created->leastLean = mix(*before.leastLean, *after.leastLean);

  created->SetHubDir(TurnKnown(before.GetHubDir(), after.GetHubDir(), fraction));
  created->SetCutDir(TurnKnown(before.GetCutDir(), after.GetCutDir(), fraction));
  created->SetTiltAround(TurnKnown(before.GetTiltAround(), after.GetTiltAround(), fraction));
  created->SetToolDir(TurnKnown(before.GetToolDir(), after.GetToolDir(), fraction));
  // Has to come last: the tilts are measured in the frame of the hub, cut and tilt directions set
  // above.
  UpdateToolDirReverse(*created);
  return created;
}

krToolPositionCreator::PositionPtr krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByT(
    const krToolPosition& before, const krToolPosition& after, double t) {
  auto created =
      CreateToolPositionInterpolatedAlongCut(before, after, GetShare(before.GetT(), after.GetT(), t));
  // Outside the range the place stops at the nearer end, but the position still carries the t
  // asked for.
  created->SetT(t);
  return created;
}

krToolPositionCreator::PositionPtr
krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByTUsingReservoir(krToolPosition& before,
                                                                               const krToolPosition& after,
                                                                               double t) {
  const Stretch found = FindStretch(before, after, [t](Stretch& stretch) {
    const double from = stretch.before->GetT(), to = stretch.after->GetT();
    stretch.fraction = GetShare(from, to, t);
    // True when t lies between both ends or on one of them, whether t rises or falls along the
    // cut.
    return (t - from) * (t - to) <= 0;
  });
  // The fraction places the position within the stretch, while this share over the whole way turns
  // the tool.
  auto created = CreateIn(found, before, after, GetShare(before.GetT(), after.GetT(), t));
  created->SetT(t);
  return created;
}

krToolPositionCreator::PositionPtr
krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByHeightUsingReservoir(
    krToolPosition& before, const krToolPosition& after, double height) {
  // Heights only count the way between the two themselves: the longer way over the others is shared out
  // evenly.
  double way = 0;
  FindStretch(before, after, [&way](const Stretch& stretch) {
    way += cadcam::Distance(stretch.before->GetSphereCenter(), stretch.after->GetSphereCenter());
    // Never accepting a stretch makes the search visit them all, so that way becomes the full
    // length.
    return false;
  });
  const double share = GetShare(before.GetHeight(), after.GetHeight(), height);
  double rest = share * way;
  const Stretch found = FindStretch(before, after, [&rest](Stretch& stretch) {
    const double length =
        cadcam::Distance(stretch.before->GetSphereCenter(), stretch.after->GetSphereCenter());
    // Stretches of 2, 3 and 5 with a share of 0.4 leave 4 to go: the first takes 2, and the second
    // is met at 2/3. The limit of 1 also covers a remainder from rounding at the last stretch.
    stretch.fraction = length > 0 ? std::min(rest / length, 1.0) : 0;
    rest -= length;
    return rest <= 0;
  });
  auto created = CreateIn(found, before, after, share);
  created->SetHeight(height);
  return created;
}

void krToolPositionCreator::UpdateToolDir(krToolPosition& position) const {
  const TiltFrame frame(position);
  const double lead = position.GetLeadTilt(), side = position.GetSideTilt();
  Point direction = ((frame.up * std::cos(side) + frame.side * std::sin(side)) * std::cos(lead) +
                     frame.along * std::sin(lead))
                        .Normalized();
  // The limit changes the direction only; lead and side tilt keep the values they had.
  if (axisLimit_) direction = axisLimit_->Keep(direction);
  position.SetToolDir(direction);
}

void krToolPositionCreator::UpdateToolDirReverse(krToolPosition& position) {
  const TiltFrame frame(position);
  const Point& direction = position.GetToolDir();
  position.SetLeadTilt(mathdef::SafeAsin(direction.Dot(frame.along), 1e-10));
  // The inverse of UpdateToolDir: both products contain the cosine of the lead, which cancels out,
  // so the side tilt comes out right for leads below 90 degrees.
  position.SetSideTilt(std::atan2(direction.Dot(frame.side), direction.Dot(frame.up)));
}

}  // namespace RotConfSpace
