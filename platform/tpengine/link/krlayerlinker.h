// Joins the cuts of a toolpath: short ways from cut to cut, long ones through the air.
//
// A linker may work in coordinates of its own, as long as a point moves along its lift direction when the
// tool retracts. What it builds is in the job's coordinates at once.
#pragma once

#include "platform/tpengine/link/krlinkcollisionutils.h"
#include "platform/tpengine/params/kr5axparams.h"

class krInterlinkHandeler;
class krLeadController;
class krPercentOrValueParameter;

class krLayerLinker {
 public:
  using Contour = misc::krAutoPointer<CContour>;
  using Contours = std::vector<Contour>;

  // All must outlive the linker.
  krLayerLinker(const kr5axParams& params, double toolDiameter, krLinkCollisionUtils& collisions);
  virtual ~krLayerLinker() = default;

  // Puts links in front of the contours that they lead to, and a way out behind the last one. Contours that
  // meet need none. Empty contours are removed.
  void AddRealLinks(TPCuts& cuts);

 protected:
  // What lies between two cuts.
  enum class Area { Regions, Passes, Slices, AlongCut };

  virtual Area GetLinkConnectionAreaType(const CContour& from, const CContour& to, bool startsSlice,
                                         bool startsPass) const;
  // Whether a link may lead straight to the next cut, if nothing is in its way.
  virtual bool MayStayDown(const CContour& from, const CContour& to) const = 0;

  // The same contour in the job's coordinates.
  virtual Contour ConvertToJob(const CContour& contour) const = 0;
  // The contour moved to where it is nearest to the point, if its coordinates repeat.
  virtual Contour MoveNear(const CContour& contour, const CIntersectionPoint&) const {
    return misc::MakeAutoPointer<CContour>(contour);
  }
  virtual CIntersectionPoint Lift(const CIntersectionPoint& point, double height) const = 0;
  // From the point up to where the tool may travel freely.
  virtual double GetClearanceHeight(const CIntersectionPoint& point) const = 0;
  // Above the start of a cut, up to which material may stand.
  virtual double GetMaterialHeight(const CContour& to) const = 0;
  // A smooth curve from cut to cut.
  virtual Contour BuildBlendSplineLink(const CContour& from, const CContour& to) const = 0;
  // Where a tool can't go straight down.
  virtual bool IsRampAllowed(const CContour& to) const = 0;

  CIntersectionPoint MakePoint(const CIntersectionPoint& place, double feedRate, bool isRapid) const;

  const kr5axParams& params_;
  const double toolDiameter_;

 private:
  Contours BuildLink(const CContour& from, const CContour& to, Area area);
  Contour BuildDirectLink(const CContour& from, const CContour& to) const;
  Contours BuildRetractLink(const CContour& from, const CContour& to, const krLeadController& lead);
  Contours BuildApproachPart(const CContour& to, const krLeadController& lead);
  Contour BuildRetractPart(const CContour& from);
  CContour BuildRamp(const CContour& cut, double angle, double height) const;
  Contour FinishLink(const CContour& contour, uint32_t type) const;
  Contour ReportCollisions(const Contour& contour);

  krLinkCollisionUtils& collisions_;
};
