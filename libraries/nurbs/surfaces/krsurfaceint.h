// One NURBS surface with its trim loops and an optional mesh.
//
// The outer loop comes first. An untrimmed surface has one loop, the rectangle of its parameters.
// Copies share surface, curves and mesh until one of them changes. Reading through const is safe from many
// threads at once.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "mathdef/krcoordinatesystem.h"
#include "nurbs/kit/kitsurface.h"
#include "nurbs/surfaces/krtrimloopint.h"

class KR_EXPORT krSurfaceInt {
 public:
  using Mesh = misc::krAutoPointer<const cadcam::krTMesh<double>>;
  using Loops = std::vector<krTrimLoopInt>;

  krSurfaceInt() = default;  // without a surface
  // Rows of a net run along u. Knot vectors may be unclamped: they are read back as given, the surface itself
  // lies over its domain. All raise krKRShapeDepotException: 2059 when an untrimmed surface can't be made,
  // 2079 when a trimmed one can't, each with the reason in its history, 2088 or 2089 when its loops don't
  // fit.
  krSurfaceInt(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
               const cadcam::krUVKnotVectors& knots);
  // Without the outer loop among them, all loops are holes in the whole surface. If the outer loop isn't
  // known to come first, it is the one with the largest area.
  krSurfaceInt(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
               const cadcam::krUVKnotVectors& knots, const Loops& loops, bool outerLoopIncluded,
               bool outerLoopFirst);
  krSurfaceInt(const cadcam::kr2dPoint3dMatrix& points, const cadcam::kr2dWeightMatrix& weights,
               short degreeU, short degreeV, const cadcam::krUVKnotVectors& knots);
  krSurfaceInt(const cadcam::kr2dPoint3dMatrix& points, const cadcam::kr2dWeightMatrix& weights,
               short degreeU, short degreeV, const cadcam::krUVKnotVectors& knots, const Loops& loops,
               bool outerLoopIncluded, bool outerLoopFirst);
  // An untrimmed surface; 2064 when it isn't one.
  explicit krSurfaceInt(const kit::Surface& surface);
  // The same surface with these trim loops and without a mesh. Raises 2079 and 2089.
  krSurfaceInt(const krSurfaceInt& surface, const Loops& loops, bool outerLoopIncluded = true,
               bool outerLoopFirst = true);

  // The part of another surface over a rectangle of its parameters, untrimmed; lengths along u and v become
  // the parameters, in the mean. Where it shrinks to a point, a hundredth is cut off, and the degrees are
  // lowered to 3; raises "krSurfaceInt::krSurfaceInt: can't trim surface with singularities" when it still
  // does, or can't be followed within a tenth of the tolerance.
  krSurfaceInt(const krSurfaceInt& source, kit::Interval u, kit::Interval v, double tolerance);
  // Through scattered points, see kit::FitSurface; 2099 when there is none.
  krSurfaceInt(const std::vector<cadcam::krTPoint3d<double>>& points,
               const std::vector<cadcam::krTPoint3d<double>>& normals, double tolerance);
  // Made of untrimmed surfaces, see kit::JoinSurfaces. Raises "krUntrimmedSurfaceJoiner::JoinSurfaces: " with
  // "Nothing to merge" or "Cannot join two NURBS surfaces".
  krSurfaceInt(const std::vector<krSurfaceInt>& surfaces, double tolerance);

  bool HasSurface() const { return native_.IsSet(); }
  // Clamped, for evaluation. "Surface not initialized" without one, here and below.
  const kit::Surface& GetNativeSurface() const;
  short GetDegreeU() const { return static_cast<short>(GetNativeSurface().degreeU); }
  short GetDegreeV() const { return static_cast<short>(GetNativeSurface().degreeV); }
  // As given.
  cadcam::kr2dControlMatrix GetSurfaceNet() const;
  cadcam::krUVKnotVectors GetKnotVectors() const;

  double GetMinU() const { return GetNativeSurface().GetDomainU().low; }
  double GetMaxU() const { return GetNativeSurface().GetDomainU().high; }
  double GetMinV() const { return GetNativeSurface().GetDomainV().low; }
  double GetMaxV() const { return GetNativeSurface().GetDomainV().high; }
  // Whether the borders at both ends of u or v meet.
  bool IsPeriodicOnU() const { return kit::IsClosedU(GetNativeSurface()); }
  bool IsPeriodicOnV() const { return kit::IsClosedV(GetNativeSurface()); }
  // Parameters beyond the border count as the border; false for one that is no number.
  bool EvaluatePoint(double u, double v, cadcam::krTPoint3d<double>& point) const;

  bool IsTrimmed() const { return isTrimmed_; }
  size_t GetTrimLoopCount() const { return loops_.size(); }
  // An index beyond the end raises 2012.
  const krTrimLoopInt& GetTrimLoop(size_t index) const;
  const krCurveInt& GetTrimLoopCurve(size_t index) const { return GetTrimLoop(index).GetCurve(); }
  // An untrimmed surface raises 2098.
  const Loops& GetTrimLoops() const;

  // Gives every loop a polygon within the tolerance; see krTrimLoopInt. A surface with a loop that can't be
  // followed is left in the working folder as N_mytesptc_exception.igs.
  void PolygonizeTrimLoops(double tolerance);
  // Whether the parameters belong to the trimmed surface; its border does, as wide as the tolerance. Loops
  // without a polygon raise.
  bool IsPointInside(double u, double v, double tolerance = 1e-12) const;

  // The other side of the surface is the outer one.
  bool IsReversed() const { return isReversed_; }
  void SetReversed(bool isReversed) { isReversed_ = isReversed; }
  // A mesh with triangles is attached.
  bool HasMesh() const { return mesh_ && mesh_->GetNumberOfTriangles() > 0; }
  const Mesh& GetMesh() const { return mesh_; }
  void SetMesh(const Mesh& mesh) { mesh_ = mesh; }

  // Moves, turns or scales the surface and its mesh.
  void Transform(const cadcam::krMatrix<double, 4, 4>& matrix);
  // Keeps what lies between the two parameters. Bounds only move inwards; 2064 when nothing is left.
  void NarrowURange(double low, double high);
  void NarrowVRange(double low, double high);

  // Let a surface that is closed in this direction run on past its seam, until it reaches both parameters.
  // Raise 2014 where that can't be done.
  void ExtendU(double low, double high);
  void ExtendV(double low, double high);

 private:
  using Surface = misc::krAutoPointer<const kit::Surface>;

  void SetSurface(kit::Surface given);
  // The loop of an untrimmed surface follows.
  void ReplaceSurface(kit::Surface surface);
  void SetTrimLoops(const Loops& loops, bool outerLoopIncluded, bool outerLoopFirst);
  void Narrow(const kit::Interval& u, const kit::Interval& v);
  krTrimLoopInt MakeNaturalBoundary() const;

  Surface given_, native_;  // one object when the surface was given clamped
  Loops loops_;
  Mesh mesh_;
  bool isTrimmed_ = false, isReversed_ = false;
};
