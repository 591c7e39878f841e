// Joins turn-mill cuts into one path: an approach, links between the cuts, and a retract.
#pragma once

#include "misc/krautopointer.h"
#include "toolpathstrategies/turnmill/turnmillmove.h"
#include "toolpathstrategies/turnmill/turnmillsettings.h"

class krTurnMillLinkCreator {
 public:
  explicit krTurnMillLinkCreator(const TurnMillSettings& settings) : settings_(settings) {}
  virtual ~krTurnMillLinkCreator();

  // Appends the cuts with their links, in the same order; nothing where there is no cut. Above its topRadius
  // each cut must be free of material all the way from the cut before.
  void CreateLinks(const TurnMillMoves& cuts, TurnMillMoves& out) const;

 protected:
  virtual void AddApproach(const TurnMillMove& cut, TurnMillMoves& out) const = 0;
  virtual void AddLink(const TurnMillMove& from, const TurnMillMove& to, TurnMillMoves& out) const = 0;
  // The radius outside of all material.
  double GetClearance() const { return settings_.maxV + settings_.retractDistance; }

  const TurnMillSettings settings_;
};

// Lifts the tool and passes over the part while it turns.
class krTurnMillHelicalLinkCreator : public krTurnMillLinkCreator {
 public:
  using krTurnMillLinkCreator::krTurnMillLinkCreator;

 private:
  void AddApproach(const TurnMillMove& cut, TurnMillMoves& out) const override;
  void AddLink(const TurnMillMove& from, const TurnMillMove& to, TurnMillMoves& out) const override;
};

// Passes beside the part, which stands still, and feeds into the cut from the side.
class krTurnMillOffsetLinkCreator : public krTurnMillLinkCreator {
 public:
  using krTurnMillLinkCreator::krTurnMillLinkCreator;

 private:
  void AddApproach(const TurnMillMove& cut, TurnMillMoves& out) const override;
  void AddLink(const TurnMillMove& from, const TurnMillMove& to, TurnMillMoves& out) const override;
  double GetPlaceBeside(double radius, const TurnMillMove::Point& start, double sideAtAxis) const;
};

struct krTurnMillLinkCreatorFactory {
  static misc::krAutoPointer<krTurnMillLinkCreator> CreateLinkCreator(const TurnMillSettings& settings);
};
