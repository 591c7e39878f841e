#include "platform/tpengine/impeller/krgeodesicinterface.h"

#include <algorithm>
#include <atomic>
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

// Part of a rolled way, to be read at shares of its length. Between two cuts there stays as much as on a
// plane if the geometric mean of the ways of centre and contact is a stepover. Round a sharp edge the contact
// rests, but the ball goes on.
class Leg {
 public:
  Leg() = default;
  // No step of a stepover by these lengths is wider, wherever it begins: over the end of a fillet, and over
  // facets from which the contact jumps, a step is worth more than its parts.
  Leg(Path path, double stepover) : path_(std::move(path)), shares_(path_.size()) {
    const auto getStep = [&](size_t from, size_t to) {
      const PathPoint &a = path_[from], &b = path_[to];
      const double way = cadcam::Distance(a.center, b.center);
      return std::max(std::sqrt(way * cadcam::Distance(a.GetContact(), b.GetContact())), way / 2);
    };
    std::vector<double> ways(path_.size()), worth(path_.size());
    for (size_t i = 1; i < path_.size(); ++i) {
      ways[i] = ways[i - 1] + cadcam::Distance(path_[i - 1].center, path_[i].center) +
                cadcam::Distance(path_[i - 1].GetContact(), path_[i].GetContact());
    }
    for (size_t from = 0, to = 1; to < path_.size(); ++from) {
      to = std::max(to, from + 1);
      while (to + 1 < path_.size() && getStep(from, to) < stepover) ++to;
      const double way = ways[to] - ways[from];
      for (size_t i = from + 1; i <= to && way > 0; ++i)
        worth[i] = std::max(worth[i], getStep(from, to) / way);
      if (to + 1 == path_.size()) break;
    }
    for (size_t i = 1; i < path_.size(); ++i)
      shares_[i] = shares_[i - 1] + (ways[i] - ways[i - 1]) * worth[i];
    length_ = shares_.back();
    if (length_ == 0) return;
    for (double& share : shares_) share /= length_;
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

// On the floor and up the wall. In between the ball touches both, or the middle of a fillet: there rounding
// tells which contact is found, so the first way ends with the one before.
std::pair<Leg, Leg> SplitInCorner(const Path& path, double stepover) {
  const Point onFloor = path.front().direction, onWall = path.back().direction;
  const auto corner = std::find_if(path.begin() + 1, path.end() - 1, [&](const PathPoint& point) {
    return cadcam::Distance(point.direction, onWall) < cadcam::Distance(point.direction, onFloor);
  });
  Path floorPath(path.begin(), corner + 1);
  floorPath.back().direction = (corner - 1)->direction;
  return {Leg(std::move(floorPath), stepover), Leg(Path(corner, path.end()), stepover)};
}

// Ways side by side would cross where the floor's curve bends a little to and fro: its directions are evened
// out over half the way to the wall.
std::vector<krGeodesicInterface::Partners> EvenOutDirections(
    const std::vector<krGeodesicInterface::Partners>& partners) {
  std::vector<krGeodesicInterface::Partners> result = partners;
  const size_t count = partners.size();
  const bool isClosed = partners.front().onFloor == partners.back().onFloor;
  for (size_t i = 0; i < count; ++i) {
    const auto& [onFloor, onWall, along] = partners[i];
    const auto add = [&](size_t other) {
      if (cadcam::Distance(partners[other].onFloor, onFloor) > cadcam::Distance(onWall, onFloor) / 2)
        return false;
      result[i].along += partners[other].along;
      return true;
    };
    for (size_t k = 1; k < count / 2 && (isClosed || i + k < count) && add((i + k) % count);) ++k;
    for (size_t k = 1; k < count / 2 && (isClosed || k <= i) && add((i + count - k) % count);) ++k;
  }
  if (isClosed) result.back().along = result.front().along;  // to the last bit, so that paths close, too
  return result;
}

}  // namespace

krGeodesicInterface::krGeodesicInterface(const Meshes& surfaces, double ballRadius, const Progress& progress)
    : distance_(Number(surfaces)), ballRadius_(ballRadius), progress_(progress) {}

PathPoint krGeodesicInterface::MakePathPoint(const Point& center) const {
  return {center, center - distance_.FindClosest(center).closest};
}

// Each step takes the first free direction, coming from the material, so that the ball keeps touching it.
// Into corners steps are short.
Path krGeodesicInterface::Roll(const Partners& partners) const {
  const Point from = MoveToSurface(partners.onFloor), to = MoveToSurface(partners.onWall), way = to - from;
  Path path = {MakePathPoint(from)};
  const double longest = kLongestStep * ballRadius_, shortest = kShortestStep * ballRadius_;
  if (way.Length() <= longest) {
    path.push_back(MakePathPoint(to));
    return path;
  }
  // The wall may lean so far that the partner stands above the ball, or behind it.
  const Point across = partners.along - way * (partners.along.Dot(way) / way.SquaredLength());
  Point forward = path.front().direction.Cross(across);
  if (forward.Length() <= kTouch * partners.along.Length() * ballRadius_)
    throw misc::krException(0, L"The ball has no way across its curve");
  forward.Normalize();
  const Point away = across.Cross(forward).Normalized();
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
  // Mostly the ball goes nearly straight on.
  const auto findNextAngle = [&](const Point& center, double angle, double step) {
    const double close = angle - kLongestTurn;
    const bool isColliding = GetGap(go(center, close, step)) < -kTouch * ballRadius_;
    return findFreeAngle(center, isColliding ? close : angle - mathdef::kPi / 2, step);
  };
  const double limit = 4 * (cadcam::Distance(from, to) + mathdef::kPi * ballRadius_) / longest + 100;
  double angle = mathdef::kPi / 2;
  for (Point center = from; cadcam::Distance(center, to) > longest;) {
    if (path.size() > limit) throw misc::krException(0, L"The ball doesn't arrive at the other curve");
    double step = longest, next = findNextAngle(center, angle, step);
    while (std::abs(next - angle) > kLongestTurn && step > shortest) {
      step /= 2;
      next = findNextAngle(center, angle, step);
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
    partners.push_back({getPoint(onFloor.GetPoints(), floorShares, share),
                        getPoint(onWall.GetPoints(), wallShares, share),
                        {}});
    last = share;
  }
  for (size_t i = 0; i < partners.size(); ++i) {
    partners[i].along =
        partners[std::min(i + 1, partners.size() - 1)].onFloor - partners[i > 0 ? i - 1 : i].onFloor;
  }
  return partners;
}

// Moves a ball that stands near the surfaces until it touches them.
Point krGeodesicInterface::MoveToSurface(Point center) const {
  for (int i = 0; i < 5; ++i) {
    const Point direction = MakePathPoint(center).direction;
    const double distance = direction.Length();
    if (std::abs(distance - ballRadius_) <= kTouch * ballRadius_ || distance == 0) break;
    center += direction * (ballRadius_ / distance - 1);
  }
  return center;
}

krGeodesicInterface::Paths krGeodesicInterface::CalculateGeodesicPathsByMorph(
    const std::vector<Partners>& partners, double stepover, double tolerance, bool startsOnWall) const {
  struct Way {
    Partners partners;
    std::pair<Leg, Leg> legs = {};  // on the floor and up the wall
    bool isNew = true, isFarFromNext = false;
  };
  std::vector<Way> ways;
  for (const Partners& pair : EvenOutDirections(partners)) ways.push_back({pair});
  int onFloor = 0, onWall = 0;  // steps
  const auto getPoint = [&](const Way& way, double place) {
    if (startsOnWall) place = onFloor + onWall - place;
    if (place < onFloor) return way.legs.first.Get(place / onFloor);
    return way.legs.second.Get(onWall > 0 ? (place - onFloor) / onWall : 0);
  };
  std::atomic<size_t> rolled = 0;
  constexpr int kRefinements = 5;
  for (int pass = 0; pass < kRefinements; ++pass) {
    misc::krParallelFor({}, 0, static_cast<int32_t>(ways.size()), [&](int32_t i) {
      if (!ways[i].isNew) return;
      ways[i].legs = SplitInCorner(Roll(ways[i].partners), stepover);
      // Few ways come in between later on.
      if (progress_) progress_->SetFraction(std::min(1.0, ++rolled / static_cast<double>(partners.size())));
    });
    std::pair<double, double> longest;
    for (const Way& way : ways) {
      longest.first = std::max(longest.first, way.legs.first.GetLength());
      longest.second = std::max(longest.second, way.legs.second.GetLength());
    }
    const auto getSteps = [&](double way) { return static_cast<int>(std::ceil(way / stepover - 0.01)); };
    onFloor = getSteps(longest.first);
    onWall = getSteps(longest.second);

    // Halfway to the next section the ball has to be free too.
    misc::krParallelFor({}, 0, static_cast<int32_t>(ways.size()) - 1, [&](int32_t i) {
      ways[i].isFarFromNext = false;
      for (int k = 0; k <= onFloor + onWall && !ways[i].isFarFromNext; ++k) {
        const Point middle = (getPoint(ways[i], k).center + getPoint(ways[i + 1], k).center) / 2;
        ways[i].isFarFromNext = GetGap(middle) < -tolerance;
      }
    });
    std::vector<Way> refined;
    for (size_t i = 0; i < ways.size(); ++i) {
      ways[i].isNew = false;
      refined.push_back(ways[i]);
      if (!ways[i].isFarFromNext || i + 1 == ways.size()) continue;
      const Partners &a = ways[i].partners, &b = ways[i + 1].partners;
      refined.push_back(
          {{MoveToSurface((a.onFloor + b.onFloor) / 2), MoveToSurface((a.onWall + b.onWall) / 2),
            a.along.Normalized() + b.along.Normalized()}});
    }
    if (refined.size() == ways.size() || pass + 1 == kRefinements) break;
    ways = std::move(refined);
  }
  std::vector<Point> starts;
  for (const Way& way : ways) starts.push_back(way.partners.onFloor);
  const std::vector<double> shares = GetShares(starts);
  Paths result;
  for (int k = 0; k <= onFloor + onWall; ++k) {
    Path& path = result.paths.emplace_back();
    for (size_t i = 0; i < ways.size(); ++i) {
      path.push_back(getPoint(ways[i], k));
      if (k < onFloor + onWall) result.helicalPath.push_back(getPoint(ways[i], k + shares[i]));
    }
  }
  return result;
}

}  // namespace RotConfSpace
