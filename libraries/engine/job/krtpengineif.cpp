/*
 * Runs a toolpath calculation with the first factory that accepts the parameters, and checks
 * parameters and geometry on request. Calculate looks up the strategy but doesn't call the checks
 * of tolerance, feeds and geometry, so a host that wants them calls Validate or BatchValidation
 * first. Those two run the same three checks in the same order: Validate ends at the first
 * failure, while BatchValidation gathers an exception from each check that fails.
 */
#include "engine/job/krtpengineif.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <string_view>

#include "misc/krupdatehandlermanager.h"
#include "misc/threads/krfloatingpointstate.h"
#include "params/kr5axparams.h"
#include "params/krparamstable.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/krtpengineex.h"

namespace {

// Takes the wording from the enum texts of the parameter table, so that a message names the method
// as the table does.
misc::krstring GetMethodText(const kr5axParams& params) {
  const krTpCalcMethodsParams& methods = params.GetTpCalculationMethodsParams();
  const auto& values = methods.GetTable().values;
  const auto row = std::find_if(values.begin(), values.end(),
                                [](const auto& value) { return std::string_view(value.key) == "Method"; });
  KR_ASSERT(row != values.end());
  return row->GetEnumText(static_cast<int>(methods.GetMethod()));
}

const TPCreatorFactoryInterface& FindFactory(const krtpengineIf::Factories& factories,
                                             const kr5axParams& params) {
  // The order of the list decides when several factories apply.
  for (const auto& factory : factories)
    if (factory->IsApplicable(params)) return *factory;
  throw krTpengineEx(0,
                     L"There is no strategy for the calculation method \"" + GetMethodText(params) + L"\"");
}

void RequireTolerance(const kr5axParams& params) {
  const double tolerance = params.GetCutTolerance();
  // Written as a negation because comparisons with NaN are false: NaN fails "> 0" and is refused
  // like 0. Infinity passes that half and is caught by isfinite.
  if (!(tolerance > 0 && std::isfinite(tolerance)))
    throw kr5axParamsEx(0, L"The cut tolerance must be a positive number");
}

void RequireFeeds(const kr5axParams& params) {
  const std::pair<double, const wchar_t*> feeds[] = {{params.GetFeedRate(), L"FeedRate"},
                                                     {params.GetPlungeFeedRate(), L"PlungeFeedRate"},
                                                     {params.GetRetractFeedRate(), L"RetractFeedRate"},
                                                     {params.GetRapidFeedrate(), L"RapidFeedrate"}};
  for (const auto& [feed, name] : feeds) {
    // 0 and negative feeds pass. The first feed that isn't finite ends the check, so two bad feeds
    // give one exception.
    if (!std::isfinite(feed))
      throw kr5axParamsEx(0, L"The feed " + misc::krstring(name) + L" must be finite");
  }
}

}  // namespace

cadcam::krToolPath krtpengineIf::Calculate(krTPCreatorArguments arguments, const Factories& factories,
                                           bool keepFloatingPointTraps) {
  const TPCreatorFactoryInterface& factory = FindFactory(factories, arguments.params);
  std::optional<misc::krFloatingPointState> hostState;
  if (!keepFloatingPointTraps) {
    // Saved before the reset, since this is the state that comes back when hostState is destroyed,
    // also if the strategy raises.
    hostState.emplace();
    misc::ResetFloatingPoint();
  }
  cadcam::krToolPath toolPath(arguments.params.GetUnits());
  // A pointer to a local will do: the creator is a temporary that is gone before toolPath is
  // returned.
  arguments.toolPath = &toolPath;
  const misc::krAutoPointer<interact::krUpdateHandlerInterface> handler(
      &arguments.updateHandler, [](interact::krUpdateHandlerInterface*) {});  // it stays the host's
  // Both fields must be set before Create, as a creator may keep a copy of the arguments, which
  // later changes wouldn't reach.
  arguments.updateHandlerManager = misc::MakeAutoPointer<interact::krUpdateHandlerManager>(
      misc::MakeAutoPointer<interact::krUpdateHandlerOperationTree>(handler));
  factory.Create(arguments)->CreateToolPath();
  return toolPath;
}

void krtpengineIf::Validate(const kr5axParams& params, const kr5axGeoSet& geometry,
                            const Factories& factories) {
  RequireTolerance(params);
  RequireFeeds(params);
  FindFactory(factories, params).RequireGeometry(params, geometry);
}

std::vector<misc::krException> krtpengineIf::BatchValidation(const kr5axParams& params,
                                                             const kr5axGeoSet& geometry,
                                                             const Factories& factories) {
  std::vector<misc::krException> problems;
  const auto collect = [&](const auto& check) {
    try {
      check();
    } catch (const misc::krException& problem) {
      // The list holds plain krException objects, so a derived class such as kr5axParamsEx isn't
      // kept, only its base part.
      problems.push_back(problem);
    }
  };
  // Separate calls, so that a bad tolerance doesn't hide a bad feed or a missing strategy.
  collect([&] { RequireTolerance(params); });
  collect([&] { RequireFeeds(params); });
  collect([&] { FindFactory(factories, params).RequireGeometry(params, geometry); });
  return problems;
}
