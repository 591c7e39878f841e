/*
 * Divides large turns of the tool between neighbouring positions into equal smaller ones. New
 * positions take their height from the share of the way and their direction from the same share of
 * the turn.
 */
#include "toolpathstrategies/multiblade/finishing/kranglechangeensurer.h"

#include <cmath>

#include "mathdef/krangles.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

void krAngleChangeEnsurer::operator()(krSlice&, krCut& cut) {
  cut.SetHeights();
  std::shared_ptr<krToolPosition> previous;
  for (auto position = cut.begin(); position != cut.end(); ++position) {
    const auto current = *position;
    krToolPositionCreator::UpdateToolDirReverse(*current);
    if (previous && maxAngleChange_ > 0) {
      const krToolPosition::Point from = previous->GetToolDir(), to = current->GetToolDir();
      // A turn of 25 degrees with 10 allowed makes 3 parts, so two positions come in between, at
      // 1/3 and 2/3.
      const double parts = std::ceil(mathdef::SafeAcos(from.Dot(to), 1e-10) / maxAngleChange_);
      const double start = previous->GetHeight(), rise = current->GetHeight() - start;
      for (double i = 1; i < parts; ++i) {
        // Interpolation goes on from the position just made, while from, start and rise keep
        // describing the whole move.
        previous = krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByHeightUsingReservoir(
            *previous, *current, start + rise * i / parts);
        previous->SetToolDir(mathdef::TurnTowards(from, to, i / parts));
        krToolPositionCreator::UpdateToolDirReverse(*previous);
        cut.insert(position, previous);
      }
    }
    previous = current;
  }
}

}  // namespace RotConfSpace
