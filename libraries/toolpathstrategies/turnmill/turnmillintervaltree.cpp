/*
 * Slices the space between stock and part into levels of equal radius and turns the material on
 * them into ordered roughing cuts. The constructor works from the outermost level inwards: it
 * pairs the places where the polylines cross a level into stretches of material, adds nodes for
 * them, links these to the nodes they overlap on the level above, and lets SetCut decide how far
 * the tool may go. That direction matters, since SetCut reads the finished results of the parents.
 * CreateMoves then works on a copy of the nodes, takes the free interval of least cost and
 * releases its children.
 */
#include "toolpathstrategies/turnmill/turnmillintervaltree.h"

#include <algorithm>
#include <cmath>

#include "engine/job/c5axistool.h"
#include "misc/krexception.h"

namespace {

struct Interval {
  double start, end;
};

struct Boundary {
  double u;
  bool isOnPart;
};

// Rounds up, so the outermost level lies below maxV: from 0 to 50 with a step of 4 gives 12.5,
// hence 13 levels at 0, 4 and so on up to 48. The negated comparison raises for NaN too, as a step
// of zero gives when minV equals maxV.
int GetLevelCount(const TurnMillSettings& settings) {
  constexpr double kMostLevels = 1e6;
  const double count = std::ceil((settings.maxV - settings.minV) / settings.depthStep);
  if (!(count <= kMostLevels)) throw misc::krException(0, L"The depth step is too small for this stock");
  return std::max(static_cast<int>(count), 0);
}

double GetRadius(const TurnMillSettings& settings, size_t level) {
  return level * settings.depthStep + settings.minV;
}

// Where the polylines cross the levels, or places so far above them, in rising order on each. A level is
// crossed by what rises from it, not by what ends on it. What lies higher by the slack at most still ends
// there, up to where it rises further.
std::vector<std::vector<double>> CollectLevelCrossings(const TurnMillPolylines& polylines,
                                                       const TurnMillSettings& settings, double above,
                                                       double slack) {
  std::vector<std::vector<double>> levels(GetLevelCount(settings));
  // Rounding up makes each segment own the levels from its lower end on, but not the one at its
  // upper end. With minV 0, a step of 2 and no slack, a segment from 1 to 4 crosses only radius 2,
  // and the next one from 4 to 7 crosses 4 and 6. So a level through a shared point is counted
  // once.
  const auto getLevel = [&](double v) {
    const double level = std::ceil((v - above - slack - settings.minV) / settings.depthStep);
    return static_cast<size_t>(std::clamp(level, 0.0, static_cast<double>(levels.size())));
  };
  for (const auto& polyline : polylines) {
    const auto& points = polyline.GetPoints();
    for (size_t i = 1; i < points.size(); ++i) {
      const auto &p = points[i - 1], &q = points[i];
      // The braces make minmax return copies; without them it would return references to
      // temporaries that are gone by the next line.
      const auto [first, last] = std::minmax({getLevel(p.y), getLevel(q.y)});
      for (size_t level = first; level < last; ++level) {
        const auto [lowest, highest] = std::minmax(p.y, q.y);
        const double place = GetRadius(settings, level) + above;
        // A level just below the segment counts as crossed where the segment gets higher than the
        // slack. For a level at 10, a slack of 0.075 and a segment from 10.05 to 12, that is at
        // 10.075.
        const double v = std::clamp(place < lowest ? place + slack : place, lowest, highest);
        // The division can't be by zero, since a segment with equal radii at both ends has first
        // equal to last and never gets here.
        levels[level].push_back((v - p.y) * (q.x - p.x) / (q.y - p.y) + p.x);
      }
    }
  }
  for (auto& level : levels) std::sort(level.begin(), level.end());
  return levels;
}

// The stretches of a level inside the stock, a little smaller than it.
std::vector<double> GetStockBoundaries(const std::vector<double>& crossings, double tolerance) {
  std::vector<double> boundaries;
  // Takes the sorted crossings in pairs of entry and exit and ignores an odd last one. Crossings
  // 0, 40, 60, 100 with a tolerance of 0.1 give 0.1, 39.9, 60.1, 99.9.
  for (size_t i = 1; i < crossings.size(); i += 2) {
    const double start = crossings[i - 1] + tolerance, end = crossings[i] - tolerance;
    if (start >= end) continue;
    if (boundaries.empty() || start > boundaries.back())
      boundaries.insert(boundaries.end(), {start, end});
    else
      boundaries.back() = end;
  }
  return boundaries;
}

// The ends of the stretches that lie inside the stock and outside the part.
std::vector<Boundary> GetMaterialBoundaries(const std::vector<double>& stock,
                                            const std::vector<double>& part) {
  std::vector<Boundary> boundaries;
  bool isInStock = false, isInPart = false, isInMaterial = false;
  for (auto s = stock.begin(), p = part.begin(); s != stock.end();) {
    // Where both lists have the same place, both are taken in one step, so no stretch of zero
    // length arises between them, and the place counts as a wall of the part. Stock 0, 100 and
    // part 30, 60 give the stretches 0 to 30 and 60 to 100, with 30 and 60 on the part.
    const bool takesPart = p != part.end() && *p <= *s, takesStock = !takesPart || *p == *s;
    const double u = takesPart ? *p : *s;
    if (takesPart) ++p, isInPart = !isInPart;
    if (takesStock) ++s, isInStock = !isInStock;
    if (isInMaterial == (isInStock && !isInPart)) continue;
    isInMaterial = !isInMaterial;
    boundaries.push_back({u, takesPart});
  }
  return boundaries;
}

// The earlier stretch wins a tie. Without stretches the result is 0, which means nothing then, as
// isCleared is false.
double GetNearest(const std::vector<Interval>& stretches, double u) {
  double nearest = 0, distance = TurnMillSettings::kNoLimit;
  for (const auto& [start, end] : stretches) {
    const double place = std::clamp(u, start, end);
    if (std::abs(place - u) >= distance) continue;
    distance = std::abs(place - u);
    nearest = place;
  }
  return nearest;
}

}  // namespace

