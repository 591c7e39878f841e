// Where the tool can go beside a body: the outline of all places at which it touches it.
#pragma once

#include "cadcam/mesh/krtmesh.h"
#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/turnmill/turnmillsettings.h"
#include "toolpathstrategies/turnmill/turnmilltopprofile.h"

class krTurnMillSliceCreator {
 public:
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;

  // The mesh is a body of revolution about the axis of the settings. Against the part all of the tool is
  // checked, against the stock only its cutting part.
  krTurnMillSliceCreator(const Mesh& mesh, const TurnMillSettings& settings, bool isPart)
      : mesh_(mesh), settings_(settings), isPart_(isPart) {}

  // Closed outlines of the places (U, V) of the tool's tip at which the tool comes nearer to the body than
  // the offset. V begins at 0.
  TurnMillPolylines CreateToolCenterTopPolyline(
      double offset, const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress) const;

 private:
  Mesh TrimToReachOfTool(const cadcam::krTPoint3d<double>& across,
                         const cadcam::krTPoint3d<double>& out) const;

  const Mesh mesh_;
  const TurnMillSettings& settings_;
  const bool isPart_;
};
