// How finely an arc is cut into chords.
#pragma once

#include <cstdint>

#include "platform/os/krexport.h"

namespace cadcam {

// The angle in radians that a chord may span when it leaves the arc by no more than the tolerance; at most
// pi. Never below 1e-12 (float: 1e-6), so that a tolerance of 0 asks for very many chords, not for infinitely
// many.
KR_EXPORT double GetArcChordAngle(double tolerance, double radius);
KR_EXPORT float GetArcChordAngle(float tolerance, float radius);

// More aren't made of one arc: its points would take more than 1 GB.
inline constexpr uint64_t kMostArcChords = uint64_t{1} << 26;

// The number of equal chords for a sweep in degrees, none of which spans more than the largest angle; at
// least 1.
KR_EXPORT uint64_t GetArcChordCount(double tolerance, double maxChordDegrees, double radius,
                                    double sweepDegrees);

}  // namespace cadcam
