// Outlines of the holders of turning tools, in the frame of the insert.
#pragma once

#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/turningtools/krturningsoliddefinition.h"

namespace cadcam::krTurningHolderProfiles {

using PolyLine = kr2dPolyLine<double>;

// For parallelogram, diamond and square inserts: the lengths are those of the sides between the centres of
// the corner arcs, the angle between them is in degrees.
PolyLine ForParallelogram(const krTurningSolidDefinition& holder, double length1, double length2,
                          double angle);
// For inserts that count as round: half their width, and how far they reach from their middle.
PolyLine ForRound(const krTurningSolidDefinition& holder, double halfWidth, double reach);
// The next corner's arc centre, seen from the cutting corner's.
PolyLine ForTriangle(const krTurningSolidDefinition& holder, const krTPoint2d<double>& nextCorner);
// The shift raises the top edge.
PolyLine ForGroove(const krTurningSolidDefinition& holder, double shift);

}  // namespace cadcam::krTurningHolderProfiles
