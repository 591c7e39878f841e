#include "toolpathstrategies/multiblade/tool/krbullnosedropper.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "mathdef/krangles.h"
#include "meshtools/revolved/krcontour.h"
#include "meshtools/revolved/krcontourutilities.h"
#include "params/krtpengineex.h"

namespace {

// Distances from a profile change by as much as the point moves, and beside its corners faster.
constexpr double kSteepest = 1.5;
// Of the smoothed directions off a profile from those of the curve itself: the sine.
constexpr double kMostDeviation = 0.05;

// How sharply a profile bends off a tool that stands on it, as 1 / radius. Its points lie as near to each
// other as the tolerance needs, but for those at corners.
double FindSharpestBend(const RotConfSpace::krContour& profile, double tolerance) {
  const auto& elements = profile.GetElements();
  double sharpest = 0;
  for (size_t i = 0; i < elements.size(); ++i) {
    const auto point = elements[i].GetPoint();
    if (point.x > 0) sharpest = std::max(sharpest, 1 / point.x);  // round the axis
    if (i == 0 || i + 1 == elements.size()) continue;
    const auto in = point - elements[i - 1].GetPoint(), out = elements[i + 1].GetPoint() - point;
    const double turn = std::atan2(in.Cross(out), in.Dot(out)), length = (in.Length() + out.Length()) / 2;
    if (turn * length > 8 * tolerance) return HUGE_VAL;
    sharpest = std::max(sharpest, turn / length);
  }
  return sharpest;
}

// Where the profile's smoothed direction is not that of the curve itself. What stands beside them may touch
// several places that lie near to each other.
std::vector<double> FindCorners(const RotConfSpace::krContour& profile) {
  const auto& elements = profile.GetElements();
  std::vector<double> corners;
  for (size_t i = 1; i < elements.size(); ++i) {
    const auto way = (elements[i].GetPoint() - elements[i - 1].GetPoint()).Normalized();
    const auto deviates = [&](const RotConfSpace::krContourElement& element) {
      return std::abs(way.Cross(element.GetTangent())) > kMostDeviation * element.GetTangent().Length();
    };
    if (deviates(elements[i - 1]) || deviates(elements[i])) corners.push_back(elements[i].t);
  }
  return corners;
}

// A place along a line, how far it is off the profile, and how fast that grows.
struct LinePlace {
  double at, gap, slope;
};

// The least gap between two places, in a valley between them. No less than what is enough is sought.
template <class Measure>
LinePlace FindValley(const Measure& measure, LinePlace from, LinePlace to, double enough) {
  constexpr int kMostSteps = 20;
  double low = from.slope, high = to.slope;  // that of an end that stays counts less each time
  for (int i = 0; i < kMostSteps; ++i) {
    // Below both tangents there is nothing.
    const double meeting = (to.gap - from.gap - to.slope * (to.at - from.at)) / (from.slope - to.slope);
    if (from.gap + from.slope * meeting >= enough) break;
    const LinePlace middle = measure(std::lerp(from.at, to.at, low / (low - high)));
    if (middle.gap < enough) return middle;
    if (middle.slope < 0) {
      from = middle, low = middle.slope, high /= 2;
    } else {
      to = middle, high = middle.slope, low /= 2;
    }
  }
  return from.gap < to.gap ? from : to;
}

}  // namespace

krBullNoseDropper::krBullNoseDropper(const cadcam::krTCylCoordSpace<double>& space,
                                     const misc::krAutoPointer<RotConfSpace::krVirtualContour>& profile,
                                     double diameter, double cornerRadius, double tolerance)
    : space_(space),
      profile_(
          RotConfSpace::krVirtualContour::CreateOffset(profile, cornerRadius)->GetContour(tolerance / 2)),
      discRadius_(std::max(0.0, diameter / 2 - cornerRadius)),
      cornerRadius_(cornerRadius),
      tolerance_(tolerance) {
  if (!profile_ || profile_->GetElements().empty())
    throw krTpengineEx(0, L"Nothing is left of the profile that the tool is to touch");
  sharpestBend_ = FindSharpestBend(*profile_, tolerance);
  profile_ = RotConfSpace::krContourUtilities::AddPoints(profile_, profile_->GetLength() / 500);
  corners_ = FindCorners(*profile_);
}

