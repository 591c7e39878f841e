#include "nurbs/opencascade/repairshape.h"

#include <BRepBndLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <BndLib_Add3dCurve.hxx>
#include <Bnd_Box.hxx>
#include <ElCLib.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <GeomAdaptor_Curve.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Interface_Static.hxx>
#include <Precision.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <ShapeBuild_ReShape.hxx>
#include <ShapeFix_Shape.hxx>
#include <ShapeFix_Shell.hxx>
#include <ShapeFix_Wire.hxx>
#include <ShapeProcess_ShapeContext.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Circ.hxx>
#include <gp_Lin.hxx>
#include <numbers>
#include <optional>
#include <vector>

#include "misc/krexception.h"
#include "nurbs/kit/kitsurfaceprojector.h"
#include "nurbs/opencascade/convertsurface.h"
#include "nurbs/opencascade/startspline.h"
#include "nurbs/opencascade/straycurves.h"

namespace kit::exchange {
namespace {

// Where the ends of an arc are the same it is a whole circle, in IGES files. Rings whose borders reach a hair
// beyond their seam are written with ends that aren't quite.
void CloseProfile(const TopoDS_Face& face) {
  TopLoc_Location location;
  const auto sweep = Handle(Geom_SurfaceOfRevolution)::DownCast(BRep_Tool::Surface(face, location));
  if (sweep.IsNull()) return;
  const auto profile = Handle(Geom_TrimmedCurve)::DownCast(sweep->BasisCurve());
  if (profile.IsNull()) return;
  const auto circle = Handle(Geom_Circle)::DownCast(profile->BasisCurve());
  if (!circle.IsNull() && circle->Radius() * (profile->LastParameter() - profile->FirstParameter()) < kHair)
    sweep->SetBasisCurve(circle);
}

// Surfaces without an end have no poles here, but for cones.
bool IsEndless(const Handle(Geom_Surface) & surface) {
  double lowU, highU, lowV, highV;
  surface->Bounds(lowU, highU, lowV, highV);
  return Precision::IsInfinite(highU - lowU) || Precision::IsInfinite(highV - lowV);
}

// Whether the surface turns back by more than a right angle within a short way, as round the edge of a blade,
// and goes on at both sides of it.
bool HasThinEdge(const Handle(Geom_Surface) & surface) {
  constexpr double kWay = 1, kSides = 3;  // mm
  const GeomAdaptor_Surface adaptor(surface);
  struct Stop {
    gp_Vec direction;
    double way;
  };
  const auto isThin = [&](const std::vector<Stop>& stops) {
    size_t ahead = 0;
    for (const Stop& stop : stops) {
      if (stop.way < kSides) continue;
      while (ahead + 1 < stops.size() && stops[ahead + 1].way <= stop.way + kWay) ++ahead;
      if (stops[ahead].way > stops.back().way - kSides) return false;
      if (stops[ahead].direction.Dot(stop.direction) < 0) return true;
    }
    return false;
  };
  for (const bool alongU : {true, false}) {
    TColStd_Array1OfReal breaks(
        1, 1 + (alongU ? adaptor.NbUIntervals(GeomAbs_CN) : adaptor.NbVIntervals(GeomAbs_CN)));
    alongU ? adaptor.UIntervals(breaks, GeomAbs_CN) : adaptor.VIntervals(breaks, GeomAbs_CN);
    if (Precision::IsInfinite(breaks.Last() - breaks.First())) continue;
    const double low = alongU ? adaptor.FirstVParameter() : adaptor.FirstUParameter(),
                 high = alongU ? adaptor.LastVParameter() : adaptor.LastUParameter();
    for (const double share : {0.0, 0.5, 1.0}) {
      // Extruded surfaces have no end, and are the same everywhere.
      const double other = Precision::IsInfinite(high - low) ? 0 : std::lerp(low, high, share);
      std::vector<Stop> stops;
      gp_Pnt last;
      for (int i = breaks.Lower(); i < breaks.Upper(); ++i) {
        for (const double step : {1e-6, 0.25, 0.5, 0.75, 1 - 1e-6}) {
          const double t = std::lerp(breaks(i), breaks(i + 1), step);
          gp_Pnt point;
          gp_Vec u, v;
          alongU ? adaptor.D1(t, other, point, u, v) : adaptor.D1(other, t, point, u, v);
          stops.push_back({alongU ? u : v, stops.empty() ? 0 : stops.back().way + point.Distance(last)});
          last = point;
        }
      }
      if (isThin(stops)) return true;
    }
  }
  return false;
}

// Whether what lies on either side of a border can be the face: the surface is closed, and goes on to a pole
// or round to where it began.
bool HasTwoSides(const Handle(Geom_Surface) & surface, double precision) {
  ShapeAnalysis_Surface analysis(surface);
  bool hasPoleU = false, hasPoleV = false;
  for (int i = 1; i <= analysis.NbSingularities(precision); ++i) {
    double accuracy, first, last;
    gp_Pnt point;
    gp_Pnt2d from, to;
    bool isAtU = false;
    analysis.Singularity(i, accuracy, point, from, to, first, last, isAtU);
    (isAtU ? hasPoleU : hasPoleV) = true;
  }
  const bool isClosedU = analysis.IsUClosed(precision), isClosedV = analysis.IsVClosed(precision);
  return (isClosedU && (hasPoleV || isClosedV)) || (isClosedV && hasPoleU);
}

// From its tip past all edges of the face.
Handle(Geom_Surface) CutCone(const Handle(Geom_ConicalSurface) & cone, const TopoDS_Face& face) {
  Bnd_Box box;
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
    BRepBndLib::Add(edge.Current(), box, false);
  const gp_Pnt low = box.CornerMin(), high = box.CornerMax(), tip = cone->Apex();
  const gp_Vec middle(tip, low.Translated(0.5 * gp_Vec(low, high)));
  const double cosine = std::cos(cone->SemiAngle()), start = -cone->RefRadius() / std::sin(cone->SemiAngle()),
               reach = (middle.Magnitude() + 0.5 * low.Distance(high)) / cosine;
  const bool isAhead = middle.Dot(gp_Vec(cone->Axis().Direction())) > 0;
  return new Geom_RectangularTrimmedSurface(cone, isAhead ? start : start - reach,
                                            isAhead ? start + reach : start, false);
}

// As high as the edges of the face.
Handle(Geom_Surface)
    CutExtrusion(const Handle(Geom_SurfaceOfLinearExtrusion) & surface, const TopoDS_Face& face) {
  Bnd_Box box, foot;
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next())
    BRepBndLib::Add(edge.Current(), box, false);
  BndLib_Add3dCurve::Add(GeomAdaptor_Curve(surface->BasisCurve()), 0, foot);
  const gp_Vec up(surface->Direction()), way(foot.CornerMin(), box.CornerMin()),
      size(box.CornerMin(), box.CornerMax()), footSize(foot.CornerMin(), foot.CornerMax());
  const double middle = up.Dot(way + 0.5 * size - 0.5 * footSize),
               reach = 0.5 * (size.Magnitude() + footSize.Magnitude());
  return new Geom_RectangularTrimmedSurface(surface, middle - reach, middle + reach, false);
}

// A full circle that crosses the axis about which it turns makes a surface that meets itself at two tips.
// Between them it is a lemon, and outside an apple.
struct Tips {
  gp_Circ profile;
  gp_Pnt middle, points[2];  // on the axis
};
std::optional<Tips> FindTips(const Handle(Geom_Surface) & surface) {
  const auto torus = Handle(Geom_ToroidalSurface)::DownCast(surface);
  const auto sweep = Handle(Geom_SurfaceOfRevolution)::DownCast(surface);
  if (torus.IsNull() && sweep.IsNull()) return {};
  const auto circle = Handle(Geom_Circle)::DownCast(surface->UIso(0));
  if (circle.IsNull()) return {};
  const gp_Lin axis(torus.IsNull() ? sweep->Axis() : torus->Axis());
  const gp_Pnt centre = circle->Location();
  const double radius = circle->Radius(), distance = axis.Distance(centre);
  const bool isFlat = std::abs(circle->Axis().Direction().Dot(axis.Direction())) < 1e-9 &&
                      std::abs(gp_Vec(centre, axis.Location()).Dot(circle->Axis().Direction())) < 1e-6;
  if (!isFlat || !(distance < radius)) return {};
  const gp_Pnt middle = ElCLib::Value(ElCLib::Parameter(axis, centre), axis);
  const gp_Vec up = std::sqrt(radius * radius - distance * distance) * gp_Vec(axis.Direction());
  return Tips{circle->Circ(), middle, {middle.Translated(up), middle.Translated(-up)}};
}

bool ReachesTip(const TopoDS_Face& face, const Tips& tips, double precision) {
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) {
    for (TopExp_Explorer found(edge.Current(), TopAbs_VERTEX); found.More(); found.Next()) {
      const TopoDS_Vertex vertex = TopoDS::Vertex(found.Current());
      const double reach = std::max(precision, BRep_Tool::Tolerance(vertex));
      for (const gp_Pnt& tip : tips.points) {
        if (BRep_Tool::Pnt(vertex).Distance(tip) <= reach) return true;
      }
    }
  }
  return false;
}

