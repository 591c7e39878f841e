#include "nurbs/tessellation/joinedsurfaces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <exception>
#include <map>
#include <numeric>
#include <optional>

#include "cadcam/spatial/distancetosegment.h"
#include "cadcam/spatial/krbinaryspatialtree.h"
#include "misc/krdisjointsets.h"
#include "misc/threads/krparallelfor.h"
#include "nurbs/tessellation/touchingbodies.h"
#include "platform/os/debugoutput.h"

namespace lattix {
namespace {

using kit::ParameterPoint;
using kit::Point;
using Box = cadcam::kr3dBoundingBox<double>;

// A vertex of a border, with the piece that leads to the next one.
struct BorderPoint {
  uint32_t surface, loop;
  uint32_t previous, next;
  ParameterPoint parameters;
  Point place;
};

// The nearest place on another border, or elsewhere on the same one.
struct Partner {
  uint32_t piece;
  double share;  // 0 where the piece starts, 1 at its end
  double distance;
};

class BorderJoiner {
 public:
  BorderJoiner(const std::vector<TrimmedSurface>& surfaces, std::vector<SurfacePlan>& plans, double tolerance)
      : surfaces_(surfaces), plans_(plans), tolerance_(tolerance), joined_(plans.size()) {
    for (uint32_t surface = 0; surface < plans.size(); ++surface) {
      for (uint32_t loop = 0; loop < plans[surface].loops.size(); ++loop) AddBorder(surface, loop);
    }
    groups_ = misc::krDisjointSets(points_.size());
    std::vector<uint32_t> pieces(points_.size());
    std::iota(pieces.begin(), pieces.end(), 0);
    tree_ = Tree(std::move(pieces), [&](uint32_t piece) {
      Box box(points_[piece].place, points_[piece].place);
      box.Extend(points_[points_[piece].next].place);
      return box;
    });
  }

  // Points that face each other become one; a point that faces the middle of a piece gets a partner there.
  void Join() {
    std::vector<std::vector<Partner>> partners(points_.size());
    isCrowded_.resize(points_.size());
    misc::krParallelFor({}, 0, static_cast<int32_t>(points_.size()), [&](int32_t i) {
      const auto point = static_cast<uint32_t>(i);
      if (!IsInsideTip(point)) partners[point] = FindPartners(point);
    });
    ChoosePartners(partners);
    added_.resize(points_.size());
    for (uint32_t i = 0; i < points_.size(); ++i) {
      for (const Partner& partner : partners[i]) {
        const double length = GetLength(partner.piece), margin = std::min(tolerance_, 0.25 * length);
        if (partner.share * length <= margin) {
          groups_.Join(i, partner.piece);
        } else if ((1 - partner.share) * length <= margin) {
          groups_.Join(i, points_[partner.piece].next);
        } else {
          added_[partner.piece].push_back({partner.share, i});
        }
      }
    }
    BridgeGaps(partners);
    for (uint32_t i = 0; i < points_.size(); ++i) {
      if (IsTip(i)) groups_.Join(i, points_[i].next);
      UniteAdded(i);
    }
  }

  // Puts the loops together. Where two borders run along each other, points that neither needs are left out.
  void MakeLoops(const GridSettings& settings) {
    for (uint32_t surface = 0; surface < plans_.size(); ++surface) {
      firstLoops_.push_back(loops_.size());
      loops_.resize(loops_.size() + plans_[surface].loops.size());
      for (uint32_t i = firstPoints_[surface]; i < firstPoints_[surface + 1]; ++i) AddCorners(i);
    }
    std::vector<Neighbours> neighbours = FindNeighbours();
    for (const std::vector<Corner>& loop : loops_) Thin(loop, settings, neighbours);
    for (std::vector<Corner>& loop : loops_) {
      std::erase_if(loop, [&](const Corner& corner) { return neighbours[corner.group].isGone; });
    }
  }

  // A number for each surface, the same for those whose borders were joined.
  size_t GetBody(uint32_t surface) { return joined_.Find(surface); }

  // Gives the plan its loops, and returns the place of each point.
  std::vector<std::vector<Point>> UpdateLoops(uint32_t surface) {
    std::vector<std::vector<Point>> places;
    for (auto& loop : plans_[surface].loops) {
      loop.clear();
      std::vector<Point>& loopPlaces = places.emplace_back();
      for (const Corner& corner : loops_[firstLoops_[surface] + places.size() - 1]) {
        loop.push_back(corner.parameters);
        loopPlaces.push_back(points_[corner.group].place);
      }
    }
    return places;
  }

