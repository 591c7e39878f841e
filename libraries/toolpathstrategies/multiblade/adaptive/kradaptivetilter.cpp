#include "toolpathstrategies/multiblade/adaptive/kradaptivetilter.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/fitsplinetointervals.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/adaptive/anglesets.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"
#include "toolpathstrategies/multiblade/tilting/sharpturns.h"
#include "toolpathstrategies/multiblade/tilting/turnsbetweencuts.h"

namespace RotConfSpace {
namespace {

using cadcam::krContourArcFitterInternal::IntersectIntervals;
using collMap::krSweepPolySet;
using mathdef::kPi;
using Point = krToolPosition::Point;
using Spline = mathdef::krExactSpline<double, double>;

constexpr double kSlack = 1e-12;
// Where the tool would lean farther at one end of a cut, both ends don't point the same way.
constexpr double kMostSharedLean = 20 * mathdef::kDegToRad;
// Looked at in any case: mostly nothing but the given directions asks for turns like these.
constexpr double kNoticeableTurn = kSharpTurn / 4;
// Where more than one in so many slices of an alike channel isn't free, ends that are chosen one by one
// wouldn't suit each other.
constexpr size_t kSlicesPerHit = 3;
constexpr double kSamePlace = 1e-6;

// One end of a cut.
struct End {
  krToolPosition* position = nullptr;
  krSweepPolySet region;              // the free directions
  std::optional<krAnglePair> wanted;  // of them
  krAngleSet polars, azimuths;
  std::optional<double> preferred;  // first the polar angle, then the azimuth
  krAngleRange allowed;             // of the same
  std::optional<Point> direction;
};

struct Cut {
  double key;  // t at which cuts follow each other
  krSlice* slice;
  End start{}, end{};
};
using Cuts = std::vector<Cut>;

template <class Work>
void ForEach(size_t count, const Work& work) {
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(count),
                      [&](int32_t i) { work(static_cast<size_t>(i)); });
}

// A smooth curve within the ranges of all cuts that have one.
void FitSpline(const Cuts& cuts, krAngleRange (*getRange)(const Cut&), Spline& spline) {
  std::vector<double> keys;
  std::vector<mathdef::krValueInterval> ranges;
  for (const Cut& cut : cuts) {
    const krAngleRange range = getRange(cut);
    if (range.IsEmpty()) continue;
    keys.push_back(cut.key);
    ranges.push_back({range.low, range.high});
  }
  if (keys.empty()) return;
  const uint32_t mode = spline.GetSamples().empty() ? mathdef::kBuildFromFirst | mathdef::kBuildFromLast |
                                                          mathdef::kBuildFromNarrowest
                                                    : mathdef::kBuildKeepSpline;
  FitSplineToIntervals(spline, keys, ranges, mode);
}

bool AreTogether(const krSlice& before, const krSlice& after) {
  return !before.empty() && !after.empty() &&
         (before.back()->back()->GetSphereCenter() - after.front()->front()->GetSphereCenter())
                 .SquaredLength() <= 1e-12;
}

}  // namespace

// The work on one channel.
class krAdaptiveTilter::Channel {
 public:
  Channel(const Options& options, krBlade& blade)
      : options_(options), frame_(options.tilter->GetFrame()), blade_(blade) {}

  void Run() {
    std::vector<Cuts> series = CollectCuts();
    bool isAnyFree = false;
    for (Cuts& cuts : series) isAnyFree |= ChooseEnds(cuts);
    if (!isAnyFree) return blade_.clear();
    std::vector<const Cut*> all;
    for (const Cuts& cuts : series) {
      for (const Cut& cut : cuts) all.push_back(&cut);
    }
    ForEach(all.size(), [&](size_t i) { TiltCut(*all[i]); });
    FinishPath(std::vector<char>(blade_.size()));
  }

