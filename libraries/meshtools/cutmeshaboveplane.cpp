#include "meshtools/cutmeshaboveplane.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "cadcam/mesh/findequalpoints.h"
#include "cadcam/planar/kr2dpolygonsimplify.h"
#include "cadcam/planar/kr2dselfintersectionresolver.h"
#include "cadcam/shapes/krplanarpolygonmesher.h"
#include "meshtools/krlinkedpoints.h"

namespace meshtools {
namespace {

using cadcam::krTMesh;
using Point = cadcam::krTPoint3d<double>;
using Points = std::vector<Point>;
using Triangle = cadcam::krTTriangle<double>;

// From the lower end: both triangles at an edge get the same bits.
Point CutPointOnEdge(const Point& pa, double ha, const Point& pb, double hb, double h) {
  return hb <= ha ? pb + (pa - pb) * ((h - hb) / (ha - hb)) : pa + (pb - pa) * ((h - ha) / (hb - ha));
}

// Of a triangle, as seen along the normal: negative if it looks the other way.
double GetDoubleAreaAlong(const krTMesh<double>& mesh, size_t triangle, const Point& normal) {
  return cadcam::GetFaceNormal(mesh.GetTrianglePoint(triangle, 0), mesh.GetTrianglePoint(triangle, 1),
                               mesh.GetTrianglePoint(triangle, 2))
      .Dot(normal);
}

enum class Side { Below, Band, Above };

// Which triangles stay that lie wholly in the plane: those that look away from the part that is kept may be
// its lids.
enum class FlatFaces { All, Lids, None };

class Cutter {
 public:
  Cutter(const krTMesh<double>& mesh, const Point& normal, double height, double bandWidth, FlatFaces kept)
      : mesh_(mesh),
        normal_(normal),
        height_(height),
        low_(height - bandWidth),
        high_(height + bandWidth),
        kept_(kept) {}

  bool HasFlatFaces() const {
    for (size_t i = 0; i < mesh_.GetNumberOfTriangles(); ++i) {
      if (IsFlat(i)) return true;
    }
    return false;
  }

  misc::krAutoPointer<krTMesh<double>> Run() {
    for (size_t i = 0; i < mesh_.GetNumberOfTriangles(); ++i) Cut(i);
    auto result = misc::MakeAutoPointer<krTMesh<double>>(mesh_.GetUnits());
    result->SetArrays(std::move(points_), std::move(triangles_), {});
    return result;
  }

 private:
  struct Corner {
    Point point;
    double height;
    Side side;
  };

  Corner GetCorner(size_t triangle, uint32_t corner) const {
    const Point p = mesh_.GetTrianglePoint(triangle, corner);
    const double height = normal_.Dot(p);
    return {p, height, height < low_ ? Side::Below : height < high_ ? Side::Band : Side::Above};
  }

  bool IsFlat(size_t triangle) const {
    for (uint32_t i = 0; i < 3; ++i) {
      const double height = normal_.Dot(mesh_.GetTrianglePoint(triangle, i));
      if (height < low_ || height > high_) return false;
    }
    return true;
  }
  bool IsDropped(size_t triangle) const {
    if (kept_ == FlatFaces::All || !IsFlat(triangle)) return false;
    return kept_ == FlatFaces::None || GetDoubleAreaAlong(mesh_, triangle, normal_) > 0;
  }

