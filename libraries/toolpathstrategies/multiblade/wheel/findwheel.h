// Finds out how an impeller is built from the surfaces that a job names: its axis, the profiles of hub and
// shroud, the sides and edges of its blades.
#pragma once

#include <optional>

#include "meshtools/krmeshes.h"
#include "misc/krupdatehandlerexecutant.h"
#include "params/krimpellerparams.h"
#include "toolpathstrategies/multiblade/cuts/krmultibladedebugvisualizer.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

namespace RotConfSpace {

// What a job wants to know.
struct krFindWheelOptions {
  enum class Fillets { PartOfBlades, Joined, Given, Detected };
  // Given and detected ones are told from the blades, which are continued to the hub without them. Joined
  // ones are given, but become a part of the blades. So do others where one reaches the tips: there no flank
  // is left that could be continued.
  Fillets fillets = Fillets::PartOfBlades;
  Fillets filletsOfHub = Fillets::PartOfBlades;  // where no others are given
  bool splitBlades = false;    // sort the surfaces by blades; the other options do so where they need it
  bool findEdgeCurves = true;  // where their surfaces meet along leading and trailing edges
  // The hub needn't be a surface of revolution. If its profile doesn't fit closely, a second attempt looks at
  // it from the other side. The fillets of parts that need it are detected.
  bool nonRotary = false;
};

struct krFindWheelInput {
  // Hub and shroud may be whole bodies if the surface next to the blades has sharp edges. Nothing may stand
  // out of a shroud's but fillets that the blades lack: these get them. The hub may have fillets, whether the
  // blades have them, too, or not.
  meshtools::krMeshes blades, fillets, hub, shroud, stock;
  // Surfaces this near to each other are one blade, and the edges of blades lie this near to those of their
  // silhouette.
  double toolRadius = 0;
  std::optional<double> cornerRadius;  // of its tip, if that is no ball
  // Of the faces that close open blades; 0 leaves them open. Equal blades may be meshed so differently.
  double tolerance = 0;
  bool autoReverse = true;           // the hub's profile has the blades to its right; reversed doesn't matter
  bool reversed = false;             // it runs from the upper end of the hub to the lower one
  bool contactBasedSlicing = false;  // blades are continued only where they end above the hub, and to it
  // Writes the body that the blades sweep to an STL file, unless the tolerance is 0 or there is no name.
  double stockMeshTolerance = 0;
  misc::krstring stockFileName;
  // For the whole search. May be empty.
  misc::krAutoPointer<interact::krUpdateHandlerExecutant> progress;
};

// Leaves out what only prepared surfaces or layers can tell. Raises where hub, shroud or axis can't be found
// (3135, 3134, 0), and for points that aren't finite (3514).
krWheel FindWheel(const krImpellerParams& params, krFindWheelInput input, const krFindWheelOptions& options,
                  const krMultibladeDebugVisualizer& visualizer = krMultibladeDebugVisualizer());

}  // namespace RotConfSpace
