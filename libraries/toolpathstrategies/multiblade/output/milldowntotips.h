// Mills a bar down to the blades' tips before their channels are cleared.
//
// Cuts in channels take what is in the tool's way above them, and no more: up there they lie apart like the
// rays of a fan, and pieces of the bar would stay between them.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "engine/link/krtooloutline.h"
#include "engine/link/krturnedblank.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/output/krwheelfront.h"

namespace RotConfSpace {

// The blades' tips in profile, from their trailing to their leading edge. Where it bends round the edges, it
// runs straight on instead.
misc::krAutoPointer<krContour> StraightenEnds(const krContour& tips, double toolRadius);

// How high a place stands above the tips, or above their tangent beyond an edge.
double GetHeightAboveTips(const krContour& tips, const krContour::Point& place);

struct krRoundsOptions {
  double depth = 0;                                      // of a layer
  double stepover = 0;                                   // from round to round
  double lowest = 0;                                     // above the tips, where the tool stays
  double beyondTrailingEdge = 0, beyondLeadingEdge = 0;  // as far as the tool's axis goes
  double tolerance = 0;
  double maxTurn = 0;                          // of the tool from point to point, in radians
  double leastTilt = 0, greatestTilt = 1e308;  // of its axis against the part's, in radians
  bool isClimb = true;
  std::optional<krWheelFront> front{};  // the bar goes down to it first
};

// Rounds about the part, in the job's coordinates: across each layer from the trailing to the leading edge,
// and on to the next one below. The tool stands upright on the tips' profile, and along the part's axis in
// front of the wheel. Rounds and ways between them that aren't free are left out. Also less than a layer
// goes: no other cut takes what stands on the blades.
std::vector<misc::krAutoPointer<CContour>> MillDownToTips(
    const krTurnedBlank& blank, const krContour& tips, const krToolOutline& tool,
    const krRoundsOptions& options, const std::function<bool(const CContour& round)>& isFree);

}  // namespace RotConfSpace
