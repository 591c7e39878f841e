// Writes geometry as text that people can read.
#pragma once

#include <ostream>

#include "cadcam/mesh/krmesharray.h"
#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"

// Numbers have the form that the stream gives them. A curve or surface without data raises 2084 or 2083; the
// text before it stays.
class KR_EXPORT krGeoLogger {
 public:
  // The stream must outlive the logger.
  explicit krGeoLogger(std::wostream& stream) : stream_(stream) {}

  krGeoLogger& operator<<(const cadcam::krTPoint2d<double>& point);
  krGeoLogger& operator<<(const cadcam::krTPoint3d<double>& point);
  krGeoLogger& operator<<(const cadcam::krControlPoint& point);
  krGeoLogger& operator<<(const cadcam::krUVControlPoint& point);
  krGeoLogger& operator<<(const cadcam::krTMesh<double>& mesh);
  krGeoLogger& operator<<(const std::vector<cadcam::krTPoint3d<double>>& points);
  krGeoLogger& operator<<(const krCurve& curve);
  krGeoLogger& operator<<(const krCurvArray& curves);
  krGeoLogger& operator<<(const krSurface& surface);
  krGeoLogger& operator<<(const krSurfArray& surfaces);
  krGeoLogger& operator<<(const krMeshArray& meshes);
  krGeoLogger& operator<<(const krTrimLoop& loop);

 private:
  void WriteKnots(const std::vector<double>& knots);
  void WriteNet(const cadcam::kr2dControlMatrix& net);

  std::wostream& stream_;
};
