// Checks a toolpath by taking material away.
//
// On the part's surface stand needles along the outward normals, from a little below it up to the stock's
// surface or the next wall. Every position of the tool removes the stretches inside its cutter. What is
// missing below the surface afterwards is a gouge, and what still stands above it is left to be machined.
#pragma once

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <vector>

#include "cadcam/intersect/krparameterintervals.h"
#include "cadcam/measure/krinfinitelines.h"
#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/krtmesh.h"
#include "cadcam/spatial/krbinaryspatialtree.h"
#include "cadcam/toolpath/krtoolpath.h"
#include "misc/threads/krparallelfor.h"

namespace cutcheck {

using Point = cadcam::krTPoint3d<double>;
using Mesh = cadcam::krTMesh<double>;

enum class ToolPart { Cutter, Shank, Holder };

// A slice of the tool between two heights above its tip, with the radius at either.
struct Disc {
  double low, high, lowRadius, highRadius;
  ToolPart part = ToolPart::Cutter;
};
using Tool = std::vector<Disc>;

// Lengths are measured from the tip.
struct Mill {
  double diameter, fluteLength;
  double cornerRadius = 0;  // half the diameter for a ball
  double shankLength = 0, holderLength = 0, holderDiameter = 0;
};

inline Tool MakeTool(const Mill& mill) {
  Tool tool;
  const double radius = mill.diameter / 2, corner = mill.cornerRadius;
  constexpr int kSlices = 48;
  const auto getAngle = [](int i) { return std::numbers::pi / 2 * i / kSlices; };
  for (int i = 0; corner > 0 && i < kSlices; ++i) {
    const double a = getAngle(i), b = getAngle(i + 1);
    tool.push_back({corner * (1 - std::cos(a)), corner * (1 - std::cos(b)),
                    radius - corner * (1 - std::sin(a)), radius - corner * (1 - std::sin(b))});
  }
  const auto add = [&](double low, double high, double r, ToolPart part) {
    if (low < high) tool.push_back({low, high, r, r, part});
  };
  add(corner, mill.fluteLength, radius, ToolPart::Cutter);
  add(mill.fluteLength, mill.shankLength, radius, ToolPart::Shank);
  add(std::max(mill.fluteLength, mill.shankLength), mill.holderLength, mill.holderDiameter / 2,
      ToolPart::Holder);
  return tool;
}

// Where the tool's tip is and where its axis points. The way to a link's position belongs to the link.
struct Position {
  Point tip, axis;
  bool isLink = false;
};

inline std::vector<Position> GetPositions(const cadcam::krToolPath& path) {
  std::vector<Position> positions;
  for (const auto& pass : path.GetChildren()) {
    for (const auto& slice : pass->GetChildren()) {
      for (const auto& section : slice->GetChildren()) {
        for (const auto& move : *section) {
          positions.push_back({move->GetPosition(), Point(move->GetToolOrientation()),
                               section->GetKind() == cadcam::krTPSectionKind::Link});
        }
      }
    }
  }
  return positions;
}

struct Options {
  double spacing = 1;   // of the needles
  double depth = 2;     // to which they look below the surface
  double step = 0.25;   // of the tool between its positions
  double slack = 0.02;  // steps leave ridges: links, shank and holder may cut so deep into them
};

struct Needle {
  Point base, normal;
  double bottom = 0, top = 0;      // along the normal, from the surface
  std::vector<double> standing{};  // the intervals of material (krparameterintervals.h)

  // What is left of the stock above the surface.
  double GetLeft() const { return standing.empty() ? 0 : std::max(0.0, standing[1]); }
  double GetGouge() const { return -std::min(0.0, standing.empty() ? bottom : standing[1]); }
  bool Stands(double height) const {
    for (size_t i = 0; i < standing.size(); i += 2) {
      if (standing[i] < height && height < standing[i + 1]) return true;
    }
    return false;
  }
};

// The worst case of its kind.
struct Finding {
  double length = 0;
  Point place{};
  size_t position = 0;  // to which the tool was on its way

  void Update(const Finding& other) {
    if (other.length > length) *this = other;
  }
};

struct Report {
  Finding gouge;    // has no position
  Finding bite;     // how much a cut removes at once along the tool axis
  Finding linkCut;  // what links remove
  Finding shank, holder;
  std::vector<Needle> needles;

