#include "toolpathstrategies/multiblade/wheel/leadbladestohub.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>
#include <ranges>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "cadcam/mesh/mergemeshpoints.h"
#include "cadcam/mesh/weldpoints.h"
#include "cadcam/spatial/krtriangletree.h"
#include "meshtools/indexedmesh.h"
#include "meshtools/numbermeshes.h"
#include "misc/krdisjointsets.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/wheel/krfootstrip.h"
#include "toolpathstrategies/multiblade/wheel/turnedcopies.h"

namespace RotConfSpace {
namespace {

using Point = cadcam::krTPoint3d<double>;
using Space = cadcam::krTCylCoordSpace<double>;
using meshtools::IndexedMesh;

// Sides of borders that face the hub less don't lead to it, as a cosine.
constexpr double kFlattest = 0.3;
// Edges of blades lead there that rise more steeply, as a sine.
constexpr double kSteepest = 0.6;

using Heights = std::vector<std::vector<double>>;  // above the hub, of the points of each mesh

Heights MeasureHeights(const meshtools::krMeshes& blades, const std::vector<krTurnedCopy>& copies,
                       const Space& space, const krContour& hub) {
  Heights heights(blades.size());
  for (size_t i = 0; i < blades.size(); ++i) {
    const auto& points = std::as_const(*blades[i]).GetPoints();
    heights[i].resize(points.size());
    if (const size_t original = copies[i].original; original < i) {
      // Corner by corner: the points of a copy may have other numbers.
      const auto& triangles = std::as_const(*blades[i]).GetTriangles();
      const auto& originals = std::as_const(*blades[original]).GetTriangles();
      for (size_t k = 0; k < 3 * triangles.size(); ++k)
        heights[i][triangles[k / 3].vertices[k % 3]] = heights[original][originals[k / 3].vertices[k % 3]];
      continue;
    }
    misc::krParallelForEach(
        {}, heights[i], [&](double& height, size_t k) { height = hub.GetSignedDistance(space, points[k]); });
  }
  return heights;
}

// The faces of each blade, by their numbers. They meet in points, but for rounding: on a grid of this step
// most of these come to the same place. It does no harm where neighbours meet there, too.
std::vector<std::vector<size_t>> FindFacesOfBlades(const meshtools::krMeshes& faces, double step) {
  std::vector<Point> points;
  std::vector<uint32_t> owners;
  for (uint32_t i = 0; i < faces.size(); ++i) {
    for (const Point& p : std::as_const(*faces[i]).GetPoints())
      points.emplace_back(std::round(p.x / step), std::round(p.y / step), std::round(p.z / step));
    owners.resize(points.size(), i);
  }
  const cadcam::krWeldedPoints<double> places = cadcam::WeldPoints(points, 0.0, 0.0);
  std::vector<uint32_t> firsts(places.points.size(), std::numeric_limits<uint32_t>::max());
  misc::krDisjointSets sets(faces.size());
  for (size_t i = 0; i < points.size(); ++i) {
    uint32_t& first = firsts[places.indices[i]];
    first = std::min(first, owners[i]);
    sets.Join(first, owners[i]);
  }
  std::vector<std::vector<size_t>> blades(faces.size());
  for (uint32_t i = 0; i < faces.size(); ++i) blades[sets.Find(i)].push_back(i);
  std::erase_if(blades, [](const std::vector<size_t>& blade) { return blade.empty(); });
  return blades;
}

// Where blades come down to the hub.
class Roots {
 public:
  Roots(const meshtools::krMeshes& blades, const Heights& heights, const Space& space, const krContour& hub,
        double gap)
      : space_(space), hub_(hub) {
    std::vector<cadcam::krTriangleCorners> triangles;
    for (size_t i = 0; i < blades.size(); ++i) {
      const auto& points = std::as_const(*blades[i]).GetPoints();
      for (const auto& triangle : std::as_const(*blades[i]).GetTriangles()) {
        const auto& [a, b, c] = triangle.vertices;
        const double lowest = std::min({heights[i][a], heights[i][b], heights[i][c]});
        if (lowest > gap) continue;
        triangles.push_back({points[a], points[b], points[c]});
        lowest_.push_back(lowest);
      }
    }
    triangles_ = cadcam::krTriangleTree(std::move(triangles));
  }

