// What passes along a blade's sides leave on them.
#pragma once

#include <list>
#include <vector>

#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

class krSwarfRest {
 public:
  using Point = krSwarfFlank::Point;
  using Pass = std::list<std::list<cc::krStaticPos>>;  // in pieces
  // Of the places that lie between the corner of the lowest pass's tip and the flutes of the highest.
  struct Amount {
    double mean = 0;  // where more than the tool's radius stays, that counts
    double most = 0;  // but for a twentieth of the places
  };

  // The rails tell where to look for the blade's sides.
  krSwarfRest(const krSwarfFlank& flank, const std::vector<krRailPair>& rails);

  Amount Measure(const std::vector<Pass>& passes) const;

 private:
  struct Place {
    Point point, out;  // of the blade's side, and away from it
  };

  krSwarfTool tool_;
  double stock_;
  std::vector<Place> places_;
};