// From tip to tip, lemon or apple as the borders of the face say.
Handle(Geom_Surface)
    CutAtTips(const Handle(Geom_Surface) & surface, const Tips& tips, const TopoDS_Face& face) {
  const gp_Circ& profile = tips.profile;
  gp_Vec side(tips.middle, profile.Location());
  const gp_Vec axis(tips.middle, tips.points[0]);
  const double distance = side.Magnitude();
  double gapOfLemon = 0, gapOfApple = 0;
  const auto look = [&](const gp_Pnt& place) {
    const gp_Vec offset(tips.middle, place);
    const double height = offset.Dot(axis.Normalized()),
                 radius = offset.Crossed(axis.Normalized()).Magnitude();
    gapOfLemon += std::abs(std::hypot(radius + distance, height) - profile.Radius());
    gapOfApple += std::abs(std::hypot(radius - distance, height) - profile.Radius());
  };
  for (TopExp_Explorer found(face, TopAbs_VERTEX); found.More(); found.Next())
    look(BRep_Tool::Pnt(TopoDS::Vertex(found.Current())));
  // All corners may lie at the tips.
  for (TopExp_Explorer found(face, TopAbs_EDGE); found.More(); found.Next()) {
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(found.Current()), first, last);
    if (!curve.IsNull()) look(curve->Value(0.5 * (first + last)));
  }
  if (gapOfLemon < gapOfApple) side.Reverse();
  const auto [low, high] =
      std::minmax({ElCLib::Parameter(profile, tips.points[0]), ElCLib::Parameter(profile, tips.points[1])});
  const bool isBetween = gp_Vec(tips.middle, ElCLib::Value(0.5 * (low + high), profile)).Dot(side) >= 0;
  return new Geom_RectangularTrimmedSurface(surface, isBetween ? low : high,
                                            isBetween ? high : low + 2 * std::numbers::pi, false);
}

