/*
 * Measures the fillet between hub and blade with a ball that rests on the hub contour and is
 * turned about the axis until it meets the blade. A ball smaller than the fillet touches its flat
 * foot, a larger one passes over that and touches steeper ground; the size between the two is the
 * radius. It is taken in the middle of the longest cut on the longer flank, and on the other flank
 * too if the result seems too large.
 */
#include "toolpathstrategies/multiblade/finishing/krfilletradiusfinder.h"

#include <algorithm>
#include <cmath>

#include "cadcam/spatial/closestpointontriangle.h"
#include "engine/slicer/krcontourlayerdefinition.h"
#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/finishing/krfindlongestonsurfaceslices.h"

namespace RotConfSpace {
namespace {

constexpr double kFootAngle = mathdef::kPi / 6;  // a blade rises more steeply than this from the hub

constexpr auto isShorter = [](const auto& a, const auto& b) { return a->GetLength() < b->GetLength(); };

}  // namespace

double krFilletRadiusFinder::FindFilletRadius(krImpellerLayer& layer, double largestOnOneFlank) const {
  const auto area = krFindLongestOnSurfaceSlices::CreateRoughingArea(layer);
  if (!area) return 0;
  std::vector<std::shared_ptr<krSlice>> flanks;
  for (const auto& [place, slice] : *area) {
    slice->SetHeights();
    flanks.push_back(slice);
  }
  if (isShorter(flanks.front(), flanks.back())) std::ranges::reverse(flanks);
  const double radius = FindRadiusInMiddle(*flanks.front());
  // With a limit of 5, a radius of 4 is returned at once, while 8 is checked against the other
  // flank and the smaller one wins.
  return radius > largestOnOneFlank ? std::min(radius, FindRadiusInMiddle(*flanks.back())) : radius;
}

double krFilletRadiusFinder::FindRadiusInMiddle(const krSlice& slice) const {
  krCut& cut = **std::max_element(slice.begin(), slice.end(), isShorter);
  double lowest, highest;
  if (!cut.GetExtremeTs(lowest, highest)) {
    throw misc::krException(0, L"RotConfSpace::krFilletRadiusFinder::FindFilletRadius: GetExtremeTs failed");
  }
  // The first position at or past the middle: with t from 0.2 to 0.8, the first that reaches 0.5.
  const auto position = std::find_if(cut.begin(), cut.end(),
                                     [&](const auto& p) { return p->GetT() >= (lowest + highest) / 2; });
  return FindRadiusAtPosition(**position);
}

// The ball's radius is that of the checker and the growth.
krFilletRadiusFinder::Ball krFilletRadiusFinder::OffsetPoint(double t, double growth) const {
  const krContourElement element = contour_->FindT(t);
  const auto center = element.GetPoint() + element.GetUnitNormal() * (checker_->GetRadius() + growth);
  return {center.x, center.y, growth};
}

// Gives the angle at which the ball touches the foot, or nothing if it touches a steeper place.
std::optional<double> krFilletRadiusFinder::FindFoot(double t, double growth, double angle,
                                                     bool isBladeAbove) const {
  const Ball ball = OffsetPoint(t, growth);
  const auto contact =
      checker_->FindCollisionStatusChange(ball, angle, checker_->Check(ball, angle) != isBladeAbove);
  // Without contact the ball counts as still at the foot, so the search goes on to larger ones.
  if (contact.triangle == krBallOnContourCollisionChecker::NoTriangle) return angle;
  const auto center = space_->ToCartesian({ball.r, ball.h, contact.angle});
  const auto touched =
      cadcam::ClosestPointOnTriangle3d(checker_->GetTriangleByIndex(contact.triangle), center);
  // The hub's normal is turned to where the ball is, or the angle between both directions would
  // mean nothing.
  const auto hubDirection = TurnAboutAxis(*space_, contour_->FindT(t).GetUnitNormal(), contact.angle);
  if (touched != center && mathdef::GetAngle3d(hubDirection, center - touched) > kFootAngle) return {};
  return contact.angle;
}

double krFilletRadiusFinder::FindRadiusAtPosition(const krToolPosition& position) const {
  const double t = position.GetT(), radius = checker_->GetRadius(), accuracy = 1e-6 * radius;
  const bool isBladeAbove = position.flank != krFlank::Right;
  double angle = position.GetAngleAroundPart();
  // Each foot found becomes the start of the next search, while a ball that fits leaves the angle
  // as it was.
  const auto fits = [&](double growth) {
    const auto foot = FindFoot(t, growth, angle, isBladeAbove);
    if (foot) angle = *foot;
    return !foot;
  };
  // Growth counts from the checker's radius, so low stands for a ball of almost no size and high
  // for one of twice that radius.
  double low = 1e-12 - radius, high = radius;
  const double largest = std::max(contour_->GetContour()->GetLength(), 2 * radius);
  while (!fits(high)) {
    high *= 2;
    // No ball up to this size gets past the foot: 0 tells that no radius was found.
    if (!(high < largest)) return 0;
  }
  // Keeps low at a growth taken to meet the foot and high at one that fits.
  while (high - low > accuracy) {
    const double middle = (low + high) / 2;
    (fits(middle) ? high : low) = middle;
  }
  const double found = (high + low) / 2 + radius;
  if (found <= setBack_) return found;
  // Between hub and fillet is room now: a smaller ball touches the fillet at the foot's end already.
  const double cosine = std::cos(kFootAngle);
  // Solves radius - (radius + setBack_ - found) * cosine = found, for an arc that lies setBack_
  // farther out round the same centre. The factor is about 6.46: 2 found with 0.1 set back gives
  // 2.65.
  return found + setBack_ * cosine / (1 - cosine);
}

}  // namespace RotConfSpace
