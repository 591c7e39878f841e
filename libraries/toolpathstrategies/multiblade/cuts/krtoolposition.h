// One place of the tool on an impeller: where its ball stands, and how the tool leans there.
//
// The ball stands on a layer, which runs along the profile of the hub: t grows along the profile from the
// trailing to the leading edge of the blades, and the angle turns about the part. Angles are in radians.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>

#include "mathdef/krangles.h"
#include "mathdef/krtpoint.h"
#include "misc/krautopointer.h"

namespace RotConfSpace {

class krSideTiltReport;

// The flank of a blade that a position belongs to, seen from outside with the trailing edge below.
enum class krFlank : uint8_t { None, Left, Right };

class krToolPosition {
 public:
  using Point = cadcam::krTPoint3d<double>;
  // Positions that were taken out of a cut between this one and the next, in order.
  using Reservoir = std::list<std::shared_ptr<krToolPosition>>;
  static constexpr uint64_t NoTriangle = ~uint64_t{0};

  // Also copies the reservoir, so that nothing of the copy is shared but the side tilt report.
  std::shared_ptr<krToolPosition> Clone() const;
  // Hands over all values, to write or to read them; not the side tilt report, nor whether it was followed.
  template <class Position, class Archive>
  static void Exchange(Position& p, Archive& archive) {
    archive(p.flank, p.isTemporary, p.isMarked, p.isColliding, p.keepsDirection, p.isEndMarker, p.v,
            p.referencePoint, p.referenceNormal, p.leastLean, p.sphereCenter_, p.toolDir_, p.hubDir_,
            p.cutDir_, p.tiltAround_, p.t_, p.angleAroundPart_, p.layerDistance_, p.r_, p.h_, p.height_,
            p.bladePosition_, p.leadTilt_, p.sideTilt_, p.sphereTriangle_, p.reservoir_, p.isTiltLeft_,
            p.isOnSurface_, p.isExtended_, p.isNonCutting_);
  }

  // The same place as numbers on the layer, around the axis and in space. Who changes one of them updates the
  // others: krToolPositionCreator::UpdateSphereCenter.
  double GetT() const { return t_; }
  void SetT(double t) { t_ = t; }
  double GetAngleAroundPart() const { return angleAroundPart_; }
  void SetAngleAroundPart(double angle) { angleAroundPart_ = angle; }
  // How high the ball's lowest point stands above the layer.
  double GetLayerDistance() const { return layerDistance_; }
  void SetLayerDistance(double distance) { layerDistance_ = distance; }
  // Distance from the axis, and height along it.
  double GetR() const { return r_; }
  void SetR(double r) { r_ = r; }
  double GetH() const { return h_; }
  void SetH(double h) { h_ = h; }
  const Point& GetSphereCenter() const { return sphereCenter_; }
  void SetSphereCenter(const Point& center) {
    sphereCenter_ = center;
    followedStop_ = 0;
  }

  // Length of the cut from its start to here, valid after SetHeights of the cut.
  double GetHeight() const { return height_; }
  void SetHeight(double height) { height_ = height; }

  // Where on the outline of a blade: 0 to 4, with the blade's system points at the whole numbers. -1:
  // nowhere.
  double GetBladePosition() const { return bladePosition_; }
  void SetBladePosition(double position) { bladePosition_ = position; }

  // Unit vectors. The tool's points from its tip to its shank, the hub's away from the hub.
  const Point& GetToolDir() const { return toolDir_; }
  void SetToolDir(const Point& direction) {
    toolDir_ = direction;
    followedStop_ = 0;
  }
  const Point& GetHubDir() const { return hubDir_; }
  void SetHubDir(const Point& direction) { hubDir_ = direction; }
  const Point& GetCutDir() const { return cutDir_; }
  void SetCutDir(const Point& direction) { cutDir_ = direction; }
  // The axis to tilt around in place of the cut direction; zero: none.
  const Point& GetTiltAround() const { return tiltAround_; }
  void SetTiltAround(const Point& axis) { tiltAround_ = axis; }
  double GetLeadTilt() const { return leadTilt_; }
  void SetLeadTilt(double tilt) { leadTilt_ = tilt; }
  double GetSideTilt() const { return sideTilt_; }
  void SetSideTilt(double tilt) { sideTilt_ = tilt; }
  // Side tilts lean the other way.
  bool IsTiltLeft() const { return isTiltLeft_; }
  void SetTiltLeft(bool isLeft) { isTiltLeft_ = isLeft; }
  // Empty as long as nobody asked for one.
  const misc::krAutoPointer<krSideTiltReport>& GetSideTiltReport() const { return sideTiltReport_; }
  void SetSideTiltReport(const misc::krAutoPointer<krSideTiltReport>& report) { sideTiltReport_ = report; }

