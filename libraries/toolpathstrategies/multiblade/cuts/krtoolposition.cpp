#include "toolpathstrategies/multiblade/cuts/krtoolposition.h"

namespace RotConfSpace {

std::shared_ptr<krToolPosition> krToolPosition::Clone() const {
  auto copy = std::make_shared<krToolPosition>(*this);
  if (reservoir_) {
    copy->reservoir_ = std::make_shared<Reservoir>();
    for (const auto& position : *reservoir_) copy->reservoir_->push_back(position->Clone());
  }
  return copy;
}

}  // namespace RotConfSpace
