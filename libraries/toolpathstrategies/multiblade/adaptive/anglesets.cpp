/*
 * Picks angles out of interval sets, which are flat lists of low and high ends in pairs. The
 * circle of azimuths makes this harder: MakeAzimuthSet cuts a range at pi to fit the stored form,
 * JoinAzimuths puts the halves together again, and FindNearest then measures round the circle.
 * Where nothing fits, the result is an empty range, set or optional, which callers have to check
 * for.
 */
#include "toolpathstrategies/multiblade/adaptive/anglesets.h"

#include <cmath>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/krangles.h"

namespace RotConfSpace {
namespace {

using cadcam::krContourArcFitterInternal::AddInterval;
using cadcam::krContourArcFitterInternal::IntersectIntervals;
using mathdef::kPi;
using mathdef::PositiveModulo;

constexpr double kTurn = 2 * kPi;

// As azimuths of one turn.
krAngleSet MakeAzimuthSet(const krAngleRange& range) {
  if (range.IsEmpty()) return {};
  const double width = range.high - range.low;
  if (width >= kTurn) return {-kPi, kPi};
  const double low = mathdef::NormalizeAngleSigned(range.low), high = low + width;
  krAngleSet set;
  AddInterval(set, low, std::min(high, kPi));
  // The range 3 to 4 becomes [3, pi] and [-pi, -2.28]. For one that ends before pi this second
  // interval runs backwards and holds nothing.
  AddInterval(set, -kPi, high - kTurn);
  return set;
}

// In rising order, with those that meet at pi joined to the last one.
std::vector<krAngleRange> JoinAzimuths(const krAngleSet& set) {
  std::vector<krAngleRange> ranges;
  for (size_t i = 0; i < set.size(); i += 2) ranges.push_back({set[i], set[i + 1]});
  // MakeAzimuthSet writes these same constants, so an exact comparison finds its cuts. {-pi,
  // -2.28, 3, pi} becomes the single range 3 to 4, with its high beyond pi.
  if (ranges.size() > 1 && ranges.front().low == -kPi && ranges.back().high == kPi) {
    ranges.back().high = ranges.front().high + kTurn;
    ranges.erase(ranges.begin());
  }
  return ranges;
}

// Of the azimuth from the interval, on the shorter way round.
double GetDistance(const krAngleRange& range, double azimuth) {
  // Measured upwards from low, so a range beyond pi needs no special case: for 3 to 4 the azimuth
  // -3 lies 0.28 above low, which is inside.
  const double behind = PositiveModulo(azimuth - range.low, kTurn), width = range.high - range.low;
  return behind <= width ? 0 : std::min(behind - width, kTurn - behind);
}

// The result points into the vector, which therefore has to outlive it and stay unchanged.
const krAngleRange* FindNearest(const std::vector<krAngleRange>& ranges, double azimuth) {
  const auto nearest = std::min_element(ranges.begin(), ranges.end(), [&](const auto& a, const auto& b) {
    return GetDistance(a, azimuth) < GetDistance(b, azimuth);
  });
  return nearest == ranges.end() ? nullptr : &*nearest;
}

}  // namespace

krAngleRange Intersect(const krAngleRange& a, const krAngleRange& b) {
  return {std::max(a.low, b.low), std::min(a.high, b.high)};
}

std::optional<double> FindNearestAngle(const krAngleSet& set, double angle) {
  std::optional<double> nearest;
  for (size_t i = 0; i < set.size(); i += 2) {
    const double inside = std::clamp(angle, set[i], set[i + 1]);
    // Strictly closer, so of two equally near intervals the earlier one wins: from {0, 1, 2, 3}
    // the angle 1.5 gets 1.
    if (!nearest || std::abs(inside - angle) < std::abs(*nearest - angle)) nearest = inside;
  }
  return nearest;
}

std::optional<double> FindNearestAzimuth(const krAngleSet& set, double azimuth) {
  const std::vector<krAngleRange> ranges = JoinAzimuths(set);
  const krAngleRange* nearest = FindNearest(ranges, azimuth);
  if (!nearest) return {};
  const double behind = PositiveModulo(azimuth - nearest->low, kTurn), width = nearest->high - nearest->low;
  if (behind <= width) return mathdef::NormalizeAngleSigned(azimuth);
  // On a tie low wins. A joined range may end beyond pi, hence the normalizing.
  return mathdef::NormalizeAngleSigned(behind - width < kTurn - behind ? nearest->high : nearest->low);
}

krAngleRange FindLongestPiece(const krAngleSet& set, const krAngleRange& range) {
  krAngleRange longest;
  for (size_t i = 0; i < set.size(); i += 2) {
    const krAngleRange piece = Intersect({set[i], set[i + 1]}, range);
    if (!piece.IsEmpty() && (longest.IsEmpty() || piece.high - piece.low > longest.high - longest.low))
      longest = piece;
  }
  return longest;
}

krAngleRange FindNearestAzimuthPiece(const krAngleSet& set, const krAngleRange& range, double reference) {
  krAngleSet common = set;
  IntersectIntervals(common, MakeAzimuthSet(range));
  const std::vector<krAngleRange> pieces = JoinAzimuths(common);
  const krAngleRange* nearest = FindNearest(pieces, reference);
  return nearest ? *nearest : krAngleRange();
}

krAngleSet GetWidePolarAngles(const collMap::krSweepPolySet& region) {
  constexpr double kThinnest = 0.001;  // of the greatest width
  constexpr double kMargin = 1e-12;    // sections at the very ends are empty
  const collMap::krSweepPolySet byPolar = Transpose(region);
  const auto& columns = byPolar.GetColumns();
  const auto getWidth = [](const collMap::krSweepPolySet::krColumn& column) {
    double width = 0;
    for (size_t i = 0; i < column.boundaries.size(); i += 2)
      width += column.boundaries[i + 1] - column.boundaries[i];
    return width;
  };
  double widest = 0;
  for (const auto& column : columns) widest = std::max(widest, getWidth(column));
  krAngleRange wide;
  for (size_t i = 0; i + 1 < columns.size(); ++i) {
    // This trims thin columns at the outer ends only: wide spans everything from the first wide
    // column to the last, so thin ones in between stay in. With a greatest width of 2, thin means
    // below 0.002.
    if (getWidth(columns[i]) < kThinnest * widest) continue;
    wide.Extend(columns[i].x);
    wide.Extend(columns[i + 1].x);
  }
  krAngleSet angles;
  const krAngleSet all = GetYProjection(region);
  for (size_t i = 0; i < all.size(); i += 2) {
    const krAngleRange piece = Intersect({all[i], all[i + 1]}, wide);
    AddInterval(angles, piece.low + kMargin, piece.high - kMargin);
  }
  return angles;
}

}  // namespace RotConfSpace
