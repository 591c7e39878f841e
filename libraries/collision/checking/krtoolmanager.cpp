/*
 * Builds collision tools on request and keeps them in lists, the latest used in front, so that a
 * repeated request costs a search instead of a build. SetTool has to come first, and
 * InitOffsetLadder after it, since a new tool drops the ladder. GetCollTool takes the offsets as
 * they are, while GetCollToolForOffset may round them up to a step of the ladder, so that many
 * close offsets share one tool. Both end in FindOrBuild, which calls Build only when no entry
 * matches.
 */
#include "collision/checking/krtoolmanager.h"

#include <algorithm>
#include <cmath>

#include "collision/checking/krcollcontrolexception.h"
#include "collision/checking/krcolltoolbuilder.h"

namespace cc {

namespace {

constexpr double kClearanceStep = 0.0001;  // degrees
// Callers that follow a cut ask for a new offset at every step and seldom come back.
constexpr size_t kMostTools = 256;

// Not transitive, so several entries may match one request; the search then takes the one used
// last.
bool IsSame(double a, double b) {
  return std::abs(a - b) <= kSlack;
}

}  // namespace

bool krToolManager::Request::operator==(const Request& other) const {
  return IsSame(offsets.innerOffset, other.offsets.innerOffset) &&
         IsSame(offsets.xyOffset, other.offsets.xyOffset) && IsSame(offsets.zOffset, other.offsets.zOffset) &&
         clearance == other.clearance && parts == other.parts;
}

void krToolManager::SetTool(const ToolPointer& tool, const krCollOpPartsParams& parts,
                            measures::krUnitsFactory::Units units, bool hasConeExtensions) {
  tool_ = tool;
  parts_ = toolParts_ = parts;
  units_ = units;
  hasConeExtensions_ = hasConeExtensions;
  // Requests hold neither the tool nor its units, so tools kept from before would wrongly match
  // new requests.
  tools_.clear();
  ladder_ = {};
}

krCollToolPointer krToolManager::GetCollTool(const krCollOpToolParams& offsets) {
  return FindOrBuild(tools_, {offsets, 0, parts_});
}

krCollToolPointer krToolManager::GetCollToolForOffset(const krCollOpToolParams& offsets, double clearance) {
  // Written as a negation so that NaN is refused, too.
  if (!(clearance >= -kSlack)) throw misc::krException(0, L"A tool can't tilt by a negative angle");
  // Rounded up, so the tool never tilts by less than asked: 2.00005 degrees become 20001 steps.
  // Whole numbers also compare exactly in requests.
  const auto steps = clearance <= kSlack ? 0 : static_cast<int64_t>(std::ceil(clearance / kClearanceStep));
  if (ladder_.ratio == 0 || steps > 0) return FindOrBuild(tools_, {offsets, steps, parts_});

  // The inverse of base + range * ratio^step. A ladder from base 0 with 1 first, 8 last and 4
  // steps has the ratio 2 and the offsets 1, 2, 4, 8; 3 lies at place 1.58 and gets step 2, the
  // offset 4.
  const auto getPlace = [&](double beyond) {
    return std::log(beyond / ladder_.range) / std::log(ladder_.ratio);
  };
  const double beyond = offsets.GetOffsetValue() - ladder_.base;
  // The logarithm needs a positive argument, hence step 0 near or below the base. The slack keeps
  // rounding errors from lifting an offset that lies on a step to the next one.
  const double step = beyond > kSlack ? std::max(0.0, std::ceil(getPlace(beyond) - kSlack)) : 0;
  const double lastStep = std::round(getPlace(ladder_.last - ladder_.base));
  // Beyond the ladder, or with NaN, the tool is built for the exact offsets.
  if (!(step <= lastStep)) return FindOrBuild(tools_, {offsets, 0, parts_});
  const double offset =
      step == lastStep ? ladder_.last : ladder_.base + ladder_.range * std::pow(ladder_.ratio, step);
  // Many ladders are never climbed: they grow no higher than they are asked for.
  const auto i = static_cast<size_t>(step);
  if (i >= ladder_.steps.size()) ladder_.steps.resize(i + 1);
  return FindOrBuild(ladder_.steps[i], {{0, offset, offset}, 0, parts_});
}

void krToolManager::InitOffsetLadder(double base, double first, double last, size_t steps) {
  // With one step the exponent below would divide by zero.
  if (!(base < first && first < last && steps > 1)) {
    throw misc::krException(0, L"An offset ladder must rise from its base in two steps at least");
  }
  const double ratio = std::pow((last - base) / (first - base), 1 / (static_cast<double>(steps) - 1));
  ladder_ = {base, first - base, ratio, last, {}};
}

krCollToolPointer krToolManager::FindOrBuild(std::list<Entry>& tools, const Request& request) {
  if (!tool_) throw krcollControlException(6501);
  const auto found =
      std::find_if(tools.begin(), tools.end(), [&](const Entry& entry) { return entry.request == request; });
  if (found != tools.end()) {
    tools.splice(tools.begin(), tools, found);
  } else {
    // Build runs before the list changes, so an exception leaves the list as it was.
    tools.push_front({request, Build(request)});
    if (tools.size() > kMostTools) tools.pop_back();
  }
  return tools.front().tool;
}

krCollToolPointer krToolManager::Build(const Request& request) const {
  const auto& [inner, xy, z] = request.offsets;
  const krCollOpPartsParams& parts = request.parts;
  // The init captures are needed because C++17 lambdas can't capture structured bindings by
  // reference.
  const auto makeGroup = [&, inner = inner, xy = xy, z = z](
                             bool isActive, const krCollOpPartsParams::Offsets& further, double tolerance) {
    return krCollToolPartsSettings::Group{
        krTolerance(units_, tolerance),
        {xy + further.lower - inner, xy + further.upper - inner, z + further.lower + further.axial - inner},
        isActive};
  };
  // A part with an offset of its own needn't be more exact than half of that.
  const auto getTolerance = [&](const krCollOpPartsParams::Offsets& own) {
    // Magnitudes are compared, but the sign stays: with a tolerance of 0.01, an upper offset of
    // 0.1 gives 0.05.
    return std::abs(own.upper / 2) > std::abs(tolerance_) ? own.upper / 2 : tolerance_;
  };
  const double holderTolerance = getTolerance(toolParts_.holderOffsets);
  const krCollToolPartsSettings settings{
      makeGroup(parts.checkHolder, parts.holderOffsets, holderTolerance),
      makeGroup(parts.checkArbor, parts.arborOffsets, getTolerance(toolParts_.arborOffsets)),
      makeGroup(parts.checkCuttingPart, {}, tolerance_),
      makeGroup(parts.checkShoulder, parts.shoulderOffsets, tolerance_),
      makeGroup(parts.checkExtender && parts.extenderLength > 0, {}, holderTolerance),
      parts.extenderLength,
      parts.checkTip};
  // The angle asked for comes on top of the clearance the tool was set with.
  const krCollToolOptions options{
      hasRoughOffsets_,       toolParts_.clearance + static_cast<double>(request.clearance) * kClearanceStep,
      hasConeExtensions_,     toolParts_.clipShift,
      toolParts_.clipMinimum, toolParts_.clipMaximum};
  try {
    return misc::MakeAutoPointer<krCollTool>(BuildCollTool(*tool_, settings, options));
  } catch (const misc::krException&) {
    throw;
  } catch (...) {
    throw misc::krException(0, L"Unknown exception in krToolManager");
  }
}

}  // namespace cc
