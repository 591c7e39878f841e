// Where files of earlier versions hold geometry in another way.
#pragma once

#include "shapedepot/krgeosetint.h"

class kr5axParams;
class krBinInput;

// What all files begin with, from one before version 563. The parameters are those of the job.
void ReadOldFirstRoles(krBinInput& file, const kr5axParams& params, krGeoSetInt& geos);

// Gives a mesh to each surface that has none. Before version 21 files had no meshes.
krSurfArray MeshOldSurfaces(const krSurfArray& surfaces, const kr5axParams& params);
