/*
 * Finds corners of a polyline by comparing, at each sample, the direction from a place about one
 * radius behind with the direction to one as far ahead. Resample first puts points between distant
 * ones, then CornerSearch::Run walks the samples and gathers neighbours that turn beyond the limit
 * into corners. Added samples shape these runs, but the result holds numbers of the caller's
 * points. Turns are kept as cosines, so a smaller value means a sharper turn.
 */
#include "meshtools/silhouettes/findoutlinecorners.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace RotConfSpace {
namespace {

constexpr size_t kNoPoint = ~size_t(0);

// The line with more points, and the numbers of those that it had before.
template <class Point>
struct Samples {
  // The three lists run in parallel, with one entry per sample.
  std::vector<Point> points;
  std::vector<size_t> numbers;  // kNoPoint for added points
  std::vector<double> lengths;  // of the line up to each point
};

template <class Point>
Samples<Point> Resample(const std::vector<Point>& points, double step) {
  Samples<Point> samples;
  double length = 0;
  const auto add = [&](const Point& point, size_t number, double place) {
    samples.points.push_back(point);
    samples.numbers.push_back(number);
    samples.lengths.push_back(place);
  };
  size_t number = 0;  // of several equal points the first
  for (size_t i = 0; i + 1 < points.size(); ++i) {
    const Point way = points[i + 1] - points[i];
    const double distance = way.Length();
    // Equal neighbours would give a step without direction. As number isn't moved on here, the
    // first of them stands for all.
    if (distance == 0) continue;
    // A distance of 2.5 with a step of 1 gives 3 equal parts of about 0.83.
    const double count = std::max(1.0, std::ceil(distance / step));
    constexpr double kMostSteps = 1e7;
    // The limit holds for one line between two points, not for the whole outline. A step of zero
    // gives an infinite count and ends here, too.
    if (!(count <= kMostSteps)) throw misc::krException(0, L"The step is too small for the outline");
    for (double k = 0; k < count; ++k) {
      add(points[i] + way * (k / count), k == 0 ? number : kNoPoint, length + distance * (k / count));
    }
    length += distance;
    number = i + 1;
  }
  add(points.back(), number, length);
  return samples;
}

template <class Point>
class CornerSearch {
 public:
  // The size depends on isClosed_, so that member must stay declared before it. The lower bound
  // for the radius keeps a point from counting as far from itself.
  CornerSearch(const Samples<Point>& samples, double radius)
      : samples_(samples),
        isClosed_(samples.points.size() > 1 && samples.points.front() == samples.points.back()),
        size_(samples.points.size() - isClosed_),
        squaredRadius_(std::max(1e-12, radius * radius)) {}

  std::set<size_t> Run(double cosineLimit) {
    std::vector<double> cosines(size_);
    for (size_t i = 0; i < size_; ++i) cosines[i] = GetCosine(i);
    // Where a closed line turns least, no corner reaches over the start.
    const size_t first = isClosed_ ? std::ranges::max_element(cosines) - cosines.begin() : 0;
    std::set<size_t> corners;
    const auto leaveCorner = [&] {
      if (isInCorner_ && best_ != kNoPoint) corners.insert(best_);
      isInCorner_ = false;
    };
    for (size_t k = 0; k < size_; ++k) {
      const size_t i = (first + k) % size_;
      // The old corner has to be stored before Continue overwrites its state. A sample that begins
      // another corner does both: it ends one and starts the next.
      if (cosines[i] >= cosineLimit || BeginsAnother(cosines[i])) leaveCorner();
      if (cosines[i] < cosineLimit) Continue(samples_.numbers[i], cosines[i]);
    }
    leaveCorner();
    return corners;
  }

 private:
  // Of the line's turn there; too near to its ends it counts as straight.
  double GetCosine(size_t i) const {
    const std::optional<size_t> back = FindBack(i), front = FindFront(i);
    if (!back || !front) return 1;
    const Point& point = samples_.points[i];
    // Gives 1 for straight on, 0 for a right angle and -1 for a full turn back.
    return (point - samples_.points[*back]).Normalized().Dot((samples_.points[*front] - point).Normalized());
  }