  void Cut(size_t triangle) {
    if (IsDropped(triangle)) return;
    const Corner corners[] = {GetCorner(triangle, 0), GetCorner(triangle, 1), GetCorner(triangle, 2)};
    const auto find = [&](Side side) {
      return std::ranges::find(corners, side, &Corner::side) - std::begin(corners);
    };
    const Point& normal = mesh_.GetTriangles()[triangle].normal;
    const auto below = find(Side::Below);
    if (below == 3) return Add(corners[0].point, corners[1].point, corners[2].point, normal);
    if (find(Side::Above) == 3) return;
    // What is left of the triangle has three or four corners.
    Points kept;
    for (auto i = below; i < below + 3; ++i) {
      const Corner &a = corners[i % 3], &b = corners[(i + 1) % 3];
      if (a.side != Side::Below) kept.push_back(a.point);
      if ((a.side == Side::Below && b.side == Side::Above) ||
          (a.side == Side::Above && b.side == Side::Below)) {
        kept.push_back(CutPointOnEdge(a.point, a.height, b.point, b.height, height_));
      }
    }
    Add(kept[0], kept[1], kept[2], normal);
    if (kept.size() > 3) Add(kept[2], kept[3], kept[0], normal);
  }

  void Add(const Point& a, const Point& b, const Point& c, const Point& normal) {
    const auto first = static_cast<uint32_t>(points_.size());
    points_.insert(points_.end(), {a, b, c});
    triangles_.emplace_back(first, first + 1, first + 2, normal);
  }

  const krTMesh<double>& mesh_;
  const Point normal_;
  const double height_, low_, high_;
  const FlatFaces kept_;
  Points points_;
  std::vector<Triangle> triangles_;
};

// The sides of triangles that have no neighbour.
std::vector<DirectedSide> GetOpenSides(const krTMesh<double>& mesh) {
  const std::vector<uint32_t> same = cadcam::FindEqualPoints(mesh.GetPoints(), 0.0);
  struct Side {
    uint32_t low, high;
    bool isReversed;
    auto operator<=>(const Side&) const = default;
  };
  std::vector<Side> sides;
  sides.reserve(3 * mesh.GetNumberOfTriangles());
  for (const Triangle& triangle : mesh.GetTriangles()) {
    for (int i = 0; i < 3; ++i) {
      const uint32_t a = same[triangle.vertices[i]], b = same[triangle.vertices[(i + 1) % 3]];
      if (a != b) sides.push_back({std::min(a, b), std::max(a, b), b < a});
    }
  }
  std::ranges::sort(sides);
  std::vector<DirectedSide> open;
  for (auto begin = sides.begin(); begin != sides.end();) {
    int surplus = 0;
    auto end = begin;
    for (; end != sides.end() && end->low == begin->low && end->high == begin->high; ++end) {
      surplus += end->isReversed ? -1 : 1;
    }
    for (; surplus > 0; --surplus) open.push_back({begin->low, begin->high});
    for (; surplus < 0; ++surplus) open.push_back({begin->high, begin->low});
    begin = end;
  }
  std::ranges::sort(open);
  return open;
}

// Only the parts of borders near the plane belong to the cut.
std::vector<Points> GetRims(const krTMesh<double>& mesh, const Point& normal, double height, double tolerance,
                            double widestGap) {
  std::vector<DirectedSide> sides = GetOpenSides(mesh);
  const auto isNear = [&](uint32_t i) {
    return std::abs(normal.Dot(mesh.GetPoints()[i]) - height) <= tolerance;
  };
  std::erase_if(sides, [&](const DirectedSide& side) { return !isNear(side.from) || !isNear(side.to); });
  std::vector<Points> rims = CollectLoops(sides, mesh.GetPoints(), widestGap);
  // Where the plane hardly cuts a corner off, all points lie on each other.
  std::erase_if(rims, [](const Points& rim) {
    return rim.size() < 3 ||
           std::ranges::all_of(rim, [&](const Point& p) { return SquaredDistance(p, rim[0]) <= 1e-18; });
  });
  return rims;
}

// Sees rims along the normal. Round bodies they run counter-clockwise, round holes and pockets the other way.
class Rims {
 public:
  // The normal has the length 1.
  Rims(const std::vector<Points>& rims, const Point& normal)
      : normal_(normal), u_(cadcam::GetPerpendicular(normal)), v_(normal.Cross(u_)) {
    for (const Points& rim : rims) {
      Rim& seen = rims_.emplace_back();
      for (const Point& p : rim) {
        seen.points.emplace_back(p.Dot(u_), p.Dot(v_));
        seen.box.Extend(seen.points.back());
      }
      for (size_t i = 0; i < rim.size(); ++i)
        seen.area += seen.points[i].Cross(seen.points[(i + 1) % rim.size()]) / 2;
    }
  }

