// What the slicer works on, and how finely. Lengths are in the units of the body.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "engine/slicer/krcollcheck2manifold.h"
#include "engine/slicer/krlayerdefinition.h"

namespace RotConfSpace {

class krRayProbe;

struct krSlicerParams {
  misc::krAutoPointer<krLayerDefinition> layer;

  // Tells where the tool collides: a check of single places, or a probe that sees whole rays.
  misc::krAutoPointer<krCollCheck2Manifold> collCheck;
  misc::krAutoPointer<krRayProbe> rayProbe;
  // The same on a layer a little deeper, by more than the facets of round faces stray from them. Where such a
  // face nearly lies in the layer, the tool would be free above each facet: where that shows, gaps along the
  // rays only count if it is free here as well. Without this check all do.
  misc::krAutoPointer<krCollCheck2Manifold> deeperCheck;
  // The body nearly repeats itself so often round a periodic layer: one sector tells where to look in the
  // others.
  int likeSectors = 1;
  bool wantsWitnesses = true;  // at the ends of rays; in the middle of a body they take long to find

  // False where only the lowest and the highest ray on which the tool collides count: no rays are put between
  // those that both collide.
  bool wantsOutlines = true;

  double toolRadius = 0;
  double calcTol = 0;
  double partSize = 0;  // the diagonal of the body's box

  // The heights where the rays begin and end. Without them the slicer looks for heights where the tool is
  // free.
  std::optional<double> vMin, vMax;
  // Heights that get a ray in any case: narrow places between the others would be found by chance only.
  std::vector<double> wantedHeights;

  // Values of 0 are chosen by the slicer.
  double maxRayDist = 0;       // between two rays, and between two places on a ray where the slicer looks
  double freeStep = 0;         // the same where the tool is free: no body is met on a shorter way only
  int32_t minSamples = 8;      // places on a ray where the slicer looks at least
  double minRayDist = 0;       // rays don't come closer, however the outline runs
  double linearDeviation = 0;  // of outlines from the straight lines between rays
  double endDeviation = 0;     // across the rays, of places where an outline turns back between two of them

  // Gaps along the rays that aren't wider are left out, and all others are followed from ray to ray, so that
  // a slot is found as a whole or not at all. With 0 gaps count from the tolerance on, but those that are
  // hardly wider aren't followed.
  double leastGap = 0;

  // Rising ranges of heights where the outlines count: elsewhere no rays are put between the first ones. All
  // heights without them.
  std::optional<std::vector<std::pair<double, double>>> outlineHeights;

  bool HasEndDeviation() const { return endDeviation > linearDeviation; }
  // Outlines bend round the tool. On a longer way than this one they may stray by the end deviation and come
  // back.
  double GetOutlineStep() const {
    return HasEndDeviation() ? std::min(maxRayDist, 2 * std::sqrt(toolRadius * endDeviation)) : maxRayDist;
  }
};

}  // namespace RotConfSpace