 private:
  using Tree = cadcam::krBinarySpatialTree<uint32_t, Box>;
  // The cosine between pieces that go the same way: those of arcs may be long.
  static constexpr double kAlong = 0.7;

  void AddBorder(uint32_t surface, uint32_t loop) {
    const auto first = static_cast<uint32_t>(points_.size());
    firstPoints_.resize(surface + 1, first);
    const auto& parameters = plans_[surface].loops[loop];
    const auto count = static_cast<uint32_t>(parameters.size());
    for (uint32_t i = 0; i < count; ++i) {
      const ParameterPoint& p = parameters[i];
      points_.push_back({surface, loop, first + (i + count - 1) % count, first + (i + 1) % count, p,
                         kit::Evaluate(surfaces_[surface].surface, p.x, p.y)});
    }
    firstPoints_.resize(plans_.size() + 1, first + count);
    std::fill(firstPoints_.begin() + surface + 1, firstPoints_.end(), first + count);
  }

  // The tip of a cone is one point, even if the surface misses it by a hair. Its border has many there: only
  // the first and the last look for others, or each would find all.
  bool IsTip(uint32_t piece) const {
    return GetLength(piece) <= std::min(kit::kModelTolerance, 0.01 * tolerance_);
  }
  bool IsInsideTip(uint32_t point) const { return IsTip(points_[point].previous) && IsTip(point); }

  // Points that got their partners at the same place of a piece: triangles between these would be none.
  void UniteAdded(uint32_t piece) {
    std::vector<std::pair<double, uint32_t>>& added = added_[piece];
    if (added.size() < 2) return;
    std::sort(added.begin(), added.end());
    const double margin = std::min(kit::kModelTolerance, 0.01 * tolerance_) / GetLength(piece);
    for (size_t i = 1; i < added.size(); ++i) {
      if (added[i].first - added[i - 1].first <= margin) groups_.Join(added[i - 1].second, added[i].second);
    }
  }

  // A point of a finished loop; its group is the same on all borders that meet there.
  struct Corner {
    ParameterPoint parameters;
    uint32_t group;
    bool isNeeded;  // by its own surface
  };
  // Of a group: what lies beside it on the first border that has it.
  struct Neighbours {
    int count = 0;  // how often loops have the group
    std::array<uint32_t, 2> groups{};
    bool isNeeded = false, isGone = false;
  };

  void AddCorners(uint32_t point) {
    const BorderPoint& own = points_[point];
    std::vector<Corner>& loop = loops_[firstLoops_[own.surface] + own.loop];
    loop.push_back({own.parameters, FindGroup(point), isCrowded_[point] || PassesLine(own)});
    const ParameterPoint way = points_[own.next].parameters - own.parameters;
    for (const auto& [share, partner] : added_[point]) {
      const uint32_t group = FindGroup(partner);
      if (group != loop.back().group) loop.push_back({own.parameters + share * way, group, false});
    }
  }
  // There the border has a point in any case.
  bool PassesLine(const BorderPoint& point) const {
    const SurfaceGrid& grid = plans_[point.surface].grid;
    const ParameterPoint &before = points_[point.previous].parameters,
                         &behind = points_[point.next].parameters;
    const auto passes = [](const std::vector<double>& lines, double from, double at, double to) {
      return (from - at) * (to - at) < 0 && std::binary_search(lines.begin(), lines.end(), at);
    };
    return passes(grid.u, before.x, point.parameters.x, behind.x) ||
           passes(grid.v, before.y, point.parameters.y, behind.y);
  }

  std::vector<Neighbours> FindNeighbours() const {
    std::vector<Neighbours> result(points_.size());
    for (const std::vector<Corner>& loop : loops_) {
      for (size_t i = 0; i < loop.size(); ++i) {
        Neighbours& own = result[loop[i].group];
        std::array<uint32_t, 2> groups{loop[(i + loop.size() - 1) % loop.size()].group,
                                       loop[(i + 1) % loop.size()].group};
        std::sort(groups.begin(), groups.end());
        own.isNeeded = own.isNeeded || loop[i].isNeeded || (own.count > 0 && own.groups != groups);
        own.groups = groups;
        ++own.count;
      }
    }
    for (Neighbours& group : result) group.isNeeded = group.isNeeded || group.count != 2;
    return result;
  }