  // The rims of each body: the outer one and those of its holes. Bodies may run through each other. Pockets
  // that lie in none have no inside.
  std::vector<std::vector<size_t>> GetBodies() const {
    std::vector<std::vector<size_t>> bodies(rims_.size());
    for (size_t i = 0; i < rims_.size(); ++i) {
      if (rims_[i].area > 0) {
        bodies[i].push_back(i);
        continue;
      }
      int around = 0;  // bodies, less their holes
      size_t nearest = i;
      for (size_t k = 0; k < rims_.size(); ++k) {
        if (k == i || !LiesWithin(rims_[i], rims_[k])) continue;
        around += rims_[k].area > 0 ? 1 : -1;
        if (rims_[k].area > 0 && (nearest == i || rims_[k].area < rims_[nearest].area)) nearest = k;
      }
      if (around > 0) bodies[nearest].push_back(i);
    }
    std::erase_if(bodies, [](const auto& body) { return body.empty(); });
    return bodies;
  }

  // What some rims enclose at this height, where they cross themselves or each other. Rims that touch are
  // pulled apart by the shift, since they can't be triangulated; there are none where they have no room.
  std::vector<Points> GetCleanRims(const std::vector<size_t>& body, double height, double shift) const try {
    using namespace cadcam::kr2dPolygonSimplify;
    PolyLines polygons;
    for (const size_t i : body) {
      polygons.emplace_back(rims_[i].points);
      polygons.back().Close();
    }
    std::vector<Points> clean;
    for (const auto& polygon :
         cadcam::kr2dSelfintersectionResolver::Resolve(Simplify(polygons, FillRule::Positive), shift)) {
      Points& rim = clean.emplace_back();
      for (const PlanePoint& p : polygon.GetPoints()) rim.push_back(u_ * p.x + v_ * p.y + normal_ * height);
    }
    return clean;
  } catch (const misc::krException&) {
    return {};
  }

 private:
  using PlanePoint = cadcam::krTPoint2d<double>;
  struct Rim {
    std::vector<PlanePoint> points;
    cadcam::kr2dBoundingBox<double> box;
    double area = 0;
  };

  // Rims may touch each other. So places right beside the rim's sides tell, not its corners.
  static bool LiesWithin(const Rim& rim, const Rim& other) {
    if (std::abs(rim.area) >= std::abs(other.area) || !kr2dBoundingBoxesOverlap(rim.box, other.box))
      return false;
    const size_t count = rim.points.size();
    size_t inside = 0;
    for (size_t i = 0; i < count; ++i) {
      const PlanePoint &a = rim.points[i], &b = rim.points[(i + 1) % count];
      const PlanePoint inwards = PlanePoint(a.y - b.y, b.x - a.x) * std::copysign(1e-6, rim.area);
      inside += IsInside((a + b) / 2 + inwards, other.points);
    }
    return 2 * inside > count;
  }
  static bool IsInside(const PlanePoint& p, const std::vector<PlanePoint>& loop) {
    bool isInside = false;
    for (size_t i = 0; i < loop.size(); ++i) {
      const PlanePoint &a = loop[i], &b = loop[(i + 1) % loop.size()];
      if ((a.y > p.y) != (b.y > p.y) && p.x < a.x + (b.x - a.x) * (p.y - a.y) / (b.y - a.y))
        isInside = !isInside;
    }
    return isInside;
  }

