/*
 * Turns a trimmed surface into triangles. PlanTriangles brings the loops into a fixed direction
 * and shape and chooses grid lines for the part of the surface they cover; MakeTriangles cuts the
 * region along that grid and hands each piece to a Triangulator. TessellateSurface runs both and
 * compares the mesh with its loops. If areas differ or triangles look down, it unites the loops
 * and makes the triangles once more on the same grid. Shapes are judged in the parameter plane,
 * stretched by Scale where lengths matter.
 */
#include "nurbs/tessellation/tessellatesurface.h"

#include <algorithm>
#include <cmath>

#include "cadcam/intersect/kr2dselfintersectionchecker.h"
#include "cadcam/planar/kr2dpolygonsimplify.h"
#include "cadcam/shapes/clipears.h"
#include "nurbs/tessellation/improvetriangles.h"
#include "nurbs/tessellation/krpyxmesheradaptersexception.h"
#include "nurbs/tessellation/mergecells.h"

namespace lattix {
namespace {

using kit::Interval;
using kit::ParameterPoint;
using kit::Point;
using Polylines = std::vector<cadcam::kr2dPolyLine<double>>;

struct Rectangle {
  Interval u, v;
};

// Signed: positive for a counter-clockwise loop, negative for a clockwise one. Sums a fan of
// triangles from the first point, so fewer than three points give 0. For the unit square both
// cross products are 1, which makes 0.5 * 2 = 1.
double GetArea(const std::vector<ParameterPoint>& loop) {
  double area = 0;
  for (size_t i = 2; i < loop.size(); ++i) area += (loop[i - 1] - loop[0]).Cross(loop[i] - loop[0]);
  return 0.5 * area;
}

Rectangle GetRectangle(const std::vector<ParameterPoint>& loop) {
  cadcam::kr2dBoundingBox<double> box;
  for (const ParameterPoint& p : loop) box.Extend(p);
  return {{box.min.x, box.max.x}, {box.min.y, box.max.y}};
}

// The parameter plane, drawn out to about the size of the surface.
class Scale {
 public:
  explicit Scale(const kit::Surface& surface)
      : origin_(surface.knotsU.front(), surface.knotsV.front()),
        u_(GetScale(surface)),
        v_(GetScale(Transpose(surface))) {}
  ParameterPoint Apply(const ParameterPoint& p) const {
    return {(p.x - origin_.x) * u_, (p.y - origin_.y) * v_};
  }
  ParameterPoint Undo(const ParameterPoint& p) const { return {p.x / u_ + origin_.x, p.y / v_ + origin_.y}; }

 private:
  // Rows follow u, so this is the longest row-to-row path through the control points per unit of
  // u; the transposed surface gives the same for v. A plate 10 long over a domain of 0 to 1 gets
  // 10.
  static double GetScale(const kit::Surface& surface) {
    double longest = 0;
    for (size_t column = 0; column < surface.columns; ++column) {
      double length = 0;
      for (size_t row = 1; row < surface.rows; ++row) {
        length +=
            (kit::ToPoint(surface.GetPoint(row, column)) - kit::ToPoint(surface.GetPoint(row - 1, column)))
                .Length();
      }
      longest = std::max(longest, length);
    }
    // A surface that shrinks to a point in this direction has no length. The 1 keeps Undo from
    // dividing by zero.
    return longest > 0 ? longest / surface.GetDomainU().GetLength() : 1;
  }

