// Reads meshes, points and curves of a binary file of any version.
#pragma once

#include <map>
#include <vector>

#include "cadcam/binary/krbi2dgeometry.h"
#include "cadcam/mesh/krtmesh.h"

namespace cadcam {

class KR_EXPORT krBIHelper {
 public:
  static constexpr uint32_t kFirstWithMeshUnits = 112;

  krBIHelper(misc::krBinInputStream& stream, const krBinaryFormat& format);

  misc::krBIBasicTypes& GetBasicTypes() { return basic_; }
  const krBinaryFormat& GetFormat() const { return format_; }

  krBIHelper& operator>>(int32_t& value);
  krBIHelper& operator>>(krTPoint3d<double>& point);
  krBIHelper& operator>>(std::vector<krTPoint3d<double>>& points);
  krBIHelper& operator>>(misc::krAutoPointer<kr2dGeometry<double>>& geometry);
  krBIHelper& operator>>(kr2dContour<double>& contour);
  krBIHelper& operator>>(kr2dContour<float>& contour);
  krBIHelper& operator>>(kr2dPolyLine<double>& polyline);
  // Meshes that the file refers to more than once come back as one shared object. A triangle corner without a
  // point raises 2052. Files before kFirstWithMeshUnits don't say which units meshes have: those are marked
  // as metric.
  krBIHelper& operator>>(misc::krAutoPointer<krTMesh<double>>& mesh) { return ReadMesh(mesh, meshes_); }
  krBIHelper& operator>>(misc::krAutoPointer<krTMesh<float>>& mesh) { return ReadMesh(mesh, floatMeshes_); }

 private:
  template <class T>
  using MeshMap = std::map<int64_t, misc::krAutoPointer<krTMesh<T>>>;

  template <class T>
  krBIHelper& ReadMesh(misc::krAutoPointer<krTMesh<T>>& mesh, MeshMap<T>& known);
  template <class T>
  void ReadBody(krTMesh<T>& mesh);
  template <class T>
  void ReadSeparateTriangles(krTMesh<T>& mesh);
  template <class T>
  void ReadIndexedTriangles(krTMesh<T>& mesh);
  template <class T>
  std::vector<krTPoint3d<T>> ReadPoints();

  misc::krBIBasicTypes basic_;
  krBinaryFormat format_;
  krBI2dGeometry<double> geometry_;
  krBI2dGeometry<float> floatGeometry_;
  MeshMap<double> meshes_;
  MeshMap<float> floatMeshes_;
};

}  // namespace cadcam