std::vector<double> GetTurnMillLevels(const TurnMillSettings& settings) {
  std::vector<double> radii;
  for (int level = 1; level < GetLevelCount(settings); ++level) {  // the innermost is never cut
    const double v = GetRadius(settings, level);
    if (v <= settings.radialLimitEnd) radii.push_back(v);
  }
  return radii;
}

TurnMillIntervalTree::TurnMillIntervalTree(const TurnMillSettings& settings, const TurnMillPolylines& part,
                                           const TurnMillPolylines& stock)
    : settings_(settings),
      part_(part),
      stock_(stock),
      cornerRadius_(settings.tool->GetCornerRadius()),
      slack_(2 * settings.cutTolerance),
      radialSlack_(std::min(slack_, settings.depthStep / 2)) {
  // GetLowestPlaceAtEnds measures from these outermost ends how far a cut gets into the stock.
  for (const auto& polyline : stock) {
    for (const auto& point : polyline.GetPoints()) {
      stockStart_ = std::min(stockStart_, point.x);
      stockEnd_ = std::max(stockEnd_, point.x);
    }
  }
  // A cylinder's profile wavers by a part of the tolerance, also where a level lies right on it or a hair
  // below.
  const auto partCrossings = CollectLevelCrossings(part, settings, 0, 0.75 * settings.cutTolerance),
             stockCrossings = CollectLevelCrossings(stock, settings, radialSlack_, 0);
  // The nodes from firstAbove up to lastAbove belong to the level just above. A level without
  // material leaves this range empty, so the intervals below it have no parents.
  size_t firstAbove = 0;
  for (size_t level = partCrossings.size(); level-- > 1;) {  // the innermost is never cut
    const double v = GetRadius(settings, level);
    if (v < settings.radialLimitStart) break;
    const size_t lastAbove = nodes_.size();
    const auto boundaries = GetMaterialBoundaries(
        GetStockBoundaries(stockCrossings[level], settings.cutTolerance), partCrossings[level]);
    for (size_t i = 1; i < boundaries.size(); i += 2) {
      krTurnMillingIntervalNode node;
      node.uStart = std::max(boundaries[i - 1].u, settings.axialLimitStart);
      node.uEnd = std::min(boundaries[i].u, settings.axialLimitEnd);
      if (node.uStart >= node.uEnd) continue;
      node.v = v;
      // An end that an axial limit has moved is neither at a wall nor in air: a stretch from 0 to
      // 100 with the limit at 20 starts at 20 with both flags false.
      const bool startsAtLimit = node.uStart > boundaries[i - 1].u, endsAtLimit = node.uEnd < boundaries[i].u;
      node.startOnPart = boundaries[i - 1].isOnPart && !startsAtLimit;
      node.endOnPart = boundaries[i].isOnPart && !endsAtLimit;
      node.startInAir = !boundaries[i - 1].isOnPart && !startsAtLimit;
      node.endInAir = !boundaries[i].isOnPart && !endsAtLimit;
      // Intervals above the upper radial limit become nodes too, but without a cut. SetCut takes
      // their whole length as cleared for the level below.
      node.active = v <= settings.radialLimitEnd;
      AddNode(node, firstAbove, lastAbove);
    }
    firstAbove = lastAbove;
  }
}

