/*
 * Finds the axis and angle of a turn from the cross product and the angle of two directions.
 * Parallel, opposite and very short directions, whose cross product gives no usable axis, are
 * handled apart.
 */
#include "meshtools/revolved/krrotationutils.h"

#include "mathdef/krangles.h"

namespace cadcam::krRotationUtils {
namespace {

constexpr double kSmallestSquare = 1e-24;

[[noreturn]] void Fail(const wchar_t* reason) {
  throw misc::krException(
      0, misc::krstring(L"cadcam::krRotationUtils::CalculateRotationAxisAndAngleInDegrees: ") + reason);
}

}  // namespace

krAxisAndAngle CalculateRotationAxisAndAngleInDegrees(const krTPoint3d<double>& destinationDirection,
                                                      const krTPoint3d<double>& sourceDirection) {
  if (!(sourceDirection.SquaredLength() > kSmallestSquare)) Fail(L"sourceDirection must not be zero!");
  if (!(destinationDirection.SquaredLength() > kSmallestSquare))
    Fail(L"destinationDirection must not be zero!");
  // Negative because the axis is source cross destination, about which a positive angle would
  // carry the source to the destination. Source x and destination z give axis -y and -90 degrees,
  // which takes z to x.
  const double degrees = -mathdef::kRadToDeg * mathdef::GetAngle3d(sourceDirection, destinationDirection);
  if (degrees >= -1e-12) return {{1, 0, 0}, 0};
  const krTPoint3d<double> axis = sourceDirection.Cross(destinationDirection);
  // That of opposite directions is nothing but rounding, which grows with their lengths.
  const double rounding =
      degrees <= -179 ? 1e-16 * sourceDirection.SquaredLength() * destinationDirection.SquaredLength() : 0;
  if (axis.SquaredLength() > std::max(kSmallestSquare, rounding)) return {axis.Normalized(), degrees};
  // Any perpendicular axis will do for a half turn, and its sign doesn't matter.
  if (degrees <= -179) return {GetPerpendicular(sourceDirection), 180};
  // Very short directions can get here with a clear angle but a cross product too small for an
  // axis. Below one degree the turn is dropped instead.
  if (degrees < -1) Fail(L"ill-conditioned rotation");
  return {{1, 0, 0}, 0};
}

}  // namespace cadcam::krRotationUtils
