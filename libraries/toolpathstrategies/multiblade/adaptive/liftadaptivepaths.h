// Lifts the tool where it would plunge, and on the ways between cuts.
#pragma once

#include "collision/checking/krcollopmeshset.h"
#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

class krSliceTilter;

struct krAdaptiveLift {
  // Between a cutting move and the plane across the tool's axis, in radians: tools that dive deeper are held
  // up.
  double minLeadAngle = 0;
  double height = 0;  // of links above their layer; reached over the length
  double length = 0;
  double tolerance = 0.01;  // how far the way between two places may lie beside the lifted one
  // What hangs above the tool's flutes: it's lifted no farther than to where that touches something.
  std::shared_ptr<const cc::krCollOpMeshSet> holder = {};
  const krSliceTilter* tilter = nullptr;  // for flat tips that would turn on the spot; may be missing
};

// Tilted cuts and links of one channel by turns. A link comes down from where the cut before it was lifted
// to.
void LiftAdaptivePaths(const krToolPositionCreator& creator, const krStaticPosCreator& tipSource,
                       const krAdaptiveLift& lift, krBlade& channel);

}  // namespace RotConfSpace
