#include "cadcam/contours/transformcontour.h"

#include "cadcam/geometry/kr2dgeometryvisitorparam.h"
#include "cadcam/geometry/krvisitwith.h"
#include "mathdef/krangles.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Geometry = kr2dGeometry<double>;
using Arc = kr2dArc<double>;
using Line = kr2dLine<double>;
using PolyLine = kr2dPolyLine<double>;
using Contour = kr2dContour<double>;
using Matrix = krMatrix<double, 3, 3>;

Point Apply(const Matrix& m, const Point& p) {
  return {p.x * m(0, 0) + p.y * m(0, 1) + m(0, 2), p.x * m(1, 0) + p.y * m(1, 1) + m(1, 2)};
}

// Whether circles stay circles.
bool KeepsShapes(const Matrix& m) {
  const Point x(m(0, 0), m(1, 0)), y(m(0, 1), m(1, 1));
  const double rounding = 1e-9 * std::max(x.SquaredLength(), y.SquaredLength());
  return std::abs(x.Dot(y)) <= rounding && std::abs(x.SquaredLength() - y.SquaredLength()) <= rounding;
}

misc::krAutoPointer<Arc> TransformArc(const Arc& arc, const Matrix& m) {
  if (!KeepsShapes(m)) throw misc::krException(0, L"An arc can't be stretched to an ellipse.");
  const Point center = Apply(m, arc.GetCenter()), start = Apply(m, arc.GetStartPoint());
  const bool isMirrored = m(0, 1) * m(1, 0) > m(1, 1) * m(0, 0);
  const double sweep = isMirrored ? -arc.GetSweepAngle() : arc.GetSweepAngle();
  return misc::MakeAutoPointer<Arc>(center, Distance(center, start),
                                    mathdef::GetPolarAngleDeg(start - center), sweep, start,
                                    Apply(m, arc.GetEndPoint()));
}

misc::krAutoPointer<PolyLine> TransformPolyLine(const PolyLine& polyline, const Matrix& m) {
  if (polyline.GetPoints().size() == 1) ThrowNotImplemented<double>(polyline);
  const auto result = misc::MakeAutoPointer<PolyLine>();
  for (const Point& p : polyline.GetPoints()) result->AddPoint(Apply(m, p));
  return result;
}

}  // namespace

Contour TransformContour(const Contour& contour, const Matrix& matrix) {
  Contour result;
  for (const Contour::Element& element : contour.GetElements()) {
    result.AddGeometry(VisitWith(
        *element,
        krOverloaded{
            [&](const Line& line) -> Contour::Element {
              return misc::MakeAutoPointer<Line>(Apply(matrix, line.GetStartPoint()),
                                                 Apply(matrix, line.GetEndPoint()));
            },
            [&](const Arc& arc) -> Contour::Element { return TransformArc(arc, matrix); },
            [&](const PolyLine& polyline) -> Contour::Element { return TransformPolyLine(polyline, matrix); },
            [&](const Contour& nested) -> Contour::Element {
              return misc::MakeAutoPointer<Contour>(TransformContour(nested, matrix));
            },
            [](const Geometry& other) -> Contour::Element { ThrowNotImplemented<double>(other); },
        }));
  }
  return result;
}

Contour ScaleContour(const Contour& contour, double factor) {
  Matrix matrix;
  matrix(0, 0) = matrix(1, 1) = factor;
  return TransformContour(contour, matrix);
}

}  // namespace cadcam
