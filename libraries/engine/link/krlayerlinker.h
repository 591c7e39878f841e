// Joins the cuts of a toolpath: short ways from cut to cut, long ones through the air.
//
// A linker may work in coordinates of its own, as long as a point moves along its lift direction when the
// tool retracts. What it builds is in the job's coordinates at once.
#pragma once

#include <functional>

#include "engine/link/krlinkcollisionutils.h"
#include "misc/krupdatehandlerexecutant.h"
#include "params/kr5axparams.h"

class krLeadController;
class krLeadParams;
class krMoveHandling;

class krLayerLinker {
 public:
  using Contour = misc::krAutoPointer<CContour>;
  using Contours = std::vector<Contour>;

  // All must outlive the linker.
  krLayerLinker(const kr5axParams& params, double toolDiameter, krLinkCollisionUtils& collisions);
  virtual ~krLayerLinker() = default;

  // Puts links in front of the contours that they lead to, and a way out behind the last one. Contours that
  // meet need none. Empty contours are removed.
  void AddRealLinks(TPCuts& cuts, interact::krUpdateHandlerExecutant& progress);

 protected:
  // What lies between two cuts.
  enum class Area { Regions, Passes, Slices, AlongCut };

  virtual Area GetLinkConnectionAreaType(const CContour& from, const CContour& to, bool startsSlice,
                                         bool startsPass) const;
  // Whether a link may lead straight to the next cut, if nothing is in its way.
  virtual bool MayStayDown(const CContour& from, const CContour& to) const = 0;

  // The same contour in the job's coordinates.
  virtual Contour ConvertToJob(const CContour& contour) const = 0;
  // The point's copy that is nearest to another one, if coordinates repeat.
  virtual CIntersectionPoint MoveNear(const CIntersectionPoint& point, const CIntersectionPoint&) const {
    return point;
  }
  // A position of the job in the linker's coordinates, where the tool stands as at the point.
  virtual CIntersectionPoint ConvertFromJob(const CIntersectionPoint::Point& position,
                                            const CIntersectionPoint& point) const {
    return {position, point.toolAxis};
  }
  virtual CIntersectionPoint Lift(const CIntersectionPoint& point, double height) const = 0;
  // From the point up to where the tool may travel freely.
  virtual double GetClearanceHeight(const CIntersectionPoint& point) const = 0;
  // The points to pass between two places at clearance height.
  virtual std::vector<CIntersectionPoint> GetWay(const CIntersectionPoint&, const CIntersectionPoint&) const {
    return {};
  }
  // From a place in the part straight out to clearance height, while the tool turns outwards. Begins with the
  // place; empty if there is no such way.
  virtual std::vector<CIntersectionPoint> GetWayOut(const CIntersectionPoint&) const { return {}; }
  // How far the tool must go up from a place on a cut until it is above the material round it.
  virtual double GetMaterialHeight(const CIntersectionPoint& place) const = 0;
  // Called with all cuts before they are linked.
  virtual void PrepareStock(const TPCuts&) {}
  // How far the tool must go straight up from the end of a cut until it is past all that is left after the
  // first cuts; at least the lowest height.
  virtual double GetUncutHeight(const CIntersectionPoint&, size_t /*cutsDone*/, double lowest) const {
    return lowest;
  }
  // How high a tool that comes down to a cut stands just before it meets what the first cuts have left; at
  // least the lowest height.
  virtual double GetStandingHeight(const std::function<CIntersectionPoint(double height)>& /*getPlace*/,
                                   size_t /*cutsDone*/, double lowest, double /*highest*/) const {
    return lowest;
  }
  // A smooth curve from cut to cut.
  virtual Contour BuildBlendSplineLink(const CContour& from, const CContour& to) const = 0;
  // Where a tool can't go straight down.
  virtual bool IsRampAllowed(const CContour& to) const = 0;
  // The way in or out of a cut; empty where it has none.
  virtual Contour BuildLead(const CContour&, bool /*isLeadIn*/, const krLeadController&) const { return {}; }

  // A cubic curve that leaves and arrives in the given unit directions. It reaches aside by at most a quarter
  // of the gap.
  CContour BuildSmoothConnection(const CIntersectionPoint& from,
                                 const CIntersectionPoint::Point& startDirection,
                                 const CIntersectionPoint& to,
                                 const CIntersectionPoint::Point& endDirection) const;

  // The controller's own parameters or the job's default ones.
  const krLeadParams& GetLeadParams(const krLeadController& controller, bool isLeadIn) const;
  CIntersectionPoint MakePoint(const CIntersectionPoint& place, double feedRate, bool isRapid) const;

  const kr5axParams& params_;
  const double toolDiameter_;

 private:
  // Up from a cut along the tool's axis, to clearance height or to the limit where that is lower. On its way
  // the tool may lean over, by so much for each unit of height.
  struct Rise {
    double limit = 1e308;
    CIntersectionPoint::Point lean{};
  };
  // Between a cut and clearance height.
  struct Ascent {
    Contours parts;                          // at the cut, in the order in which they are run
    std::vector<CIntersectionPoint> places;  // from their upper end on
  };

  CIntersectionPoint ConvertToJob(const CIntersectionPoint& point) const;
  const krMoveHandling& ChooseMoveHandling(double gap, Area area) const;
  Contour BuildFreeLead(const CContour& cut, bool isLeadIn, const krLeadController& controller);
  Contours BuildLink(const CContour& from, const CContour& to, Area area);
  Contours BuildLinkWithoutLeads(const CContour& from, const CContour& to, const krMoveHandling& moves);
  Contours BuildFirstEntry(const CContour& to);
  Contours BuildLastExit(const CContour& from);
  int GetTurnCount(const CIntersectionPoint& from, const CIntersectionPoint& to) const;
  Contour BuildDirectLink(const CContour& from, const CContour& to) const;
  Contours BuildRetractLink(const CContour& from, const CContour& to, const krLeadController& lead);
  CIntersectionPoint GoUp(const CIntersectionPoint& place, double height, const Rise& rise) const;
  Contours BuildApproachPart(const CContour& to, const krLeadController& lead, const Rise& rise);
  Contour BuildRetractPart(const CContour& from, const Rise& rise);
  static bool IsColliding(const Ascent& ascent);
  Ascent BuildRetract(const CContour& from);
  Contour BuildWayBack(const CContour& cut, size_t last);
  // To the cut's start or a copy of it.
  Ascent BuildApproach(const CContour& to, const CIntersectionPoint& start, const krLeadController& lead);
  Ascent FindFreeAscent(const CIntersectionPoint& place,
                        const std::function<Contours(const Rise&)>& buildParts);
  double GetRoom(const CContour& way, double wanted);
  Contour BuildWayAcross(const Ascent& up, const Ascent& down);
  // Down to an ascent's parts, from home or from clearance height.
  std::vector<CIntersectionPoint> GetWayDown(const Ascent& ascent, bool startsAtHome) const;
  Contour BuildWay(const std::vector<CIntersectionPoint>& places) const;
  std::vector<CIntersectionPoint> GetRampStretch(const CContour& cut) const;
  CContour BuildRamp(const std::vector<CIntersectionPoint>& stretch, double angle, double height) const;
  Contour FinishVerticalWay(const CContour& way, uint32_t type) const;
  Contour ReportCollisions(const Contour& contour);

  krLinkCollisionUtils& collisions_;
  size_t cutsDone_ = 0;  // before the link that is built
};