// Intervals that miss each other by no more than the slack still count as overlapping. The parents
// are found in rising U, which SetCut relies on when it looks for gaps between them.
void TurnMillIntervalTree::AddNode(krTurnMillingIntervalNode node, size_t firstAbove, size_t lastAbove) {
  std::vector<size_t> parents;
  for (size_t i = firstAbove; i < lastAbove; ++i)
    if (nodes_[i].uEnd + slack_ >= node.uStart && node.uEnd + slack_ >= nodes_[i].uStart)
      parents.push_back(i);
  if (node.active) SetCut(node, parents);
  node.parentCount = parents.size();
  // The size before the push is the index that the node is about to get.
  for (const size_t parent : parents) nodes_[parent].children.push_back(nodes_.size());
  nodes_.push_back(std::move(node));
}

void TurnMillIntervalTree::SetCut(krTurnMillingIntervalNode& node, const std::vector<size_t>& parents) const {
  double start = node.uStart, end = node.uEnd;
  // Keeps the ends of the cut away from walls of the part. A diameter of 20, an offset of 12, a
  // corner of 2 and a tolerance of 0.05 give (16 + 20) / 2 - 2 - 0.1 = 15.9.
  if (settings_.preventExitChattering) {
    const double diameter = settings_.tool->GetDiameter(), offset = settings_.axisOffset;
    const double distance =
        (std::sqrt(std::max(diameter * diameter - offset * offset, 0.0)) + diameter) * 0.5 - cornerRadius_ -
        2 * settings_.cutTolerance;
    if (node.endOnPart) end = std::max(node.uEnd - distance, node.uStart);
    if (node.startOnPart) start = std::min(node.uStart + distance, node.uEnd);
    // Walls at both ends of a short interval can push the two places past each other; the cut then
    // shrinks to the middle.
    if (start > end) start = end = (node.uStart + node.uEnd) / 2;
  }

  // The tool may go only where the level above is cleared, else it would cut two steps deep.
  std::vector<Interval> cleared;
  const auto add = [&](double from, double to) {
    from = std::max(from, node.uStart);
    to = std::min(to, node.uEnd);
    if (from <= to) cleared.push_back({from, to});
  };
  // Where the level above has no interval, nothing stands in the way. For a node from 0 to 100
  // with parents 10 to 40 and 60 to 100, the gaps 0 to 10 and 40 to 60 are cleared, and each
  // parent adds the part between its own cut ends.
  double done = node.uStart;
  for (const size_t i : parents) {
    const krTurnMillingIntervalNode& parent = nodes_[i];
    if (parent.uStart - done > slack_) add(done, parent.uStart);
    if (!parent.active) add(parent.uStart, parent.uEnd);
    if (parent.isCleared) add(parent.cutStart, parent.cutEnd);
    done = parent.uEnd;
  }
  // Without parents the whole interval is cleared, even one that is shorter than the slack.
  if (parents.empty() || node.uEnd - done > slack_) add(done, node.uEnd);

  node.isCleared = !cleared.empty();
  node.cutStart = GetNearest(cleared, start);
  node.cutEnd = GetNearest(cleared, end);
  if (!node.isCleared) return;

  for (const size_t i : parents)
    node.endsClearedFrom = std::min(node.endsClearedFrom, nodes_[i].endsClearedFrom);
  const double lowest = GetLowestPlaceAtEnds(node);
  // With a corner of 5 and a radial slack of 0.1, a cut at radius 10 that gets 2 into the stock
  // clears its end from 10 + 5 - 4 = 11. One below it at radius 8 that gets only 0.3 in would
  // reach 11.29, so it isn't cut.
  node.isCut = !TouchesOnly(node) && lowest < node.endsClearedFrom - radialSlack_;
  if (node.isCut) node.endsClearedFrom = lowest;
}