  // Whether one is nearby that is much nearer to the hub than the point. Without fillets, one flank of a
  // blade that leans may end almost at the hub, too.
  bool AreNear(const Point& point) const {
    constexpr double kNearby = 4, kMuchNearer = 8;
    const double height = GetDistanceToHub(point), reach = kNearby * kNearby * height * height;
    return triangles_.Visit([&](const auto& box) { return box.GetSquaredDistance(point) < reach; },
                            [&](uint32_t number, const cadcam::krTriangleCorners& piece) {
                              return kMuchNearer * lowest_[number] < height &&
                                     SquaredDistance(ClosestPointOnTriangle3d(piece, point), point) < reach;
                            });
  }

 private:
  // Other than its profile, it ends: borders may lie beyond.
  double GetDistanceToHub(const Point& point) const {
    const auto place = space_.ToProfile(point);
    const double t = std::clamp(hub_.GetTAtPoint(place.x, place.y), 0.0, hub_.GetLength());
    return Distance(hub_.FindT(t).GetPoint(), place);
  }

  const Space& space_;
  const krContour& hub_;
  cadcam::krTriangleTree triangles_;  // with a corner no higher than the gap
  std::vector<double> lowest_;        // heights of their corners
};

// One side of a triangle on a border.
struct BorderSide {
  Point start, end;
  Point normal;       // of the triangle
  Point up;           // away from the hub
  double height = 0;  // above it
  bool facesHub = false;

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
      : mesh_(mesh), space_(space), hub_(hub), gap_(gap), borders_(meshtools::FindBorders(mesh_)) {
    const std::vector<Point> normals = meshtools::FindNormals(mesh_, meshtools::FindTwins(mesh_));
    for (const std::vector<uint32_t>& border : borders_) {
      geometry_.emplace_back();
      for (const uint32_t side : border) geometry_.back().push_back(Measure(side, normals));
    }
  }

  // Whether there is a border above the hub where no blade comes down to it nearby.
  bool MayEndAboveHub(const Roots& roots) const {
    return std::ranges::any_of(geometry_, [&](const std::vector<BorderSide>& border) {
      return std::ranges::any_of(border, [&](const BorderSide& side) { return IsAlone(side, roots); });
    });
  }

  // Adds to the length of its feet, and to the area between them and the hub. False if it has none.
  bool LeadToHub(const Roots& roots, const distTool::krDistToolMeshPoint& surfaces, double& length,
                 double& area) {
    const std::vector<double> tops = FindTopsOfFeet(roots, surfaces);
    for (size_t i = 0; i < borders_.size(); ++i) {
      if (tops[i] == 0) continue;
      for (const Foot& foot : FindFeet(i, tops[i])) {
        AddStrip(foot);
        for (const BorderSide& side : foot.geometry) {
          length += side.GetLength();
          area += side.GetLength() * std::max(0.0, side.height);
        }
      }
    }
    return length > 0;
  }

  void WriteTo(cadcam::krTMesh<double>& mesh) const { mesh_.WriteTo(mesh); }
  // What it was led on by.
  void WriteStripsTo(cadcam::krTMesh<double>& mesh) const {
    IndexedMesh strips = mesh_;
    strips.triangles.erase(strips.triangles.begin(), strips.triangles.begin() + ownTriangles_);
    strips.WriteTo(mesh);
  }

