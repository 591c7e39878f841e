/*
 * Brings weights into the range that the kit takes. Points hold coordinates already multiplied by
 * their weight.
 */
#include "nurbs/curves/controlpoints.h"

#include "misc/krkrshapedepotexception.h"
#include "nurbs/kit/kitcurve.h"

using cadcam::krControlPoint;

krControlPoint LimitWeight(const krControlPoint& point) {
  const double weight = point.weight;
  if (std::abs(weight) < 1e-12) throw krKRShapeDepotException(2081);
  if (weight < kit::kMinWeight) {
    // Negative weights come here, too; the mark for none is handed on, and Weigh makes it 1.
    return Weigh({point.x, point.y, point.z}, weight == -kNoZ ? weight : kit::kMinWeight);
  }
  if (!(weight > kit::kMaxWeight)) return point;
  // Divides by the old weight first, so that the place stays.
  return Weigh({point.x / weight, point.y / weight, point.z == kNoZ ? kNoZ : point.z / weight},
               kit::kMaxWeight);
}

krControlPoint Weigh(const cadcam::krTPoint3d<double>& point, double weight) {
  if (weight == -kNoZ) weight = 1;
  return {point.x * weight, point.y * weight, point.z == kNoZ ? kNoZ : point.z * weight, weight};
}
