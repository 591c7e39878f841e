// Puts tools with a flat tip onto their layer, or onto one between it and the layer above.
#pragma once

#include <map>
#include <mutex>

#include "toolpathstrategies/multiblade/cuts/krballoncontourcollisionchecker.h"
#include "toolpathstrategies/multiblade/cuts/krcontourcreator.h"
#include "toolpathstrategies/multiblade/tool/krbullnosedropper.h"
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

namespace RotConfSpace {

class krImpellerToolRetractor : public krStaticPosRetractor {
 public:
  // Moves nothing: balls stand on their layer by themselves.
  krImpellerToolRetractor() = default;
  // The corner radius of the tool's tip, and the distance of the corner's centre from the axis.
  krImpellerToolRetractor(const krImpellerLayerInfo& layer,
                          const misc::krAutoPointer<krContourCreator>& contourCreator,
                          const cadcam::krTCylCoordSpace<double>& space, double bullMajor, double bullMinor,
                          double tolerance)
      : layer_(layer),
        contourCreator_(contourCreator),
        space_(space),
        bullMajor_(bullMajor),
        bullMinor_(bullMinor),
        tolerance_(tolerance) {}

  // What is only on the way down to the layer counts for tools that go there.
  void AddSurface(const krToolObstacle& obstacle, bool isOnTheWayDown, bool isClamp = false) {
    surfaces_.push_back({obstacle, isOnTheWayDown, isClamp, false});
  }
  // Hubs, or what stands out of them, needn't be alike beside blades that are.
  void AddHub(const krToolObstacle& obstacle) { surfaces_.push_back({obstacle, false, false, true}); }

  // What the tool keeps off on its way from place to place, less the tolerance of ways.
  void AddToWays(const krToolObstacle& obstacle) { besideWays_.push_back(obstacle); }
  void AddToLeaps(const krToolObstacle& obstacle) { belowLeaps_.push_back(obstacle); }

  // For tools that go aside: what they have to keep off above their tips.
  void AddToBody(const krToolObstacle& obstacle) { bodies_.push_back(obstacle); }
  bool IsBodyFree(const cc::krStaticPos& position) const;
  // With a tool that is larger than the job's: where it meets a clamp, tools don't pass alike in any two
  // sectors. Even round clamps, whose triangles lie otherwise in each, make them lean otherwise.
  void AddAroundClamp(const krToolObstacle& obstacle) { aroundClamps_.push_back(obstacle); }
  // For balls, which are only lifted over what stands out of the hub: that, and some room beside it.
  void AddRimOfBall(const krToolObstacle& obstacle) { besideBalls_.push_back(obstacle); }

  // For cuts that a ball made beside walls: where those stop the flat tip below it, it goes off them the way
  // that the ball stands off them, rather than up. The distance is that of the ball's centre from the tip.
  void GoOffWalls(const misc::krAutoPointer<const krBallOnContourCollisionChecker>& walls,
                  double toolCenterToTipDist) {
    walls_ = walls;
    toolCenterToTipDist_ = toolCenterToTipDist;
  }

  void Retract(double level, cc::krStaticPos& position) override;
  void RetractAside(double level, bool toLargerAngles, cc::krStaticPos& position) override;
  void LiftOff(cc::krStaticPos& position) override;
  bool IsWayFree(const cc::krDynamicPos& way, bool isLeap) const override;
  bool PassesAlike(const cc::krDynamicPos& way, const cc::krDynamicPos& there, bool isLeap) const override;
  Accuracy GetAccuracy() const override { return {bullMajor_ + bullMinor_, tolerance_ / 2}; }
  bool IsForBalls() const override { return !besideBalls_.empty(); }
  bool IsHubPlain(const cc::krDynamicPos& way) const override;

 private:
  krImpellerLayerInfo layer_;
  misc::krAutoPointer<krContourCreator> contourCreator_;
  cadcam::krTCylCoordSpace<double> space_;
  double bullMajor_ = 0, bullMinor_ = 0;
  double tolerance_ = 0;

  struct Surface {
    krToolObstacle obstacle;
    bool isOnTheWayDown;
    bool isClamp;  // no wall of a channel: a way off those may lead far along it
    bool isHub;
  };
  using Dropper = misc::krAutoPointer<krBullNoseDropper>;
  double GetDiameter() const { return 2 * (bullMajor_ + bullMinor_); }
  bool IsWayAside(const cc::krStaticPos& from, const cc::krStaticPos& to) const;
  bool HasSameHub(const cc::krDynamicPos& way, const cc::krDynamicPos& there) const;
  void LiftOff(cc::krStaticPos& position, bool wentDown) const;
  void PutDown(const krBullNoseDropper& dropper, cc::krStaticPos& position) const;
  void GoOffWall(const krBullNoseDropper& dropper, const cc::krStaticPos::Point& ballCenter,
                 cc::krStaticPos& position) const;
  void StepAside(const krBullNoseDropper& dropper, bool toLargerAngles, cc::krStaticPos& position) const;
  Dropper GetDropper(double level);

  std::vector<Surface> surfaces_;
  std::vector<krToolObstacle> bodies_, besideWays_, belowLeaps_, aroundClamps_, besideBalls_;
  misc::krAutoPointer<const krBallOnContourCollisionChecker> walls_;  // may be missing
  double toolCenterToTipDist_ = 0;
  std::mutex mutex_;                    // of what follows
  std::map<double, Dropper> droppers_;  // onto the levels that were asked for: a job has a few
};

}  // namespace RotConfSpace
