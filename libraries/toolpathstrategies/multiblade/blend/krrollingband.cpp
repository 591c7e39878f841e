#include "toolpathstrategies/multiblade/blend/krrollingband.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <unordered_map>

#include "misc/krexception.h"

namespace RotConfSpace {

namespace {

using Point = krRollingBand::Point;
using PolyLine = krRollingBand::PolyLine;
using Place = krTouchingBall::Place;

// Of the ball's radius.
constexpr double kCellSize = 0.2, kLongestStep = 0.05, kShortestStep = 0.001;
constexpr double kLongestTurn = 0.1;  // of the normal with one step

enum class CurveSide { Unknown, Left, Right };

// The way over the surface through a hollow: balls roll from both sides straight towards each other, always
// the one that gets on better, and so both go in. Empty if they don't meet.
std::vector<Point> RollThroughHollow(const krTouchingBall& ball, const Point& from, const Point& to) {
  constexpr int kMostSteps = 200;
  const double near = kCellSize * ball.GetRadius();
  std::vector<Point> first{from}, second{to};
  for (int i = 0; i < kMostSteps; ++i) {
    const auto getWay = [&](const Point& place, const Point& other) {
      const Point normal = ball.GetPlace(place).GetNormal();
      return (other - place) - normal * (other - place).Dot(normal);
    };
    const Point a = first.back(), b = second.back();
    if (cadcam::Distance(a, b) <= near) {
      first.insert(first.end(), second.rbegin(), second.rend());
      return first;
    }
    const Point fromA = getWay(a, b), fromB = getWay(b, a);
    const bool isFirst = fromA.Length() >= fromB.Length();
    const Point way = isFirst ? fromA : fromB;
    if (way.Length() == 0) break;
    (isFirst ? first : second)
        .push_back(ball.MoveToSurface((isFirst ? a : b) + way * (near / 2 / way.Length())).center);
  }
  return {};
}

// Under overhangs, and between hub and shroud, there may be less room above the ball than a cell is across.
bool IsInSlit(const krTouchingBall& ball, const Point& center, const Point& normal) {
  return ball.GetGap(center + normal * (2 * kCellSize * ball.GetRadius())) < 0;
}

std::optional<Point> GetUnitVector(const Point& vector) {
  if (vector.SquaredLength() == 0) return {};
  return vector.Normalized();
}

}  // namespace

// One of the curves, on the surface.
class krRollingBand::Border {
 public:
  struct Nearest {
    Point point;
    double distance;
    CurveSide side = CurveSide::Unknown;  // of the curve, on which the place lies
  };

  Border(const krTouchingBall& ball, const PolyLine& curve) {
    const double cell = kCellSize * ball.GetRadius();
    // Next to each other on a line, places can still lie on both sides of a hollow.
    const auto add = [&](const Point& next) {
      if (!points_.empty() && cadcam::Distance(points_.back(), next) > 2 * cell) {
        const std::vector<Point> way = RollThroughHollow(ball, points_.back(), next);
        points_.insert(points_.end(), way.begin(), way.end());
      }
      points_.push_back(next);
    };
    for (const Point& point : curve.GetPoints()) {
      const Point next = ball.MoveToSurface(point).center;
      if (!points_.empty()) {
        const Point last = points_.back(), way = next - last;
        const int steps = static_cast<int>(std::ceil(way.Length() / cell));
        for (int i = 1; i < steps; ++i) add(ball.MoveToSurface(last + way * i / steps).center);
      }
      add(next);
    }
    std::vector<Segment> segments;
    std::vector<cadcam::krNearestTree::Box> boxes;
    for (size_t i = 1; i < points_.size(); ++i) {
      const Point &from = points_[i - 1], &to = points_[i];
      if (from == to) continue;
      segments.push_back({from, to - from, ball.GetPlace(from).GetNormal()});
      boxes.emplace_back(from, from);
      boxes.back().Extend(to);
    }
    tree_ = cadcam::krNearestTree(boxes);
    for (const uint32_t i : tree_.GetOrder()) segments_.push_back(segments[i]);
  }

  const std::vector<Point>& GetPoints() const { return points_; }

