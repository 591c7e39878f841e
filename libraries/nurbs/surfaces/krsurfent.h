// A surface as the toolpath engine gets it: ready for many questions.
//
// Its parameters are those of the surface; where it is trimmed, the range is that of its outline. Copies
// share their data. Reading through const is safe from many threads at once.
#pragma once

#include <array>

#include "nurbs/surfaces/krcurvent.h"
#include "nurbs/surfaces/krsurfaceint.h"

class KR_EXPORT krSurfEnt {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Mesh = misc::krAutoPointer<const cadcam::krTMesh<double>>;

  // The tolerance serves Tessellate, and trim loops that have no polygon yet. A surface without data raises
  // krKRShapeDepotException 2072.
  krSurfEnt(const krSurfaceInt& surface, double tolerance);

  const krSurfaceInt& GetSurface() const { return surface_; }
  bool IsReversed() const { return surface_.IsReversed(); }
  void SetReversed(bool isReversed) { surface_.SetReversed(isReversed); }
  bool IsTrimmed() const { return surface_.IsTrimmed(); }
  double GetMinU() const { return range_.min.x; }
  double GetMaxU() const { return range_.max.x; }
  double GetMinV() const { return range_.min.y; }
  double GetMaxV() const { return range_.max.y; }
  // Keeps the part of the surface over this rectangle, which becomes the range. Bounds only move inwards;
  // raises krKRShapeDepotException 2064 or 2079 when nothing is left. Meshes are dropped.
  void SetDomain(double minU, double minV, double maxU, double maxV);
  // Holds the surface, and at most its control points.
  const cadcam::kr3dBoundingBox<double>& GetBoundingBox() const { return box_; }

  // 0 for an untrimmed surface; the outline comes first.
  size_t GetTrimLoopCount() const { return IsTrimmed() ? surface_.GetTrimLoopCount() : 0; }
  const krTrimLoopInt::Polygon& GetTrimLoopPolygon(size_t loop) const {
    return surface_.GetTrimLoop(loop).GetPolygon();
  }
  std::vector<misc::krAutoPointer<krCurvEnt>> GetTrimLoopCurves() const;
  // Whether the parameters belong to the trimmed surface; its border does.
  bool IsInside(const kit::ParameterPoint& p) const { return surface_.IsPointInside(p.x, p.y); }

  // The point; Su, Sv; Suu, Suv, Svv; Suuu, Suuv, Suvv, Svvv: as far as the order reaches. An order above 3
  // raises 2043, parameters that are no numbers 2074.
  std::vector<Point> EvaluateDerivatives(unsigned order, double u, double v) const;
  Point GetPoint(double u, double v) const { return EvaluateDerivatives(0, u, v).front(); }
  // The unit vector along Su x Sv, whether the surface is reversed or not. Raises 2042 where there is none.
  Point GetNormal(double u, double v) const;

  // Inner knots that stand there three times or more, but for the ends of the range: a cubic surface may have
  // an edge there.
  std::vector<double> GetUCreaseKnots() const;
  std::vector<double> GetVCreaseKnots() const;
  // For each row of control points the knot nearest to it, roughly; for v each column.
  std::vector<double> GetUControlParameters() const;
  std::vector<double> GetVControlParameters() const;

  // Whether the surface shrinks to a point at the low or high end of u, or at the low or high end of v.
  std::array<bool, 4> FindPoles() const { return kit::FindPoles(GetNative()); }
  // Whether the trim loops reach such a pole.
  bool ContainsPoleInsideTrimLoop() const;

  // How many samples a step of 1 in u and in v should have: as many in the range as there are control points,
  // or in both directions as many as steps fit into the diagonal of the newest mesh. Raises 2017 without a
  // mesh.
  std::pair<double, double> GetSampleDensity(double step, bool byMesh) const;

  // The nearest place of the trimmed surface that the point lies straight above: at most `distance` away, and
  // at most `offset` beside the normal there. The given parameters are tried first. False, with the
  // parameters as they were, when there is none. `anywhere` lets places outside the trim loops count.
  bool GetClosestPoint(const Point& point, double distance, double offset, bool anywhere,
                       kit::ParameterPoint& parameters) const;
  // The nearest place of the whole surface within the distance; (0, 0) when there is none.
  kit::ParameterPoint ProjectPoint(const Point& point, double distance) const;

  // The first place of the trimmed surface that the ray meets, its border included within the entity's
  // tolerance; if there is none, and both ways count, the first one behind its origin. False, with the
  // parameters as they were, when it misses.
  bool IntersectRay(const Point& origin, const Point& direction, bool bothWays,
                    kit::ParameterPoint& parameters) const;
  // Where a line between two places of the parameter plane crosses or touches the trim loops, each place
  // once.
  std::vector<kit::ParameterPoint> IntersectSegmentWithTrimLoops(const kit::ParameterPoint& start,
                                                                 const kit::ParameterPoint& end) const;

  // Makes a mesh at the entity's tolerance and keeps it, also as the surface's own. Raises when there is
  // none.
  void Tessellate(measures::krUnitsFactory::Units units);
  // The first mesh whose tolerance differs from this one by less than 1.1 times this one; else 2017.
  Mesh GetTriangulation(double tolerance) const;

  // One surface in place of this one and others, with the same outer side. It is untrimmed: either fitted to
  // points of all of them, which it may surround, or made of the whole surfaces, which must meet edge to
  // edge. A fit that fails gives way to the other form; when that fails too, "Cannot build surface by set of
  // surfaces with needed tolerance." is raised.
  krSurfEnt MergeWith(const std::vector<krSurfEnt>& others, double tolerance, bool approximate) const;
  // The part of the surface that the trim loops and the range lie in, untrimmed; see krSurfaceInt.
  krSurfEnt GetUntrimmedPatch(double tolerance) const;

  // Turns surface and mesh about an axis through the point, by an angle in degrees. Other meshes are dropped.
  void Rotate(const Point& axis, const Point& point, double angle);
  // For keys of cached results.
  misc::krstring GetHashKey() const;

 private:
  struct Projector;
  void Prepare();
  const kit::Surface& GetNative() const { return surface_.GetNativeSurface(); }

  krSurfaceInt surface_;
  double tolerance_;
  cadcam::kr2dBoundingBox<double> range_;
  cadcam::kr3dBoundingBox<double> box_;
  std::vector<std::pair<double, Mesh>> meshes_;  // with their tolerances
  misc::krAutoPointer<Projector> projector_;
};
