// Brings tools with a flat tip up to the blade that a cut goes along, or down to the hub.
//
// Cuts are made for a ball as wide as the tool. A tool that leans off the blade is narrower there than its
// ball: by itself it would touch nothing.
#pragma once

#include <optional>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krcut.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

class krBladeApproach {
 public:
  // The distance of the corner's centre from the tool's axis, and how far the ball's centre stands off
  // blades.
  krBladeApproach(double discRadius, double ballDistance, double tolerance)
      : discRadius_(discRadius), ballDistance_(ballDistance), tolerance_(tolerance) {}

  // What the cutting part is to touch; for the grown one that is near enough.
  void AddSurface(const krToolObstacle& surface, const krToolObstacle& grown) {
    surfaces_.push_back(surface);
    grownSurfaces_.push_back(grown);
  }
  // What may stop the tool before.
  void AddObstacle(const krToolObstacle& obstacle) { obstacles_.push_back(obstacle); }

  // For cuts that go over from blades to the hub. The distance is that of the ball's centre.
  void CutHub(double ballDistance) { hubDistance_ = ballDistance; }

  // What the ball touches along a cut.
  struct Contact {
    double height;                 // of the position on the cut
    krToolPosition::Point normal;  // towards the ball
    double share;                  // 1 where it touches, down to 0 far from there
  };
  using Contacts = std::vector<Contact>;
  // The cut's heights have to be set.
  Contacts FindContacts(const krCut& cut, const krContactAndNormalFinder& finder) const;

  // False when something keeps the tool off all that it would have touched.
  bool MoveToBlade(const krToolPosition& position, const Contacts& contacts, cc::krStaticPos& tool) const;

 private:
  // 1 where the ball touches, down to 0 far from there.
  double GetShare(double gap) const;

  double discRadius_, ballDistance_, tolerance_;
  std::optional<double> hubDistance_;
  std::vector<krToolObstacle> surfaces_, grownSurfaces_, obstacles_;
};

}  // namespace RotConfSpace
