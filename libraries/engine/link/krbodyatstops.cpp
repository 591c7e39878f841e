#include "engine/link/krbodyatstops.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "mathdef/krangles.h"

namespace {

constexpr double kSpacing = krShrinkingStock::kSpacing, kDepth = krShrinkingStock::kDepth;

// By so much flutes and shank both get wider for each unit of height.
double GetTaper(const krToolOutline& tool) {
  const double flutes = tool.GetFluteLength(), step = kDepth * tool.GetToolRadius();
  const auto getSlope = [&](double height) {
    return (tool.GetRadius(height + step) - tool.GetRadius(height)) / step;
  };
  return std::max(0.0, std::min(getSlope(flutes - 2 * step), getSlope(flutes + step)));
}

}  // namespace

krBodyAtStops::krBodyAtStops(const krToolOutline& tool, double length, krShrinkingStock& stock)
    : toolRadius_(tool.GetToolRadius()),
      taper_(GetTaper(tool)),
      stock_(stock),
      rings_(MakeRings(tool, length)) {}

// Only where the tool gets wider something may meet it that hasn't met its front.
krBodyAtStops::Ring krBodyAtStops::MakeRing(double height, double radius, double spacing, bool isWhole) {
  const int half = std::max(4, static_cast<int>(std::ceil(mathdef::kPi * radius / spacing)));
  Ring ring{height, radius, mathdef::kPi * radius / half};
  for (int i = 0; i < (isWhole ? 2 * half : half + 1); ++i) {
    const double angle = mathdef::kPi * i / half;
    ring.points.emplace_back(radius * std::sin(angle), radius * std::cos(angle));
  }
  return ring;
}

// Above the flutes, up to this length.
std::vector<krBodyAtStops::Ring> krBodyAtStops::MakeRings(const krToolOutline& tool, double length) {
  const double depth = kDepth * tool.GetToolRadius();
  const double spacing = kSpacing * tool.GetToolRadius(), flutes = tool.GetFluteLength();
  std::vector<Ring> rings;
  for (double height = flutes + depth; height < std::min(length, tool.GetLength()); height += depth / 2) {
    const double radius = std::min(tool.GetRadius(height), tool.GetRadius(height - 0.99 * depth)) - depth;
    const double last = rings.empty() ? tool.GetWidestRadius(flutes - depth) : rings.back().radius;
    if (!rings.empty() && height < rings.back().height + spacing && radius >= last &&
        radius < last + spacing / 2) {
      rings.back().slack = height - rings.back().height;
    } else if (radius > 0) {
      const double apart = std::max(spacing, radius / 8);  // holders are large, also those of fine mills
      for (double inner = radius - apart; inner > last; inner -= apart)
        rings.push_back(MakeRing(height, inner, apart, true));
      rings.push_back(MakeRing(height, radius, apart, radius > last));
    }
  }
  const double widest = tool.GetWidestRadius(flutes - depth), taper = GetTaper(tool);
  for (Ring& ring : rings) ring.isWide = ring.radius > widest + taper * (ring.height - flutes);
  return rings;
}

krBodyAtStops::Look krBodyAtStops::MakeLook(double deeper) const {
  Look look{deeper};
  for (const Ring& ring : rings_) look.takers.emplace_back(ring.points.size());
  return look;
}

bool krBodyAtStops::IsClearAllRound(size_t time, double hole, Look& look) const {
  const Stop& stop = stops_[time];
  const Point aside = cadcam::GetPerpendicular(stop.axis), ahead = aside.Cross(stop.axis);
  look.time = time + 1;
  for (size_t i = 0; i < rings_.size(); ++i) {
    const Point center = stop.tip + stop.axis * rings_[i].height;
    if (rings_[i].radius < hole + look.deeper * toolRadius_ ||
        stock_.GetDistance(center, look.time) > rings_[i].radius)
      continue;
    // What took a point of one ring mostly takes the one above.
    for (int side = 0; side < 2; ++side) {
      std::vector<Takers>& takers = look.takersAllRound[side];
      takers.resize(std::max(takers.size(), rings_[i].points.size()));
      for (size_t k = 0; k < rings_[i].points.size(); ++k) {
        const Point out = ahead * rings_[i].points[k].x + aside * rings_[i].points[k].y;
        if (IsHit(side > 0 ? center - out : center + out, center, stop.axis, takers[k], look)) return false;
      }
    }
  }
  return true;
}

