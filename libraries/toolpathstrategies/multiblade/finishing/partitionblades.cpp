/*
 * Cuts the slices round blades open at the chosen edges, then drops the sides that aren't finished
 * and arranges what is left. In a pocket, small blades go before the splitting, and the marks for
 * outer sides must already be set, as they decide which walls are dropped.
 */
#include "toolpathstrategies/multiblade/finishing/partitionblades.h"

#include <algorithm>

#include "toolpathstrategies/multiblade/finishing/krpartitionbladeintoslices.h"

namespace RotConfSpace {
namespace {

void RemoveSmallBlades(krBlades& blades) {
  constexpr double kSmallest = 0.01;  // of the longest one
  blades.Filter();
  blades.SetHeights();
  double longest = 0;
  for (const auto& blade : blades) longest = std::max(longest, blade->GetLength());
  // Measured against the longest blade of the layer: if that is 200 long, those below 2 go.
  blades.remove_if([&](const auto& blade) { return blade->GetLength() < kSmallest * longest; });
}

void PutLongestFirst(krBlade& blade, bool isLeadingToTrailing) {
  blade.SetHeights();
  auto longest = blade.end();
  for (auto slice = blade.begin(); slice != blade.end(); ++slice) {
    const bool runsThisWay =
        isLeadingToTrailing ? (*slice)->IsLeadingToTrailing() : (*slice)->IsTrailingToLeading();
    if (runsThisWay && (longest == blade.end() || (*slice)->GetLength() > (*longest)->GetLength()))
      longest = slice;
  }
  // Splicing moves the slice within the list, so the others keep their order. If none runs the
  // wanted way, nothing moves.
  if (longest != blade.end()) blade.splice(blade.begin(), blade, longest);
}

}  // namespace

void DoPartitionBlades(krBlades& blades, const krBladePartition& partition) {
  const krPartitionBladeIntoSlices::OpenEdges edges{partition.opensLeadingEdge, partition.opensTrailingEdge};
  // With both edges closed nothing below happens either: no side is dropped and no order changed.
  if (!edges.leading && !edges.trailing) return;
  if (partition.isPocket) RemoveSmallBlades(blades);
  for (const auto& blade : blades) {
    if (partition.usesTwistAngle) {
      krPartitionBladeIntoSlices::PartitionClosedCuts(*blade, edges, partition.twistAngle,
                                                      partition.toolRadius);
    } else {
      krPartitionBladeIntoSlices::PartitionBladeIntoSlices(*blade, edges, partition.toolRadius / 2);
    }
    const bool dropsLeft = !partition.keepsLeft || (partition.isPocket && blade->isLeftOutside);
    const bool dropsRight = !partition.keepsRight || (partition.isPocket && blade->isRightOutside);
    blade->remove_if([&](const auto& slice) {
      return (dropsLeft && slice->IsLeft()) || (dropsRight && slice->IsRight());
    });
    // Comes after the sides are dropped, so that the longest is sought among the slices that stay.
    if (partition.first != krBladePartition::First::AsTheyAre)
      PutLongestFirst(*blade, partition.first == krBladePartition::First::LeadingToTrailing);
  }
  if (partition.reversesBlades) blades.reverse();
}

}  // namespace RotConfSpace