  // Two corners near to each other look like one that turns much less in its middle.
  bool BeginsAnother(double cosine) const {
    // The flattest turn since the sharpest point must be less than half the smaller of the two
    // peaks. After a peak of 90 degrees and a dip to 40, a turn of 85 begins another corner, as 40
    // < 42.5, but one of 70 doesn't.
    return isInCorner_ && best_ != kNoPoint &&
           mathdef::SafeAcos(flattestCosine_) < 0.5 * mathdef::SafeAcos(std::max(cosine, bestCosine_));
  }

  void Continue(size_t number, double cosine) {
    // An added sample can open a run, but the first original point replaces it even if it turns
    // less. A sharper point also resets the flattest turn, which then counts from there.
    if (!isInCorner_ || (number != kNoPoint && (best_ == kNoPoint || cosine < bestCosine_))) {
      best_ = number;
      bestCosine_ = flattestCosine_ = cosine;
    }
    flattestCosine_ = std::max(flattestCosine_, cosine);
    isInCorner_ = true;
  }

  bool IsFar(size_t i, size_t k) const {
    return (samples_.points[k] - samples_.points[i]).SquaredLength() >= squaredRadius_;
  }

  // Along the line no point is nearer than straight on: the search starts there.
  std::optional<size_t> FindBack(size_t i) const {
    const auto begin = samples_.lengths.begin(), end = begin + size_;
    double place = samples_.lengths[i] - GetRadius();
    size_t steps = i;
    if (place >= 0) {
      // With samples 1 apart, i = 5 and a radius of 2, the place is 3.02 and the search starts one
      // step back, at 4. That is too near, so 3 is found.
      steps = begin + i - std::upper_bound(begin, end, place);
    } else if (isClosed_) {
      place += samples_.lengths.back();
      steps = i + (end - std::upper_bound(begin, end, place));
    }
    // Starts at one step, so that a point isn't measured against itself, and stays below one full
    // round.
    for (steps = std::max<size_t>(steps, 1); steps < size_ && (isClosed_ || steps <= i); ++steps) {
      const size_t k = (i + size_ - steps) % size_;
      if (IsFar(i, k)) return k;
    }
    return std::nullopt;
  }
  std::optional<size_t> FindFront(size_t i) const {
    const auto begin = samples_.lengths.begin(), end = begin + size_;
    double place = samples_.lengths[i] + GetRadius();
    auto found = std::lower_bound(begin, end, place);
    size_t steps = found - begin - i;
    // Past the end of a closed line the rest is looked up from its start. For ten samples 1 apart,
    // i = 8 and a radius of 3, 2 steps lead to the start and 1 more to sample 1.
    if (found == end && isClosed_) {
      place -= samples_.lengths.back();
      if (place > 0) steps += std::lower_bound(begin, end, place) - begin;
    }
    for (steps = std::max<size_t>(steps, 1); steps < size_ && (isClosed_ || i + steps < size_); ++steps) {
      const size_t k = (i + steps) % size_;
      if (IsFar(i, k)) return k;
    }
    return std::nullopt;
  }
  // A little less, so that rounding makes no difference.
  double GetRadius() const { return 0.99 * std::sqrt(squaredRadius_); }

  const Samples<Point>& samples_;
  bool isClosed_;
  size_t size_;  // a closed line's last point doesn't count
  double squaredRadius_;
  bool isInCorner_ = false;
  size_t best_ = kNoPoint;
  double bestCosine_ = 0;
  double flattestCosine_ = 0;  // since the sharpest point
};

}  // namespace

template <class Point>
std::set<size_t> FindOutlineCorners(const std::vector<Point>& points, double step, double radius,
                                    double angle) {
  if (points.size() < 3) return {};
  // The search keeps a reference to the samples, which live until the end of this statement, so
  // Run must be called within it.
  return CornerSearch<Point>(Resample(points, step), radius).Run(std::cos(angle));
}

// The template's body is in this source file, so other point types need an instantiation here as
// well.
template KR_EXPORT std::set<size_t> FindOutlineCorners(const std::vector<cadcam::krTPoint2d<double>>&, double,
                                                       double, double);
template KR_EXPORT std::set<size_t> FindOutlineCorners(const std::vector<cadcam::krTPoint3d<double>>&, double,
                                                       double, double);

}  // namespace RotConfSpace
