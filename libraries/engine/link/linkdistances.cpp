#include "engine/link/linkdistances.h"

#include "params/krtpengineex.h"

void RequireFeedDistances(const krLinkParams& links) {
  const auto require = [](double distance, const wchar_t* name) {
    if (!(distance >= 0))
      throw krTpengineEx(0, L"The feed distance " + misc::krstring(name) +
                                L" must not be negative: the tool would move rapidly in material");
  };
  require(links.GetApproachFeedPlaneIncremental(), L"ApproachFeedPlaneIncremental");
  require(links.GetRetractFeedPlaneIncremental(), L"RetractFeedPlaneIncremental");
}
