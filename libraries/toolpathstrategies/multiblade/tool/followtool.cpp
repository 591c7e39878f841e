#include "toolpathstrategies/multiblade/tool/followtool.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "misc/threads/krparallelfor.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"

namespace RotConfSpace {

namespace {

class Refiner {
 public:
  Refiner(const krStaticPosRetractor& retractor, const krPlaceTool& placeTool, const krKeepToolOff& keepOff,
          bool skipsBlockedPlaces, std::vector<krToolStop>& stops)
      : retractor_(retractor),
        accuracy_(retractor.GetAccuracy()),
        placeTool_(placeTool),
        keepOff_(keepOff),
        skipsBlockedPlaces_(skipsBlockedPlaces),
        stops_(stops) {}

  // Most positions of a cut lie so near to each other that those around them tell the way between them, or
  // that the middle does. The neighbours may be missing.
  void AddBetween(const krToolStop* before, const krToolStop& from, const krToolStop& to,
                  const krToolStop* after) {
    constexpr int kMostHalvings = 8;
    constexpr double kMostBend = 32;  // in tolerances; a corner beside the middle may hide more
    const Bend bend = before && after ? FindBend(*before, from, to, *after) : Bend{HUGE_VAL, HUGE_VAL};
    const bool isShort = Distance(from.tool.point, to.tool.point) <= accuracy_.longestStep;
    if (bend.corner <= accuracy_.tolerance &&
        (AreNear(from, to) || (isShort && bend.arc <= accuracy_.tolerance)))
      return;
    const krToolStop middle = FindStop(from, to, 0.5);
    if (isShort && bend.corner <= kMostBend * accuracy_.tolerance && IsOnWay(from, middle, to, 0.5)) return;
    AddBetween(from, middle, to, kMostHalvings);
  }

  // Where a tool touches two places it may leap from one to the other, and what lies between is in its way.
  // Thin things may also stand between places that are near to each other. However short a way is, it may
  // touch something.
  void AddOverObstacles(const krToolStop& from, const krToolStop& to, bool isLeap = false,
                        int halvings = kMostHalvingsOfLeap) {
    if (halvings == 0 || GetWay(from, to) <= accuracy_.tolerance ||
        retractor_.IsWayFree({from.tool, to.tool}, isLeap))
      return;
    if (isLeap && skipsBlockedPlaces_ && IsStuck(from) && IsStuck(to)) return;
    krToolStop middle = FindStop(from, to, 0.5);
    const auto straight = (from.tool.point + to.tool.point) / 2;
    isLeap |= Distance(middle.tool.point, straight) > Distance(from.tool.point, to.tool.point) / 4;
    if (isLeap) {
      middle.tool = cc::krStaticPos(straight, from.tool.axis + to.tool.axis, to.tool.reference);
      middle.isOnLeap = true;
      keepOff_(*middle.position, middle.tool);
    } else if (!retractor_.IsWayFree({middle.tool, middle.tool}, false)) {
      return;  // it touches that wherever it stands
    }
    AddOverObstacles(from, middle, isLeap, halvings - 1);
    stops_.push_back(middle);
    AddOverObstacles(middle, to, isLeap, halvings - 1);
  }

 private:
  static constexpr int kMostHalvingsOfLeap = 8;

  bool IsStuck(const krToolStop& stop) const { return !retractor_.IsWayFree({stop.tool, stop.tool}, true); }

  // Where the tool turns, the rim of its tip moves, too.
  double GetWay(const krToolStop& from, const krToolStop& to) const {
    return Distance(from.tool.point, to.tool.point) +
           Distance(from.tool.axis, to.tool.axis) * accuracy_.longestStep;
  }

  // What a round tool only meets between two places reaches no deeper into it than the chord into its circle.
  bool AreNear(const krToolStop& from, const krToolStop& to) const {
    const double length = GetWay(from, to);
    return length * length <= 8 * accuracy_.longestStep * accuracy_.tolerance;
  }

  // How far beside the straight way between two stops the tool may be, when the ways to it and from it go on
  // as they do before and after.
  struct Bend {
    double corner;  // the cut itself has none between its positions, only the tool may leave it there
    double arc;
  };
  Bend FindBend(const krToolStop& before, const krToolStop& from, const krToolStop& to,
                const krToolStop& after) const {
    Bend bend{0, 0};
    const auto center = [](const krToolStop& stop) { return stop.position->GetSphereCenter(); };
    const auto way = to.tool.point - from.tool.point, cut = center(to) - center(from);
    for (const auto& [a, b] : {std::pair(&before, &from), std::pair(&to, &after)}) {
      const auto otherCut = center(*b) - center(*a);
      if (otherCut.SquaredLength() == 0) return {HUGE_VAL, HUGE_VAL};
      const double share = cut.Length() / otherCut.Length();
      const auto turn = (b->tool.point - a->tool.point) * share - way;
      bend.corner = std::max(bend.corner, (turn - (otherCut * share - cut)).Length() / 2);
      bend.arc = std::max(bend.arc, turn.Length() / 8);
    }
    return bend;
  }

