// Brings tools with a flat tip up to the blade that a cut goes along, or down to the hub.
//
// Cuts are made for a ball as wide as the tool. A tool that leans off the blade is narrower there than its
// ball, and its corner stands as high as the ball's centre: by itself it would touch nothing, or pass over
// the blade's tip. It goes to where the corner touches what the ball touched.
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
  // What it may stand on. It never goes into it, but keeps to the blade by going along.
  void AddFloor(const krToolObstacle& floor) { floor_.push_back(floor); }
  // What may stop the tool before.
  void AddObstacle(const krToolObstacle& obstacle) { obstacles_.push_back(obstacle); }
  // The same for what stands anywhere: beside one of several blades, and between places of the tool.
  void AddClamp(const krToolObstacle& clamp) {
    obstacles_.push_back(clamp);
    clamps_.push_back(clamp);
  }

  // Whether nothing is in the way where the tool was taken from another sector, but for what it grazes there,
  // too.
  bool IsFree(const cc::krStaticPos& tool, const cc::krStaticPos& there) const;
  // Whether no clamp is on the way between two such places.
  bool IsWayFree(const cc::krDynamicPos& way) const;

  // For cuts that go over from blades to the hub. The distance is that of the ball's centre.
  void CutHub(double ballDistance) { hubDistance_ = ballDistance; }

  // For cuts that leave what lies above and below to others: the tool only goes straight up to the blade.
  void StayOnLayer() { staysOnLayer_ = true; }

  // What the ball touches along a cut.
  struct Contact {
    double height = 0;                 // of the position on the cut
    krToolPosition::Point normal;      // towards the ball
    double share = 0;                  // 1 where it touches, down to 0 far from there
    double slide = 0;                  // the part of the way along the surface that the tool may go
    krToolPosition::Point toHub = {};  // where the ball touches that, too: how far the tool may be from it
  };
  using Contacts = std::vector<Contact>;
  // The cut's heights have to be set.
  Contacts FindContacts(const krCut& cut, const krStaticPosCreator& creator,
                        const krContactAndNormalFinder& finder) const;

  struct Arrival {
    bool isTouching = true;   // false when something keeps the tool off all that it would have touched
    bool meetsClamp = false;  // on its way there
  };
  Arrival MoveToBlade(const krToolPosition& position, const Contacts& contacts, cc::krStaticPos& tool) const;

  // Only out of what it may touch, and up over clamps, for a tool on its way from one such place to another.
  // Tells whether it met one.
  bool KeepOff(const krToolPosition& position, const Contacts& contacts, cc::krStaticPos& tool) const;

 private:
  // 1 where the ball touches, down to 0 far from there.
  double GetShare(double gap) const;
  // Along the surface, until the corner is beside the place that the ball touches.
  krToolPosition::Point GetWayAlong(const krToolPosition::Point& axis, const Contact& contact) const;
  double FindSlide(const Contact& contact, cc::krStaticPos tool) const;
  double FindSlideInBlend(const krToolPosition::Point& normal, const krToolPosition::Point& along,
                          const cc::krStaticPos& tool) const;
  using Obstacles = std::vector<krToolObstacle>;
  // Goes along a surface and then up to it. Without one, it goes on as far as the gap should be wide.
  bool Touch(const Obstacles& surfaces, const krToolPosition::Point& normal,
             const krToolPosition::Point& along, double gap, double longest, cc::krStaticPos& tool) const;
  // Out of surfaces that it stands in a little.
  void GoOut(const Obstacles& surfaces, const krToolPosition::Point& direction, cc::krStaticPos& tool) const;
  // Straight against the normal; false when it touches nothing on the way.
  bool GoUpTo(const Obstacles& surfaces, const krToolPosition::Point& normal, double gap, double longest,
              cc::krStaticPos& tool) const;
  // The shorter one of two.
  krToolPosition::Point FindWayOffBlade(const krToolPosition::Point& normal, const krToolPosition::Point& up,
                                        const cc::krStaticPos& tool) const;
  // Tells whether a tool that touched the blade still does so. Empty when it has to go too far for that.
  std::optional<bool> StandOnFloor(const krToolPosition::Point& normal, const krToolPosition::Point& up,
                                   double longest, double farthest, bool isTouching,
                                   cc::krStaticPos& tool) const;
  // False where obstacles stop the tool.
  bool GoTowards(const krToolPosition::Point& end, const krToolPosition::Point& normal,
                 cc::krStaticPos& tool) const;

  double discRadius_, ballDistance_, tolerance_;
  std::optional<double> hubDistance_;
  bool staysOnLayer_ = false;
  Obstacles surfaces_, grownSurfaces_, floor_, obstacles_, clamps_;
};

}  // namespace RotConfSpace
