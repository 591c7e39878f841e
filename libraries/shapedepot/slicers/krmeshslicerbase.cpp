/*
 * Joins the walls into one mesh for the slicers built on this class, and moves their shared
 * settings and their slices through streams. JoinWalls appends the walls, merges nearly equal
 * points if a clip is set, mends the result and, again with a clip, turns the bodies outwards. A
 * value added to one of the writing methods has to go to the same place in its reading
 * counterpart.
 */
#include "shapedepot/slicers/krmeshslicerbase.h"

#include "cadcam/mesh/mergemeshpoints.h"
#include "meshtools/orientmesh.h"
#include "meshtools/turnbodiesoutwards.h"
#include "shapedepot/slicers/slicerstreams.h"

void krMeshSlicerBase::WriteResults(misc::krBinOutputStream& stream, const Slices& slices) {
  misc::krBOBasicTypes basic(stream);
  basic.Write<uint64_t>(slices.size());
  for (const auto& slice : slices) {
    basic.Write<uint64_t>(slice.size());
    for (const auto& [point, axis] : slice) basic.WriteAll(point.x, point.y, point.z, axis.x, axis.y, axis.z);
  }
}

void krMeshSlicerBase::ReadResults(misc::krBinInputStream& stream, Slices& slices) {
  misc::krBIBasicTypes basic(stream);
  Slices read;
  for (uint64_t count = basic.ReadSize(); count > 0; --count) {
    auto& slice = read.emplace_back();
    for (uint64_t pairs = basic.ReadSize(); pairs > 0; --pairs) {
      auto& [point, axis] = slice.emplace_back();
      basic.ReadAll(point.x, point.y, point.z, axis.x, axis.y, axis.z);
    }
  }
  // Until here the caller's slices are untouched, so an exception while reading doesn't leave half
  // a result.
  slices = std::move(read);
}

krMeshSlicerBase::Mesh krMeshSlicerBase::JoinWalls() const {
  // Callers have to test for this empty pointer before they use the mesh.
  if (walls_.empty()) return {};
  auto joined = misc::MakeAutoPointer<cadcam::krTMesh<double>>(walls_.front()->GetUnits());
  for (const Mesh& wall : walls_) joined->Append(*wall);
  // Without a clip the walls are only mended. With one, and the default tolerance of 0.01, points
  // merge within about 0.00003 first.
  if (upperClip_ <= 0)
    return misc::MakeAutoPointer<cadcam::krTMesh<double>>(meshtools::MendMesh(std::move(*joined)));
  // Faces that were parted one by one often miss each other by the last digits. Coordinates with few digits
  // don't lie halfway between two of these steps.
  cadcam::MergeMeshPoints(*joined, tolerance_ / 300, {});
  return misc::MakeAutoPointer<cadcam::krTMesh<double>>(
      meshtools::TurnBodiesOutwards(meshtools::MendMesh(std::move(*joined))));
}

void krMeshSlicerBase::WriteCommon(krSlicerOutput& output) const {
  output.Write(tool_);
  output.Write(walls_);
  output.WriteValues(basePoint_, wallsOffset_, tolerance_, upperClip_, initialRays_);
}

void krMeshSlicerBase::ReadCommon(krSlicerInput& input) {
  input.Read(tool_);
  input.Read(walls_);
  input.ReadValues(basePoint_, wallsOffset_, tolerance_, upperClip_, initialRays_);
}
