/*
 * Slices the joined walls with the plane through the base point. Without a tool the plane cuts the
 * mesh directly; with one, the walls are clipped above and SliceWithTool sends rays over the
 * plane, whose collisions are linked to outlines. Both ways end in pairs of a point and an axis,
 * and the result tells whether there are any. Write and Read have to list the settings in the same
 * order.
 */
#include "shapedepot/slicers/krmeshslicerbyplaneif.h"

#include <optional>

#include "engine/slicer/krplanelayerdefinition.h"
#include "engine/slicer/krstraightrayprobe.h"
#include "engine/slicer/raystopolylines.h"
#include "meshtools/cutmeshaboveplane.h"
#include "meshtools/krmeshgapbyplaneslicefixer.h"
#include "misc/threads/krnoinnerloops.h"
#include "shapedepot/slicers/slicerstreams.h"
#include "shapedepot/slicers/toolslicing.h"

namespace {

constexpr uint32_t kPlaneSlicerTag = 'M' | 'S' << 8 | 'P' << 16 | 'L' << 24;

}  // namespace

krMeshSlicerBase::Slices krMeshSlicerByPlaneIf::SliceWithTool(
    const Mesh& walls, interact::krUpdateHandlerInterface& handler) const {
  Point axis = slicingNormal_;
  // The layer has to be in the parameters before the ray probe and the ray distance are set, as
  // both are taken from it.
  RotConfSpace::krSlicerParams params = GetSlicerParams(tool_, walls, tolerance_);
  params.layer = misc::MakeAutoPointer<RotConfSpace::krPlaneLayerDefinition>(
      walls->GetBoundingBox(), basePoint_, slicingNormal_, rayDirection_, axis);
  cc::CollOperation operation(walls->GetUnits(),
                              misc::MakeAutoPointer<cc::CollOptMesh>(nullptr, std::vector{walls}),
                              GetWholeTool(), tolerance_);
  operation.SetTool(tool_);
  params.rayProbe = misc::MakeAutoPointer<RotConfSpace::krStraightRayProbe>(
      params.layer, operation, cc::krCollOpToolParams::FromOffset(wallsOffset_));
  // The count becomes a largest distance: if V runs from -60 to 60, 40 rays may lie at most 3
  // apart.
  if (initialRays_ > 0)
    params.maxRayDist = (params.layer->GetVMax() - params.layer->GetVMin()) / initialRays_;
  // These come last and replace what the count of initial rays gave, even where a setting is 0.
  if (isExtended_) {
    params.maxRayDist = maxRayDist_;
    params.minRayDist = minRayDist_;
    params.linearDeviation = linearDeviation_;
    // The default range of 0 to 0 fails this test, so the parameters keep their own ends.
    if (vMin_ < vMax_) params.vMin = vMin_, params.vMax = vMax_;
  }
  Slices slices;
  for (const auto& outline : RotConfSpace::RaysToPolylines(CreateRays(params, handler))) {
    auto& slice = slices.emplace_back();
    // Outlines are in the layer's two coordinates; GetPoint takes them back into space. The tool
    // doesn't tilt, so all pairs share one axis.
    for (const auto& place : outline.GetPoints())
      slice.emplace_back(params.layer->GetPoint(place.x, place.y), axis);
  }
  return slices;
}

bool krMeshSlicerByPlaneIf::SliceMesh(Slices& slices) const {
  interact::krUpdateHandlerGeneric handler;
  return SliceMesh(slices, handler);
}

