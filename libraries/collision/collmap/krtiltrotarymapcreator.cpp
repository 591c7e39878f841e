#include "collision/collmap/krtiltrotarymapcreator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

#include "cadcam/intersect/krparameterintervals.h"
#include "cadcam/tools/krmills.h"
#include "collision/checking/krtoolmanager.h"
#include "mathdef/krangles.h"

namespace collMap {
namespace {

using Point = cadcam::krTPoint3d<double>;

constexpr double kExtraClearance = 0.15;  // degrees
constexpr double kFineFactor = 10.21;
constexpr double kLeastBall = 0.5;
// Cones around many obstacles are widened by this much, so that rounding never drops one of them.
constexpr double kConeSlack = 1e-6;

double GetTaperAngle(const cadcam::krTool& tool) {
  const auto* taper = dynamic_cast<const cadcam::krTaperMill*>(&tool);
  return taper ? taper->GetTaperAngle() : 0;
}

void SubtractSample(krDirectionMap& map, const Point& way, const krToolDistToAngleMapper& mapper,
                    double angle) {
  const double distance = way.Length();
  if (distance > 0 && distance <= mapper.GetReach()) map.SubtractCap(way, mapper.GetAngle(distance) + angle);
}

// About all directions that obstacles within the radius about the end of the way block.
double GetCone(const Point& way, double radius, const krToolDistToAngleMapper& mapper, double angle) {
  const double middle = way.Length();
  if (radius >= middle) return mathdef::kPi;
  const double cone = std::asin(radius / middle) + angle + kConeSlack +
                      mapper.GetLargestAngle(middle - radius, std::min(mapper.GetReach(), middle + radius));
  return std::min(cone, mathdef::kPi);
}

// No narrower than that, and sooner told.
inline double GetRoughCone(double distance, double radius, const krToolDistToAngleMapper& mapper,
                           double angle) {
  if (radius >= distance) return mathdef::kPi;
  // The first terms of the arc sine's series, and the next one for all others.
  const double sine = radius / distance, square = sine * sine;
  const double own = sine * (1 + square * (1.0 / 6 + square * (3.0 / 40 + square * 0.33)));
  return own + angle + kConeSlack + mapper.GetAngleBound(distance - radius, distance + radius);
}

bool MayBlock(const krDirectionMap& map, const Point& way, double cone) {
  return cone < mathdef::kPi ? map.HasFreeDirection(way, cone) : !map.IsEmpty();
}

// Takes from a map what triangles block, seen from the pivot. At the border of that the tool touches an edge,
// or the inside with a corner of its own profile: it's enough to follow these lines, and to fill what they
// enclose.
class TriangleShadow {
 public:
  struct Tool {
    const krToolDistToAngleMapper& mapper;
    double density;     // samples per length
    double nearRadius;  // where more are needed
    double angle;       // to keep off
  };
  TriangleShadow(const Tool& tool, krDirectionMap& map) : tool_(tool), map_(map) {}

  void Subtract(const std::array<Point, 3>& triangle) {
    const auto& [a, b, c] = triangle;
    const Point middle = (a + b + c) / 3;
    const double radius = std::max({Distance(a, middle), Distance(b, middle), Distance(c, middle)});
    const double size = std::max({Distance(a, b), Distance(b, c), Distance(c, a)});
    if (!SubtractPart(middle, radius, size, true)) return;
    Fill(triangle);
    FollowEdge(a, b);
    FollowEdge(b, c);
    FollowEdge(c, a);
    const Point normal = (b - a).Cross(c - a);
    if (normal != Point()) FollowInside(triangle, normal.Normalized(), middle.Length() - radius);
  }

 private:
  struct Range {
    double from, to;
  };

  // A part of a triangle or of a line, with all of it within the radius about its middle. Returns whether its
  // own parts may block more.
  bool SubtractPart(const Point& middle, double radius, double size, bool isTriangle = false) {
    const double distance = middle.Length(), nearest = distance - radius;
    if (nearest > tool_.mapper.GetReach()) return false;
    const double own = tool_.mapper.GetAngle(distance) + tool_.angle;
    // Beside the ball the angle depends much on the distance. Lines have samples where it's largest.
    const bool needsMore = nearest < tool_.nearRadius && (isTriangle || size > own * distance);
    const bool isSmall = size * tool_.density * (needsMore ? kFineFactor : 1) <= std::numbers::sqrt2;
    if (!isSmall) {
      const double cone = GetCone(middle, radius, tool_.mapper, tool_.angle);
      if (!MayBlock(map_, middle, cone - tool_.angle / 2)) return false;
      if (cone < own + 0.5 * tool_.angle) {
        map_.SubtractCap(middle, cone);  // hardly more than its own
        return false;
      }
    }
    SubtractPoint(middle);
    return !isSmall;
  }