  double GetMostLeft() const {
    double most = 0;
    for (const Needle& needle : needles) most = std::max(most, needle.GetLeft());
    return most;
  }
};

namespace detail_ {

using Box = cadcam::kr3dBoundingBox<double>;

// Finds where lines pass through a mesh.
class Piercer {
 public:
  explicit Piercer(const Mesh& mesh) : mesh_(mesh) {
    std::vector<uint32_t> triangles(mesh.GetNumberOfTriangles());
    for (uint32_t i = 0; i < triangles.size(); ++i) triangles[i] = i;
    tree_ = {std::move(triangles), [&](uint32_t i) {
               Box box;
               for (uint32_t k = 0; k < 3; ++k) box.Extend(mesh_.GetTrianglePoint(i, k));
               return box;
             }};
  }

  // The distances along the direction, in ascending order, from the given one on.
  std::vector<double> GetHits(const Point& origin, const Point& direction, double from) const {
    std::vector<double> hits;
    tree_.Visit([&](const Box& box) { return Reaches(box, origin, direction); },
                [&](uint32_t i) {
                  const Point a = mesh_.GetTrianglePoint(i, 0), b = mesh_.GetTrianglePoint(i, 1),
                              c = mesh_.GetTrianglePoint(i, 2), normal = cadcam::GetFaceNormal(a, b, c);
                  if (!cadcam::krIntersection::LineIntersectsTriangle(origin, direction, a, b, c))
                    return false;
                  const double hit = (a - origin).Dot(normal) / direction.Dot(normal);
                  if (hit > from) hits.push_back(hit);
                  return false;
                });
    std::sort(hits.begin(), hits.end());
    // Neighbours share their sides.
    const auto isSame = [](double a, double b) { return b - a < 1e-9; };
    hits.erase(std::unique(hits.begin(), hits.end(), isSame), hits.end());
    return hits;
  }

 private:
  static bool Reaches(const Box& box, const Point& origin, const Point& direction) {
    double low = 0, high = 1e308;
    for (int axis = 0; axis < 3; ++axis) {
      const double a = box.min[axis] - 1e-9 - origin[axis], b = box.max[axis] + 1e-9 - origin[axis];
      if (direction[axis] == 0) {
        if (a > 0 || b < 0) return false;
        continue;
      }
      const auto [near, far] = std::minmax({a / direction[axis], b / direction[axis]});
      low = std::max(low, near);
      high = std::min(high, far);
    }
    return low <= high;
  }

  const Mesh& mesh_;
  cadcam::krBinarySpatialTree<uint32_t, Box> tree_;
};

// Evenly scattered over the surface. Faces inside other bodies of the part get none.
inline std::vector<Needle> PlantNeedles(const Mesh& part, const Mesh& stock, const Options& options) {
  std::vector<Needle> needles;
  double area = 0, u = 0, v = 0;
  for (size_t i = 0; i < part.GetNumberOfTriangles(); ++i) {
    const Point a = part.GetTrianglePoint(i, 0), b = part.GetTrianglePoint(i, 1),
                c = part.GetTrianglePoint(i, 2);
    const Point normal = cadcam::GetFaceNormal(a, b, c);
    for (area += normal.Length() / 2; area > 0; area -= options.spacing * options.spacing) {
      // The fractions of the multiples of these two numbers fill a square evenly.
      u = std::fmod(u + 0.7548776662466927, 1);
      v = std::fmod(v + 0.5698402909980532, 1);
      const bool isFolded = u + v > 1;
      needles.push_back({.base = a + (b - a) * (isFolded ? 1 - u : u) + (c - a) * (isFolded ? 1 - v : v),
                         .normal = normal.Normalized()});
    }
  }
  const Piercer partPiercer(part), stockPiercer(stock);
  misc::krParallelFor({}, 0, static_cast<int32_t>(needles.size()), [&](int32_t i) {
    Needle& needle = needles[i];
    constexpr double kSurface = 1e-6;
    const auto walls = partPiercer.GetHits(needle.base, needle.normal, kSurface);
    const auto backs = partPiercer.GetHits(needle.base, -needle.normal, kSurface);
    const auto skins = stockPiercer.GetHits(needle.base, needle.normal, kSurface);
    if (walls.size() % 2 == 1) return;  // inside
    // Beyond the middle another face is nearer.
    needle.bottom = -std::min(options.depth, backs.empty() ? options.depth : backs[0] / 2);
    needle.top = skins.size() % 2 == 0 ? 0 : walls.empty() ? skins[0] : std::min(skins[0], walls[0]);
    needle.standing = {needle.bottom, needle.top};
  });
  std::erase_if(needles, [](const Needle& needle) { return needle.standing.empty(); });
  return needles;
}

// The positions with others in between.
struct Sample {
  Position position;
  size_t target;
};

inline std::vector<Sample> FillIn(const std::vector<Position>& positions, const Tool& tool, double step) {
  double length = 0;
  for (const Disc& disc : tool) {
    if (disc.part == ToolPart::Cutter) length = std::max(length, disc.high);
  }
  std::vector<Sample> samples;
  for (size_t i = 0; i < positions.size(); ++i) {
    const Position &from = positions[i == 0 ? 0 : i - 1], &to = positions[i];
    const Point way = to.tip - from.tip, turn = to.axis - from.axis;
    const double longest = std::max(way.Length(), (way + turn * length).Length());
    const int steps = std::max(1, static_cast<int>(std::ceil(longest / step)));
    for (int k = 1; k <= steps; ++k) {
      const double t = static_cast<double>(k) / steps;
      samples.push_back({{from.tip + way * t, (from.axis + turn * t).Normalized(), to.isLink}, i});
    }
  }
  return samples;
}

// A needle's line as the tool sees it: height and squared distance from the axis are
// height + rise * t and square * t^2 + 2 * linear * t + constant.
struct Line {
  double height, rise, square, linear, constant;

