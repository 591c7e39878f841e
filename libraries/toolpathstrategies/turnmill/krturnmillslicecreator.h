// Where the tool can go beside a body: the outline of all places at which it touches it.
#pragma once

#include <optional>

#include "cadcam/mesh/krtmesh.h"
#include "engine/slicer/krlayerdefinition.h"
#include "engine/slicer/krsplittool.h"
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
      double offset, const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress);

  // From which radius on the cutting part is free at a place along the axis, and the rest of the tool.
  struct Reach {
    double u, cuttingPart, rest;
  };
  // At places with even distances, for a tool that is nowhere nearer to the axis than the radius. The outline
  // must be there already.
  std::vector<Reach> FindReaches(double from, double to, double distance, double radius) const;
  bool IsShankTouching(double u, double radius) const {
    return splitTool_->IsShankTouching(GetPosition(u, radius));
  }

 private:
  cc::krStaticPos GetPosition(double u, double v) const;
  Mesh TrimToReachOfTool(const cadcam::krTPoint3d<double>& across,
                         const cadcam::krTPoint3d<double>& out) const;

  const Mesh mesh_;
  const TurnMillSettings& settings_;
  const bool isPart_;
  misc::krAutoPointer<RotConfSpace::krLayerDefinition> layer_;
  std::optional<RotConfSpace::krSplitTool> splitTool_;
};
