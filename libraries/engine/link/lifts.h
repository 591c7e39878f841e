// Of a tool that follows a cut higher up along its axis.
#pragma once

#include <span>
#include <vector>

#include "engine/cuts/tpcuts.h"

// How far it is lifted on each point, nowhere less than the least. A tool that turns has a place on its axis
// that hardly moves. With its tip lifted to there it would turn on the spot: it goes on up, and slowly down
// again. The fastest turn is in radians for each unit of the tip's way.
std::vector<double> FindLifts(std::span<const CIntersectionPoint> way, double least, double toolRadius,
                              double fastestTurn);

// The point of a cut on a way that belongs to it.
CIntersectionPoint LiftPoint(CIntersectionPoint point, const CIntersectionPoint::Point& shift);
