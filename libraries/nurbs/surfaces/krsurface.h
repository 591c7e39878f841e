// A NURBS surface, trimmed or not, as hosts hand it in and get it back. Copies share their data until one of
// them changes.
#pragma once

#include "nurbs/surfaces/krsurfaceint.h"
#include "nurbs/surfaces/krtrimloop.h"

class KR_EXPORT krSurface {
 public:
  // The constructors and operations are those of krSurfaceInt, with its exceptions. Without the outer loop
  // among them, all loops are holes; with it, it comes first.
  krSurface(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
            const cadcam::krUVKnotVectors& knots)
      : surface_(net, degreeU, degreeV, knots) {}
  krSurface(const cadcam::kr2dControlMatrix& net, short degreeU, short degreeV,
            const cadcam::krUVKnotVectors& knots, const std::vector<krTrimLoop>& loops,
            bool outerLoopIncluded);
  krSurface(const cadcam::kr2dPoint3dMatrix& points, const cadcam::kr2dWeightMatrix& weights, short degreeU,
            short degreeV, const cadcam::krUVKnotVectors& knots)
      : surface_(points, weights, degreeU, degreeV, knots) {}
  krSurface(const cadcam::kr2dPoint3dMatrix& points, const cadcam::kr2dWeightMatrix& weights, short degreeU,
            short degreeV, const cadcam::krUVKnotVectors& knots, const std::vector<krTrimLoop>& loops,
            bool outerLoopIncluded);
  explicit krSurface(const krSurfaceInt& surface) : surface_(surface) {}
  const krSurfaceInt& GetInt() const { return surface_; }

  bool EvaluatePoint(double u, double v, cadcam::krTPoint3d<double>& point) const {
    return surface_.EvaluatePoint(u, v, point);
  }
  // The box of the attached mesh; empty without one.
  cadcam::kr3dBoundingBox<double> GetBoundingBox() const { return GetMesh().GetBoundingBox(); }
  short GetDegreeU() const { return surface_.GetDegreeU(); }
  short GetDegreeV() const { return surface_.GetDegreeV(); }
  cadcam::krUVKnotVectors GetKnotVectors() const { return surface_.GetKnotVectors(); }
  double GetMinU() const { return surface_.GetMinU(); }
  double GetMaxU() const { return surface_.GetMaxU(); }
  double GetMinV() const { return surface_.GetMinV(); }
  double GetMaxV() const { return surface_.GetMaxV(); }
  cadcam::kr2dControlMatrix GetSurfaceNet() const { return surface_.GetSurfaceNet(); }
  // The outer loop first. An untrimmed surface raises 2098.
  std::vector<krTrimLoop> GetTrimLoops() const;
  bool HasMesh() const { return surface_.HasMesh(); }
  // An empty metric mesh when none is attached.
  const cadcam::krTMesh<double>& GetMesh() const;
  void SetMesh(const cadcam::krTMesh<double>& mesh);
  bool IsPeriodicOnU() const { return surface_.IsPeriodicOnU(); }
  bool IsPeriodicOnV() const { return surface_.IsPeriodicOnV(); }
  bool IsReversed() const { return surface_.IsReversed(); }
  bool IsTrimmed() const { return surface_.IsTrimmed(); }
  void SetReversed(const bool& isReversed) { surface_.SetReversed(isReversed); }

 private:
  krSurfaceInt surface_;
};
