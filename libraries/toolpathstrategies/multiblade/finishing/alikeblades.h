// Most wheels have many blades that are alike: what is done round one of them serves the others, too.
#pragma once

#include <vector>

#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/cuts/krsectors.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

struct krAlikeBlade {
  std::shared_ptr<krBlade> blade;
  double turn = 0;  // takes the first blade of the kind to where this one is, in radians about the part
};
using krBladeKind = krKind<krAlikeBlade>;

struct krBladeLikeness {
  double tolerance = 0;             // between the ways of the ball round both blades
  double startTolerance = 0;        // between the places where they begin
  bool comparesDirections = false;  // tools have to lean alike, too, within so many radians:
  double sameDirection = kSameDirection;
  int sectorCount = 0;  // with these, only blades that whole sectors lie apart are alike
};

// A copy that was turned about the part.
std::shared_ptr<krBlade> TurnBlade(const krBlade& blade, double turn, const krToolPositionCreator& creator);

// Whether all of a piece lies on a cut.
bool LiesOn(const krCut& piece, const krCut& cut, double tolerance);

// Sorts the blades by kind, in their order. Cuts that run round the part have no other like them.
std::vector<krBladeKind> FindAlikeBlades(const krBlades& blades, const krToolPositionCreator& creator,
                                         const krBladeLikeness& likeness);

}  // namespace RotConfSpace
