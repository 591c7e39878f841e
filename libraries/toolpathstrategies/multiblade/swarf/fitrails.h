// Chooses how a tool leans along a blade that it cuts with its side.
#pragma once

#include <functional>

#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

// Whether a tool that stands about there meets more than the blade's side.
using krBlockedTest = std::function<bool(const cc::krStaticPos&)>;

// The flank fits a twisted blade best a little askew, however the rails were paired. So the upper end runs
// ahead or behind along its rail. With a test the tool leans as far along the blade as that serves, else
// hardly more than the pairs do.
std::vector<krRailPair> FitRails(const krSwarfFlank& flank, const std::vector<krRailPair>& rails,
                                 const krBlockedTest& isBlocked);
