// Finds where barrel mills have left blades uncut: where cuts were planned, but no tool came near enough.
#pragma once

#include <optional>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"
#include "toolpathstrategies/multiblade/tool/krbarrelflank.h"

namespace RotConfSpace {

// Of positions that know their contacts. None where the ball passes above the blades.
std::vector<krBarrelContact> GetBarrelContacts(const krBlades& blades, double spacing);

class krBarrelRests {
 public:
  explicit krBarrelRests(const krBarrelFlank& flank) : flank_(flank) {}

  void Plan(const std::vector<krBarrelContact>& contacts) {
    planned_.insert(planned_.end(), contacts.begin(), contacts.end());
  }
  void AddCut(const std::vector<krToolStop>& stops);

  // How much stays, at least on half of the places where it is more than allowed. 0 if these are shorter than
  // the mill is wide, all together. The place is one where so much stays.
  double Find(double allowed, std::optional<krToolPosition::Point>* place = nullptr) const;

 private:
  struct Stand {
    krToolPosition::Point center, tip, axis;
  };
  krBarrelFlank flank_;
  std::vector<krBarrelContact> planned_;
  std::vector<Stand> stands_;
};

}  // namespace RotConfSpace
