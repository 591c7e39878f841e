#include "toolpathstrategies/multiblade/adaptive/kradaptivetilter.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "cadcam/intersect/krparameterintervals.h"
#include "mathdef/fitsplinetointervals.h"
#include "mathdef/krangles.h"
#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/adaptive/anglesets.h"
#include "toolpathstrategies/multiblade/adaptive/turnsbetweencuts.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krpositiontiltinfo.h"

namespace RotConfSpace {
namespace {

using cadcam::krContourArcFitterInternal::IntersectIntervals;
using collMap::krSweepPolySet;
using mathdef::kPi;
using Point = krToolPosition::Point;
using Spline = mathdef::krExactSpline<double, double>;

constexpr double kLeastLean = 2 * mathdef::kDegToRad;
constexpr double kSlack = 1e-12;

// Keeps the outermost values.
double Interpolate(const std::map<double, double>& values, double key) {
  const auto next = values.lower_bound(key);
  if (next == values.begin()) return next->second;
  const auto before = std::prev(next);
  if (next == values.end()) return before->second;
  return std::lerp(before->second, next->second, (key - before->first) / (next->first - before->first));
}

// One end of a cut.
struct End {
  krToolPosition* position = nullptr;
  krSweepPolySet region;  // the free directions
  krAngleSet polars, azimuths, linkedAzimuths;
  std::optional<double> preferred;  // first the polar angle, then the azimuth
  krAngleRange allowed;             // of the same
  double polar = 0;                 // the chosen one
};

struct Cut {
  double key;  // t at which cuts follow each other
  krSlice* slice;
  End start, end;
  krSweepPolySet common;
  krAngleSet linkedCommon;
};

template <class Work>
void ForEach(size_t count, const Work& work) {
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(count),
                      [&](int32_t i) { work(static_cast<size_t>(i)); });
}

// A smooth curve within the ranges of all cuts that have one.
void FitSpline(const std::vector<Cut>& cuts, krAngleRange (*getRange)(const Cut&), Spline& spline) {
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
  Channel(const krAdaptiveTilter& tilter, krBlade& blade)
      : tilter_(tilter), options_(tilter.options_), frame_(options_.tilter->GetFrame()), blade_(blade) {}

  void Run() {
    CollectCuts();
    FindRegions();
    Spline startPolars;
    PreferPolars();
    LimitToWindow([](const krAngleSet& polars, const krAngleRange& range,
                     double) { return FindLongestPiece(polars, range); },
                  &End::polars);
    FitSpline(
        cuts_, [](const Cut& cut) { return Intersect(cut.start.allowed, cut.end.allowed); }, startPolars);
    Spline endPolars = startPolars;
    FitSpline(
        cuts_, [](const Cut& cut) { return cut.start.allowed; }, startPolars);
    FitSpline(
        cuts_, [](const Cut& cut) { return cut.end.allowed; }, endPolars);
    if (startPolars.GetSamples().empty() || endPolars.GetSamples().empty()) return blade_.clear();

    for (Cut& cut : cuts_) {
      FindAzimuths(startPolars.Eval(cut.key), cut.start);
      FindAzimuths(endPolars.Eval(cut.key), cut.end);
    }
    LinkAzimuths();
    PreferAzimuths();
    LimitToWindow(FindNearestAzimuthPiece, &End::azimuths);
    UnrollAzimuths();
    Spline startAzimuths, endAzimuths;
    FitSpline(
        cuts_, [](const Cut& cut) { return cut.start.allowed; }, startAzimuths);
    FitSpline(
        cuts_, [](const Cut& cut) { return cut.end.allowed; }, endAzimuths);

    ForEach(cuts_.size(), [&](size_t i) {
      const Cut& cut = cuts_[i];
      const auto getDirection = [&](const End& end, const Spline& azimuths, const Spline& polars) {
        const double azimuth = azimuths.GetSamples().empty() ? 0 : azimuths.Eval(cut.key);
        return options_.tilter->FindFreeDirection(
            *end.position, end.region, {mathdef::NormalizeAngleSigned(azimuth), polars.Eval(cut.key)});
      };
      const auto original = cut.slice->Clone();
      TiltBetween(*cut.slice, getDirection(cut.start, startAzimuths, startPolars),
                  getDirection(cut.end, endAzimuths, endPolars));
      if (!cut.slice->IsIncomplete()) return;
      // What suits the neighbours may leave no way from end to end.
      TiltBetween(*original, {}, {});
      if (!original->IsIncomplete()) *cut.slice = *original;
    });
    TiltLinks();
    SpreadTurnsBetweenCuts(*options_.tilter, blade_);
  }

 private:
  void CollectCuts() {
    for (const auto& slice : blade_) {
      for (const auto& cut : *slice) (*options_.cutDirection)(*slice, *cut);
    }
    blade_.Filter();
    for (const auto& slice : blade_) {
      double lowest, highest;
      if (slice->IsNonCutting() || !slice->GetExtremeTs(lowest, highest)) continue;
      Cut& cut = cuts_.emplace_back(options_.isReverse ? lowest : highest, slice.get());
      cut.start.position = slice->front()->front().get();
      cut.end.position = slice->back()->back().get();
    }
    std::stable_sort(cuts_.begin(), cuts_.end(), [](const Cut& a, const Cut& b) { return a.key < b.key; });
  }

  void FindRegions() {
    ForEach(cuts_.size(), [&](size_t i) {
      Cut& cut = cuts_[i];
      for (End* end : {&cut.start, &cut.end}) {
        end->region = options_.tilter->GetCollisionRegion(*end->position);
        end->polars = GetWidePolarAngles(end->region);
      }
      cut.common = Intersect(cut.start.region, cut.end.region);
    });
  }

  void PreferPolars() {
    for (Cut& cut : cuts_) {
      const double wanted = Interpolate(tilter_.polarGuide_, cut.key);
      krAngleSet common = options_.hasSeparateEnds ? krAngleSet() : GetWidePolarAngles(cut.common);
      if (common.empty()) {
        common = cut.start.polars;
        IntersectIntervals(common, cut.end.polars);
      }
      for (End* end : {&cut.start, &cut.end})
        end->preferred = FindNearestAngle(common.empty() ? end->polars : common, wanted);
    }
  }

  // Keeps what is preferred nearby.
  template <class FindPiece>
  void LimitToWindow(const FindPiece& findPiece, krAngleSet End::*angles) {
    const double window = options_.smoothingLength + kSlack;
    for (End Cut::*end : {&Cut::start, &Cut::end}) {
      for (Cut& cut : cuts_) {
        krAngleRange range;
        const auto isBefore = [](const Cut& other, double key) { return other.key < key; };
        auto near = std::lower_bound(cuts_.begin(), cuts_.end(), cut.key - window, isBefore);
        for (; near != cuts_.end() && near->key <= cut.key + window; ++near) {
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

  double GetAzimuth(const krToolPosition& position) const {
    return AnglesFromDirection(frame_, position.GetSphereCenter() - options_.cylCoordSpace->GetOrigin()).x;
  }

  // Those at which the tool leans outwards.
  void FindAzimuths(double polar, End& end) const {
    end.polar = polar;
    end.azimuths = GetCrossSectionAlongY(end.region, polar);
    RestrictToHalfCircle(end.azimuths, GetAzimuth(*end.position));
  }

  void LinkAzimuths() {
    std::vector<krAngleSet> starts, ends, commons;
    for (const Cut& cut : cuts_) {
      starts.push_back(cut.start.azimuths);
      ends.push_back(cut.end.azimuths);
      commons.push_back(cut.start.azimuths);
      IntersectIntervals(commons.back(), cut.end.azimuths);
    }
    for (auto* sets : {&starts, &ends, &commons}) RemoveUnlinkedAzimuths(*sets);
    for (size_t i = 0; i < cuts_.size(); ++i) {
      cuts_[i].start.linkedAzimuths = starts[i];
      cuts_[i].end.linkedAzimuths = ends[i];
      cuts_[i].linkedCommon = commons[i];
    }
  }

  // Upright in the middle between both ends: there the tool leans least at either.
  double FindCommonAzimuth(const Cut& cut) const {
    constexpr double kMargin = 5 * mathdef::kDegToRad;  // to the walls
    const std::vector<krAngleRange> ranges = JoinAzimuths(cut.linkedCommon);
    const auto isShorter = [](const krAngleRange& a, const krAngleRange& b) {
      return a.high - a.low < b.high - b.low;
    };
    const krAngleRange range = *std::max_element(ranges.begin(), ranges.end(), isShorter);
    const double start = GetAzimuth(*cut.start.position);
    const double end = mathdef::WrapToNearest(start, GetAzimuth(*cut.end.position), 2 * kPi);
    const double upright = mathdef::WrapToNearest(range.GetMiddle(), (start + end) / 2, 2 * kPi);
    const double margin = std::min(kMargin, (range.high - range.low) / 4);
    return std::clamp(upright, range.low + margin, range.high - margin);
  }

  void PreferAzimuths() {
    std::optional<double> lastStart, lastEnd;
    const auto goOn = [](std::optional<double>& last, End& end) {
      if (!end.preferred) return;
      if (last) end.preferred = mathdef::WrapToNearest(*last, *end.preferred, 2 * kPi);
      last = end.preferred;
    };
    for (Cut& cut : cuts_) {
      // The guide's directions tell how far tools lean aside, though they have to lean farther outwards.
      const double aside = std::sin(Interpolate(tilter_.polarGuide_, cut.key)) *
                           std::sin(Interpolate(tilter_.azimuthGuide_, cut.key));
      for (End* end : {&cut.start, &cut.end}) {
        const double lean = std::asin(std::clamp(aside / std::max(std::sin(end->polar), 1e-9), -1.0, 1.0));
        end->preferred = FindNearestAzimuth(end->linkedAzimuths, GetAzimuth(*end->position) + lean);
      }
      if (!options_.hasSeparateEnds && !cut.linkedCommon.empty())
        cut.start.preferred = cut.end.preferred = FindCommonAzimuth(cut);
      goOn(lastStart, cut.start);
      goOn(lastEnd, cut.end);
    }
  }

  // So that they go on from cut to cut, and from one end to the other.
  void UnrollAzimuths() {
    const auto shift = [](krAngleRange& range, const krAngleRange& reference) {
      if (range.IsEmpty() || reference.IsEmpty()) return;
      const double middle = range.GetMiddle();
      range = range.Shifted(mathdef::WrapToNearest(reference.GetMiddle(), middle, 2 * kPi) - middle);
    };
    krAngleRange lastStart, lastEnd;
    for (Cut& cut : cuts_) {
      krAngleRange &start = cut.start.allowed, &end = cut.end.allowed;
      shift(start, lastStart);
      shift(end, lastEnd.IsEmpty() ? start : lastEnd);
      if (!start.IsEmpty()) lastStart = start;
      if (!end.IsEmpty()) lastEnd = end;
    }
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

  // A link goes on as the cut before it ends, and up to the next one.
  void TiltLinks() {
    for (const auto& slice : blade_) slice->Filter();
    const std::vector<std::shared_ptr<krSlice>> slices(blade_.begin(), blade_.end());
    ForEach(slices.size(), [&](size_t i) {
      krSlice& link = *slices[i];
      if (!link.IsNonCutting()) return;
      const bool isConnected = i > 0 && i + 1 < slices.size() && !slices[i - 1]->IsNonCutting() &&
                               !slices[i + 1]->IsNonCutting() && AreTogether(*slices[i - 1], link) &&
                               AreTogether(link, *slices[i + 1]);
      if (!isConnected) return link.clear();
      TiltBetween(link, slices[i - 1]->back()->back()->GetToolDir(),
                  slices[i + 1]->front()->front()->GetToolDir());
      if (link.IsIncomplete()) link.clear();  // its pieces would lead nowhere
    });
  }

  const krAdaptiveTilter& tilter_;
  const Options& options_;
  const collMap::krVirtualRotator& frame_;
  krBlade& blade_;
  std::vector<Cut> cuts_;
};

krAdaptiveTilter::krAdaptiveTilter(const Options& options,
                                   const std::vector<cadcam::kr2dPolyLine<double>>& edges,
                                   const std::vector<std::pair<double, double>>& edgeAngles)
    : options_(options) {
  if (edges.empty() || edges.size() != edgeAngles.size())
    throw misc::krException(0, L"Adaptive tilting needs the edges of the blades");
  // The edge at which cuts begin counts before the tool gets there, the others behind it.
  const size_t first = options.isReverse ? edges.size() - 1 : 0;
  double polar = kLeastLean;
  for (size_t i = 0; i < edges.size(); ++i) {
    const auto hub = edges[i].GetPoints().front(), tip = edges[i].GetPoints().back();
    double t = options.profile->GetTAtPoint(hub.x, hub.y), lean = std::atan2(tip.x - hub.x, tip.y - hub.y);
    if (i == first) {
      t -= options.toolRadius;
    } else {
      t += options.toolRadius;
      lean += options.isReverse ? kLeastLean : -kLeastLean;
    }
    polar = std::max(polar, lean);
    polarGuide_.emplace(t, polar);
    azimuthGuide_.emplace(t, edgeAngles[i].first);
  }
}

void krAdaptiveTilter::TiltBlade(krBlade& blade) const {
  Channel(*this, blade).Run();
}

}  // namespace RotConfSpace
