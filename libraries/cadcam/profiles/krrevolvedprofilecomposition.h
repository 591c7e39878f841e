// Joins the half-profiles of the parts of a body of revolution, such as a tool and its holder, to one.
//
// See krrevolvedprofilenormalization.h for what a half-profile is. Where the parts can't be joined to one
// connected profile, the answer is false, the result holds the items of both, and a note goes to the debug
// output.
#pragma once

#include <cstdint>

#include "cadcam/geometry/kr2dcontour.h"

namespace cadcam::krRevolvedProfileComposition {

// Adds another profile to the composite, which is normalized afterwards.
KR_EXPORT bool ComposeNormalized(kr2dContour<double>& composite, const kr2dContour<double>& other,
                                 double tolerance);

// Profiles one above the other are joined by a line, those that overlap in height become the outline of both.
// The other profile is changed, and its items are shared. The depth counts how often a union that fell into
// parts has been put together again; from 1 on that is not tried any more.
bool AddToCompositeProfile(kr2dContour<double>& composite, kr2dContour<double>& other, double tolerance,
                           uint32_t depth);

}  // namespace cadcam::krRevolvedProfileComposition
