// Plans the cuts of a turn-mill job.
#pragma once

#include "engine/cuts/tpcuts.h"
#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/turnmill/krturnmillslicecreator.h"
#include "toolpathstrategies/turnmill/turnmillgeometry.h"
#include "toolpathstrategies/turnmill/turnmilltopprofile.h"

class krTurnMill {
 public:
  using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

  explicit krTurnMill(const TurnMillSettings& settings) : settings_(settings) {}

  // How the tool fits the cuts, if they rough.
  struct Fit {
    double thickestLayer = 0;  // of those with cuts; what stands outside a radial limit doesn't count
    RotConfSpace::krMissingLength missing{};
  };
  // What the settings ask for: roughing or finishing cuts, or only the outline that they would start from.
  Fit CalculateCuts(const TurnMillMeshes& part, const TurnMillMeshes& stock, const Progress& progress,
                    TPCuts& cuts) const;

  // The steps of it. Each appends one pass with one slice. The polylines of part and stock tell where the
  // tool touches them.
  void WritePolylineCuts(const TurnMillPolylines& polylines, TPCuts& cuts) const;
  // One cut along each segment of the part's profile, with rising U.
  void CreateFinishingCuts(const TurnMillPolylines& part, TPCuts& cuts) const;
  // Takes off the material between stock and part level by level. Returns how thick the thickest layer is.
  double CreateRoughingCuts(const TurnMillPolylines& part, const TurnMillPolylines& stock,
                            const Progress& progress, TPCuts& cuts) const;

 private:
  RotConfSpace::krMissingLength FindMissingLength(const TurnMillSplitTool& tool,
                                                  const TurnMillPolylines& part,
                                                  const TurnMillPolylines& stock) const;
  cadcam::kr2dPolyLine<double> GetFinishingProfile(TurnMillPolylines part) const;

  const TurnMillSettings settings_;
};
