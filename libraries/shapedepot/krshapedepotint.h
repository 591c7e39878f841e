// All that a job holds, behind the facade krShapeDepot.
#pragma once

#include "engine/job/kr5axgeoset.h"
#include "engine/job/krtpengineif.h"
#include "shapedepot/krshapedepot.h"
#include "toolpathstrategies/multiblade/output/tpcreatormultiblade.h"
#include "toolpathstrategies/rotary/tpcreatorrotary.h"
#include "toolpathstrategies/turnmill/tpcreatorturnmill.h"

// What a copy of a job simply copies.
struct krShapeDepotValues {
  explicit krShapeDepotValues(krShapeDepot::Units units)
      : params(units), uiParams(units), onTheFlyData(units) {}

  kr5axParams params;  // their units are the job's
  kr5axUIParams uiParams;
  bool isUIParamsSerialized = false;
  krGeoSetInt geoSet;
  misc::krAutoPointer<cadcam::krTool> tool;
  misc::krAutoPointer<rigkit::krRigkitMachDef> machineDefinition;
  misc::krAutoPointer<motrex::krEngine> simulationEngine;
  // Both from the machine's file, or neither.
  void SetMachineDefinition(const misc::krstring& path, bool ownFolderOnly = false);

  interact::krUpdateHandlerInterface* updateHandler = nullptr;     // the host's
  krOnTheFly5axDataHandler* userOnTheFly5axDataHandler = nullptr;  // the host's
  krOnTheFly5axDataHandler defaultOnTheFly5axDataHandler;
  bool fpeFlag = false;
  // In the order in which they are asked.
  krtpengineIf::Factories strategies{GetTPCreatorFactoryRotary(), GetTPCreatorFactoryTurnMill(),
                                     GetTPCreatorFactoryMultiblade()};

  krOnTheFly5axData onTheFlyData;
  krCachingInfo cachingInfoOut, cachingInfoIn;
  bool withCachingInfo = false;      // whether job files hold them
  bool isCachingInfoOpened = false;  // from a job file: its cache files may be gone
  krShapeDepot::krCalculatedToolpathHostInfo toolPathHostInfo;
  uint64_t calcTimeMs = 0, cpuFreq = 0;
  // Of this library, and of the one that made the toolpath.
  misc::krstring versionInfo, calculatedVersionInfo;
  misc::krstring jobText1, jobText3;  // only job files use them
};

struct krShapeDepotInt : krShapeDepotValues {
  explicit krShapeDepotInt(krShapeDepot::Units units);
  krShapeDepotInt(const krShapeDepotInt& other);
  krShapeDepotInt& operator=(const krShapeDepotInt&) = delete;

  // The calculation, its checks alone, and the list of what they find.
  const cadcam::krToolPath& CalcToolPath(krShapeDepot::krCollisionsReport& report, bool keepDataProxy);
  void Validate() const;
  std::vector<misc::krException> BatchValidation() const;

  // Becomes a job that was read from a file into a job with the values of this one. Never fails.
  void TakeOver(krShapeDepotInt& read);

  // The geometry for the engine, which may change it. Raises 2000 for geometry that it can't read.
  kr5axGeoSet Get5axGeoSet() const;
  // A copy of the parameters, moved from their working coordinate system into that of the geometry.
  kr5axParams AdjustParamsForCoordinateSystem() const;

  // Never empty. Its content is replaced, not the object: hosts keep references to it.
  misc::krAutoPointer<cadcam::krToolPath> toolPath;
  misc::krAutoPointer<cadcam::krToolPath> originalToolPath;
  misc::krAutoPointer<krShapeDepot::krOrthoList> originalTPOrthoList;
  misc::krAutoPointer<kr5axDataProxy> dataProxy;
  std::vector<misc::krBILostData> lostData;  // of the last file
  // Copies start without these.
  misc::krstring systemInfo, hardwareInfo;

 private:
  bool IsToolMissing() const;
  void RunStrategy(kr5axDetailedCollInfo& collisions);
};

// Adds what is likely to have made a calculation fail and returns whether there is anything.
bool GetPossibleFailureReasons(const kr5axParams& params, const krGeoSetInt& geoSet,
                               std::vector<misc::krstring>& reasons);
