// Finds where tools with a flat tip have passed over what they were to finish.
//
// Cuts are made for a ball. A flat tip that leans aside stands on one side of its rim, and in a wide fillet
// on both: what the ball would have touched may be left to no cut at all.
#pragma once

#include <array>
#include <mutex>
#include <optional>
#include <vector>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"
#include "toolpathstrategies/multiblade/tool/krcontactandnormalfinder.h"

namespace RotConfSpace {

class krUntouchedPlaces {
 public:
  // The distance of the tool's corner from its axis, and the corner's radius. Cuts lie on the hub; where the
  // ball doesn't fit between the fillets there is none to touch.
  krUntouchedPlaces(double bullMajor, double bullMinor,
                    const misc::krAutoPointer<krBallOnContourCollisionChecker>& fillets = {})
      : bullMajor_(bullMajor), bullMinor_(bullMinor), fillets_(fillets) {}

  // Cuts on the hub lie as far apart as this, or as was allowed before.
  void AllowSpacing(double spacing);
  // Cuts lie along blades instead, in layers above each other.
  void CutBlades(const misc::krAutoPointer<krContactAndNormalFinder>& blades, double layerDistance);
  // What the job leaves on purpose.
  struct Stock {
    double onBlades = 0, onHub = 0;
  };
  // Those along blades go over to the hub, side by side and at least so far apart.
  void CutCorners(const Stock& stock, double spacing) {
    cornerStock_ = stock;
    cornerSpacing_ = spacing;
  }
  // Several threads may add cuts at once.
  void AddCut(const std::vector<krToolStop>& stops);

  // Of all cuts, the worst stretch below which more is left than balls would leave between them. It's as long
  // as the stretch, and as many times longer as more is left. Looks no further once it has found one that is
  // bad enough: where much is left, each place is compared with all cuts around it.
  double MeasureWorst(double badEnough = 1e308, interact::krUpdateHandlerExecutant* progress = nullptr) const;

 private:
  using Point = krToolPosition::Point;
  using Tree = cadcam::krBinarySpatialTree<uint32_t, cadcam::kr3dBoundingBox<double>>;
  struct Stand {
    Point center, up;  // of the ball, and away from the hub
    Point tip, axis;
    double length;  // from the cut's start
    Point ahead;    // along the cut, of any length
  };
  struct Place {
    Point point, normal;
  };
  Tree MakeTree(Point Stand::*point) const;
  double GetGap(const Point& place, const Stand& stand) const;
  double MeasureLeft(const Point& place, const Stand& stand, const Tree& tips, double limit) const;
  double GetRidge(double distance) const;
  template <class IsOnWay>
  const Stand* FindNearest(const Stand& stand, const Tree& centers, double reach,
                           const IsOnWay& isOnWay) const;
  const Stand* FindAbove(const Stand& stand, const Tree& centers) const;
  // On the stock of blades and hub, the nearer one first.
  std::array<Place, 2> FindPlacesInCorner(const Point& center, const Point& up) const;
  // In parts of what may be left.
  double MeasureOnBlade(const Stand& stand, const Tree& tips, const Tree& centers) const;
  double MeasureInCorner(const Stand& stand, const Tree& tips, const Tree& centers) const;
  double MeasureOnHub(const Stand& stand, const Tree& tips) const;

  double bullMajor_, bullMinor_;
  double limit_ = 0;  // what may be left
  double layerDistance_ = 0, cornerSpacing_ = 0;
  std::optional<Stock> cornerStock_;
  std::mutex mutex_;  // of what follows
  misc::krAutoPointer<krBallOnContourCollisionChecker> fillets_;
  misc::krAutoPointer<krContactAndNormalFinder> blades_;
  std::vector<Stand> stands_;
};

}  // namespace RotConfSpace
