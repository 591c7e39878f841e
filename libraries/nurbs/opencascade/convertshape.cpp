// Relies on what the modeller repairs in the faces that it reads:
// - ShapeFix_Wire gives a parameter curve to each edge that has none in the file.
// - ShapeFix_Face adds seams to closed walls, for which it may trim the surface.
// - It tells the outline from the holes, and turns both so that the surface is on the left.
// - ShapeFix_Shell and ShapeFix_Solid turn faces round that look to the wrong side.
// On balls, rings and round tips all of this can go wrong: both sides of a border can be the face there, and
// parameter curves near the pole lie up to some tenths of a millimetre beside their edge. Round thin edges of
// blades they may end on the wrong side. ShapeRepairer (repairshape.h) keeps the repairs from such faces, and
// their borders are dropped from space, unless an IGES file has parameter curves that close.
#include "nurbs/opencascade/convertshape.h"

#include <BRepTools_WireExplorer.hxx>
#include <BRep_Tool.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom2dConvert.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <Standard_Failure.hxx>
#include <Standard_OutOfRange.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Wire.hxx>
#include <atomic>
#include <cmath>
#include <optional>
#include <utility>

#include "misc/threads/krparallelfor.h"
#include "nurbs/kit/kitdroploops.h"
#include "nurbs/kit/kitfit.h"
#include "nurbs/opencascade/convertsurface.h"
#include "nurbs/opencascade/straycurves.h"

