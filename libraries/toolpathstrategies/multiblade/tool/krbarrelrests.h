// Finds where barrel mills have left blades uncut: where cuts were planned, but no tool came near enough.
#pragma once

#include <optional>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krimpellerlayer.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

struct krToolStop;

// Of positions that know their contacts. None where the ball passes above the blades.
std::vector<krBarrelContact> GetBarrelContacts(const krBlades& blades, double spacing);

class krBarrelRests {
 public:
  // Of all layers this is the first one, which must outlive the rests.
  krBarrelRests(const krImpellerLayer& first, double tolerance);

  void Plan(const std::vector<krBarrelContact>& contacts) {
    planned_.insert(planned_.end(), contacts.begin(), contacts.end());
  }
  void AddStops(const std::vector<krToolStop>& stops);

  struct Rest {
    double depth = 0;  // how much stays, at least on half of the places where it is more than allowed
    std::optional<krToolPosition::Point> place{};  // where so much stays
    // Of barrels of the same shape that have room there, where this one is too thick; else 0.
    double fittingWidth = 0;
  };
  // None where these places are shorter than the mill is wide, all together.
  Rest Find() const;

 private:
  // On the mill's way.
  struct Step {
    krToolPosition::Point center;      // of its ball, halfway
    krToolPosition::Point tip, axis;   // at the start
    krToolPosition::Point move, turn;  // of these, up to the end
  };
  struct Place {
    double depth;
    const krBarrelContact* contact;
    double fittingWidth = 0;
  };
  // Between a point and the mill on this step. Where it is more than the limit, it needn't be exact.
  double GetLeastGap(const Step& step, const krToolPosition::Point& point, double limit) const;
  static double GetLength(const std::vector<Place>& places);
  std::vector<Place> FindPlaces() const;

  const krStaticPosCreator& tool_;
  const krContactAndNormalFinder& blades_;
  krBarrelFlank flank_;
  double allowed_;
  std::vector<krBarrelContact> planned_;
  std::vector<Step> steps_;
};

}  // namespace RotConfSpace