  bool Repeat(const krBlade& known, const IsFree& isFree) {
    const Slices slices(blade_.begin(), blade_.end()), others(known.begin(), known.end());
    if (slices.size() != others.size()) return false;
    std::vector<char> areFree(slices.size());
    ForEach(slices.size(), [&](size_t i) { areFree[i] = others[i]->empty() || isFree(others[i]); });
    const auto hits = static_cast<size_t>(std::ranges::count(areFree, false));
    if (hits * kSlicesPerHit > slices.size()) return false;
    // Links have to meet the cuts on both sides.
    std::vector<char> isKept = areFree;
    for (size_t i = 0; i < slices.size(); ++i) {
      if (!slices[i]->IsNonCutting()) continue;
      isKept[i] &= (i == 0 || areFree[i - 1]) && (i + 1 == slices.size() || areFree[i + 1]);
    }
    SetCutDirections();
    ForEach(slices.size(), [&](size_t i) {
      if (isKept[i]) {
        *slices[i] = *others[i];
      } else if (!slices[i]->IsNonCutting()) {
        const krSlice& other = *others[i];
        TiltCut({0, slices[i].get(), FindEndNear(*other.front()->front(), *slices[i]->front()->front()),
                 FindEndNear(*other.back()->back(), *slices[i]->back()->back())});
      }
    });
    FinishPath(isKept);
    return true;
  }

 private:
  using Slices = std::vector<std::shared_ptr<krSlice>>;

  void SetCutDirections() {
    for (const auto& slice : blade_) {
      for (const auto& cut : *slice) (*options_.cutDirection)(*slice, *cut);
    }
  }

  // Where the other cut begins or ends at the same place, its direction comes first.
  End FindEndNear(const krToolPosition& other, krToolPosition& position) const {
    End end;
    end.position = &position;
    if (Distance(other.GetSphereCenter(), position.GetSphereCenter()) <= kSamePlace)
      end.direction =
          options_.tilter->FindFreeDirection(position, options_.tilter->GetCollisionRegion(position),
                                             AnglesFromDirection(frame_, other.GetToolDir()));
    return end;
  }

  void FinishPath(const std::vector<char>& isKept) {
    TiltLinks(isKept);
    SpreadTurnsBetweenCuts(*options_.tilter, blade_, kNoticeableTurn);
    LeaveOutTurningShreds();
  }

  // Those that lead from wall to wall follow each other. What is left along a wall is cut by itself: the
  // farthest place of such a cut is one of its ends.
  std::vector<Cuts> CollectCuts() {
    SetCutDirections();
    blade_.Filter();
    std::vector<Cuts> series(1);
    for (const auto& slice : blade_) {
      double lowest, highest;
      if (slice->IsNonCutting() || !slice->GetExtremeTs(lowest, highest)) continue;
      Cut cut{options_.isReverse ? lowest : highest, slice.get()};
      cut.start.position = slice->front()->front().get();
      cut.end.position = slice->back()->back().get();
      const bool isAlongWall =
          (cut.start.position->GetT() == cut.key) != (cut.end.position->GetT() == cut.key);
      (isAlongWall ? series.emplace_back() : series.front()).push_back(std::move(cut));
    }
    std::ranges::stable_sort(series.front(), {}, &Cut::key);
    return series;
  }

  // Returns false where no end has a free direction.
  bool ChooseEnds(Cuts& cuts) const {
    FindRegions(cuts);
    Spline startPolars;
    PreferPolars(cuts);
    LimitToWindow([](const krAngleSet& polars, const krAngleRange& range,
                     double) { return FindLongestPiece(polars, range); },
                  &End::polars, cuts);
    FitSpline(
        cuts, [](const Cut& cut) { return Intersect(cut.start.allowed, cut.end.allowed); }, startPolars);
    Spline endPolars = startPolars;
    FitSpline(cuts, [](const Cut& cut) { return cut.start.allowed; }, startPolars);
    FitSpline(cuts, [](const Cut& cut) { return cut.end.allowed; }, endPolars);
    // Beside a wall that can't be reached the other one's curve leads as far as the cuts go.
    if (startPolars.GetSamples().empty()) startPolars = endPolars;
    if (endPolars.GetSamples().empty()) endPolars = startPolars;
    if (endPolars.GetSamples().empty()) return false;

    for (Cut& cut : cuts) {
      cut.start.azimuths = GetCrossSectionAlongY(cut.start.region, startPolars.Eval(cut.key));
      cut.end.azimuths = GetCrossSectionAlongY(cut.end.region, endPolars.Eval(cut.key));
    }
    PreferAzimuths(cuts);
    LimitToWindow(FindNearestAzimuthPiece, &End::azimuths, cuts);
    UnrollAzimuths(cuts);
    Spline startAzimuths, endAzimuths;
    FitSpline(cuts, [](const Cut& cut) { return cut.start.allowed; }, startAzimuths);
    FitSpline(cuts, [](const Cut& cut) { return cut.end.allowed; }, endAzimuths);

    ForEach(cuts.size(), [&](size_t i) {
      Cut& cut = cuts[i];
      const auto findDirection = [&](const Spline& azimuths, const Spline& polars, End& end) {
        const double azimuth = azimuths.GetSamples().empty() ? 0 : azimuths.Eval(cut.key);
        end.direction = options_.tilter->FindFreeDirection(
            *end.position, end.region, {mathdef::NormalizeAngleSigned(azimuth), polars.Eval(cut.key)});
      };
      findDirection(startAzimuths, startPolars, cut.start);
      findDirection(endAzimuths, endPolars, cut.end);
    });
    return true;
  }

