/*
 * Copies a position with all that its reservoir holds, and compares how tools lean.
 */
#include "toolpathstrategies/multiblade/cuts/krtoolposition.h"

#include <algorithm>

#include "mathdef/krangles.h"

namespace RotConfSpace {

std::shared_ptr<krToolPosition> krToolPosition::Clone() const {
  auto copy = std::make_shared<krToolPosition>(*this);
  if (reservoir_) {
    copy->reservoir_ = std::make_shared<Reservoir>();
    // Calls itself for the positions in the reservoir, so nested ones are copied as well.
    for (const auto& position : *reservoir_) copy->reservoir_->push_back(position->Clone());
  }
  return copy;
}

bool LeansAsBetween(const krToolPosition& position, const krToolPosition& before, const krToolPosition& after,
                    double share, double farthest) {
  const krToolPosition::Point &from = before.GetToolDir(), &to = after.GetToolDir();
  // The blend isn't brought back to unit length. Halfway between directions 90 degrees apart it is
  // only 0.71 long, at least 0.29 from any unit vector, so with the default limit just the two
  // ends can match.
  return std::ranges::any_of(
      std::initializer_list<krToolPosition::Point>{from, to, from + (to - from) * share},
      [&](const krToolPosition::Point& direction) {
        return cadcam::Distance(position.GetToolDir(), direction) <= farthest;
      });
}

}  // namespace RotConfSpace