// Those of all wires that aren't seams, in their order. IGES files hold a seam as two edges, there and back.
std::vector<TopoDS_Edge> GetBorderEdges(const TopoDS_Face& face) {
  struct Way {
    TopoDS_Edge edge;
    std::vector<gp_Pnt> points;
    bool LeadsBack(const Way& other) const {
      return std::equal(points.begin(), points.end(), other.points.rbegin(), other.points.rend(),
                        [](const gp_Pnt& a, const gp_Pnt& b) { return a.Distance(b) <= kHair; });
    }
  };
  std::vector<Way> ways;
  for (TopExp_Explorer found(face, TopAbs_EDGE); found.More(); found.Next()) {
    Way way{TopoDS::Edge(found.Current()), {}};
    if (BRep_Tool::Degenerated(way.edge)) continue;
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(way.edge, first, last);
    if (way.edge.Orientation() == TopAbs_REVERSED) std::swap(first, last);
    for (const double share : {0.0, 0.25, 0.5, 0.75, 1.0})
      if (!curve.IsNull()) way.points.push_back(curve->Value(std::lerp(first, last, share)));
    const auto there = std::find_if(ways.begin(), ways.end(), [&](const Way& other) {
      return other.edge.IsSame(way.edge) || (!curve.IsNull() && way.LeadsBack(other));
    });
    if (there == ways.end()) {
      ways.push_back(std::move(way));
    } else {
      ways.erase(there);
    }
  }
  std::vector<TopoDS_Edge> edges;
  for (const Way& way : ways) edges.push_back(way.edge);
  return edges;
}