  void FindRegions(Cuts& cuts) const {
    ForEach(cuts.size(), [&](size_t i) {
      Cut& cut = cuts[i];
      for (End* end : {&cut.start, &cut.end}) {
        end->region = options_.tilter->GetCollisionRegion(*end->position);
        end->polars = GetWidePolarAngles(end->region);
        if (!end->region.IsEmpty()) end->wanted = FindNearest(end->region, end->position->GetHubDir());
      }
      if (!options_.hasSeparateEnds) ShareDirection(cut);
    });
  }

  krAnglePair FindNearest(const krSweepPolySet& region, const Point& direction) const {
    return FindNearestDirection(region, AnglesFromDirection(frame_, direction));
  }

  // In a wide channel the tool would lie down at both ends to point the same way there.
  void ShareDirection(Cut& cut) const {
    const Point &start = cut.start.position->GetHubDir(), &end = cut.end.position->GetHubDir();
    if (start.Dot(end) < std::cos(2 * kMostSharedLean)) return;
    const krSweepPolySet common = Intersect(cut.start.region, cut.end.region);
    if (common.IsEmpty()) return;
    const krAnglePair shared = FindNearest(common, start + end);
    const Point direction = DirectionFromAngles(frame_, shared);
    if (std::min(direction.Dot(start), direction.Dot(end)) < std::cos(kMostSharedLean)) return;
    cut.start.wanted = cut.end.wanted = shared;
  }

  static void PreferPolars(Cuts& cuts) {
    for (Cut& cut : cuts) {
      for (End* end : {&cut.start, &cut.end}) {
        if (end->wanted) end->preferred = FindNearestAngle(end->polars, end->wanted->y);
      }
    }
  }

  // Keeps what is preferred nearby.
  template <class FindPiece>
  void LimitToWindow(const FindPiece& findPiece, krAngleSet End::* angles, Cuts& cuts) const {
    const double window = options_.smoothingLength + kSlack;
    for (End Cut::* end : {&Cut::start, &Cut::end}) {
      for (Cut& cut : cuts) {
        krAngleRange range;
        const auto isBefore = [](const Cut& other, double key) { return other.key < key; };
        auto near = std::lower_bound(cuts.begin(), cuts.end(), cut.key - window, isBefore);
        for (; near != cuts.end() && near->key <= cut.key + window; ++near) {
          if ((*near.*end).preferred) range.Extend(*(*near.*end).preferred);
        }
        End& limited = cut.*end;
        limited.allowed = {};
        if (!range.IsEmpty())
          limited.allowed =
              findPiece(limited.*angles, range.Grown(kSlack), limited.preferred.value_or(range.GetMiddle()));
      }
    }
  }

  static void PreferAzimuths(Cuts& cuts) {
    for (End Cut::* side : {&Cut::start, &Cut::end}) {
      std::optional<double> last;
      for (Cut& cut : cuts) {
        End& end = cut.*side;
        end.preferred = end.wanted ? FindNearestAzimuth(end.azimuths, end.wanted->x) : std::nullopt;
        if (!end.preferred) continue;
        if (last) end.preferred = mathdef::WrapToNearest(*last, *end.preferred, 2 * kPi);
        last = end.preferred;
      }
    }
  }

