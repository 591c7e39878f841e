// Rails along the foot and the top of a blade as curves.
#pragma once

#include <functional>
#include <vector>

#include "mathdef/krlinearspline.h"
#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

using krRailCurve = mathdef::krLinearSpline<double, krSwarfFlank::Point>;

struct krBladeRail {
  // How far along the part a point lies.
  using GetT = std::function<double(const krSwarfFlank::Point&)>;
  std::vector<krSwarfFlank::Point> points;
  GetT getT;
};

// Adds points that lie at the same part of the way along both curves. The first pair is left out behind
// others.
void AddPairs(const krRailCurve& lower, const krRailCurve& upper, double step,
              std::vector<krRailPair>& pairs);
// The same along rails that go round the blade, there and back.
std::vector<krRailPair> PairPoints(const std::vector<krSwarfFlank::Point>& lower,
                                   const std::vector<krSwarfFlank::Point>& upper, double step);

// Rails that go round the blade may do so either way.
bool RunOppositeWays(const std::vector<krSwarfFlank::Point>& lower,
                     const std::vector<krSwarfFlank::Point>& upper);

// Unit vectors away from the blade, whichever way its surfaces face: outwards is where a rail that goes round
// the blade has its outside.
std::vector<krRailPair> FindWaysOut(const std::vector<krRailPair>& pairs);

// Of a rail that goes round the blade, the part along one flank and that back along the other, without what
// leads round the blade's ends.
std::vector<std::vector<krSwarfFlank::Point>> PartFlanks(krBladeRail rail, double endLength);

// Where fillets were cut off, rails go to and fro, and up and down. They are measured in long steps, and as
// far as they get on along the part.
krRailCurve MeasureProgress(const std::vector<krSwarfFlank::Point>& rail, const krBladeRail::GetT& getT);
