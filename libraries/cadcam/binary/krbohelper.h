// Writes meshes, points and curves of a binary file.
#pragma once

#include <unordered_map>
#include <vector>

#include "cadcam/binary/krbo2dgeometry.h"
#include "cadcam/mesh/krtmesh.h"

namespace cadcam {

class KR_EXPORT krBOHelper {
 public:
  explicit krBOHelper(misc::krBinOutputStream& stream, bool compact = false);

  misc::krBOBasicTypes& GetBasicTypes() { return basic_; }

  krBOHelper& operator<<(uint32_t value);
  krBOHelper& operator<<(const krTPoint3d<double>& point);
  // The count and the coordinates.
  krBOHelper& operator<<(const std::vector<krTPoint3d<double>>& points);
  krBOHelper& operator<<(const kr2dGeometry<double>& geometry);
  // An equal mesh that this writer has written before is written as its number alone. An empty pointer is
  // written as 0.
  krBOHelper& operator<<(const misc::krAutoPointer<const krTMesh<double>>& mesh);

 private:
  void WriteTriangles(const std::vector<krTTriangle<double>>& triangles);

  misc::krBOBasicTypes basic_;
  krBO2dGeometry geometry_;
  bool compact_;
  struct WrittenMesh {
    uint64_t number;
    krTMesh<double> mesh;  // copies cost nothing
  };
  std::unordered_multimap<uint64_t, WrittenMesh> written_;  // by their digests
};

}  // namespace cadcam
