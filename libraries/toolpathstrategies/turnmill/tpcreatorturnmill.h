// The turn-mill strategy: a mill takes the material off a turning part, level by level.
#pragma once

#include "engine/cuts/tpcreator.h"

class TPCreatorTurnMill : public TPCreator {
 public:
  explicit TPCreatorTurnMill(const krTPCreatorArguments& arguments);
  void CreateToolPath() override;

 private:
  void CreateCuts(TPCuts& cuts);
};

class TPCreatorFactoryTurnMill : public TPCreatorFactoryInterface {
 public:
  bool IsApplicable(const kr5axParams& params) const override;
  std::unique_ptr<TPCreatorBase> Create(const krTPCreatorArguments& arguments) const override;
  void RequireGeometry(const kr5axParams& params, const kr5axGeoSet& geometry) const override;
};

KR_EXPORT misc::krAutoPointer<TPCreatorFactoryInterface> GetTPCreatorFactoryTurnMill();
