// Slices walls with a surface of revolution, for a tool that stands on it.
#pragma once

#include "misc/krupdatehandlerinterface.h"
#include "shapedepot/slicers/krmeshslicerbase.h"
#include "shapedepot/slicers/krmeshslicerfiles.h"

// The surface is the floor, moved outwards by its offset. The axis runs through the base point. A slicer
// serves one thread at a time.
class KR_EXPORT krMeshSlicerByRotationAxisIf
    : public krMeshSlicerBase,
      public krMeshSlicerFiles<krMeshSlicerByRotationAxisIf, krMeshSlicerBase::Slices> {
 public:
  using Profile = std::vector<std::pair<double, double>>;  // radius and height along the axis

  void SetDirection(const Point& direction) { direction_ = direction; }
  void SetFloor(const Meshes& floor) {
    floor_ = floor;
    haveMeshesChanged_ = true;
  }
  void SetFloorOffset(double offset) { floorOffset_ = offset; }
  // The tool stands on the side of the floor that looks to the axis.
  void SetReverseFloor(bool reverse) { isReversed_ = reverse; }

  // Whether the floor is a surface of revolution about the axis. Its profile replaces what the list holds.
  bool CheckFloorIsRotational(Profile& profile) const;

  // Returns whether there is a slice. A floor that isn't rotational raises, and so does a zero direction. A
  // handler that cancels raises krmiscException 6000.
  bool SliceMesh(Slices& slices) const;
  bool SliceMesh(Slices& slices, interact::krUpdateHandlerInterface& handler) const;

  // For the files.
  void Write(misc::krBinOutputStream& stream, bool withMeshes) const;
  void Read(misc::krBinInputStream& stream);
  void Dump(krMeshSlicingDumpWriter& writer, const Slices* slices) const;

 private:
  Point direction_{0, 0, 1};
  Meshes floor_;
  double floorOffset_ = 0;
  bool isReversed_ = false;
};