namespace kit::exchange {
namespace {

// Exactly, where neither parameter of the surface changes.
Curve ConvertParameterCurve(const Handle(Geom2d_Curve) & source, const Interval& range) {
  const Handle(Geom2d_BSplineCurve) spline =
      Geom2dConvert::CurveToBSplineCurve(new Geom2d_TrimmedCurve(source, range.low, range.high));
  if (spline->IsPeriodic()) spline->SetNotPeriodic();
  Curve curve{spline->Degree(), {}, {}};
  for (int i = 1; i <= spline->NbPoles(); ++i) {
    const gp_Pnt2d pole = spline->Pole(i);
    curve.points.push_back(ToControlPoint({pole.X(), pole.Y(), 0}, spline->Weight(i)));
  }
  for (int i = 1; i <= spline->NbKnots(); ++i) {
    curve.knots.insert(curve.knots.end(), static_cast<size_t>(spline->Multiplicity(i)), spline->Knot(i));
  }
  return curve;
}

// Through so many points that those between them are right, too.
Curve FollowParameterCurve(const Handle(Geom2d_Curve) & source, const Interval& range,
                           const ConvertedSurface& surface) {
  const auto get = [&](double share) {
    const gp_Pnt2d p = source->Value(std::lerp(range.low, range.high, share));
    const ParameterPoint mapped = surface.Apply({p.X(), p.Y()});
    return Point(mapped.x, mapped.y, 0);
  };
  const Point start = get(0), end = get(1);
  const bool isLine = Geom2dAdaptor_Curve(source).GetType() == GeomAbs_Line;
  if (isLine && (std::abs(end.x - start.x) < 1e-12 || std::abs(end.y - start.y) < 1e-12))
    return MakeLine(start, end);
  const double sizeU = surface.surface.GetDomainU().GetLength(),
               sizeV = surface.surface.GetDomainV().GetLength();
  constexpr int kMostPieces = 1024;
  for (int pieces = 16;; pieces *= 2) {
    std::vector<Point> points;
    std::vector<double> parameters;
    for (int i = 0; i <= pieces; ++i) {
      parameters.push_back(static_cast<double>(i) / pieces);
      points.push_back(get(parameters.back()));
    }
    Result<Curve> curve = Interpolate(points, parameters, 3);
    if (curve.status != Status::Success) throw Standard_Failure("a parameter curve without points");
    double error = 0;
    for (int i = 0; i < pieces; ++i) {
      const double middle = (i + 0.5) / pieces;
      const Point gap = Evaluate(curve.value, middle) - get(middle);
      error = std::max({error, std::abs(gap.x) / sizeU, std::abs(gap.y) / sizeV});
    }
    if (error < 1e-7 || pieces >= kMostPieces) return std::move(curve.value);
  }
}

void AddEdge(const TopoDS_Edge& edge, CurveChain& chain) {
  Interval range;
  const Handle(Geom_Curve) source = BRep_Tool::Curve(edge, range.low, range.high);
  if (source.IsNull() || !(range.GetLength() > 0)) return;
  ModelCurve curve = ConvertCurve(source, range);
  if (edge.Orientation() == TopAbs_REVERSED) {
    curve.curve = Reverse(curve.curve);
    curve.axis = -curve.axis;
  }
  chain.push_back(std::move(curve));
}

// One after the other. Where the modeller finds no way round, in the order of the file.
std::vector<TopoDS_Edge> GetEdges(const TopoDS_Wire& wire, const TopoDS_Face& face) {
  std::vector<TopoDS_Edge> ordered, all;
  bool hasParameterCurves = true;
  for (TopoDS_Iterator edges(wire); edges.More(); edges.Next()) {
    all.push_back(TopoDS::Edge(edges.Value()));
    double first, last;
    if (BRep_Tool::CurveOnSurface(all.back(), face, first, last).IsNull()) hasParameterCurves = false;
  }
  if (!hasParameterCurves) return all;
  for (BRepTools_WireExplorer edges(wire, face); edges.More(); edges.Next())
    ordered.push_back(edges.Current());
  return ordered.size() < all.size() ? all : ordered;
}

// A seam is no border: it runs there and back, and parts the borders at both its ends.
std::vector<std::vector<Curve>> SplitAtSeams(std::vector<Curve> loop) {
  for (size_t there = 0; there < loop.size(); ++there) {
    const double reach = 1e-6 * GetLength(loop[there]);  // both come from the same edge
    for (size_t back = there + 1; back < loop.size(); ++back) {
      const auto isSame = [&](double share) {
        const Interval a = loop[there].GetDomain(), b = loop[back].GetDomain();
        const Point gap = Evaluate(loop[there], std::lerp(a.low, a.high, share)) -
                          Evaluate(loop[back], std::lerp(b.high, b.low, share));
        return gap.Length() <= reach;
      };
      if (!isSame(0) || !isSame(0.5) || !isSame(1)) continue;
      const auto first = loop.begin() + static_cast<std::ptrdiff_t>(there),
                 second = loop.begin() + static_cast<std::ptrdiff_t>(back);
      std::vector<Curve> inner(first + 1, second), outer(second + 1, loop.end());
      outer.insert(outer.end(), loop.begin(), first);
      std::vector<std::vector<Curve>> borders = SplitAtSeams(std::move(inner));
      for (std::vector<Curve>& border : SplitAtSeams(std::move(outer))) borders.push_back(std::move(border));
      return borders;
    }
  }
  if (loop.empty()) return {};
  return {std::move(loop)};
}

// Whether each curve starts where the one before it ends, and the first one where the last one does.
bool IsLoop(const std::vector<Curve>& pieces, const Surface& surface) {
  for (size_t i = 0; i < pieces.size(); ++i) {
    const Point gap = GetStart(pieces[i]) - GetEnd(pieces[i == 0 ? pieces.size() - 1 : i - 1]);
    constexpr double kMostShare = 0.01;  // of the surface
    if (std::abs(gap.x) > kMostShare * surface.GetDomainU().GetLength() ||
        std::abs(gap.y) > kMostShare * surface.GetDomainV().GetLength())
      return false;
  }
  return !pieces.empty();
}

// Empty when the file's parameter curves don't form one.
std::optional<Curve> ConvertLoop(const TopoDS_Wire& wire, const TopoDS_Face& face,
                                 const ConvertedSurface& surface) {
  const bool isExact = surface.u.IsIdentity() && surface.v.IsIdentity();
  std::vector<Curve> pieces;
  for (const TopoDS_Edge& edge : GetEdges(wire, face)) {
    Interval range;
    const Handle(Geom2d_Curve) source = BRep_Tool::CurveOnSurface(edge, face, range.low, range.high);
    if (source.IsNull() || !(range.GetLength() > 0)) return {};
    Curve piece =
        isExact ? ConvertParameterCurve(source, range) : FollowParameterCurve(source, range, surface);
    pieces.push_back(edge.Orientation() == TopAbs_REVERSED ? Reverse(piece) : std::move(piece));
  }
  if (!IsLoop(pieces, surface.surface)) return {};
  Result<Curve> loop = Join(pieces);
  if (loop.status != Status::Success) return {};
  return std::move(loop.value);
}

// Round fillets along splines end a hair beside where they start. Only closed surfaces let borders run round.
Surface CloseAlongU(Surface surface) {
  constexpr double kMostShare = 1e-4;  // of the way round
  const size_t last = surface.rows - 1;
  for (size_t column = 0; column < surface.columns; ++column) {
    double way = 0;
    for (size_t row = 1; row <= last; ++row) {
      way += (ToPoint(surface.GetPoint(row, column)) - ToPoint(surface.GetPoint(row - 1, column))).Length();
    }
    const Point gap = ToPoint(surface.GetPoint(last, column)) - ToPoint(surface.GetPoint(0, column));
    if (gap.Length() > kMostShare * way) return surface;
  }
  for (size_t column = 0; column < surface.columns; ++column) {
    cadcam::krControlPoint &start = surface.net[column], &end = surface.net[last * surface.columns + column];
    const Point middle = 0.5 * (ToPoint(start) + ToPoint(end));
    start = ToControlPoint(middle, start.weight);
    end = ToControlPoint(middle, end.weight);
  }
  return surface;
}

// The surface goes as far as the outline.
Surface CutToOutline(const Surface& surface, const Curve& outline) {
  Point low(INFINITY, INFINITY, 0), high(-INFINITY, -INFINITY, 0);
  for (const cadcam::krControlPoint& p : outline.points) {
    const Point place = ToPoint(p);
    low = {std::min(low.x, place.x), std::min(low.y, place.y), 0};
    high = {std::max(high.x, place.x), std::max(high.y, place.y), 0};
  }
  const Surface extended = ExtendAcrossSeams(surface, {low.x, high.x}, {low.y, high.y});
  const Interval u = extended.GetDomainU(), v = extended.GetDomainV();
  return CutPiece(extended, {u.Clamp(low.x), u.Clamp(high.x)}, {v.Clamp(low.y), v.Clamp(high.y)});
}

Curve MakeOutline(const Surface& surface) {
  const Interval u = surface.GetDomainU(), v = surface.GetDomainV();
  const Curve sides[] = {
      MakeLine({u.low, v.low, 0}, {u.high, v.low, 0}), MakeLine({u.high, v.low, 0}, {u.high, v.high, 0}),
      MakeLine({u.high, v.high, 0}, {u.low, v.high, 0}), MakeLine({u.low, v.high, 0}, {u.low, v.low, 0})};
  return Join(sides).value;
}

// The borders become loops, unless they lie beside the surface. Returns how far they do at most, in mm.
double DropBorders(ModelFace& face) {
  if (face.borders.empty()) return 0;
  constexpr double kTolerance = 1e-3;  // mm
  Result<DroppedLoops> dropped = DropLoops(face.surface, face.borders, true, kTolerance);
  if (dropped.status != Status::Success) return INFINITY;
  face.borders.clear();
  face.loops = std::move(dropped.value.loops);
  if (dropped.value.hasOutline) {
    face.surface = CutToOutline(face.surface, face.loops[0]);
  } else {
    face.loops.insert(face.loops.begin(), MakeOutline(face.surface));
  }
  return dropped.value.distances.largest;
}

// Instead of loops from parameter curves. Returns how far the edges lie beside the surface at most, in mm.
double TakeBordersFromSpace(const std::vector<TopoDS_Wire>& wires, const TopoDS_Face& face,
                            ModelFace& result) {
  result.loops.clear();
  result.surface = Transpose(CloseAlongU(Transpose(CloseAlongU(std::move(result.surface)))));
  for (const TopoDS_Wire& wire : wires) {
    CurveChain chain;
    for (const TopoDS_Edge& edge : GetEdges(wire, face)) AddEdge(edge, chain);
    std::vector<Curve> loop;
    for (ModelCurve& curve : chain) loop.push_back(std::move(curve.curve));
    for (std::vector<Curve>& border : SplitAtSeams(std::move(loop)))
      result.borders.push_back(std::move(border));
  }
  return DropBorders(result);
}

ModelFace ConvertFace(const TopoDS_Face& given, const FaceRange& range) {
  // Then the surface is on the left of its outline.
  const TopoDS_Face face = TopoDS::Face(given.Oriented(TopAbs_FORWARD));
  const ConvertedSurface surface = ConvertSurface(face, range);
  ModelFace result;
  result.surface = surface.surface;
  result.isReversed = given.Orientation() == TopAbs_REVERSED;
  std::vector<TopoDS_Wire> wires;
  for (TopExp_Explorer found(face, TopAbs_WIRE); found.More(); found.Next())
    wires.push_back(TopoDS::Wire(found.Current()));
  for (const TopoDS_Wire& wire : wires) {
    std::optional<Curve> loop = ConvertLoop(wire, face, surface);
    if (!loop) break;
    result.loops.push_back(std::move(*loop));
  }
  if (result.loops.size() < wires.size()) {
    TakeBordersFromSpace(wires, face, result);
    return result;
  }
  PutOutlineFirst(result.loops);
  // Beside curves that the modeller has fitted, cracks would stay between this face and the next.
  constexpr double kMostGap = 0.01;  // mm
  if (FindStrayCurves(face, kMostGap).empty()) return result;
  ModelFace exact = result;
  return TakeBordersFromSpace(wires, face, exact) <= kMostGap ? exact : result;
}

// A wire without a face. One with gaps, which the modeller only follows to the first of them, becomes a curve
// for each of its parts.
void AddCurves(const TopoDS_Wire& wire, CadModel& model) {
  std::vector<TopoDS_Edge> ordered, all;
  for (BRepTools_WireExplorer edges(wire); edges.More(); edges.Next()) ordered.push_back(edges.Current());
  for (TopoDS_Iterator edges(wire); edges.More(); edges.Next()) all.push_back(TopoDS::Edge(edges.Value()));
  CurveChain chain;
  const auto finish = [&] {
    if (!chain.empty()) model.curves.push_back(std::exchange(chain, {}));
  };
  TopoDS_Vertex end;
  for (const TopoDS_Edge& edge : ordered.size() < all.size() ? all : ordered) {
    if (!end.IsNull() && !end.IsSame(TopExp::FirstVertex(edge, true))) finish();
    AddEdge(edge, chain);
    end = TopExp::LastVertex(edge, true);
  }
  finish();
}

size_t CountPoints(const ModelFace& face) {
  size_t count = face.surface.net.size();
  for (const Curve& loop : face.loops) count += loop.points.size();
  for (const std::vector<Curve>& border : face.borders)
    for (const Curve& curve : border) count += curve.points.size();
  return count;
}

}  // namespace

size_t ConvertShape(const TopoDS_Shape& shape, CadModel& model, size_t mostPoints) {
  std::vector<TopoDS_Face> faces;
  for (TopExp_Explorer found(shape, TopAbs_FACE); found.More(); found.Next()) {
    faces.push_back(TopoDS::Face(found.Current()));
  }
  struct Conversion {
    ModelFace face;
    bool hasFailed = false;
  };
  std::vector<Conversion> converted(faces.size());
  std::atomic<size_t> points = 0;
  misc::krParallelForEach({}, faces, [&](const TopoDS_Face& face, size_t i) {
    Conversion& result = converted[i];
    try {
      const FaceRange range(face);
      if (points > mostPoints || !range.IsPartOfModel()) return;
      result.face = ConvertFace(face, range);
      points += CountPoints(result.face);
    } catch (const Standard_Failure&) {
      result.hasFailed = true;
    } catch (const misc::krException&) {
      result.hasFailed = true;
    }
  });
  auto checkPoints = [&, counted = model.curves.size()]() mutable {
    for (; counted < model.curves.size(); ++counted)
      for (const ModelCurve& piece : model.curves[counted]) points += piece.curve.points.size();
    if (points > mostPoints) throw Standard_OutOfRange("more copies than memory has room for");
  };
  checkPoints();
  for (Conversion& result : converted) {
    if (!result.face.surface.net.empty()) model.faces.push_back(std::move(result.face));
    model.failedFaces += result.hasFailed;
  }
  for (TopExp_Explorer wires(shape, TopAbs_WIRE, TopAbs_FACE); wires.More(); wires.Next()) {
    AddCurves(TopoDS::Wire(wires.Current()), model);
    checkPoints();
  }
  for (TopExp_Explorer edges(shape, TopAbs_EDGE, TopAbs_WIRE); edges.More(); edges.Next()) {
    CurveChain chain;
    AddEdge(TopoDS::Edge(edges.Current()), chain);
    if (!chain.empty()) model.curves.push_back(std::move(chain));
    checkPoints();
  }
  for (TopExp_Explorer vertices(shape, TopAbs_VERTEX, TopAbs_EDGE); vertices.More(); vertices.Next()) {
    const gp_Pnt p = BRep_Tool::Pnt(TopoDS::Vertex(vertices.Current()));
    model.points.push_back({p.X(), p.Y(), p.Z()});
  }
  return points;
}

}  // namespace kit::exchange
