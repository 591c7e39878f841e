/*
 * Checks the distances that links go by and raises at the first that is negative. Both feed planes
 * are checked for each job, the others only where the first entry, the last exit or the clearance
 * uses them.
 */
#include "engine/link/linkdistances.h"

#include "params/krfirstentry.h"
#include "params/krlastexit.h"
#include "params/krtpengineex.h"

void RequireLinkDistances(const krLinkParams& links, krLinkParams::ClearanceType clearance) {
  const auto require = [](double distance, const wchar_t* name) {
    // Negated so that NaN, for which every comparison is false, raises too. Zero passes.
    if (!(distance >= 0))
      throw krTpengineEx(0, L"The distance " + misc::krstring(name) +
                                L" must not be negative: the tool would move rapidly in material");
  };
  require(links.GetApproachFeedPlaneIncremental(), L"ApproachFeedPlaneIncremental");
  require(links.GetRetractFeedPlaneIncremental(), L"RetractFeedPlaneIncremental");
  // Of the others only those that this job uses.
  if (links.GetFirstEntry().GetType() == krFirstEntry::Type::UseRapidDistance ||
      links.GetLastExit().GetType() == krLastExit::Type::UseRapidDistance)
    require(links.GetRetractPlaneIncremental(), L"RetractPlaneIncremental");
  if (clearance == krLinkParams::ClearanceType::ClearancePlane)
    require(links.GetClearancePlaneIncrementalHeight(), L"ClearancePlaneIncrementalHeight");
  else
    require(links.GetClearanceRadiusIncrement(), L"ClearanceRadiusIncrement");
}
