// Sections of a mesh by parallel planes, with gaps closed.
#pragma once

#include "cadcam/geometry/kr3dpolyline.h"
#include "shapedepot/slicers/krmeshslicerfiles.h"

// See krMeshGapByPlaneSliceFixer for the direction of the lines. A slicer serves one thread at a time.
class KR_EXPORT krMeshGapSlicerByPlaneIf
    : public krMeshSlicerFiles<krMeshGapSlicerByPlaneIf,
                               std::vector<std::vector<cadcam::kr3dPolyLine<double>>>> {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Mesh = cadcam::krTMesh<double>;
  using Polylines = std::vector<cadcam::kr3dPolyLine<double>>;

  // Copied, which costs nothing until one side changes.
  void SetMesh(const Mesh& mesh) { mesh_ = misc::MakeAutoPointer<Mesh>(mesh); }
  void SetPlaneNormal(const Point& normal) { planeNormal_ = normal; }
  void SetFirstPlanePoint(const Point& point) { firstPlanePoint_ = point; }
  void SetPlaneDistance(double distance) { planeDistance_ = distance; }
  void SetPlaneCount(unsigned int count) { planeCount_ = count; }
  void SetFixGaps(bool fix) { fixesGaps_ = fix; }
  void SetGapTolerance(double tolerance) { gapTolerance_ = tolerance; }
  // Of the sections, what lies beyond the first plane's point in this direction is left out; a zero direction
  // leaves out nothing.
  void SetDiscardPlaneNormal(const Point& normal) { discardPlaneNormal_ = normal; }

  // One list for each plane. A zero plane normal raises 2189, and so do several planes without a distance.
  void SliceMesh(std::vector<Polylines>& sections) const;
  // The same, where the pieces that are left of one line stay together.
  void SliceMesh(std::vector<std::vector<Polylines>>& sections) const;

  // For the files.
  void Write(misc::krBinOutputStream& stream, bool withMesh) const;
  void Read(misc::krBinInputStream& stream);
  static void WriteResults(misc::krBinOutputStream& stream, const std::vector<Polylines>& sections);
  static void ReadResults(misc::krBinInputStream& stream, std::vector<Polylines>& sections);
  // Without the sections.
  void Dump(krMeshSlicingDumpWriter& writer, const std::vector<Polylines>* sections) const;

 private:
  misc::krAutoPointer<Mesh> mesh_;
  Point planeNormal_{0, 0, 1}, firstPlanePoint_, discardPlaneNormal_;
  double planeDistance_ = 0, gapTolerance_ = 0;
  uint32_t planeCount_ = 1;
  bool fixesGaps_ = false;
};