  Line(const Needle& needle, const Position& position) {
    const Point offset = needle.base - position.tip;
    height = offset.Dot(position.axis);
    rise = needle.normal.Dot(position.axis);
    square = 1 - rise * rise;
    linear = offset.Dot(needle.normal) - height * rise;
    constant = offset.SquaredLength() - height * height;
  }
};

struct Stretch {
  double low, high;
};

// The part of the line in a disc; low lies above high where there is none. The disc may be lifted and
// thinner.
inline Stretch GetStretch(const Line& line, const Disc& disc, double lift, double slack) {
  constexpr Stretch kNone{1, 0};
  const double low = disc.low + lift - line.height, high = disc.high + lift - line.height;
  Stretch range{-1e308, 1e308};
  if (std::abs(line.rise) > 1e-9) {
    range = {low / line.rise, high / line.rise};
    if (line.rise < 0) std::swap(range.low, range.high);
  } else if (low > 0 || high < 0) {
    return kNone;
  }
  const double slope = (disc.highRadius - disc.lowRadius) / (disc.high - disc.low);
  const double radius = disc.lowRadius - slack - slope * low, growth = slope * line.rise;
  if (std::max(disc.lowRadius, disc.highRadius) <= slack) return kNone;
  const double a = line.square - growth * growth, b = line.linear - radius * growth,
               c = line.constant - radius * radius;
  if (std::abs(a) < 1e-12) {
    if (std::abs(b) < 1e-12) return c <= 0 ? range : kNone;
    (b > 0 ? range.high : range.low) =
        b > 0 ? std::min(range.high, -c / (2 * b)) : std::max(range.low, -c / (2 * b));
    return range;
  }
  const double discriminant = b * b - a * c;
  if (discriminant < 0) return a > 0 ? kNone : range;
  const double root = std::sqrt(discriminant), first = (-b - root) / a, second = (-b + root) / a;
  if (a > 0) return {std::max(range.low, first), std::min(range.high, second)};
  // A line steeper than the cone's side enters or leaves through it; the other crossing lies beyond the tip.
  const Stretch below{range.low, std::min(range.high, second)}, above{std::max(range.low, first), range.high};
  return below.high - below.low > above.high - above.low ? below : above;
}

// How much of the stretch is material.
inline double GetOverlap(const std::vector<double>& standing, const Stretch& stretch) {
  double sum = 0;
  for (size_t i = 0; i < standing.size(); i += 2) {
    sum += std::max(0.0, std::min(standing[i + 1], stretch.high) - std::max(standing[i], stretch.low));
  }
  return sum;
}

// Needles that stand near each other.
struct Group {
  size_t begin, end;
  Point center;
  double radius;
  Report worst{};