bool krMeshSlicerByPlaneIf::SliceMesh(Slices& slices, interact::krUpdateHandlerInterface& handler) const {
  // The guard lives until the method returns, so joining and clipping the walls run under it as
  // well as the slicing.
  std::optional<misc::krNoInnerLoops> oneThread;
  if (!isParallel_) oneThread.emplace();
  // Unit length matters for the clip below: it makes the dot product a distance, from which the
  // clip height can be taken off.
  const Point normal = slicingNormal_.Normalized();
  slices.clear();
  Mesh walls = JoinWalls();
  // The const view picks the reading getter of a mesh that may share its data.
  if (!walls || std::as_const(*walls).GetTriangles().empty()) return false;
  if (!tool_) {
    // No plane count is given, so the first section is the one that counts. This way returns
    // before the clip, and the offset from the walls plays no part in it either.
    const auto sections = meshtools::krMeshGapByPlaneSliceFixer::Slice(*walls, normal, basePoint_);
    for (const auto& line : sections.front()) {
      auto& slice = slices.emplace_back();
      for (const Point& point : line.GetPoints()) slice.emplace_back(point, normal);
    }
    return !slices.empty();
  }
  // The plane is turned over to keep what lies below it. With the normal (0, 0, 1), a base point
  // at z = 10 and a clip of 5, the offset is -10 - 5 = -15, which leaves z up to 15.
  if (upperClip_ > 0)
    walls = meshtools::CutMeshAbovePlane(*walls, -normal, -normal.Dot(basePoint_) - upperClip_,
                                         0.1 * tolerance_, true, GetToolDiameter(tool_));
  // The clip can take away all walls. Then the slices stay empty and the result is false.
  if (!std::as_const(*walls).GetTriangles().empty()) slices = SliceWithTool(walls, handler);
  return !slices.empty();
}

void krMeshSlicerByPlaneIf::Write(misc::krBinOutputStream& stream, bool withMeshes) const {
  krSlicerOutput output(stream, kPlaneSlicerTag, withMeshes);
  WriteCommon(output);
  output.WriteValues(slicingNormal_, rayDirection_, maxRayDist_, minRayDist_, linearDeviation_, vMin_, vMax_,
                     distRatio_, cornerAngle_, alwaysClips_, isParallel_, isExtended_);
}

void krMeshSlicerByPlaneIf::Read(misc::krBinInputStream& stream) {
  krSlicerInput input(stream, kPlaneSlicerTag);
  // A fresh object takes the values, so an exception on the way changes nothing here.
  krMeshSlicerByPlaneIf read;
  read.ReadCommon(input);
  input.ReadValues(read.slicingNormal_, read.rayDirection_, read.maxRayDist_, read.minRayDist_,
                   read.linearDeviation_, read.vMin_, read.vMax_, read.distRatio_, read.cornerAngle_,
                   read.alwaysClips_, read.isParallel_, read.isExtended_);
  *this = read;
}

void krMeshSlicerByPlaneIf::Dump(krMeshSlicingDumpWriter& writer, const Slices* slices) const {
  writer.OpenSlice("plane");
  writer.WriteTool(tool_);
  writer.WriteValue("upperclip", upperClip_);
  writer.WriteValue("tolerance", tolerance_);
  writer.WriteValue("wallsoffset", wallsOffset_);
  writer.WriteValue("alwaysclipmesh", alwaysClips_);
  writer.WriteValue("initialrays", initialRays_);
  writer.WriteValue("useMultithreading", isParallel_);
  writer.WriteValue("useextendedslicingparameters", isExtended_);
  // The extended settings are left out while they are switched off, so the dump shows those that
  // had an effect or are stored beside them.
  if (isExtended_) {
    writer.WriteValue("raymaxdist", maxRayDist_);
    writer.WriteValue("raymindist", minRayDist_);
    writer.WriteValue("lineardeviation", linearDeviation_);
    writer.WriteValue("distratio", distRatio_);
    writer.WriteScientific("vmin", vMin_);
    writer.WriteScientific("vmax", vMax_);
    writer.WriteValue("cornerangle", cornerAngle_);
  }
  writer.WritePoint("basepoint", basePoint_);
  writer.WritePoint("slicingnormal", slicingNormal_);
  writer.WritePoint("raydirection", rayDirection_);
  writer.WriteMeshes("walls", walls_);
  writer.CloseElement("slice");
  // The slices follow after the closed element, not inside it.
  if (slices) writer.WriteSlices(*slices);
}
