// The mills of random jobs, with plain holders.
#pragma once

#include <cmath>

#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krmills.h"

namespace trials {

// The corner's radius makes a ball of it where it is half the diameter.
struct Mill {
  double radius, corner, taper;  // in degrees
  double flute, shank, holderRadius, holderLength;
  double profile = 0;  // the radius of a barrel's side; its corner is a ball
  double flank = 0;    // how steep that side still is where the flutes of a conical barrel end, in radians
  double neck = 0;     // the diameter of a shank thinner than the flutes
  // Of the side's arc, which is widest so high.
  double GetArcRadius() const { return radius + profile * (1 - std::cos(flank)); }
  double GetWidest() const {
    const double beyond = profile - GetArcRadius();
    return corner + std::sqrt((profile - corner) * (profile - corner) - beyond * beyond);
  }
  bool IsBall() const { return corner >= radius; }
};

// So many times as large.
inline misc::krAutoPointer<cadcam::krTool> MakeTool(const Mill& mill, measures::krUnitsFactory::Units units,
                                                    double size = 1) {
  const double holder = 2 * mill.holderRadius * size, half = mill.holderLength / 2 * size;
  cadcam::krTypedRevolvedTool::Dimensions dimensions{
      .units = units,
      .diameter = 2 * mill.radius * size,
      .fluteLength = mill.flute * size,
      .shoulderLength = mill.shank * size,
      .holder = cadcam::CreateCylindricalHolder(holder, half, units),
      .arbor = cadcam::CreateCylindricalArbor(holder, half, units)};
  if (mill.neck > 0) dimensions.shoulder.emplace(mill.neck * size, dimensions.fluteLength, units);
  if (mill.profile > 0) {
    using Barrel = cadcam::krBarrelAdvancedMill;
    return misc::MakeAutoPointer<Barrel>(
        dimensions,
        Barrel::Shape{
            .profileRadius = mill.profile * size,
            .cornerRadius = mill.corner * size,
            .fluteHeight = {Barrel::FluteHeightDefinition::FluteLength, dimensions.fluteLength, units},
            .axialPosition = {Barrel::AxialPositionDefinition::AxialDistance, mill.GetWidest() * size, units},
            .radialPosition = {Barrel::RadialPositionDefinition::MaximumDiameter,
                               2 * mill.GetArcRadius() * size, units}});
  }
  if (mill.taper > 0)
    return misc::MakeAutoPointer<cadcam::krTaperMill>(
        dimensions, cadcam::krTaperedTool::Taper{.angle = mill.taper, .cornerRadius = mill.corner * size});
  if (mill.IsBall()) return misc::MakeAutoPointer<cadcam::krSpherMill>(dimensions);
  if (mill.corner > 0) return misc::MakeAutoPointer<cadcam::krBullMill>(dimensions, mill.corner * size);
  return misc::MakeAutoPointer<cadcam::krEndMill>(dimensions);
}

}  // namespace trials
