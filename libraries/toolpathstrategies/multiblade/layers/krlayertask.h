// What is asked of one layer of an impeller job. Never changes once it is made, but for what layers learn of
// each other.
//
// All steps read it here: what the layers of a job share, what this one is to be, and the ball that stands
// for the tool. A value that is added to one of these is at hand in every step.
#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "misc/krupdatehandlerexecutant.h"
#include "params/krimpellercutparams.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krimpellertrimandextendparams.h"
#include "toolpathstrategies/multiblade/cuts/krcontourcreator.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayerinfo.h"
#include "toolpathstrategies/multiblade/finishing/krbladepointdistributiondata.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayerprogression.h"
#include "toolpathstrategies/multiblade/layers/krimpellertask.h"
#include "toolpathstrategies/multiblade/layers/krlayerprogress.h"
#include "toolpathstrategies/multiblade/tilting/krrecentmaps.h"
#include "toolpathstrategies/multiblade/tilting/krtiltcache.h"

class krOnTheFly5axData;

namespace RotConfSpace {

class krLayerTask {
 public:
  // What all layers of a job share.
  struct Shared {
    const krImpellerTask& job;
    const krWheel& wheel;
    const krImpellerLayerProgression& progression;
    krLayerProgress& progress;
    krOnTheFly5axData& onTheFlyData;
    misc::krAutoPointer<krTiltCache> tiltCache{};  // may be missing
    std::shared_ptr<krRecentMaps> recentMaps = std::make_shared<krRecentMaps>();
    // Which places of the blades have positions: the first layer tells, and those of the others lie above.
    std::vector<krBladePointDistributionData> positions{};
  };

  krLayerTask(Shared& shared, const krImpellerLayerInfo& info);
  krLayerTask(const krLayerTask&) = delete;  // what works on it refers to it

  const kr5axParams& GetParams() const { return shared.job.params; }
  // Surfaces and tolerance as they are for this layer.
  const krWheel& GetWheel() const { return info.wheel ? *info.wheel : shared.wheel; }
  double GetCalcTol() const;
  const misc::krAutoPointer<cadcam::krTool>& GetTool() const { return shared.job.tool.GetTool(); }
  measures::krUnitsFactory::Units GetUnits() const;

  double GetToolRadius() const { return ball.GetRadius(); }  // the ball's
  // The range of t where the wheel's layers meet blades; for the first layer the length of its profile.
  double GetSize() const;
  // The distance of a ball from the blades.
  double GetBladeOffset() const;
  // That of its centre, but for what the layer adds to keep clear of them between its points.
  double GetCenterOffset() const { return GetToolRadius() + GetBladeOffset() - info.extraBladeOffset; }
  std::optional<std::pair<double, double>> GetAxisLimit() const;  // in radians

  using Surfaces = std::vector<krWheel::Surface>;
  // What tools keep off, see krWheel.
  Surfaces GetSurfaces(std::initializer_list<krWheel::SurfaceKind> kinds) const;
  Surfaces GetAllSurfaces() const;
  // What the ball touches beside the hub. Where the whole tool is checked, fillets belong to the hub.
  Surfaces GetFlanks() const;
  // What is in the way besides the wheel.
  Surfaces GetClamps() const;

  using Trim = krImpellerTrimAndExtendParams::TrimStrategy;
  Trim GetTrimStrategy() const;
  bool IsOpenAtLeadingEdge() const {
    return !info.keepsCutsWhole &&
           (HasOpenCuts() || krImpellerParamsHelper::IsOpenAtLeadingEdge(GetParams()));
  }
  bool IsOpenAtTrailingEdge() const {
    return !info.keepsCutsWhole &&
           (HasOpenCuts() || krImpellerParamsHelper::IsOpenAtTrailingEdge(GetParams()));
  }
  // The job gives the tool's directions along the blades.
  bool TiltsByLines() const;
  // Where the layer lies between hub and shroud, as the host counts.
  double GetRailPlace() const;

  void AdvanceProgress(double fraction) const;  // to this one, unless the step tells another

  Shared& shared;
  krImpellerLayerInfo info;
  const krToolEnclosingBallExtractor ball;  // of the job's tool, or as large as the one that cut before
  const misc::krAutoPointer<interact::krUpdateHandlerExecutant> progress;  // of this layer
  const krImpellerParams& impellerParams;
  krHelicalMode helicalMode;
  bool isClockwise;
  // The job's, but for walls that are finished after channels were cleared in arcs.
  bool cutsChannels;  // else it goes round blades
  krImpellerCutParams::BladeFinishingMode finishingMode;
  krImpellerCutParams::CutDirection cutDirection;
  // The whole tool is checked against the hub and its fillets, not only its ball.
  bool checksFullTool;
  misc::krAutoPointer<krContourCreator> contours;

 private:
  bool HasOpenCuts() const;  // each on one side of a blade, between its edges
  void SetUpPreFinish();
};

}  // namespace RotConfSpace