  // Of the part of the curve within reach; without one the distance is the reach.
  Nearest FindNearest(const Point& p, const Point& normal, double reach = 1e100) const {
    double least = reach * reach;
    const Segment* segment = nullptr;
    Nearest nearest{{}, reach};
    tree_.Visit(p, least, [&](uint32_t i) {
      const auto& [from, along, away] = segments_[i];
      const double t = std::clamp((p - from).Dot(along) / along.SquaredLength(), 0.0, 1.0);
      const double squared = cadcam::SquaredDistance(from + along * t, p);
      if (squared < least) {
        least = squared;
        segment = &segments_[i];
        nearest.point = from + along * t;
      }
      return least;
    });
    if (!segment) return nearest;
    nearest.distance = std::sqrt(least);
    // Under an overhang the curve may lie on the other side of the corner.
    const auto isLeft = [&](const Point& up) {
      return (p - nearest.point).Dot(up.Cross(segment->along)) >= 0;
    };
    if (isLeft(normal) == isLeft(segment->normal))
      nearest.side = isLeft(normal) ? CurveSide::Left : CurveSide::Right;
    return nearest;
  }

 private:
  struct Segment {
    Point from, along, normal;
  };
  std::vector<Point> points_;
  std::vector<Segment> segments_;
  cadcam::krNearestTree tree_;
};

namespace {

using Cell = std::array<int32_t, 3>;

struct CellHash {
  size_t operator()(const Cell& cell) const {
    uint64_t hash = 0;
    for (const int32_t i : cell) {
      hash = (hash ^ static_cast<uint32_t>(i)) * 0x9e3779b97f4a7c15;
      hash ^= hash >> 29;
    }
    return hash;
  }
};

Cell Move(Cell cell, int axis, int by = 1) {
  cell[axis] += by;
  return cell;
}

// A net over the surface, with one vertex in each cell of a grid that the surface passes.
class Net {
 public:
  enum class Region { Between, BeforeStart, BehindEnd };
  using FindRegion = std::function<Region(const Point& center, const Point& normal, double reach)>;

  struct Vertex {
    Point center;
    Cell cell;
    Region region;
    double potential;  // 0 at the start, 1 at the end
  };
  using Triangle = std::array<int, 3>;

  // Goes on from the starts up to what lies no more between both curves.
  Net(const krTouchingBall& ball, const std::vector<Point>& starts, const FindRegion& findRegion,
      const krRollingBand::Progress& progress)
      : ball_(ball), size_(kCellSize * ball.GetRadius()), findRegion_(findRegion), progress_(progress) {
    for (const Point& start : starts) {
      const Cell cell = GetCell(start);
      for (int i = 0; i < 27; ++i)
        AddCell({cell[0] + i % 3 - 1, cell[1] + i / 3 % 3 - 1, cell[2] + i / 9 - 1});
    }
    constexpr size_t kMostVertices = 1000000;
    for (size_t i = 0; i < vertices_.size(); ++i) {
      if (i == kMostVertices)
        throw misc::krException(0, L"The ball is too small for the way to the other curve");
      if (i % 1000 == 0) CheckAbort();
      if (vertices_[i].region != Region::Between) continue;
      const Cell cell = vertices_[i].cell;
      for (int axis = 0; axis < 3; ++axis) {
        if (IsSideCrossed(cell, axis)) AddCell(Move(cell, axis, -1));
        if (IsSideCrossed(Move(cell, axis), axis)) AddCell(Move(cell, axis));
      }
    }
    if (std::ranges::count(vertices_, Region::BehindEnd, &Vertex::region) == 0)
      throw misc::krException(0, L"The ball doesn't arrive at the other curve");
    Join();
    Solve();
  }

  const std::vector<Vertex>& GetVertices() const { return vertices_; }
  const std::vector<Triangle>& GetTriangles() const { return triangles_; }

 private:
  void CheckAbort() const {
    if (progress_) progress_->CheckAbort();
  }
  Cell GetCell(const Point& p) const {
    const auto get = [&](double value) { return static_cast<int32_t>(std::floor(value / size_)); };
    return {get(p.x), get(p.y), get(p.z)};
  }
  // Cells have the number of their lowest corner.
  const Place& GetPlace(const Cell& corner) {
    const auto [at, isNew] = places_.try_emplace(corner);
    if (isNew) at->second = ball_.GetPlace(Point(corner[0], corner[1], corner[2]) * size_);
    return at->second;
  }
  double GetGap(const Cell& corner) { return GetPlace(corner).direction.Length() - ball_.GetRadius(); }
  bool IsFree(const Cell& corner) { return GetGap(corner) >= 0; }
  bool IsSideCrossed(const Cell& cell, int axis) {
    const Cell a = Move(cell, (axis + 1) % 3), b = Move(cell, (axis + 2) % 3), c = Move(a, (axis + 2) % 3);
    const int free = IsFree(cell) + IsFree(a) + IsFree(b) + IsFree(c);
    return free > 0 && free < 4;
  }

