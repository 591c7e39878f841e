#include "toolpathstrategies/multiblade/adaptive/liftadaptivepaths.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <iterator>
#include <optional>
#include <utility>

#include "mathdef/krangles.h"
#include "mathdef/krpolynomial.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/tilting/turnsoftips.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"

namespace RotConfSpace {
namespace {

using Point = krToolPosition::Point;
using Tips = std::vector<cc::krStaticPos>;  // for each position of a cut

// How far up its axis the tool has to stand so that the way from the earlier place dives no deeper.
double GetPlungeLift(const cc::krStaticPos& from, const cc::krStaticPos& to, double minLeadAngle) {
  const Point way = to.point - from.point;
  const double length = way.Length();
  if (length == 0) return 0;
  const Point direction = way / length;
  const double missing = minLeadAngle - mathdef::SafeAsin(direction.Dot(Point(from.axis)));
  if (missing <= 0) return 0;
  const double slant = mathdef::SafeAcos(-direction.Dot(Point(to.axis)));
  const double rest = std::sin(missing + slant);
  return rest > 1e-9 ? length * std::sin(missing) / rest : 0;
}

class Lifter {
 public:
  struct Sample {
    double abscissa, lift;  // measured from the cut's end
  };
  using Samples = std::vector<Sample>;  // of a whole cut

  Lifter(const krToolPositionCreator& creator, const krStaticPosCreator& tipSource,
         const krAdaptiveLift& lift)
      : creator_(creator), tipSource_(tipSource), lift_(lift) {}

  Samples LiftCut(krCut& cut, const Tips& tips) const {
    std::vector<double> lifts;
    // Beside a place where the holder would touch something it must not stand higher either.
    constexpr int kMostPasses = 10;
    double highest = 1e308;
    for (int pass = 1; !FindLifts(tips, highest, lifts); ++pass) {
      if (pass == kMostPasses) highest = 0;
    }
    Samples samples;
    size_t i = 0;
    for (const auto& position : cut) samples.push_back({position->GetHeight() - cut.GetLength(), lifts[i++]});
    LiftAll(tips, lifts, cut);
    return samples;
  }

  // The samples are those of the cut before.
  void LiftLink(krCut& link, Tips tips, const Samples& samples) const {
    const double length = link.GetLength();
    const mathdef::krPolynomial<double> descent = GoDown(samples, length);
    std::vector<double> lifts;
    for (const auto& position : link) {
      const double height = position->GetHeight(), x = std::min(height, length - height);
      // The ends stay where the cuts are, however short the way up is.
      const double share = x <= 0 ? 0 : x < lift_.length ? x / lift_.length : 1;
      const double lift =
          std::max(0.0, descent.Evaluate(height)) + (3 - 2 * share) * share * share * lift_.height;
      lifts.push_back(LimitLift(tips[lifts.size()], lift));
    }
    LimitBetween(link, tips, lifts);
    LiftAll(tips, lifts, link);
  }

 private:
  // False where the tool can't be lifted as far as that: then the limit is lower.
  bool FindLifts(const Tips& tips, double& highest, std::vector<double>& lifts) const {
    lifts.clear();
    bool isDone = true;
    std::optional<cc::krStaticPos> previous;
    const auto limit = [&](double lift) {
      highest = std::min(highest, lift);
      isDone = false;
    };
    for (cc::krStaticPos tip : tips) {
      const double wanted =
          previous ? std::min(highest, GetPlungeLift(*previous, tip, lift_.minLeadAngle)) : 0;
      const double lift = LimitLift(tip, wanted);
      if (lift < wanted) limit(lift < 0.1 * wanted ? 0 : lift);
      tip.point += tip.axis * lift;
      const double higher = lifts.empty() ? lift : std::max(lifts.back(), lift);
      if (previous && higher > 0 && !IsFree(*previous, tip)) limit(higher / 2);
      previous = tip;
      lifts.push_back(lift);
    }
    return isDone;
  }

  // Cuts were free between their positions before they were lifted.
  bool IsFree(const cc::krStaticPos& from, const cc::krStaticPos& to) const {
    return !lift_.holder || !lift_.holder->CheckMove({from, to});
  }

  // Above something that it touches on its way up, the tool may be free again. What it touches from the start
  // it may leave upwards.
  double LimitLift(const cc::krStaticPos& tip, double lift) const {
    if (lift <= 0 || !lift_.holder) return lift;
    const bool startsFree = !lift_.holder->CheckPosition(tip);
    const auto isFree = [&](double height) {
      const cc::krStaticPos lifted(tip.point + tip.axis * height, tip.axis, tip.reference);
      return startsFree ? IsFree(tip, lifted) : !lift_.holder->CheckPosition(lifted);
    };
    if (isFree(lift)) return lift;
    constexpr int kHalvings = 12;
    double low = 0, high = lift;
    for (int i = 0; i < kHalvings; ++i) {
      const double middle = (low + high) / 2;
      (isFree(middle) ? low : high) = middle;
    }
    return low;
  }

