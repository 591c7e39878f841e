/*
 * Cuts the mended mesh with a row of parallel planes and gathers the polylines by plane. The
 * nested SliceMesh does the cutting and, where a discard normal is set, clips the lines and keeps
 * the remains of each together; the flat one calls it and joins these groups. Settings and results
 * go through streams as plain sequences, so a reader has to mirror its writer step by step.
 * SetMesh has to come before slicing, as the mesh pointer is dereferenced.
 */
#include "shapedepot/slicers/krmeshgapslicerbyplaneif.h"

#include "cadcam/contours/clippolyline.h"
#include "meshtools/krmeshgapbyplaneslicefixer.h"
#include "meshtools/orientmesh.h"
#include "shapedepot/slicers/slicerstreams.h"

namespace {

// The shifts bind tighter than the bars, so 'M' is the lowest byte and 'P' the highest:
// 0x5047534D.
constexpr uint32_t kGapSlicerTag = 'M' | 'S' << 8 | 'G' << 16 | 'P' << 24;

}  // namespace

void krMeshGapSlicerByPlaneIf::SliceMesh(std::vector<std::vector<Polylines>>& sections) const {
  sections.clear();
  // With gap fixing off the tolerance goes in as 0, while the stored one stays as it was for the
  // files.
  const auto lines = meshtools::krMeshGapByPlaneSliceFixer::Slice(
      meshtools::MendMesh(*mesh_), planeNormal_.Normalized(), firstPlanePoint_,
      {.planeDist = planeDistance_,
       .planeCount = planeCount_,
       .gapTolerance = fixesGaps_ ? gapTolerance_ : 0,
       .keepDirection = false});
  // A plane whose lines are all discarded still gets its empty list, so lists and planes keep the
  // same index.
  for (const Polylines& section : lines) {
    std::vector<Polylines>& pieces = sections.emplace_back();
    for (const auto& line : section) {
      Polylines kept;
      // Both normal and offset are negated to keep the near side: a discard normal of (1, 0, 0)
      // and a first point at x = 5 give (-1, 0, 0) and -5, which leaves x up to 5.
      if (discardPlaneNormal_ == Point())
        kept.push_back(line);
      else
        ClipPolyLineByHalfPlane(line, -discardPlaneNormal_, -discardPlaneNormal_.Dot(firstPlanePoint_), kept);
      if (!kept.empty()) pieces.push_back(std::move(kept));
    }
  }
}

void krMeshGapSlicerByPlaneIf::SliceMesh(std::vector<Polylines>& sections) const {
  std::vector<std::vector<Polylines>> nested;
  SliceMesh(nested);
  sections.clear();
  for (const auto& section : nested) {
    Polylines& flat = sections.emplace_back();
    for (const Polylines& pieces : section) flat.insert(flat.end(), pieces.begin(), pieces.end());
  }
}

void krMeshGapSlicerByPlaneIf::Write(misc::krBinOutputStream& stream, bool withMesh) const {
  krSlicerOutput output(stream, kGapSlicerTag, withMesh);
  output.Write(mesh_);
  output.WriteValues(planeNormal_, firstPlanePoint_, discardPlaneNormal_, planeDistance_, gapTolerance_,
                     planeCount_, fixesGaps_);
}

void krMeshGapSlicerByPlaneIf::Read(misc::krBinInputStream& stream) {
  krSlicerInput input(stream, kGapSlicerTag);
  // Filled apart and assigned last, so a stream that throws halfway leaves this slicer as it was.
  krMeshGapSlicerByPlaneIf read;
  input.Read(read.mesh_);
  input.ReadValues(read.planeNormal_, read.firstPlanePoint_, read.discardPlaneNormal_, read.planeDistance_,
                   read.gapTolerance_, read.planeCount_, read.fixesGaps_);
  *this = read;
}

void krMeshGapSlicerByPlaneIf::WriteResults(misc::krBinOutputStream& stream,
                                            const std::vector<Polylines>& sections) {
  cadcam::krBOHelper objects(stream);
  objects.GetBasicTypes().Write<uint64_t>(sections.size());
  for (const Polylines& section : sections) {
    objects.GetBasicTypes().Write<uint64_t>(section.size());
    for (const auto& line : section) objects << line.GetPoints();
  }
}

void krMeshGapSlicerByPlaneIf::ReadResults(misc::krBinInputStream& stream, std::vector<Polylines>& sections) {
  cadcam::krBIHelper objects(stream, {});
  std::vector<Polylines> read;
  for (uint64_t count = objects.GetBasicTypes().ReadSize(); count > 0; --count) {
    Polylines& section = read.emplace_back();
    for (uint64_t lines = objects.GetBasicTypes().ReadSize(); lines > 0; --lines)
      objects >> section.emplace_back().GetPoints();
  }
  // The caller's sections are replaced only after the whole stream was read.
  sections = std::move(read);
}

void krMeshGapSlicerByPlaneIf::Dump(krMeshSlicingDumpWriter& writer, const std::vector<Polylines>*) const {
  writer.OpenSlice("plane_gap_fixing");
  writer.WritePoint("plane_normal", planeNormal_);
  writer.WritePoint("first_plane_point", firstPlanePoint_);
  writer.WriteValue("plane_distance", planeDistance_);
  writer.WriteValue("plane_count", static_cast<int>(planeCount_));
  writer.WriteValue("fix_gaps", fixesGaps_);
  writer.WriteValue("gap_tolerance", gapTolerance_);
  writer.WriteMeshes("target", {mesh_});
  writer.CloseElement("slice");
}