  // Between two points that are needed, takes as few as keep the others within the tolerance.
  void Thin(const std::vector<Corner>& loop, const GridSettings& settings,
            std::vector<Neighbours>& neighbours) const {
    const size_t count = loop.size();
    const auto isNeeded = [&](size_t i) { return neighbours[loop[i % count].group].isNeeded; };
    const auto getPlace = [&](size_t i) { return points_[loop[i % count].group].place; };
    size_t first = 0;
    while (first < count && !isNeeded(first)) ++first;
    if (first == count) return;
    const auto isFlat = [&](size_t from, size_t to) {
      const Point start = getPlace(from), end = getPlace(to);
      if (settings.maxEdgeLength > 0 && (end - start).Length() > settings.maxEdgeLength) return false;
      for (size_t i = from + 1; i < to; ++i) {
        if (GetDistanceToSegment(getPlace(i), start, end) > settings.tolerance) return false;
      }
      return true;
    };
    for (size_t from = first; from < first + count;) {
      size_t to = from + 1;
      while (!isNeeded(to) && isFlat(from, to + 1)) ++to;
      for (size_t i = from + 1; i < to; ++i) {
        Neighbours& group = neighbours[loop[i % count].group];
        group.isGone = true;
      }
      // The other border sees the same points from here on.
      if (!isNeeded(to)) neighbours[loop[to % count].group].isNeeded = true;
      from = to;
    }
  }

  // Models have borders that part a little farther than the tolerance between places where they meet. Points
  // there that have no partner get one on the piece on which both neighbours have theirs.
  void BridgeGaps(const std::vector<std::vector<Partner>>& partners) {
    const double reach = 4 * tolerance_;
    for (uint32_t start = 0; start < points_.size(); ++start) {
      const uint32_t first = points_[start].next;
      const auto isLonely = [&](uint32_t point) { return partners[point].empty() && !IsInsideTip(point); };
      if (partners[start].empty() || !isLonely(first)) continue;
      uint32_t end = first;
      while (end != start && isLonely(end)) end = points_[end].next;
      const std::optional<uint32_t> piece = FindCommonPiece(partners[start], partners[end]);
      if (!piece || end == start) continue;
      for (uint32_t i = first; i != end; i = points_[i].next) {
        const Partner partner = Measure(points_[i].place, *piece);
        if (partner.distance <= reach && partner.share > 0 && partner.share < 1) {
          added_[*piece].push_back({partner.share, i});
        }
      }
    }
  }
  std::optional<uint32_t> FindCommonPiece(const std::vector<Partner>& a,
                                          const std::vector<Partner>& b) const {
    // A partner next to an end lies on both pieces there.
    const auto touches = [&](const Partner& partner, uint32_t piece) {
      const double margin = std::min(0.25, tolerance_ / GetLength(partner.piece));
      return partner.piece == piece ||
             (partner.share <= margin && points_[partner.piece].previous == piece) ||
             (1 - partner.share <= margin && points_[partner.piece].next == piece);
    };
    for (const Partner& from : a) {
      for (const uint32_t piece : {from.piece, points_[from.piece].previous, points_[from.piece].next}) {
        if (!touches(from, piece)) continue;
        for (const Partner& to : b) {
          if (touches(to, piece)) return piece;
        }
      }
    }
    return {};
  }

  double GetLength(uint32_t piece) const {
    return (points_[points_[piece].next].place - points_[piece].place).Length();
  }

  ParameterPoint GetParameters(uint32_t piece, double share) const {
    const BorderPoint& start = points_[piece];
    return start.parameters + share * (points_[start.next].parameters - start.parameters);
  }

