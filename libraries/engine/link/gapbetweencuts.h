// How far a tool has to go from one cut to the next.
#pragma once

#include "cadcam/geometry/kr3dpolyline.h"

// From the end of a cut to the start of the next, or less where they run to and fro: round the ends of blades
// such cuts fan out, and at a rim that they meet aslant each ends far from the next. There it is how far they
// run from each other.
double GetGapBetweenCuts(const cadcam::kr3dPolyLine<double>& from, const cadcam::kr3dPolyLine<double>& to);
