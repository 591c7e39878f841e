/*
 * Computes profiles of what polylines or meshes sweep about an axis, as (position along the axis,
 * radius), and revolves them into meshes. Edges are followed into that plane, and a segment map
 * keeps their outer envelope, which GetProfile turns into a single cleaned profile. Meshes whose
 * undercuts matter go through ComputeMeridianProfiles instead, which may give several profiles.
 * Each profile is revolved on its own and the bodies are put into one mesh.
 */
#include "meshtools/revolved/computeradialenvelope.h"

#include <algorithm>

#include "cadcam/planar/kr2dpolylinecleaner.h"
#include "meshtools/revolved/computemeridianprofiles.h"
#include "meshtools/revolved/edgeenvelope.h"
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"

namespace meshtools {
namespace {

using cadcam::krTMesh;
using Point = cadcam::krTPoint3d<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using Profiles = std::vector<cadcam::kr2dPolyLine<double>>;
using MeshPointer = misc::krAutoPointer<krTMesh<double>>;
using mathdef::krSegmentMap1d;
using Segments = krSegmentMap1d::krSegments;

constexpr double kFollowing = 0.25;  // of the tolerance; points are left out within a half

// Returns exactly one profile, which has no points if the map is empty; callers rely on finding it
// at index 0. Lists that don't touch are joined by straight lines. With a tolerance of 0.1,
// following takes up to 0.025 and cleaning 0.05, so the two stay below the tolerance together.
Profiles GetProfile(const krSegmentMap1d& map, double tolerance) {
  Profiles profiles(1);
  for (const auto& list : SegmentMapToPolylines(map)) {
    for (const PlanePoint& p : list) profiles[0].AddPoint(p);
  }
  if (!profiles[0].GetPoints().empty()) cadcam::kr2dPolyLineCleaner::Clean(profiles[0], tolerance / 2);
  return profiles;
}

// The function holds copies of direction and point, so it may outlive the arguments. The direction
// needs no unit length but mustn't be zero.
ToPlane GetPlane(const Point& axisDirection, const Point& axisPoint) {
  return [direction = axisDirection.Normalized(), axisPoint](const Point& point) {
    return ToAxialRadial(direction, axisPoint, point);
  };
}

Profiles ComputeEnvelope(const std::vector<const krTMesh<double>*>& meshes, const Point& axisDirection,
                         const Point& axisPoint, double tolerance) {
  return GetProfile(ComputeEdgeEnvelope(meshes, GetPlane(axisDirection, axisPoint), kFollowing * tolerance),
                    tolerance);
}

}  // namespace

Profiles ComputeRadialEnvelope(const std::vector<cadcam::kr3dPolyLine<double>>& polylines,
                               const Point& axisDirection, const Point& axisPoint, double tolerance) {
  // Pieces with both ends within this radius are left out. For a tolerance of 0.1 it's 0.05: a
  // piece from radius 0.02 to 0.04 goes, one from 0.02 to 0.3 stays whole. The lower bound keeps
  // rounding from passing for a radius when the tolerance is tiny.
  const double onAxis = std::max(tolerance / 2, 1e-5);
  const ToPlane toPlane = GetPlane(axisDirection, axisPoint);
  Segments segments;
  std::vector<PlanePoint> places;
  for (const auto& polyline : polylines) {
    const std::vector<Point>& points = polyline.GetPoints();
    for (size_t i = 1; i < points.size(); ++i) {
      const Point &from = points[i - 1], &to = points[i];
      FollowEdge({from, toPlane(from)}, {to, toPlane(to)}, toPlane, kFollowing * tolerance, places);
      for (size_t k = 1; k < places.size(); ++k)
        if (std::max(places[k - 1].y, places[k].y) > onAxis) AddSegment(segments, places[k - 1], places[k]);
    }
  }
  return GetProfile(krSegmentMap1d(1, [&](int32_t) { return segments; }), tolerance);
}

Profiles ComputeRadialEnvelope(const krTMesh<double>& mesh, const Point& axisDirection,
                               const Point& axisPoint, double tolerance) {
  return ComputeEnvelope({&mesh}, axisDirection, axisPoint, tolerance);
}

Profiles ComputeRadialEnvelope(const std::vector<MeshPointer>& meshes, const Point& axisDirection,
                               const Point& axisPoint, double tolerance) {
  // The pointers only borrow the meshes, which the caller's list keeps alive during the call.
  std::vector<const krTMesh<double>*> pointers;
  for (const MeshPointer& mesh : meshes) pointers.push_back(&*mesh);
  return ComputeEnvelope(pointers, axisDirection, axisPoint, tolerance);
}

MeshPointer RevolvePolylineEnvelope(const std::vector<cadcam::kr3dPolyLine<double>>& polylines,
                                    const Point& axisDirection, const Point& axisPoint, double tolerance,
                                    measures::krUnitsFactory::Units units) {
  const Profiles profiles = ComputeRadialEnvelope(polylines, axisDirection, axisPoint, tolerance);
  return RevolveProfileAroundAxis(profiles[0], axisDirection, axisPoint, tolerance, units);
}

MeshPointer RevolveMeshHull(const std::vector<MeshPointer>& meshes, const Point& axisDirection,
                            const Point& axisPoint, double tolerance, bool withUndercuts) {
  // Has to come before the profiles, which normalize the direction. Written this way round, the
  // test also refuses a length that isn't a number.
  if (!(axisDirection.Length() > 1e-12)) {
    throw misc::krException(
        0, L"`anonymous-namespace'::RevolveMeshHullInternal: Rotation Axis must not be zero!");
  }
  // The first mesh gives the units for the whole hull.
  const auto units = meshes.empty() ? measures::krUnitsFactory::Metric : meshes[0]->GetUnits();
  const Profiles profiles = withUndercuts
                                ? ComputeMeridianProfiles(meshes, axisDirection, axisPoint, tolerance)
                                : ComputeRadialEnvelope(meshes, axisDirection, axisPoint, tolerance);
  // The first body becomes the hull and the others are appended to it, without being united. If
  // there is no profile, the result is an empty mesh rather than a null pointer.
  MeshPointer hull;
  for (const auto& profile : profiles) {
    const auto body = RevolveProfileAroundAxis(profile, axisDirection, axisPoint, tolerance, units);
    if (hull)
      hull->Append(*body);
    else
      hull = body;
  }
  return hull ? hull : misc::MakeAutoPointer<krTMesh<double>>(units);
}

}  // namespace meshtools