  // What the ball touches: a number of the layer's collision manifold.
  uint64_t GetSphereTriangle() const { return sphereTriangle_; }
  void SetSphereTriangle(uint64_t triangle) { sphereTriangle_ = triangle; }
  bool HasSphereTriangle() const { return sphereTriangle_ != NoTriangle; }

  // May be empty. Clear it when this position or the next one moves.
  const std::shared_ptr<Reservoir>& GetReservoir() const { return reservoir_; }
  void SetReservoir(const std::shared_ptr<Reservoir>& reservoir) { reservoir_ = reservoir; }

  bool IsOnSurface() const { return isOnSurface_; }  // the ball touches a blade
  void SetOnSurface(bool isOnSurface) { isOnSurface_ = isOnSurface; }
  bool IsExtended() const { return isExtended_; }  // stands beyond the end that the blade gave the cut
  void SetIsExtended(bool isExtended) { isExtended_ = isExtended; }
  bool IsNonCutting() const { return isNonCutting_; }
  void SetNonCutting(bool isNonCutting) { isNonCutting_ = isNonCutting; }

  // Which stop this was, from 1 on, when the tool was followed along its cut. 0: none, or the position has
  // been moved or turned since. The tool's way is known to be free from one stop to the very next only.
  uint32_t GetFollowedStop() const { return followedStop_; }
  void SetFollowedStop(uint32_t number) { followedStop_ = number; }
  bool IsFollowed() const { return followedStop_ != 0; }
  bool IsFollowedFrom(const krToolPosition& before) const {
    return before.IsFollowed() && followedStop_ == before.followedStop_ + 1;
  }

  krFlank flank = krFlank::None;
  bool isTemporary = false;     // made for a check, taken out afterwards
  bool isMarked = false;        // free for the use of one step; the next one finds it in any state
  bool isColliding = false;     // found by the check of a tilted cut
  bool keepsDirection = false;  // no step turns the tool any more
  bool isEndMarker = false;     // the move to here ends a piece of the toolpath

  // Where it lies between the first and the last layer: 0 to 1.
  std::optional<double> v;
  // Of positions that were made from a curve: the point that the ball touches, and the direction from there
  // to the ball's centre, as long as their distance.
  std::optional<Point> referencePoint;
  std::optional<Point> referenceNormal;
  // Of barrels: by how many radians they lean away from the blade at least, for their tip to have room.
  std::optional<double> leastLean;

 private:
  Point sphereCenter_;
  Point toolDir_{0, 0, 1}, hubDir_{0, 0, 1};
  Point cutDir_, tiltAround_;
  double t_ = 0, angleAroundPart_ = 0, layerDistance_ = 0;
  double r_ = 0, h_ = 0;
  double height_ = 0;
  double bladePosition_ = -1;
  double leadTilt_ = 0, sideTilt_ = 0;
  uint64_t sphereTriangle_ = NoTriangle;
  std::shared_ptr<Reservoir> reservoir_;
  misc::krAutoPointer<krSideTiltReport> sideTiltReport_;
  bool isTiltLeft_ = false;
  bool isOnSurface_ = false;
  bool isExtended_ = false;
  bool isNonCutting_ = false;
  uint32_t followedStop_ = 0;
};

inline constexpr double kSameDirection = 3 * mathdef::kDegToRad;
// Whether the tool leans as it does between two other positions, within so many radians. Where it turns
// sharply there, it is enough that one of them is near.
bool LeansAsBetween(const krToolPosition& position, const krToolPosition& before, const krToolPosition& after,
                    double share, double farthest = kSameDirection);

}  // namespace RotConfSpace
