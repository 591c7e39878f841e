// The half of krContourUtilities that finds what lies between two contours.
#include <algorithm>
#include <cmath>
#include <set>

#include "cadcam/spatial/requiremeasurable.h"
#include "meshtools/revolved/krcontourutilities.h"

namespace RotConfSpace {

namespace {

using PlanePoint = krContour::Point;
using PolyLine = krContourUtilities::PolyLine;

struct Sample {
  PlanePoint point;
  double place;  // the part of the length up to here
};

// A polyline by parts of its length.
class Samples {
 public:
  explicit Samples(const PolyLine& polyline) {
    const std::vector<PlanePoint>& points = polyline.GetPoints();
    for (size_t i = 0; i < points.size(); ++i) {
      if (i > 0) length_ += cadcam::Distance(points[i - 1], points[i]);
      samples_.push_back({points[i], length_});
    }
    for (Sample& sample : samples_) sample.place = length_ > 0 ? sample.place / length_ : 0;
  }

  double GetLength() const { return length_; }
  const std::vector<Sample>& Get() const { return samples_; }

  // Beyond the ends it stays at them.
  PlanePoint At(double place) const {
    const auto above =
        std::upper_bound(samples_.begin(), samples_.end(), place,
                         [](double value, const Sample& sample) { return value < sample.place; });
    if (above == samples_.end()) return samples_.back().point;
    if (above == samples_.begin()) return samples_.front().point;
    const Sample &a = above[-1], &b = *above;
    return a.point + (b.point - a.point) * ((place - a.place) / (b.place - a.place));
  }
  // Over a stretch, so that it doesn't hang on where the points lie.
  PlanePoint GetDirection(double place) const {
    constexpr double kReach = 0.01;
    const PlanePoint chord = At(place + kReach) - At(place - kReach);
    return chord == PlanePoint() ? chord : chord.Normalized();
  }

  // In two at a place, which ends the one and begins the other.
  std::pair<PolyLine, PolyLine> SplitAt(double place) const {
    std::pair<PolyLine, PolyLine> parts;
    const PlanePoint middle = At(place);
    for (const Sample& sample : samples_) {
      if (sample.place < place) parts.first.AddPoint(sample.point);
    }
    parts.first.AddPoint(middle);
    parts.second.AddPoint(middle);
    for (const Sample& sample : samples_) {
      if (sample.place >= place) parts.second.AddPoint(sample.point);
    }
    return parts;
  }

 private:
  std::vector<Sample> samples_;
  double length_ = 0;
};

// The way from a place to the one that it's paired with, and how far it runs along the polylines instead of
// across: a cosine.
struct Bridge {
  double distance = 0, slant = 0;
};
Bridge MeasureBridge(const Samples& a, const Samples& b, double onA, double onB) {
  const PlanePoint way = b.At(onB) - a.At(onA), along = a.GetDirection(onA) + b.GetDirection(onB);
  const double distance = way.Length();
  // Where the polylines meet, the way between them has no direction but that of rounding.
  if (distance <= 1e-9 * (a.GetLength() + b.GetLength()) || along == PlanePoint()) return {distance, 0};
  return {distance, along.Normalized().Dot(way) / distance};
}

constexpr double kStraightEnough = 0.01;

// Moves both places against each other until the way between them runs straight across.
std::pair<double, double> FindFacingPlaces(const Samples& a, const Samples& b, double start) {
  double onA = start, onB = start, step = 0.5, previous = 0;
  while (step > kStraightEnough / 10) {
    const Bridge bridge = MeasureBridge(a, b, onA, onB);
    if (std::abs(bridge.slant) <= kStraightEnough) break;
    if (bridge.slant * previous < 0) step /= 4;
    previous = bridge.slant;
    const double way = bridge.slant * step * bridge.distance;
    const double nextA = std::clamp(onA + way / a.GetLength(), 0.0, 1.0);
    const double nextB = std::clamp(onB - way / b.GetLength(), 0.0, 1.0);
    if (nextA == onA && nextB == onB) break;  // both at their ends
    onA = nextA, onB = nextB;
  }
  return {onA, onB};
}

void MorphInParts(const PolyLine& a, const PolyLine& b, double weight, int splits, PolyLine& result) {
  const auto morphWhole = [&] {
    const PolyLine morphed =
        krContourUtilities::MorphPolyLinesWeighted(a, b, [weight](double) { return weight; });
    for (const PlanePoint& point : morphed.GetPoints()) result.AddPoint(point);
  };
  if (splits == 0 || std::min(a.GetPoints().size(), b.GetPoints().size()) <= 2) return morphWhole();
  const Samples onA(a), onB(b);
  double worst = 0, place = 0;
  constexpr int kTries = 200;
  for (int i = 0; i <= kTries; ++i) {
    const double tried = static_cast<double>(i) / kTries;
    const double slant = std::abs(MeasureBridge(onA, onB, tried, tried).slant);
    if (slant <= worst) continue;
    worst = slant;
    place = tried;
  }
  if (worst <= 2 * kStraightEnough) return morphWhole();
  const auto [placeA, placeB] = FindFacingPlaces(onA, onB, place);
  const auto partsA = onA.SplitAt(placeA), partsB = onB.SplitAt(placeB);
  MorphInParts(partsA.first, partsB.first, weight, splits - 1, result);
  MorphInParts(partsA.second, partsB.second, weight, splits - 1, result);
}

}  // namespace

krContourUtilities::Contour krContourUtilities::MorphContours(const Contour& first, const Contour& second,
                                                              double weight) {
  return krContour::FromPolyLine(MorphPolyLines(first->ToPolyLine(), second->ToPolyLine(), weight));
}

krContourUtilities::PolyLine krContourUtilities::MorphPolyLines(const PolyLine& a, const PolyLine& b,
                                                                double weight) {
  cadcam::RequireMeasurable(a.GetLength() + b.GetLength());
  PolyLine result;
  MorphInParts(a, b, weight, 2, result);
  return result;
}

krContourUtilities::PolyLine krContourUtilities::MorphPolyLinesWeighted(
    const PolyLine& a, const PolyLine& b, const std::function<double(double)>& weight) {
  PolyLine result;
  if (a.GetPoints().empty() || b.GetPoints().empty()) return result;
  const Samples onA(a), onB(b);
  std::set<double> places;
  for (const Samples* samples : {&onA, &onB}) {
    for (const Sample& sample : samples->Get()) places.insert(sample.place);
  }
  double previous = -1;
  for (const double place : places) {
    if (place - previous <= 1e-12) continue;
    previous = place;
    const PlanePoint from = onA.At(place);
    result.AddPoint(from + (onB.At(place) - from) * weight(place));
  }
  return result;
}

}  // namespace RotConfSpace