krBullNoseDropper::Place krBullNoseDropper::Measure(const cc::krStaticPos::Point& point) const {
  const auto offset = point - space_.GetOrigin();
  const double height = offset.Dot(space_.GetRotationAxis());
  const auto outward = offset - space_.GetRotationAxis() * height;
  const double radius = outward.Length();
  const auto nearest = profile_->FindNearest({radius, height});
  const auto normal = nearest.GetUnitNormal(), tangent = nearest.GetTangent();
  const double gap = normal.Dot(RotConfSpace::krContour::Point(radius, height) - nearest.GetPoint());
  // The foot moves along the curve, which the smoothed normal isn't quite across.
  const auto& elements = profile_->GetElements();
  const auto second =
      std::clamp(profile_->FindSegmentIndex(nearest.t), elements.begin() + 1, elements.end() - 1);
  const auto along = (second->GetPoint() - second[-1].GetPoint()) * second[-1].inverseLength;
  const auto turn = (second->GetTangent() - second[-1].GetTangent()) * second[-1].inverseLength;
  const double speed = tangent.Dot(along) - gap * turn.Dot(normal);
  const auto away = speed > 0.2 ? normal - tangent * (normal.Dot(along) / speed) : normal;
  return {gap, nearest.t, outward * (radius > 0 ? away.x / radius : 0) + space_.GetRotationAxis() * away.y};
}

double krBullNoseDropper::GetRise(const cc::krStaticPos& position) const {
  return Measure(position.point + position.axis * cornerRadius_).away.Dot(position.axis);
}

// Beside a smooth part of the profile directions off it tell at once how far the tool has to go, and where on
// its rim it will stand. Then places all round tell whether it touches nothing else. False where it does so
// within its rim, or where the profile has corners: then the tool may be near its place.
bool krBullNoseDropper::DropOntoSmoothPart(cc::krStaticPos& position) const {
  using Point = cc::krStaticPos::Point;
  constexpr int kMostStands = 4;
  // From where it stands, in degrees; beside that valleys may be narrow.
  constexpr double kRimPlaces[] = {4, 12, 25, 45, 75, 105, 140, 180, 220, 255, 285, 315, 335, 348, 356};
  constexpr double kFarApart = 15 * mathdef::kDegToRad;
  const Point &axis = position.axis, across = space_.GetRotationAxis().Cross(axis);
  if (across.SquaredLength() < 1e-6) return false;
  // Points of one height lie on a line along the disc's level.
  const Point level = across.Normalized(), rising = axis.Cross(level);
  Point center = position.point + axis * cornerRadius_;
  const auto measureRim = [&](double angle) {
    const Point outward = level * std::cos(angle) + rising * std::sin(angle);
    const Place place = Measure(center + outward * discRadius_);
    return LinePlace{angle, place.gap, place.away.Dot(axis.Cross(outward)) * discRadius_};
  };
  const double enough = -tolerance_ / 4;
  const Place start = Measure(center);
  double angle = std::atan2(-start.away.Dot(rising), -start.away.Dot(level));
  for (int i = 0; i < kMostStands; ++i) {
    if (!StandOnRim(axis, level, rising, center, angle)) return false;
    const double reach = kSteepest * discRadius_, end = Measure(center).t;
    const auto corner = std::ranges::lower_bound(corners_, std::min(start.t, end) - reach);
    if (corner != corners_.end() && *corner < std::max(start.t, end) + reach) {
      const Point settled = center - axis * cornerRadius_;
      if (Distance(settled, position.point) < discRadius_) position.point = settled;
      return false;
    }
    // Within the rim it can only stand on what is nearest to the part's axis at some height.
    const double along = -level.Dot(center - space_.GetOrigin());
    if (std::abs(along) < discRadius_) {
      const auto measureInside = [&](double rise) {
        const Place place = Measure(center + level * along + rising * rise);
        return LinePlace{rise, place.gap, place.away.Dot(rising)};
      };
      const double half = std::sqrt(discRadius_ * discRadius_ - along * along);
      const LinePlace low = measureInside(-half), high = measureInside(half);
      if (low.slope < 0 && high.slope > 0 && FindValley(measureInside, low, high, enough).gap < enough)
        return false;
    }
    const auto findLowest = [&](const LinePlace& from, const LinePlace& to) {
      const bool isValley = to.gap >= enough && from.slope < 0 && to.slope > 0;
      return isValley ? FindValley(measureRim, from, to, enough) : to;
    };
    LinePlace lowest{angle, 0, 0}, last = lowest;
    for (const double degrees : kRimPlaces) {
      const LinePlace next = measureRim(angle + degrees * mathdef::kDegToRad);
      lowest = findLowest(last, next);
      // Directions off straight pieces of the profile are those of the curve only nearly, and may hide a
      // valley.
      const double slack = kMostDeviation * discRadius_;
      const bool mayHide = last.slope < slack && next.slope > -slack;
      if (lowest.gap >= enough && mayHide && next.at - last.at > kFarApart) {
        const LinePlace middle = measureRim((last.at + next.at) / 2);
        lowest = findLowest(last, middle);
        if (lowest.gap >= enough) lowest = findLowest(middle, next);
      }
      if (lowest.gap < enough) break;
      last = next;
    }
    if (lowest.gap >= enough) {
      position.point = center - axis * cornerRadius_;
      return true;
    }
    angle = lowest.at;
  }
  return false;
}

