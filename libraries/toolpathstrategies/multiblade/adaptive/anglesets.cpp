#include "toolpathstrategies/multiblade/adaptive/anglesets.h"

#include <cmath>
#include <set>
#include <utility>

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
  AddInterval(set, -kPi, high - kTurn);
  return set;
}

// Of the azimuth from the interval, on the shorter way round.
double GetDistance(const krAngleRange& range, double azimuth) {
  const double behind = PositiveModulo(azimuth - range.low, kTurn), width = range.high - range.low;
  return behind <= width ? 0 : std::min(behind - width, kTurn - behind);
}
double GetDistance(const krAngleRange& a, const krAngleRange& b) {
  const double behind = PositiveModulo(b.low - a.low, kTurn), ahead = PositiveModulo(a.low - b.low, kTurn);
  return std::max(0.0, std::min(behind - (a.high - a.low), ahead - (b.high - b.low)));
}

const krAngleRange* FindNearest(const std::vector<krAngleRange>& ranges, double azimuth) {
  const auto nearest = std::min_element(ranges.begin(), ranges.end(), [&](const auto& a, const auto& b) {
    return GetDistance(a, azimuth) < GetDistance(b, azimuth);
  });
  return nearest == ranges.end() ? nullptr : &*nearest;
}

// The intervals of successive sets, and which of them go on in the next set.
class AzimuthChain {
 public:
  explicit AzimuthChain(const std::vector<krAngleSet>& sets) : links_(sets.size() + 1) {
    for (const krAngleSet& set : sets) {
      ranges_.push_back(JoinAzimuths(set));
      isRemoved_.emplace_back(ranges_.back().size(), false);
    }
    for (size_t i = 1; i < sets.size(); ++i) Link(ranges_[i - 1], ranges_[i], links_[i]);
  }

  // Removing intervals of one set changes what those of the next are linked with.
  void Prune() {
    for (size_t i = 0; i < ranges_.size(); ++i) PruneSet(i);
    for (size_t i = ranges_.size(); i-- > 0;) PruneSet(i);
  }

  krAngleSet GetSet(size_t i) const {
    krAngleSet set;
    for (size_t k = 0; k < ranges_[i].size(); ++k) {
      if (isRemoved_[i][k]) continue;
      const krAngleSet part = MakeAzimuthSet(ranges_[i][k]);
      for (size_t j = 0; j < part.size(); j += 2) AddInterval(set, part[j], part[j + 1]);
    }
    return set;
  }

 private:
  // Numbers of an interval and of one of the next set.
  using Links = std::set<std::pair<size_t, size_t>>;
  using Ranges = std::vector<krAngleRange>;

  // Intervals that overlap, then those that have none but are the closest to each other.
  static void Link(const Ranges& before, const Ranges& after, Links& links) {
    std::vector<bool> isBeforeLinked(before.size()), isAfterLinked(after.size());
    const auto add = [&](size_t a, size_t b) {
      links.emplace(a, b);
      isBeforeLinked[a] = isAfterLinked[b] = true;
    };
    for (size_t b = 0; b < after.size(); ++b) {
      for (size_t a = 0; a < before.size(); ++a) {
        if (GetDistance(before[a], after[b]) == 0) add(a, b);
      }
    }
    for (size_t b = 0; b < after.size(); ++b) {
      if (isAfterLinked[b]) continue;
      size_t nearest = before.size();
      double gap = 1e308;
      for (size_t a = 0; a < before.size(); ++a) {
        const double distance = GetDistance(before[a], after[b]);
        if (!isBeforeLinked[a] && distance < gap) nearest = a, gap = distance;
      }
      if (nearest == before.size()) continue;
      const bool isNearest = std::none_of(after.begin(), after.end(), [&](const krAngleRange& other) {
        return GetDistance(before[nearest], other) < gap;
      });
      if (isNearest) add(nearest, b);
    }
  }

  void PruneSet(size_t i) {
    const size_t count = ranges_[i].size();
    std::vector<int> linkedSides(count);
    for (size_t k = 0; k < count; ++k) {
      const auto isBehind = [k](const auto& link) { return link.second == k; };
      const auto isAhead = [k](const auto& link) { return link.first == k; };
      linkedSides[k] = std::any_of(links_[i].begin(), links_[i].end(), isBehind) +
                       std::any_of(links_[i + 1].begin(), links_[i + 1].end(), isAhead);
    }
    const int best = count == 0 ? 0 : *std::max_element(linkedSides.begin(), linkedSides.end());
    for (size_t k = 0; k < count; ++k) {
      if (linkedSides[k] == best) continue;
      isRemoved_[i][k] = true;
      std::erase_if(links_[i], [k](const auto& link) { return link.second == k; });
      std::erase_if(links_[i + 1], [k](const auto& link) { return link.first == k; });
    }
  }

  std::vector<Ranges> ranges_;
  std::vector<std::vector<bool>> isRemoved_;
  std::vector<Links> links_;  // from the set before to each set
};

}  // namespace

krAngleRange Intersect(const krAngleRange& a, const krAngleRange& b) {
  return {std::max(a.low, b.low), std::min(a.high, b.high)};
}

std::vector<krAngleRange> JoinAzimuths(const krAngleSet& set) {
  std::vector<krAngleRange> ranges;
  for (size_t i = 0; i < set.size(); i += 2) ranges.push_back({set[i], set[i + 1]});
  if (ranges.size() > 1 && ranges.front().low == -kPi && ranges.back().high == kPi) {
    ranges.back().high = ranges.front().high + kTurn;
    ranges.erase(ranges.begin());
  }
  return ranges;
}

std::optional<double> FindNearestAngle(const krAngleSet& set, double angle) {
  std::optional<double> nearest;
  for (size_t i = 0; i < set.size(); i += 2) {
    const double inside = std::clamp(angle, set[i], set[i + 1]);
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

void RestrictToHalfCircle(krAngleSet& set, double azimuth) {
  IntersectIntervals(set, MakeAzimuthSet({azimuth - kPi / 2, azimuth + kPi / 2}));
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

void RemoveUnlinkedAzimuths(std::vector<krAngleSet>& sets) {
  AzimuthChain chain(sets);
  chain.Prune();
  for (size_t i = 0; i < sets.size(); ++i) sets[i] = chain.GetSet(i);
}

}  // namespace RotConfSpace
