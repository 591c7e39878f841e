// Files hold arcs by their angles, so that computed ends miss those of their neighbours by a few bits.
#pragma once

#include "cadcam/geometry/kr2dcontour.h"

// Arcs take over the ends of the lines beside them, and the start of an arc behind another one is the end of
// that one, wherever they differ by no more than rounding. Contours that were closed are so again.
void JoinArcs(cadcam::kr2dContour<double>& contour);
