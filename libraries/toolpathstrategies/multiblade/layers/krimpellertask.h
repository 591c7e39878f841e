// What is asked of an impeller job. All that makes its layers works on it.
#pragma once

#include "engine/job/c5axistool.h"
#include "engine/job/kr5axgeoset.h"
#include "params/krimpellerparamshelper.h"
#include "toolpathstrategies/multiblade/cuts/krmultibladedebugvisualizer.h"
#include "toolpathstrategies/multiblade/tool/krtoolenclosingballextractor.h"

class krImpellerParams;

namespace RotConfSpace {

struct krImpellerTask {
  // Parameters and surfaces must outlive the task. Raises for tools that are no mills with a round or flat
  // end.
  krImpellerTask(const kr5axParams& params, const kr5axGeoSet& surfaces, const C5AxisTool& tool);

  // Of the tool that cut before. One smaller than the job's leaves no more than the corner itself.
  double GetReferenceRadius() const;

  const kr5axParams& params;
  const krImpellerParams& impellerParams;
  const kr5axGeoSet& surfaces;
  const C5AxisTool tool;
  const krToolEnclosingBallExtractor ball;
  const misc::krAutoPointer<krMultibladeDebugVisualizer> visualizer;
};

}  // namespace RotConfSpace