 private:
  BorderSide Measure(uint32_t side, const std::vector<Point>& normals) const {
    BorderSide result;
    result.start = mesh_.points[mesh_.GetStart(side)];
    result.end = mesh_.points[mesh_.GetStart(meshtools::GetNextSide(side))];
    result.normal = normals[side / 3];
    const Point middle = result.GetMiddle(), way = (result.end - result.start).Normalized();
    const auto place = space_.ToCylindrical(middle);
    const krContourElement foot = hub_.FindT(hub_.GetTAtPoint(place.radius, place.height));
    result.up = TurnAboutAxis(space_, foot.GetUnitNormal(), place.angle);
    result.height = hub_.GetSignedDistance(space_, middle);
    result.facesHub = way.Cross(result.normal).Dot(result.up) < -kFlattest;
    return result;
  }

  bool IsAlone(const BorderSide& side, const Roots& roots) const {
    return side.facesHub && side.height > gap_ && !roots.AreNear(side.GetMiddle());
  }

  // Whether one of the surfaces lies just below the side. Blades may lean by 65 degrees.
  bool GoesOn(const BorderSide& side, const distTool::krDistToolMeshPoint& surfaces) const {
    const double step = std::min(2 * gap_, side.height / 2);
    return surfaces.GetDistance(side.GetMiddle() - side.up * step) < 0.92 * step;
  }

  // Bits of surfaces above the hub, of which most would be made up, are no blades.
  bool IsBit(double foot) const {
    constexpr double kLeast = 0.25;  // of the way from the hub to their top
    return std::ranges::none_of(mesh_.points, [&](const Point& point) {
      return (1 - kLeast) * hub_.GetSignedDistance(space_, point) > foot;
    });
  }

  // How high the foot of a border lies at most; 0 where it has none.
  double FindTopOfFoot(const std::vector<BorderSide>& border, const Roots& roots,
                       const distTool::krDistToolMeshPoint& surfaces) const {
    constexpr double kSteepFoot = 1.5;  // as it may be round thin edges of blades that lean
    double open = 0, lowest = 1e308, highest = 0;
    for (const BorderSide& side : border) {
      if (!IsAlone(side, roots) || GoesOn(side, surfaces)) continue;
      open += side.GetLength();
      lowest = std::min(lowest, side.height);
      highest = std::max(highest, side.height);
    }
    const double top = kSteepFoot * highest;
    double facing = 0;
    for (const BorderSide& side : border) {
      if (side.facesHub && side.height <= top) facing += side.GetLength();
    }
    return 2 * open > facing && !IsBit(lowest) ? top : 0;
  }

  // For each border. A blade that comes down to the hub along most of its lower borders has no feet: round
  // thin edges, tips may face the hub, too.
  std::vector<double> FindTopsOfFeet(const Roots& roots,
                                     const distTool::krDistToolMeshPoint& surfaces) const {
    std::vector<double> tops;
    double feet = 0, others = 0;
    for (const std::vector<BorderSide>& border : geometry_) {
      tops.push_back(FindTopOfFoot(border, roots, surfaces));
      for (const BorderSide& side : border) {
        if (!side.facesHub) continue;
        if (tops.back() > 0 && side.height <= tops.back())
          feet += side.GetLength();
        else if (side.height <= gap_)
          others += side.GetLength();
      }
    }
    return feet > others ? tops : std::vector<double>(tops.size());
  }