  bool IsOnWay(const krToolStop& from, const krToolStop& stop, const krToolStop& to, double share) const {
    const auto onWay = from.tool.point * (1 - share) + to.tool.point * share;
    return Distance(stop.tool.point, onWay) <= accuracy_.tolerance;
  }

  // Facets lead the tip off a wall each in its own direction, so that it jumps where two of them meet.
  // Between stops as near as the jump is long it would go back, and machines nearly halt there.
  static bool LeadsBack(const krToolStop& from, const krToolStop& middle, const krToolStop& to) {
    const auto along = to.position->GetSphereCenter() - from.position->GetSphereCenter();
    return along.Dot(middle.tool.point - from.tool.point) < 0 ||
           along.Dot(to.tool.point - middle.tool.point) < 0;
  }

  void AddBetween(const krToolStop& from, const krToolStop& middle, const krToolStop& to, int halvings) {
    if (AreNear(from, to) && (IsOnWay(from, middle, to, 0.5) || LeadsBack(from, middle, to))) return;
    const krToolStop before = FindStop(from, middle, 0.5), after = FindStop(middle, to, 0.5);
    // A corner may lie beside the middle.
    const bool isStraight =
        IsOnWay(from, middle, to, 0.5) && IsOnWay(from, before, to, 0.25) && IsOnWay(from, after, to, 0.75);
    const bool isShort = Distance(from.tool.point, to.tool.point) <= accuracy_.longestStep;
    if (halvings == 0 && !isStraight) AddOverObstacles(from, to, true);
    if (halvings == 0 || (isShort && isStraight)) return;
    const size_t count = stops_.size();
    AddBetween(from, before, middle, halvings - 1);
    stops_.push_back(middle);
    AddBetween(middle, after, to, halvings - 1);
    if (isStraight && stops_.size() == count + 1) stops_.pop_back();  // long, but straight all the way
  }

  krToolStop FindStop(const krToolStop& from, const krToolStop& to, double share) const {
    const auto position =
        krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(*from.position, *to.position, share);
    return {position, placeTool_(*position)};
  }

  const krStaticPosRetractor& retractor_;
  const krStaticPosRetractor::Accuracy accuracy_;
  const krPlaceTool& placeTool_;
  const krKeepToolOff& keepOff_;
  const bool skipsBlockedPlaces_;
  std::vector<krToolStop>& stops_;
};

}  // namespace

std::vector<krToolStop> FollowTool(const krCut& cut, krStaticPosRetractor* retractor,
                                   const krPlaceTool& placeTool, const krKeepToolOff& keepOff,
                                   bool skipsBlockedPlaces) {
  std::vector<krToolStop> given;
  for (const auto& position : cut) given.push_back({position, {}});
  const auto count = static_cast<int32_t>(given.size());
  const misc::krParallelForSettings settings{.enabled = retractor != nullptr};
  misc::krParallelFor(settings, 0, count, [&](int32_t i) {
    krToolStop& stop = given[static_cast<size_t>(i)];
    stop.tool = placeTool(*stop.position);
  });
  if (!retractor) return given;

  const krKeepToolOff keepOffLeaps =
      keepOff ? keepOff : [&](const krToolPosition&, cc::krStaticPos& tool) { retractor->LiftOff(tool); };
  std::vector<std::vector<krToolStop>> stretches(given.size());  // each ends at a given position
  misc::krParallelFor(settings, 0, count, [&](int32_t i) {
    const auto at = static_cast<size_t>(i);
    std::vector<krToolStop>& stretch = stretches[at];
    if (i == 0 || given[at].position->IsFollowedFrom(*given[at - 1].position) ||
        retractor->IsHubPlain({given[at - 1].tool, given[at].tool}))
      return stretch.push_back(given[at]);
    std::vector<krToolStop> followed;
    Refiner(*retractor, placeTool, keepOffLeaps, skipsBlockedPlaces, followed)
        .AddBetween(i > 1 ? &given[at - 2] : nullptr, given[at - 1], given[at],
                    i + 1 < count ? &given[at + 1] : nullptr);
    followed.push_back(given[at]);
    Refiner refiner(*retractor, placeTool, keepOffLeaps, skipsBlockedPlaces, stretch);
    const krToolStop* from = &given[at - 1];
    for (const krToolStop& stop : followed) {
      refiner.AddOverObstacles(*from, stop);
      stretch.push_back(stop);
      from = &stop;
    }
  });
  std::vector<krToolStop> stops;
  for (const auto& stretch : stretches) stops.insert(stops.end(), stretch.begin(), stretch.end());
  return stops;
}

}  // namespace RotConfSpace
