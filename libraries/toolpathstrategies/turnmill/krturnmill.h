// Plans the cuts of a turn-mill job from the tool centre's top polylines of part and stock.
#pragma once

#include "misc/krupdatehandlerexecutant.h"
#include "platform/tpengine/cuts/tpcuts.h"
#include "toolpathstrategies/turnmill/turnmillsettings.h"
#include "toolpathstrategies/turnmill/turnmilltopprofile.h"

class krTurnMill {
 public:
  explicit krTurnMill(const TurnMillSettings& settings) : settings_(settings) {}

  // Each appends one pass with one slice.
  void WritePolylineCuts(const TurnMillPolylines& polylines, TPCuts& cuts) const;
  // One cut along each segment of the part's profile, with rising U.
  void CreateFinishingCuts(const TurnMillPolylines& part, TPCuts& cuts) const;
  // Takes off the material between stock and part level by level.
  void CreateRoughingCuts(const TurnMillPolylines& part, const TurnMillPolylines& stock,
                          const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress,
                          TPCuts& cuts) const;

 private:
  cadcam::kr2dPolyLine<double> GetFinishingProfile(TurnMillPolylines part) const;

  const TurnMillSettings settings_;
};
