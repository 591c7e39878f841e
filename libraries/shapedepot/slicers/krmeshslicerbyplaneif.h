// Slices walls with a plane, for a tool that stands on it.
#pragma once

#include "misc/krupdatehandlerinterface.h"
#include "shapedepot/slicers/krmeshslicerbase.h"
#include "shapedepot/slicers/krmeshslicerfiles.h"

// The tool stands upright on the plane through the base point. A slicer serves one thread at a time.
class KR_EXPORT krMeshSlicerByPlaneIf
    : public krMeshSlicerBase,
      public krMeshSlicerFiles<krMeshSlicerByPlaneIf, krMeshSlicerBase::Slices> {
 public:
  // Where the tool's axis points to.
  void SetSlicingNormal(const Point& normal) { slicingNormal_ = normal; }
  // The slicer looks along this direction of the plane.
  void SetRayDirection(const Point& direction) { rayDirection_ = direction; }
  // The slices are the same either way.
  void SetEnableMultithreading(bool enable) { isParallel_ = enable; }

  // Only with these switched on do the seven settings below count. Values of 0 are chosen by the slicer.
  void SetUseExtendedSlicingParameters(bool use) { isExtended_ = use; }
  void SetMaxRayDist(double distance) { maxRayDist_ = distance; }
  void SetMinRayDist(double distance) { minRayDist_ = distance; }
  void SetLinearDeviation(double deviation) { linearDeviation_ = deviation; }  // of outlines between rays
  // Where the rays begin and end across their direction, from the base point. Without a range the slicer
  // looks for both ends.
  void SetVMin(double height) { vMin_ = height; }
  void SetVMax(double height) { vMax_ = height; }
  // These two change nothing. They are stored for the hosts that set them.
  void SetDistRatio(double ratio) { distRatio_ = ratio; }
  void SetCornerAngle(double angle) { cornerAngle_ = angle; }

  // Nor does this one: walls are clipped wherever it makes a difference.
  void SetAlwaysClipMesh(bool clip) { alwaysClips_ = clip; }

  // Returns whether there is a slice. A zero normal raises 2189. A handler that cancels raises
  // krmiscException 6000.
  bool SliceMesh(Slices& slices) const;
  bool SliceMesh(Slices& slices, interact::krUpdateHandlerInterface& handler) const;

  // For the files.
  void Write(misc::krBinOutputStream& stream, bool withMeshes) const;
  void Read(misc::krBinInputStream& stream);
  void Dump(krMeshSlicingDumpWriter& writer, const Slices* slices) const;

 private:
  Slices SliceWithTool(const Mesh& walls, interact::krUpdateHandlerInterface& handler) const;

  Point slicingNormal_{0, 0, 1}, rayDirection_{1, 0, 0};
  double maxRayDist_ = 0, minRayDist_ = 0, linearDeviation_ = 0, vMin_ = 0, vMax_ = 0, distRatio_ = 0;
  double cornerAngle_ = 0;
  bool alwaysClips_ = false, isParallel_ = true, isExtended_ = false;
};
