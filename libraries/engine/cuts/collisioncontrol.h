// Checks finished cuts against the surfaces that a job's collision control names.
#pragma once

#include "collision/checking/krcollopparams.h"
#include "engine/cuts/tpcuts.h"
#include "misc/krupdatehandlerexecutant.h"

class C5AxisTool;
class kr5axParams;
class krCollCtrlParams;
struct kr5axGeoSet;

// The clearances that the job keeps around the parts of the tool. Which parts are checked is left open.
KR_EXPORT cc::krCollOpPartsParams GetToolClearances(const krCollCtrlParams& control);

// Raises krTpengineEx where the job wants collisions to be avoided, or drive surfaces to be checked: nothing
// here does that.
void RequireReportsOnly(const krCollCtrlParams& control);

// Marks the points at which the tool comes nearer than its clearances and the stock to leave. Raises what
// RequireReportsOnly does.
void MarkCollisions(TPCuts& cuts, const kr5axParams& params, const C5AxisTool& tool,
                    const kr5axGeoSet& geometry,
                    const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress);
