// Meshes of turned parts, made round again: files have flat triangles where the part has arcs.
#pragma once

#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "toolpathstrategies/rotary/conelayerdefinition.h"

namespace rotary {

// For each triangle the widest cone with this angle that it touches, by its radius at height 0.
std::vector<double> GetReaches(const cadcam::krTMesh<double>& mesh,
                               const cadcam::krTCylCoordSpace<double>& space, double coneAngle);
// The triangles that reach farther, with all points of the mesh.
cadcam::krTMesh<double> SelectReaching(const cadcam::krTMesh<double>& mesh,
                                       const std::vector<double>& reaches, double radius);

struct SubdivideSettings {
  cadcam::krTPoint3d<double> axisStart, axisVector;  // from end to end
  double radius;  // triangles with a corner nearer than this to the axis are refined
  double minimumTolerance, maximumDeviation;
};
// Splits edges whose middle lies farther from the arc between their ends than the tolerance, and puts the new
// points on the arc. Edges that deviate by the maximum or more are meant to be straight, and stay. Triangles
// around the axis and flat faces stay as well. Faces across the axis count less the more they lie across it.
KR_EXPORT cadcam::krTMesh<double> SubdivideCylindricalSurface(const cadcam::krTMesh<double>& mesh,
                                                              const SubdivideSettings& settings);

}  // namespace rotary
