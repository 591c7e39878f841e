// Do links touch what they must not touch?
#pragma once

#include <vector>

#include "collision/checking/colloperation.h"
#include "engine/cuts/tpcuts.h"

class krLinkCollisionUtils {
 public:
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

  krLinkCollisionUtils(const misc::krAutoPointer<cadcam::krTool>& tool, double tolerance)
      : tool_(tool), tolerance_(tolerance) {}

  // The tool keeps the distance, or may reach as deep into the meshes if it is negative.
  void AddMeshes(const std::vector<Mesh>& meshes, double distance);
  // The same for meshes that were made ready before, in the units of the tool.
  void AddMesh(const misc::krAutoPointer<cc::CollOptMesh>& mesh, double distance) {
    AddBody(mesh, tool_->GetUnits(), distance);
  }

  // Whether the tool touches on its way along the contour, which is in the job's coordinates, or comes nearer
  // than the clearance. Where a cut's end lies a little deeper in a mesh or nearer to it than the distance,
  // the whole way from it may. Several threads may ask at once.
  bool IsCollide(const CContour& contour, double clearance = 0);

 private:
  struct Body {
    std::vector<cc::CollOperation> operations;  // each thread has its own
    double distance;
  };
  void AddBody(const misc::krAutoPointer<cc::CollOptMesh>& mesh, measures::krUnitsFactory::Units units,
               double distance);

  misc::krAutoPointer<cadcam::krTool> tool_;
  double tolerance_;
  std::vector<Body> bodies_;
};