  // Of what neighbours leave half of the angle is enough. On smooth surfaces each point would take a little
  // more.
  void SubtractPoint(const Point& point) {
    const double distance = point.Length();
    if (distance == 0 || distance > tool_.mapper.GetReach()) return;
    const double own = tool_.mapper.GetAngle(distance) + tool_.angle;
    if (MayBlock(map_, point, own - tool_.angle / 2)) map_.SubtractCap(point, own);
  }

  void FollowEdge(const Point& from, const Point& to) {
    SubtractPoint(from);
    const double length = Distance(from, to);
    if (length == 0) return;
    const Point direction = (to - from) / length;
    const double nearest = -from.Dot(direction), squared = from.SquaredLength() - nearest * nearest;
    for (const double peak : tool_.mapper.GetPeaks()) {
      const double half = std::sqrt(std::max(0.0, peak * peak - squared));
      for (const double at : {nearest - half, nearest + half}) {
        if (half > 0 && at > 0 && at < length) SubtractPoint(from + direction * at);
      }
    }
    Follow({0, length}, [&](double way) { return from + direction * way; });
  }

  // Large parts first: most small ones could only block what is blocked by then.
  template <class Line>
  void Follow(const Range& range, const Line& getPoint) {
    std::vector<Range> parts{range};
    for (size_t i = 0; i < parts.size(); ++i) {
      const auto [from, to] = parts[i];
      const double middle = (from + to) / 2;
      if (!SubtractPart(getPoint(middle), (to - from) / 2, to - from)) continue;
      parts.push_back({from, middle});
      parts.push_back({middle, to});
    }
  }

  // On circles about the foot of the plane's normal.
  void FollowInside(const std::array<Point, 3>& triangle, const Point& normal, double nearest) {
    using cadcam::krContourArcFitterInternal::SubtractInterval;
    using mathdef::kPi;
    const double height = triangle[0].Dot(normal);
    const Point foot = normal * height;
    const Point x = cadcam::GetPerpendicular(normal), y = normal.Cross(x);
    const double farthest = std::max({triangle[0].Length(), triangle[1].Length(), triangle[2].Length()});
    for (const double distance : tool_.mapper.GetTouchingDistances(std::abs(height), nearest, farthest)) {
      const double radius = std::sqrt(distance * distance - height * height);
      std::vector<double> inside{-kPi, kPi};
      for (size_t i = 0; i < 3; ++i) {
        const Point outwards = (triangle[(i + 1) % 3] - triangle[i]).Cross(normal).Normalized();
        const double room = outwards.Dot(triangle[i] - foot);
        if (room >= radius) continue;
        if (room <= -radius) {
          inside.clear();
          break;
        }
        const double width = std::acos(room / radius);
        const double at = std::atan2(outwards.Dot(y), outwards.Dot(x));
        for (const double turn : {-2 * kPi, 0.0, 2 * kPi})
          SubtractInterval(inside, at - width + turn, at + width + turn);
      }
      for (size_t i = 0; i < inside.size(); i += 2) {
        Follow({inside[i] * radius, inside[i + 1] * radius}, [&](double way) {
          return foot + x * (radius * std::cos(way / radius)) + y * (radius * std::sin(way / radius));
        });
      }
    }
  }

  // Where the axis leads through the triangle, as far as the tool reaches.
  void Fill(const std::array<Point, 3>& triangle) {
    std::vector<std::array<Point, 3>> parts{triangle};
    for (size_t i = 0; i < parts.size(); ++i) {
      auto [a, b, c] = parts[i];
      if (std::max({a.Length(), b.Length(), c.Length()}) <= tool_.mapper.GetReach()) {
        map_.SubtractTriangle(parts[i]);
        continue;
      }
      // The longest side becomes ab.
      if (Distance(b, c) > std::max(Distance(a, b), Distance(c, a))) {
        std::swap(a, c);
      } else if (Distance(c, a) > Distance(a, b)) {
        std::swap(b, c);
      }
      const Point middle = (a + b + c) / 3;
      const double radius = std::max({Distance(a, middle), Distance(b, middle), Distance(c, middle)});
      const double own = tool_.mapper.GetAngle(middle.Length()) + tool_.angle;
      if (!SubtractPart(middle, radius, Distance(a, b)) ||
          radius < middle.Length() * std::sin(std::min(own, mathdef::kPi / 2)))
        continue;
      const Point half = (a + b) / 2;
      parts.push_back({a, half, c});
      parts.push_back({half, b, c});
    }
  }