  ParameterPoint origin_;
  double u_, v_;
};

Polylines ToPolylines(const ParameterLoops& loops, const Scale& scale) {
  Polylines polylines;
  for (const auto& loop : loops) {
    cadcam::kr2dPolyLine<double>& polyline = polylines.emplace_back();
    for (const ParameterPoint& p : loop) polyline.AddPoint(scale.Apply(p));
    // Polylines are closed by repeating the first point, so no loop may be empty here.
    polyline.AddPoint(scale.Apply(loop.front()));
  }
  return polylines;
}

// What lies inside the outline and outside all holes.
ParameterLoops Unite(const ParameterLoops& loops, const Scale& scale) {
  ParameterLoops result;
  // The outline counts +1 and each hole -1, and only places with a sum above 0 stay. Inside a hole
  // the sum is 0, in a hole within a hole or in one outside the outline it is -1, so such holes
  // add nothing back. This needs the directions that PrepareLoops sets, and the result may be
  // empty.
  for (const auto& polyline : cadcam::kr2dPolygonSimplify::Simplify(
           ToPolylines(loops, scale), cadcam::kr2dPolygonSimplify::FillRule::Positive)) {
    auto& loop = result.emplace_back();
    for (const ParameterPoint& p : polyline.GetPoints()) loop.push_back(scale.Undo(p));
    loop.pop_back();
  }
  return result;
}

// The outline counter-clockwise and the holes clockwise, without repeated points and crossings.
ParameterLoops PrepareLoops(const kit::Surface& surface, const ParameterLoops& given, const Scale& scale) {
  const Interval u = surface.GetDomainU(), v = surface.GetDomainV();
  if (given.empty()) return {{{u.low, v.low}, {u.high, v.low}, {u.high, v.high}, {u.low, v.high}}};
  const auto isSame = [&](const ParameterPoint& a, const ParameterPoint& b) {
    return std::abs(a.x - b.x) <= 1e-9 * u.GetLength() && std::abs(a.y - b.y) <= 1e-9 * v.GetLength();
  };
  ParameterLoops loops;
  for (const auto& points : given) {
    std::vector<ParameterPoint> loop;
    for (const ParameterPoint& p : points) {
      // Points beyond the domain move onto its border. Several may then fall on one place, which
      // is why they are compared after clamping.
      const ParameterPoint inside(u.Clamp(p.x), v.Clamp(p.y));
      if (loop.empty() || !isSame(loop.back(), inside)) loop.push_back(inside);
    }
    while (loop.size() > 1 && isSame(loop.back(), loop.front())) loop.pop_back();
    const double area = GetArea(loop);
    // Compares addresses, so the loop has to run over references to the given loops, not over
    // copies.
    const bool isOutline = &points == &given.front();
    // A hole without area removes nothing and is dropped, while an outline without area leaves no
    // surface at all.
    if (area == 0 && !isOutline) continue;
    if (area == 0) throw PX_SPACE::krPyxMesherAdaptersException(9508);
    // An outline with area -0.48 gives false != true and is turned round; a hole with -0.48 gives
    // false != false and stays.
    if ((area > 0) != isOutline) std::reverse(loop.begin(), loop.end());
    loops.push_back(std::move(loop));
  }
  // Finds crossings only. Holes that lie wholly inside others or outside the outline pass, and
  // TessellateSurface deals with them after comparing areas.
  const bool areCrossing =
      cadcam::kr2dSelfIntersectionChecker::HasSelfIntersections(ToPolylines(loops, scale));
  return areCrossing ? Unite(loops, scale) : loops;
}

// A loop inside a single cell would leave it with a hole.
void AddLinesThroughLoops(const ParameterLoops& loops, SurfaceGrid& grid) {
  const auto passes = [](const std::vector<double>& lines, const Interval& extent) {
    const auto line = std::upper_bound(lines.begin() + 1, lines.end() - 1, extent.low);
    return line != lines.end() - 1 && *line < extent.high;
  };
  for (size_t i = 1; i < loops.size(); ++i) {
    const Rectangle extent = GetRectangle(loops[i]);
    if (passes(grid.u, extent.u) || passes(grid.v, extent.v)) continue;
    const double middle = 0.5 * (extent.u.low + extent.u.high);
    // Inserting at the upper bound keeps the lines ascending. The hole from 0.5 to 0.501 gets a
    // line at 0.5005.
    grid.u.insert(std::upper_bound(grid.u.begin(), grid.u.end(), middle), middle);
  }
}

// Keeps references to the surface, the scale and the mesh, which must outlive it. Parameters and
// points of the mesh have to be complete before the first Add, as corners are indices into them.
class Triangulator {
 public:
  Triangulator(const kit::Surface& surface, const Scale& scale, SurfaceMesh& mesh)
      : surface_(surface), scale_(scale), mesh_(mesh) {}