  bool IsNear(const Position& position, const Disc& disc) const {
    const Point offset = center - position.tip;
    const double height = offset.Dot(position.axis);
    if (height < disc.low - radius || height > disc.high + radius) return false;
    const double reach = std::max(disc.lowRadius, disc.highRadius) + radius;
    return offset.SquaredLength() - height * height <= reach * reach;
  }
};

inline std::vector<Group> SortIntoGroups(std::vector<Needle>& needles) {
  std::vector<uint32_t> order(needles.size());
  for (uint32_t i = 0; i < order.size(); ++i) order[i] = i;
  const auto getBox = [&](uint32_t i) {
    const Needle& needle = needles[i];
    Box box;
    for (const double t : {needle.bottom, needle.top}) box.Extend(needle.base + needle.normal * t);
    return box;
  };
  cadcam::krBinarySpatialTree<uint32_t, Box> tree(std::move(order), getBox);
  std::vector<Group> groups;
  constexpr size_t kSize = 16;
  for (size_t begin = 0; begin < needles.size(); begin += kSize) {
    const size_t end = std::min(begin + kSize, needles.size());
    Box box;
    for (size_t i = begin; i < end; ++i) box.Extend(getBox(tree.GetItems()[i]));
    groups.push_back({begin, end, (box.min + box.max) * 0.5, box.GetDiagonalLength() / 2, {}});
  }
  std::vector<Needle> sorted;
  for (const uint32_t i : tree.GetItems()) sorted.push_back(std::move(needles[i]));
  needles = std::move(sorted);
  return groups;
}

inline void Cut(Needle& needle, const Sample& sample, const std::vector<const Disc*>& discs, double slack,
                Report& worst) {
  const Position& position = sample.position;
  const Line line(needle, position);
  double reach = 0;
  for (const Disc* disc : discs) reach = std::max({reach, disc->lowRadius, disc->highRadius});
  // The line's smallest distance from the tool's axis.
  const double nearest = line.constant - (line.square > 1e-9 ? line.linear * line.linear / line.square : 0);
  if (nearest > reach * reach + 1e-6) return;

  const auto measure = [&](ToolPart part, double lift, double thinner) {
    double length = 0;
    for (const Disc* disc : discs) {
      if (disc->part == part) length += GetOverlap(needle.standing, GetStretch(line, *disc, lift, thinner));
    }
    return Finding{length, needle.base, sample.target};
  };
  const Finding removed = measure(ToolPart::Cutter, 0, 0);
  if (removed.length > 0) {
    if (position.isLink) {
      worst.linkCut.Update(measure(ToolPart::Cutter, slack, slack));
    } else if (line.rise > 0.9) {
      worst.bite.Update(removed);
    }
    for (const Disc* disc : discs) {
      const Stretch stretch = GetStretch(line, *disc, 0, 0);
      if (disc->part != ToolPart::Cutter || GetOverlap(needle.standing, stretch) == 0) continue;
      cadcam::krContourArcFitterInternal::SubtractInterval(needle.standing, stretch.low, stretch.high);
    }
  }
  worst.shank.Update(measure(ToolPart::Shank, 0, slack));
  worst.holder.Update(measure(ToolPart::Holder, 0, slack));
}

// Along a wall a needle is cut over its whole length by the slightest touch, and one that passes a groove's
// corner is nicked there: what counts is how far the missing material lies from any surface.
inline Finding MeasureGouge(const std::vector<Needle>& needles, const Mesh& part) {
  std::vector<const Needle*> cut;
  for (const Needle& needle : needles) {
    if (needle.GetGouge() > 0) cut.push_back(&needle);
  }
  std::stable_sort(cut.begin(), cut.end(),
                   [](const Needle* a, const Needle* b) { return a->GetGouge() > b->GetGouge(); });
  const distTool::krDistToolMeshPoint surface(std::map<int, const Mesh*>{{0, &part}});
  Finding worst;
  for (const Needle* needle : cut) {
    if (needle->GetGouge() <= worst.length) break;
    for (int i = 1; i <= 8; ++i) {
      const double depth = needle->GetGouge() * i / 8;
      if (needle->Stands(-depth)) continue;
      worst.Update({surface.GetDistance(needle->base - needle->normal * depth), needle->base});
    }
  }
  return worst;
}

}  // namespace detail_

// The part may consist of several closed bodies. All lengths have the same units.
inline Report Check(const Mesh& part, const Mesh& stock, const Tool& tool,
                    const std::vector<Position>& positions, const Options& options = {}) {
  using namespace detail_;
  Report report;
  report.needles = PlantNeedles(part, stock, options);
  std::vector<Group> groups = SortIntoGroups(report.needles);
  const std::vector<Sample> samples = FillIn(positions, tool, options.step);
  misc::krParallelFor({}, 0, static_cast<int32_t>(groups.size()), [&](int32_t g) {
    Group& group = groups[g];
    std::vector<const Disc*> near;
    for (const Sample& sample : samples) {
      near.clear();
      for (const Disc& disc : tool) {
        if (group.IsNear(sample.position, disc)) near.push_back(&disc);
      }
      for (size_t i = group.begin; !near.empty() && i < group.end; ++i) {
        Cut(report.needles[i], sample, near, options.slack, group.worst);
      }
    }
  });
  for (const Group& group : groups) {
    report.bite.Update(group.worst.bite);
    report.linkCut.Update(group.worst.linkCut);
    report.shank.Update(group.worst.shank);
    report.holder.Update(group.worst.holder);
  }
  report.gouge = MeasureGouge(report.needles, part);
  return report;
}

}  // namespace cutcheck
