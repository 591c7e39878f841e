// The stack of parts that a generic revolved tool consists of.
#pragma once

#include <vector>

#include "cadcam/toolparts/krtoolpartdefinition.h"

namespace cadcam {

class KR_EXPORT krToolPartsContainer {
 public:
  using Part = misc::krAutoPointer<krToolPartDefinition>;
  using Box = kr3dBoundingBox<double>;

  struct PlacedPart {
    Part part;
    double z;  // where the part's own frame stands in the stack
  };

  krToolPartsContainer() = default;
  // The parts from the bottom up; they are shared with the caller. Cutting and non-cutting parts must be
  // solids of revolution with a valid profile.
  explicit krToolPartsContainer(const std::vector<Part>& parts);
  // A copy has parts of its own.
  krToolPartsContainer(const krToolPartsContainer& other);
  krToolPartsContainer(krToolPartsContainer&&) noexcept = default;
  krToolPartsContainer& operator=(krToolPartsContainer other) noexcept {
    parts_.swap(other.parts_);
    return *this;
  }

  const std::vector<Part>& GetParts() const { return parts_; }
  // The parts become copies: others who hold them keep them as they are.
  void ChangeUnits(measures::krUnitsFactory::Units units, bool keepValues);

  // The parts of the chosen kinds, themselves, with their places.
  std::vector<PlacedPart> GetPartDefinitions(int kinds) const;

  struct Measures {
    double minZ = 0;
    double maxCuttingDiameter = 0;
    Box cutting{}, nonCutting{}, arbors{}, holders{};
  };
  // Cutting parts that are no solids of revolution raise.
  Measures Measure() const;

 private:
  std::vector<Part> parts_;
};

}  // namespace cadcam
