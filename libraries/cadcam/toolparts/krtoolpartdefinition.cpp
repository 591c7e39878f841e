/*
 * Turns a diameter and height, or a list of points, into arbor and holder definitions. The four
 * public functions end in CreateFromPoints, which joins the points into a polyline, makes a solid
 * of revolution from it and hands that to the part. The part keeps a clone, so the temporary solid
 * may go.
 */
#include "cadcam/toolparts/krtoolpartdefinition.h"

#include "cadcam/toolparts/krrevolvedsoliddefinition.h"

namespace cadcam {

namespace {

using Units = measures::krUnitsFactory::Units;

template <class Part>
Part CreateFromPoints(const std::vector<krTPoint2d<double>>& points, Units units) {
  return Part(krRevolvedSolidDefinition(kr2dPolyLine<double>(points), units));
}

template <class Part>
Part CreateCylindrical(double diameter, double height, Units units) {
  constexpr double kNothing = 1e-6;
  if (std::abs(diameter) <= kNothing || std::abs(height) <= kNothing)
    return CreateFromPoints<Part>({}, units);
  // Diameter 10 and height 20 give the points (5, 0) and (5, 20): the side alone, without end
  // faces.
  return CreateFromPoints<Part>({{diameter / 2, 0}, {diameter / 2, height}}, units);
}

}  // namespace

krToolPartDefinition::krToolPartDefinition(Units units)
    : krMeasurable(units), solid_(misc::MakeAutoPointer<krRevolvedSolidDefinition>(units)) {}

krToolPartDefinition& krToolPartDefinition::operator=(const krToolPartDefinition& other) {
  // Cloning comes first, so a clone that fails leaves this part as it was, and assigning a part to
  // itself works.
  auto solid = other.solid_->Clone();
  krMeasurable::operator=(other);
  solid_ = std::move(solid);
  return *this;
}

krArborDefinition CreateCylindricalArbor(double diameter, double height, Units units) {
  return CreateCylindrical<krArborDefinition>(diameter, height, units);
}
krHolderDefinition CreateCylindricalHolder(double diameter, double height, Units units) {
  return CreateCylindrical<krHolderDefinition>(diameter, height, units);
}
krArborDefinition CreateArborFromPoints(const std::vector<krTPoint2d<double>>& points, Units units) {
  return CreateFromPoints<krArborDefinition>(points, units);
}
krHolderDefinition CreateHolderFromPoints(const std::vector<krTPoint2d<double>>& points, Units units) {
  return CreateFromPoints<krHolderDefinition>(points, units);
}

}  // namespace cadcam