bool HasSeam(const TopoDS_Face& face) {
  size_t count = 0;
  for (TopExp_Explorer edge(face, TopAbs_EDGE); edge.More(); edge.Next()) ++count;
  return GetBorderEdges(face).size() < count;
}

// Without seams the others form loops of their own.
TopoDS_Face MakeFaceWithoutSeams(const TopoDS_Face& face) {
  BRep_Builder builder;
  TopoDS_Face result;
  TopLoc_Location location;
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(face, location);
  const auto cone = Handle(Geom_ConicalSurface)::DownCast(surface);
  const auto extrusion = Handle(Geom_SurfaceOfLinearExtrusion)::DownCast(surface);
  const std::optional<Tips> tips = FindTips(surface);
  // Edges have parameter curves for the old one.
  const Handle(Geom_Surface) copy = !cone.IsNull()        ? CutCone(cone, face)
                                    : !extrusion.IsNull() ? CutExtrusion(extrusion, face)
                                    : tips                ? CutAtTips(surface, *tips, face)
                                                          : Handle(Geom_Surface)::DownCast(surface->Copy());
  builder.MakeFace(result, copy, location, BRep_Tool::Tolerance(face));
  std::vector<TopoDS_Edge> edges = GetBorderEdges(TopoDS::Face(face.Oriented(TopAbs_FORWARD)));
  while (!edges.empty()) {
    TopoDS_Wire wire;
    builder.MakeWire(wire);
    const TopoDS_Vertex start = TopExp::FirstVertex(edges.front(), true);
    for (auto next = edges.begin(); next != edges.end();) {
      const TopoDS_Vertex end = TopExp::LastVertex(*next, true);
      builder.Add(wire, *next);
      edges.erase(next);
      if (end.IsSame(start)) break;
      next = std::find_if(edges.begin(), edges.end(), [&](const TopoDS_Edge& edge) {
        return TopExp::FirstVertex(edge, true).IsSame(end);
      });
      if (next != edges.end()) continue;
      // Where a seam was, vertices may be two.
      const auto isNear = [&](const TopoDS_Vertex& vertex) {
        return BRep_Tool::Pnt(vertex).Distance(BRep_Tool::Pnt(end)) <= kHair;
      };
      if (isNear(start)) break;
      next = std::find_if(edges.begin(), edges.end(),
                          [&](const TopoDS_Edge& edge) { return isNear(TopExp::FirstVertex(edge, true)); });
    }
    builder.Add(result, wire);
  }
  return TopoDS::Face(result.Oriented(face.Orientation()));
}

// Borders that run beside the surface can't be dropped onto it: the modeller does what it can.
bool HasBordersOnSurface(const TopoDS_Face& face) {
  constexpr double kTolerance = 1e-3, kMostShare = 0.01;  // mm, and of an edge's length: see CurveDropper
  constexpr int kSteps = 8;
  const TopoDS_Face bare = MakeFaceWithoutSeams(TopoDS::Face(face.Located({})));
  try {
    const Surface surface = ConvertSurface(bare, FaceRange(bare)).surface;
    const SurfaceProjector projector(surface);
    for (TopExp_Explorer found(bare, TopAbs_EDGE); found.More(); found.Next()) {
      double first, last;
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(found.Current()), first, last);
      if (curve.IsNull()) continue;
      std::vector<Point> points;
      double length = 0;
      for (int i = 0; i <= kSteps; ++i) {
        const gp_Pnt p = curve->Value(std::lerp(first, last, static_cast<double>(i) / kSteps));
        points.push_back({p.X(), p.Y(), p.Z()});
        if (i > 0) length += (points[points.size() - 1] - points[points.size() - 2]).Length();
      }
      for (const Point& point : points)
        if (projector.FindFeet(point, kTolerance + kMostShare * length).empty()) return false;
    }
    return true;
  } catch (const Standard_Failure&) {
    return false;
  } catch (const misc::krException&) {
    return false;
  }
}

