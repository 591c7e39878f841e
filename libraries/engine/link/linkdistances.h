// What the distances of a job's links must be like.
#pragma once

#include "params/krlinkparams.h"

// Raises for those that would lead a tool into the part.
void RequireFeedDistances(const krLinkParams& links);
