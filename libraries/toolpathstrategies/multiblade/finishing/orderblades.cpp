/*
 * Puts blades in order round the part, marks those beside a wide gap and chooses where closed cuts
 * begin. Sorting and marking both build a ring from the angles at which blades pass one t, but
 * sorting takes the middle of the range that the blades share, marking the middle of each blade's
 * own. Closed cuts are turned to a position near one edge and then opened.
 */
#include "toolpathstrategies/multiblade/finishing/orderblades.h"

#include <algorithm>
#include <map>
#include <optional>
#include <vector>

#include "mathdef/krangles.h"
#include "misc/krexception.h"

namespace RotConfSpace {

namespace {

constexpr double kTurn = 2 * mathdef::kPi;

std::pair<double, double> GetTRange(const krBlade& blade) {
  std::pair<double, double> range{0, 0};
  bool isFirst = true;
  for (const auto& slice : blade) {
    double lowest, highest;
    if (!slice->GetExtremeTs(lowest, highest)) continue;
    // The first range replaces the initial zeros, else 40 to 80 would become 0 to 80. A blade
    // without positions keeps 0 to 0.
    range = isFirst ? std::pair(lowest, highest)
                    : std::pair(std::min(range.first, lowest), std::max(range.second, highest));
    isFirst = false;
  }
  return range;
}

// Where the blade's first cut that passes t does so.
std::optional<double> FindAngleAt(const krBlade& blade, double t) {
  for (const auto& slice : blade) {
    for (const auto& cut : *slice) {
      if (!cut->CrossesT(t)) continue;
      const bool isRising = cut->front()->GetT() < t;
      for (const auto& position : *cut) {
        // Not interpolated: with positions at 45 and 52 on a rising cut, a t of 50 gives the angle
        // at 52.
        if (isRising ? position->GetT() > t : position->GetT() < t) return position->GetAngleAroundPart();
      }
    }
  }
  return {};
}

// The blades that stand at one height, in the order round the part. They begin behind the widest gap.
struct Ring {
  std::vector<std::shared_ptr<krBlade>> blades;
  // No gap is half as wide again as all others.
  bool isClosed = false;
};

Ring FindRing(const krBlades& blades, double t) {
  // All gaps of a whole wheel are the same but for rounding, which doesn't count. Nor does it where a blade
  // stands at 0.
  constexpr double kSameGap = 1e-4;
  std::multimap<double, std::shared_ptr<krBlade>> byAngle;
  for (const auto& blade : blades) {
    // The shift keeps a blade that rounding puts just below a full turn from being sorted last
    // instead of first.
    if (const auto angle = FindAngleAt(*blade, t))
      byAngle.emplace(mathdef::PositiveModulo(*angle + kSameGap, kTurn), blade);
  }
  Ring ring;
  if (byAngle.empty()) return ring;

  auto first = byAngle.begin();
  double widest = 0, second = 0;
  // Starting from the last blade counts the gap across angle 0 too. A blade alone is its own
  // neighbour, with a gap of 0.
  for (auto blade = byAngle.begin(), before = std::prev(byAngle.end()); blade != byAngle.end();
       before = blade++) {
    const double gap = mathdef::PositiveModulo(blade->first - before->first, kTurn);
    // Runs before the widest is replaced, so that the old one can become second. Gaps of 60, 60,
    // 60 and 180 degrees give 180 and 60; as 180 is more than 90, the ring is open.
    second = std::max(second, std::min(gap, widest));
    // Gaps that differ by rounding don't move the beginning, which would else change from one
    // layer to the next.
    if (gap > widest + kSameGap) widest = gap, first = blade;
  }
  for (auto blade = first; blade != byAngle.end(); ++blade) ring.blades.push_back(blade->second);
  for (auto blade = byAngle.begin(); blade != first; ++blade) ring.blades.push_back(blade->second);
  ring.isClosed = widest <= 1.5 * second && byAngle.size() > 1;
  return ring;
}

}  // namespace

void DoSortBladesByAngle(krBlades& blades) {
  blades.Filter();
  double low = -1e308, high = 1e308;
  for (const auto& blade : blades) {
    const auto [lowest, highest] = GetTRange(*blade);
    low = std::max(low, lowest);
    high = std::min(high, highest);
  }
  const Ring ring = FindRing(blades, (low + high) / 2);
  // The blades that aren't in the ring stay in the list in their old order, and the ring goes in
  // front of them.
  for (const auto& blade : ring.blades) blades.remove(blade);
  blades.insert(blades.begin(), ring.blades.begin(), ring.blades.end());
}

void MarkOuterSides(krBlades& blades) {
  for (const auto& blade : blades) {
    // Blades that meet all round the part have no outer sides.
    if (!blade->empty() && !blade->front()->empty() && blade->front()->front()->RunsRoundPart()) continue;
    const auto [lowest, highest] = GetTRange(*blade);
    const Ring ring = FindRing(blades, (lowest + highest) / 2);
    if (ring.blades.empty() || ring.isClosed) continue;
    // Only this blade is marked, since the ring was taken at its height. Alone in the ring, it is
    // front and back and gets both marks.
    blade->isLeftOutside = blade == ring.blades.front();
    blade->isRightOutside = blade == ring.blades.back();
  }
}

void DoRotateClosedCuts(krBlades& blades, const krClosedCutStart& start) {
  blades.Filter();
  for (const auto& blade : blades) {
    for (const auto& slice : *blade) {
      if (!slice->IsAllAround() || !slice->front()->IsClosed()) continue;
      krCut& cut = *slice->front();
      double lowest, highest;
      if (!cut.GetExtremeTs(lowest, highest))
        throw misc::krException(
            0, L"RotConfSpace::krImpellerLayerCreator::DoRotateClosedCuts: GetExtremeTs failed");
      auto best = cut.end();
      double angle = cut.front()->GetAngleAroundPart(), bestAngle = 0;
      for (auto position = cut.begin(); position != cut.end(); ++position) {
        const double t = (*position)->GetT();
        if (start.isAtLeadingEdge ? t < highest - start.tolerance : t > lowest + start.tolerance) continue;
        // Angles are unrolled from the last position that qualified: 10 degrees after 350 count as
        // 370, and so as the larger.
        angle = mathdef::WrapToNearest(angle, (*position)->GetAngleAroundPart(), kTurn);
        if (best != cut.end() && !(start.hasLargestAngle ? angle > bestAngle : angle < bestAngle)) continue;
        best = position;
        bestAngle = angle;
      }
      cut.RotateTo(best);
      cut.SetClosed(false);
    }
  }
}

}  // namespace RotConfSpace
