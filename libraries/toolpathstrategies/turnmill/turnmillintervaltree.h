// Which material a roughing job removes, and in which order.
//
// Levels of equal radius, one depth step apart, cut the space between stock and part into intervals. An
// interval becomes free when all that overlap it on the level above are done.
#pragma once

#include "toolpathstrategies/turnmill/turnmillmove.h"
#include "toolpathstrategies/turnmill/turnmillsettings.h"
#include "toolpathstrategies/turnmill/turnmilltopprofile.h"

struct krTurnMillingIntervalNode {
  double uStart = 0, uEnd = 0;
  double v = 0;
  bool startOnPart = false, endOnPart = false;  // the interval ends there at a wall of the part
  bool startInAir = false, endInAir = false;    // or with the stock; else at an axial limit
  bool active = true;                           // within the radial limits
  bool isCleared = false;                       // between these two, once it is done
  double cutStart = 0, cutEnd = 0;
  bool isCut = false;                                   // not where nothing is left to cut there
  double endsClearedFrom = TurnMillSettings::kNoLimit;  // the least radius of cuts into the stock's ends
  size_t parentCount = 0;                               // those that are not done
  std::vector<size_t> children;
};

// The radii of the levels that can be cut, from the inner ones up. Raises for a depth step so small that they
// can't be counted.
std::vector<double> GetTurnMillLevels(const TurnMillSettings& settings);

class TurnMillIntervalTree {
 public:
  // Takes the tool centre's top polylines of part and stock. Raises for a depth step so small that the levels
  // can't be counted.
  TurnMillIntervalTree(const TurnMillSettings& settings, const TurnMillPolylines& part,
                       const TurnMillPolylines& stock);

  // From the outer levels down.
  const std::vector<krTurnMillingIntervalNode>& GetNodes() const { return nodes_; }
  // The cuts in machining order.
  TurnMillMoves CreateMoves() const;

 private:
  using Nodes = std::vector<krTurnMillingIntervalNode>;

  void AddNode(krTurnMillingIntervalNode node, size_t firstAbove, size_t lastAbove);
  void SetCut(krTurnMillingIntervalNode& node, const std::vector<size_t>& parents) const;
  bool TouchesOnly(const krTurnMillingIntervalNode& node) const;
  double GetLowestPlaceAtEnds(const krTurnMillingIntervalNode& node) const;
  uint32_t GetRotationDirection(bool isBackwards) const;
  TurnMillMove::Point GetCutPoint(const krTurnMillingIntervalNode& node, bool isStart,
                                  bool isBackwards) const;

  class Order;

  const TurnMillSettings settings_;
  const TurnMillPolylines part_, stock_;
  const double cornerRadius_;         // of the tool
  const double slack_, radialSlack_;  // where no more than that stands there is nothing to cut
  double stockStart_ = TurnMillSettings::kNoLimit, stockEnd_ = -TurnMillSettings::kNoLimit;
  Nodes nodes_;
};