  // The distance is that from the piece as it runs on the surface: its chord may be as far off again.
  Partner Measure(const Point& place, uint32_t piece) const {
    const BorderPoint &start = points_[piece], &end = points_[start.next];
    const Point way = end.place - start.place;
    const double square = way.SquaredLength();
    if (square == 0) return {piece, 0, (start.place - place).Length()};
    const double share = std::clamp((place - start.place).Dot(way) / square, 0.0, 1.0);
    const ParameterPoint p = GetParameters(piece, share);
    const Point gap = kit::Evaluate(surfaces_[start.surface].surface, p.x, p.y) - place;
    const bool isBeside = share > 0 && share < 1;
    return {piece, share, (isBeside ? gap - gap.Dot(way) / square * way : gap).Length()};
  }
  std::vector<Partner> FindNearPieces(const Point& place, double distance) const {
    std::vector<Partner> near;
    const double reach = distance + tolerance_;  // pieces bend as far beside their chord
    tree_.Visit([&](const Box& box) { return box.GetSquaredDistance(place) <= reach * reach; },
                [&](uint32_t piece) {
                  const Partner partner = Measure(place, piece);
                  if (partner.distance <= distance) near.push_back(partner);
                  return false;
                });
    std::sort(near.begin(), near.end(), [](const Partner& a, const Partner& b) { return a.piece < b.piece; });
    return near;
  }

  // One for each stretch of border that passes by.
  std::vector<Partner> FindPartners(uint32_t point) {
    std::vector<Partner> near = FindNearPieces(points_[point].place, tolerance_), result;
    // Start with a stretch of its own, so that one that runs across the start of a loop isn't cut in two.
    std::vector<bool> isTaken(near.size());
    const auto find = [&](uint32_t piece) -> std::optional<size_t> {
      const auto found =
          std::lower_bound(near.begin(), near.end(), piece,
                           [](const Partner& partner, uint32_t id) { return partner.piece < id; });
      if (found == near.end() || found->piece != piece) return {};
      return static_cast<size_t>(found - near.begin());
    };
    const auto takeStretch = [&](size_t first) {
      std::vector<Partner> stretch{near[first]};
      isTaken[first] = true;
      for (const bool isForward : {true, false}) {
        for (size_t i = first;;) {
          const BorderPoint& at = points_[near[i].piece];
          const std::optional<size_t> next = find(isForward ? at.next : at.previous);
          if (!next || isTaken[*next]) break;
          isTaken[i = *next] = true;
          stretch.push_back(near[i]);
        }
      }
      return stretch;
    };
    if (const std::optional<size_t> own = find(point)) takeStretch(*own);
    for (size_t i = 0; i < near.size() && !isCrowded_[point]; ++i) {
      if (!isTaken[i]) isCrowded_[point] = IsBeside(point, near[i]);
    }
    for (size_t i = 0; i < near.size(); ++i) {
      if (isTaken[i]) continue;
      std::vector<Partner> stretch = takeStretch(i);
      std::stable_sort(stretch.begin(), stretch.end(),
                       [](const Partner& a, const Partner& b) { return a.distance < b.distance; });
      const auto partner = std::find_if(stretch.begin(), stretch.end(), [&](const Partner& candidate) {
        return RunsAlong(point, candidate);
      });
      if (partner != stretch.end()) result.push_back(*partner);
    }
    return result;
  }

  uint32_t GetSurface(const Partner& partner) const { return points_[partner.piece].surface; }

  // Where the borders of several bodies run along each other, each joins its own body.
  void ChoosePartners(std::vector<std::vector<Partner>>& partners) {
    const std::vector<size_t> bodies = FindBodies(partners);
    misc::krParallelForEach({}, partners, [&](std::vector<Partner>& all, size_t i) {
      const auto point = static_cast<uint32_t>(i);
      const auto isOther = [&](const Partner& partner) {
        return bodies[GetSurface(partner)] != bodies[points_[point].surface];
      };
      if (all.size() > 2 && !std::all_of(all.begin(), all.end(), isOther)) std::erase_if(all, isOther);
      if (all.size() < 2 || IsCorner(point)) return;
      KeepNearest(all);
    });
    for (size_t i = 0; i < partners.size(); ++i) {
      for (const Partner& partner : partners[i]) joined_.Join(points_[i].surface, GetSurface(partner));
    }
  }

  // Along a border there is one neighbour. Where another border runs away from it at a small angle, that one
  // is near, too, but not as near.
  void KeepNearest(std::vector<Partner>& partners) const {
    double nearest = INFINITY;
    for (const Partner& partner : partners) nearest = std::min(nearest, partner.distance);
    std::erase_if(partners,
                  [&](const Partner& partner) { return partner.distance > nearest + 0.1 * tolerance_; });
  }

