/*
 * Finds a ray's ends on a body of nearly equal sectors by searching a single one. The sector's
 * ends are repeated all round as expected places, and FollowEnds looks for the real ends beside
 * them. The result is tested at the hints and narrow places; if one disagrees, or following fails,
 * the whole ray is searched.
 */
#include "engine/slicer/krlikesectorprobe.h"

#include <algorithm>

#include "engine/slicer/krsectorlayerdefinition.h"

namespace RotConfSpace {
namespace {

krSlicerParams GetSectorParams(krSlicerParams params) {
  params.layer = misc::MakeAutoPointer<krSectorLayerDefinition>(params.layer, params.likeSectors);
  // Only the place and direction of the sector's ends are used further on.
  params.wantsWitnesses = false;
  return params;
}

// The ends must stand in rising u. With an opening end at 1 and a closing one at 2, 1.5 collides
// because the next end closes; 3 is free because the last one does.
bool CollidesAt(const std::vector<krRayEnd>& ends, double u, bool collidesWithoutEnds) {
  if (ends.empty()) return collidesWithoutEnds;
  const auto next = std::ranges::lower_bound(ends, u, {}, &krRayEnd::u);
  return next == ends.end() ? ends.back().opens : !next->opens;
}

}  // namespace

krLikeSectorProbe::krLikeSectorProbe(const krSlicerParams& params)
    : krManifoldRayProbe(params),
      params_(params),
      sectorParams_(GetSectorParams(params)),
      sector_(sectorParams_) {}

std::vector<krRayEnd> krLikeSectorProbe::FindEnds(double v, double from, double to,
                                                  const std::vector<double>& hints) {
  const double end = sectorParams_.layer->GetUMax();
  std::vector<double> sectorHints;
  std::ranges::copy_if(hints, std::back_inserter(sectorHints), [&](double hint) { return hint < end; });
  const auto ends = RepeatEnds(v, sector_.FindEnds(v, from, end, sectorHints));
  // What only other sectors have is found where a neighbouring ray or a narrow place hints at it.
  const bool collides = ends && ends->empty() && Collides(from, v);
  const auto isRight = [&](double hint) { return CollidesAt(*ends, hint, collides) == Collides(hint, v); };
  if (ends && std::ranges::all_of(hints, isRight) &&
      std::ranges::all_of(params_.collCheck->GetNarrowPlaces(v), isRight))
    return *ends;
  return krManifoldRayProbe::FindEnds(v, from, to, hints);
}

std::optional<std::vector<krRayEnd>> krLikeSectorProbe::RepeatEnds(double v,
                                                                   const std::vector<krRayEnd>& sectorEnds) {
  // A ray without ends is a valid result, but FollowEnds returns nothing for it, which would count
  // as failure.
  if (sectorEnds.empty()) return std::vector<krRayEnd>();
  const double width = sectorParams_.layer->GetUMax() - sectorParams_.layer->GetUMin();
  krRay ray(v), same(v);
  for (int i = 0; i < params_.likeSectors; ++i) {
    for (const krRayEnd& end : sectorEnds) {
      for (krRay* expected : {&ray, &same}) expected->AddPosition(end.u + i * width, end.opens);
    }
  }
  return FollowEnds(v, FindDifferences(ray, same));
}

std::optional<krRayEnd> krLikeSectorProbe::FindEndNear(double u, double v, bool opens) {
  // A length, divided by the length of one unit of u to become a step in u.
  const double uTolerance = kEndTolerance * params_.calcTol / params_.layer->GetUDistance(0, 1, v);
  const auto change = params_.collCheck->FindChangeNear(u, v, opens, uTolerance);
  if (!change) return {};
  return krRayEnd{change->u, opens, change->witness};
}

}  // namespace RotConfSpace
