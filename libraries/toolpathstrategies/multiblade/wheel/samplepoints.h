// Surfaces as clouds of points, for maps of where a tilted tool collides.
#pragma once

#include <functional>

#include "collision/collmap/krvirtualrotator.h"
#include "meshtools/krmeshes.h"
#include "misc/krupdatehandlerexecutant.h"

namespace RotConfSpace {

// Points all over the meshes, so close that no edge between neighbours is longer than 0.7 times the length,
// in the rotator's frame. Each mesh has its points once, sorted as they were before they were turned. A
// length that isn't positive raises, and so does a triangle whose corner isn't there, and a length so small
// that memory would run out. Only with progress can the host cancel.
//
// With the distance of a point from all places from which the maps are made, points far from these may lie
// farther apart: by what a map can't tell apart from there.
std::vector<cadcam::krTPoint3d<double>> SamplePoints(
    double length, const collMap::krVirtualRotator& rotator, const meshtools::krMeshes& meshes,
    interact::krUpdateHandlerExecutant* progress = nullptr,
    const std::function<double(const cadcam::krTPoint3d<double>&)>& getDistance = {});

}  // namespace RotConfSpace
