// A job for the tests of strategies, with all that a calculation refers to.
#pragma once

#include "engine/job/kr5axdetailedcollinfo.h"
#include "engine/job/kr5axgeoset.h"
#include "engine/job/krcachinginfo.h"
#include "engine/job/kronthefly5axdata.h"
#include "engine/job/kronthefly5axdatahandler.h"
#include "engine/job/krtpengineif.h"
#include "misc/krupdatehandlerinterface.h"
#include "params/kr5axparams.h"

// Owns everything that an engine run refers to, so that a test sets just the fields it is about
// and reads the outcome from `progress` and `collisions` afterwards.
struct krTestCalculation {
  explicit krTestCalculation(measures::krUnitsFactory::Units units = measures::krUnitsFactory::Metric)
      : params(units), onTheFlyData(units) {}

  // Runs the engine with this one strategy to choose from. What one run leaves in the fields is
  // still there at the next, so reports of several runs follow one another.
  cadcam::krToolPath Calculate(const misc::krAutoPointer<TPCreatorFactoryInterface>& strategy) {
    return krtpengineIf::Calculate({tool, params, progress, onTheFlyDataHandler, onTheFlyData, geoSet,
                                    dataProxy, collisions, caching, machine, simulation},
                                   {strategy}, false);
  }

  // Keeps the reports in the order they come, as percentages from 0 to 100.
  struct ProgressLog : interact::krUpdateHandlerGeneric {
    void SetProgress(double percent) override { reports.push_back(percent); }
    std::vector<double> reports;
  };

  misc::krAutoPointer<cadcam::krTool> tool;
  kr5axParams params;
  ProgressLog progress;
  krOnTheFly5axDataHandler onTheFlyDataHandler;
  krOnTheFly5axData onTheFlyData;
  kr5axGeoSet geoSet;
  kr5axDataProxy dataProxy;
  kr5axDetailedCollInfo collisions;
  krCachingInfo caches;
  // Made from `caches`, which has to be declared before it, since members are initialized in the
  // order of their declaration.
  krCachingIOData caching{caches};
  misc::krAutoPointer<rigkit::krRigkitMachDef> machine;
  misc::krAutoPointer<motrex::krEngine> simulation;
};
