// The bodies of a turn-mill job: what shall be left, and the material that it is cut from.
#pragma once

#include <vector>

#include "engine/job/kr5axgeoset.h"
#include "mathdef/krboundingbox.h"
#include "toolpathstrategies/turnmill/turnmillsettings.h"

using TurnMillMeshes = std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>;

// What the part and the stock of a job are made from. Empty pointers and lists where it has nothing.
const kr5axCurves& GetPartProfile(const kr5axGeoSet& geometry);
const kr5axMeshes& GetStockMeshes(const kr5axGeoSet& geometry);
const kr5axCurves& GetStockProfile(const kr5axGeoSet& geometry);
// Raises when there is nothing for the kind of part or stock that the job has.
void RequireTurnMillGeometry(const kr5axParams& params, const kr5axGeoSet& geometry);

// The job's wall surfaces, or its profile turned about the axis. Raises for a profile that encloses nothing.
TurnMillMeshes CreatePartGeometry(const TurnMillSettings& settings, const kr5axGeoSet& geometry);

// At least one mesh, by the stock type of the settings: the given meshes, the curves turned about the axis,
// or the cylinder around the part. Raises for other types and for what is missing.
TurnMillMeshes CreateStockGeometry(const TurnMillSettings& settings, const TurnMillMeshes& stock,
                                   const TurnMillMeshes& part, const std::vector<kr5axCurve>& stockProfile);

// U in x, from the base point of the axis, and V in y, from 0. Empty for meshes without points.
cadcam::kr2dBoundingBox<double> GetAxialRadialBoundingBox(const TurnMillMeshes& meshes,
                                                          const TurnMillSettings& settings);