  const Point normal_, u_, v_;
  std::vector<Rim> rims_;
};

// False for rims that cross themselves or each other.
bool AddCap(krTMesh<double>& mesh, const std::vector<Points>& rims, const Point& normal,
            double tolerance) try {
  const auto cap = cadcam::krPlanarPolygonMesher::CreateMesh(rims, normal, 0, tolerance, mesh.GetUnits());
  Point sum;
  for (const Triangle& triangle : std::as_const(*cap).GetTriangles()) sum += triangle.normal;
  if (sum.Dot(normal) > 0) {
    cap->ChangeTriangles([](std::vector<Triangle>& triangles) {
      for (Triangle& triangle : triangles) {
        std::swap(triangle.vertices[0], triangle.vertices[1]);
        triangle.normal = -triangle.normal;
      }
    });
  }
  mesh.Append(*cap);
  return true;
} catch (const misc::krException&) {
  return false;
}

void CloseCut(krTMesh<double>& mesh, const Point& normal, double height, double tolerance, double widestGap) {
  const std::vector<Points> rims = GetRims(std::as_const(mesh), normal, height, tolerance, widestGap);
  const Rims seen(rims, normal.Normalized());
  for (const std::vector<size_t>& body : seen.GetBodies()) {
    std::vector<Points> own;
    for (const size_t i : body) own.push_back(rims[i]);
    if (AddCap(mesh, own, normal, tolerance)) continue;
    const std::vector<Points> clean = seen.GetCleanRims(body, height / normal.Length(), 0.01 * tolerance);
    if (!clean.empty()) AddCap(mesh, clean, normal, tolerance);
  }
}

// How large a mesh is as seen along the unit normal, and from the other side: the same of closed bodies.
struct Views {
  double along = 0, against = 0;

  Views(const krTMesh<double>& mesh, const Point& normal) {
    for (size_t i = 0; i < mesh.GetNumberOfTriangles(); ++i) {
      const double area = GetDoubleAreaAlong(mesh, i, normal) / 2;
      (area > 0 ? along : against) += std::abs(area);
    }
  }
  double GetSurplus() const { return std::abs(along - against); }
};

}  // namespace

misc::krAutoPointer<krTMesh<double>> CutMeshAbovePlane(const krTMesh<double>& mesh, const Point& normal,
                                                       double height, double bandWidth, bool addCap,
                                                       double widestGap) {
  Cutter whole(mesh, normal, height, bandWidth, FlatFaces::All);
  if (!addCap) return whole.Run();
  const double tolerance = std::max(bandWidth, 0.000100000001);
  const auto cut = [&](FlatFaces kept) {
    auto result = Cutter(mesh, normal, height, bandWidth, kept).Run();
    CloseCut(*result, normal, height, tolerance, widestGap);
    return result;
  };
  if (!whole.HasFlatFaces()) return cut(FlatFaces::All);
  const double slack = 10 * tolerance * mesh.GetBoundingBox().GetDiagonalLength();
  const Point unit = normal.Normalized();
  const Views views(mesh, unit);
  // Faces that were cut into triangles one by one leave gaps along their borders, up to 1 % of what is seen.
  // Bodies may also lack a small face.
  const double gaps = slack + 0.1 * (views.along + views.against);
  if (views.GetSurplus() > gaps) return cut(FlatFaces::All);  // single faces
  // Floors of pockets that end in the plane have nothing below them any more. Lids are as exact as the mesh,
  // unless they have other points at their border than the walls.
  misc::krAutoPointer<krTMesh<double>> best;
  double least = std::numeric_limits<double>::max();
  for (const auto& [kept, most] :
       {std::pair(FlatFaces::Lids, slack), {FlatFaces::None, gaps}, {FlatFaces::All, 0.0}}) {
    const auto result = cut(kept);
    const double surplus = Views(std::as_const(*result), unit).GetSurplus();
    if (!best.IsSet() || surplus < least) best = result, least = surplus;
    if (least <= most) break;
  }
  return best;
}

}  // namespace meshtools
