#include "shapedepot/slicers/krmeshdecimatorif.h"

#include "cadcam/mesh/kropenmeshtraits.h"

#include <OpenMesh/Tools/Decimater/DecimaterT.hh>
#include <OpenMesh/Tools/Decimater/ModHausdorffT.hh>
#include <OpenMesh/Tools/Decimater/ModQuadricT.hh>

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

  std::vector<cadcam::krTPoint3d<double>> points = meshtools::GetSourcePoints(thinned, mesh);
  std::vector<cadcam::krTTriangle<double>> triangles;
  for (const auto face : thinned.faces()) {
    uint32_t corners[3], *corner = corners;
    for (const auto vertex : thinned.fv_range(face)) *corner++ = static_cast<uint32_t>(vertex.idx());
    triangles.emplace_back(corners[0], corners[1], corners[2],
                           cadcam::GetFaceNormal(points[corners[0]], points[corners[1]], points[corners[2]]));
  }
  mesh.SetArrays(std::move(points), std::move(triangles), {});
}
