// Whether a tool collides on a layer, where maps of the layer and grooves of the tool's own width count.
#pragma once

#include <functional>
#include <limits>
#include <vector>

#include "engine/slicer/krcollcheck2manifoldtrimesh.h"
#include "toolpathstrategies/rotary/layermap.h"
#include "toolpathstrategies/rotary/narrowgrooves.h"

namespace kr::Rotary {

using MapPointer = misc::krAutoPointer<const LayerMap>;
using CheckPointer = misc::krAutoPointer<RotConfSpace::krCollCheck2Manifold>;

// Asks the body only where the map of the layer doesn't know the answer. In grooves round the part another
// check answers.
class MappedCheck : public RotConfSpace::krCollCheck2ManifoldTriMesh {
 public:
  MappedCheck(const misc::krAutoPointer<RotConfSpace::krLayerDefinition>& layer,
              const cc::krCollOpMeshSet& body, const MapPointer& map,
              const std::vector<rotary::NarrowGroove>& grooves, const CheckPointer& grooveCheck);

  bool Check(double u, double v) override;
  krStretch CheckFrom(double u, double v) override;
  void NarrowDown(double v, double& free, double& colliding, const std::function<bool()>& isShort) override;
  std::vector<double> GetNarrowPlaces(double v) override { return map_->GetCrests(v); }

 private:
  bool IsInGroove(double v) const;

  const MapPointer map_;
  const std::vector<rotary::NarrowGroove> grooves_;
  const CheckPointer grooveCheck_;
};

// How grooves run at some heights.
struct GrooveCourse {
  struct Way {
    double u, v;
  };
  Way along, aside;
  double across;  // to where the walls are, in ways aside
  double low = -std::numeric_limits<double>::infinity(), high = std::numeric_limits<double>::infinity();
};

// Lets the mill stand in grooves that it just fits, though facets are in its way: there it is free with a
// little more room, also before and behind that place along the groove, and not so on either side of it.
// Beside leaning walls, with room on one side, that changes nothing, nor at the tips of valleys that widen.
class GrooveCheck : public RotConfSpace::krCollCheck2ManifoldTriMesh {
 public:
  GrooveCheck(const misc::krAutoPointer<RotConfSpace::krLayerDefinition>& layer,
              const cc::krCollOpMeshSet& body, const CheckPointer& roomyCheck,
              const std::vector<GrooveCourse>& courses);

  bool Check(double u, double v) override;
  krStretch CheckFrom(double u, double v) override;
  void NarrowDown(double v, double& free, double& colliding, const std::function<bool()>& isShort) override;

 private:
  bool IsInGroove(double u, double v) const;

  const CheckPointer roomyCheck_;
  const std::vector<GrooveCourse> courses_;
};

}  // namespace kr::Rotary
