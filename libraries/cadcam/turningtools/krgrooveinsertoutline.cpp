/*
 * Turns a grooving insert's dimensions into a closed outline placed for its holder. The shape is
 * drawn with its base on the x axis, moved so that the left corner's arc centre lies at the
 * origin, and then turned for the one holder form that needs it. Drawing and shift work out that
 * centre separately, so a change to it in one has to be matched in the other.
 */
#include "cadcam/turningtools/krgrooveinsertoutline.h"

#include "cadcam/contours/transformcontour.h"
#include "cadcam/geometry/kr2darc.h"
#include "cadcam/planar/kr2dtranslator.h"
#include "cadcam/profiles/smoothcorners.h"
#include "mathdef/krangles.h"

namespace cadcam {

namespace {

using Point = krTPoint2d<double>;
using Contour = kr2dContour<double>;
using mathdef::FastCos, mathdef::FastSin, mathdef::FastTan, mathdef::kPi;

// A contour drawn from point to point.
class Pen {
 public:
  explicit Pen(const Point& start) : position_(start) {}
  Pen& LineTo(const Point& end) {
    // A step of at most 1e-12 adds no line, but the position still moves to the given end.
    if (Distance(position_, end) > 1e-12) {
      contour_.AddGeometry(misc::MakeAutoPointer<kr2dLine<double>>(position_, end));
    }
    position_ = end;
    return *this;
  }
  Pen& ArcTo(const Point& center, const Point& end, bool clockwise) {
    contour_.AddGeometry(misc::MakeAutoPointer<kr2dArc<double>>(center, position_, end, clockwise));
    position_ = end;
    return *this;
  }
  const Contour& GetContour() const { return contour_; }

 private:
  Contour contour_;
  Point position_;
};

// Each form stands on the x axis from 0 to D and is A high.
Contour Draw(const krGrooveTurningTool::Insert& insert) {
  const double A = insert.a, B = insert.b, C = insert.c, D = insert.d, r = insert.cornerRadius;
  const double e = insert.e * mathdef::kDegToRad;
  const double left = (D - B) / 2, right = (D + B) / 2;  // of a head in the middle
  switch (insert.type) {
    case krGrooveType::A: {
      kr2dPolyLine<double> polygon({{0, 0}, {D, 0}, {D, A - C}, {B, A - C}, {B, A}, {0, A}});
      // Taken before Close, so it is the index of the last of the six corners: 5 for {0, A}. With
      // 4 for {B, A} it names the two top corners, which get the radius.
      const size_t top = polygon.GetPoints().size() - 1;
      polygon.Close();
      return SmoothCorners(polygon, r, {top - 1, top});
    }
    case krGrooveType::B: {
      // The arc centres stand at x = left and x = right, so B is the distance between them: D = 10
      // and B = 4 give 3 and 7.
      const Point c1(right, A - r), c2(left, A - r), t1 = c1 + r * Point(FastCos(e), FastSin(e)),
                                                     t2 = c2 + r * Point(-FastCos(e), FastSin(e));
      // The flank leaves the arc along its tangent and widens by tan(e) for each unit down to C.
      // The head is centred on D / 2, so the left foot is at D - foot.
      const double foot = t1.x + FastTan(e) * (t1.y - C);
      return Pen({0, 0})
          .LineTo({D, 0})
          .LineTo({D, C})
          .LineTo({foot, C})
          .LineTo(t1)
          .ArcTo(c1, {right, A}, false)
          .LineTo({left, A})
          .ArcTo(c2, t2, false)
          .LineTo({D - foot, C})
          .LineTo({0, C})
          .LineTo({0, 0})
          .GetContour();
    }
    case krGrooveType::C: {
      const double step = D - B, base = A - C;
      // The top edge falls to the right at the angle e and touches the arc at t; with e = 0 that
      // is the point straight above the centre.
      const Point c(step + r, A - r), t = c + r * Point(FastSin(e), FastCos(e));
      return Pen({0, 0})
          .LineTo({0, base})
          .LineTo({step, base})
          .LineTo({step, A - r})
          .ArcTo(c, t, true)
          .LineTo({D, t.y - FastTan(e) * (D - t.x)})
          .LineTo({D, 0})
          .LineTo({0, 0})
          .GetContour();
    }
    case krGrooveType::D: {
      // The angle of the line from (D, C) to the unrounded corner (right, A): D = 6, B = 10, A = 8
      // and C = 4 give atan(4 / 2), about 63 degrees.
      const double slope = std::atan((A - C) / ((B - D) / 2));
      const Point c1(right - r, A - r), c2(left + r, A - r),
          t1 = c1 + r * Point(FastSin(slope), -FastCos(slope)),
          t2 = c2 + r * Point(-FastSin(slope), -FastCos(slope));
      return Pen({0, 0})
          .LineTo({D, 0})
          .LineTo({D, C})
          .LineTo(t1)
          .ArcTo(c1, {right - r, A}, false)
          .LineTo({left + r, A})
          .ArcTo(c2, t2, false)
          .LineTo({0, C})
          .LineTo({0, 0})
          .GetContour();
    }
    case krGrooveType::E: {
      // The left flank's lean from the vertical plus a right angle, which makes (-sin, cos) the
      // direction from the arc's centre out to the flank.
      const double slope = std::atan(((B - D) / 2) / ((A - C) - r)) + kPi / 2;
      const Point c(left + r, A - r), s = c + r * Point(-FastSin(slope), FastCos(slope)),
                                      t = c + r * Point(FastSin(e), FastCos(e));
      return Pen({0, 0})
          .LineTo({0, C})
          .LineTo(s)
          .ArcTo(c, t, true)
          .LineTo({right, t.y - FastTan(e) * (right - t.x)})
          .LineTo({D, C})
          .LineTo({D, 0})
          .LineTo({0, 0})
          .GetContour();
    }
  }
  throw misc::krException(0,
                          L"`anonymous-namespace'::TypeExtrudedToolCuttingPartDefinitionGetter::"
                          L"BuildGrooveInsertContour: Unexpected groove tool insert type.");
}

}  // namespace

Point GetTranslatePoint(const krGrooveTurningTool::Insert& insert) {
  const double r = insert.cornerRadius, y = r - insert.a, step = insert.b - insert.d;
  switch (insert.type) {
    case krGrooveType::A:
      return {-r, y};
    case krGrooveType::B:
      return {step * 0.5, y};
    case krGrooveType::C:
      return {step - r, y};
    case krGrooveType::D:
    case krGrooveType::E:
      return {step * 0.5 - r, y};
  }
  throw misc::krException(0,
                          L"cadcam::krTypedExtrudedToolConverterHelper::GetTranslatePoint: "
                          L"Unexpected groove turning tool type.");
}

Contour BuildGrooveInsertContour(const krGrooveTurningTool::Insert& insert, krHolderType holderType) {
  const Contour contour = kr2dTranslator::TranslateContour(Draw(insert), GetTranslatePoint(insert));
  krMatrix<double, 3, 3> rotation;
  // The arc's centre is at the origin by now, so the turn leaves it there; turning before the
  // translation would not.
  rotation.SetRotationAroundOrigin(holderType == krHolderType::GenericC ? 90 : 0);
  return TransformContour(contour, rotation);
}

}  // namespace cadcam
