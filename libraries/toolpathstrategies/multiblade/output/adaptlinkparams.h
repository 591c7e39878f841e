// Prepares a job's links for impellers: the tool travels round the part's axis, on a cylinder or a sphere.
#pragma once

#include "engine/cuts/tpcuts.h"
#include "engine/job/kr5axgeoset.h"
#include "mathdef/krtcylcoordspace.h"
#include "params/kr5axparams.h"

namespace RotConfSpace {

struct krClearanceDimensions {
  double cylinderRadius = 0;
  double sphereRadius = 0;
  cadcam::krTPoint3d<double> sphereCenter;
};

// Round the meshes and the cuts. The sphere is the one to which the tool retracts on the shortest ways.
krClearanceDimensions DetectClearanceDimensions(
    const cadcam::krTCylCoordSpace<double>& space,
    const std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>& meshes, const TPCuts& cuts,
    double safetyMargin);

// The check surfaces that the job uses.
std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>> GetClampMeshes(const kr5axImpellerGeos& geometry,
                                                                         const kr5axParams& params);

// All that the tool must not touch: the wheel and its clamps.
std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>> GetImpellerMeshes(const kr5axImpellerGeos& geometry,
                                                                            const kr5axParams& params);

// A plane raises: the tool travels round the part.
void CheckClearanceType(const kr5axParams& params);

// What is no sphere becomes a cylinder.
void AdaptLinkParams(kr5axParams& params, const cadcam::krTCylCoordSpace<double>& space,
                     const kr5axImpellerGeos& geometry, const TPCuts& cuts, double toolDiameter);

}  // namespace RotConfSpace
