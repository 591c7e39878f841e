/*
 * Blends two polylines into one by pairing places on them and interpolating between the partners.
 * One way walks both curves side by side with a fixed weight; the other pairs equal shares of
 * length and lets the weight vary with the share. Both add their points through the same step, so
 * a pair that lands on the previous point adds nothing.
 */
#include "toolpathstrategies/multiblade/blend/morphpolylines.h"

#include <algorithm>
#include <vector>

namespace RotConfSpace {

namespace {

using Point = cadcam::krTPoint3d<double>;
using PolyLine = cadcam::kr3dPolyLine<double>;

constexpr double kSamePoint = 1e-12;

Point Interpolate(const Point& a, const Point& b, double share) {
  return a * (1 - share) + b * share;
}

// Goes along a curve, from point to point or to places between them.
class Walker {
 public:
  explicit Walker(const std::vector<Point>& points) : points_(points), current_(points.front()) {
    SkipSamePoints();
  }

  const Point& Get() const { return current_; }
  bool IsAtEnd() const { return next_ == points_.size(); }
  const Point& GetNext() const { return points_[next_]; }
  void Advance() {
    current_ = points_[next_++];
    SkipSamePoints();
  }
  void GoTowardsNext(double share) {
    current_ = Interpolate(current_, points_[next_], share);
    SkipSamePoints();
  }

 private:
  // Keeps the next point apart from the current one, so that the way to it has a direction that
  // can be normalized.
  void SkipSamePoints() {
    while (!IsAtEnd() && cadcam::Distance(GetNext(), current_) <= kSamePoint) ++next_;
  }

  const std::vector<Point>& points_;
  Point current_;
  size_t next_ = 1;
};

// Takes the next point of the first walker, and moves the other one beside it if that lies ahead of it.
void AdvanceBeside(Walker& first, Walker& other, const Point& way) {
  const double level = way.Dot(first.GetNext()), from = way.Dot(other.Get());
  // The first walker's next point lies no farther along the way than the other's, so the share is
  // at most 1. If both stand at 0 on a line and their next points are at 4 and 10, the other goes
  // 0.4 of its way, to 4.
  if (level > from) other.GoTowardsNext((level - from) / (way.Dot(other.GetNext()) - from));
  first.Advance();
}

void AdvanceTogether(Walker& a, Walker& b) {
  // The last point of the finished curve becomes the partner of all that remains on the other.
  if (a.IsAtEnd()) return b.Advance();
  if (b.IsAtEnd()) return a.Advance();
  const Point alongA = a.GetNext() - a.Get(), alongB = b.GetNext() - b.Get();
  // Curves that run square to or against each other have no common way to measure by, so just one
  // advances: the one that leaves the shorter link between them.
  if (alongA.Dot(alongB) <= kSamePoint) {
    const bool isBNearer = cadcam::Distance(a.Get(), b.GetNext()) <= cadcam::Distance(a.GetNext(), b.Get());
    return (isBNearer ? b : a).Advance();
  }
  const Point way = alongA.Normalized() + alongB.Normalized();
  if (way.Dot(b.GetNext()) <= way.Dot(a.GetNext())) {
    AdvanceBeside(b, a, way);
  } else {
    AdvanceBeside(a, b, way);
  }
}

// Goes along a curve by shares of its length.
class LengthWalker {
 public:
  explicit LengthWalker(const std::vector<Point>& points) : points_(points), shares_(points.size()) {
    for (size_t i = 1; i < points.size(); ++i)
      shares_[i] = shares_[i - 1] + cadcam::Distance(points[i - 1], points[i]);
    const double length = shares_.back();
    if (length > 0) {
      for (double& share : shares_) share /= length;
    }
  }
  const std::vector<double>& GetShares() const { return shares_; }
  // Shares must not fall from call to call.
  Point GoTo(double share) {
    while (next_ < points_.size() && shares_[next_] < share) ++next_;
    if (next_ == points_.size()) return points_.back();
    const double length = shares_[next_] - shares_[next_ - 1];
    // Share 0.3 between points at 0.2 and 0.6 lies a quarter of the way along. Points that
    // coincide have the same share and would divide by 0.
    const double part = length > 0 ? (share - shares_[next_ - 1]) / length : 0;
    return Interpolate(points_[next_ - 1], points_[next_], part);
  }

 private:
  const std::vector<Point>& points_;
  std::vector<double> shares_;
  size_t next_ = 1;
};

}  // namespace

void AddNewPoint(PolyLine& curve, const Point& point) {
  if (curve.GetPoints().empty() || cadcam::Distance(curve.GetPoints().back(), point) > kSamePoint)
    curve.AddPoint(point);
}

PolyLine MorphPolylines(const PolyLine& a, const PolyLine& b, double weight) {
  PolyLine result;
  if (a.GetPoints().empty() || b.GetPoints().empty()) return result;
  Walker atA(a.GetPoints()), atB(b.GetPoints());
  const auto add = [&] { AddNewPoint(result, Interpolate(atA.Get(), atB.Get(), weight)); };
  for (add(); !atA.IsAtEnd() || !atB.IsAtEnd(); add()) AdvanceTogether(atA, atB);
  return result;
}

PolyLine MorphPolylinesByLength(const PolyLine& a, const PolyLine& b,
                                const mathdef::krPolynomial<double>& weight) {
  PolyLine result;
  if (a.GetPoints().empty() || b.GetPoints().empty()) return result;
  LengthWalker alongA(a.GetPoints()), alongB(b.GetPoints());
  std::vector<double> shares;
  // Merging two sorted lists keeps the shares rising, as GoTo needs. A share that both curves have
  // comes twice, and its second point is dropped when added.
  std::ranges::merge(alongA.GetShares(), alongB.GetShares(), std::back_inserter(shares));
  for (const double share : shares) {
    AddNewPoint(result, Interpolate(alongA.GoTo(share), alongB.GoTo(share), weight.Evaluate(share)));
  }
  return result;
}

}  // namespace RotConfSpace
