#include "platform/tpengine/impeller/krgeodesicinterface.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krexception.h"
#include "misc/krparallelfor.h"

namespace RotConfSpace {

namespace {

using Point = krGeodesicInterface::Point;
using Path = krGeodesicInterface::Path;
using PathPoint = krGeodesicInterface::PathPoint;

constexpr double kStep = 0.05, kTouch = 1e-6;  // of the ball's radius

std::map<int, const cadcam::krTMesh<double>*> Number(const krGeodesicInterface::Meshes& meshes) {
  std::map<int, const cadcam::krTMesh<double>*> numbered;
  for (const auto& mesh : meshes) numbered.emplace(static_cast<int>(numbered.size()), mesh.Get());
  return numbered;
}

std::vector<double> GetShares(const std::vector<Point>& points) {
  std::vector<double> shares(points.size());
  for (size_t i = 1; i < points.size(); ++i)
    shares[i] = shares[i - 1] + cadcam::Distance(points[i - 1], points[i]);
  const double length = shares.back();
  if (length > 0) {
    for (double& share : shares) share /= length;
  }
  return shares;
}

// The place at a value between ascending ones: the entry before it, and the share of the way to the next.
std::pair<size_t, double> Locate(const std::vector<double>& values, double value) {
  const auto next = std::upper_bound(values.begin() + 1, values.end() - 1, value);
  const size_t i = next - values.begin();
  const double way = values[i] - values[i - 1];
  return {i - 1, way > 0 ? std::clamp((value - values[i - 1]) / way, 0.0, 1.0) : 0};
}

PathPoint Interpolate(const PathPoint& a, const PathPoint& b, double share) {
  const Point direction = a.direction * (1 - share) + b.direction * share;
  const double length = a.direction.Length() * (1 - share) + b.direction.Length() * share;
  return {a.center * (1 - share) + b.center * share,
          direction.Length() > 0 ? direction.Normalized() * length : direction};
}

// A rolled way, to be read at shares of its length.
class Section {
 public:
  Section() = default;
  explicit Section(Path path) : path_(std::move(path)) {
    std::vector<Point> centers;
    for (const PathPoint& point : path_) {
      if (!centers.empty()) length_ += cadcam::Distance(centers.back(), point.center);
      centers.push_back(point.center);
    }
    shares_ = GetShares(centers);
  }
  double GetLength() const { return length_; }
  PathPoint Get(double share) const {
    if (path_.size() < 2) return path_.front();
    const auto [i, part] = Locate(shares_, share);
    return Interpolate(path_[i], path_[i + 1], part);
  }

 private:
  Path path_;
  std::vector<double> shares_;
  double length_ = 0;
};

}  // namespace

krGeodesicInterface::krGeodesicInterface(const Meshes& surfaces, double ballRadius)
    : distance_(Number(surfaces)), ballRadius_(ballRadius) {}

PathPoint krGeodesicInterface::MakePathPoint(const Point& center) const {
  return {center, center - distance_.FindClosest(center).closest};
}

// Each step takes the first free direction, coming from the material, so that the ball keeps touching it.
Path krGeodesicInterface::Roll(const Point& from, const Point& to) const {
  Path path = {MakePathPoint(from)};
  const double step = kStep * ballRadius_;
  const Point away = path.front().direction.Normalized();
  Point forward = to - from;
  forward -= away * forward.Dot(away);
  if (cadcam::Distance(from, to) <= step || forward.Length() <= kTouch * ballRadius_) {
    path.push_back(MakePathPoint(to));
    return path;
  }
  forward.Normalize();
  // Angles run from the material over the way forward to the way back.
  double angle = mathdef::kPi / 2;
  const auto go = [&](const Point& center, double a) {
    return center + (forward * std::sin(a) - away * std::cos(a)) * step;
  };
  const double limit = 4 * (cadcam::Distance(from, to) + mathdef::kPi * ballRadius_) / step;
  for (Point center = from; cadcam::Distance(center, to) > step;) {
    if (path.size() > limit) throw misc::krException(0, L"The ball doesn't arrive at the other curve");
    double next = angle - mathdef::kPi / 2;
    const double last = next + 2 * mathdef::kPi;
    // A colliding ball stays so while it turns by less than its depth.
    for (double gap; next < last && (gap = GetGap(go(center, next))) < -kTouch * ballRadius_;)
      next += -gap / step;
    if (next >= last) throw misc::krException(0, L"The ball has no free way to the other curve");
    angle = next;
    center = go(center, angle);
    path.push_back(MakePathPoint(center));
  }
  path.push_back(MakePathPoint(to));
  return path;
}

krGeodesicInterface::Paths krGeodesicInterface::CalculateGeodesicPathsByMorph(const PolyLine& from,
                                                                              const PolyLine& to,
                                                                              double stepover) const {
  const std::vector<Point>&starts = from.GetPoints(), &ends = to.GetPoints();
  if (starts.size() < 2 || ends.size() < 2) throw misc::krException(0, L"A curve of the paths has no points");
  const std::vector<double> startShares = GetShares(starts), endShares = GetShares(ends);
  std::vector<double> shares;
  std::ranges::merge(startShares, endShares, std::back_inserter(shares));
  shares.erase(std::unique(shares.begin(), shares.end(), [](double a, double b) { return b - a < 1e-9; }),
               shares.end());
  const auto getPoint = [](const std::vector<Point>& points, const std::vector<double>& at, double share) {
    const auto [i, part] = Locate(at, share);
    return points[i] * (1 - part) + points[i + 1] * part;
  };
  std::vector<Section> sections(shares.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(shares.size()), [&](int32_t i) {
    sections[i] =
        Section(Roll(getPoint(starts, startShares, shares[i]), getPoint(ends, endShares, shares[i])));
  });

  double width = 0;
  for (const Section& section : sections) width = std::max(width, section.GetLength());
  const int count = std::max(1, static_cast<int>(std::ceil(width / stepover - 1e-9)));
  Paths result;
  for (int k = 0; k <= count; ++k) {
    Path& path = result.paths.emplace_back();
    for (size_t i = 0; i < sections.size(); ++i) {
      path.push_back(sections[i].Get(static_cast<double>(k) / count));
      if (k < count) result.helicalPath.push_back(sections[i].Get((k + shares[i]) / count));
    }
  }
  return result;
}

}  // namespace RotConfSpace
