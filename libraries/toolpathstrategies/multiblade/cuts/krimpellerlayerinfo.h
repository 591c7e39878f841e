// What one layer of an impeller job is to be.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "cadcam/geometry/kr3dpolyline.h"
#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"

namespace RotConfSpace {

class krLayerQueue;

// What layers have that lead from one layer to the next.
struct krLayerTransition {
  using Point = cadcam::krTPoint3d<double>;
  struct End {
    Point point;
    Point direction;  // of the tool
    double bladePosition = 0;
  };
  End start, end;                // where the layer before ends, and the next one starts
  bool turnsOntoBlades = false;  // on its way up or down it keeps to the blade
  // It keeps to the layer before up to the start, and to the next one from the end on.
  struct Ramp {
    Point start, end;
  };
  std::optional<Ramp> ramp{};  // without it it leads over all along
};

class krImpellerLayerInfo {
 public:
  using Point = cadcam::krTPoint3d<double>;

  // Distances from the surfaces.
  double GetHubOffset() const { return hubOffset_; }
  void SetHubOffset(double value) { hubOffset_ = value; }
  double GetBladeOffset() const { return bladeOffset_; }
  void SetBladeOffset(double value) { bladeOffset_ = value; }
  double GetShroudOffset() const { return shroudOffset_; }
  void SetShroudOffset(double value) { shroudOffset_ = value; }
  // Where the layer lies between the offset hub and the offset shroud: 0 to 1.
  double GetBlendValue() const { return blendValue_; }
  void SetBlendValue(double value) { blendValue_ = value; }

  // Every other layer is cut the other way.
  bool IsSecondCut() const { return secondCut_; }
  void SetSecondCut(bool value) { secondCut_ = value; }

  // How far the layer is made. Those that are only measured end early.
  enum class Stage { Rays, UntiltedCuts, Path };
  Stage lastStage = Stage::Path;
  bool isCoarse = false;               // nobody cuts it: a greater tolerance will do
  bool isOfReferenceTool = false;      // a ball makes it, as large as the tool that cut before
  misc::krAutoPointer<krWheel> wheel;  // in place of the whole one
  // Cuts go all round the blades, whatever part of these the job finishes.
  bool keepsCutsWhole = false;

  // When it may put its positions above those of the layers before. Missing where no other layer is made at
  // the same time.
  std::shared_ptr<krLayerQueue> queue;
  size_t placeInQueue = 0;

  // Of the layer above, which is machined before.
  double upperHubOffset = 0, upperShroudOffset = 0, upperBlendValue = 0;
  double depth = 0;  // below that one

  double extraBladeOffset = 0;  // on top of the job's and the layer's own
  bool isForRails = false;      // it only tells how tools lean along the blades
  bool tiltsForRails = false;   // and tilts its cuts to find out

  bool isAdaptive = false;
  bool isAdaptivePreFinish = false;  // finishes the walls after adaptive roughing

  // Of a ball that cut the blades before: where neighbours left it room, nothing is cut again. 0: without
  // one.
  double referenceRadius = 0;
  krBallWays spareWays;  // nor there, where cuts of other layers are near

  // Of helical paths: the first and the last layer, and the one where the path goes from the hub to the
  // blade.
  bool isHelixStart = false, isHelixEnd = false, isHelixCorner = false;

  // Blades that were made elsewhere; without any the layer is sliced.
  krBlades givenBlades;
  bool projectsOnHubOnly = false;  // the given blades keep their distance from the real ones

  using Transition = krLayerTransition;
  std::optional<Transition> transition;  // only layers that lead from one to the next have it

 private:
  double hubOffset_ = 0;
  double bladeOffset_ = 0;
  double shroudOffset_ = 0;
  double blendValue_ = 0;
  bool secondCut_ = false;
};

}  // namespace RotConfSpace
