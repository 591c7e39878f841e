// Meshes of turned parts, made round again: files have flat triangles where the part has arcs.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "toolpathstrategies/rotary/conelayerdefinition.h"

namespace rotary {

// The triangles that reach outside the cone, with all points of the mesh.
cadcam::krTMesh<double> SelectTrianglesOutsideCone(const cadcam::krTMesh<double>& mesh,
                                                   const cadcam::krTCylCoordSpace<double>& space,
                                                   const kr::Rotary::ConeLayerDefinition::Cone& cone);

struct SubdivideSettings {
  cadcam::krTPoint3d<double> axisStart, axisVector;  // from end to end
  double radius;  // triangles with a corner nearer than this to the axis are refined
  double minimumTolerance, maximumDeviation;
};
// Splits edges whose middle lies farther from the arc between their ends than the tolerance, and puts the new
// points on the arc. Edges that deviate by the maximum or more are meant to be straight, and stay. Triangles
// around the axis stay as well. Faces across the axis count less the more they lie across it.
cadcam::krTMesh<double> SubdivideCylindricalSurface(const cadcam::krTMesh<double>& mesh,
                                                    const SubdivideSettings& settings);

}  // namespace rotary
