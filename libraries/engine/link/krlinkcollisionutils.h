// Do links touch what they must not touch?
#pragma once

#include <vector>

#include "collision/checking/colloperation.h"
#include "engine/cuts/tpcuts.h"

class krLinkCollisionUtils {
 public:
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

  // Shank, arbor and holder keep their clearances from all meshes, beside the distances of these.
  krLinkCollisionUtils(const misc::krAutoPointer<cadcam::krTool>& tool, double tolerance,
                       const cc::krCollOpPartsParams& clearances = {})
      : tool_(tool), tolerance_(tolerance), clearances_(clearances) {}

  // The tool keeps the distance, or may reach as deep into the meshes if it is negative. Their units don't
  // count.
  void AddMeshes(const std::vector<Mesh>& meshes, double distance);
  // The same for meshes that were made ready before.
  void AddMesh(const misc::krAutoPointer<cc::CollOptMesh>& mesh, double distance);

  // Whether the tool touches on its way along the contour, which is in the job's coordinates, or comes nearer
  // than it may. Where a cut's end lies a little deeper in a mesh or nearer to it, the whole way from it may.
  // A room is what the whole tool has to keep there, in place of the clearances. Several threads may ask at
  // once.
  bool IsCollide(const CContour& contour, double room = 0);

 private:
  using Operations = std::vector<cc::CollOperation>;  // each thread has its own
  struct Body {
    double distance;
    Operations operations;
    std::vector<Operations> widened;  // by the clearances, then by less and less of them
  };
  Operations MakeOperations(const misc::krAutoPointer<cc::CollOptMesh>& mesh, double distance,
                            const cc::krCollOpPartsParams& parts) const;
  bool IsTouching(Body& body, const CContour& contour, double room) const;
  bool IsWithinClearances(Body& body, const CContour& contour) const;

  misc::krAutoPointer<cadcam::krTool> tool_;
  double tolerance_;
  cc::krCollOpPartsParams clearances_;
  std::vector<Body> bodies_;
};
