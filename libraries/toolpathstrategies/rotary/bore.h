// Stocks that are tubes.
#pragma once

#include "toolpathstrategies/rotary/conedistance.h"

namespace rotary {

// How near a body's surface comes to the axis; infinite for a mesh without triangles.
double GetInnerRadius(const cadcam::krTMesh<double>& mesh, const Axis& axis);

// Whether there is no material around the axis, also in meshes without end faces.
bool IsHollow(const cadcam::krTMesh<double>& mesh, const Axis& axis);

}  // namespace rotary
