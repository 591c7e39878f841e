// One part of a tool: its kind and its solid.
#pragma once

#include "cadcam/toolparts/krsoliddefinition.h"
#include "cadcam/toolparts/krtool.h"

namespace cadcam {

class krCuttingPartDefinition;
class krNonCuttingPartDefinition;

// Every part has a solid of its own: copies clone it.
class KR_EXPORT krToolPartDefinition : public measures::krMeasurable {
 public:
  using Units = measures::krUnitsFactory::Units;

  krToolPartDefinition(const krToolPartDefinition& other)
      : krMeasurable(other), solid_(other.solid_->Clone()) {}
  krToolPartDefinition& operator=(const krToolPartDefinition& other);

  virtual krToolPart GetKind() const = 0;
  virtual misc::krAutoPointer<krToolPartDefinition> ClonePart() const = 0;
  const krSolidDefinition& GetSolidDefinition() const { return *solid_; }
  void Scale(Units units, const double& factor) override { solid_->ChangeUnits(units, factor == 1.0); }

 protected:
  // An empty solid of revolution.
  explicit krToolPartDefinition(Units units);
  // A clone of the solid.
  explicit krToolPartDefinition(const krSolidDefinition& solid)
      : krMeasurable(solid.GetUnits()), solid_(solid.Clone()) {}

 private:
  misc::krAutoPointer<krSolidDefinition> solid_;
};

namespace detail_ {

template <class Part, krToolPart kKind>
class ToolPartOf : public krToolPartDefinition {
 public:
  explicit ToolPartOf(Units units) : krToolPartDefinition(units) {}
  explicit ToolPartOf(const krSolidDefinition& solid) : krToolPartDefinition(solid) {}
  krToolPart GetKind() const override { return kKind; }
  misc::krAutoPointer<krToolPartDefinition> ClonePart() const override {
    return misc::MakeAutoPointer<Part>(static_cast<const Part&>(*this));
  }
};

}  // namespace detail_

class KR_EXPORT krHolderDefinition : public detail_::ToolPartOf<krHolderDefinition, HolderPart> {
  using ToolPartOf::ToolPartOf;
};
class KR_EXPORT krArborDefinition : public detail_::ToolPartOf<krArborDefinition, ArborPart> {
  using ToolPartOf::ToolPartOf;
};
class KR_EXPORT krNonCuttingPartDefinition
    : public detail_::ToolPartOf<krNonCuttingPartDefinition, NonCuttingPart> {
  using ToolPartOf::ToolPartOf;
};
class KR_EXPORT krCuttingPartDefinition : public detail_::ToolPartOf<krCuttingPartDefinition, CuttingPart> {
  using ToolPartOf::ToolPartOf;
};

// Parts of revolution from a few numbers. The profile is the outer line of the cylinder; it is empty when
// diameter or height is at most 1e-6.
KR_EXPORT krArborDefinition CreateCylindricalArbor(double diameter, double height,
                                                   measures::krUnitsFactory::Units units);
KR_EXPORT krHolderDefinition CreateCylindricalHolder(double diameter, double height,
                                                     measures::krUnitsFactory::Units units);
// The profile's points are (radius, height).
KR_EXPORT krArborDefinition CreateArborFromPoints(const std::vector<krTPoint2d<double>>& points,
                                                  measures::krUnitsFactory::Units units);
KR_EXPORT krHolderDefinition CreateHolderFromPoints(const std::vector<krTPoint2d<double>>& points,
                                                    measures::krUnitsFactory::Units units);

}  // namespace cadcam