  void Add(const uint32_t* corners, size_t count) {
    if (count == 3) {
      mesh_.triangles.push_back({corners[0], corners[1], corners[2]});
    } else if (count == 4 && IsConvex(corners)) {
      AddQuadrangle(corners);
    } else {
      AddPolygon(corners, count);
    }
  }

 private:
  bool IsConvex(const uint32_t* corners) const {
    for (size_t i = 0; i < 4; ++i) {
      const ParameterPoint &a = mesh_.parameters[corners[i]], &b = mesh_.parameters[corners[(i + 1) % 4]],
                           &c = mesh_.parameters[corners[(i + 2) % 4]];
      // Three corners in a row give 0 and count as not convex, since one diagonal would then cut
      // off a triangle without area. Such pieces go to AddPolygon.
      if ((b - a).Cross(c - b) <= 0) return false;
    }
    return true;
  }

  // Cuts along the diagonal that lies nearer to the surface.
  void AddQuadrangle(const uint32_t* corners) {
    // Of the diagonal from a to c.
    const auto getSag = [&](uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
      // Takes the surface at the middle of the diagonal in parameters. Passing the corners one
      // place further on, as b, c, d, a, measures the other diagonal.
      const ParameterPoint middle = 0.5 * (mesh_.parameters[a] + mesh_.parameters[c]);
      return GetDistanceToQuadrangle(kit::Evaluate(surface_, middle.x, middle.y), mesh_.points[a],
                                     mesh_.points[b], mesh_.points[c], mesh_.points[d]);
    };
    const uint32_t a = corners[0], b = corners[1], c = corners[2], d = corners[3];
    if (getSag(a, b, c, d) <= getSag(b, c, d, a)) {
      mesh_.triangles.insert(mesh_.triangles.end(), {{a, b, c}, {a, c, d}});
    } else {
      mesh_.triangles.insert(mesh_.triangles.end(), {{b, c, d}, {b, d, a}});
    }
  }

  void AddPolygon(const uint32_t* corners, size_t count) {
    std::vector<ParameterPoint> points;
    std::vector<uint32_t> loop;
    for (size_t i = 0; i < count; ++i) {
      // Scaled, so that ears and triangles are shaped by lengths close to those in space. The loop
      // counts from 0 within this piece, and the corners turn its triangles back into vertices of
      // the mesh.
      points.push_back(scale_.Apply(mesh_.parameters[corners[i]]));
      loop.push_back(static_cast<uint32_t>(i));
    }
    std::vector<std::array<uint32_t, 3>> triangles;
    cadcam::ClipEars(points, loop, triangles);  // whoever calls compares the areas
    ImproveTriangles(points, triangles);
    for (const auto& t : triangles) mesh_.triangles.push_back({corners[t[0]], corners[t[1]], corners[t[2]]});
  }