  void AddCell(const Cell& cell) {
    constexpr int kNone = -1;
    const auto [number, isNew] = numbers_.try_emplace(cell, kNone);
    if (!isNew) return;
    Point sum;
    int crossings = 0;
    for (int axis = 0; axis < 3; ++axis) {
      for (int i = 0; i < 4; ++i) {
        const Cell from = Move(Move(cell, (axis + 1) % 3, i % 2), (axis + 2) % 3, i / 2);
        const Cell to = Move(from, axis);
        const double gap = GetGap(from), nextGap = GetGap(to);
        if ((gap >= 0) == (nextGap >= 0)) continue;
        const double t = gap / (gap - nextGap);
        sum += GetPlace(from).center * (1 - t) + GetPlace(to).center * t;
        ++crossings;
      }
    }
    if (crossings == 0) return;
    const Point center =
        FindCorner(cell, sum / crossings).value_or(ball_.MoveToSurface(sum / crossings).center);
    // Neighbours are nearer.
    const Region region = findRegion_(center, ball_.GetPlace(center).GetNormal(), 3 * size_);
    const double potential = region == Region::BeforeStart ? 0 : region == Region::BehindEnd ? 1 : 0.5;
    number->second = static_cast<int>(vertices_.size());
    vertices_.push_back({center, cell, region, potential});
  }

  // The nearest place where the ball touches both sides of a hollow, if both pass the cell. Under an overhang
  // it lies some cells farther in.
  std::optional<Point> FindCorner(const Cell& cell, const Point& start) {
    std::vector<Place> inside;
    for (int i = 0; i < 8; ++i) {
      const Cell corner{cell[0] + i % 2, cell[1] + i / 2 % 2, cell[2] + i / 4};
      if (!IsFree(corner)) inside.push_back(GetPlace(corner));
    }
    Place first = inside[0], second = inside[0];
    for (const Place& a : inside) {
      for (const Place& b : inside) {
        if (a.GetNormal().Dot(b.GetNormal()) < first.GetNormal().Dot(second.GetNormal())) {
          first = a;
          second = b;
        }
      }
    }
    Point center = start;
    for (int i = 0; i < 5; ++i) {
      constexpr double kSmooth = 0.8, kFlat = 0.01;
      const Point a = first.GetNormal(), b = second.GetNormal();
      const double cosine = a.Dot(b), squaredSine = 1 - cosine * cosine;
      if (cosine > kSmooth || squaredSine < kFlat) return {};
      const double toFirst = ball_.GetRadius() - (center - first.GetContact()).Dot(a);
      const double toSecond = ball_.GetRadius() - (center - second.GetContact()).Dot(b);
      center += (a * (toFirst - toSecond * cosine) + b * (toSecond - toFirst * cosine)) / squaredSine;
      if (cadcam::Distance(center, start) > ball_.GetRadius()) return {};
      // A little deeper in either side that one is the nearest.
      first = ball_.GetPlace(center - a * (size_ / 2));
      second = ball_.GetPlace(center - b * (size_ / 2));
    }
    return center;
  }

  // Round each edge of the grid that passes the surface lie four cells.
  void Join() {
    const auto find = [&](const Cell& cell) {
      const auto at = numbers_.find(cell);
      return at == numbers_.end() ? -1 : at->second;
    };
    for (const Vertex& vertex : vertices_) {
      for (int axis = 0; axis < 3; ++axis) {
        if (IsFree(vertex.cell) == IsFree(Move(vertex.cell, axis))) continue;
        const Cell a = Move(vertex.cell, (axis + 1) % 3, -1), b = Move(vertex.cell, (axis + 2) % 3, -1);
        std::array<int, 4> around{find(vertex.cell), find(a), find(Move(a, (axis + 2) % 3, -1)), find(b)};
        if (std::ranges::count(around, -1) > 0) continue;
        const auto getDistance = [&](int i, int k) {
          return cadcam::Distance(vertices_[around[i]].center, vertices_[around[k]].center);
        };
        if (getDistance(0, 2) > getDistance(1, 3)) std::ranges::rotate(around, around.begin() + 1);
        triangles_.push_back({around[0], around[1], around[2]});
        triangles_.push_back({around[0], around[2], around[3]});
      }
    }
  }

