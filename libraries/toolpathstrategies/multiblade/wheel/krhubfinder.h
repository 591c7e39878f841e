// Finds a wheel's axis and the floor between its blades.
#pragma once

#include <optional>

#include "cadcam/mesh/krdisttoolmeshpoint.h"
#include "mathdef/krtcylcoordspace.h"
#include "meshtools/krmeshes.h"
#include "meshtools/revolved/krcontour.h"
#include "misc/krautopointer.h"
#include "params/krimpellermachlayerdefparams.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"
#include "toolpathstrategies/multiblade/wheel/partfilletsfromhub.h"

namespace RotConfSpace {

struct krHub {
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space;  // about the wheel's axis
  // Profile of the floor in radius and height, and how far that lies off it. Empty where none was found.
  misc::krAutoPointer<krContour> contour;
  double deviation = 0;
  bool isReversed = false;           // the contour runs from the upper end of the hub to the lower one
  bool isFromSecondAttempt = false;  // which looked at it from the other side
  // Its surfaces, and the fillets that came with them.
  meshtools::krMeshes surfaces, fillets;
  // What stands out of it beside that profile: a boss or a shaft before the blades, a flange behind them.
  meshtools::krMeshes collars;
  // So high stand rims, steps and marks that tools pass over: higher places are collars or blades.
  double highestRim = 0;
};

class krHubFinder {
 public:
  struct Options {
    bool autoReverse = true;  // the contour has the blades to its right; reversed doesn't matter
    bool reversed = false;    // it runs from the upper end of the hub to the lower one
    bool nonRotary = false;   // the hub needn't be a surface of revolution: a second attempt may follow
  };
  // The parameters must outlive the finder.
  krHubFinder(const krImpellerMachLayerDefParams& layers, meshtools::krMeshes blades,
              const meshtools::krMeshes& fillets, Options options);

  // Raises where the hub or its axis can't be found (3135, 0).
  krHub Find(const meshtools::krMeshes& surfaces) const;

 private:
  using Contour = misc::krAutoPointer<krContour>;
  using Meshes = meshtools::krMeshes;
  using Space = cadcam::krTCylCoordSpace<double>;

  misc::krAutoPointer<Space> DetectRotaryAxis(const Meshes& hub) const;
  bool HasRotaryAxis(const Space& space, const Meshes& hub) const;
  // Nothing where none of the attempts is the floor. The regions are the smooth ones of the whole hub.
  std::optional<krHub> FindFloor(const krHubParts& parts, const Meshes& regions, const Space& space) const;
  // Also looks at what stands out of it.
  bool IsFloor(const krHub& hub) const;
  // Stays as it is where the surfaces have no profile.
  bool ExtractContour(const Meshes& surfaces, krHub& hub) const;
  // Of these surfaces, what stands out of the floor.
  Meshes FindCollars(const krHub& floor, const Meshes& surfaces) const;
  // A cylinder beside a cone, for one, stands out of what the cone would run on to: the floor goes on there.
  // Nothing where something stands out of that, too.
  std::optional<krHub> GoOn(const krHub& floor, Meshes ownSurfaces, const Meshes& surfaces) const;
  // From where to where the blades stand along its contour. It takes long: those of the floor are handed on.
  krRange FindFeet(const krHub& floor) const;
  // Along how much of the blades' feet the floor is where its contour says, up to the tolerance, in percent.
  int GetShareFollowed(const krHub& floor, const krRange& feet, double tolerance) const;
  // Whether the blades may stand on twice as much elsewhere, as beside the side of a boss.
  bool BearsLittle(const krHub& floor, const krRange& feet) const;
  // Whether they stand on twice as much of the later one, and it doesn't end earlier.
  bool BearsMore(const krHub& later, const krHub& floor, const krRange& feet) const;
  // Whether it is the same floor where the blades' feet are, its contour lies closer to it, and it doesn't
  // end earlier. By the height of feet that fillets have left, it may lie off it.
  bool FollowsBetter(const krHub& later, const krHub& floor, const krRange& feet, double feetHeight) const;
  // Marks and balancing cuts between the blades may have soft edges, and count as floor elsewhere. So do
  // rims, backs and shafts with round edges: the floor that was found with them, if any, stays unless there
  // is a better one.
  std::optional<krHub> LeaveOutMarks(std::optional<krHub> floor, const krHubParts& parts,
                                     const Meshes& regions, const Space& space) const;

  const krImpellerMachLayerDefParams& layers_;
  Meshes blades_;
  distTool::krDistToolMeshPoint toBladesAndFillets_;
  Options options_;
};

}  // namespace RotConfSpace