  // Along a wall that curves, the tool may have less room above the way between two places than at both: then
  // it gets another place there.
  void LimitBetween(krCut& link, Tips& tips, std::vector<double>& lifts) const {
    if (!lift_.holder) return;
    auto to = link.begin();
    size_t i = 0;
    const auto addWhereLimited = [&](double share) {
      const cc::krStaticPos &before = tips[i - 1], &after = tips[i];
      const double wanted = std::lerp(lifts[i - 1], lifts[i], share);
      cc::krStaticPos tip(before.point * (1 - share) + after.point * share,
                          before.axis * (1 - share) + after.axis * share, after.reference);
      const double lift = LimitLift(tip, wanted);
      if (lift >= wanted - lift_.tolerance) return false;
      to = link.insert(
          to, krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(**std::prev(to), **to, share));
      tip.axis = (*to)->GetToolDir();
      const auto at = static_cast<std::ptrdiff_t>(i);
      tips.insert(tips.begin() + at, tip);
      lifts.insert(lifts.begin() + at, lift);
      return true;
    };
    while (i < tips.size()) {
      const bool isShort = i == 0 || Distance(tips[i - 1].point, tips[i].point) <= lift_.tolerance;
      if (!isShort && (addWhereLimited(0.5) || addWhereLimited(0.2) || addWhereLimited(0.8))) continue;
      ++to;
      ++i;
    }
  }

  // Goes on as the cut ended and comes out level at the link's end. Where positions lie close together, as
  // where flat tips leap, the slope from one to the next would lead far out of the part.
  static mathdef::krPolynomial<double> GoDown(const Samples& samples, double length) {
    constexpr double kRun = 0.1;  // of the link's length
    mathdef::krPolynomial<double> descent;
    std::vector<mathdef::krSplineCondition> conditions;
    const auto add = [&](const Sample& sample) { conditions.push_back({sample.abscissa, sample.lift, 0}); };
    const auto isFar = [&](const Sample& sample) { return sample.abscissa <= -kRun * length; };
    const auto before = std::find_if(samples.rbegin(), samples.rend(), isFar);
    if (before != samples.rend()) add(*before);
    if (!samples.empty()) add(samples.back());
    conditions.push_back({length, 0, 0});
    conditions.push_back({length, 0, 1});
    FitPolynomialToConditions(conditions, descent);
    return descent;
  }

  // Between two places whose lifts differ a tool that turns passes beside the way that it would take
  // unlifted, by up to a quarter of the one difference times the other: into the wall along which it comes
  // down.
  void LiftAll(const Tips& tips, const std::vector<double>& lifts, krCut& cut) const {
    std::vector<std::pair<cc::krStaticPos, double>> lifted;  // and by how much
    const auto add = [&](const Point& tip, const Point& axis, double lift) {
      lifted.emplace_back(cc::krStaticPos(tip + axis * lift, axis, tips.front().reference), lift);
    };
    size_t i = 0;
    for (auto to = cut.begin(); to != cut.end(); ++to, ++i) {
      if (i > 0) {
        const cc::krStaticPos &before = tips[i - 1], &after = tips[i];
        const double beside = std::abs(lifts[i] - lifts[i - 1]) * Distance(before.axis, after.axis) / 4;
        const auto parts = static_cast<int>(std::ceil(std::sqrt(beside / lift_.tolerance)));
        const std::shared_ptr<krToolPosition> from = *std::prev(to);
        for (int k = 1; k < parts; ++k) {
          const double share = static_cast<double>(k) / parts;
          const auto between =
              krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(*from, **to, share);
          cut.insert(to, between);
          add(before.point * (1 - share) + after.point * share, between->GetToolDir(),
              std::lerp(lifts[i - 1], lifts[i], share));
        }
      }
      add(tips[i].point, tips[i].axis, lifts[i]);
    }
    auto next = lifted.begin();
    for (const auto& position : cut) {
      const auto& [tip, lift] = *next++;
      const uint32_t stop = lift > 0 ? 0 : position->GetFollowedStop();
      MoveTo(tip, *position);
      position->SetFollowedStop(stop);  // unlifted, it has come to where the tool stood then
    }
  }

