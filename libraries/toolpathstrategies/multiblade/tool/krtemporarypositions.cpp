/*
 * Adds positions halfway in height between neighbours whose tool directions differ too much, and
 * later takes them out again. Heights are set before the walk over a slice, because the
 * interpolation reads them. On removal, reservoirs pass to the position before, so that their
 * contents stay in the cut.
 */
#include "toolpathstrategies/multiblade/tool/krtemporarypositions.h"

#include <cmath>
#include <iterator>

#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

krCreateTemporaryPositionsBasedOnAngleChange::krCreateTemporaryPositionsBasedOnAngleChange(
    double maxAngleChange)
    : lowestCosine_(std::cos(maxAngleChange)) {}

void krCreateTemporaryPositionsBasedOnAngleChange::operator()(krSlice& slice) {
  slice.SetHeights();
  krForEachSliceCutAndPos::operator()(slice);
}

void krCreateTemporaryPositionsBasedOnAngleChange::operator()(krSlice&, krCut& cut,
                                                              krToolPosition& position) {
  if (currentPosition_ == cut.begin()) return;
  krToolPosition& previous = **std::prev(currentPosition_);
  // Cosines fall as angles grow: with a limit of 0.1 radians, a product below about 0.995 gets a
  // position between.
  if (previous.GetToolDir().Dot(position.GetToolDir()) >= lowestCosine_) return;
  const auto created = krToolPositionCreator::CreateToolPositionInterpolatedAlongCutByHeightUsingReservoir(
      previous, position, (previous.GetHeight() + position.GetHeight()) / 2);
  created->isTemporary = true;
  cut.insert(currentPosition_, created);
}

void krRemoveTemporaryPositions::operator()(krSlice&, krCut& cut) {
  for (auto position = cut.begin(); position != cut.end();) {
    const auto current = position++;
    if (!(*current)->isTemporary) continue;
    // A temporary position at the end is kept, and the one before it loses its reservoir.
    if (position == cut.end()) {
      if (current != cut.begin()) (*std::prev(current))->SetReservoir({});
      continue;
    }
    const auto reservoir = (*current)->GetReservoir();
    if (current != cut.begin() && reservoir) {
      krToolPosition& previous = **std::prev(current);
      if (previous.GetReservoir()) {
        // Appending keeps the order along the cut: a, b before and c here become a, b, c.
        previous.GetReservoir()->splice(previous.GetReservoir()->end(), *reservoir);
      } else {
        previous.SetReservoir(reservoir);
      }
    }
    cut.erase(current);
  }
}

}  // namespace RotConfSpace
