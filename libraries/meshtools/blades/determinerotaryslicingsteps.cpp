/*
 * Finds the heights between hub (0) and shroud (1) at which a blade should be sliced, closer
 * together where it bends more. The blade is first cut by lines that run from hub to shroud. Each
 * inner point of an open cut then gives one sample: its relative height and the longest step
 * allowed there. Sorted by height, the samples go to the point distributor, which turns them into
 * the slicing values.
 */
#include <algorithm>

#include "mathdef/krpointdistributor.h"
#include "meshtools/blades/bladeslicing.h"
#include "meshtools/blades/curvechords.h"
#include "meshtools/blades/krpolylinemorphingstrategy.h"
#include "meshtools/slicing/krrotaryslicenotoolcalculator.h"
#include "platform/os/debugoutput.h"

namespace meshtools {
namespace {

using Spacing = cadcam::krPointDistributor::Spacing;
using CutType = krRotarySliceNoToolResult::CutType;

// Cuts from hub to shroud show how the blade is bent that way.
krRotarySliceNoToolResult SliceAcrossLayers(const krBladeSlicingInput& input) {
  krRotarySliceNoToolPrivateParams params;
  params.PreparedMesh = input.preparedBlade;
  params.PreparedMeshBox = input.blade->GetBoundingBox();
  params.SetRotaryAxisBasePoint(input.space.GetOrigin());
  params.SetRotaryAxisDirection(input.space.GetRotationAxis());
  params.SetFloorContour(input.hub);
  params.ShroudContour = input.shroud;
  params.SetTolerance(input.tolerance);
  params.IgnoreCutDirection = true;
  // The values run from 0.1 to 0.9; 0 and 1 would cut along the blade's trailing and leading
  // edges.
  for (int i = 1; i < 10; ++i) params.OffsetBlendValues.push_back(i / 10.0);
  krVerticalPolylineMorphingStrategy strategy(input.blade, input.space);
  return std::move(*CalculateRotarySlices(params, strategy));
}

}  // namespace

std::vector<double> DetermineRotarySlicingSteps(const krBladeSlicingInput& input) {
  constexpr double kLongestStep = 0.1;
  const auto hub = RotConfSpace::krContour::FromPolyLine(*input.hub);
  const auto shroud = RotConfSpace::krContour::FromPolyLine(*input.shroud);
  std::vector<Spacing> spacing;
  for (const auto& layer : SliceAcrossLayers(input).Layers) {
    for (const auto& cut : layer.Cuts) {
      // Each point needs a neighbour on both sides, and writing i + 1 keeps an empty cut from
      // wrapping below zero.
      for (size_t i = 1; i + 1 < cut.Points.size() && cut.Type == CutType::Open; ++i) {
        const auto &previous = cut.Points[i - 1].position, &point = cut.Points[i].position,
                   &next = cut.Points[i + 1].position;
        if (previous == point || next == point) {
          os::WriteDebugOutput(L"skip: " + std::to_wstring(i) + L"\n");
          continue;
        }
        const double fromHub = hub->GetSignedDistance(input.space, point);
        // At 3 from the hub and -7 from the shroud the width is 10 and the position 0.3.
        const double width = fromHub - shroud->GetSignedDistance(input.space, point);
        KR_ASSERT(width > 0);
        const double chord = EstimateLongestChord(previous, point, next, input.tolerance);
        // A chord of 0.5 on a width of 10 gives a step of 0.05; one of 4, or an infinite one from
        // points in line, is held at 0.1.
        spacing.push_back({fromHub / width, std::min(chord / width, kLongestStep)});
      }
    }
  }
  // The samples come cut by cut, so the heights start over with each cut and must be put in order.
  std::ranges::sort(spacing, {}, &Spacing::position);
  return cadcam::krPointDistributor::DistributePointsScaled(0, 1, spacing);
}

}  // namespace meshtools
