// Finds where barrel mills have left blades uncut: where cuts were planned, but no tool came near enough.
#pragma once

#include <optional>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/tool/freestretches.h"

namespace RotConfSpace {

// Of positions that know their contacts. None where the ball passes above the blades.
std::vector<krBarrelContact> GetBarrelContacts(const krBlades& blades, double spacing);

class krBarrelRests {
 public:
  explicit krBarrelRests(const krBarrelFlank& flank) : flank_(flank) {}

  void Plan(const std::vector<krBarrelContact>& contacts) {
    planned_.insert(planned_.end(), contacts.begin(), contacts.end());
  }
  // Returns what the mill has room for of the cut.
  krFreeStretches AddCut(const std::vector<krToolStop>& stops, const krStaticPosCreator& tool,
                         const krContactAndNormalFinder& blades);

  // How much stays, at least on half of the places where it is more than allowed. 0 if these are shorter than
  // the mill is wide, all together. The place is one where so much stays.
  double Find(double allowed, std::optional<krToolPosition::Point>* place = nullptr) const;
  // Of mills that had room for all cuts; 0 where this one had.
  double GetFittingWidth() const { return fittingWidth_ < 2 * flank_.ballRadius ? fittingWidth_ : 0; }

 private:
  struct Stand {
    krToolPosition::Point center, tip, axis;
  };
  void AddStands(const std::vector<krToolStop>& stops);

  krBarrelFlank flank_;
  double fittingWidth_ = 1e308;
  std::vector<krBarrelContact> planned_;
  std::vector<Stand> stands_;
};

}  // namespace RotConfSpace
