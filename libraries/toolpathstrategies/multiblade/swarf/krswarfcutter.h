// Cuts the blades of a wheel with the tool's side, one after another.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "meshtools/silhouettes/krimpellersilhouetteanalyzer.h"
#include "toolpathstrategies/multiblade/cuts/krbladerulings.h"
#include "toolpathstrategies/multiblade/swarf/krbladeshape.h"
#include "toolpathstrategies/multiblade/swarf/krimpellerswarfing.h"
#include "toolpathstrategies/multiblade/swarf/krswarfclearance.h"

namespace RotConfSpace {

struct krSwarfedBlade {
  krSwarfPass pass{};
  // The pass goes all round the blade. A blade that others run into stands for all of them.
  bool isWhole = false;
  bool isHeldAbove = false;  // something is in the way of arbor or holder
  bool meetsChecks = false;  // check surfaces are in the way of flutes or shoulder
  double rest = 0;           // what stays on the blade's sides, but for half a per cent of them
  std::optional<krSwarfRest::Point> worstPlace{};  // of the blade: it isn't cut, or the most stays there
  krSwarfLean lean = krSwarfLean::Freely;          // how the tool leans best
};

class krSwarfCutter {
 public:
  using Rails = krImpellerSilhouetteAnalyzer::SwarfRails;
  // The lines along the blade, as FindRulings finds them.
  using GetRulings = std::function<krBladeRulings()>;

  // The wheel must outlive it.
  krSwarfCutter(const kr5axParams& params, const C5AxisTool& tool, const krWheel& wheel);

  // The tool follows the lower rail.
  krSwarfedBlade Cut(const meshtools::krMeshes& blade, const Rails& rails, const GetRulings& getRulings);

 private:
  struct Trial;
  struct Rests;

  std::optional<krSwarfedBlade> RepeatAlike(const krBladeShape& shape) const;
  krSwarfedBlade CutNew(const meshtools::krMeshes& whole, const Rails& rails,
                        const krBladeRulings& rulings) const;
  Trial Try(const meshtools::krMeshes& whole, const Rails& rails, const krBladeRulings& rulings,
            krSwarfLean lean) const;
  void Rate(const Rests& rests, Trial& trial) const;
  Trial ChooseLean(const meshtools::krMeshes& whole, const Rails& rails, const Rests& rests,
                   const krBladeRulings& rulings, Trial first) const;

  krSwarfTool tool_;
  krSwarfParams params_;
  krSwarfClearance clearance_;
  krBullNoseDropper floor_;
  const cadcam::krTCylCoordSpace<double>& space_;
  meshtools::krMeshes fillets_;  // of the whole part
  krBladeShape filletShape_;
  std::vector<std::pair<std::unique_ptr<krBladeShape>, krSwarfedBlade>> known_;
  krSwarfLean lean_ = krSwarfLean::Freely;  // served the blade before, and is tried first
};

}  // namespace RotConfSpace
