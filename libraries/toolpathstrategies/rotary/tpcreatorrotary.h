// The rotary strategy: a mill takes the material off a part that turns below it, layer by layer.
#pragma once

#include "collision/checking/colloptmesh.h"
#include "engine/cuts/tpcreator.h"
#include "toolpathstrategies/rotary/pocketorder.h"

// Plans the cuts of the rotary strategy and links them into a tool path. CreateToolPath is the
// public way in; the factory checks the parameters and hands out creators through the base type.
class TPCreatorRotaryAdvanced : public TPCreator {
 public:
  explicit TPCreatorRotaryAdvanced(const krTPCreatorArguments& arguments);
  void CreateToolPath() override;

 private:
  void CreateCuts(TPCuts& cuts);
  // Works on the cuts in place, with the mesh of the part and the height of the outermost layer at
  // hand.
  void LinkCuts(TPCuts& cuts, const rotary::krRotaryConfig& config,
                const misc::krAutoPointer<cc::CollOptMesh>& part, double outermostLayer,
                interact::krUpdateHandlerExecutant& progress);
};

class TPCreatorFactoryRotary : public TPCreatorFactoryInterface {
 public:
  bool IsApplicable(const kr5axParams& params) const override;
  std::unique_ptr<TPCreatorBase> Create(const krTPCreatorArguments& arguments) const override;
  void RequireGeometry(const kr5axParams& params, const kr5axGeoSet& geometry) const override;
};

KR_EXPORT misc::krAutoPointer<TPCreatorFactoryInterface> GetTPCreatorFactoryRotary();
