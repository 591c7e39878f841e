/*
 * Places a tool at the positions of a cut and, given a retractor, adds stops where the tool would
 * leave the straight way between two of them. FollowTool() walks along the cut and hands each pair
 * of neighbouring stops to a Refiner, which halves the way recursively and appends to the same
 * list. The stops thus stay in the order of the cut. Without a retractor there is one stop for
 * each position.
 */
#include "toolpathstrategies/multiblade/followtool.h"

#include <cmath>

#include "platform/tpengine/impeller/krtoolpositioncreator.h"

namespace RotConfSpace {

namespace {

using PlaceTool = std::function<cc::krStaticPos(const krToolPosition&)>;

class Refiner {
 public:
  Refiner(const krStaticPosRetractor::Accuracy& accuracy, const PlaceTool& placeTool,
          std::vector<krToolStop>& stops)
      : accuracy_(accuracy), placeTool_(placeTool), stops_(stops) {}

  // Adds only what lies strictly between the two ends; the caller appends the ends themselves.
  void AddBetween(const krToolStop& from, const krToolStop& to, int halvings) {
    const krToolStop middle = PlaceBetween(from, to, 0.5);
    const double way = Distance(from.tool.point, to.tool.point);
    // Where the tool comes down on to the hub, the middle alone may lie on the straight way.
    const bool isLevel = std::abs(GetHeight(from) - GetHeight(to)) <= 0.1 * way;
    const bool isStraight = IsOnWay(from, middle, to, 0.5) &&
                            (isLevel || (IsOnWay(from, PlaceBetween(from, to, 0.25), to, 0.25) &&
                                         IsOnWay(from, PlaceBetween(from, to, 0.75), to, 0.75)));
    const bool isShort = way <= accuracy_.longestStep;
    if (halvings == 0 || (isShort && isStraight)) return;
    const size_t count = stops_.size();
    AddBetween(from, middle, halvings - 1);
    stops_.push_back(middle);
    AddBetween(middle, to, halvings - 1);
    // The longest step sets how closely a way is probed, not how far apart stops may be. With a
    // longest step of 1, a straight way of 4 is halved down to pieces of 1, and if none of them
    // strays, each middle is taken out again.
    if (isStraight && stops_.size() == count + 1) stops_.pop_back();  // long, but straight all the way
  }

 private:
  krToolStop PlaceBetween(const krToolStop& from, const krToolStop& to, double share) const {
    const auto position =
        krToolPositionCreator::CreateToolPositionInterpolatedAlongCut(*from.position, *to.position, share);
    return {position, placeTool_(*position)};
  }
  bool IsOnWay(const krToolStop& from, const krToolStop& stop, const krToolStop& to, double share) const {
    const auto way = to.tool.point - from.tool.point;
    // Compares with the point at the same share of the way, so a tool that runs ahead or lags on
    // the line counts as off it too.
    return Distance(stop.tool.point, from.tool.point + way * share) <= accuracy_.tolerance;
  }
  // Of the ball that stands for the tip.
  static double GetHeight(const krToolStop& stop) {
    return (stop.position->GetSphereCenter() - stop.tool.point).Dot(stop.tool.axis);
  }

  krStaticPosRetractor::Accuracy accuracy_;
  const PlaceTool& placeTool_;
  std::vector<krToolStop>& stops_;
};

}  // namespace

std::vector<krToolStop> FollowTool(const krCut& cut, const krStaticPosRetractor* retractor,
                                   const PlaceTool& placeTool) {
  // Bounds the recursion where the tool jumps: at most 2^8 - 1 = 255 stops come between two
  // positions.
  constexpr int kMostHalvings = 8;
  std::vector<krToolStop> stops;
  for (const auto& position : cut) {
    const krToolStop next{position, placeTool(*position)};
    if (retractor && !stops.empty()) {
      // A copy, since the refiner appends to the list and may move its elements.
      const krToolStop last = stops.back();
      Refiner(retractor->GetAccuracy(), placeTool, stops).AddBetween(last, next, kMostHalvings);
    }
    stops.push_back(next);
  }
  return stops;
}

}  // namespace RotConfSpace
