// How the tool leans along the cuts of a layer.
#pragma once

#include <optional>

#include "collision/collmap/krobstacles.h"
#include "mathdef/krangles.h"
#include "misc/settings/krsha1.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krlayertool.h"
#include "toolpathstrategies/multiblade/rails/krsettiltinfo.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"

namespace RotConfSpace {

class krSideTiltReportCreator;

class krLayerTilting {
 public:
  // How far tools may lean back against their motion in arcs, where the job sets no limit for them.
  static constexpr double kLeastAdaptiveLead = -mathdef::kPi / 4;

  krLayerTilting(const krLayerTask& task, const krLayerTool& tool) : task_(task), tool_(tool) {}

  // What stands of the blank while a channel's layer is cut; missing before that is looked for, and where
  // nothing does.
  void FindStock();
  const krRotaryConfigurationSpaceGeo::CollMesh& GetStock() const { return stock_; }

  void DoSetTiltInfo(krImpellerLayer& layer) const;
  void DoTiltCuts(krImpellerLayer& layer) const;
  void DoTilt(krImpellerLayer& layer) const;
  void DoStoreEndToolDirs(krImpellerLayer& layer) const;
  void DoCheckCollisions(krImpellerLayer& layer) const;
  void DoCutFromBothEnds(krImpellerLayer& layer) const;

  misc::krAutoPointer<krSideTiltReportCreator> MakeSideTiltReportCreator() const;

 private:
  std::optional<krSetTiltInfo> MakeSetTiltInfo(const krImpellerLayer& layer) const;  // none for no cuts
  // The tool may lean so many degrees further, in addition to what the job asks for.
  krNewTilterParams MakeTilterParams(double extraClearance = 0) const;
  void AddSurfaces(double extraClearance, krNewTilterParams& params) const;
  void SetAngles(krNewTilterParams& params) const;

  const krLayerTask& task_;
  const krLayerTool& tool_;
  krRotaryConfigurationSpaceGeo::CollMesh stock_;
  misc::krSha1 stockKey_;
  collMap::krObstacles stockPoints_;
};

}  // namespace RotConfSpace
