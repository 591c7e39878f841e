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

constexpr double kLongestStep = 0.05, kShortestStep = 0.001, kTouch = 1e-6;  // of the ball's radius
constexpr double kLongestTurn = 0.1;                                         // with one step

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
// Into corners steps are short.
Path krGeodesicInterface::Roll(const Point& from, const Point& to) const {
  Path path = {MakePathPoint(from)};
  const double longest = kLongestStep * ballRadius_, shortest = kShortestStep * ballRadius_;
  const Point away = path.front().direction.Normalized();
  Point forward = to - from;
  forward -= away * forward.Dot(away);
  if (cadcam::Distance(from, to) <= longest || forward.Length() <= kTouch * ballRadius_) {
    path.push_back(MakePathPoint(to));
    return path;
  }
  forward.Normalize();
  const auto go = [&](const Point& center, double angle, double step) {
    return center + (forward * std::sin(angle) - away * std::cos(angle)) * step;
  };
  // Angles run from the material over the way forward to the way back. A colliding ball stays so while it
  // turns by less than its depth.
  const auto findFreeAngle = [&](const Point& center, double angle, double step) {
    const double last = angle + 2 * mathdef::kPi;
    for (double gap; (gap = GetGap(go(center, angle, step))) < -kTouch * ballRadius_;) {
      angle -= gap / step;
      if (angle >= last) throw misc::krException(0, L"The ball has no free way to the other curve");
    }
    return angle;
  };
  const double limit = 4 * (cadcam::Distance(from, to) + mathdef::kPi * ballRadius_) / longest + 100;
  double angle = mathdef::kPi / 2;
  for (Point center = from; cadcam::Distance(center, to) > longest;) {
    if (path.size() > limit) throw misc::krException(0, L"The ball doesn't arrive at the other curve");
    double step = longest, next = findFreeAngle(center, angle - mathdef::kPi / 2, step);
    while (std::abs(next - angle) > kLongestTurn && step > shortest) {
      step /= 2;
      next = findFreeAngle(center, angle - mathdef::kPi / 2, step);
    }
    angle = next;
    center = go(center, angle, step);
    path.push_back(MakePathPoint(center));
  }
  path.push_back(MakePathPoint(to));
  return path;
}

std::vector<krGeodesicInterface::Partners> krGeodesicInterface::PairByLength(const PolyLine& onFloor,
                                                                             const PolyLine& onWall) {
  if (onFloor.GetPoints().size() < 2 || onWall.GetPoints().size() < 2)
    throw misc::krException(0, L"A curve of the paths has no points");
  const std::vector<double> floorShares = GetShares(onFloor.GetPoints());
  const std::vector<double> wallShares = GetShares(onWall.GetPoints());
  const auto getPoint = [](const std::vector<Point>& points, const std::vector<double>& at, double share) {
    const auto [i, part] = Locate(at, share);
    return points[i] * (1 - part) + points[i + 1] * part;
  };
  std::vector<double> shares;
  std::ranges::merge(floorShares, wallShares, std::back_inserter(shares));
  std::vector<Partners> partners;
  double last = -1;
  for (const double share : shares) {
    if (share - last < 1e-9) continue;
    partners.push_back(
        {getPoint(onFloor.GetPoints(), floorShares, share), getPoint(onWall.GetPoints(), wallShares, share)});
    last = share;
  }
  return partners;
}

krGeodesicInterface::Paths krGeodesicInterface::CalculateGeodesicPathsByMorph(
    const std::vector<Partners>& partners, double stepover, bool startsOnWall) const {
  std::vector<Section> sections(partners.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(partners.size()), [&](int32_t i) {
    sections[i] = Section(Roll(partners[i].onFloor, partners[i].onWall));
  });
  std::vector<Point> starts;
  for (const Partners& pair : partners) starts.push_back(pair.onFloor);
  const std::vector<double> shares = GetShares(starts);

  double width = 0;
  for (const Section& section : sections) width = std::max(width, section.GetLength());
  const int count = std::max(1, static_cast<int>(std::ceil(width / stepover - 1e-9)));
  const auto getPoint = [&](size_t section, double way) {
    return sections[section].Get((startsOnWall ? count - way : way) / count);
  };
  Paths result;
  for (int k = 0; k <= count; ++k) {
    Path& path = result.paths.emplace_back();
    for (size_t i = 0; i < sections.size(); ++i) {
      path.push_back(getPoint(i, k));
      if (k < count) result.helicalPath.push_back(getPoint(i, k + shares[i]));
    }
  }
  return result;
}

}  // namespace RotConfSpace
