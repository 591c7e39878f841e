// The wheel as the layers of a job need it, with surfaces that are ready for collision checks, and where each
// layer lies.
#pragma once

#include "misc/krupdatehandlerexecutant.h"
#include "toolpathstrategies/multiblade/cuts/krwheel.h"
#include "toolpathstrategies/multiblade/layers/krimpellerlayerprogression.h"
#include "toolpathstrategies/multiblade/layers/krimpellertask.h"

namespace RotConfSpace {

class krPreparedWheel {
 public:
  using Executant = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

  // Raises without blades or without a hub.
  static void RequireSurfaces(const kr5axImpellerGeos& surfaces);

  // The task must outlive the wheel, which is empty until it is prepared.
  explicit krPreparedWheel(const krImpellerTask& task) : task_(task) {}
  // Raises where parameters that the job's pattern uses make no sense.
  void Prepare(const Executant& progress);
  // The range of t where layers meet blades, which only a first layer can tell. Counts the whole
  // sectors, too.
  void SetSize(double size);

  misc::krAutoPointer<krWheel> geo;
  krImpellerLayerProgression progression;

 private:
  void CheckParams() const;
  krWheel Find(const Executant& progress) const;
  void PrepareSurfaces(const Executant& progress);
  void CountEqualSectors();
  void PlaceLayers();
  // How far the blades reach below a layer so far from their tips: negative, or 0.
  double MeasureDepthBelow(double shroudOffset) const;

  const krImpellerTask& task_;
};

}  // namespace RotConfSpace