  // Laplace's equation on the net, by relaxation.
  void Solve() {
    struct Link {
      int to;
      double weight;
    };
    std::vector<std::vector<Link>> links(vertices_.size());
    for (const Triangle& triangle : triangles_) {
      for (int i = 0; i < 3; ++i) {
        const int a = triangle[i], b = triangle[(i + 1) % 3], opposite = triangle[(i + 2) % 3];
        const Point toA = vertices_[a].center - vertices_[opposite].center;
        const Point toB = vertices_[b].center - vertices_[opposite].center;
        // The cotangent. With weights above 0 no vertex is a high or a low.
        const double weight =
            std::clamp(toA.Dot(toB) / std::max(toA.Cross(toB).Length(), 1e-300), 0.05, 20.0);
        links[a].push_back({b, weight});
        links[b].push_back({a, weight});
      }
    }
    constexpr int kMostRounds = 2000;
    constexpr double kOverrelaxation = 1.8, kAccuracy = 1e-6;
    double change = 1;
    for (int round = 0; round < kMostRounds && change > kAccuracy; ++round) {
      CheckAbort();
      change = 0;
      for (size_t i = 0; i < vertices_.size(); ++i) {
        if (vertices_[i].region != Region::Between || links[i].empty()) continue;
        double sum = 0, weights = 0;
        for (const auto& [to, weight] : links[i]) {
          sum += vertices_[to].potential * weight;
          weights += weight;
        }
        const double step = kOverrelaxation * (sum / weights - vertices_[i].potential);
        vertices_[i].potential += step;
        change = std::max(change, std::abs(step));
      }
    }
  }

