// Where the layers above have left stock, a cut may take several of them at once, high up on its flutes.
#pragma once

#include "engine/link/krblankmap.h"
#include "engine/link/krlinkcollisionutils.h"
#include "engine/link/krtooloutline.h"
#include "misc/krupdatehandlerexecutant.h"

struct krStepOptions {
  // What flutes may take at once, from the tip up. Tools that lean reach up higher: they may take all that
  // stands no higher than the layer above the cut, along the normals of its points.
  double depth, layerHeight;
  double fastestTurn = 1e308;  // in radians for each unit of the way
};

// Before it would take more, the tool goes up along its axis, clears its way in steps, there and back, and
// goes on from where it was. What that takes is gone for the cuts beside it, too. Not where the tool would
// touch something on that way, nor for places that it has soon passed.
void CutInSteps(const krBlankMap& blank, const krToolOutline& tool, const krStepOptions& options,
                TPCuts& cuts, krLinkCollisionUtils& collisions, interact::krUpdateHandlerExecutant& progress);