// From 0 to 1. What cuts leave is often long and thin, and would pass between points that stay where they
// are. They move by the place, not by the time: with links and detours the same ones are looked at again.
double krBodyAtStops::Scatter(const Stop& stop, double factor) const {
  const double number = 100 * factor * stop.tip.Dot({1, std::numbers::e, std::numbers::pi}) / toolRadius_;
  return number - std::floor(number);
}

void krBodyAtStops::LookAt(size_t number, Look& look) const {
  look.time = number + 1;
  LookAlong(stops_[number - 1], stops_[number], look);
}

void krBodyAtStops::LookAlong(const Stop& before, const Stop& stop, Look& look) const {
  const double share = Scatter(stop, std::numbers::phi);
  double clearHeight = 0, clearRadius = 0;  // of a ball on the axis that has nothing of the blank in it
  for (size_t i = 0; i < rings_.size(); ++i) {
    const Ring& ring = rings_[i];
    if (look.IsDone(ring)) continue;
    const double height = ring.height + ring.slack * share, above = height - clearHeight;
    if (above * above + ring.radius * ring.radius < clearRadius * clearRadius) continue;
    clearHeight = height;
    clearRadius = stock_.GetDistance(stop.tip + stop.axis * height, look.time);
    if (clearRadius <= ring.radius) LookRound(i, height, before, stop, look);
  }
}

bool krBodyAtStops::IsStanding(const Point& p, Takers& takers, Look& look) const {
  return stock_.IsStanding(p, look.time, takers.ofJob) &&
         (!look.own || look.own->IsStanding(p, look.ownTime, takers.ofWay));
}

bool krBodyAtStops::IsHit(const Point& p, const Point& center, const Point& axis, Takers& takers,
                          Look& look) const {
  const double deeper = look.deeper * toolRadius_;
  return IsStanding(p, takers, look) &&
         (deeper <= 0 || IsStanding(p + ((center - p).Normalized() + axis) * deeper, takers, look));
}

void krBodyAtStops::LookRound(size_t number, double height, const Stop& before, const Stop& stop,
                              Look& look) const {
  const Ring& ring = rings_[number];
  const Point center = stop.tip + stop.axis * height;
  const Point move = before.GetMoveTo(stop, height), across = stop.axis.Cross(move);
  const bool isAlongAxis = across.Length() < 1e-4 * toolRadius_;
  if (isAlongAxis && move.Dot(stop.axis) > 0) return;  // it goes where it was
  const Point straight = isAlongAxis ? cadcam::GetPerpendicular(stop.axis) : across.Normalized();
  const double turn = (Scatter(stop, std::numbers::sqrt2) - 0.5) * ring.spacing / ring.radius;
  const Point side = straight * std::cos(turn) + straight.Cross(stop.axis) * std::sin(turn);
  const Point ahead = side.Cross(stop.axis);
  std::vector<Takers>& takers = look.takers[number];
  const std::vector<Takers>& takersBelow = look.takers[std::max<size_t>(number, 1) - 1];
  for (size_t i = 0; i < ring.points.size(); ++i) {
    const Point p = center + ahead * ring.points[i].x + side * ring.points[i].y;
    // Flutes are mostly longer than rings lie apart, and wider than their points.
    if (i < takersBelow.size() && stock_.IsTakenBy(takersBelow[i].ofJob, p, look.time)) {
      takers[i].ofJob = takersBelow[i].ofJob;
    } else if (i > 0 && stock_.IsTakenBy(takers[i - 1].ofJob, p, look.time)) {
      takers[i].ofJob = takers[i - 1].ofJob;
    } else if (const double distance = stock_.GetDistance(p, look.time); distance > 0) {
      i += static_cast<size_t>(distance / ring.spacing);
    } else if (IsHit(p, center, stop.axis, takers[i], look)) {
      look.isAnythingMet = true;
      look.met = p;
      look.isNarrowMet |= !ring.isWide;
      if (!look.detours) return;
      const bool isListed = look.detours->Add({p, (p - center) / ring.radius, height, stop.point, look.time});
      // Only tapered flutes go up along a side: for others one hit says all of its ring.
      if (isListed && taper_ <= 0) return;
    }
  }
}
