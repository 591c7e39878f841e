#include "shapedepot/slicers/krmeshdecimatorif.h"

#include "cadcam/mesh/kropenmeshtraits.h"

#include <OpenMesh/Tools/Decimater/DecimaterT.hh>
#include <OpenMesh/Tools/Decimater/ModHausdorffT.hh>
#include <OpenMesh/Tools/Decimater/ModQuadricT.hh>

#include "cadcam/mesh/krindextable.h"
#include "cadcam/mesh/pointbits.h"

namespace {

using Mesh = cadcam::krTMesh<double>;
using cadcam::krOpenMesh;

void RemovePoints(krOpenMesh& mesh, double tolerance, bool isCareful) {
  OpenMesh::Decimater::DecimaterT<krOpenMesh> decimater(mesh);
  OpenMesh::Decimater::ModHausdorffT<krOpenMesh>::Handle hausdorff;
  OpenMesh::Decimater::ModQuadricT<krOpenMesh>::Handle quadric;
  if (isCareful) {
    decimater.add(hausdorff);
    decimater.module(hausdorff).set_tolerance(tolerance);
  }
  decimater.add(quadric);
  if (isCareful)
    decimater.module(quadric).unset_max_err();
  else
    decimater.module(quadric).set_max_err(tolerance * tolerance, false);
  if (!decimater.initialize()) throw misc::krException(0, L"krMeshDecimatorIf::Decimate: bad settings");
  decimater.decimate();
  mesh.garbage_collection();
}

}  // namespace

void krMeshDecimatorIf::Decimate(Mesh& mesh, double tolerance, MeshDecimationMode mode) {
  krOpenMesh thinned;
  meshtools::CreateOpenMesh(thinned, mesh);
  RemovePoints(thinned, tolerance, mode != MeshDecimationMode::Old && mode != MeshDecimationMode::Fast);

  // The half-edge mesh has single precision: each point is found again by what it was rounded to.
  const auto& sources = std::as_const(mesh).GetPoints();
  const auto round = [](const cadcam::krTPoint3d<double>& p) { return cadcam::krTPoint3d<float>(p); };
  cadcam::krIndexTable table(sources.size());
  const auto find = [&](const cadcam::krTPoint3d<float>& p, uint32_t number) {
    return table.FindOrInsert(cadcam::HashPoint(p), number,
                              [&](uint32_t i) { return cadcam::HaveEqualBits(round(sources[i]), p); });
  };
  for (uint32_t i = 0; i < sources.size(); ++i) find(round(sources[i]), i);

  std::vector<cadcam::krTPoint3d<double>> points;
  for (const auto vertex : thinned.vertices()) {
    const auto& p = thinned.point(vertex);
    points.push_back(sources[find({p[0], p[1], p[2]}, 0)]);
  }
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (const auto face : thinned.faces()) {
    uint32_t corners[3], *corner = corners;
    for (const auto vertex : thinned.fv_range(face)) *corner++ = static_cast<uint32_t>(vertex.idx());
    triangles.emplace_back(corners[0], corners[1], corners[2],
                           cadcam::GetFaceNormal(points[corners[0]], points[corners[1]], points[corners[2]]));
  }
  mesh.SetArrays(std::move(points), std::move(triangles), {});
}
