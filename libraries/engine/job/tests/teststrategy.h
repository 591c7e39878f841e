// A strategy that tests bring along: it applies to one calculation method and runs a function.
#pragma once

#include <functional>

#include "engine/job/krtpcreatorarguments.h"
#include "engine/job/tpcreatorfactoryinterface.h"
#include "params/kr5axparams.h"
#include "params/krtpcalcmethodsparams.h"

// RequireGeometry isn't overridden, so validation accepts whatever geometry it gets, even none.
class TestStrategy : public TPCreatorFactoryInterface {
 public:
  using Method = krTpCalcMethodsParams::Method;
  using Run = std::function<void(const krTPCreatorArguments& arguments)>;

  TestStrategy(Method method, Run run) : method_(method), run_(std::move(run)) {}

  bool IsApplicable(const kr5axParams& params) const override {
    return params.GetTpCalculationMethodsParams().GetMethod() == method_;
  }
  std::unique_ptr<TPCreatorBase> Create(const krTPCreatorArguments& arguments) const override {
    return std::make_unique<Creator>(arguments, run_);
  }

 private:
  // Holds copies of the arguments and the function, so it depends neither on the factory nor on
  // the struct it was given. The references and the toolpath pointer in the copy still lead to the
  // caller's objects, which is how the function fills the real toolpath.
  struct Creator : TPCreatorBase {
    Creator(const krTPCreatorArguments& given, const Run& function) : arguments(given), run(function) {}
    void CreateToolPath() override { run(arguments); }
    krTPCreatorArguments arguments;
    Run run;
  };

  Method method_;
  Run run_;
};
