#include "toolpathstrategies/multiblade/adaptive/connectbygeodesic.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace RotConfSpace {
namespace {

constexpr double kZero = 1e-12;
constexpr double kReached = 1e-6;  // in a and in b

// The layer between two elements of its profile: a cone, or a cylinder.
class Piece {
 public:
  Piece(const krContour::Elements& elements, size_t index)
      : a1_(elements[index - 1].t),
        a2_(elements[index].t),
        r1_(elements[index - 1].x),
        slope_((elements[index].x - r1_) / (a2_ - a1_)),
        isFirst_(index == 1),
        isLast_(index + 1 == elements.size()) {}

  double GetMiddle() const { return (a1_ + a2_) / 2; }
  double GetRadius(double a) const { return r1_ + (a - a1_) * slope_; }

  struct Part {
    krImpPrimPtr way;        // nothing where the direction leads out of the piece at once
    bool isAtAngle = false;  // it ends there, but close to an apex rounding turns it by much
    double apex = -1;        // where the way comes closest to the cone's
  };
  // As far as the piece goes, or the angle is reached.
  Part Shoot(const krImpPrim::Place& start, std::optional<double> bEnd) const {
    return std::abs(slope_) * (a2_ - a1_) <= kZero ? ShootOnCylinder(start, bEnd) : ShootOnCone(start, bEnd);
  }

 private:
  Part ShootOnCylinder(const krImpPrim::Place& start, std::optional<double> bEnd) const {
    double length = 0;
    bool isTerminal = true;
    if (std::abs(start.da) > kZero) {
      const double end = start.da > 0 ? a2_ : a1_;
      isTerminal = start.da > 0 ? isLast_ : isFirst_;
      length = (end - start.a) / start.da;
    } else {
      length = 2 * mathdef::kPi / std::abs(start.db);
    }
    return MakeLine(start, std::max(length, 0.0), isTerminal, bEnd);
  }

  // An end of the profile doesn't keep the way from its angle: the layer goes on straight.
  static Part MakeLine(const krImpPrim::Place& start, double length, bool isTerminal,
                       std::optional<double> bEnd) {
    bool isAtAngle = false;
    if (bEnd && start.db != 0) {
      const double limit = (*bEnd - start.b) / start.db;
      if (limit >= 0 && (isTerminal || limit < length)) {
        length = limit;
        isTerminal = false;
        isAtAngle = true;
      }
    }
    return {std::make_shared<krImpPrimLine>(start, length, isTerminal), isAtAngle};
  }

  Part ShootOnCone(const krImpPrim::Place& start, std::optional<double> bEnd) const {
    const double steepness = std::abs(slope_), sign = slope_ > 0 ? 1 : -1, r = GetRadius(start.a);
    const double distance = r / steepness;  // from the apex; the way begins on the x axis
    double dx = sign * start.da, dy = r * start.db;
    const double speed = std::hypot(dx, dy);
    dx /= speed;
    dy /= speed;
    const double inwards = -dx * distance;  // length to the place closest to the apex
    const double closest = distance * distance - inwards * inwards;  // its squared distance
    const double inner = std::min(r1_, GetRadius(a2_)) / steepness,
                 outer = std::max(r1_, GetRadius(a2_)) / steepness;
    const bool isInnerEnd = slope_ > 0 ? isFirst_ : isLast_, isOuterEnd = slope_ > 0 ? isLast_ : isFirst_;

    double length;
    bool isTerminal = false;
    if (inwards > kZero && !isInnerEnd && inner * inner > closest) {
      length = inwards - std::sqrt(inner * inner - closest);
    } else {
      isTerminal = isOuterEnd;
      const double root = outer * outer > closest ? std::sqrt(outer * outer - closest) : -inwards;
      length = inwards + root;
      if (!(length > kZero)) {
        if (!isTerminal) return {};
        length = 1;  // the cone goes on
      }
    }
    krImpPrimConeGeodesic::Data data;
    data.x = distance;
    data.dx = dx;
    data.dy = dy;
    data.aApex = a1_ - r1_ / slope_;
    data.aScale = sign;
    data.bStart = start.b;
    data.bScale = 1 / steepness;
    data.length = length;
    data.isTerminal = isTerminal;
    const bool isAtAngle = bEnd && LimitAngle(*bEnd, data);
    return {std::make_shared<krImpPrimConeGeodesic>(data), isAtAngle, inwards};
  }

