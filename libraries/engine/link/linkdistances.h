// What the distances of a job's links must be like.
#pragma once

#include "params/krlinkparams.h"

// Raises for those that would lead a tool into the part or its stock. The clearance is the one that the
// links go by, whatever the job says.
void RequireLinkDistances(const krLinkParams& links, krLinkParams::ClearanceType clearance);
