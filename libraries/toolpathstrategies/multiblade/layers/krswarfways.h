// Lines and ways round the blades for tools that lie along them, or cut with their side.
#pragma once

#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"
#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"
#include "toolpathstrategies/multiblade/layers/krbladefinder.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayerprogression.h"
#include "toolpathstrategies/multiblade/layers/krimpellertask.h"
#include "toolpathstrategies/multiblade/layers/krlayerprogress.h"

namespace RotConfSpace {

class krSwarfWays {
 public:
  // All must outlive the object.
  krSwarfWays(const krImpellerTask& task, const krWheel& wheel, const krImpellerLayerProgression& progression)
      : task_(task), wheel_(wheel), progression_(progression) {}

  // Of each blade with its fillets.
  std::vector<std::shared_ptr<const krBladeRulings>> FindAllRulings() const;
  // A pass round each blade. Warns of what stays uncut.
  krMultiLayerRotConfSpace::SwarfPaths FindPaths(krLayerProgress& progress) const;

 private:
  krBladeRulings FindBladeRulings(size_t blade) const;
  // Along foot and top of a blade, the lower one in the direction of the job.
  krImpellerSilhouetteAnalyzer::SwarfRails FindSwarfRails(size_t blade) const;

  const krImpellerTask& task_;
  const krWheel& wheel_;
  const krImpellerLayerProgression& progression_;
  // With their fillets, another one of the blades may come first.
  const krBladeFinder finder_{wheel_.separateBlades};
};

}  // namespace RotConfSpace
