// Outlines of grooving inserts.
#pragma once

#include "cadcam/turningtools/krturningtools.h"

namespace cadcam {

// Where the insert's own frame, with its base on the x axis, goes: the centre of the left corner's arc moves
// to the origin. A groove type that there isn't raises.
krTPoint2d<double> GetTranslatePoint(const krGrooveTurningTool::Insert& insert);
kr2dContour<double> BuildGrooveInsertContour(const krGrooveTurningTool::Insert& insert,
                                             krHolderType holderType);

}  // namespace cadcam
