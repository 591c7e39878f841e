// Finds where tools with a flat tip have passed over the hub that they were to finish.
//
// Cuts are made for a ball that touches the hub. A flat tip that leans aside stands on one side of its rim,
// and what the ball would have touched may be left to no cut at all.
#pragma once

#include <mutex>
#include <vector>

#include "cadcam/spatial/krbinaryspatialtree.h"
#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/tool/followtool.h"

namespace RotConfSpace {

class krUntouchedHub {
 public:
  // The distance of the tool's corner from its axis, and the corner's radius. Where the ball doesn't fit
  // between the fillets there is no hub to touch.
  krUntouchedHub(double bullMajor, double bullMinor,
                 const misc::krAutoPointer<krBallOnContourCollisionChecker>& fillets)
      : bullMajor_(bullMajor), bullMinor_(bullMinor), fillets_(fillets) {}

  // Cuts lie as far apart as this, or as was allowed before.
  void AllowSpacing(double spacing);
  // Several threads may add cuts at once.
  void AddCut(const std::vector<krToolStop>& stops);

  // Of all cuts, the worst stretch below which more is left than balls would leave between them. It's as long
  // as the stretch, and as many times longer as more is left.
  double MeasureWorst() const;

 private:
  using Point = krToolPosition::Point;
  struct Stand {
    Point center, place;  // of the ball, and where it touches the hub
    Point tip, axis;
    double length;  // from the cut's start
  };
  double GetGap(const Point& place, const Stand& stand) const;

  double bullMajor_, bullMinor_;
  double limit_ = 0;  // what may be left
  std::mutex mutex_;  // of what follows
  misc::krAutoPointer<krBallOnContourCollisionChecker> fillets_;
  std::vector<Stand> stands_;
};

}  // namespace RotConfSpace
