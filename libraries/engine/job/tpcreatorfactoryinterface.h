// How a strategy is plugged in: its factory says which jobs it calculates and makes a creator for each of
// them.
#pragma once

#include <memory>

#include "platform/os/krexport.h"

class kr5axParams;
struct kr5axGeoSet;
struct krTPCreatorArguments;

class KR_EXPORT TPCreatorBase {
 public:
  virtual ~TPCreatorBase();
  // Fills the toolpath of the arguments that the creator was made with.
  virtual void CreateToolPath() = 0;
};

class KR_EXPORT TPCreatorFactoryInterface {
 public:
  virtual ~TPCreatorFactoryInterface();
  virtual bool IsApplicable(const kr5axParams& params) const = 0;
  virtual std::unique_ptr<TPCreatorBase> Create(const krTPCreatorArguments& arguments) const = 0;
  // Raises what a calculation would raise for missing geometry or unfit settings, as far as that takes no
  // time.
  virtual void RequireGeometry(const kr5axParams& params, const kr5axGeoSet& geometry) const;
};
