// What was read from a CAD file becomes surfaces, curves and points of a job.
#pragma once

#include "nurbs/curves/krcurvarrayint.h"
#include "nurbs/opencascade/cadmodel.h"
#include "nurbs/surfaces/krsurfarrayint.h"

struct krCadGeometry {
  krSurfArrayInt& surfaces;
  krCurvArrayInt& curves;
  std::vector<cadcam::krTPoint3d<double>>& points;
};

// Appends everything with all lengths multiplied by the factor, and returns how many faces had to be left
// out; the user is warned of them. Each chain becomes one curve. Lines and arcs in a plane of constant z stay
// with it as its planar geometry, as long as the factor is 1.
KR_EXPORT size_t AddCadModel(const kit::exchange::CadModel& model, double factor,
                             const krCadGeometry& target);

// Inches for files in inches, feet and the like, else metric.
KR_EXPORT measures::krUnitsFactory::Units GetFileUnits(const kit::exchange::CadModel& model);
// What turns the lengths of a file into these units; exactly 1 for a file in inches or mm that keeps them.
KR_EXPORT double GetUnitFactor(const kit::exchange::CadModel& model, measures::krUnitsFactory::Units units);