  // Cuts the way off at its angle, or lengthens one that ends only with the profile. Whether it ends there.
  static bool LimitAngle(double bEnd, krImpPrimConeGeodesic::Data& data) {
    if (data.dy == 0) return false;
    // However far it goes, the way turns about the apex by less than its direction's angle.
    const double side = data.dy < 0 ? -1 : 1;
    const double angle = side * (bEnd - data.bStart) / data.bScale;
    const double most = std::atan2(side * data.dy, data.dx);
    if (angle < 0 || angle >= most) return false;
    const double length = data.x * std::sin(angle) / std::sin(most - angle);
    if (!(data.isTerminal || length < data.length)) return false;
    data.length = length;
    data.isTerminal = false;
    return true;
  }

  double a1_, a2_, r1_, slope_;
  bool isFirst_, isLast_;
};

}  // namespace

krImpPrimPtr ShootGeodesic(const krCachedContour& profile, const krImpPrim::Place& start,
                           std::optional<double> bEnd) {
  const krContour& contour = *profile.GetContour();
  const krContour::Elements& elements = contour.GetElements();
  if (elements.size() < 2) throw misc::krException(0, L"A way on a layer needs a profile");
  size_t index =
      std::clamp<size_t>(contour.FindSegmentIndex(start.a) - elements.begin(), 1, elements.size() - 1);
  if (start.da > kZero) {
    if (std::abs(start.a - elements[index].t) <= kZero && index + 1 < elements.size()) ++index;
  } else if (std::abs(start.a - elements[index - 1].t) <= kZero && index > 1) {
    --index;
  }

  // A way that missed its angle by a rounding could run to and fro between two waists for ever.
  const auto hasPassedAngle = [&](double b) {
    return bEnd && (start.b > *bEnd ? *bEnd - b : b - *bEnd) >= -1e-9;
  };

  std::vector<krImpPrimPtr> ways;
  krImpPrim::Place place = start;
  while (true) {
    const Piece piece(elements, index);
    const auto [way, isAtAngle, apex] = piece.Shoot(place, bEnd);
    if (!way) break;
    const double length = way->GetLength();
    if (apex >= 0 && apex <= length && std::abs(piece.GetRadius(way->Evaluate(apex).a)) <= kZero) {
      ways.push_back(way->Trim(apex));  // runs into the axis
      break;
    }
    if (!(length > kZero)) break;
    ways.push_back(way);
    place = way->GetEnd();
    if (way->IsTerminal() || isAtAngle || hasPassedAngle(place.b)) break;
    const bool isAhead = place.a > piece.GetMiddle();
    if (isAhead ? index + 1 == elements.size() : index == 1)
      throw misc::krException(0, L"A way on a layer leaves its profile");
    index += isAhead ? 1 : -1;
  }
  return krImpPrimSequence::Create(ways);
}

krImpPrimPtr ConnectByGeodesic(const krCachedContour& profile, double aStart, double bStart, double aEnd,
                               double bEnd) {
  constexpr int kSteps = 50;
  const double r = profile.FindT(aStart).x, sign = bEnd >= bStart ? 1 : -1;
  const double middle = profile.GetContour()->GetLength() / 2;
  // The larger the part of the direction along the profile, the larger a when the angle is reached.
  double low = -1, high = 1;
  krImpPrimPtr way;
  for (int i = 0; i < kSteps; ++i) {
    const double along = (low + high) / 2;
    const double round = sign * std::sqrt(std::max(0.0, 1 - along * along)) / r;
    way = ShootGeodesic(profile, {aStart, bStart, along, round}, bEnd);
    if (!way) break;
    const krImpPrim::Place end = way->GetEnd();
    const double wanted = std::abs(end.b - bEnd) <= kReached ? aEnd : middle;
    (end.a > wanted ? high : low) = along;
  }
  // Along the profile and then round the part the way is this long. Where a cone is unrolled to more than
  // half a turn, a way found here leads far out, round its apex.
  const double angle = std::abs(bEnd - bStart);
  const double longest = std::abs(aEnd - aStart) + angle * std::min(r, profile.FindT(aEnd).x);
  const auto isThere = [&](const krImpPrim::Place& end) {
    return std::abs(end.a - aEnd) <= kReached && std::abs(end.b - bEnd) <= kReached;
  };
  if (way && way->GetLength() <= longest + kReached && isThere(way->GetEnd())) return way;
  return krImpPrimLine::Create(profile, aStart, bStart, aEnd, bEnd);
}

}  // namespace RotConfSpace
