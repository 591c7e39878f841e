// A cut: the places that the tool passes one after the other, in the direction of travel.
//
// A closed cut repeats its first position as its last one. Most questions go by height, the length of the cut
// up to there; SetHeights comes first.
#pragma once

#include <list>
#include <memory>
#include <optional>

#include "toolpathstrategies/multiblade/cuts/krtoolposition.h"

namespace RotConfSpace {

// Copies share their positions; Clone gives a cut of its own.
class krCut : public std::list<std::shared_ptr<krToolPosition>> {
 public:
  using Point = krToolPosition::Point;

  // Complete ends are those that the blades or the job gave the cut. Others were left when something was
  // taken out of it; nothing is added there.
  explicit krCut(bool isStartComplete = true, bool isEndComplete = true)
      : isStartComplete(isStartComplete), isEndComplete(isEndComplete) {}

  bool isStartComplete, isEndComplete;
  bool IsClosed() const { return isClosed_; }
  void SetClosed(bool isClosed) { isClosed_ = isClosed; }
  // Whether the tool comes back to where it began, on a closed cut or not.
  bool EndsAtStart() const { return size() > 2 && front()->GetSphereCenter() == back()->GetSphereCenter(); }

  std::shared_ptr<krCut> Clone() const;
  // A copy that runs the other way.
  std::shared_ptr<krCut> Reverse() const;
  // Makes the cut itself run the other way, with its positions, which must be its own.
  void TurnRound();
  // Hands over all values but the positions, to write or to read them.
  template <class Cut, class Archive>
  static void Exchange(Cut& c, Archive& archive) {
    archive(c.isStartComplete, c.isEndComplete, c.isClosed_, c.height_);
  }

  // Gives all positions their heights: the way between the balls' centres, from 0 to the cut's length.
  void SetHeights();
  double GetLength() const;
  // The length of the slice's earlier cuts, valid after SetHeights of the slice.
  double GetHeight() const { return height_; }
  void SetHeight(double height) { height_ = height; }

  // False without positions.
  bool GetExtremeTs(double& lowest, double& highest) const;
  // Whether it has positions on both sides of t.
  bool CrossesT(double t) const;
  // Whether it comes back after a whole turn about the axis. It may have been opened.
  bool RunsRoundPart() const;
  // Heights beyond the ends give the ends.
  double GetT(double height) const;

  // The last position at or below the height, but never one before the cursor.
  iterator AdvanceToHeight(iterator cursor, double height);
  // A new position at this height, with the shape that the reservoirs keep. Beyond the ends it's that of the
  // end.
  std::shared_ptr<krToolPosition> GetPointByHeight(double height) const;
  // The same, put into the cut, unless a position lies there within 1e-12 already. Its height is the one
  // asked for.
  iterator AddInterpolatedPointByHeight(double height, bool isTemporary = false);
  // At the first place where the cut passes t; the end if it doesn't.
  iterator AddInterpolatedPointByT(double t);
  // The first of several equally close ones; the end of the range when it's empty.
  iterator FindClosestSphereCenter(iterator first, iterator last, const Point& point);

  // The direction of travel on the layer, measured over the given length to both sides: 0 towards larger t,
  // pi / 2 towards larger angles. The cursor is any position of the cut, best one near by, and moves there.
  double GetMoveDirAngle(iterator& cursor, double height, double lookAhead);
  // Whether t falls from this position on, judged as soon as it has changed by the step. Nothing when it
  // never does.
  std::optional<bool> IsCurDirLeadToTrail(iterator position, double step);
  // The next position where the cut turns to run from the leading to the trailing edge, or back. It has
  // turned when it runs back by the step. Closed cuts are followed round their end. Gives the start when
  // there is none.
  iterator FindNextWithDir(bool leadToTrail, iterator start, double step);

  // Makes this the first position of a closed cut; an open one loses nothing either, its end is followed by
  // its start.
  void RotateTo(iterator start);
  // Takes out [first, last), keeps what comes before and returns what follows. Both ends at the gap are
  // incomplete. Where nothing follows, nothing is returned, and the cut just ends earlier. With dropsRange
  // off the cut is only split: a copy of `last` ends the first part, and both ends are complete. A closed cut
  // is opened there instead: it then runs from `last` round to the gap, and nothing is returned.
  std::shared_ptr<krCut> RemoveRange(iterator first, iterator last, bool dropsRange);

  // Takes a position out that the cut's shape still needs. The first and the last one stay.
  void MovePositionToReservoir(iterator position);
  // The same for all positions between the two.
  void MovePositionsToReservoir(iterator first, iterator last);
  // Whether all positions between the two, also those taken out, lie within the tolerance of their chord.
  static bool SphereCenterInTol(const_iterator first, const_iterator last, double tolerance);

  // Sets a flag at all positions closer than the distance to one that has it, on closed cuts also round their
  // end.
  void SwellFlagByHeight(bool krToolPosition::* flag, double distance);

 private:
  void OpenAt(iterator first, iterator last, bool dropsRange);

  bool isClosed_ = false;
  double height_ = 0;
};

}  // namespace RotConfSpace
