/*
 * Copies lists of infill patterns object by object, and reads workpieces through one filter that
 * makes an entry without meshes look absent.
 */
#include "shapedepot/krgroupgeos.h"

#include <algorithm>

// Null entries stay null in their place, so indexes match those of the source.
krAdditiveGeos::Patterns krAdditiveGeos::Copy(const Patterns& patterns) {
  Patterns copies;
  copies.reserve(patterns.size());
  for (const auto& pattern : patterns)
    copies.push_back(pattern ? misc::MakeAutoPointer<krAdditiveMeshInfillPattern>(*pattern) : nullptr);
  return copies;
}

krRole<krMeshArray> krAdditiveGeos::GetWorkpiece(size_t index) const {
  const krRole<krMeshArray>& workpiece = workpieces_.Get(index);
  return workpiece && workpiece->Size() > 0 ? workpiece : krRole<krMeshArray>();
}

std::vector<krRole<krMeshArray>> krAdditiveGeos::GetWorkpieces() const {
  std::vector<krRole<krMeshArray>> workpieces;
  // Goes through GetWorkpiece, so an entry without meshes keeps its index as an empty pointer.
  for (size_t i = 0; i < workpieces_.Size(); ++i) workpieces.push_back(GetWorkpiece(i));
  return workpieces;
}

bool krAdditiveGeos::AreWorkpiecesPresent() const {
  const auto workpieces = GetWorkpieces();
  return std::any_of(workpieces.begin(), workpieces.end(),
                     [](const auto& workpiece) { return workpiece.IsSet(); });
}
