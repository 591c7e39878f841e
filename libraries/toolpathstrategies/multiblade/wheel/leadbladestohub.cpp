#include "toolpathstrategies/multiblade/wheel/leadbladestohub.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "meshtools/indexedmesh.h"
#include "meshtools/numbermeshes.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/wheel/krfootstrip.h"
#include "toolpathstrategies/multiblade/wheel/surfaceextents.h"
#include "toolpathstrategies/multiblade/wheel/turnedcopies.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using meshtools::IndexedMesh;

// Borders at the ends of blades rise more steeply from the hub, as a sine.
constexpr double kSteepestFoot = 0.6;
// Faces that close tips don't lead to the hub, as a cosine.
constexpr double kFlattest = 0.3;

// One side of a triangle on a border.
struct BorderSide {
  Point start, end;
  Point normal;                 // of the triangle
  Point out;                    // of unit length, away from it in its plane
  double height = 0;            // above the hub
  double rise = 0, facing = 0;  // away from the hub, of the way to the end and of the way out
  bool isFoot = false;          // runs along the hub, which lies beyond it

  Point GetMiddle() const { return (start + end) / 2; }
  double GetLength() const { return Distance(start, end); }
};

// Sides that follow each other on a border.
struct Foot {
  std::vector<uint32_t> sides;  // of the mesh
  std::vector<BorderSide> geometry;
  bool isClosed = false;
  // Where the border comes from and leads to, if it isn't closed.
  Point before, behind;
};

class Blade {
 public:
  Blade(const cadcam::krTMesh<double>& mesh, const Space& space, const krContour& hub, double gap)
      : mesh_(mesh), space_(space), hub_(hub), gap_(gap) {
    const std::vector<uint32_t> twins = meshtools::FindTwins(mesh_);
    const std::vector<Point> normals = meshtools::FindNormals(mesh_, twins);
    for (const std::vector<uint32_t>& border : meshtools::FindBorders(mesh_)) AddFeet(border, normals);
  }

  bool EndsAboveHub() const { return !feet_.empty(); }

  // Where one of these surfaces goes on below a foot, that is none.
  void LeaveOutSeams(const distTool::krDistToolMeshPoint& surfaces) {
    std::erase_if(feet_, [&](const Foot& foot) {
      const auto isOpen = [&](const BorderSide& side) {
        return side.height > gap_ && !GoesOn(side, surfaces);
      };
      return !IsMost(foot, isOpen);
    });
  }

  // Adds to the length of its feet, and to the area between them and the hub.
  void LeadToHub(cadcam::krTMesh<double>& mesh, double& length, double& area) {
    for (const Foot& foot : feet_) {
      AddStrip(foot);
      for (const BorderSide& side : foot.geometry) {
        length += side.GetLength();
        area += side.GetLength() * std::max(0.0, side.height);
      }
    }
    mesh_.WriteTo(mesh);
  }

 private:
  // Coarse facets of a fillet may turn aside by up to a right angle.
  bool GoesOn(const BorderSide& side, const distTool::krDistToolMeshPoint& surfaces) const {
    const Point aside = side.normal * (gap_ * std::sqrt(0.75)), out = side.out * (gap_ / 2);
    const auto isNear = [&](const Point& way, double distance) {
      return surfaces.GetDistance(side.GetMiddle() + way) < distance * gap_;
    };
    return isNear(out * 2, 0.9) || isNear(out + aside, 0.45) || isNear(out - aside, 0.45);
  }