  // A number for each surface, the same for all of a body.
  std::vector<size_t> FindBodies(const std::vector<std::vector<Partner>>& partners) const {
    misc::krDisjointSets bodies(plans_.size());
    std::vector<uint32_t> crowded;
    for (uint32_t i = 0; i < points_.size(); ++i) {
      if (partners[i].size() == 1) bodies.Join(points_[i].surface, GetSurface(partners[i][0]));
      if (partners[i].size() > 1) crowded.push_back(i);
    }
    std::vector<std::vector<MeetingSurface>> meetings(crowded.size());
    misc::krParallelForEach({}, crowded, [&](uint32_t point, size_t i) { meetings[i] = FindMeeting(point); });
    JoinBodies(std::move(meetings), bodies);
    std::vector<size_t> result;
    for (size_t i = 0; i < plans_.size(); ++i) result.push_back(bodies.Find(i));
    return result;
  }
  // The surfaces whose borders run along the middle of a piece, with its own. None at a seam.
  std::vector<MeetingSurface> FindMeeting(uint32_t piece) const {
    const uint32_t own = points_[piece].surface;
    const ParameterPoint middle = GetParameters(piece, 0.5);
    const Point place = kit::Evaluate(surfaces_[own].surface, middle.x, middle.y),
                direction = GetDirection(piece, 0.5);
    std::vector<MeetingSurface> meeting;
    for (const Partner& partner : FindNearPieces(place, 2 * tolerance_)) {
      const uint32_t surface = GetSurface(partner);
      const TrimmedSurface& source = surfaces_[surface];
      const ParameterPoint p = GetParameters(partner.piece, partner.share);
      const Point way = GetDirection(partner.piece, partner.share),
                  gap = kit::Evaluate(source.surface, p.x, p.y) - place;
      const bool isAtEnd = partner.share == 0 || partner.share == 1;
      if (isAtEnd && std::abs(gap.Dot(way)) > 0.1 * tolerance_) continue;  // it doesn't come so far
      if (std::abs(direction.Dot(way)) <= kAlong) continue;
      if (surface == own && partner.piece != piece) return {};
      const auto isSame = [&](const MeetingSurface& other) { return other.surface == surface; };
      if (std::any_of(meeting.begin(), meeting.end(), isSame)) continue;
      const Point normal = kit::GetNormal(source.surface, p.x, p.y).value;
      meeting.push_back({surface, source.isReversed ? -normal : normal, normal.Cross(way)});
    }
    return meeting;
  }

  // Whether a partner lies on the same part of the same surface, not beyond a seam.
  bool IsBeside(uint32_t point, const Partner& partner) const {
    const BorderPoint& own = points_[point];
    if (own.surface != GetSurface(partner)) return false;
    const ParameterPoint middle = 0.5 * (own.parameters + GetParameters(partner.piece, partner.share));
    return (kit::Evaluate(surfaces_[own.surface].surface, middle.x, middle.y) - own.place).Length() <=
           2 * tolerance_;
  }
  bool IsCorner(uint32_t point) const {
    return GetDirection(points_[point].previous, 1).Dot(GetDirection(point, 0)) < kAlong;
  }

  // Next to a corner borders come near that go other ways. Points that face each other needn't run along.
  bool RunsAlong(uint32_t point, const Partner& partner) const {
    const double length = GetLength(partner.piece);
    if (std::min(partner.share, 1 - partner.share) * length <= 1e-3 * tolerance_) return true;
    const Point direction = GetDirection(partner.piece, partner.share);
    return std::abs(direction.Dot(GetDirection(points_[point].previous, 1))) > kAlong ||
           std::abs(direction.Dot(GetDirection(point, 0))) > kAlong;
  }
  // Where a piece heads on the surface; zero at a pole.
  Point GetDirection(uint32_t piece, double share) const {
    const BorderPoint& start = points_[piece];
    const ParameterPoint way = points_[start.next].parameters - start.parameters,
                         p = start.parameters + share * way;
    kit::SurfaceDerivatives derivatives;
    kit::EvaluateDerivatives(surfaces_[start.surface].surface, p.x, p.y, 1, kit::Side::Right,
                             kit::Side::Right, derivatives);
    const Point direction = way.x * derivatives[1][0] + way.y * derivatives[0][1];
    return direction == Point() ? direction : direction.Normalized();
  }

  uint32_t FindGroup(uint32_t point) { return static_cast<uint32_t>(groups_.Find(point)); }