bool HasParameterCurves(const TopoDS_Face& face) {
  for (TopExp_Explorer found(face, TopAbs_EDGE); found.More(); found.Next()) {
    double first, last;
    if (BRep_Tool::CurveOnSurface(TopoDS::Edge(found.Current()), face, first, last).IsNull()) return false;
  }
  return true;
}

// Files may lead parameter curves round the circle of a ball's profile a whole turn beside it.
bool IsInside(const FaceRange& range, const Handle(Geom_Surface) & surface) {
  Interval u, v;
  surface->Bounds(u.low, u.high, v.low, v.high);
  const auto isInside = [](const Interval& part, const Interval& whole) {
    const double margin = 1e-3 * whole.GetLength();
    return part.low >= whole.low - margin && part.high <= whole.high + margin;
  };
  return (surface->IsUPeriodic() || isInside(range.u, u)) && (surface->IsVPeriodic() || isInside(range.v, v));
}

// The reader puts edges in order by their ends in space, which are the same on both sides of a seam. Here
// they follow each other in the parameter plane, too; null when they don't close there.
TopoDS_Face OrderByParameterCurves(const TopoDS_Face& face) {
  const FaceRange range(face);
  if (!IsInside(range, BRep_Tool::Surface(face))) return {};
  const auto meet = [&](const gp_Pnt2d& a, const gp_Pnt2d& b) {
    constexpr double kMostShare = 0.01;  // of the face
    return std::abs(a.X() - b.X()) <= kMostShare * range.u.GetLength() &&
           std::abs(a.Y() - b.Y()) <= kMostShare * range.v.GetLength();
  };
  struct Way {
    TopoDS_Edge edge;
    gp_Pnt2d start, end;
  };
  BRep_Builder builder;
  TopoDS_Face result;
  TopLoc_Location location;
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(face, location);
  builder.MakeFace(result, surface, location, BRep_Tool::Tolerance(face));
  for (TopExp_Explorer found(face.Oriented(TopAbs_FORWARD), TopAbs_WIRE); found.More(); found.Next()) {
    std::vector<Way> ways;
    for (TopoDS_Iterator edge(found.Current()); edge.More(); edge.Next()) {
      double first, last;
      const Handle(Geom2d_Curve) curve =
          BRep_Tool::CurveOnSurface(TopoDS::Edge(edge.Value()), face, first, last);
      if (edge.Value().Orientation() == TopAbs_REVERSED) std::swap(first, last);
      ways.push_back({TopoDS::Edge(edge.Value()), curve->Value(first), curve->Value(last)});
    }
    TopoDS_Wire wire;
    builder.MakeWire(wire);
    for (size_t i = 0; i < ways.size(); ++i) {
      builder.Add(wire, ways[i].edge);
      const auto rest = ways.begin() + static_cast<std::ptrdiff_t>(i) + 1;
      const auto next =
          std::find_if(rest, ways.end(), [&](const Way& way) { return meet(ways[i].end, way.start); });
      if (next != ways.end()) {
        std::iter_swap(rest, next);
      } else if (rest != ways.end() || !meet(ways[i].end, ways[0].start)) {
        return {};
      }
    }
    builder.Add(result, wire);
  }
  return TopoDS::Face(result.Oriented(face.Orientation()));
}

// Whether the modeller may take the wrong side. Of cones and tori it finds the tip where an edge leads there.
bool IsAmbiguous(const TopoDS_Face& face, double precision) {
  const Handle(Geom_Surface) surface = BRep_Tool::Surface(face);
  if (surface.IsNull()) return false;
  if (const std::optional<Tips> tips = FindTips(surface))
    return Handle(Geom_ToroidalSurface)::DownCast(surface).IsNull() || !ReachesTip(face, *tips, precision);
  if (!HasParameterCurves(face) && HasThinEdge(surface) && HasBordersOnSurface(face)) return true;
  if (!IsEndless(surface)) return HasTwoSides(surface, precision);
  if (Handle(Geom_ConicalSurface)::DownCast(surface).IsNull()) return false;
  return TopExp_Explorer(face, TopAbs_EDGE).More() && !HasSeam(face);
}

