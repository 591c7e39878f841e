/*
 * Gives the outline of a tool by its type: revolved tools through their approximation, unshrunk,
 * and finite wires by way of an end mill of the same size. Some types yield an empty pointer
 * instead, and the rest raise.
 */
#include "cadcam/toolshape/krtoolprofilecontourextractor.h"

#include "cadcam/toolparts/krgenericextrudedtool.h"
#include "cadcam/tools/krgenerictool.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/krsawingtool.h"
#include "cadcam/tools/krwiretool.h"
#include "cadcam/toolshape/krrevolvedtoolapproximation.h"

namespace cadcam::krToolProfileContourExtractor {

misc::krAutoPointer<kr2dContour<double>> GetContour(const krTool& tool, int parts) {
  if (const auto* revolved = dynamic_cast<const krRevolvedTool*>(&tool)) {
    return misc::MakeAutoPointer<kr2dContour<double>>(
        krRevolvedToolApproximation(*revolved).GetNormalizedProfile(parts));
  }
  if (const auto* wire = dynamic_cast<const krWireTool*>(&tool)) {
    if (wire->IsInfinite()) return {};
    const auto units = wire->GetUnits();
    // Both lengths are the wire's, so the flutes reach to the top and the whole wire is the
    // cutting part; holder and arbor get nothing but their units.
    return GetContour(krEndMill({units, wire->GetWireDiameter(), wire->GetWireLength(), wire->GetWireLength(),
                                 krHolderDefinition(units), krArborDefinition(units)}),
                      parts);
  }
  const auto is = [&]<class Tool>() { return dynamic_cast<const Tool*>(&tool) != nullptr; };
  if (is.operator()<krGenericTool>() || is.operator()<krSawingTool>() ||
      is.operator()<krGenericExtrudedTool>()) {
    return {};
  }
  throw misc::krException(0, L"krToolProfileContourExtractor: not implemented yet");
}

}  // namespace cadcam::krToolProfileContourExtractor