  // So that they go on from cut to cut, and from one end to the other.
  static void UnrollAzimuths(Cuts& cuts) {
    const auto shift = [](krAngleRange& range, const krAngleRange& reference) {
      if (range.IsEmpty() || reference.IsEmpty()) return;
      const double middle = range.GetMiddle();
      range = range.Shifted(mathdef::WrapToNearest(reference.GetMiddle(), middle, 2 * kPi) - middle);
    };
    krAngleRange lastStart, lastEnd;
    for (Cut& cut : cuts) {
      krAngleRange &start = cut.start.allowed, &end = cut.end.allowed;
      shift(start, lastStart);
      shift(end, lastEnd.IsEmpty() ? start : lastEnd);
      if (!start.IsEmpty()) lastStart = start;
      if (!end.IsEmpty()) lastEnd = end;
    }
  }

  // What suits the neighbours may leave no way from end to end, or none on which the tool turns evenly.
  void TiltCut(const Cut& cut) const {
    const auto getSharpestTurn = [&](const krSlice& slice) {
      return slice.IsIncomplete() ? kPi : GetSharpestTurn(options_.tilter->GetShortWay(), *slice.front());
    };
    const auto original = cut.slice->Clone();
    TiltBetween(*cut.slice, cut.start.direction, cut.end.direction);
    const double sharpest = getSharpestTurn(*cut.slice);
    if (sharpest <= kTurnOnTheSpot) return;
    TiltBetween(*original, {}, {});
    if (getSharpestTurn(*original) < sharpest) *cut.slice = *original;
  }

  // An end without direction is left to the tilter, which takes it out if nothing is free there.
  void TiltBetween(krSlice& slice, const std::optional<Point>& start, const std::optional<Point>& end) const {
    for (const auto& cut : slice) {
      for (const auto& position : *cut) position->keepsDirection = false;
    }
    const auto fix = [](krToolPosition& position, const std::optional<Point>& direction) {
      if (!direction) return;
      position.SetToolDir(*direction);
      position.keepsDirection = true;
      krToolPositionCreator::UpdateToolDirReverse(position);
    };
    fix(*slice.front()->front(), start);
    fix(*slice.back()->back(), end);
    if (slice.IsNonCutting()) return options_.tilter->TiltLink(slice);
    options_.tilter->TiltSliceKeepingEnds(slice, true, 0);
  }

  static bool IsConnected(const Slices& slices, size_t link) {
    return link > 0 && link + 1 < slices.size() && !slices[link - 1]->IsNonCutting() &&
           !slices[link + 1]->IsNonCutting() && AreTogether(*slices[link - 1], *slices[link]) &&
           AreTogether(*slices[link], *slices[link + 1]);
  }

  // A link goes on as the cut before it ends, and up to the next one.
  void TiltLinks(const std::vector<char>& isKept) {
    for (const auto& slice : blade_) slice->Filter();
    const Slices slices(blade_.begin(), blade_.end());
    ForEach(slices.size(), [&](size_t i) {
      krSlice& link = *slices[i];
      if (!link.IsNonCutting() || isKept[i]) return;
      if (!IsConnected(slices, i)) return link.clear();
      TiltBetween(link, slices[i - 1]->back()->back()->GetToolDir(),
                  slices[i + 1]->front()->front()->GetToolDir());
      if (link.IsIncomplete()) link.clear();  // its pieces would lead nowhere
    });
  }

  // What is left beside a gap isn't worth a way down where the tool turns on the spot to cut a shred.
  void LeaveOutTurningShreds() {
    const double shortWay = options_.tilter->GetShortWay();
    const Slices slices(blade_.begin(), blade_.end());
    size_t count = 0;
    for (const auto& slice : slices) {
      if (slice->IsNonCutting()) continue;
      count += slice->remove_if([&](const std::shared_ptr<krCut>& piece) {
        return !(piece->isStartComplete && piece->isEndComplete) &&
               GetSharpestTurn(shortWay, *piece) > kTurnOnTheSpot &&
               piece->GetLength() < kShredWays * shortWay;
      });
    }
    for (size_t i = 0; count > 0 && i < slices.size(); ++i) {
      if (slices[i]->IsNonCutting() && !IsConnected(slices, i)) slices[i]->clear();
    }
  }

  const Options& options_;
  const collMap::krVirtualRotator& frame_;
  krBlade& blade_;
};

void krAdaptiveTilter::TiltBlade(krBlade& blade) const {
  Channel(options_, blade).Run();
}

bool krAdaptiveTilter::RepeatBlade(const krBlade& known, const IsFree& isFree, krBlade& blade) const {
  return Channel(options_, blade).Repeat(known, isFree);
}

}  // namespace RotConfSpace
