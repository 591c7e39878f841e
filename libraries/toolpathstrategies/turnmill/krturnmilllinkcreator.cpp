/*
 * Works in u along the axis, v as the height of the tool's tip and w sideways, and builds a list
 * in which each move starts where the one before it ended. CreateLinks fixes the order and copies
 * the cuts unchanged, while the two derived creators supply the way into the first cut and the
 * ways between cuts. Within these steps a Chain carries the place reached so far, so they name
 * just where to go next.
 */
#include "toolpathstrategies/turnmill/krturnmilllinkcreator.h"

#include <algorithm>
#include <cmath>

#include "engine/job/c5axistool.h"
#include "misc/krexception.h"

namespace {

using Place = TurnMillMove::Point;

// Appends moves that go on from each other.
class Chain {
 public:
  Chain(const Place& start, double topRadius, TurnMillMoves& out)
      : place_(start), topRadius_(topRadius), out_(out) {}
  void GoTo(TurnMillMove::Type type, uint32_t side, const Place& end) {
    out_.push_back({type, side, place_, end, topRadius_});
    place_ = end;
  }

 private:
  Place place_;
  const double topRadius_;
  TurnMillMoves& out_;
};

// The U of a point inside a cut, at most half of it away from the given end.
double GetPlaceInside(const Place& end, const Place& otherEnd, double distance) {
  // From an end at 10 with the other end at 40, a distance of 5 gives 15; with the other end at 14
  // it gives 12. A cut that has no length in u yields the end itself.
  return end.u + std::copysign(std::min(distance, std::abs(otherEnd.u - end.u) / 2), otherEnd.u - end.u);
}

}  // namespace

krTurnMillLinkCreator::~krTurnMillLinkCreator() = default;

void krTurnMillLinkCreator::CreateLinks(const TurnMillMoves& cuts, TurnMillMoves& out) const {
  // front() and back() below need at least one cut. The list out must not be cuts itself, or the
  // loop would chase its own growing end.
  if (cuts.empty()) return;
  AddApproach(cuts.front(), out);
  for (size_t i = 0; i < cuts.size(); ++i) {
    if (i > 0) AddLink(cuts[i - 1], cuts[i], out);
    out.push_back(cuts[i]);
  }
  const TurnMillMove& last = cuts.back();
  Chain(last.end, GetClearance(), out)
      .GoTo(TurnMillMove::LinkFromCut, last.side, {last.end.u, GetClearance(), last.end.w});
}

void krTurnMillHelicalLinkCreator::AddApproach(const TurnMillMove& cut, TurnMillMoves& out) const {
  Chain chain({cut.start.u, GetClearance(), cut.start.w}, GetClearance(), out);
  chain.GoTo(TurnMillMove::LinkToCut, cut.side,
             {cut.start.u, cut.startRadius + settings_.feedPlaneDistance, cut.start.w});
  chain.GoTo(TurnMillMove::FeedIntoCut, cut.side, cut.start);
}

void krTurnMillHelicalLinkCreator::AddLink(const TurnMillMove& from, const TurnMillMove& to,
                                           TurnMillMoves& out) const {
  const double top = to.topRadius + settings_.retractDistance;
  // The tool rises by as much as it moves in u, so it leaves the end at 45 degrees. With distances
  // of 10 and 5, a cut from u 10 to 33 is left at 28, 5 higher.
  const double distance = settings_.retractDistance - settings_.feedPlaneDistance;
  const double leave = GetPlaceInside(from.end, from.start, distance);
  const double arrive = GetPlaceInside(to.start, to.end, distance);

  Chain chain(from.end, top, out);
  chain.GoTo(TurnMillMove::LinkFromCut, from.side,
             {leave, from.end.v + std::abs(leave - from.end.u), from.end.w});
  chain.GoTo(TurnMillMove::LinkFromCut, from.side, {leave, top, from.end.w});
  chain.GoTo(from.side == to.side ? TurnMillMove::TransferOnSide : TurnMillMove::TransferToOtherSide,
             from.side, {arrive, top, to.start.w});
  // With distances of 10 and 5 and a cut at least 10 long, this is 5 + 5 above startRadius. The
  // next link goes down to startRadius, and the feed covers what is left to start.v.
  chain.GoTo(
      TurnMillMove::LinkToCut, to.side,
      {arrive, to.startRadius + settings_.feedPlaneDistance + std::abs(arrive - to.start.u), to.start.w});
  chain.GoTo(TurnMillMove::LinkToCut, to.side, {to.start.u, to.startRadius, to.start.w});
  chain.GoTo(TurnMillMove::FeedIntoCut, to.side, to.start);
}

