/*
 * Builds patches, revolved and skinned surfaces and trimmed planes. Most functions take the native
 * curves out of their arguments with GetCurve, let the kit compute the surface, and hand the
 * result to Finish, which makes a krSurface of it or raises the function's message. The planes
 * need no kit algorithm: their four corners are written down directly and the loops are laid on
 * top.
 */
#include "nurbs/surfaces/krsurfacebuilder.h"

#include <numbers>

#include "misc/krkrshapedepotexception.h"
#include "nurbs/kit/kitbuildsurface.h"

namespace krSurfaceBuilder {
namespace {

const kit::Curve& GetCurve(const krCurve& curve) {
  curve.GetCurveNet();  // raises for a curve that doesn't lie in space
  return *curve.GetInt().GetCurve();
}

krSurface Finish(const kit::Result<kit::Surface>& surface, const wchar_t* failure) {
  if (surface.status != kit::Status::Success) throw misc::krException(0, failure);
  return krSurface(krSurfaceInt(surface.value));
}

}  // namespace

krSurface CreateBilinearCoonsPatch(const krCurve& first, const krCurve& second, const krCurve& third,
                                   const krCurve& fourth) {
  return Finish(kit::MakeCoonsPatch({GetCurve(first), GetCurve(second), GetCurve(third), GetCurve(fourth)}),
                L"N_ascblc failed");
}

krSurface CreateBicubicCoonsPatch(const krCurve& first, const krCurve& second, const krCurve& third,
                                  const krCurve& fourth, const Point& twist1, const Point& twist2,
                                  const Point& twist3, const Point& twist4) {
  return Finish(
      kit::MakeBicubicCoonsPatch({GetCurve(first), GetCurve(second), GetCurve(third), GetCurve(fourth)},
                                 {twist1, twist2, twist3, twist4}),
      L"N_ascbcc failed");
}

krSurface CreateBicubicCoonsPatchWithAdiniTwist(const krCurve& first, const krCurve& second,
                                                const krCurve& third, const krCurve& fourth) {
  // The bilinear patch serves only to supply the twists. It is built from the same four curves,
  // and its failure already carries the message of the bicubic form.
  const kit::Result<kit::Surface> patch =
      kit::MakeCoonsPatch({GetCurve(first), GetCurve(second), GetCurve(third), GetCurve(fourth)});
  if (patch.status != kit::Status::Success) throw misc::krException(0, L"N_ascbcc failed");
  const auto getTwist = [&](double u, double v) {
    kit::SurfaceDerivatives derivatives;
    kit::EvaluateDerivatives(patch.value, u, v, 2, kit::Side::Right, kit::Side::Right, derivatives);
    // The entry [1][1] is differentiated once along u and once along v, which is why order 2 is
    // asked for.
    return derivatives[1][1];
  };
  return CreateBicubicCoonsPatch(first, second, third, fourth, getTwist(0, 0), getTwist(0, 1), getTwist(1, 0),
                                 getTwist(1, 1));
}

krSurface CreateRevolvedSurface(const Point& axisStart, const Point& axisEnd, const krCurve& profile,
                                double startAngle, double endAngle) {
  // Two equal points give no direction, so this has to be ruled out before the axis is normalized.
  if (axisStart == axisEnd) throw misc::krException(0, L"N_igs120 failed");
  // The kit gets its angles in degrees: a startAngle of pi / 2 is passed on as 90.
  constexpr double kDegrees = 180 / std::numbers::pi;
  return Finish(kit::MakeRevolvedSurface(axisStart, (axisEnd - axisStart).Normalized(), GetCurve(profile),
                                         startAngle * kDegrees, endAngle * kDegrees),
                L"N_igs120 failed");
}

krSurface CreateSkinSurface(const krCurvArray& curves, short degree) {
  std::vector<kit::Curve> sections;
  for (size_t i = 0; i < curves.Size(); ++i) sections.push_back(GetCurve(curves[i]));
  return Finish(kit::MakeSkinSurface(sections, degree), L"N_ascgsk failed");
}

krSurface CreateTrimmedPlanSurface(const cadcam::krMatrix<double, 4, 4>& placement,
                                   const std::vector<krTrimLoop>& loops) {
  if (loops.empty()) throw krKRShapeDepotException(2079);
  loops[0].GetInt().GetCurve();  // raises for a loop without one
  // The box of the first loop alone sets the size of the plane, so that loop has to be the
  // outline.
  const cadcam::kr2dBoundingBox<double>& box = loops[0].GetInt().GetCurveBox();
  // Degree 1 with the box limits as double knots makes each parameter equal to its coordinate. For
  // a box from x = 2 to x = 5 the u knots are 2, 2, 5, 5, and u = 3 lies at x = 3, so the loops
  // fit without conversion.
  kit::Surface plane{1,
                     1,
                     2,
                     2,
                     {},
                     {box.min.x, box.min.x, box.max.x, box.max.x},
                     {box.min.y, box.min.y, box.max.y, box.max.y}};
  // The net is stored row by row with the rows along u, so x has to be the outer loop.
  for (const double x : {box.min.x, box.max.x}) {
    for (const double y : {box.min.y, box.max.y}) {
      plane.net.push_back(kit::ToControlPoint(Point(x, y, 0).Transform(placement)));
    }
  }
  krSurfaceInt::Loops borders;
  for (const krTrimLoop& loop : loops) borders.push_back(loop.GetInt());
  return krSurface(krSurfaceInt(krSurfaceInt(plane), borders));
}

krSurface CreateTrimmedPlanSurface(const Point& normal, double distance,
                                   const std::vector<krTrimLoop>& loops) {
  const Point direction = normal.Normalized(), up(0, 0, 1);
  cadcam::krMatrix<double, 4, 4> placement;
  // Between unit vectors the cross product has the sine of the angle as its length, and
  // direction.z is the cosine. For the normal (1, 0, 0) the axis is (0, 1, 0) and atan2(1, 0)
  // gives 90 degrees, which turns z into x. A normal along z gives no usable axis and is handled
  // apart.
  const Point axis = up.Cross(direction);
  if (axis.SquaredLength() > 1e-24) {
    placement.SetRotationAroundAxis(axis.Normalized(),
                                    std::atan2(axis.Length(), direction.z) * 180 / std::numbers::pi);
  } else if (direction.z < 0) {
    placement.SetRotationAroundAxis({1, 0, 0}, 180);
  }
  // Takes the normal as it was given, not the unit vector: (0, 0, 2) with a distance of 3 puts the
  // origin of the plane at z = 6.
  placement.SetColumn(3, distance * normal);
  return CreateTrimmedPlanSurface(placement, loops);
}

}  // namespace krSurfaceBuilder
