// Lines and ways round the blades for tools that lie along them, or cut with their side.
#pragma once

#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/layers/krbladefinder.h"
#include "toolpathstrategies/multiblade/layers/krmultilayerrotconfspacecreator.h"
#include "toolpathstrategies/multiblade/layers/krpreparedwheel.h"

class krBullNoseDropper;

namespace RotConfSpace {

class krSwarfWays {
 public:
  // Both must outlive the object.
  krSwarfWays(const krImpellerTask& task, const krPreparedWheel& wheel) : task_(task), wheel_(wheel) {}

  // Of each blade with its fillets.
  std::vector<std::shared_ptr<const krBladeRulings>> FindAllRulings() const;
  // One pass a layer. Warns of what stays uncut.
  krMultiLayerRotConfSpace::SwarfPaths FindPaths(krMultiLayerRotConfSpaceCreator& progress) const;

 private:
  krBladeRulings FindBladeRulings(size_t blade) const;
  // Along foot and top of a blade, the lower one in the direction of the job.
  krImpellerSilhouetteAnalyzer::SwarfRails FindSwarfRails(size_t blade) const;
  krBullNoseDropper MakeSwarfDropper(int layer) const;

  const krImpellerTask& task_;
  const krPreparedWheel& wheel_;
  // With their fillets, another one of the blades may come first.
  const krBladeFinder finder_{wheel_.geo->separateBlades};
};

}  // namespace RotConfSpace