// Faces that share an edge look to the same side then. Only asks for the directions of edges.
TopoDS_Shape TurnFacesAlike(const TopoDS_Shape& shape) {
  const Handle(ShapeBuild_ReShape) changes = new ShapeBuild_ReShape;
  for (TopExp_Explorer shells(shape, TopAbs_SHELL); shells.More(); shells.Next()) {
    ShapeFix_Shell fix;
    if (fix.FixFaceOrientation(TopoDS::Shell(shells.Current())))
      changes->Replace(shells.Current(), fix.Shape());
  }
  return changes->Apply(shape);
}

// What the modeller wants to know of a repair.
Handle(ShapeProcess_ShapeContext)
    Record(const TopoDS_Shape& shape, Standard_CString resources, const Handle(ShapeBuild_ReShape) & changes,
           const TopoDS_Shape& result) {
  const Handle(ShapeProcess_ShapeContext) context =
      new ShapeProcess_ShapeContext(shape, Interface_Static::CVal(resources));
  context->SetDetalisation(TopAbs_EDGE);
  context->RecordModification(changes);
  context->SetResult(result);
  return context;
}

// A single face as IGES files hold it, with a border of so many edges that it takes long to compare each with
// all others: a polyline has one for each of its pieces.
bool HasLongBorder(const TopoDS_Shape& shape) {
  constexpr int kMostEdges = 500;  // for which it takes a third of a second
  int faces = 0, edges = 0;
  for (TopExp_Explorer found(shape, TopAbs_FACE); found.More() && faces < 2; found.Next()) ++faces;
  if (faces != 1) return false;
  for (TopExp_Explorer found(shape, TopAbs_EDGE); found.More(); found.Next()) ++edges;
  return edges > kMostEdges;
}

// The modeller's repairs, but for crossings of edges that aren't neighbours.
TopoDS_Shape RepairLongBorder(const TopoDS_Shape& shape, double precision, double maxTolerance,
                              Standard_CString resources, Handle(Standard_Transient) & info) {
  ShapeFix_Shape fix(shape);
  fix.SetPrecision(precision);
  fix.SetMaxTolerance(maxTolerance);
  fix.FixWireTool()->FixNonAdjacentIntersectingEdgesMode() = 0;
  fix.Perform();
  info = Record(shape, resources, fix.Context(), fix.Shape());
  return fix.Shape();
}

// Programs that convert parts to splines write parameter curves whose last piece runs back across the face.
// The modeller would take what lies beyond for the face.
void DropStrayCurves(const TopoDS_Shape& shape) {
  constexpr double kMostGap = 0.1;  // mm
  for (TopExp_Explorer found(shape, TopAbs_FACE); found.More(); found.Next()) {
    const TopoDS_Face face = TopoDS::Face(found.Current());
    for (const TopoDS_Edge& edge : FindStrayCurves(face, kMostGap))
      BRep_Builder().UpdateEdge(edge, Handle(Geom2d_Curve)(), face, BRep_Tool::Tolerance(edge));
  }
}