  const std::vector<TrimmedSurface>& surfaces_;
  std::vector<SurfacePlan>& plans_;
  const double tolerance_;
  misc::krDisjointSets joined_;  // surfaces, over their borders
  std::vector<BorderPoint> points_;
  std::vector<uint32_t> firstPoints_;  // of each surface, and the end
  Tree tree_;
  misc::krDisjointSets groups_{0};  // of points that are one; the first gives them their place
  std::vector<std::vector<std::pair<double, uint32_t>>> added_;  // to each piece: share and group
  std::vector<uint8_t> isCrowded_;  // points that another border of the same surface comes near to
  std::vector<std::vector<Corner>> loops_;
  std::vector<size_t> firstLoops_;  // of each surface
};

// Making triangles may drop points that are equal, and moves others onto lines right beside them.
void SetPlaces(const SurfacePlan& plan, const std::vector<std::vector<Point>>& places, SurfaceMesh& mesh) {
  const ParameterPoint margin(2e-9 * (plan.grid.u.back() - plan.grid.u.front()),
                              2e-9 * (plan.grid.v.back() - plan.grid.v.front()));
  for (size_t loop = 0; loop < mesh.loops.size() && mesh.loops.size() == plan.loops.size(); ++loop) {
    const auto& given = plan.loops[loop];
    size_t next = 0;
    for (const uint32_t vertex : mesh.loops[loop]) {
      const ParameterPoint& p = mesh.parameters[vertex];
      const auto isSame = [&](const ParameterPoint& q) {
        return std::abs(p.x - q.x) <= margin.x && std::abs(p.y - q.y) <= margin.y;
      };
      while (next < given.size() && !isSame(given[next])) ++next;
      if (next == given.size()) break;
      mesh.points[vertex] = places[loop][next++];
    }
  }
}

// Whoever gets the meshes takes equal points for joined ones. Bodies that touch would share edges then, and
// nobody could tell any more which triangles belong together.
void MoveApart(BorderJoiner& joiner, std::vector<SurfaceMesh>& meshes) {
  constexpr double kGap = 1e-9;  // well above the precision of meshes
  std::map<size_t, size_t> numbers;
  for (size_t i = 0; i < meshes.size(); ++i) {
    if (meshes[i].points.empty()) continue;
    const size_t number =
        numbers.emplace(joiner.GetBody(static_cast<uint32_t>(i)), numbers.size()).first->second;
    const double gap = kGap * static_cast<double>(number);
    for (Point& p : meshes[i].points) p = number > 0 ? p + Point(gap, gap, gap) : p;
  }
}

}  // namespace

std::vector<SurfaceMesh> TessellateJoined(const std::vector<TrimmedSurface>& surfaces,
                                          const GridSettings& settings) {
  const auto count = static_cast<int32_t>(surfaces.size());
  std::vector<SurfacePlan> plans(surfaces.size());  // without loops where there is none
  std::vector<std::exception_ptr> failures(surfaces.size());
  misc::krParallelFor({}, 0, count, [&](int32_t i) {
    const size_t index = static_cast<size_t>(i);
    try {
      plans[index] = PlanTriangles(surfaces[index].surface, surfaces[index].loops, settings);
      plans[index].loops = AddGridPoints(plans[index].loops, plans[index].grid);
    } catch (const misc::krException&) {
      plans[index] = {};
      failures[index] = std::current_exception();
    }
  });
  if (std::all_of(failures.begin(), failures.end(), [](const auto& failure) { return failure != nullptr; })) {
    if (count > 0) std::rethrow_exception(failures[0]);
    return {};
  }
  BorderJoiner joiner(surfaces, plans, 1.25 * settings.tolerance);
  joiner.Join();
  joiner.MakeLoops(settings);
  std::vector<std::vector<std::vector<Point>>> places;
  for (int32_t i = 0; i < count; ++i) places.push_back(joiner.UpdateLoops(static_cast<uint32_t>(i)));

  std::vector<SurfaceMesh> meshes(surfaces.size());
  misc::krParallelFor({}, 0, count, [&](int32_t i) {
    const size_t index = static_cast<size_t>(i);
    if (plans[index].loops.empty()) return;
    meshes[index] = MakeTriangles(surfaces[index].surface, plans[index]);
    SetPlaces(plans[index], places[index], meshes[index]);
    if (!IsComplete(meshes[index])) {
      os::WriteDebugOutput(L"Joined surfaces: the triangles of surface " + std::to_wstring(index) +
                           L" leave gaps\n");
    }
  });
  MoveApart(joiner, meshes);
  return meshes;
}

}  // namespace lattix
