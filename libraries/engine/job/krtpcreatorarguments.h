// All that a strategy gets for one calculation. What it refers to outlives the calculation.
#pragma once

#include "misc/krautopointer.h"

class kr5axParams;
class krOnTheFly5axData;
class krOnTheFly5axDataHandler;
struct kr5axDataProxy;
struct kr5axDetailedCollInfo;
struct kr5axGeoSet;
struct krCachingIOData;
namespace cadcam {
class krTool;
class krToolPath;
}  // namespace cadcam
namespace interact {
class krUpdateHandlerInterface;
class krUpdateHandlerManager;
}  // namespace interact
namespace motrex {
class krEngine;
}
namespace rigkit {
class krRigkitMachDef;
}

struct krTPCreatorArguments {
  const misc::krAutoPointer<cadcam::krTool>& tool;  // empty in jobs that need none
  const kr5axParams& params;
  interact::krUpdateHandlerInterface& updateHandler;
  krOnTheFly5axDataHandler& onTheFlyDataHandler;
  krOnTheFly5axData& onTheFlyData;
  const kr5axGeoSet& geoSet;
  kr5axDataProxy& dataProxy;
  kr5axDetailedCollInfo& detailedCollInfo;
  krCachingIOData& cachingIOData;
  // Both are empty in jobs without a machine.
  const misc::krAutoPointer<rigkit::krRigkitMachDef>& machineDefinition;
  const misc::krAutoPointer<motrex::krEngine>& simulationEngine;

  // krtpengineIf::Calculate sets these for the strategy.
  misc::krAutoPointer<interact::krUpdateHandlerManager> updateHandlerManager = {};  // of updateHandler
  cadcam::krToolPath* toolPath = nullptr;                                           // to be filled
};
