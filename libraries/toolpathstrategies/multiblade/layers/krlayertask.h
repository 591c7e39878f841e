// What is asked of one layer of an impeller job. Never changes once it is made.
#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "misc/krupdatehandlerexecutant.h"
#include "params/krimpellerparams.h"
#include "params/krimpellerparamshelper.h"
#include "params/krimpellertrimandextendparams.h"
#include "toolpathstrategies/multiblade/cuts/krcontourcreator.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayerinfo.h"
#include "toolpathstrategies/multiblade/cuts/krmultibladedebugvisualizer.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayercreatorparams.h"

class krOnTheFly5axData;
class krProgressStep;

namespace RotConfSpace {

class krRecentMaps;
class krTiltCache;

class krLayerTask : public krImpellerLayerCreatorParams {
 public:
  // What the builder of all layers lends; any of it may be missing.
  struct Surroundings {
    misc::krAutoPointer<interact::krUpdateHandlerExecutant> progress;
    misc::krAutoPointer<krProgressStep> progressStep;  // gives the next fractions of the progress
    krOnTheFly5axData* onTheFlyData = nullptr;
    misc::krAutoPointer<krMultibladeDebugVisualizer> visualizer;
    misc::krAutoPointer<krTiltCache> tiltCache;
    std::shared_ptr<krRecentMaps> recentMaps;
  };

  krLayerTask(const krImpellerLayerCreatorParams& params, const krImpellerLayerInfo& info,
              const Surroundings& surroundings);
  krLayerTask(const krLayerTask&) = delete;  // what works on it refers to it

  // The range of t where the wheel's layers meet blades; for the first layer the length of its profile.
  double GetSize() const;
  // The distance of a ball from the blades.
  double GetBladeOffset() const;
  // That of its centre, but for what the layer adds to keep clear of them between its points.
  double GetCenterOffset() const { return GetToolRadius() + GetBladeOffset() - info.extraBladeOffset; }
  std::optional<std::pair<double, double>> GetAxisLimit() const;  // in radians

  using Surfaces = std::vector<krRotaryConfigurationSpaceGeo::Surface>;
  // What tools keep off, see krRotaryConfigurationSpaceGeo.
  Surfaces GetSurfaces(std::initializer_list<krRotaryConfigurationSpaceGeo::SurfaceKind> kinds) const;
  Surfaces GetAllSurfaces() const;
  // What the ball touches beside the hub. Where the whole tool is checked, fillets belong to the hub.
  Surfaces GetFlanks() const;
  // What is in the way besides the wheel.
  Surfaces GetClamps() const;

  using Trim = krImpellerTrimAndExtendParams::TrimStrategy;
  Trim GetTrimStrategy() const;
  bool IsOpenAtLeadingEdge() const {
    return !info.keepsCutsWhole &&
           (FinishesOneSide() || krImpellerParamsHelper::IsOpenAtLeadingEdge(*GetParams()));
  }
  bool IsOpenAtTrailingEdge() const {
    return !info.keepsCutsWhole &&
           (FinishesOneSide() || krImpellerParamsHelper::IsOpenAtTrailingEdge(*GetParams()));
  }
  // Layers that are only measured end with the rays.
  bool NeedsRaysOnly() const {
    return info.GetFindFirstIntersectionOnly() || info.GetFindRayExtremaOnly() || info.findRayListOnly;
  }
  // The job gives the tool's directions along the blades.
  bool TiltsByLines() const;
  // Where the layer lies between hub and shroud, as the host counts.
  double GetRailPlace() const;

  void AdvanceProgress(double fraction) const;  // to this one, unless the step tells another

  krImpellerParams impellerParams;
  krImpellerLayerInfo info;
  Surroundings surroundings;
  krHelicalMode helicalMode;
  bool isClockwise;
  // The whole tool is checked against the hub and its fillets, not only its ball.
  bool checksFullTool;
  misc::krAutoPointer<krContourCreator> contours;

 private:
  bool FinishesOneSide() const;  // of the blades, between their edges
  void SetUpPreFinish();

  misc::krAutoPointer<kr5axParams> preFinishJob_;  // the job as it is for walls that are finished early
};

}  // namespace RotConfSpace
