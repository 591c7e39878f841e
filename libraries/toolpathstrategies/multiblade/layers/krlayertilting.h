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

  // What stands of the blank while a channel's layer is cut: shanks and holders meet it when the tool leans
  // far over the channels. Missing before it is looked for, and where nothing stands.
  void FindStock();
  const krWheel::CollMesh& GetStock() const { return stock_; }

  // As the job asks; it depends on the way that cuts run.
  void SetLead(krImpellerLayer& layer) const;
  // The older way to tilt, which keeps the lead. What it can't solve is left to the tilter.
  void LeanAside(krImpellerLayer& layer) const;
  // None where directions that the job gives are to stay.
  void SetUpTilter(krImpellerLayer& layer) const;
  // Where helical paths go over to the next layer.
  void DoStoreEndToolDirs(krImpellerLayer& layer) const;
  void EraseCutsInClamps(krImpellerLayer& layer) const;
  // Channels of a hub that are blocked on the way are cut from both ends, whatever the job's direction.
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
  krWheel::CollMesh stock_;
  misc::krSha1 stockKey_;
  collMap::krObstacles stockPoints_;
};

}  // namespace RotConfSpace