// Down, and round to where the rim is lowest.
bool krBullNoseDropper::StandOnRim(const cc::krStaticPos::Point& axis, const cc::krStaticPos::Point& level,
                                   const cc::krStaticPos::Point& rising, cc::krStaticPos::Point& center,
                                   double& angle) const {
  constexpr int kMostSteps = 20;
  constexpr double kLeastRise = 0.2, kLongestTurn = 0.5;
  const double accuracy = tolerance_ / 50;
  double lastAngle = angle, lastSlope = 0;
  for (int i = 0; i < kMostSteps; ++i) {
    const cc::krStaticPos::Point outward = level * std::cos(angle) + rising * std::sin(angle);
    const Place place = Measure(center + outward * discRadius_);
    const double rise = axis.Dot(place.away), slope = place.away.Dot(axis.Cross(outward)) * discRadius_;
    if (!(rise > kLeastRise)) return false;
    double bend = angle != lastAngle ? (slope - lastSlope) / (angle - lastAngle) : 0;
    if (!(bend > 0)) bend = discRadius_ * std::sqrt(std::max(1e-4, 1 - rise * rise));
    const double turn = std::clamp(-slope / bend, -kLongestTurn, kLongestTurn);
    const double gap = place.gap + slope * turn / 2;
    center -= axis * (gap / rise);
    if (std::abs(gap) < accuracy && std::abs(slope * turn) < accuracy) return true;
    lastAngle = angle, lastSlope = slope;
    angle += turn;
  }
  return false;
}

// The least value between two places, sought beside all that are lower than their neighbours. While the tool
// goes down, that is asked again and again: what can't have become the lowest since is left out.
class krBullNoseDropper::LeastSearch {
 public:
  // The point that is measured goes along an arc of this radius, past what bends so sharply at most. The
  // places are angles.
  LeastSearch(double from, double to, double radius, double sharpestBend, double tolerance)
      : from_(from),
        to_(to),
        part_((to - from) / kParts),
        slope_(kSteepest * radius),
        bend_(radius > 0 ? kSteepest * (radius + radius * radius * sharpestBend) : 0),
        fine_(tolerance / 20) {
    bounds_.fill(-HUGE_VAL);
  }

  void Move(double way) {
    for (double& bound : bounds_) bound -= kSteepest * way;
  }

  // No more than what is known already.
  template <class Function>
  double Find(const Function& function, double accuracy, double least) {
    const double reach = part_ / 2 > accuracy ? GetReach(part_) : 0;
    std::array<double, kParts + 1> values;
    values.fill(HUGE_VAL);
    const auto ask = [&](size_t i) {
      values[i] = bounds_[i] = function(from_ + static_cast<double>(i) * part_);
      least = std::min(least, values[i]);
    };
    const auto lowest = static_cast<size_t>(std::ranges::min_element(bounds_) - bounds_.begin());
    ask(lowest);
    for (size_t i = 0; i <= kParts; ++i)
      if (i != lowest && bounds_[i] - reach < least) ask(i);
    for (size_t i = 0; i <= kParts && reach > 0; ++i) {
      if (values[i] - reach >= least || values[i] > values[std::max<size_t>(i, 1) - 1] ||
          values[i] > values[std::min(i + 1, kParts)])
        continue;
      double place = from_ + static_cast<double>(i) * part_, value = values[i];
      for (double step = part_ / 2; step > accuracy && value - GetReach(2 * step) < least - fine_;
           step /= 2) {
        for (const double next : {std::min(place + step, to_), std::max(place - step, from_)}) {
          const double other = function(next);
          if (other < value) value = other, place = next;
        }
        least = std::min(least, value);
      }
    }
    return least;
  }

