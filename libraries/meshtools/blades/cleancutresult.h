// Brings the layers of a rotary slicing into an order in which cuts of neighbouring layers fit together.
#pragma once

#include <numbers>

#include "meshtools/slicing/krrotaryslicenotoolparams.h"

namespace meshtools {

using krCutLayers = std::vector<krRotarySliceNoToolResult::Layer>;

inline constexpr double kTurn = 2 * std::numbers::pi;  // of u

// Drops cuts that lie within the tolerance of another one of their layer; of two that cover each other the
// shorter.
KR_EXPORT void RemoveCoveredCuts(krCutLayers& layers, double tolerance);
// How many cuts a layer has as a rule. At least one layer.
KR_EXPORT size_t GetMedianCutCount(const krCutLayers& layers);
// Drops layers with another number of cuts.
KR_EXPORT void KeepMedianLayers(krCutLayers& layers);
// Drops layers that run out of the mesh on their way: with more open cuts than usual, or fewer where most
// are open, or clearly shorter than the layers on both sides.
KR_EXPORT void KeepWholeLayers(krCutLayers& layers);
// Whether more cuts are closed than open.
KR_EXPORT bool AreMostCutsClosed(const krCutLayers& layers);
// By the angles of their lowest points, from the largest gap on.
KR_EXPORT void SortCutsByAngle(krCutLayers& layers);

// For each blade the number of its cut in each layer: cuts belong together where each is the other's nearest.
// Raises where a blade misses a layer. Layers have as many cuts each.
KR_EXPORT std::vector<std::vector<size_t>> LinkCuts(const krCutLayers& layers);

// Makes the cuts of a blade run the same way, the first one counter-clockwise in the plane of u and v. Closed
// ones start beside each other at their lowest points. All become open or all closed, as most of them are.
KR_EXPORT void HomogenizeCuts(krCutLayers& layers, const std::vector<std::vector<size_t>>& blades);

}  // namespace meshtools
