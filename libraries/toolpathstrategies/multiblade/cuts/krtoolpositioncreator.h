// Makes positions of the tool, between others and on a layer.
#pragma once

#include <functional>
#include <memory>

#include "engine/slicer/krlayerdefinition.h"
#include "engine/slicer/krrotaryconfigurationspace.h"
#include "mathdef/krtcylcoordspace.h"
#include "toolpathstrategies/multiblade/cuts/krslice.h"

namespace RotConfSpace {

class krBallOnContourCollisionChecker;
class krCachedContour;

class krToolPositionCreator {
 public:
  using PositionPtr = std::shared_ptr<krToolPosition>;
  using Point = krToolPosition::Point;

  // What positions on a layer need.
  struct Layer {
    misc::krAutoPointer<cadcam::krTCylCoordSpace<double>> cylCoordSpace;
    misc::krAutoPointer<krLayerDefinition> definition;
    misc::krAutoPointer<krCachedContour> contour;
    misc::krAutoPointer<krBallOnContourCollisionChecker> bladeChecker;
    double toolRadius = 0;
    // Tools are tilted around the direction of the channel, not of the cut.
    bool tiltsAroundToolpath = false;
    bool hasReferences = false;  // the layer leads from one to the next
  };
  // The angle between the tool and the part's axis stays within these, in radians.
  struct AxisLimit {
    Point axis;
    double lowest = 0, highest = 3.141592653589793;

    // The nearest direction within.
    Point Keep(const Point& direction) const;
  };

  // Knows no layer: only what works on positions already made.
  krToolPositionCreator() = default;
  explicit krToolPositionCreator(const Layer& layer) : layer_(layer) {}
  misc::krAutoPointer<krToolPositionCreator> GetLayerIndependendCreator() const;

  void SetAxisLimit(const std::optional<AxisLimit>& limit) { axisLimit_ = limit; }
  // Whether the positions of rays bring the number of the triangle that the ball touches. Without, it's
  // looked for.
  void SetUseWitness(bool usesWitness) { usesWitness_ = usesWitness; }
  // By how much channels turn away from the meridian at t, in radians.
  void SetTwistAngle(const std::function<double(double)>& twistAngle) { twistAngle_ = twistAngle; }

  // Between two successive positions of a cut: on the straight way between the balls' centres, the directions
  // turned evenly. The fraction runs from 0 to 1.
  static PositionPtr CreateToolPositionInterpolatedAlongCut(const krToolPosition& before,
                                                            const krToolPosition& after, double fraction);
  // The fraction by t or by height; both positions have their heights. Equal values give the first position.
  static PositionPtr CreateToolPositionInterpolatedAlongCutByT(const krToolPosition& before,
                                                               const krToolPosition& after, double t);
  // The same along the positions that were taken out between the two. The new one is meant to stand there: it
  // takes over those that lie behind it.
  static PositionPtr CreateToolPositionInterpolatedAlongCutByTUsingReservoir(krToolPosition& before,
                                                                             const krToolPosition& after,
                                                                             double t);
  static PositionPtr CreateToolPositionInterpolatedAlongCutByHeightUsingReservoir(krToolPosition& before,
                                                                                  const krToolPosition& after,
                                                                                  double height);
  // The shorter way round; -1 when either is.
  static double InterpolateBladePosition(double a, double b, double fraction);

  // The tool's direction from its tilts, and the tilts from its direction.
  void UpdateToolDir(krToolPosition& position) const;
  static void UpdateToolDirReverse(krToolPosition& position);

  // All below need the layer.

  // The position whose ball has this centre.
  PositionPtr CreateToolPositionByPoint(const Point& sphereCenter) const;
  // The ball at the end of a colliding interval. Angles are those closest to the hint.
  PositionPtr CreateToolPositionOnSurface(const krPosition& position, bool isLeadingToTrailing,
                                          double angleHint) const;
  // Across a free area, from 0 at its left wall to 1 at the right one; the position is the one at the left.
  // At 0 and 1 the ball touches the wall.
  PositionPtr CreateToolPositionInterpolatedInArea(const krPosition& leftWall, double fraction,
                                                   bool isLeadingToTrailing, double angleHint) const;
  // The same between two positions with one t.
  PositionPtr CreateToolPositionInterpolatedInArea(const krToolPosition& left, const krToolPosition& right,
                                                   double fraction, bool isLeadingToTrailing) const;
  // From the left wall of a free area to the right one, in radians about the wheel. Less than 0 where borders
  // that run along one flank have changed places a little; an area round a single blade is nearly a turn
  // wide.
  static double GetWidth(const krToolPosition& left, const krToolPosition& right);
  // A copy at another place of the layer, which touches this triangle.
  PositionPtr CreateToolPositionDetached(const krToolPosition& from, double t, double angle,
                                         uint64_t triangle, bool isLeadingToTrailing) const;
  // The ball's centre and the hub's direction after t, angle or layer distance were changed. Renews the axis
  // to tilt around and then the tool's direction when asked to.
  void UpdateSphereCenter(krToolPosition& position, bool isLeadingToTrailing = false,
                          bool renewsTiltAround = false, bool renewsToolDir = false) const;
  // Take positions with all that belongs to them round the part's axis, by an angle in radians.
  void TurnAboutPart(krToolPosition& position, double angle) const;
  void TurnAboutPart(krSlice& slice, double angle) const;
  // The slicer's outlines are straight on an unrolled layer. Where they run round the part, as at the blunt
  // end of a blade, long steps would cut into it or the hub, and get positions between their ends.
  void GoRoundPart(krCut& cut, double tolerance) const;
  // From one position to the next the ball goes straight on. Where it would leave the layer by more than the
  // tolerance, others are put between them.
  void FollowLayer(krCut& cut, double tolerance) const;

 private:
  PositionPtr CreateAt(double t, double angle, bool isLeadingToTrailing) const;

  Layer layer_;
  std::optional<AxisLimit> axisLimit_;
  std::function<double(double)> twistAngle_;
  bool usesWitness_ = true;
};

}  // namespace RotConfSpace
