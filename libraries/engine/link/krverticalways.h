// Ways up from a cut and down to it, along the tool's axis.
//
// Several threads may build them at once. They may be built in coordinates of their own, as long as a point
// moves along its lift direction when the tool retracts. The result is in the job's coordinates at once.
#pragma once

#include <functional>

#include "engine/link/krlinkcollisionutils.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "params/kr5axparams.h"

class krLeadController;
class krLeadParams;

class krVerticalWays {
 public:
  using Contour = misc::krAutoPointer<CContour>;
  using Contours = std::vector<Contour>;

  // All must outlive the object.
  krVerticalWays(const kr5axParams& params, double toolDiameter, krLinkCollisionUtils& collisions)
      : params_(params), toolDiameter_(toolDiameter), collisions_(collisions) {}
  virtual ~krVerticalWays() = default;

  // Whether a part of a link was reported to touch.
  static bool IsAnyColliding(const Contours& parts);

 protected:
  // To clearance height or to the limit where that is lower. On its way the tool may lean over or move off
  // its axis, by so much for each unit of height.
  struct Rise {
    double limit = 1e308;
    CIntersectionPoint::Point lean{}, drift{};
    bool isTrial = false;  // all at feed: what stands takes long to find

    bool IsStraight() const {
      return lean == CIntersectionPoint::Point() && drift == CIntersectionPoint::Point();
    }
  };

  // The same contour in the job's coordinates.
  virtual Contour ConvertToJob(const CContour& contour) const = 0;
  virtual CIntersectionPoint Lift(const CIntersectionPoint& point, double height) const = 0;
  // From the point up to where the tool may travel freely.
  virtual double GetClearanceHeight(const CIntersectionPoint& point) const = 0;
  // How far the tool must go up from a place on a cut until it is above the material round it.
  virtual double GetMaterialHeight(const CIntersectionPoint& place) const = 0;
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
  // Whether a tool that leaves its axis on its way out meets what the first cuts have left.
  virtual bool IsStockInWay(const std::vector<CIntersectionPoint>& /*way*/, size_t /*cutsDone*/,
                            bool /*isRapid*/) const {
    return false;
  }
  // The same for what is too thin to be found.
  virtual bool MayRidgesBeInWay(const std::vector<CIntersectionPoint>& /*way*/) const { return false; }
  // Whether shank or holder run into stock on a way at feed that the job has to keep them out of.
  virtual bool IsBodyInStock(const Contours& /*way*/) const { return false; }
  // Where a tool can't go straight down.
  virtual bool IsRampAllowed(const CContour& to) const = 0;

  CIntersectionPoint ConvertToJob(const CIntersectionPoint& point) const;
  // The controller's own parameters or the job's default ones.
  const krLeadParams& GetLeadParams(const krLeadController& controller, bool isLeadIn) const;
  CIntersectionPoint MakePoint(const CIntersectionPoint& place, double feedRate, bool isRapid) const;
  // Into as many moves a turn is split: how machines turn the tool on a long one can't be foreseen.
  int GetTurnCount(const CIntersectionPoint& from, const CIntersectionPoint& to) const;
  // The host learns which of the ways that can't be avoided touch.
  Contour ReportCollisions(const Contour& contour);

  // Of a tool that leaves its axis.
  bool NeedsFeed(const CIntersectionPoint& from, const CIntersectionPoint& to) const {
    return MayRidgesBeInWay({from, to}) || IsStockInWay({from, to}, GetCutsDone(), true);
  }
  CIntersectionPoint GoUp(const CIntersectionPoint& place, double height, const Rise& rise) const;
  // In the order in which they are run.
  Contours BuildApproachPart(const CContour& to, const krLeadController& lead, const Rise& rise);
  Contour BuildRetractPart(const CContour& from, const Rise& rise);

  const kr5axParams& params_;
  const double toolDiameter_;
  krLinkCollisionUtils& collisions_;

  // How many cuts come before the link that the calling thread builds next.
  void SetCutsDone(size_t count) { cutsDone_[misc::GetWorkerNumber()] = count; }
  size_t GetCutsDone() const { return cutsDone_[misc::GetWorkerNumber()]; }

 private:
  // Goes on from a height above the place to another one.
  void AddMoves(const CIntersectionPoint& place, const Rise& rise, double from, double to, double feedRate,
                bool isRapid, CContour& way) const;
  // From where on a tool that leaves its axis may move rapidly: more than its front can meet something.
  double RaiseAboveSides(const CIntersectionPoint& place, const Rise& rise, double feedHeight,
                         double height) const;
  // The same for a tool that slides along a wall.
  double RaisePastWalls(const CIntersectionPoint& place, const Rise& rise, double feedHeight, double height);
  Contour FinishVerticalWay(const CContour& way, uint32_t type) const;

  std::vector<size_t> cutsDone_ = std::vector<size_t>(krOpenMPParams::GetWorkerCount());  // by each thread
};