  const krTouchingBall& ball_;
  double size_;
  FindRegion findRegion_;
  const krRollingBand::Progress& progress_;
  std::unordered_map<Cell, Place, CellHash> places_;  // of the cells' corners
  std::unordered_map<Cell, int, CellHash> numbers_;
  std::vector<Vertex> vertices_;
  std::vector<Triangle> triangles_;
};

}  // namespace

krRollingBand::krRollingBand(const krTouchingBall& ball, const PolyLine& start, const PolyLine& end,
                             const Progress& progress)
    : ball_(ball), end_(std::make_unique<Border>(ball, end)) {
  MeasureSlopes(Border(ball, start), progress);
}

krRollingBand::~krRollingBand() = default;

void krRollingBand::MeasureSlopes(const Border& start, const Progress& progress) {
  const auto findRegion = [&](const Point& center, const Point& normal, double reach) {
    if (end_->FindNearest(center, normal, reach).side == CurveSide::Left) return Net::Region::BehindEnd;
    const bool isBefore = start.FindNearest(center, normal, reach).side == CurveSide::Right;
    return isBefore ? Net::Region::BeforeStart : Net::Region::Between;
  };
  const Net net(ball_, start.GetPoints(), findRegion, progress);
  std::vector<Facet> facets;
  std::vector<cadcam::krNearestTree::Box> boxes;
  for (const auto& [i, j, k] : net.GetTriangles()) {
    const Net::Vertex &a = net.GetVertices()[i], &b = net.GetVertices()[j], &c = net.GetVertices()[k];
    const Point cross = (b.center - a.center).Cross(c.center - a.center);
    const double area = cross.Length();
    if (a.potential == b.potential && b.potential == c.potential) continue;  // rounding would tell the slope
    const Point climb = (c.center - b.center) * a.potential + (a.center - c.center) * b.potential +
                        (b.center - a.center) * c.potential;
    if (area < 1e-6 * ball_.GetRadius() * ball_.GetRadius()) continue;
    const Point center = (a.center + b.center + c.center) / 3, normal = cross / area;
    const bool isTurned = normal.Dot(ball_.GetPlace(center).direction) < 0;
    facets.push_back({center, isTurned ? -normal : normal, normal.Cross(climb) / area, area});
    boxes.emplace_back(center, center);
  }
  tree_ = cadcam::krNearestTree(boxes);
  for (const uint32_t i : tree_.GetOrder()) facets_.push_back(facets[i]);
}

// It is the same on all sides of a corner.
std::optional<Point> krRollingBand::FindLevelDirection(const Point& center) const {
  const double reach = 2 * ball_.GetRadius(), limit = reach * reach;  // a blade's other side lies farther
  Point sum;
  tree_.Visit(center, limit, [&](uint32_t i) {
    const Facet& facet = facets_[i];
    const double nearness = 1 - cadcam::SquaredDistance(facet.center, center) / limit;
    if (nearness > 0) sum += facet.normal.Cross(facet.slope) * (facet.area * nearness * nearness);
    return limit;
  });
  return GetUnitVector(sum);
}

std::optional<Point> krRollingBand::FindDirection(const Point& center, const Point& normal) const {
  const double reach = 2 * kCellSize * ball_.GetRadius(), limit = reach * reach;
  Point sum;
  tree_.Visit(center, limit, [&](uint32_t i) {
    const Facet& facet = facets_[i];
    const double nearness = 1 - cadcam::SquaredDistance(facet.center, center) / limit;
    const double likeness = facet.normal.Dot(normal);  // in a corner only one side counts
    if (nearness > 0 && likeness > 0)
      sum += facet.slope * (facet.area * nearness * nearness * likeness * likeness);
    return limit;
  });
  return GetUnitVector(sum - normal * sum.Dot(normal));
}

// Into corners steps are short. Round a sharp edge the centre's way is as round as the ball, and takes more
// points than steps.
krRollingBand::Path krRollingBand::Roll(const Point& start, double tolerance) const {
  const double radius = ball_.GetRadius(), longest = kLongestStep * radius;
  Path path{ball_.MoveToSurface(start)};
  Point normal = path.back().GetNormal();
  const auto findEnd = [&](const Place& place) { return end_->FindNearest(place.center, normal); };
  std::optional<Point> alongSlit, lastInSlit;
  constexpr size_t kMostPoints = 10000;
  while (path.size() < kMostPoints) {
    const Point center = path.back().center;
    const auto end = findEnd(path.back());
    if (end.distance <= longest) {
      path.push_back(ball_.MoveToSurface(end.point));
      return path;
    }
    auto direction = FindDirection(center, normal);
    // The net ends before a slit does, and its last triangles tell nothing of the way. So the ball keeps to
    // one plane in there, also where there is more room behind, which leads it back onto the net.
    const bool isInSlit = IsInSlit(ball_, center, normal);
    const bool isBehindEnd = end.side == CurveSide::Left && end.distance <= radius;
    if (isInSlit) lastInSlit = center;
    const bool isNearSlit = lastInSlit && cadcam::Distance(*lastInSlit, center) < kCellSize * radius;
    if (isBehindEnd || (direction && !isNearSlit)) {
      alongSlit.reset();
    } else if (isInSlit && !alongSlit) {
      alongSlit = FindLevelDirection(center);
    }
    if (alongSlit) direction = GetUnitVector(alongSlit->Cross(normal));
    if (!direction) break;
    Point next, nextNormal;
    bool isInCorner = true;
    for (double step = longest; isInCorner && step > kShortestStep * radius; step /= 2) {
      next = center + *direction * step;
      nextNormal = ball_.GetPlace(next).GetNormal();
      isInCorner = cadcam::Distance(nextNormal, normal) > kLongestTurn;
    }
    normal = nextNormal;
    const Place place = ball_.MoveToSurface(next);
    if (!isInCorner && ball_.GetGap((center + place.center) / 2) < -tolerance / 2) {
      const double longestLine = 2 * std::sqrt(radius * tolerance);
      const int count =
          std::max(2, static_cast<int>(std::ceil(Distance(center, place.center) / longestLine)));
      for (int i = 1; i < count; ++i)
        path.push_back(ball_.MoveToSurface(center + (place.center - center) * i / count));
    }
    path.push_back(place);
    // There the ball touches both sides, and rounding tells which one is found.
    if (isInCorner) path.back().direction = normal * radius;
  }
  while (path.size() > 2 && findEnd(path[path.size() - 2]).distance <= findEnd(path.back()).distance)
    path.pop_back();
  if (findEnd(path.back()).distance > radius)
    throw misc::krException(0, L"The ball doesn't arrive at the other curve");
  if (path.size() == 1) path.push_back(path.back());  // it began behind the other curve
  return path;
}

}  // namespace RotConfSpace
