// Where a ball touches the blades or the hub.
#pragma once

#include <optional>

#include "cadcam/measure/krdistcalcpolyline.h"
#include "cadcam/toolpath/krtoolpath.h"
#include "meshtools/revolved/krcontour.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krtoolposition.h"
#include "toolpathstrategies/multiblade/tool/krbarrelflank.h"

namespace RotConfSpace {

class krContactAndNormalFinder {
 public:
  using Point = krToolPosition::Point;

  // The distance is that of the ball's centre from the tool's tip.
  krContactAndNormalFinder(const misc::krAutoPointer<krBallOnContourCollisionChecker>& blades,
                           const misc::krAutoPointer<krContour>& hub,
                           const misc::krAutoPointer<cadcam::krTCylCoordSpace<double>>& space,
                           double toolCenterToTipDist)
      : blades_(blades), hub_(hub), space_(space), toolCenterToTipDist_(toolCenterToTipDist) {}

  // The nearest point of the position's own triangle. A position without one raises.
  Point GetBladeContactPoint(const krToolPosition& position) const;
  // Missing where there are no blades.
  std::optional<Point> FindNearestBladePoint(const Point& center) const;
  // Of the triangle that lies nearest to the point, towards that side of it.
  std::optional<Point> FindNormalOfBlade(const Point& near, const Point& side) const;
  double GetHeightAboveHub(const Point& point) const;
  // Whether the ball touches the face at a blade's tip there.
  bool IsOnTip(const Point& contact, const Point& normal, double ballRadius) const;
  // Along the layer away from the nearest blade, so long that the ball's distance from it grows by the
  // offset.
  Point GetWayOffBlade(const krToolPosition& position, double offset) const;
  // Gives all cutting moves the nearest point of blades and hub, with the direction from there to the ball.
  void AttachContactPointsAndNormals(cadcam::krToolPath& toolPath) const;

  std::optional<krBarrelFlank> barrel;  // of barrel mills
  misc::krAutoPointer<krContour> tips;  // the blades' profile opposite the hub; may be missing

 private:
  Point FindBallCenter(const Point& tip, const Point& axis) const;
  Point FindContact(const Point& center, const cadcam::kr2dDistCalcPolyLine& hub) const;

  misc::krAutoPointer<krBallOnContourCollisionChecker> blades_;
  misc::krAutoPointer<krContour> hub_;
  misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> space_;
  double toolCenterToTipDist_;
};

}  // namespace RotConfSpace
