// A tool with its holder as collision questions see it: solids of revolution about one axis.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "collision/primitives/krcollprimitive.h"

namespace cc {

// One or more pieces that move together.
using krCollPrimitives = std::span<const krCollPrimitive>;

// Never changes once it is made: operations and threads share it.
class KR_EXPORT krCollTool {
 public:
  // The parts in the order in which they are checked. In a mask of parts, part i has the bit 1 << i.
  enum Part { CuttingPart, Shoulder, Arbor, Holder, Extender, PartCount };

  // Parts that are not checked stay empty. The extender value is the diagonal of the box of all parts but the
  // extender.
  krCollTool(std::array<std::vector<krCollPrimitive>, PartCount> parts, double extenderValue, double radius);

  krCollPrimitives GetPrimitives() const { return primitives_; }
  krCollPrimitives GetPrimitives(Part part) const {
    return GetPrimitives().subspan(first_[part], first_[part + 1] - first_[part]);
  }
  // Whether the infinite extender above the tool is checked.
  bool HasExtender() const { return !GetPrimitives(Extender).empty(); }
  // Whether it nowhere gets narrower: then it also collides after it has moved down along its axis.
  bool WidensUpwards() const;
  double GetExtenderValue() const { return extenderValue_; }
  // Half the tool's diameter; 0 for tools that are neither revolved nor wires.
  double GetRadius() const { return radius_; }

 private:
  std::vector<krCollPrimitive> primitives_;
  std::array<size_t, PartCount + 1> first_{};
  double extenderValue_, radius_;
};

}  // namespace cc
