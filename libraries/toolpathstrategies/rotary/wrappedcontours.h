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

// How far a straight move may leave the arc that it stands for. Tools stand a little lower than where their
// layer was checked, and that and the facets of the part take the rest of the cut tolerance.
constexpr double GetChordTolerance(double cutTolerance) {
  return 0.9 * cutTolerance;
}

// The point in the job's coordinates.
CIntersectionPoint ConvertPointToCartesian(const CIntersectionPoint& point, const CylinderSpace& space);
// All that the linker has not converted already.
void ConvertCutsToCartesian(TPCuts& cuts, const CylinderSpace& space);

}  // namespace rotary
