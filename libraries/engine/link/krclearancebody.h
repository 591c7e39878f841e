// Where the tool moves freely between cuts: above a plane, or outside a cylinder or a sphere around the part.
#pragma once

#include <vector>

#include "cadcam/mesh/krtmesh.h"
#include "engine/cuts/tpcuts.h"
#include "mathdef/krangles.h"
#include "params/krlinkparams.h"

class krClearanceBody {
 public:
  using Point = CIntersectionPoint::Point;
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

  // The job's plane goes by its height above the origin, the cylinder and the sphere by ClearanceRadius and
  // by CylinderThroughPoint and SphereAroundPoint. One that doesn't clear all meshes by the tool's radius
  // gets larger: it then clears them by the increment as well.
  krClearanceBody(const krLinkParams& links, const std::vector<Mesh>& meshes, double toolRadius);

  // The tool may lean from this axis by no less and no more than that, in radians. Where the shortest turn
  // leads it beyond a limit, it turns round the axis.
  void LimitLean(const Point& axis, double least, double most);

  // How far the tool must retract along its axis until its tip is free; 0 where it is free already. Raises if
  // it never gets there.
  double GetDistance(const CIntersectionPoint& point) const;
  // Whether a tool with a free tip gets farther from the body all along its axis. Others hang back over the
  // part, and what stands there is in their way.
  bool IsLeadingAway(const CIntersectionPoint& point) const;
  // The points to pass on the way from one free point to another, without these two. The tool stays outside
  // also between them, and turns with its way around the body, by no more than the job's step on each move.
  std::vector<CIntersectionPoint> GetWay(const CIntersectionPoint& from, const CIntersectionPoint& to) const;
  // From a place inside straight out to the body's surface, while the tool turns outwards. Begins with the
  // place.
  std::vector<CIntersectionPoint> GetWayOut(const CIntersectionPoint& place) const;

 private:
  using Type = krLinkParams::ClearanceType;

  double GetAxialPosition(const Point& p) const { return (p - base_).Dot(axis_); }
  Point GetRadial(const Point& p) const;
  Point GetOutwards(const Point& p) const;
  // Above the plane or from the centre.
  double GetLevel(const Point& p) const;
  // Of the way from one free point to another.
  std::vector<CIntersectionPoint> GetCorners(const CIntersectionPoint& from,
                                             const CIntersectionPoint& to) const;
  // With both ends.
  std::vector<CIntersectionPoint> Turn(const CIntersectionPoint& from, const CIntersectionPoint& to) const;
  void Enclose(const std::vector<Mesh>& meshes, double toolRadius, double increment);
  CIntersectionPoint MoveOut(const CIntersectionPoint& point) const;

  Type type_;
  Point base_;
  Point axis_{0, 0, 1};  // of the cylinder, or the normal of the plane
  double level_;         // of the body's surface
  double low_, high_;    // the ends of the cylinder, along its axis
  double angleStep_;
  Point leanAxis_{0, 0, 1};
  double leastLean_ = 0, mostLean_ = mathdef::kPi;
};