  BorderSide Measure(uint32_t side, const std::vector<Point>& normals) const {
    BorderSide result;
    result.start = mesh_.points[mesh_.GetStart(side)];
    result.end = mesh_.points[mesh_.GetStart(meshtools::GetNextSide(side))];
    result.normal = normals[side / 3];
    const Point middle = result.GetMiddle(), way = (result.end - result.start).Normalized();
    result.out = way.Cross(result.normal);
    const auto place = space_.ToCylindrical(middle);
    const krContourElement foot = hub_.FindT(hub_.GetTAtPoint(place.radius, place.height));
    const Point up = TurnAboutAxis(space_, foot.GetUnitNormal(), place.angle);
    result.height = hub_.GetSignedDistance(space_, middle);
    result.rise = way.Dot(up);
    result.facing = result.out.Dot(up);
    result.isFoot = std::abs(result.rise) < kSteepestFoot && result.facing < -kFlattest;
    return result;
  }

  static double GetLength(const std::vector<BorderSide>& sides) {
    double length = 0;
    for (const BorderSide& side : sides) length += side.GetLength();
    return length;
  }

  template <class Function>
  static bool IsMost(const Foot& foot, const Function& counts) {
    double counted = 0;
    for (const BorderSide& side : foot.geometry) {
      if (counts(side)) counted += side.GetLength();
    }
    return 2 * counted > GetLength(foot.geometry);
  }

  // Round thin edges of blades that lean, a foot may be steep, but doesn't leave the heights that it joins.
  static void JoinFeet(std::vector<BorderSide>& sides) {
    const size_t count = sides.size();
    const auto get = [&](size_t i) -> BorderSide& { return sides[i % count]; };
    const auto first =
        static_cast<size_t>(std::ranges::find(sides, true, &BorderSide::isFoot) - sides.begin());
    for (size_t i = first, end = first; i < first + count; i = end) {
      const double start = get(i).height;
      double highest = 0;
      bool hasTip = false;
      for (end = i + 1; !get(end).isFoot; ++end) {
        highest = std::max(highest, get(end).height);
        hasTip = hasTip || get(end).facing > 0.5;
      }
      if (hasTip || highest > std::max(start, get(end).height)) continue;
      for (size_t k = i + 1; k < end; ++k) get(k).isFoot = true;
    }
  }

  void AddFeet(const std::vector<uint32_t>& border, const std::vector<Point>& normals) {
    std::vector<BorderSide> sides;
    for (const uint32_t side : border) sides.push_back(Measure(side, normals));
    if (std::ranges::none_of(sides, &BorderSide::isFoot)) return;
    JoinFeet(sides);
    const auto isFoot = [&](size_t i) { return sides[i % sides.size()].isFoot; };
    const size_t count = sides.size();
    size_t first = 0;  // after a side that belongs to no foot
    while (first < count && (isFoot(first + count - 1) || !isFoot(first))) ++first;
    const bool isClosed = first == count;
    if (isClosed) first = 0;
    for (size_t i = first, end = first; i < first + count; i = end + 1) {
      for (end = i; end < first + count && isFoot(end); ++end) continue;
      if (end == i) continue;
      const BorderSide &before = sides[(i + count - 1) % count], &behind = sides[end % count];
      Foot foot;
      foot.isClosed = isClosed;
      for (size_t k = i; k < end; ++k) {
        foot.sides.push_back(border[k % count]);
        foot.geometry.push_back(sides[k % count]);
      }
      foot.before = before.start;
      foot.behind = behind.end;
      // Folds on the border of a tip may look like feet, but are short and don't end at the blade's edges.
      const bool endsAtEdges = before.rise < -kSteepestFoot && behind.rise > kSteepestFoot;
      if (!isClosed && !endsAtEdges && GetLength(foot.geometry) < 0.25 * GetLength(sides)) continue;
      // Borders at a shroud may slope towards the hub a little.
      const auto isAbove = [&](const BorderSide& side) { return side.height > gap_; };
      const auto facesHub = [](const BorderSide& side) { return side.facing < -0.5; };
      if (IsMost(foot, isAbove) && IsMost(foot, facesHub) && !IsOfBit(foot)) feet_.push_back(foot);
    }
  }

