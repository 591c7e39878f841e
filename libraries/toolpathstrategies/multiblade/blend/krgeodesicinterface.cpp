#include "toolpathstrategies/multiblade/blend/krgeodesicinterface.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/blend/krrollingband.h"

namespace RotConfSpace {

namespace {

using Point = krGeodesicInterface::Point;
using Path = krGeodesicInterface::Path;
using PathPoint = krGeodesicInterface::PathPoint;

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
    std::vector<Point> centers;
    for (const PathPoint& point : path_) centers.push_back(point.center);
    positions_ = GetShares(centers);
    if (length_ == 0) return;
    for (double& share : shares_) share /= length_;
  }
  double GetLength() const { return length_; }
  // Where a share of the length lies, as a share of the centre's way.
  double GetPosition(double share) const {
    if (path_.size() < 2) return 0;
    const auto [i, part] = Locate(shares_, share);
    return positions_[i] * (1 - part) + positions_[i + 1] * part;
  }
  PathPoint Get(double position) const {
    if (path_.size() < 2) return path_.front();
    const auto [i, part] = Locate(positions_, position);
    return Interpolate(path_[i], path_[i + 1], part);
  }

 private:
  Path path_;
  std::vector<double> shares_, positions_;
  double length_ = 0;
};

// The first point beyond the sharpest corner, and how much the contact's direction turns there.
std::pair<size_t, double> FindCorner(const Path& path) {
  std::pair<size_t, double> corner{1, 0};
  for (size_t i = 1; i < path.size(); ++i) {
    const double turn =
        cadcam::Distance(path[i].direction, path[i - 1].direction) / path[i].direction.Length();
    if (turn > corner.second) corner = {i, turn};
  }
  return corner;
}

// On the floor and up the wall. In between the ball touches both: there rounding tells which contact is
// found, so the first way ends with the one before.
std::pair<Leg, Leg> SplitInCorner(const Path& path, double stepover) {
  const auto corner = path.begin() + FindCorner(path).first;
  Path floorPath(path.begin(), corner + 1);
  floorPath.back().direction = (corner - 1)->direction;
  return {Leg(std::move(floorPath), stepover), Leg(Path(corner, path.end()), stepover)};
}

struct Way {
  Point start;
  Path path = {};
  std::pair<Leg, Leg> legs = {};  // on the floor and up the wall, or all in one
  bool isNew = true, isFarFromNext = false;
};

// In fillets larger than the ball there is no corner, only facets.
bool IsCornerAllAround(const std::vector<Way>& ways) {
  constexpr double kSharpTurn = 0.4, kMostWays = 0.9;
  const auto corners =
      std::ranges::count_if(ways, [](const Way& way) { return FindCorner(way.path).second > kSharpTurn; });
  return static_cast<double>(corners) > kMostWays * static_cast<double>(ways.size());
}

}  // namespace

krGeodesicInterface::krGeodesicInterface(const Meshes& surfaces, double ballRadius, const Progress& progress)
    : ball_(surfaces, ballRadius), progress_(progress) {}