  const kit::Surface& surface_;
  const Scale& scale_;
  SurfaceMesh& mesh_;
};

// Whether triangles look down.
bool HasFolds(const SurfaceMesh& mesh) {
  // IsComplete can't see these: a triangle that looks down takes its area off again, so the sum
  // may fit although triangles overlap.
  return std::any_of(mesh.triangles.begin(), mesh.triangles.end(), [&](const auto& t) {
    const ParameterPoint &a = mesh.parameters[t[0]], &b = mesh.parameters[t[1]], &c = mesh.parameters[t[2]];
    // The cross product over both lengths is the sine of the angle at a, so the limit holds for
    // triangles of any size and lets rounding pass.
    return (b - a).Cross(c - a) < -1e-9 * ((b - a).Length() * (c - a).Length());
  });
}

}  // namespace

SurfacePlan PlanTriangles(const kit::Surface& surface, const ParameterLoops& given,
                          const GridSettings& settings) {
  // Written as a negation so that NaN, for which each comparison is false, raises as well.
  if (!(settings.tolerance >= 1e-7)) throw PX_SPACE::krPyxMesherAdaptersException(9503);
  ParameterLoops loops = PrepareLoops(surface, given, Scale(surface));
  if (loops.empty()) throw PX_SPACE::krPyxMesherAdaptersException(9508);
  // After Unite the first loop needn't enclose the others, and there may be several separate
  // outlines, so all loops count.
  Rectangle extent = GetRectangle(loops.front());
  for (const auto& loop : loops) {
    const Rectangle other = GetRectangle(loop);
    extent.u = {std::min(extent.u.low, other.u.low), std::max(extent.u.high, other.u.high)};
    extent.v = {std::min(extent.v.low, other.v.low), std::max(extent.v.high, other.v.high)};
  }
  GridSettings gridSettings = settings;
  // Without loops, cells aren't cut by a border and AddQuadrangle may choose the better diagonal.
  // Pieces at a border become polygons, whose triangles may follow either.
  gridSettings.hasCutCells = !given.empty();
  SurfaceGrid grid = ChooseGrid(kit::CutPiece(surface, extent.u, extent.v), gridSettings);
  // Has to come before MergeCells: cuts name a line by its place, which a later insertion would
  // shift.
  AddLinesThroughLoops(loops, grid);
  MergeCells(surface, loops, settings, grid);
  return {std::move(loops), std::move(grid)};
}

SurfaceMesh MakeTriangles(const kit::Surface& surface, const SurfacePlan& plan) {
  const Scale scale(surface);
  CutRegion region = CutAlongGrid(plan.loops, plan.grid);
  SurfaceMesh mesh;
  mesh.parameters = std::move(region.vertices);
  mesh.loops = std::move(region.loops);
  mesh.points.reserve(mesh.parameters.size());
  // AddQuadrangle reads these points, so they come before the triangles. Each vertex is evaluated
  // once, and pieces that share it get the same point.
  for (const ParameterPoint& p : mesh.parameters) mesh.points.push_back(kit::Evaluate(surface, p.x, p.y));
  mesh.triangles.reserve(2 * region.ends.size());
  Triangulator triangulator(surface, scale, mesh);
  size_t start = 0;
  // Ends hold where each piece stops in the common list of corners: with ends 4 and 7, corners 0
  // to 3 are the first piece and 4 to 6 the second.
  for (const size_t end : region.ends) {
    triangulator.Add(&region.corners[start], end - start);
    start = end;
  }
  return mesh;
}

bool IsComplete(const SurfaceMesh& mesh) {
  double wanted = 0, area = 0;
  for (const auto& loop : mesh.loops) {
    std::vector<ParameterPoint> points;
    for (const uint32_t vertex : loop) points.push_back(mesh.parameters[vertex]);
    wanted += GetArea(points);
  }
  for (const auto& t : mesh.triangles) {
    const ParameterPoint& a = mesh.parameters[t[0]];
    area += 0.5 * (mesh.parameters[t[1]] - a).Cross(mesh.parameters[t[2]] - a);
  }
  // Holes run clockwise and lower the wanted area. The limit is relative, and a negative total
  // can't pass.
  return std::abs(area - wanted) <= 1e-6 * wanted;
}

SurfaceMesh TessellateSurface(const kit::Surface& surface, const ParameterLoops& loops,
                              const GridSettings& settings) {
  SurfacePlan plan = PlanTriangles(surface, loops, settings);
  SurfaceMesh mesh = MakeTriangles(surface, plan);
  if (IsComplete(mesh) && !HasFolds(mesh)) return mesh;
  // Holes may lie in other holes or outside the outline.
  plan.loops = Unite(plan.loops, Scale(surface));
  if (plan.loops.empty()) throw PX_SPACE::krPyxMesherAdaptersException(9508);
  // What is left lies within the extent for which the grid was chosen, so the grid can stay.
  mesh = MakeTriangles(surface, plan);
  if (!IsComplete(mesh)) throw PX_SPACE::krPyxMesherAdaptersException(9503);
  return mesh;
}

}  // namespace lattix
