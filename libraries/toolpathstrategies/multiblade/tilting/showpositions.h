// Drawings of the cuts of an impeller job and of the directions that tools may take there.
//
// Each goes to a group of its stage, and costs nothing while the visualizer doesn't show it.
#pragma once

#include "collision/collmap/krsweeppolyset.h"
#include "collision/collmap/krvirtualrotator.h"
#include "toolpathstrategies/multiblade/cuts/krblade.h"
#include "toolpathstrategies/multiblade/cuts/krmultibladedebugvisualizer.h"
#include "toolpathstrategies/multiblade/cuts/krroughingarea.h"

namespace RotConfSpace {

struct krDebugGroup {
  const krMultibladeDebugVisualizer& visualizer;
  krMultibladeDebugVisualizer::Stage stage;
  std::string name;
  bool isVisible = false;

  bool IsShown() const { return visualizer.IsShown(stage); }
  krDebugGroup operator/(const std::string& subgroup) const {
    return {visualizer, stage, name + "/" + subgroup, isVisible};
  }
  // What is drawn next goes here.
  void Begin(float red, float green, float blue) const;
};

// The balls' centres with the tools' directions; blue where something collides.
void ShowCutPositions(const krDebugGroup& group, const krCut& cut);
// Centres, contacts, directions of the hub and places on the blade, in a group each.
void ShowSlice(const krDebugGroup& group, const krSlice& slice);
void ShowDirRoughingArea(const krDebugGroup& group, const krDirRoughingArea& area);
void ShowRoughingAreas(const krDebugGroup& group, const krRoughingAreas& areas);
// The slices, and where on them the blade's system points lie.
void ShowBlades(const krDebugGroup& group, const krBlades& blades);

// Free directions over azimuth and polar angle, flat.
void ShowMap(const krDebugGroup& group, const collMap::krSweepPolySet& map);
// The same as a ball round the centre, the others in red.
void ShowMapOnSphere(const krDebugGroup& group, const collMap::krSweepPolySet& map,
                     const collMap::krVirtualRotator& frame, const krToolPosition::Point& center);

}  // namespace RotConfSpace
