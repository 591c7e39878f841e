// Finds where a tool collides on a layer, ray by ray.
//
// Rays stand closer where the outline bends or where intervals come and go. One thread and many give the same
// rays.
#pragma once

#include "engine/slicer/krrotaryconfigurationspace.h"
#include "engine/slicer/krslicerparams.h"
#include "misc/krupdatehandlerexecutant.h"

namespace RotConfSpace {

class KR_EXPORT krSlicer {
 public:
  using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

  // Raises krTpengineEx for parameters that would never come to an end.
  explicit krSlicer(const krSlicerParams& params);

  // Replaces the rays. They reach beyond the layer's range as far as the tool collides, unless the parameters
  // set a height. Returns whether the tool collides anywhere. The progress may be empty.
  bool CreateRays(std::list<krRay>& rays, const Progress& progress) const;
  // The same inside the layer's own range; what reaches beyond is cut off there.
  void CreateRotaryConfigurationSpace(krRotaryConfigurationSpace& space, const Progress& progress = {}) const;

 private:
  krSlicerParams params_;
};

// Creates the rays as soon as it is made.
struct krSlicerCreateRaysCacheJob {
  krSlicerCreateRaysCacheJob(std::list<krRay>& rays, bool& success, const krSlicer& slicer,
                             const krSlicer::Progress& progress) {
    success = slicer.CreateRays(rays, progress);
  }
};

}  // namespace RotConfSpace