// Whether the tool gets no farther than to where it leaves the stock.
bool TurnMillIntervalTree::TouchesOnly(const krTurnMillingIntervalNode& node) const {
  const auto [first, last] = std::minmax(node.cutStart, node.cutEnd);
  return (node.startInAir && last - node.uStart <= slack_) || (node.endInAir && node.uEnd - first <= slack_);
}

// Round corners begin to cut the ends of the stock above the tip. A cut that gets less far into them than the
// one above it may stay in what that has cleared.
double TurnMillIntervalTree::GetLowestPlaceAtEnds(const krTurnMillingIntervalNode& node) const {
  const auto [first, last] = std::minmax(node.cutStart, node.cutEnd);
  const double corner = cornerRadius_;
  double missing = 0;  // of the corner
  if (node.startInAir) missing = std::max(missing, corner - (last - stockStart_));
  if (node.endInAir) missing = std::max(missing, corner - (stockEnd_ - first));
  // Keeps the root below real when the cut doesn't reach the stock's end at all.
  missing = std::min(missing, corner);
  return node.v + corner - std::sqrt(corner * corner - missing * missing);
}

// Gives 1 for conventional cuts that go forwards and for climb cuts that go backwards, else 0.
uint32_t TurnMillIntervalTree::GetRotationDirection(bool isBackwards) const {
  if (settings_.cuttingMode > TurnMillSettings::kClimb)
    throw misc::krException(
        0, L"krTurnMillingIntervalNode::GetRotationDirection: Enum Cutting Mode out of range!");
  return isBackwards == (settings_.cuttingMode == TurnMillSettings::kClimb);
}

// A backwards cut begins at cutEnd. W changes its sign with the rotation, so cuts in opposite
// directions lie on opposite sides of the axis.
TurnMillMove::Point TurnMillIntervalTree::GetCutPoint(const krTurnMillingIntervalNode& node, bool isStart,
                                                      bool isBackwards) const {
  const double offset = settings_.axisOffset;
  return {isStart != isBackwards ? node.cutStart : node.cutEnd, node.v,
          GetRotationDirection(isBackwards) == 1 ? -offset : offset};
}

// Goes to the free interval that is cheapest to reach, again and again.
class TurnMillIntervalTree::Order {
 public:
  // The nodes are copied because their parent counts are used up while the cuts are ordered; the
  // tree itself stays as it is.
  explicit Order(const TurnMillIntervalTree& tree)
      : tree_(tree),
        settings_(tree.settings_),
        nodes_(tree.nodes_),
        profile_(tree.part_, tree.stock_, GetCutEnds(tree.nodes_), 1.1 * settings_.depthStep),
        isLastBackwards_(settings_.negativeCutDirection) {
    std::vector<size_t> roots;
    for (size_t i = 0; i < nodes_.size(); ++i)
      if (nodes_[i].parentCount == 0) roots.push_back(i);
    Free(roots);
  }

  TurnMillMoves Run() {
    TurnMillMoves moves;
    // The first free interval counts as the place of the tool, so that its level isn't a new one
    // for GetCost.
    if (!frontier_.empty()) place_ = {nodes_[frontier_.front()].uStart, nodes_[frontier_.front()].v, 0};
    while (!frontier_.empty()) {
      const Candidate next = Choose();
      const krTurnMillingIntervalNode& node = nodes_[frontier_[next.place]];
      TurnMillMove move;
      move.type = TurnMillMove::RoughingCut;
      move.side = tree_.GetRotationDirection(next.isBackwards);
      move.start = tree_.GetCutPoint(node, true, next.isBackwards);
      move.end = tree_.GetCutPoint(node, false, next.isBackwards);
      // Both radii have to be read before Cut lowers the profile and before place_ moves on, as
      // they describe the way from the last cut to this one. The top radius is at least start.v,
      // which the clamp below needs.
      move.topRadius = GetTopRadius(move.start, move.end);
      move.startRadius = std::clamp(profile_.GetTopRadius(move.start.u, GetPlaceInside(move.start, move.end)),
                                    move.start.v, move.topRadius);
      moves.push_back(move);

      profile_.Cut(move.start.u, move.end.u, node.v);
      place_ = move.end;
      isLastBackwards_ = next.isBackwards;
      frontier_.erase(frontier_.begin() + next.place);
      FreeChildren(node);
    }
    return moves;
  }

 private:
  struct Candidate {
    size_t place = 0;  // in the frontier
    bool isBackwards = false;
    double cost = TurnMillSettings::kNoLimit;
  };

