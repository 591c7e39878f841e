/*
 * Maps the parameters of one surface onto those of the surface below it. Tables of blade ends or
 * of distances along v are turned into splines once, when a map is built; TransformUV then only
 * reads them, within the range that IsEvaluationValid admits. The helical map needs no table: it
 * gets both parameters from u alone.
 */
#include "meshtools/blades/kruvtransformedspline.h"

#include <algorithm>
#include <cmath>

#include "mathdef/krangles.h"
#include "misc/krstring.h"

namespace meshtools {
namespace {

using UV = cadcam::krTPoint2d<double>;

bool IsWithin(double value, double low, double high) {
  return value >= low - 1e-12 && value <= high + 1e-12;
}

}  // namespace

krHorizUTransformation::krHorizUTransformation(const krStartHalfTable& table, bool isPeriodic)
    : isPeriodic_(isPeriodic) {
  constexpr double kNearEnd = 0.1;
  for (size_t i = 0; i < table.vValues.size(); ++i) {
    const double half = table.halfValues[i];
    // Both values are kept on one side of their seam, since the spline interpolates between rows:
    // 0.98 followed by 0.01 is stored as -0.02 and 0.01 and doesn't sweep through 0.5.
    start_.Insert(table.vValues[i], mathdef::WrapToNearest(0, table.startValues[i], 1));
    half_.Insert(table.vValues[i], mathdef::WrapToNearest(0.5, half, 1));
    // A single such row is enough to switch the mapping of u off for every v.
    if (!isPeriodic && (half < kNearEnd || half > 1 - kNearEnd)) keepsU_ = true;
  }
}

bool krHorizUTransformation::IsEvaluationValid(double u, double v) const {
  const auto& elements = start_.GetElements();
  return IsWithinUnit(u) && !elements.empty() &&
         IsWithin(v, elements.front().parameter, elements.back().parameter);
}

krHorizUTransformation::UV krHorizUTransformation::TransformUV(double u, double v) const {
  KR_ASSERT(IsEvaluationValid(u, v));
  u = std::clamp(u, 0.0, 1.0);
  if (keepsU_) return {u, v};
  const double half = half_.Evaluate(v) - std::floor(half_.Evaluate(v));
  double start = start_.Evaluate(v) - std::floor(start_.Evaluate(v));
  // The start has to lie before the half, so that the width between them is not negative.
  if (start > half) start -= 1;
  const double width = half - start;
  // The first half of u covers the width, the second the rest of the round. With start -0.02 and
  // half 0.5 the width is 0.52: u = 0.25 gives 0.24, 0.5 gives 0.5 and 0.75 gives 0.74.
  const double inner = start + (u < 0.5 ? 2 * u * width : width + (2 * u - 1) * (1 - width));
  return {isPeriodic_ ? inner - std::floor(inner) : std::clamp(inner, 0.0, 1.0), v};
}

bool krSplineUVTransformation::IsEvaluationValid(double u, double v) const {
  const std::vector<double>&us = grid_.GetUParams(), &vs = grid_.GetVParams();
  return IsWithin(u, us.front(), us.back()) && IsWithin(v, vs.front(), vs.back());
}

krSplineUVTransformation::UV krSplineUVTransformation::TransformUV(double u, double v) const {
  KR_ASSERT(IsEvaluationValid(u, v), misc::ToString(u) + L", " + misc::ToString(v));
  return grid_.Evaluate(u, v);
}

krSplineUVTransformation CreateHeightCorrection(const krSplineSurfaceDistanceMap& map, bool isPeriodic) {
  const size_t rows = map.vValues.size();
  std::vector<double> heights(rows);
  size_t measured = 0;
  for (const std::vector<double>& distances : map.distances) {
    KR_ASSERT(distances.size() == rows);
    if (distances.back() <= 0) continue;  // a line without length has no heights
    ++measured;
    for (size_t j = 0; j < rows; ++j) heights[j] += distances[j] / distances.back();
  }
  KR_ASSERT(measured > 0);
  krSplineUVTransformation::Grid::Grid grid{map.uValues, {}, {}, isPeriodic};
  for (size_t j = 0; j < rows; ++j) {
    // The mean height becomes the parameter and the old v the value, which inverts the
    // measurement. Heights of 0.2 and 0.4 on two lines make 0.3, so asking for 0.3 returns the v
    // of this row.
    grid.vParams.push_back(heights[j] / static_cast<double>(measured));
    for (const double u : map.uValues) grid.values.push_back({u, map.vValues[j]});
  }
  return krSplineUVTransformation(krSplineUVTransformation::Grid(std::move(grid)));
}

krConstantUVTransformation::krConstantUVTransformation(const krSplineSurfaceDistanceMap& map) {
  for (size_t i = 0; i < map.uValues.size(); ++i) {
    const double length = map.distances[i].back();
    lengthAtU_.Insert(map.uValues[i], length);
    maxLength_ = std::max(maxLength_, length);
  }
}

bool krConstantUVTransformation::IsEvaluationValid(double u, double v) const {
  const auto& elements = lengthAtU_.GetElements();
  // A v beyond the end of a shorter line passes here; krUVTransformedSpline then asks the surface
  // below about the stretched v.
  return IsWithinUnit(v) && !elements.empty() &&
         IsWithin(u, elements.front().parameter, elements.back().parameter);
}

krHelicalUVTransformation::krHelicalUVTransformation(uint64_t turns, bool startsOpposite, bool isReversed)
    : turns_(turns), offset_(startsOpposite ? 0.5 : 0), isReversed_(isReversed) {
  // The descent is divided by turns - 1.
  KR_ASSERT(turns > 1);
}

double krHelicalUVTransformation::TurnU(double u) const {
  const double turned = std::fmod(offset_ + u, 1.0);
  return isReversed_ ? 1 - turned : turned;
}

krHelicalUVTransformation::UV krHelicalUVTransformation::TransformUV(double u, double) const {
  // Turn and place in the turn come from one number, so that they can't disagree.
  const double turn = u * static_cast<double>(turns_ + 1);
  // With 3 turns, turn runs from 0 to 4: up to 1 the clamp holds v at 1, from 3 on at 0, and turn
  // 2 lies halfway at 0.5.
  const double descent = std::clamp((turn - 1) / static_cast<double>(turns_ - 1), 0.0, 1.0);
  return {TurnU(turn - std::floor(turn)), 1 - descent};
}

std::vector<double> krHelicalUVTransformation::TransformEntriesU(std::vector<double> entries) const {
  const size_t count = entries.size();
  // TurnU undoes itself, whether it shifts by half a round, reverses or both, so it also leads
  // from the entries below back to places within a turn.
  for (double& u : entries) u = TurnU(u);
  for (uint64_t turn = 1; turn <= turns_; ++turn) {
    // An entry at 0.25 with 3 turns recurs at 1.25, 2.25 and 3.25; the division by 4 below brings
    // them to 0.0625 up to 0.8125.
    for (size_t i = 0; i < count; ++i) entries.push_back(entries[i] + static_cast<double>(turn));
  }
  std::sort(entries.begin(), entries.end());
  entries.erase(std::unique(entries.begin(), entries.end()), entries.end());
  for (double& u : entries) u /= static_cast<double>(turns_ + 1);
  return entries;
}

}  // namespace meshtools