  // Each begins and ends with a side that faces the hub.
  std::vector<Foot> FindFeet(size_t number, double top) const {
    const std::vector<BorderSide>& border = geometry_[number];
    const size_t count = border.size();
    const auto get = [&](size_t i) -> const BorderSide& { return border[i % count]; };
    const auto above =
        std::ranges::find_if(border, [&](const BorderSide& side) { return side.height > top; });
    const bool isClosed = above == border.end();
    const size_t first = isClosed ? 0 : static_cast<size_t>(above - border.begin());
    std::vector<Foot> feet;
    for (size_t i = first, next = first; i < first + count; i = next + 1) {
      for (next = i; next < first + count && get(next).height <= top; ++next) continue;
      size_t end = next;
      while (!isClosed && i < end && !get(i).facesHub) ++i;
      while (!isClosed && i < end && !get(end - 1).facesHub) --end;
      if (i == end) continue;
      Foot foot{{}, {}, isClosed, get(i + count - 1).start, get(end).end};
      for (size_t k = i; k < end; ++k) {
        foot.sides.push_back(borders_[number][k % count]);
        foot.geometry.push_back(get(k));
      }
      feet.push_back(foot);
    }
    return feet;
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
      if (from && (point - *from).Dot(strip.GetDown(point)) > kSteepest * Distance(point, *from))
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
  std::ptrdiff_t ownTriangles_ = std::ssize(mesh_.triangles);  // those of strips follow them
  const Space& space_;
  const krContour& hub_;
  double gap_;
  std::vector<std::vector<uint32_t>> borders_;
  std::vector<std::vector<BorderSide>> geometry_;  // of the borders
};

}  // namespace

krLedBlades LeadBladesToHub(const meshtools::krMeshes& blades, const meshtools::krMeshes& hub,
                            const Space& space, const krContour& profile, double gap) {
  constexpr double kLeast = 0.01;  // of the blades' height: as much lie hubs and blades apart that are meshed
  const std::vector<krTurnedCopy> copies = FindTurnedCopies(blades, space);
  const Heights heights = MeasureHeights(blades, copies, space, profile);
  for (const std::vector<double>& mesh : heights) {
    for (const double height : mesh) gap = std::max(gap, kLeast * height);
  }
  std::vector<char> mayEndAbove(blades.size(), false);
  const auto mayAnyEndAbove = [&](const Roots& roots) {
    misc::krParallelForEach({.chunkSize = 1}, blades, [&](const auto& mesh, size_t i) {
      if (copies[i].original == i) mayEndAbove[i] = Blade(*mesh, space, profile, gap).MayEndAboveHub(roots);
    });
    return std::ranges::count(mayEndAbove, true) > 0;
  };
  // Where only tips end above the hub, the roots needn't be found.
  if (!mayAnyEndAbove(Roots({}, {}, space, profile, gap))) return {blades};
  const Roots roots(blades, heights, space, profile, gap);
  if (!mayAnyEndAbove(roots)) return {blades};

  meshtools::krMeshes all = blades;
  all.insert(all.end(), hub.begin(), hub.end());
  const distTool::krDistToolMeshPoint surfaces(meshtools::NumberMeshes(all));
  krLedBlades result{blades};
  const std::vector<std::vector<size_t>> faces = FindFacesOfBlades(blades, 0.1 * gap);
  std::vector<double> lengths(faces.size()), areas(faces.size());
  meshtools::krMeshes strips(faces.size());
  misc::krParallelForEach({.chunkSize = 1}, faces, [&](const std::vector<size_t>& own, size_t i) {
    if (std::ranges::none_of(own, [&](size_t face) { return mayEndAbove[copies[face].original]; })) return;
    auto mesh = misc::MakeAutoPointer<cadcam::krTMesh<double>>(*blades[own[0]]);
    // One after the other, faces would be led on by halves, and apart from each other. Their borders mustn't
    // seem open where points were rounded apart, and narrow triangles have to stay.
    constexpr double kRounding = 0.002;  // of the gap
    for (const size_t face : own | std::views::drop(1)) mesh->Append(*blades[face]);
    if (own.size() > 1) cadcam::MergeMeshPoints(*mesh, kRounding * gap, {});
    Blade blade(*mesh, space, profile, gap);
    if (!blade.LeadToHub(roots, surfaces, lengths[i], areas[i])) return;
    if (own.size() == 1) {
      blade.WriteTo(*mesh);
      result.blades[own[0]] = mesh;
    } else {
      blade.WriteStripsTo(*mesh);
      strips[i] = mesh;
    }
  });
  std::ranges::copy_if(strips, std::back_inserter(result.blades), [](const auto& mesh) { return !!mesh; });
  const double length = std::accumulate(lengths.begin(), lengths.end(), 0.0);
  if (length > 0) result.missing = std::accumulate(areas.begin(), areas.end(), 0.0) / length;
  return result;
}

}  // namespace RotConfSpace
