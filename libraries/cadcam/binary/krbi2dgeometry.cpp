/*
 * Builds planar curves from records that start with a code for their kind. Read takes the code and
 * ReadBody chooses the function that reads the rest; a contour calls Read again for each of its
 * members, one level deeper. All of them share one stream through basic_, so the order of the
 * calls is the layout of the record. Whatever doesn't fit ends in a krException with code 0.
 */
#include "cadcam/binary/krbi2dgeometry.h"

#include "cadcam/binary/krgeometrycodes.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/geometry/kr2dpoint.h"

namespace cadcam {

namespace {

// The outermost contour has depth 1, so 100 levels pass and the 101st is refused. Without a limit,
// damaged data could nest contours until the stack is used up.
constexpr int kDeepestContour = 100;

[[noreturn]] void Fail(const wchar_t* text) {
  throw misc::krException(0, text);
}

void RequireKind(int32_t code, krGeometryCode expected) {
  if (code != static_cast<int32_t>(expected)) Fail(L"Geometry type is differs from expected geometry type");
}

// Records of curves are never compact, whatever the file is.
krBinaryFormat WithoutCompactValues(krBinaryFormat format) {
  format.widths.compact = false;
  return format;
}

}  // namespace

// The widths go into basic_ with compact values off; format_ is kept for the version, on which the
// layout of arcs depends.
template <class T>
krBI2dGeometry<T>::krBI2dGeometry(misc::krBinInputStream& stream, const krBinaryFormat& format)
    : basic_(stream, WithoutCompactValues(format).widths), format_(format) {}

template <class T>
krTPoint2d<T> krBI2dGeometry<T>::ReadRawPoint() {
  T x, y;
  basic_.ReadAll(x, y);
  return {x, y};
}

// A point within another record has a code of its own before its coordinates, unlike those that
// ReadRawPoint takes.
template <class T>
krTPoint2d<T> krBI2dGeometry<T>::ReadPoint() {
  if (basic_.Read<int32_t>() != static_cast<int32_t>(krGeometryCode::Point))
    Fail(L"Accessing KR_NULL pointer");
  return ReadRawPoint();
}

template <class T>
kr2dBoundingBox<T> krBI2dGeometry<T>::ReadBoundingBox() {
  kr2dBoundingBox<T> box;
  const krTPoint2d<T> corner = ReadRawPoint();
  box.SetFromCorners(corner, ReadRawPoint());
  return box;
}

template <class T>
misc::krAutoPointer<kr2dGeometry<T>> krBI2dGeometry<T>::Read(int depth) {
  return ReadBody(basic_.Read<int32_t>(), depth);
}

template <class T>
kr2dContour<T> krBI2dGeometry<T>::ReadContour() {
  RequireKind(basic_.Read<int32_t>(), krGeometryCode::Contour);
  return ReadContourBody(1);
}

template <class T>
kr2dPolyLine<T> krBI2dGeometry<T>::ReadPolyLine() {
  RequireKind(basic_.Read<int32_t>(), krGeometryCode::PolyLine);
  return ReadPolyLineBody();
}

template <class T>
misc::krAutoPointer<kr2dGeometry<T>> krBI2dGeometry<T>::ReadBody(int32_t code, int depth) {
  switch (static_cast<krGeometryCode>(code)) {
    case krGeometryCode::Point:
      return misc::MakeAutoPointer<kr2dPoint<T>>(ReadRawPoint());
    case krGeometryCode::Line: {
      // The start is read in its own statement because C++ leaves the order of arguments open.
      // With two calls in one argument list, the line could come out reversed.
      const krTPoint2d<T> start = ReadPoint();
      return misc::MakeAutoPointer<kr2dLine<T>>(start, ReadPoint());
    }
    case krGeometryCode::Arc:
      return ReadArcBody();
    case krGeometryCode::Contour:
      return misc::MakeAutoPointer<kr2dContour<T>>(ReadContourBody(depth));
    case krGeometryCode::PolyLine:
      return misc::MakeAutoPointer<kr2dPolyLine<T>>(ReadPolyLineBody());
    case krGeometryCode::Bezier:
      return HandleBezier();
    case krGeometryCode::Spline:
      Fail(L"Please define >> operator for spline.");
    case krGeometryCode::ClosedContour:
      Fail(L"Please define >> operator for closed contour.");
    case krGeometryCode::Ellipse:
      Fail(L"Please define >> operator for ellipse.");
  }
  Fail(L"Unknown geometric type");
}

template <class T>
misc::krAutoPointer<kr2dGeometry<T>> krBI2dGeometry<T>::HandleBezier() {
  Fail(L"Please setup a valid Bezier object.");
}

template <class T>
std::vector<krTPoint2d<T>> krBI2dGeometry<T>::ReadBezierPoints() {
  const auto degree = basic_.Read<int32_t>();
  if (degree < 0) Fail(L"A Bezier curve without points");
  std::vector<krTPoint2d<T>> points;
  // A curve of degree 3 has 4 points, hence <=. The counter is wider than the degree, as an
  // int32_t could never exceed a degree of 2147483647 and would overflow.
  for (int64_t i = 0; i <= degree; ++i) {
    basic_.Read<int32_t>();  // the code of a point, or whatever other writers put there
    points.push_back(ReadRawPoint());
  }
  return points;
}

template <class T>
misc::krAutoPointer<kr2dGeometry<T>> krBI2dGeometry<T>::ReadArcBody() {
  const krTPoint2d<T> center = ReadPoint();
  // Declarators are initialized from left to right, so this is the order in the file.
  const T radius = basic_.Read<T>(), startAngle = basic_.Read<T>(), sweep = basic_.Read<T>();
  const kr2dArc<T> arc(center, radius, startAngle, sweep);
  const bool hasEnds = format_.IsFrom(914);
  // Older records lack the end points, so they are taken from the arc computed above. Newer ones
  // store the start before the end.
  const krTPoint2d<T> start = hasEnds ? ReadPoint() : arc.GetStartPoint(),
                      end = hasEnds ? ReadPoint() : arc.GetEndPoint();
  // An arc that could be built can be read again, though its values were rounded in between.
  return misc::MakeAutoPointer<kr2dArc<T>>(center, radius, startAngle, sweep, start, end, T(2));
}

template <class T>
kr2dContour<T> krBI2dGeometry<T>::ReadContourBody(int depth) {
  if (depth > kDeepestContour) Fail(L"Contours are nested too deeply");
  kr2dContour<T> contour;
  for (uint64_t count = basic_.ReadSize(); count > 0; --count) contour.AddGeometry(Read(depth + 1));
  return contour;
}

template <class T>
kr2dPolyLine<T> krBI2dGeometry<T>::ReadPolyLineBody() {
  // These are squared distances: points count as equal up to 1e-12 apart for double and 1e-6 for
  // float.
  constexpr T kClose = std::is_same_v<T, float> ? T(1e-12) : T(1e-24);
  kr2dPolyLine<T> polyline;
  auto& points = polyline.GetPoints();
  for (uint64_t count = basic_.ReadSize(); count > 0; --count) {
    const krTPoint2d<T> point = ReadPoint();
    // Drops a point that repeats the last one kept, so (0,0), (0,0), (1,0) gives two points. The
    // negated comparison keeps a point with NaN, for which <= is false.
    if (points.empty() || !(SquaredDistance(points.back(), point) <= kClose)) points.push_back(point);
  }
  return polyline;
}

// The member functions are defined only here, and the header declares these two instances as
// extern, so other precisions won't link.
template class krBI2dGeometry<double>;
template class krBI2dGeometry<float>;

}  // namespace cadcam
