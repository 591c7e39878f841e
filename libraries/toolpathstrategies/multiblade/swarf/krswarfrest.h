// What a pass along a blade's sides leaves on them.
#pragma once

#include <list>
#include <optional>
#include <vector>

#include "toolpathstrategies/multiblade/swarf/krswarfflank.h"

struct krSwarfPass {
  static constexpr double kWhole = 0.98;  // from here on, the blade counts as cut all along
  std::vector<krSwarfPathPoint> way{};    // whatever stands there
  // Where the tool passes over the blade, or something is in its way, the path has a gap.
  std::list<std::list<cc::krStaticPos>> pieces{};
  double cutWay = 0;         // along the blade, from 0 to 1
  bool isHeldAbove = false;  // something is in the way of arbor or holder
  bool meetsChecks = false;  // check surfaces are in the way of flutes or shoulder
};

class krSwarfRest {
 public:
  using Point = krSwarfFlank::Point;
  // Of the places that lie between the corner of the tool's tip and the end of its flutes.
  struct Amount {
    // Root of the mean square: a thick strip is worse than a thin skin all over. Where more than the tool's
    // radius stays, that counts.
    double rms = 0;
    double most = 0;               // on the blade's sides, but for half a per cent of them
    std::optional<Point> place{};  // on the blade, in the middle of where the most stays of all
  };

  // The rails tell where to look for the blade's sides.
  krSwarfRest(const krSwarfFlank& flank, const std::vector<krRailPair>& rails);

  Amount Measure(const krSwarfPass& pass) const;

 private:
  struct Place {
    Point point, out;  // of the blade's surface, and away from it
    bool isOnEdge = false;
  };
  // One rest for each place.
  std::optional<Point> FindWorst(const std::vector<double>& rests) const;

  krSwarfTool tool_;
  double stock_;
  std::vector<Place> places_;
};