// What the modeller itself makes of a shape comes from repairAsUsual(part, info).
template <class Repair>
TopoDS_Shape RepairWithBorders(const TopoDS_Shape& shape, double precision, double maxTolerance,
                               Standard_CString resources, Handle(Standard_Transient) & info,
                               const Repair& repairAsUsual) {
  StartSplinesAtEdges(shape);
  DropStrayCurves(shape);
  const auto repair = [&](const TopoDS_Shape& part, Handle(Standard_Transient) & changes) {
    if (HasLongBorder(part)) return RepairLongBorder(part, precision, maxTolerance, resources, changes);
    return repairAsUsual(part, changes);
  };
  // Borders of faces without a shell run in any direction in IGES files. Parameter curves that close tell the
  // side there, and so does a seam, with which the modeller writes such faces.
  const bool hasShell = TopExp_Explorer(shape, TopAbs_SHELL).More();
  const auto keepBorders = [&](const TopoDS_Face& face) {
    if (!IsAmbiguous(face, precision)) return TopoDS_Face();
    if (hasShell) return MakeFaceWithoutSeams(face);
    if (HasParameterCurves(face)) return OrderByParameterCurves(face);
    return HasSeam(face) ? MakeFaceWithoutSeams(face) : TopoDS_Face();
  };
  const Handle(ShapeBuild_ReShape) changes = new ShapeBuild_ReShape;
  changes->ModeConsiderLocation() = true;
  std::vector<TopoDS_Face> others;
  bool keepsAny = false;
  for (TopExp_Explorer found(shape, TopAbs_FACE); found.More(); found.Next()) {
    const TopoDS_Face face = TopoDS::Face(found.Current());
    CloseProfile(face);
    const TopoDS_Face kept = keepBorders(face);
    if (kept.IsNull()) {
      others.push_back(face);
    } else {
      changes->Replace(face, kept);
      keepsAny = true;
    }
  }
  if (!keepsAny) return repair(shape, info);
  // One by one: in their shell the modeller would turn them to fit the faces that it got wrong.
  for (const TopoDS_Face& face : others) {
    Handle(Standard_Transient) ofFace;
    changes->Replace(face, repair(face, ofFace));
  }
  const TopoDS_Shape result = changes->Apply(TurnFacesAlike(shape));
  info = Record(shape, resources, changes, result);
  return result;
}

}  // namespace

#if OCC_VERSION_HEX < 0x070800
TopoDS_Shape ShapeRepairer::ProcessShape(const TopoDS_Shape& shape, Standard_Real precision,
                                         Standard_Real maxTolerance, Standard_CString resources,
                                         Standard_CString sequence, Handle(Standard_Transient) & info,
                                         const Message_ProgressRange& progress,
                                         Standard_Boolean isNonManifold) const {
  const auto repair = [&](const TopoDS_Shape& part, Handle(Standard_Transient) & changes) {
    return XSAlgo_AlgoContainer::ProcessShape(part, precision, maxTolerance, resources, sequence, changes,
                                              progress, isNonManifold);
  };
  return RepairWithBorders(shape, precision, maxTolerance, resources, info, repair);
}
#else  // The list holds changes of all shapes before. Each is repaired for itself here, as by older versions.
TopoDS_Shape ShapeRepairer::ProcessShape(const TopoDS_Shape& shape, Standard_Real precision,
                                         Standard_Real maxTolerance, Standard_CString resources,
                                         Standard_CString sequence, Handle(Standard_Transient) & info,
                                         const Handle(ShapeBuild_ReShape) &,
                                         const Message_ProgressRange& progress,
                                         Standard_Boolean isNonManifold, TopAbs_ShapeEnum detail) const {
  const auto repair = [&](const TopoDS_Shape& part, Handle(Standard_Transient) & changes) {
    return XSAlgo_AlgoContainer::ProcessShape(part, precision, maxTolerance, resources, sequence, changes,
                                              new ShapeBuild_ReShape, progress, isNonManifold, detail);
  };
  return RepairWithBorders(shape, precision, maxTolerance, resources, info, repair);
}
#endif

// For each edge that has a parameter curve in the file, as soon as it is read. Curves that begin after the
// edge or end before it are dropped: the modeller would take those that are a little too short, and can't cut
// closed ones across their start.
Standard_Boolean ShapeRepairer::CheckPCurve(const TopoDS_Edge& edge, const TopoDS_Face& face,
                                            Standard_Real precision, Standard_Boolean isSeam) const {
  StartSplinesAtEdges(edge);
  double first, last;
  const auto spline =
      Handle(Geom2d_BSplineCurve)::DownCast(BRep_Tool::CurveOnSurface(edge, face, first, last));
  const auto isTooShort = [&] {
    return first < spline->FirstParameter() - Precision::PConfusion() ||
           last > spline->LastParameter() + Precision::PConfusion();
  };
  if (!isSeam && !spline.IsNull() && isTooShort()) {
    BRep_Builder().UpdateEdge(edge, Handle(Geom2d_Curve)(), face, BRep_Tool::Tolerance(edge));
    return false;
  }
  return XSAlgo_AlgoContainer::CheckPCurve(edge, face, precision, isSeam);
}

}  // namespace kit::exchange