// The W at which the tool's side passes a circle about the axis when its tip is as high as in the cut. It
// lies on the side on which the tool starts to cut: if it came from the other one and passed the axis, round
// corners would cut into the part there.
double krTurnMillOffsetLinkCreator::GetPlaceBeside(double radius, const Place& start,
                                                   double sideAtAxis) const {
  // At v 15 a circle of radius 25 reaches 20 to each side, so a mill of diameter 10 stands at 25.
  // Where the tip is above the circle, the 0 avoids the root of a negative number and leaves half
  // the diameter.
  const double distance =
      settings_.tool->GetDiameter() / 2 + std::sqrt(std::max(radius * radius - start.v * start.v, 0.0));
  return std::copysign(distance, start.w != 0 ? start.w : sideAtAxis);
}

void krTurnMillOffsetLinkCreator::AddApproach(const TurnMillMove& cut, TurnMillMoves& out) const {
  const double u = cut.start.u, v = cut.start.v;
  if (v > settings_.maxV)
    throw misc::krException(0, L"krTurnMillOffsetLinkCreator::InsertLeadInMoves: MaxV is too small!");
  Chain chain({u, v, GetPlaceBeside(GetClearance(), cut.start, 1)}, GetClearance(), out);
  chain.GoTo(TurnMillMove::StraightLink, cut.side,
             {u, v, GetPlaceBeside(cut.topRadius + settings_.feedPlaneDistance, cut.start, 1)});
  chain.GoTo(TurnMillMove::StraightLink, cut.side, cut.start);
}

void krTurnMillOffsetLinkCreator::AddLink(const TurnMillMove& from, const TurnMillMove& to,
                                          TurnMillMoves& out) const {
  const double top = to.topRadius + settings_.retractDistance;
  const double leave = GetPlaceInside(from.end, from.start, settings_.retractDistance);
  const double arrive = GetPlaceInside(to.start, to.end, settings_.retractDistance);
  const double w = GetPlaceBeside(top, to.start, to.side == 0 ? 1 : -1);

  Chain chain(from.end, top, out);
  // The order matters: the tool rises to top, moves sideways there, and goes down to start.v once
  // it stands beside the circle. Going down first could lead it through the part.
  chain.GoTo(TurnMillMove::StraightLink, from.side, {leave, top, from.end.w});
  chain.GoTo(TurnMillMove::StraightLink, from.side, {leave, top, w});
  chain.GoTo(TurnMillMove::StraightLink, from.side, {arrive, to.start.v, w});
  chain.GoTo(TurnMillMove::StraightLink, to.side, to.start);
}

// The creator keeps a copy of the settings, but the tool they point to must outlive it.
misc::krAutoPointer<krTurnMillLinkCreator> krTurnMillLinkCreatorFactory::CreateLinkCreator(
    const TurnMillSettings& settings) {
  if (settings.linkType == TurnMillSettings::kOverPart)
    return misc::MakeAutoPointer<krTurnMillHelicalLinkCreator>(settings);
  if (settings.linkType == TurnMillSettings::kAroundPart)
    return misc::MakeAutoPointer<krTurnMillOffsetLinkCreator>(settings);
  throw misc::krException(0, L"krTurnMillLinkCreatorFactory::CreateLinkCreator: LinkType out of bounds");
}
