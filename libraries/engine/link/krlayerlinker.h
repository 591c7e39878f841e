// Joins the cuts of a toolpath: short ways from cut to cut, long ones through the air.
#pragma once

#include "engine/link/krascents.h"

class krMoveHandling;

class krLayerLinker : public krAscents {
 public:
  using krAscents::krAscents;

  // Puts links in front of the contours that they lead to, and a way out behind the last one. Contours that
  // meet need none. Empty contours are removed.
  void AddRealLinks(TPCuts& cuts, interact::krUpdateHandlerExecutant& progress);

 protected:
  // What lies between two cuts.
  enum class Area { Regions, Passes, Slices, AlongCut };

  virtual Area GetLinkConnectionAreaType(const CContour& from, const CContour& to, bool startsSlice,
                                         bool startsPass) const;
  // How far the next cut is. By that the job chooses how to get there.
  virtual double GetGap(const CContour& from, const CContour& to) const;
  // Whether a link may lead straight to the next cut, if nothing is in its way.
  virtual bool MayStayDown(const CContour& from, const CContour& to) const = 0;
  // How far above the next cut such a link may end; from there the tool goes straight down.
  virtual double GetDrop(const CContour& /*from*/, const CContour& /*to*/) const { return 0; }

  // Whether the tool had better go up than take this link, if it can.
  virtual bool IsTooSharp(const CContour& /*link*/) const { return false; }

  // The point's copy that is nearest to another one, if coordinates repeat.
  virtual CIntersectionPoint MoveNear(const CIntersectionPoint& point, const CIntersectionPoint&) const {
    return point;
  }
  // A position of the job in the linker's coordinates, where the tool stands as at the point.
  virtual CIntersectionPoint ConvertFromJob(const CIntersectionPoint::Point& position,
                                            const CIntersectionPoint& point) const {
    return {position, point.toolAxis};
  }
  // Called with all cuts before they are linked.
  virtual void PrepareStock(const TPCuts&) {}
  // A smooth curve from cut to cut.
  virtual Contour BuildBlendSplineLink(const CContour& from, const CContour& to) const = 0;
  // Ways in or out of a cut, the best one first; none where it has no lead.
  virtual Contours BuildLeads(const CContour&, bool /*isLeadIn*/, const krLeadController&) const {
    return {};
  }

  // A cubic curve that leaves and arrives in the given unit directions. It reaches aside by at most a quarter
  // of the gap.
  CContour BuildSmoothConnection(const CIntersectionPoint& from,
                                 const CIntersectionPoint::Point& startDirection,
                                 const CIntersectionPoint& to,
                                 const CIntersectionPoint::Point& endDirection) const;

 private:
  const krMoveHandling& ChooseMoveHandling(double gap, Area area) const;
  Contour BuildFreeLead(const CContour& cut, bool isLeadIn, const krLeadController& controller);
  Contours BuildLink(const CContour& from, const CContour& to, Area area);
  // Empty if something is in its way.
  Contour BuildShortLink(const CContour& from, const CContour& to, bool isBlended);
  Contours BuildLinkWithoutLeads(const CContour& from, const CContour& to, const krMoveHandling& moves);
  Contours BuildFirstEntry(const CContour& to);
  Contours BuildLastExit(const CContour& from);
  // So high above the layer.
  Contour BuildDirectLink(const CContour& from, const CContour& to, double height) const;
  Contours BuildRetractLink(const CContour& from, const CContour& to, const krLeadController& lead);
  // Down to an ascent's parts, from home or from clearance height.
  std::vector<CIntersectionPoint> GetWayDown(const Ascent& ascent, bool startsAtHome) const;
};
