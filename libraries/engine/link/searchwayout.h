// Threads a tool out of a place from which no plain way leads, as when its holder stands behind a clamp.
#pragma once

#include <functional>
#include <vector>

#include "engine/cuts/tpcuts.h"

struct krWayOutQuestions {
  // Whether the tool touches nothing on its way through the places.
  std::function<bool(const std::vector<CIntersectionPoint>& way, bool leavesStart)> isFree;
  std::function<bool(const CIntersectionPoint&)> isOut;
};

// The places from the start on, up to one that is out; from one to the next the tool turns a few degrees
// at most, and no more than the largest turn (radians, 0: any). Empty where no way was found after many
// tries. The same questions give the same way.
std::vector<CIntersectionPoint> SearchWayOut(const CIntersectionPoint& start, double toolDiameter,
                                             double largestTurn, const krWayOutQuestions& questions);
