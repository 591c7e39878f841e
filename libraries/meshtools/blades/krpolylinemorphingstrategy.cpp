/*
 * Makes profiles for layers between hub and shroud in two ways: by blending both contours as a
 * whole, or by joining one point on each with a straight line. In both classes SetInput prepares
 * the two contours and Offset only reads them, so SetInput has to come first.
 */
#include "meshtools/blades/krpolylinemorphingstrategy.h"

#include "meshtools/revolved/krcontourutilities.h"
#include "meshtools/silhouettes/partitionbladesilhouette.h"

namespace meshtools {
namespace {

using PolyLine2d = cadcam::kr2dPolyLine<double>;
using RotConfSpace::krContour;
using RotConfSpace::krContourUtilities;

}  // namespace

void krPolylineMorphingStrategy::SetInput(const Input& input) {
  hub_ = krContourUtilities::OffsetContour(krContour::FromPolyLine(*input.floor), input.firstFloorOffset,
                                           input.tolerance);
  shroud_ = krContourUtilities::OffsetContour(krContour::FromPolyLine(*input.shroud), input.shroudOffset,
                                              input.tolerance);
  // Changes both contours in place, and only after the offsets, which move the ends.
  krContourUtilities::ExtendToCommonEnds(*hub_, *shroud_);
}

krPolylineMorphingStrategy::Contour krPolylineMorphingStrategy::Offset(double value) const {
  return misc::MakeAutoPointer<PolyLine2d>(
      krContourUtilities::MorphContours(hub_, shroud_, value)->ToPolyLine());
}

// Only the floor and the shroud of the input count here; its offsets and tolerance aren't used.
void krVerticalPolylineMorphingStrategy::SetInput(const Input& input) {
  constexpr double kGap = 1e-12;
  hub_.profile = krContour::FromPolyLine(*input.floor);
  shroud_.profile = krContour::FromPolyLine(*input.shroud);
  // Must come before the ranges are set: they are lengths along the profiles, which would shift if
  // a start were extended later.
  krContourUtilities::ExtendToCommonEnds(*hub_.profile, *shroud_.profile);
  const RotConfSpace::krBladeSilhouette silhouette = RotConfSpace::PartitionBladeSilhouette(
      space_.GetOrigin(), space_.GetRotationAxis(), {blade_}, *hub_.profile, kGap);
  const PolyLine2d &trailing = silhouette.trailingEdge, &leading = silhouette.leadingEdge;
  // The ends of both edges are read below, which needs at least one point in each.
  if (trailing.GetPoints().empty() || leading.GetPoints().empty()) throw krcadcamException(2230);
  const auto setRange = [](Range& range, const krContour::Point& trailingEnd,
                           const krContour::Point& leadingEnd) {
    range.trailing = range.profile->GetTAtPoint(trailingEnd.x, trailingEnd.y);
    range.leading = range.profile->GetTAtPoint(leadingEnd.x, leadingEnd.y);
    KR_ASSERT(range.leading >= range.trailing);
  };
  // The edges are taken to run from hub to shroud, so their first points belong to the hub and
  // their last to the shroud.
  setRange(hub_, trailing.GetPoints().front(), leading.GetPoints().front());
  setRange(shroud_, trailing.GetPoints().back(), leading.GetPoints().back());
}

krVerticalPolylineMorphingStrategy::Contour krVerticalPolylineMorphingStrategy::Offset(double value) const {
  auto line = misc::MakeAutoPointer<PolyLine2d>();
  for (const Range* range : {&hub_, &shroud_}) {
    // With the trailing edge at 2 and the leading edge at 10, a value of 0.25 gives 2 + 8 * 0.25 =
    // 4. Each profile has its own range, so the line follows the slant of the edges.
    const double t = range->trailing + (range->leading - range->trailing) * value;
    line->AddPoint(range->profile->FindT(t).GetPoint());
  }
  return line;
}

}  // namespace meshtools
