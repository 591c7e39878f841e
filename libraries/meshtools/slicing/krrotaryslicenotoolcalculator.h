// Cuts a mesh with surfaces of revolution, layer by layer.
#pragma once

#include "cadcam/mesh/kropenmesh.h"
#include "meshtools/slicing/krpolylinecreationstrategy.h"
#include "meshtools/slicing/krrotaryslicenotoolparams.h"
#include "misc/krupdatehandlerexecutant.h"

namespace meshtools {

// What the library's own slicings add.
class krRotarySliceNoToolPrivateParams : public krRotarySliceNoToolParams {
 public:
  krRotarySliceNoToolPrivateParams() = default;
  explicit krRotarySliceNoToolPrivateParams(const krRotarySliceNoToolParams& params)
      : krRotarySliceNoToolParams(params) {}

  // With vertex normals; taken in place of the mesh to be sliced.
  misc::krAutoPointer<cadcam::krOpenMesh> PreparedMesh;
  cadcam::kr3dBoundingBox<double> PreparedMeshBox;
  bool IgnoreCutDirection = false;  // joins cuts of opposite directions, too
  // As with the floor, the contour comes first. Both may be missing.
  Mesh ShroudMesh;
  Contour ShroudContour;
  double ShroudOffset = 0;
  // Where the layers lie, from 0 at the first floor offset to 1 beyond the shroud by its offset.
  std::vector<double> OffsetBlendValues;
  // Without such values: so many equal steps from 0 to 1. 0 takes the floor offsets.
  int32_t NumberSlicingSteps = 0;
  double SilhouetteAngle = 0;  // degrees; see krLineConnectOptions::angle
};

// Layers without cuts are left out. Raises where something is missing that has no default, for a negative
// tolerance and for more than 100,000 layers.
KR_EXPORT misc::krAutoPointer<krRotarySliceNoToolResult> CalculateRotarySlices(
    const krRotarySliceNoToolPrivateParams& params, krPolylineCreationStrategy& strategy,
    const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress = {});

// For hosts: each layer is the floor's profile, moved to its right.
class KR_EXPORT krRotarySliceNoToolCalculator {
 public:
  using Params = krRotarySliceNoToolParams;
  using Result = misc::krAutoPointer<krRotarySliceNoToolResult>;

  void SetInputParams(const Params& params) { params_ = params; }
  void Calculate();
  // A handler that cancels ends the calculation without an exception and without a result.
  void Calculate(interact::krUpdateHandlerInterface& handler);
  // Empty before the first calculation and after one that failed.
  const Result& GetResult() const { return result_; }

  // Files for one job. Without the meshes they are small. A result loses the positions of its points.
  // Whatever fails leaves the old file, or what was to be read, as it was.
  static void SerializeBinary(const misc::krstring& path, const Params& params, bool withMeshes);
  static void SerializeBinary(const misc::krstring& path, const Params& params, const Result& result,
                              bool withMeshes);
  static void DeserializeBinary(const misc::krstring& path, Params& params);
  static void DeserializeBinary(const misc::krstring& path, Params& params, Result& result);

 private:
  void Calculate(const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress);

  Params params_;
  Result result_;
};

}  // namespace meshtools
