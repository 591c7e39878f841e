/*
 * Builds new surfaces out of existing ones: one surface in place of several, or an untrimmed piece
 * of a single one. A merge gathers all entities in one list, tries a fit to sampled points and
 * normals if asked to, and otherwise hands the whole surfaces to a joining constructor. The result
 * is then turned so that its outer side agrees with that of the entity that started the merge.
 */
#include <cmath>

#include "nurbs/surfaces/krsurfent.h"

namespace {

using Point = krSurfEnt::Point;

// Samples of the trimmed surfaces, in equal steps of their parameters.
krSurfaceInt FitToSamples(const std::vector<krSurfEnt>& entities, double tolerance) {
  constexpr int kSteps = 99;
  std::vector<Point> points, normals;
  for (const krSurfEnt& entity : entities) {
    if (entity.ContainsPoleInsideTrimLoop()) {
      throw misc::krException(
          0, L"nlibSurfEntMain::GetMergedSurfaceApproximate: Surface Contains Pole inside trimmLoop");
    }
    const std::array<bool, 4> poles = entity.FindPoles();
    // A pole moves its end of the loop inwards by one step, because Su x Sv vanishes there and
    // GetNormal would raise. With a pole at low u only, i runs from 1 to 99, so the first u lies
    // 1/99 of the range inside.
    for (int i = poles[0]; i <= kSteps - poles[1]; ++i) {
      for (int j = poles[2]; j <= kSteps - poles[3]; ++j) {
        const double s = static_cast<double>(i) / kSteps, r = static_cast<double>(j) / kSteps;
        const double u = (1 - s) * entity.GetMinU() + s * entity.GetMaxU();
        const double v = (1 - r) * entity.GetMinV() + r * entity.GetMaxV();
        if (!entity.IsInside({u, v})) continue;
        points.push_back(entity.GetPoint(u, v));
        normals.push_back(entity.GetNormal(u, v));
      }
    }
  }
  return krSurfaceInt(points, normals, 0.5 * tolerance);
}

krSurfaceInt MakeOne(const std::vector<krSurfEnt>& entities, double tolerance, bool approximate) {
  if (approximate) {
    try {
      return FitToSamples(entities, tolerance);
    } catch (const misc::krException&) {
      // Joining them may still work.
    }
  }
  try {
    std::vector<krSurfaceInt> surfaces;
    for (const krSurfEnt& entity : entities) surfaces.push_back(entity.GetSurface());
    return krSurfaceInt(surfaces, tolerance);
  } catch (const misc::krException&) {
    throw misc::krException(0, L"Cannot build surface by set of surfaces with needed tolerance.");
  }
}

Point GetOuterNormal(const krSurfEnt& entity, double u, double v) {
  const Point normal = entity.GetNormal(u, v);
  return entity.IsReversed() ? -normal : normal;
}

}  // namespace

krSurfEnt krSurfEnt::MergeWith(const std::vector<krSurfEnt>& others, double tolerance,
                               bool approximate) const {
  std::vector<krSurfEnt> entities = others;
  entities.push_back(*this);
  krSurfEnt merged(MakeOne(entities, tolerance, approximate), 0.1 * tolerance);
  // In the middle of this surface both have the same outer side.
  const double u = 0.5 * (GetMinU() + GetMaxU()), v = 0.5 * (GetMinV() + GetMaxV());
  // The distance is unlimited because a fitted surface need not pass through this point exactly.
  const kit::ParameterPoint place = merged.ProjectPoint(GetPoint(u, v), INFINITY);
  // GetNormal ignores the reversed flag, so both normals are turned outwards before they are
  // compared. A product near zero counts as agreement.
  if (GetOuterNormal(merged, place.x, place.y).Dot(GetOuterNormal(*this, u, v)) < -1e-12)
    merged.SetReversed(true);
  return merged;
}

krSurfEnt krSurfEnt::GetUntrimmedPatch(double tolerance) const {
  // Holes may reach beyond the outline.
  cadcam::kr2dBoundingBox<double> range = range_;
  for (size_t i = 0; i < GetTrimLoopCount(); ++i) {
    const krTrimLoopInt& loop = surface_.GetTrimLoop(i);
    range.Extend({loop.GetMinU(), loop.GetMinV()});
    range.Extend({loop.GetMaxU(), loop.GetMaxV()});
  }
  krSurfaceInt patch(surface_, kit::Interval{range.min.x, range.max.x}, {range.min.y, range.max.y},
                     tolerance);
  patch.SetReversed(IsReversed());
  return krSurfEnt(patch, tolerance);
}
