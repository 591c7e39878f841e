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
  bool active = true;                           // within the radial limits
  bool isCut = false;                           // between these two
  double cutStart = 0, cutEnd = 0;
  size_t parentCount = 0;  // those that are not done
  std::vector<size_t> children;
};

class TurnMillIntervalTree {
 public:
  // Takes the tool centre's top polylines of part and stock. Raises for a depth step so small that the levels
  // can't be counted.
  TurnMillIntervalTree(const TurnMillSettings& settings, const TurnMillPolylines& part,
                       const TurnMillPolylines& stock);

  // From the outer levels down.
  const std::vector<krTurnMillingIntervalNode>& GetNodes() const { return nodes_; }
  // The cuts in machining order. The topRadius of each is free from the cut before up to its start, and on
  // into the cut as far as links reach.
  TurnMillMoves CreateMoves() const;

 private:
  using Nodes = std::vector<krTurnMillingIntervalNode>;

  void AddNode(krTurnMillingIntervalNode node, size_t firstAbove, size_t lastAbove);
  void SetCut(krTurnMillingIntervalNode& node, const std::vector<size_t>& parents) const;
  uint32_t GetRotationDirection(bool isBackwards) const;
  TurnMillMove::Point GetCutPoint(const krTurnMillingIntervalNode& node, bool isStart,
                                  bool isBackwards) const;

  class Order;

  const TurnMillSettings settings_;
  const TurnMillPolylines part_, stock_;
  Nodes nodes_;
};
