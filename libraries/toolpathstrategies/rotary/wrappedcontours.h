// The cuts of a layer as contours of the engine.
//
// Until the cuts are linked, positions are (angle about the axis, position along it, radius), and so are the
// points along the tool's axis.
#pragma once

#include "engine/cuts/tpcuts.h"
#include "mathdef/krtcylcoordspace.h"
#include "toolpathstrategies/rotary/conelayerdefinition.h"
#include "toolpathstrategies/rotary/createcutsforradius.h"

namespace rotary {

using CylinderSpace = cadcam::krTCylCoordSpace<double>;

// Appends helices, and then each cut between its leads. Steps are small enough for the cut tolerance and for
// the job's limits. Pockets have group tags of their own and regions sequence tags. Cuts whose first point
// has the marker start in the material.
void AddContours(const kr::Rotary::CreateCutsForRadiusResult& cuts, const krRotaryConfig& config,
                 double distance, slice& target);

// The point in the job's coordinates.
CIntersectionPoint ConvertPointToCartesian(const CIntersectionPoint& point, const CylinderSpace& space);
// All that the linker has not converted already.
void ConvertCutsToCartesian(TPCuts& cuts, const CylinderSpace& space);

}  // namespace rotary
