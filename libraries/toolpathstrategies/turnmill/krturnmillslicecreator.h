// Where the tool can go beside a body: the outline of all places at which it touches it.
#pragma once

#include <optional>

#include "cadcam/mesh/krtmesh.h"
#include "engine/slicer/krlayerdefinition.h"
#include "engine/slicer/krsplittool.h"
#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/turnmill/turnmillsettings.h"
#include "toolpathstrategies/turnmill/turnmilltopprofile.h"

// The tool in two beside a body: its cutting part, and the rest.
class TurnMillSplitTool {
 public:
  TurnMillSplitTool(const misc::krAutoPointer<RotConfSpace::krLayerDefinition>& layer,
                    const RotConfSpace::krSplitTool& tool, double tolerance)
      : layer_(layer), tool_(tool), tolerance_(tolerance) {}

  // From which radius on the cutting part is free at a place along the axis, and the rest of the tool.
  struct Reach {
    double u, cuttingPart, rest;
  };
  // At places so far apart or closer, the last one at the end or beyond it, for a tool that is nowhere nearer
  // to the axis than the radius. Walls lie between close ones. None if the rest is free everywhere.
  std::vector<Reach> FindReaches(double from, double to, double distance, double radius) const;
  bool IsShankTouching(double u, double radius) const {
    return tool_.IsShankTouching(GetPosition(u, radius));
  }

 private:
  void AddWalls(const Reach& before, const Reach& after, double height, double radius,
                std::vector<Reach>& reaches) const;
  double GetRest(double u, double radius) const;
  double GetCuttingPart(double u, double radius) const;
  cc::krStaticPos GetPosition(double u, double v) const;

  misc::krAutoPointer<RotConfSpace::krLayerDefinition> layer_;
  RotConfSpace::krSplitTool tool_;
  double tolerance_;
};

class krTurnMillSliceCreator {
 public:
  using Mesh = misc::krAutoPointer<cadcam::krTMesh<double>>;
  // By this share of the cut tolerance a mill may come nearer to both walls of a groove of its own width. The
  // mesh should stray by half of it at most.
  static constexpr double kRoomInGrooves = 0.25;

  // The mesh is a body of revolution about the axis of the settings. Against the part all of the tool is
  // checked, against the stock only its cutting part.
  krTurnMillSliceCreator(const Mesh& mesh, const TurnMillSettings& settings, bool isPart);

  // Closed outlines of the places (U, V) of the tool's tip at which the tool comes nearer to the body than
  // the offset. V begins at 0.
  TurnMillPolylines CreateToolCenterTopPolyline(
      double offset, const misc::krAutoPointer<interact::krUpdateHandlerExecutant>& progress) const;
  // Keeps the offset from the body, too. Nothing where the tool never meets the body.
  std::optional<TurnMillSplitTool> SplitTool(double offset) const;

 private:
  const TurnMillSettings& settings_;
  const bool isPart_;
  misc::krAutoPointer<RotConfSpace::krLayerDefinition> layer_;
  misc::krAutoPointer<cc::CollOptMesh> body_;  // what the tool can touch; none where that is nothing
};
