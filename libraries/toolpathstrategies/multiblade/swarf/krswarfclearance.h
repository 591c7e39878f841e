// Keeps a tool that cuts a blade with its side free of all else.
#pragma once

#include "collision/checking/krcollopmeshset.h"
#include "toolpathstrategies/multiblade/swarf/krswarfrest.h"

class C5AxisTool;
class kr5axParams;

namespace RotConfSpace {

struct krWheel;

class krSwarfClearance {
 public:
  krSwarfClearance(const kr5axParams& params, const C5AxisTool& tool, const krWheel& wheel);

  // The pass along a way.
  krSwarfPass Cut(std::vector<krSwarfPathPoint> way) const;
  // For a tool that stands only about where it will: it may lie deeper in blades, and check surfaces don't
  // count.
  bool IsBlocked(const cc::krStaticPos& tool) const;

 private:
  using Piece = std::list<cc::krStaticPos>;

  bool AddWay(const cc::krStaticPos& to, int halvings, Piece& piece) const;
  bool MoveOff(cc::krStaticPos& tool) const;
  bool TurnOff(cc::krStaticPos& tool) const;

  double tolerance_, fluteLength_, centerHeight_, radius_;
  // The side is flutes and shoulder, the body all above.
  cc::krCollOpMeshSet side_, sideOnWay_, sideAtChecks_, body_, roughFlutes_, roughShoulder_, roughBody_;
};

}  // namespace RotConfSpace
