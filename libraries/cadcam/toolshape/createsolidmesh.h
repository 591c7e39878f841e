// The mesh of one part of a tool.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/toolparts/krsoliddefinition.h"

namespace cadcam {

// A copy for a tool that is measured in these units.
misc::krAutoPointer<krSolidDefinition> CloneInUnits(const krSolidDefinition& solid,
                                                    measures::krUnitsFactory::Units units);

// In the solid's own frame and units. The offset makes the solid smaller, but not one that is given as a
// mesh. Wires have a round end, and infinite ones reach 10,000 to both sides. The solids of turning tools
// raise.
krTMesh<double> CreateSolidMesh(const krSolidDefinition& solid, double offset, double tolerance);

}  // namespace cadcam
