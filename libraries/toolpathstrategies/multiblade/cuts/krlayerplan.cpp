/*
 * Adds another plan to this one, which must be a different object, as a vector can't insert its
 * own range.
 */
#include "toolpathstrategies/multiblade/cuts/krlayerplan.h"

namespace RotConfSpace {

void krLayerPlan::Append(const krLayerPlan& other) {
  length += other.length;
  channels.insert(channels.end(), other.channels.begin(), other.channels.end());
  ways.insert(ways.end(), other.ways.begin(), other.ways.end());
  contacts.insert(contacts.end(), other.contacts.begin(), other.contacts.end());
}

}  // namespace RotConfSpace
