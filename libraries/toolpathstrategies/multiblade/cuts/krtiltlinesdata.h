// How tools are tilted along a blade: its tilt rail.
#pragma once

#include "engine/job/krimpellertiltdata.h"
#include "mathdef/krpiecewisequadraticmap.h"

namespace RotConfSpace {

struct krAllRails;

// Three ways to name a place on a blade: t on the layer; U, which runs over the left side from 0 to 1 and
// back over the right one to 2; K, its blade position from 0 to 4.
struct krTiltLinesData {
  krPiecewiseQuadraticMap tuLeft, utLeft, tuRight, utRight;  // from the first to the second, on one side
  krPiecewiseQuadraticMap uToK, kToU;
  bool runsBack = false;  // for some way, so that t alone doesn't name a place

  // Where tools stand, by their places on the blade.
  krBladeBothSidesTiltInfo<krTiltPosition> railPositions;
  // How they lean there.
  krBladeBothSidesTiltInfo<krTiltLine> tiltLines;
  // The directions that the job gives; may be empty.
  misc::krAutoPointer<krAllRails> allRails;
};

}  // namespace RotConfSpace
