// Links the cuts of a rotary job. They still have wrapped coordinates (wrappedcontours.h).
#pragma once

#include <limits>
#include <utility>

#include "engine/link/krlayerlinker.h"
#include "toolpathstrategies/rotary/wrappedcontours.h"

class krRotaryAdvancedLinker : public krLayerLinker {
 public:
  struct Settings {
    rotary::CylinderSpace space;
    double clearanceRadius;  // where nothing is in the way
    double stockRadius;      // of the uncut material
    double coneAngle;        // of the layers
    double uncutFrom;        // above cuts from this layer on all the stock may stand, else one depth step
    double depthStep;
    bool leavesOverhang;  // stock of any height may stand above cuts that lie deeper, too
    double passReach;     // how far beside a pass the mill cuts what no other one does
    bool allowsRamps;
    double deepestDrop = 0;       // to the next layer, without a way through the air
    bool undercuts = false;       // the mill may stand under rims along most of a cut
    bool cutsWholeLayers = true;  // else stock of any height may stand between cuts
    // Beyond them the stock stands as high as at first.
    std::pair<double, double> axialLimits{-std::numeric_limits<double>::max(),
                                          std::numeric_limits<double>::max()};
  };
  krRotaryAdvancedLinker(const kr5axParams& params, double toolDiameter, krLinkCollisionUtils& collisions,
                         Settings settings);

 protected:
  Area GetLinkConnectionAreaType(const CContour& from, const CContour& to, bool startsSlice,
                                 bool startsPass) const override;
  double GetGap(const CContour& from, const CContour& to) const override;
  bool MayStayDown(const CContour& from, const CContour& to) const override;
  double GetDrop(const CContour& from, const CContour& to) const override;
  Contour ConvertToJob(const CContour& contour) const override;
  CIntersectionPoint ConvertFromJob(const CIntersectionPoint::Point& position,
                                    const CIntersectionPoint& point) const override;
  CIntersectionPoint MoveNear(const CIntersectionPoint& point,
                              const CIntersectionPoint& place) const override;
  CIntersectionPoint Lift(const CIntersectionPoint& point, double height) const override;
  double GetClearanceHeight(const CIntersectionPoint& point) const override;
  double GetMaterialHeight(const CIntersectionPoint& place) const override;
  double GetUncutHeight(const CIntersectionPoint& end, size_t cutsDone, double lowest) const override;
  double GetStandingHeight(const std::function<CIntersectionPoint(double height)>& getPlace, size_t cutsDone,
                           double lowest, double highest) const override;
  Contour BuildBlendSplineLink(const CContour& from, const CContour& to) const override;
  bool IsRampAllowed(const CContour& to) const override;
  std::vector<CIntersectionPoint> ThreadOut(const std::vector<CIntersectionPoint>& cut,
                                            size_t cutsDone) override;

 private:
  using Point = CIntersectionPoint::Point;

  Point Wrap(const Point& position, double nearAngle) const;
  bool StandsInUncutStock(const CIntersectionPoint& place) const;
  // Along the tool's axis to a cylinder.
  double GetWayUp(const CIntersectionPoint& point, double radius) const;
  void ConvertSegment(const CIntersectionPoint& a, const CIntersectionPoint& b, CContour& result) const;

  Settings settings_;
};
