// The multiblade strategy: finishes blades and clears the channels between them, in five axes.
#pragma once

#include "engine/cuts/tpcreator.h"

class TPCreatorFactoryMultiblade : public TPCreatorFactoryInterface {
 public:
  bool IsApplicable(const kr5axParams& params) const override;
  std::unique_ptr<TPCreatorBase> Create(const krTPCreatorArguments& arguments) const override;
  void RequireGeometry(const kr5axParams& params, const kr5axGeoSet& geometry) const override;
};

KR_EXPORT misc::krAutoPointer<TPCreatorFactoryInterface> GetTPCreatorFactoryMultiblade();
