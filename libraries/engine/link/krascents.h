// Finds free ways between cuts and the height at which the tool travels, and those across.
#pragma once

#include "engine/link/krverticalways.h"
#include "misc/krupdatehandlerexecutant.h"

class krAscents : public krVerticalWays {
 protected:
  using krVerticalWays::krVerticalWays;

  struct Ascent {
    Contours parts;                          // at the cut, in the order in which they are run
    std::vector<CIntersectionPoint> places;  // from their upper end on
    size_t movesInStock = 0;                 // of those between the places, the first ones
  };

  // Whether a tool whose tip is free already can go on from there. Its holder may still be in the part.
  virtual bool IsLeadingAway(const CIntersectionPoint&) const { return true; }
  // The points to pass between two places at clearance height.
  virtual std::vector<CIntersectionPoint> GetWay(const CIntersectionPoint&, const CIntersectionPoint&) const {
    return {};
  }
  // From a place in the part straight out to clearance height, while the tool turns outwards. Begins with the
  // place; empty if there is no such way.
  virtual std::vector<CIntersectionPoint> GetWayOut(const CIntersectionPoint&) const { return {}; }

  // From the first place of a cut to where the tool can go up along its axis; empty if there is no such way.
  virtual std::vector<CIntersectionPoint> ThreadOut(const std::vector<CIntersectionPoint>& cut,
                                                    size_t cutsDone);

  Ascent BuildRetract(const CContour& from);
  // To the cut's start or a copy of it.
  Ascent BuildApproach(const CContour& to, const CIntersectionPoint& start, const krLeadController& lead);
  Contour BuildWay(const std::vector<CIntersectionPoint>& places) const;
  Contour BuildFeedWay(const std::vector<CIntersectionPoint>& places, bool isDown) const;
  Contour BuildWayAcross(const Ascent& up, const Ascent& down);
  // Whether the tool touches something where it stands at an end of a cut: no way from there is free.
  bool IsTouching(const CIntersectionPoint& end);

  interact::krUpdateHandlerExecutant* progress_ = nullptr;  // while cuts are linked; it may stop a search

 private:
  static bool IsColliding(const Ascent& ascent);
  Ascent FindAscentAlong(const CContour& cut, bool isDown,
                         const std::function<Ascent(const CContour& rest)>& build);
  Contour TakeWayInStock(Ascent& ascent, bool isDown) const;
  Ascent FindFreeAscent(const CIntersectionPoint& place,
                        const std::function<Contours(const Rise&)>& buildParts);
  double GetRoom(const CContour& way, double wanted);
};
