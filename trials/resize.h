// Jobs in any size.
#pragma once

#include "params/krparamstable.h"
#include "shapedepot/krshapedepot.h"
#include "trials/mill.h"

namespace trials {

// Feeds stay as they are.
inline void Resize(const krtpengine::krParamsTable& table, void* object, double factor) {
  using Kind = krtpengine::krValueKind;
  // Each entry is found in the object and changed in place, so a second call would multiply the
  // lengths again.
  for (const krtpengine::krParamsValue& value : table.values) {
    if (!value.IsStored()) continue;
    void* found = value.FindStored(object);
    // A nested class is scaled by a call with its own table. The next line then skips it, since
    // its kind is no length.
    if (value.kind == Kind::Class) Resize(value.GetTable(), found, factor);
    if (value.kind != Kind::Length && value.kind != Kind::Point2 && value.kind != Kind::Point3) continue;
    auto* lengths = static_cast<double*>(found);
    for (size_t i = 0; i < krtpengine::GetNumberOfDoubles(value.kind); ++i) lengths[i] *= factor;
  }
}

// Changes a copy of each mesh, so the meshes passed in keep their size.
inline krMeshArray Resize(const krMeshArray& meshes, double factor) {
  krMeshArray resized;
  for (const auto& mesh : meshes) {
    krMeshArray::Mesh copy = *mesh;
    for (auto& p : copy.GetPointsForChange()) p *= factor;
    resized.AddMesh(copy);
  }
  return resized;
}

// Makes a job so many times as large: part, stock and clamps, mill, and all lengths of its parameters.
inline void Resize(krShapeDepot& job, const Mill& mill, double factor) {
  // The tool is made anew from the mill and the factor, not scaled from the one that the job
  // holds.
  job.SetToolInfo(MakeTool(mill, job.GetUnits(), factor));
  Resize(job.GetMachParam().GetTable(), &job.GetMachParam(), factor);
  if (job.IsStockDefinitionPresent()) job.SetStockDefinition(Resize(*job.GetStockDefinition(), factor));
  // The surfaces change in a local copy, which takes effect only once it is set back. Absent ones
  // are skipped, because the getters' results are dereferenced.
  krRotaryMachiningGeos shaft = job.GetRotaryMachiningGeos();
  if (shaft.AreWallSurfacesPresent()) shaft.SetWallSurfaces(Resize(*shaft.GetWallSurfaces(), factor));
  job.SetRotaryMachiningGeos(shaft);
  krImpellerGeos wheel = job.GetImpellerGeos();
#define KR_RESIZE(Role) \
  if (wheel.Are##Role##Present()) wheel.Set##Role(Resize(*wheel.Get##Role(), factor));
  KR_RESIZE(HubSurfaces)
  KR_RESIZE(BladeSurfaces)
  KR_RESIZE(FilletSurfaces)
  KR_RESIZE(ShroudSurfaces)
  KR_RESIZE(CheckSurfaces)
#undef KR_RESIZE
  job.SetImpellerGeos(wheel);
}

}  // namespace trials