krGeodesicInterface::Paths krGeodesicInterface::CalculateGeodesicPathsByMorph(
    const PolyLine& floorCurve, const PolyLine& wallCurve, double stepover, double tolerance,
    bool startsOnWall, bool isCounterClockwise) const {
  const krRollingBand band(ball_, floorCurve, wallCurve, progress_);
  std::vector<Way> ways;
  const double nearest = 0.1 * ball_.GetRadius();
  for (const Point& point : floorCurve.GetPoints()) {
    if (ways.empty() || cadcam::Distance(point, ways.back().start) > nearest) ways.push_back({point});
  }
  ways.back().start = ways.front().start;
  if (!isCounterClockwise) std::ranges::reverse(ways);
  int onFloor = 0, onWall = 0;  // steps
  // Facets make the lengths of neighbours differ: their mean is smooth.
  const auto getPoint = [&](size_t i, double place) {
    if (startsOnWall) place = onFloor + onWall - place;
    const bool isOnFloor = place < onFloor;
    const double share = isOnFloor ? place / onFloor : onWall > 0 ? (place - onFloor) / onWall : 0;
    const auto getLeg = [&](size_t k) -> const Leg& {
      return isOnFloor ? ways[k].legs.first : ways[k].legs.second;
    };
    const size_t round = ways.size() - 1;  // the last one is the first one again
    double sum = 0, weights = 0;
    const auto add = [&](size_t k) {
      const double nearness = 1 - cadcam::Distance(ways[k].start, ways[i].start) / ball_.GetRadius();
      if (nearness <= 0) return false;
      const double weight =
          nearness * cadcam::Distance(ways[(k + 1) % round].start, ways[(k + round - 1) % round].start);
      sum += getLeg(k).GetPosition(share) * weight;
      weights += weight;
      return true;
    };
    i %= round;
    add(i);
    for (size_t k = 1; k < round / 2 && add((i + k) % round);) ++k;
    for (size_t k = 1; k < round / 2 && add((i + round - k) % round);) ++k;
    return getLeg(i).Get(weights > 0 ? sum / weights : getLeg(i).GetPosition(share));
  };
  const size_t count = ways.size();
  std::atomic<size_t> rolled = 0;
  bool hasCorner = true;
  constexpr int kRefinements = 10;
  for (int pass = 0; pass < kRefinements; ++pass) {
    misc::krParallelForEach({}, ways, [&](Way& way) {
      if (!way.isNew) return;
      way.path = band.Roll(way.start, tolerance);
      // Few ways come in between later on.
      if (progress_) progress_->SetFraction(std::min(1.0, ++rolled / static_cast<double>(count)));
    });
    if (pass == 0) hasCorner = IsCornerAllAround(ways);
    misc::krParallelForEach({}, ways, [&](Way& way) {
      if (!way.isNew) return;
      const Path& path = way.path;
      way.legs = hasCorner ? SplitInCorner(path, stepover)
                           : std::pair(Leg(path, stepover), Leg({path.back()}, stepover));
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
        const Point middle = (getPoint(i, k).center + getPoint(i + 1, k).center) / 2;
        ways[i].isFarFromNext = ball_.GetGap(middle) < -tolerance;
      }
    });
    std::vector<Way> refined;
    for (size_t i = 0; i < ways.size(); ++i) {
      ways[i].isNew = false;
      refined.push_back(ways[i]);
      if (!ways[i].isFarFromNext || i + 1 == ways.size()) continue;
      refined.push_back({(ways[i].start + ways[i + 1].start) / 2});
    }
    if (refined.size() == ways.size() || pass + 1 == kRefinements) break;
    ways = std::move(refined);
  }
  // There are as many paths as the longest way wants. Where it is shorter every second one may do, or every
  // fourth, counted from the corner.
  const auto isSpare = [&](size_t i, int k) {
    const int place = startsOnWall ? onFloor + onWall - k : k, fromCorner = std::abs(place - onFloor);
    const auto& [floorLeg, wallLeg] = ways[i].legs;
    const int count = place < onFloor ? onFloor : onWall;
    const double length = (place < onFloor ? floorLeg : wallLeg).GetLength();
    int every = 1;
    while (every < count && 2 * every * length <= count * stepover) every *= 2;
    return fromCorner < count && fromCorner % every != 0;
  };
  std::vector<Point> starts;
  for (const Way& way : ways) starts.push_back(way.start);
  const std::vector<double> shares = GetShares(starts);
  Paths result;
  for (int k = 0; k <= onFloor + onWall; ++k) {
    Path& path = result.paths.emplace_back();
    for (size_t i = 0; i < ways.size(); ++i) {
      path.push_back(getPoint(i, k));
      path.back().isSpare = isSpare(i, k);
      if (k < onFloor + onWall) result.helicalPath.push_back(getPoint(i, k + shares[i]));
    }
  }
  return result;
}

krGeodesicInterface::Path krGeodesicInterface::GoRoundEdges(const Path& path, double tolerance) const {
  constexpr int kMostSplits = 8;
  // An edge may stand anywhere along a way. Between such steps it reaches a tolerance deeper at most.
  const double step = std::sqrt(8 * ball_.GetRadius() * tolerance);
  Path result;
  const auto addBetween = [&](const auto& self, const PathPoint& from, const PathPoint& to, int splits) {
    if (splits == 0) return;
    const Point way = to.center - from.center;
    const int steps = std::max(2, static_cast<int>(std::ceil(way.Length() / step)));
    Point deepest;
    double least = 0;
    for (int i = 1; i < steps; ++i) {
      const Point center = from.center + way * i / steps;
      const double gap = ball_.GetGap(center);
      if (gap >= least) continue;
      least = gap;
      deepest = center;
    }
    if (least >= -tolerance) return;
    PathPoint raised = ball_.MoveToSurface(deepest);
    raised.isSpare = from.isSpare && to.isSpare;
    // In a corner it could be pushed to and fro.
    if (cadcam::Distance(raised.center, deepest) > way.Length() / 2) return;
    self(self, from, raised, splits - 1);
    result.push_back(raised);
    self(self, raised, to, splits - 1);
  };
  for (const PathPoint& point : path) {
    if (!result.empty()) addBetween(addBetween, PathPoint(result.back()), point, kMostSplits);
    result.push_back(point);
  }
  return result;
}

}  // namespace RotConfSpace