  Tool tool_;
  krDirectionMap& map_;
};

}  // namespace

void krTiltRotaryMapCreator::AddTool(const krObstacles& obstacles, const Tool& tool,
                                     const krToolParams& params) {
  cc::krCollOpPartsParams parts = params.parts;
  parts.clearance += kExtraClearance;
  // Tools may go deeper into a surface than their ball is large. What is left of them then lies far above.
  const double radius =
      std::max(params.offsets.GetOffsetValue() + params.ballRadius, kLeastBall * params.ballRadius);
  if (!(params.tolerance > 0 && params.tolerance < 2 * radius)) {
    throw misc::krException(0,
                            L"The tolerance of a collision map has to lie between 0 and the ball's diameter");
  }
  cc::krToolManager manager(params.tolerance);
  manager.SetTool(tool, parts, tool->GetUnits(), false);

  krToolEntry entry{obstacles,
                    {*manager.GetCollTool(params.offsets), radius, params.pivotHeight, params.tolerance / 4},
                    0.5 / std::sqrt((2 * radius - params.tolerance) * params.tolerance),
                    1.1 * radius};
  entries_.push_back(std::move(entry));
  largestToolAngle_ =
      std::max(largestToolAngle_, (GetTaperAngle(*tool) + parts.clearance) * mathdef::kDegToRad);
  largestMinimumConeAngle_ = std::max(largestMinimumConeAngle_, params.minimumConeAngle);
}

void krTiltRotaryMapCreator::AddPoints(krDirectionMap& map, const Point& pivot, double angle) const {
  const Point center = rotator_.Rotate(pivot);
  struct Part {
    const krToolEntry* entry;
    const krObstacles::krBall* ball;
    double cone;
  };
  // By how large they look, each rank half as large as the one before. Near obstacles stand for many far ones
  // behind them, and what only blocks what is blocked already is left out. So all surfaces go together: most
  // of the outline of one lies behind another.
  constexpr int kRanks = 12;
  std::array<std::vector<Part>, kRanks> ranks;
  const auto add = [&](const krToolEntry& entry, size_t number, int firstRank) {
    const krObstacles::krBall& ball = entry.obstacles.GetBalls()[number];
    const double distance = (ball.center - center).Length();
    if (distance - ball.radius > entry.mapper.GetReach()) return;
    int rank = firstRank;
    for (double size = ball.radius * (1 << rank); size < distance && rank + 1 < kRanks; size *= 2) ++rank;
    ranks[static_cast<size_t>(rank)].push_back(
        {&entry, &ball, GetRoughCone(distance, ball.radius, entry.mapper, angle)});
  };
  for (const krToolEntry& entry : entries_) {
    if (!entry.obstacles.GetBalls().empty()) add(entry, 0, 0);
  }
  for (int rank = 0; rank < kRanks; ++rank) {
    const std::vector<Part>& parts = ranks[static_cast<size_t>(rank)];
    for (size_t i = 0; i < parts.size() && !map.IsEmpty(); ++i) {
      const auto [entry, ball, cone] = parts[i];
      if (cone < mathdef::kPi && !map.MayHaveFreeDirection(ball->center - center, cone)) continue;
      const auto subtract = [&, &of = *entry](uint32_t point) {
        SubtractSample(map, of.obstacles.GetPoints()[point] - center, of.mapper, angle);
      };
      if (ball->halves == 0) {
        for (uint32_t point = ball->first; point < ball->last; ++point) subtract(point);
        continue;
      }
      subtract((ball->first + ball->last) / 2);
      add(*entry, ball->halves, rank);
      add(*entry, ball->halves + 1, rank);
    }
  }
}

void krTiltRotaryMapCreator::AddTriangle(krDirectionMap& map, const Point& pivot, size_t tool,
                                         const std::array<Point, 3>& corners, double angle) const {
  const krToolEntry& entry = entries_.at(tool);
  const Point center = rotator_.Rotate(pivot);
  std::array<Point, 3> triangle;
  for (size_t i = 0; i < 3; ++i) triangle[i] = rotator_.Rotate(corners[i]) - center;
  TriangleShadow({entry.mapper, entry.density, entry.nearRadius, angle}, map).Subtract(triangle);
}

}  // namespace collMap