 private:
  static constexpr size_t kParts = 24;

  // How much less than at both ends of a stretch there may be between them.
  double GetReach(double length) const { return std::min(slope_ * length, bend_ * length * length / 8); }

  const double from_, to_, part_, slope_, bend_, fine_;
  std::array<double, kParts + 1> bounds_;  // below which no value lies
};

// The tip is a disc that is as thick as its corners are round: so far the profile was moved. How far is the
// disc's nearest point? Its middle and places round its rim tell nearly, at a fraction of the cost.
double krBullNoseDropper::GetGap(const cc::krStaticPos& position, bool isExact, LeastSearch& rim,
                                 LeastSearch& line) const {
  using Point = cc::krStaticPos::Point;
  const Point center = position.point + position.axis * cornerRadius_;
  const auto getDistance = [&](const Point& point) { return profile_->GetSignedDistance(space_, point); };
  double least = getDistance(center);
  if (discRadius_ <= 0) return least;

  // Across the hub it stands on two places of its rim.
  const Point side = cadcam::GetPerpendicular(position.axis), otherSide = position.axis.Cross(side);
  const auto onRim = [&](double angle) {
    return getDistance(center + (side * std::cos(angle) + otherSide * std::sin(angle)) * discRadius_);
  };
  constexpr double kAccuracy = 1e-3;
  least = rim.Find(onRim, isExact ? kAccuracy : HUGE_VAL, least);
  if (!isExact) return least;

  // Within the rim, as on the rim of the hub, it can only stand on what is nearest to the part's axis at some
  // height. Points of one height lie on a line.
  const Point across = space_.GetRotationAxis().Cross(position.axis);
  const Point level = across.SquaredLength() > 1e-12 ? across.Normalized() : side;
  const Point rising = position.axis.Cross(level), fromOrigin = center - space_.GetOrigin();
  const double along = -level.Dot(fromOrigin);
  const auto nearAxis = [&](double angle) {
    const double rise = discRadius_ * std::sin(angle), half = discRadius_ * std::cos(angle);
    return getDistance(center + rising * rise + level * std::clamp(along, -half, half));
  };
  return line.Find(nearAxis, kAccuracy, least);
}

// A step as long as the gap never leads past the first touch, but for what the quick search misses. That is
// made up for at the end. A tool that nearly lies would need hundreds of such steps for a hair: it goes as
// far as the last one tells.
bool krBullNoseDropper::Drop(cc::krStaticPos& position) const {
  constexpr int kMostSteps = 200;
  constexpr double kFlat = 0.02, kFlattest = 1e-3;       // how far it comes out of the surface with each step
  const double farthest = 1000 * profile_->GetLength();  // from there on it only runs away
  cc::krStaticPos dropped = position;
  if (discRadius_ > 0 && profile_->GetElements().size() > 1 && DropOntoSmoothPart(dropped)) {
    position = dropped;
    return true;
  }
  LeastSearch rim(0, 2 * mathdef::kPi, discRadius_, sharpestBend_, tolerance_),
      line(-mathdef::kPi / 2, mathdef::kPi / 2, discRadius_, sharpestBend_, tolerance_);
  bool isExact = false;
  double lastGap = 0, lastStep = 0;
  for (int i = 0; i < kMostSteps; ++i) {
    const double gap = GetGap(dropped, isExact, rim, line);
    const double rise = lastStep != 0 ? (lastGap - gap) / lastStep : 0;
    if (std::abs(gap) > farthest) return false;
    const bool isNear = std::abs(gap) <= tolerance_ / 2;
    const double step = !isNear && rise > kFlattest && rise < kFlat ? gap / rise : gap;
    dropped.point -= dropped.axis * step;
    rim.Move(std::abs(step));
    line.Move(std::abs(step));
    lastGap = gap, lastStep = step;
    if (!isNear) continue;
    if (isExact) {
      position = dropped;
      return true;
    }
    isExact = true;
    lastStep = 0;
  }
  return false;
}
