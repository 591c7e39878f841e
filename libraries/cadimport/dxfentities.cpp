/*
 * Turns one entity of a drawing into curves. AppendDxfCurves picks a builder by the entity's name;
 * the builder reads the group codes, gives up early when needed ones are missing, and appends its
 * curves to the shared list. What was appended is then checked in one place, so the builders may
 * push curves that turn out to be invalid. A POLYLINE goes its own way because its vertices are
 * separate objects that have to be taken from the reader. Flat entities are built in their own
 * plane and brought into the world with the frame from GetDxfFrame.
 */
#include "cadimport/dxfentities.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krstring.h"
#include "nurbs/kit/kitconics.h"
#include "platform/os/debugoutput.h"

namespace {

using kit::Curve;
using kit::Point;
using Curves = std::vector<Curve>;
using Matrix = cadcam::krMatrix<double, 4, 4>;

// Asks for presence alone. A code whose number is unreadable passes here and gives NaN later,
// which the checks on the results have to catch.
bool HasAll(const DxfObject& entity, std::initializer_list<int> codes) {
  return std::all_of(codes.begin(), codes.end(), [&](int code) { return entity.Find(code); });
}

// A direction of zero length counts as none, since it can't be normalized.
bool HasFrame(const DxfObject& entity) {
  return HasAll(entity, {210, 220, 230}) && GetDxfPoint(entity, 210) != Point();
}

// Two equal angles are a full turn, also when they were rounded: many programs write 2 pi as 6.2832 or
// 6.28318. No arc goes on beyond a full turn, but one may end shortly before it.
double GetSweep(double start, double end) {
  double sweep = end - start;
  // An end of 6.2832 comes out as 360.0004 degrees. Normalized, that would leave a sliver of
  // 0.0004 degrees instead of the full turn.
  if (sweep > 359.999 && sweep < 360.1) return 360;
  mathdef::NormalizeAngle360(sweep);
  // From 350 to 10 the difference is -340, which becomes 20. Equal angles end up at 0 and mean the
  // whole turn.
  return sweep < 1e-5 ? 360 : sweep;
}

// A circle, an ellipse or an arc of one. Angles are parameters in degrees, counted from one half axis to the
// other.
void AppendConic(const Point& centre, const Point& axis, const Point& otherAxis, double start, double sweep,
                 Curves& curves) {
  const double radius = axis.Length(), otherRadius = otherAxis.Length();
  // Written as a negation so that NaN is turned away as well.
  if (!(radius > 0 && otherRadius > 0)) return;
  const kit::Frame frame{centre, axis.Normalized(), otherAxis.Normalized()};
  curves.push_back(kit::MakeEllipticArc(frame, radius, otherRadius, start, start + sweep).value);
}

void AppendLine(const DxfObject& line, Curves& curves) {
  const Point start = GetDxfPoint(line, 10), end = GetDxfPoint(line, 11);
  // The z coordinates may be missing and are 0 then. A line without length is dropped.
  if (HasAll(line, {10, 20, 11, 21}) && start != end) curves.push_back(kit::MakeLine(start, end));
}

void AppendArc(const DxfObject& arc, Curves& curves) {
  const bool isCircle = arc.Is("CIRCLE");
  // A circle has no angles to ask for, while an arc without both of them is incomplete.
  if (!HasAll(arc, {10, 20, 40}) || (!isCircle && !HasAll(arc, {50, 51}))) return;
  const Matrix frame = GetDxfFrame(arc);
  const double radius = arc.GetNumber(40), start = isCircle ? 0 : arc.GetNumber(50);
  const double sweep = isCircle ? 360 : GetSweep(start, arc.GetNumber(51));
  if (!(radius > 0)) return;
  // Whole circles run counter-clockwise as seen from above, whichever way their normal points.
  const bool isReversed = sweep == 360 && frame.GetColumn(2).z < 0;
  // Turning the second axis round reverses the direction, and the negated start keeps the starting
  // point: 90 degrees on y is the same point as -90 degrees on -y.
  AppendConic(GetDxfPoint(arc, 10).Transform(frame), frame.GetColumn(0) * radius,
              frame.GetColumn(1) * (isReversed ? -radius : radius), isReversed ? -start : start, sweep,
              curves);
}

// Unlike a circle's, the centre stands in world coordinates.
void AppendEllipse(const DxfObject& ellipse, Curves& curves) {
  if (!HasAll(ellipse, {10, 20, 11, 21, 31, 40, 41, 42})) return;
  const Point axis = GetDxfPoint(ellipse, 11), normal = GetDxfPoint(ellipse, 210, {0, 0, 1});
  if (axis == Point() || normal == Point()) return;
  // The cross product is as long as the axis only if the axis is perpendicular to the normal,
  // which the next check relies on.
  const Point side = normal.Normalized().Cross(axis);
  // The tolerance lets the axis lean out of the plane by about 0.026 degrees. NaN fails the
  // comparison too.
  if (!(std::abs(side.Length() / axis.Length() - 1) <= 1e-7)) return;  // the axis leaves the plane
  // Ellipses give their angles in radians, unlike arcs.
  const double start = ellipse.GetNumber(41) * mathdef::kRadToDeg;
  // Code 40 is the ratio of the second half axis to the first. With a ratio of 0 AppendConic adds
  // nothing.
  AppendConic(GetDxfPoint(ellipse, 10), axis, side * ellipse.GetNumber(40), start,
              GetSweep(start, ellipse.GetNumber(42) * mathdef::kRadToDeg), curves);
}

// Collects every value of a repeated code in the order of the file, where Find would stop at the
// first. Unreadable numbers stay in as NaN, so the counts still match.
std::vector<double> GetNumbers(const DxfObject& entity, int code) {
  std::vector<double> numbers;
  for (const DxfPair& pair : entity.pairs) {
    if (pair.code == code) numbers.push_back(ToNumber(pair.value));
  }
  return numbers;
}

// Some programs leave counts out, and then all that is there counts.
bool IsCount(const DxfObject& entity, int code, size_t count) {
  // An unreadable count becomes -1, which as size_t equals no real count, so the entity is
  // refused.
  return !entity.Find(code) || static_cast<size_t>(entity.GetInteger(code, -1)) == count;
}

void AppendSpline(const DxfObject& spline, Curves& curves) {
  const std::vector<double> x = GetNumbers(spline, 10), y = GetNumbers(spline, 20);
  std::vector<double> z = GetNumbers(spline, 30), weights = GetNumbers(spline, 41);
  // Flat splines may come without z and plain ones without weights. A list that is there but too
  // short is not filled up; the comparison of the counts refuses it.
  if (z.empty()) z.resize(x.size(), 0);
  if (weights.empty()) weights.resize(x.size(), 1);
  const size_t count = x.size();
  if (!IsCount(spline, 73, count) || y.size() != count || z.size() != count || weights.size() != count)
    return;
  Curve curve{0, {}, GetNumbers(spline, 40)};
  if (!IsCount(spline, 72, curve.knots.size())) return;
  // Without a given degree it follows from the counts: 8 knots and 4 points make degree 3. The
  // casts come before the subtraction so that too few knots give a negative degree and not a huge
  // one.
  curve.degree = spline.GetInteger(71, static_cast<int>(curve.knots.size()) - static_cast<int>(count) - 1);
  for (size_t i = 0; i < count; ++i) {
    curve.points.push_back(kit::ToControlPoint({x[i], y[i], z[i]}, weights[i]));
  }
  curves.push_back(std::move(curve));
}

// A vertex, and the bulge of the segment that starts there.
struct Vertex {
  Point point;
  double bulge = 0;
};

// The frame is null for points in world coordinates. Vertices that stand on each other have no segment.
void AppendSegments(const std::vector<Vertex>& vertices, bool isClosed, const Matrix* frame, Curves& curves) {
  // Four vertices give four segments if closed and three if open. The 1 is added on the left
  // because subtracting it from the size would wrap around for an empty list.
  for (size_t i = 0; i + (isClosed ? 0 : 1) < vertices.size(); ++i) {
    const auto& [start, bulge] = vertices[i];
    const Point& end = vertices[(i + 1) % vertices.size()].point;
    if (start == end) continue;
    curves.push_back(bulge == 0 ? kit::MakeLine(start, end) : kit::MakeArcFromBulge(start, end, bulge));
    // A bulge bends the segment within the entity's own plane, so the arc has to be made first and
    // transformed afterwards.
    if (frame) kit::TransformPoints(curves.back().points, *frame);
  }
}

void AppendLightPolyline(const DxfObject& polyline, Curves& curves) {
  std::vector<Vertex> vertices;
  const double elevation = polyline.GetNumber(38);
  size_t heights = 0;
  for (const DxfPair& pair : polyline.pairs) {
    // Code 10 starts a new vertex; the 20 and 42 that follow belong to it until the next 10.
    if (pair.code == 10) vertices.push_back({{ToNumber(pair.value), 0, elevation}});
    // Codes ahead of the first vertex have none to go to.
    if (vertices.empty()) continue;
    if (pair.code == 20) vertices.back().point.y = ToNumber(pair.value), ++heights;
    if (pair.code == 42) vertices.back().bulge = ToNumber(pair.value);
  }
  // Counting the y values as well reveals a vertex that lacks one.
  if (!IsCount(polyline, 90, vertices.size()) || heights != vertices.size()) return;
  const Matrix frame = GetDxfFrame(polyline);
  AppendSegments(vertices, polyline.GetInteger(70) & 1, HasFrame(polyline) ? &frame : nullptr, curves);
}

void AppendPolyline(const DxfObject& polyline, DxfReader& reader, Curves& curves) {
  constexpr int kClosed = 1, k3d = 8, kMeshes = 16 | 64, kSplineFramePoint = 16;
  const int flags = polyline.GetInteger(70);
  const bool is3d = flags & k3d;
  const double elevation = polyline.GetNumber(30);
  std::vector<Vertex> vertices;
  DxfObject vertex;
  // Looks before it reads, so that the object after the last vertex is left for the caller. The
  // vertices are consumed even for meshes; otherwise they would come back as entities of their
  // own.
  while (reader.IsNext("VERTEX") && reader.Read(vertex)) {
    // Points of a spline's control frame don't lie on the drawn line.
    if (!HasAll(vertex, {10, 20}) || (vertex.GetInteger(70) & kSplineFramePoint)) continue;
    Point point = GetDxfPoint(vertex, 10);
    // Flat polylines have one height for all vertices, taken from the polyline itself.
    if (!is3d) point.z = elevation;
    vertices.push_back({point, is3d ? 0 : vertex.GetNumber(42)});
  }
  if (flags & kMeshes) return;
  const Matrix frame = GetDxfFrame(polyline);
  // The vertices of a 3D polyline are in world coordinates already, so an extrusion direction is
  // ignored.
  AppendSegments(vertices, flags & kClosed, HasFrame(polyline) && !is3d ? &frame : nullptr, curves);
}

struct Kind {
  std::string_view name;
  void (*append)(const DxfObject&, Curves&);
};
// POLYLINE is missing here because its builder also needs the reader.
constexpr Kind kKinds[] = {{"LINE", AppendLine},       {"LWPOLYLINE", AppendLightPolyline},
                           {"ARC", AppendArc},         {"CIRCLE", AppendArc},
                           {"ELLIPSE", AppendEllipse}, {"SPLINE", AppendSpline}};

void NoteMissingCurve(const DxfObject& entity) {
  os::WriteDebugOutput(
      (L"DXF: no curve from this entity: " + misc::krstring(std::string(entity.name)) + L"\n").Wide());
}

}  // namespace

