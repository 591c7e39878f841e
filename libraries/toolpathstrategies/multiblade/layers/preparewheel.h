// Finds the wheel of an impeller job, and makes its surfaces ready for collision checks.
#pragma once

#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"
#include "toolpathstrategies/multiblade/layers/krimpellertask.h"

namespace RotConfSpace {

// Raises without blades or without a hub.
void RequireWheelSurfaces(const kr5axImpellerGeos& surfaces);

// Raises where parameters that the job's pattern uses make no sense, too.
krWheel PrepareWheel(const krImpellerTask& task,
                     const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress);

// Of a wheel whose size is known.
int CountWholeSectors(const krWheel& wheel);

}  // namespace RotConfSpace
