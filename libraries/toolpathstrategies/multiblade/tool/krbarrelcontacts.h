// Where the ball that stands for a barrel touches the blade's flank, along which the tool is to lie.
#pragma once

#include "toolpathstrategies/multiblade/cuts/krcut.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

// Not so where the ball touches the blade's tip from above.
bool IsOnFlank(const krToolPosition& position);

class krBarrelContacts {
 public:
  // The ball counts as touching up to the distance from the blade. The flutes are to reach as high above the
  // place that they touch as layers lie apart.
  krBarrelContacts(const krContactAndNormalFinder& blades, const krStaticPosCreator& tool, double distance,
                   double layerDistance);

  // Gives the positions their reference points and normals, and how far the tool has to lean there. Where the
  // ball touches the blade's tip from above, the normal is the hub's.
  void Find(krCut& cut) const;

 private:
  bool FindContact(krToolPosition& position) const;
  double FindLeastLean(const krToolPosition& position) const;

  const krContactAndNormalFinder& blades_;
  const krStaticPosCreator& tool_;
  double ballRadius_, distance_;
  double lowestLean_;
};

}  // namespace RotConfSpace
