// The shape of one tool part in the part's own frame: the tool axis is z.
#pragma once

#include "mathdef/krboundingbox.h"
#include "mathdef/krunits.h"
#include "misc/krautopointer.h"

namespace cadcam {

template <class T>
class kr2dContour;

class krContourTurningSolidDefinition;
class krExtrudedSolidDefinition;
class krMeshSolidDefinition;
class krRevolvedSolidDefinition;
class krTurningSolidDefinition;
class krWireSolidDefinition;

class KR_EXPORT krSolidDefinitionVisitorGetter {
 public:
  virtual ~krSolidDefinitionVisitorGetter() = default;
  virtual void Visit(const krWireSolidDefinition& solid) = 0;
  virtual void Visit(const krContourTurningSolidDefinition&) {}
  virtual void Visit(const krTurningSolidDefinition& solid) = 0;
  virtual void Visit(const krMeshSolidDefinition& solid) = 0;
  virtual void Visit(const krExtrudedSolidDefinition& solid) = 0;
  virtual void Visit(const krRevolvedSolidDefinition& solid) = 0;
};

class KR_EXPORT krSolidDefinition : public measures::krMeasurable {
 public:
  using Box = kr3dBoundingBox<double>;
  using Units = measures::krUnitsFactory::Units;
  using krMeasurable::krMeasurable;

  // Empty for an empty solid.
  virtual Box GetBoundingBox() const = 0;
  virtual void AcceptVisitor(krSolidDefinitionVisitorGetter& visitor) const = 0;
  virtual misc::krAutoPointer<krSolidDefinition> Clone() const = 0;
  // The extent along the axis; 0 for an empty solid.
  virtual double GetHeight() const;
  // The side view: x and z.
  virtual kr2dBoundingBox<double> Get2dBoundingBox() const;
};

// The solid as the kind that the caller needs. Other kinds raise the code that stands for them: wire 2173,
// contour turning 3414, turning 2030, mesh 2172, extruded 2171, revolved 2170.
template <class Solid>
const Solid& ExtractSolid(const krSolidDefinition& solid);

// Raises for an outline with a coordinate that isn't finite or exceeds a kilometre (in inches, as many): what
// follows would take forever or run out of memory.
void RequireUsableOutline(const kr2dContour<double>& outline);

// Says which kind stands where a revolved solid must be: raises code 0 for all others.
KR_EXPORT const krRevolvedSolidDefinition& CastToRevolvedSolid(const krSolidDefinition& solid);

namespace detail_ {
[[noreturn]] KR_EXPORT void ThrowUnexpectedSolid(const krSolidDefinition& solid);
}

template <class Solid>
const Solid& ExtractSolid(const krSolidDefinition& solid) {
  const auto* found = dynamic_cast<const Solid*>(&solid);
  if (!found) detail_::ThrowUnexpectedSolid(solid);
  return *found;
}

}  // namespace cadcam
