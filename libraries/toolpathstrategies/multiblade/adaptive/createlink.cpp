/*
 * Links two paths by settling two circles and the way across in turn, since each depends on the
 * other. CreateTangentArc lays a whole circle at each path, FindArcTangentParameter finds where it
 * points along the crossing, and a new crossing between those places corrects the direction for
 * the next pass. Places are given by a along the profile and the angle b round the part, so b
 * counts as a length only after multiplying by the radius there.
 */
#include "toolpathstrategies/multiblade/adaptive/createlink.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "toolpathstrategies/multiblade/adaptive/connectbygeodesic.h"

namespace RotConfSpace {
namespace {

using mathdef::kPi;

// Where a whole circle runs into the direction (da, db).
double FindArcTangentParameter(const krCachedContour& profile, const krImpPrim& circle, double da,
                               double db) {
  // On a flat circle the samples lie 60 degrees apart, and directions less than 90 degrees off can
  // be compared, so the place sought has a usable sample on either side.
  constexpr int kSamples = 6;
  const double round = circle.GetLength();
  // Whether the direction lies to the left of the circle's; nothing where they are opposed.
  const auto isLeft = [&](double length) -> std::optional<bool> {
    const krImpPrim::Place place = circle.Evaluate(length);
    const double r = profile.FindT(place.a).x;
    // Both products have to be squared lengths, hence r * r. The sign below does without r, which
    // would scale both of its terms alike.
    if (!(place.db * db * r * r + place.da * da > 0)) return {};
    return place.da * db - place.db * da > 0;
  };
  std::optional<bool> before;
  for (int i = 0; i <= kSamples; ++i) {
    const auto side = isLeft(round * i / kSamples);
    if (!side || !before || *side == *before) {
      before = side;
      continue;
    }
    double low = round * (i - 1) / kSamples, high = round * i / kSamples, middle = low;
    while (high - low > 1e-14 * round) {
      middle = (low + high) / 2;
      (isLeft(middle) == before ? low : high) = middle;
    }
    return middle;
  }
  if (before) return 0;  // it begins and ends in the direction, but for rounding
  throw misc::krException(0, L"Paths on a layer can't be linked: a circle has no tangent in this direction");
}

}  // namespace

krImpPrimPtr CreateTangentArc(const misc::krAutoPointer<krCachedContour>& profile,
                              const krImpPrim::Place& start, double radius, bool isPositive, double length) {
  const double a = start.a;
  const krContourElement at = profile->FindT(a);
  const double r = at.x;
  krImpPrimArc::Data arc;
  arc.profile = profile;
  arc.radius = radius;
  arc.isPositive = isPositive;
  arc.length = length;
  if (start.da == 0) {
    const bool isAbove = isPositive == (start.db > 0);
    arc.a = isAbove ? a + radius : a - radius;
    arc.b = start.b;
    arc.startAngle = isAbove ? 1.5 * kPi : 0.5 * kPi;
    return std::make_shared<krImpPrimArc>(arc);
  }
  const bool isRight = isPositive == (start.da > 0);  // on the side of the circle with the larger b
  const double slope = start.db / start.da * (isRight ? -1 : 1);
  // The slope of the circle's other side where it passes a, by the place of its centre.
  const auto getSlope = [&](double center) {
    const double h = a - center, x = radius * radius - h * h;
    if (x <= 0) return h >= 0 ? 1e308 : -1e308;
    return (h * r + x * at.tangentX) / (std::sqrt(x) * r * r);
  };
  double low = a - radius, high = a + radius;
  // The slope falls from 1e308 to -1e308 between these two limits, so halving closes in on a
  // centre that fits. On a cylinder with r = 10 and radius 5, a slope of 0.1 gives h = 3.54: the
  // centre lies that far below a.
  while (high - low > 1e-15 * radius) {
    const double middle = (low + high) / 2;
    // With a large a, neighbouring doubles can lie farther apart than the limit above, and the
    // loop would never end.
    if (middle == low || middle == high) break;
    (slope < getSlope(middle) ? low : high) = middle;
  }
  arc.a = (low + high) / 2;
  const double h = a - arc.a, width = std::sqrt(std::max(0.0, radius * radius - h * h));
  const double angle = mathdef::SafeAsin(h / radius, 1e-10);
  arc.b = start.b + (isRight ? -width : width) / r;
  arc.startAngle = isRight ? angle : kPi - angle;
  return std::make_shared<krImpPrimArc>(arc);
}

krImpPrimPtr CreateLink(const misc::krAutoPointer<krCachedContour>& profile, const krImpPrim& from,
                        const krImpPrim& to, const krLinkOptions& options) {
  const double round = 2 * kPi * options.radius;
  const auto makeCircle = [&](krImpPrim::Place place, bool isBackwards) {
    // Taken from the path's own direction, before that is turned round for the second circle,
    // which runs backwards from the start of its path.
    const bool isPositive = (place.da > 0) != options.isTowardsLargerAngles;
    if (isBackwards) place = {place.a, place.b, -place.da, -place.db};
    return CreateTangentArc(profile, place, options.radius, isPositive, round);
  };
  const krImpPrimPtr first = makeCircle(from.GetEnd(), false), second = makeCircle(to.Evaluate(0), true);

  const double side = options.isTowardsLargerAngles ? 1 : -1;
  krImpPrim::Place leaving{0, 0, 0, side}, arriving{0, 0, 0, side};
  double firstLength = 0, secondLength = 0;
  krImpPrimPtr crossing;
  constexpr int kRefinements = 3;
  for (int i = 0; i <= kRefinements; ++i) {
    firstLength = FindArcTangentParameter(*profile, *first, leaving.da, leaving.db);
    secondLength = FindArcTangentParameter(*profile, *second, -arriving.da, -arriving.db);
    const krImpPrim::Place p = first->Evaluate(firstLength), q = second->Evaluate(secondLength);
    crossing = options.isShortest ? ConnectByGeodesic(*profile, p.a, p.b, q.a, q.b)
                                  : krImpPrimLine::Create(*profile, p.a, p.b, q.a, q.b);
    if (!crossing) break;
    leaving = crossing->Evaluate(0);
    arriving = crossing->GetEnd();
  }
  // Both lengths are those the last crossing was laid between, so the parts meet in place; their
  // directions agree as closely as the passes brought them.
  return krImpPrimSequence::Create(
      {first->Trim(firstLength), crossing, second->Trim(secondLength)->Reverse()});
}

}  // namespace RotConfSpace
