// Moves on which the tool turns far, in parts.
#pragma once

#include <vector>

#include "engine/cuts/tpcuts.h"

// The same move with the places on its way at which to stop, so that no part of it turns the tool by more
// than the largest turn, in radians. Begins and ends with the given places.
std::vector<CIntersectionPoint> TurnInSteps(const CIntersectionPoint& from, const CIntersectionPoint& to,
                                            double largestTurn);
