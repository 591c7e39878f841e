/*
 * Scales the lengths of a definition and checks that its axes can form a machine. ValidateAxes
 * looks at names, types and orders alone, so scaling never changes its verdict.
 */
#include "post/krgenericpostdef.h"

#include <algorithm>

#include "post/krpostexception.h"

using post::krPostException;

void post::krMachDynamics::Scale(Units, const double& factor) {
  feedRate *= factor;
  rapidRate *= factor;
}

void krGenericPostDef::Scale(measures::krUnitsFactory::Units units, const double& factor) {
  for (GenericAxis& axis : axes) {
    // Limits of rotations are degrees and stay; only the point that they turn about is a length.
    if (axis.type == GenericAxis::Type::Rotation) {
      axis.rotationPoint *= factor;
    } else {
      axis.minimum *= factor;
      axis.maximum *= factor;
    }
  }
  for (auto& [id, transform] : transforms) transform.SetColumn(3, transform.GetColumn(3) * factor);
  if (dynamics) dynamics->ChangeUnits(units, factor == 1.0);
  if (settings) settings->ChangeUnits(units, factor == 1.0);
}

void krGenericPostDef::ValidateAxes() const {
  if (axes.size() < 3 || axes.size() > 6) throw krPostException(5065);
  for (auto axis = axes.begin(); axis != axes.end(); ++axis) {
    const auto hasSameName = [&](const GenericAxis& other) { return other.name == axis->name; };
    if (std::any_of(std::next(axis), axes.end(), hasSameName)) throw krPostException(5122);
  }
  bool translations[3] = {}, rotations[3] = {};
  for (const GenericAxis& axis : axes) {
    // Such an order fits neither array, so it is skipped before it could index past the end.
    if (axis.order < 0 || axis.order > 2) continue;
    bool& isFound = (axis.type == GenericAxis::Type::Rotation ? rotations : translations)[axis.order];
    if (isFound) throw krPostException(5036);
    isFound = true;
  }
  if (!translations[0] || !translations[1] || !translations[2]) throw krPostException(5037);
  // Rotations with orders 0 and 2 leave a gap at 1 and raise 5066, as does order 1 alone.
  if ((rotations[1] && !rotations[0]) || (rotations[2] && !rotations[1])) throw krPostException(5066);
}