  static std::vector<double> GetCutEnds(const Nodes& nodes) {
    std::vector<double> ends;
    for (const auto& node : nodes)
      if (node.isCut) ends.insert(ends.end(), {node.cutStart, node.cutEnd});
    return ends;
  }

  // Intervals without a cut are done at once.
  void Free(std::vector<size_t> free) {
    // The list grows while it is walked, hence the index. A chain of intervals without cuts is
    // passed in one call, and a child gets in only when its last parent is done, so just once.
    for (size_t i = 0; i < free.size(); ++i) {
      if (nodes_[free[i]].isCut)
        frontier_.push_back(free[i]);
      else
        for (const size_t child : nodes_[free[i]].children)
          if (--nodes_[child].parentCount == 0) free.push_back(child);
    }
  }
  void FreeChildren(const krTurnMillingIntervalNode& node) {
    std::vector<size_t> free;
    for (const size_t child : node.children)
      if (--nodes_[child].parentCount == 0) free.push_back(child);
    Free(std::move(free));
  }

  // Links come down inside the cut, so its beginning has to be free as well.
  double GetPlaceInside(const TurnMillMove::Point& start, const TurnMillMove::Point& end) const {
    // A cut from 50 to 20 with a retract distance of 5 gives 45; one from 50 to 48 gives 48, its
    // own end.
    const double reach = std::min(settings_.retractDistance, std::abs(end.u - start.u));
    return start.u + std::copysign(reach, end.u - start.u);
  }
  double GetTopRadius(const TurnMillMove::Point& start, const TurnMillMove::Point& end) const {
    const auto [from, to] = std::minmax({place_.u, start.u, GetPlaceInside(start, end)});
    return std::max({place_.v, start.v, profile_.GetTopRadius(from, to)});
  }

  // At least one direction of each interval has a finite cost: one-way cutting rules out just the
  // wrong direction, and lanes in both directions rule out just a repeated one on a new level.
  double GetCost(const krTurnMillingIntervalNode& node, bool isBackwards) const {
    const bool isNewLevel = place_.v != node.v;
    if (!settings_.biDirectional && isBackwards != settings_.negativeCutDirection)
      return TurnMillSettings::kNoLimit;
    if (settings_.machByLanes && settings_.biDirectional && isNewLevel && isBackwards == isLastBackwards_)
      return TurnMillSettings::kNoLimit;
    const TurnMillMove::Point start = tree_.GetCutPoint(node, true, isBackwards);
    if (settings_.machByLanes) {
      // In both directions, work on a level goes on the way the last cut went, and a new level
      // starts from the side where that cut ended. After a backwards cut, intervals 0 to 40 and 60
      // to 100 on the same level cost -40 and -100, so the one from 100 comes first.
      const bool isFromEnd =
          settings_.biDirectional ? isNewLevel != isLastBackwards_ : settings_.negativeCutDirection;
      const double way = isFromEnd ? -start.u : start.u;
      // The large constant puts what is left on the present level before any other level, at
      // ordinary lengths.
      return isNewLevel ? 100 * std::abs(place_.v - start.v) + 1'000'000 + way : way;
    }
    const double top = GetTopRadius(start, tree_.GetCutPoint(node, false, isBackwards));
    // The way up to the top radius, along and down again, with a change of side counted twice.
    // From U 0, V 10 to U 30, V 8 over a top of 12 this is 2 + 30 + 4 = 36, and 12 more if W goes
    // from -3 to 3.
    return 2 * top + std::abs(start.u - place_.u) - place_.v - start.v + 2 * std::abs(start.w - place_.w);
  }

  Candidate Choose() const {
    Candidate best;
    for (size_t i = 0; i < frontier_.size(); ++i)
      for (const bool isBackwards : {true, false}) {
        const double cost = GetCost(nodes_[frontier_[i]], isBackwards);
        // Only a lower cost replaces the best, so on a tie the earlier interval wins, and
        // backwards before forwards.
        if (cost < best.cost) best = {i, isBackwards, cost};
      }
    return best;
  }

  const TurnMillIntervalTree& tree_;
  const TurnMillSettings& settings_;
  Nodes nodes_;  // with the counts of the parents that are left
  TurnMillTopProfile profile_;
  std::vector<size_t> frontier_;
  TurnMillMove::Point place_;
  bool isLastBackwards_;
};

// Each call starts from a fresh copy of the nodes and gives the same moves.
TurnMillMoves TurnMillIntervalTree::CreateMoves() const {
  return Order(*this).Run();
}
