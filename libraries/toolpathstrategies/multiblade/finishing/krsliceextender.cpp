/*
 * Plans a ramp, the angle about the part as a function of t, and walks along it with a ball held
 * at the layer's height. Except through ExtendStart, the lengths first grow by what trimming took
 * away and by the reach asked for. At each step the planned angle, plus what the ball was turned
 * aside so far, is moved out of the blades and then of the check surfaces. The walk ends where the
 * ball would have to jump or pass the part's axis.
 */
#include "toolpathstrategies/multiblade/finishing/krsliceextender.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "mathdef/krpiecewisequadraticmap.h"
#include "meshtools/revolved/krcontour.h"

namespace RotConfSpace {

// As t falls from the leading to the trailing edge, a slice that runs this way is lengthened to
// lower t at its end and to higher t at its start.
struct krSliceExtender::End {
  bool isStart;
  bool isLeadingToTrailing;  // the travel there
  bool GoesToLowerT() const { return isStart != isLeadingToTrailing; }
};

namespace {

// How the angle changes with t at an end of a cut, by the end and two positions before it. Round a blade's
// edge t hardly changes there: what is left is rounding, and must not turn the cut back. Straight on from
// there it would run over the next channel: it goes no farther aside than ahead.
double GetAngleSlope(const krToolPosition& end, const krToolPosition& first, const krToolPosition& second) {
  constexpr double kLeastRate = 1e-9;
  const double angle = end.GetAngleAroundPart();
  const auto getAngle = [&](const krToolPosition& position) {
    return mathdef::WrapToNearest(angle, position.GetAngleAroundPart(), 2 * mathdef::kPi);
  };
  // Both rates are per step inwards from the end. With t at 10, 9, 8 and angles of 0.3, 0.29, 0.28
  // they are -0.01 for the angle and -1 for t, and the slope is 0.01.
  const double angleRate =
      krQuadraticFit::ThroughThreePoints(0, angle, 1, getAngle(first), 2, getAngle(second)).b;
  const double tRate = krQuadraticFit::ThroughThreePoints(0, end.GetT(), 1, first.GetT(), 2, second.GetT()).b;
  if (angleRate == 0) return 0;
  const double inwards = first.GetT() < end.GetT() ? -1 : 1;
  // At a radius of 50 this is 0.02 per t, which is 1 aside for 1 ahead.
  const double steepest = end.GetR() > 0 ? 1 / end.GetR() : 0;
  return std::clamp(inwards * angleRate / std::max(inwards * tRate, kLeastRate), -steepest, steepest);
}

}  // namespace

void krSliceExtender::operator()(krSlice& slice) {
  slice.Filter();
  if (slice.empty()) return;
  const Lengths &leading = options_.atLeadingEdge, &trailing = options_.atTrailingEdge;
  // A cut all around comes back to the edge it began at, so both ends take that edge's lengths but
  // travel opposite ways there.
  if (slice.IsAllAround()) {
    const bool startsAtLeadingEdge = slice.StartNearLeadingEdge();
    const Lengths& lengths = startsAtLeadingEdge ? leading : trailing;
    ExtendPastTrim(slice, {true, startsAtLeadingEdge}, lengths);
    ExtendPastTrim(slice, {false, !startsAtLeadingEdge}, lengths);
  } else {
    const bool isLeadingToTrailing = slice.IsLeadingToTrailing();
    ExtendPastTrim(slice, {true, isLeadingToTrailing}, isLeadingToTrailing ? leading : trailing);
    ExtendPastTrim(slice, {false, isLeadingToTrailing}, isLeadingToTrailing ? trailing : leading);
  }
}

void krSliceExtender::ExtendStart(krSlice& slice, const Lengths& lengths, bool isLeadingToTrailing) const {
  Extend(slice, {true, isLeadingToTrailing}, lengths);
}

void krSliceExtender::ExtendPastTrim(krSlice& slice, const End& end, const Lengths& lengths) const {
  const krCut& cut = end.isStart ? *slice.front() : *slice.back();
  if (cut.empty()) return;
  Extend(slice, end, GetLengths(slice, end, lengths, (end.isStart ? cut.front() : cut.back())->GetT()));
}

krSliceExtender::Lengths krSliceExtender::GetLengths(const krSlice& slice, const End& end, Lengths lengths,
                                                     double t) const {
  const krSlice::Extension& additional =
      end.isStart ? slice.GetAdditionalStartExtension() : slice.GetAdditionalEndExtension();
  lengths.tangential += additional.distance;
  // What the lengths fall short of is added to the straight piece. From t = 10 down to 4 with
  // lengths of 1, 2 and 1, 2 are missing, and tangential grows from 1 to 3.
  const auto reach = [&](double lowest, double highest) {
    const double missing = (end.GoesToLowerT() ? t - lowest : highest - t) -
                           (lengths.tangential + lengths.bend + lengths.radial);
    lengths.tangential += std::max(missing, 0.0);
  };
  if (options_.reach) reach(options_.reach->first, options_.reach->second);
  if (options_.reachesUntrimmedRange && slice.HasUntrimmedTRange())
    reach(slice.GetUntrimmedTStart(), slice.GetUntrimmedTEnd());
  // The whole extension then runs along the meridian.
  if (additional.isRadial) return {0, 0, lengths.tangential + lengths.bend + lengths.radial};
  return lengths;
}

void krSliceExtender::Extend(krSlice& slice, const End& end, const Lengths& lengths) const {
  krCut& cut = end.isStart ? *slice.front() : *slice.back();
  if (cut.empty() || cut.IsClosed() || !(end.isStart ? cut.isStartComplete : cut.isEndComplete)) return;
  const krToolPosition last = end.isStart ? *cut.front() : *cut.back();
  const double total = lengths.tangential + lengths.bend + lengths.radial;
  if (!(total > 0)) return;

  cut.SetHeights();
  const auto getBefore = [&](double distance) {
    return cut.GetPointByHeight(end.isStart ? distance : cut.GetLength() - distance);
  };
  const auto before = getBefore(options_.samplingDistance);
  const bool isRising = last.GetT() > before->GetT();  // beyond the end
  // Along the travel t rises if isRising differs from isStart. Together with the sense round the
  // blade this tells the flank, and so the side to which the ball leaves it.
  const bool turnsToLargerAngles = slice.IsClockwise() != (isRising != end.isStart);
  krRamp ramp;
  ramp.x = last.GetT();
  ramp.y = last.GetAngleAroundPart();
  ramp.straightLength = lengths.tangential;
  ramp.bendLength = lengths.bend;
  ramp.levelLength = lengths.radial;
  ramp.slope = GetAngleSlope(last, *before, *getBefore(2 * options_.samplingDistance));
  ramp.isReversed = end.GoesToLowerT();
  const krPiecewiseQuadraticMap angles = BuildRampMap(ramp);

  const double height = last.GetLayerDistance() + blades_->GetRadius();
  // Once turned aside, the ball keeps that shift instead of swinging back: planned at 0.30 and
  // moved to 0.32, it tries 0.33 where the ramp says 0.31.
  double turned = 0;
  const auto getCenter = [&](double t) {
    const krContourElement element = contour_->FindT(t);
    return element.GetPoint() + element.GetUnitNormal() * height;
  };
  // Farther than a ball's radius off it would have to jump.
  const auto getContact = [&](double way) {
    const double t = last.GetT() + (isRising ? way : -way);
    const auto center = getCenter(t);
    const krBallOnContourCollisionChecker::Ball ball{center.x, center.y};
    const auto moveOut = [&](const krBallOnContourCollisionChecker& checker, double angle) {
      return checker.MoveOutOfCollision(ball, angle, turnsToLargerAngles,
                                        krBallOnContourCollisionChecker::NoTriangle,
                                        blades_->GetRadius() / ball.r);
    };
    auto contact = moveOut(*blades_, angles.Evaluate(t) + turned);
    // Goes on from the angle that the blades allow. The triangle stays that of the blades, so
    // touching a check surface doesn't make a position count as on the surface.
    if (checkSurfaces_) contact.angle = moveOut(*checkSurfaces_, contact.angle).angle;
    return contact;
  };
  // False where the ball would have to jump.
  const auto extendTo = [&](double way) {
    const double t = last.GetT() + (isRising ? way : -way);
    const auto contact = getContact(way);
    const double shift = contact.angle - (angles.Evaluate(t) + turned);
    const auto added = creator_->CreateToolPositionDetached(last, t, contact.angle, contact.triangle,
                                                            end.isLeadingToTrailing);
    // Checked before anything is changed, so a refused position leaves the cut and the shift as
    // they were.
    if (std::abs(added->GetR() * shift) > blades_->GetRadius()) return false;
    turned += shift;
    added->SetOnSurface(contact.triangle != krToolPosition::NoTriangle);
    added->SetIsExtended(true);
    end.isStart ? cut.push_front(added) : cut.push_back(added);
    return true;
  };

  const auto getWay = [&](double way) {  // of a ball that nothing turns aside
    const double t = last.GetT() + (isRising ? way : -way), angle = angles.Evaluate(t);
    const auto center = getCenter(t);
    return krToolPosition::Point(center.x * std::cos(angle), center.x * std::sin(angle), center.y);
  };

  // Where the ball is turned aside steps are as short as asked for. Elsewhere the straight way between them
  // stays that near to the arc: about the part, or round a corner of the layer.
  // Beyond the part's axis the ball would cut on its other side.
  const auto [lowestT, highestT] = contour_->GetContour()->FindEndsAtAxis();
  const double toAxis = end.GoesToLowerT() ? last.GetT() - lowestT : highestT - last.GetT();
  const double shortest = options_.stepLength;
  const double longStep = std::max(shortest, 0.1 * blades_->GetRadius());
  // Rounded down, so that several steps are no shorter than longStep: a total of 5 with a radius
  // of 3 and a step length of 0.1 gives 16 steps of 0.3125.
  const int stepCount = std::max(1, static_cast<int>(total / longStep));
  for (int i = 0; i < stepCount; ++i) {
    const double from = total * i / stepCount, to = total * (i + 1) / stepCount;
    if (to > toAxis) return;
    const double bulge = cadcam::Distance(getWay((from + to) / 2), (getWay(from) + getWay(to)) / 2);
    // The comparison is exact: a ball counts as free if it comes back with the very angle it was
    // given.
    const bool isFree = getContact(to).angle == angles.Evaluate(last.GetT() + (isRising ? to : -to)) + turned;
    // The bulge shrinks with the square of the number of parts, so 0.04 against an allowed 0.01
    // takes 2. Where the ball is turned aside, 0.3125 / 0.1 takes 4.
    const double share = isFree ? std::sqrt(bulge / shortest) : (to - from) / shortest;
    const int parts = shortest > 0 ? std::max(1, static_cast<int>(std::ceil(share))) : 1;
    for (int k = 1; k <= parts; ++k) {
      if (!extendTo(from + (to - from) * k / parts)) return;
    }
  }
}

}  // namespace RotConfSpace