// The y and z codes follow 10 and 20 after that of x: 210 leads to 220 and 230. Each missing
// coordinate is replaced on its own.
kit::Point GetDxfPoint(const DxfObject& entity, int code, const kit::Point& otherwise) {
  return {entity.GetNumber(code, otherwise.x), entity.GetNumber(code + 10, otherwise.y),
          entity.GetNumber(code + 20, otherwise.z)};
}

// Near the z axis the y axis gives the x direction, else the z axis does.
cadcam::krMatrix<double, 4, 4> GetDxfFrame(const DxfObject& entity) {
  Matrix frame;
  if (!HasFrame(entity)) return frame;
  const Point normal = GetDxfPoint(entity, 210).Normalized();
  // The cross product with a nearly parallel axis would be close to zero and its direction
  // unreliable, hence the switch. A normal of (0, 0, 1) gives x = (1, 0, 0), the world's own axes.
  const bool isNearZ = std::abs(normal.x) < 1.0 / 64 && std::abs(normal.y) < 1.0 / 64;
  const Point x = (isNearZ ? Point(0, 1, 0) : Point(0, 0, 1)).Cross(normal).Normalized();
  frame.SetColumn(0, x);
  // In this order of factors x, y and the normal are perpendicular unit vectors that form a
  // right-handed frame.
  frame.SetColumn(1, normal.Cross(x));
  frame.SetColumn(2, normal);
  return frame;
}

void AppendDxfCurves(const DxfObject& entity, DxfReader& reader, std::vector<kit::Curve>& curves) {
  // The list may already hold curves of other entities; the check and the note below concern those
  // from here on.
  const size_t before = curves.size();
  if (entity.Is("POLYLINE")) {
    AppendPolyline(entity, reader, curves);
  } else {
    const auto kind =
        std::find_if(std::begin(kKinds), std::end(kKinds), [&](const Kind& k) { return entity.Is(k.name); });
    // Kinds that never give a curve, such as texts, end here without a note.
    if (kind == std::end(kKinds)) return;
    kind->append(entity, curves);
  }
  const auto isWrong = [](const Curve& curve) { return kit::CheckCurve(curve) != kit::Status::Success; };
  // One bad segment is removed by itself, and the others of the same polyline stay.
  curves.erase(std::remove_if(curves.begin() + static_cast<ptrdiff_t>(before), curves.end(), isWrong),
               curves.end());
  if (curves.size() == before) NoteMissingCurve(entity);
}