  // Bits of surfaces above the hub, of which most would be made up, are no blades.
  bool IsOfBit(const Foot& foot) {
    constexpr double kLeast = 0.25;  // of the way from the hub to their top
    if (top_ == 0) {
      for (const Point& point : mesh_.points) top_ = std::max(top_, hub_.GetSignedDistance(space_, point));
    }
    return std::ranges::all_of(foot.geometry,
                               [&](const BorderSide& side) { return side.height > (1 - kLeast) * top_; });
  }

  void AddStrip(const Foot& foot) {
    std::vector<krFootSegment> segments;
    for (const BorderSide& side : foot.geometry) segments.push_back({side.start, side.end, side.normal});
    const krFootStrip strip(segments, foot.isClosed, space_, hub_);
    std::vector<uint32_t> tips;
    const auto add = [&](const Point& point, size_t joint) {
      Point way = strip.GetWay(point, joint);
      // At its ends the blade goes on along its own edges.
      const std::optional<Point> from = foot.isClosed              ? std::nullopt
                                        : joint == 0               ? std::optional(foot.before)
                                        : joint == segments.size() ? std::optional(foot.behind)
                                                                   : std::nullopt;
      if (from && (point - *from).Dot(strip.GetDown(point)) > kSteepestFoot * Distance(point, *from))
        way = (point - *from).Normalized();
      tips.push_back(mesh_.AddPoint(strip.GetTip(point, way, false)));
    };
    for (size_t i = 0; i < segments.size(); ++i) add(segments[i].start, i);
    if (foot.isClosed)
      tips.push_back(tips.front());
    else
      add(segments.back().end, segments.size());
    for (size_t i = 0; i < segments.size(); ++i) {
      const uint32_t start = mesh_.GetStart(foot.sides[i]),
                     end = mesh_.GetStart(meshtools::GetNextSide(foot.sides[i]));
      mesh_.triangles.push_back({end, start, tips[i]});
      mesh_.triangles.push_back({end, tips[i], tips[i + 1]});
    }
  }

  IndexedMesh mesh_;
  const Space& space_;
  const krContour& hub_;
  double gap_;
  double top_ = 0;  // its height above the hub, once it is known
  std::vector<Foot> feet_;
};

}  // namespace

krLedBlades LeadBladesToHub(const meshtools::krMeshes& blades, const meshtools::krMeshes& hub,
                            const Space& space, const krContour& profile, double gap) {
  const std::vector<krTurnedCopy> copies = FindTurnedCopies(blades, space);
  std::vector<char> endsAbove(blades.size(), false);
  misc::krParallelForEach({.chunkSize = 1}, blades, [&](const auto& mesh, size_t i) {
    if (copies[i].original == i) endsAbove[i] = Blade(*mesh, space, profile, gap).EndsAboveHub();
  });
  if (std::ranges::count(endsAbove, true) == 0) return {blades};

  constexpr double kLeast = 0.01;  // of the blades' height: as much lie hubs and blades apart that are meshed
  gap = std::max(gap, kLeast * GetHeights(space, profile, LeaveOutTurnedCopies(blades, space)).max);
  meshtools::krMeshes all = blades;
  all.insert(all.end(), hub.begin(), hub.end());
  const distTool::krDistToolMeshPoint surfaces(meshtools::NumberMeshes(all));
  krLedBlades result{blades};
  std::vector<double> lengths(blades.size()), areas(blades.size());
  misc::krParallelForEach({.chunkSize = 1}, result.blades, [&](auto& mesh, size_t i) {
    if (!endsAbove[copies[i].original]) return;
    Blade blade(*mesh, space, profile, gap);
    blade.LeaveOutSeams(surfaces);
    if (!blade.EndsAboveHub()) return;
    mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*mesh);
    blade.LeadToHub(*mesh, lengths[i], areas[i]);
  });
  const double length = std::accumulate(lengths.begin(), lengths.end(), 0.0);
  if (length > 0) result.missing = std::accumulate(areas.begin(), areas.end(), 0.0) / length;
  return result;
}

}  // namespace RotConfSpace