  void MoveTo(const cc::krStaticPos& tip, krToolPosition& position) const {
    const Point axis = position.GetToolDir(), center = tip.point + axis * tipSource_.toolCenterToTipDist;
    if ((center - position.GetSphereCenter()).SquaredLength() < 1e-24) return;
    const auto place = creator_.CreateToolPositionByPoint(center);
    position.SetT(place->GetT());
    position.SetAngleAroundPart(
        mathdef::WrapToNearest(position.GetAngleAroundPart(), place->GetAngleAroundPart(), 2 * mathdef::kPi));
    position.SetLayerDistance(place->GetLayerDistance());
    creator_.UpdateSphereCenter(position, false, true, true);
    position.SetToolDir(axis);
    krToolPositionCreator::UpdateToolDirReverse(position);
  }

  const krToolPositionCreator& creator_;
  const krStaticPosCreator& tipSource_;
  const krAdaptiveLift& lift_;
};

// Roundings would tear a link off the cut beside it: where the ball stands at one place, the tool does, too.
void JoinTips(const krBlade& channel, std::vector<std::deque<Tips>>& tips) {
  const krToolPosition* before = nullptr;
  const cc::krStaticPos* end = nullptr;
  size_t i = 0;
  for (const auto& slice : channel) {
    auto own = tips[i++].begin();
    for (const auto& cut : *slice) {
      const krToolPosition& start = *cut->front();
      if (before && (before->GetSphereCenter() - start.GetSphereCenter()).SquaredLength() <= 1e-12 &&
          (before->GetToolDir() - start.GetToolDir()).SquaredLength() <= 1e-12)
        own->front() = *end;
      before = cut->back().get();
      end = &own++->back();
    }
  }
}

// A flat tip needs more positions than the ball for which the path was made.
Tips PlaceTips(const krStaticPosCreator& tipSource, const krSliceTilter* tilter, krCut& cut) {
  const auto follow = [&](const krCut& part) {
    return FollowTool(part, tipSource.retractor.Get(),
                      [&](const krToolPosition& position) { return tipSource.CreateStaticPos(0, position); });
  };
  const auto stops = tilter && tipSource.retractor ? FollowEvenly(*tilter, cut, follow, true) : follow(cut);
  Tips tips;
  // Lifts are measured from the layer, and on its way over a leap the tool was above it.
  for (const krToolStop& stop : stops) {
    tips.push_back(stop.isOnLeap ? tipSource.CreateStaticPos(0, *stop.position) : stop.tool);
    stop.position->SetFollowedStop(stop.isOnLeap ? 0 : static_cast<uint32_t>(tips.size()));
  }
  if (stops.size() == cut.size()) return tips;
  cut.clear();
  for (const krToolStop& stop : stops) {
    stop.position->SetReservoir({});
    cut.push_back(stop.position);
  }
  return tips;
}

}  // namespace

void LiftAdaptivePaths(const krToolPositionCreator& creator, const krStaticPosCreator& tipSource,
                       const krAdaptiveLift& lift, krBlade& channel) {
  std::vector<const krSlice*> slices;
  for (const auto& slice : channel) slices.push_back(slice.get());
  const auto forEachSlice = [&](const auto& work) {
    misc::krParallelForEach({.chunkSize = 1}, slices, [&](const auto& slice, size_t i) {
      for (const auto& cut : *slice) work(i, *cut);
    });
  };
  std::vector<std::deque<Tips>> tips(slices.size());  // one entry for each cut
  forEachSlice([&](size_t i, krCut& cut) { tips[i].push_back(PlaceTips(tipSource, lift.tilter, cut)); });
  JoinTips(channel, tips);
  const auto takeTips = [&](size_t i) {
    Tips next = std::move(tips[i].front());
    tips[i].pop_front();
    return next;
  };
  channel.SetHeights();
  const Lifter lifter(creator, tipSource, lift);
  std::vector<Lifter::Samples> samples(slices.size());
  forEachSlice([&](size_t i, krCut& cut) {
    if (!slices[i]->IsNonCutting()) samples[i] = lifter.LiftCut(cut, takeTips(i));
  });
  for (size_t i = 1; i < slices.size(); ++i) {
    if (samples[i].empty()) samples[i] = samples[i - 1];
  }
  forEachSlice([&](size_t i, krCut& cut) {
    if (slices[i]->IsNonCutting()) lifter.LiftLink(cut, takeTips(i), samples[i]);
    // What was taken out between them stays below, and most memory of large jobs would go there.
    for (const auto& position : cut) position->SetReservoir({});
  });
}

}  // namespace RotConfSpace
