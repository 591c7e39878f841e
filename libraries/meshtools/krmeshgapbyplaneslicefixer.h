// Sections of a mesh by parallel planes.
#pragma once

#include "cadcam/geometry/kr3dpolyline.h"
#include "cadcam/mesh/krtmesh.h"
#include "misc/krupdatehandlerexecutant.h"

namespace meshtools {

struct krPlaneSliceOptions {
  double planeDist = 0;  // between planes that follow each other; needless for one plane
  uint32_t planeCount = 1;
  // Holes of the mesh leave open lines. Their ends are joined where they are nearer to each other than this,
  // the nearest first; 0 joins none. The two ends of a straight line stay apart.
  double gapTolerance = 0;
  // Joins only ends that keep the direction of both lines.
  bool keepDirection = true;
  interact::krUpdateHandlerExecutant* progress = nullptr;
};

class KR_EXPORT krMeshGapByPlaneSliceFixer {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Section = std::vector<cadcam::kr3dPolyLine<double>>;

  krMeshGapByPlaneSliceFixer() = delete;

  // One section for each plane, empty where the plane misses the mesh. The first plane goes through the
  // point, the others follow along the normal, which has length 1.
  //
  // Lines have the part to their left, seen from where the normal points; those joined from both directions
  // run as most of them did. Closed ones end with their first point and come last. Triangles continue each
  // other where they share points. What lies in a plane belongs to the space below it: the floor of a body or
  // of a hole in it shows in the section, and its top doesn't. Several planes without a distance raise.
  static std::vector<Section> Slice(const cadcam::krTMesh<double>& mesh, const Point& normal,
                                    const Point& point, const krPlaneSliceOptions& options = {});
};

}  // namespace meshtools
