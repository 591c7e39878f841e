// The entry to the toolpath engine.
#pragma once

#include <vector>

#include "cadcam/toolpath/krtoolpath.h"
#include "engine/job/krtpcreatorarguments.h"
#include "engine/job/tpcreatorfactoryinterface.h"

struct KR_EXPORT krtpengineIf {
  using Factories = std::vector<misc::krAutoPointer<TPCreatorFactoryInterface>>;

  // Runs the first strategy that applies to the parameters and returns its toolpath, which is in their units.
  // Raises krTpengineEx when there is none. Floating-point errors trap only if the host's settings say so and
  // keepFloatingPointTraps is true.
  static cadcam::krToolPath Calculate(krTPCreatorArguments arguments, const Factories& factories,
                                      bool keepFloatingPointTraps);
  // Raises what a calculation would meet at its start: parameters with which nothing can be calculated
  // (kr5axParamsEx), no strategy, or no part for it.
  static void Validate(const kr5axParams& params, const kr5axGeoSet& geometry, const Factories& factories);
  // All of that, without raising.
  static std::vector<misc::krException> BatchValidation(const kr5axParams& params,
                                                        const kr5axGeoSet& geometry,
                                                        const Factories& factories);
};
