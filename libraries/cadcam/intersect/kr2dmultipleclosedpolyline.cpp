/*
 * Keeps closed polylines next to the numbers that tell how deep each is nested, and sorts loose
 * polylines into such sets. The constructor refuses numbers that don't fit, and the accessors
 * check an index before they use it on either vector. Splitting takes its groups from
 * kr2dContourUtils, orients them and passes them through that same constructor.
 */
#include "cadcam/intersect/kr2dmultipleclosedpolyline.h"

#include <algorithm>

#include "cadcam/intersect/krcontourinclusion.h"

namespace cadcam {
namespace {

[[noreturn]] void Throw(const wchar_t* function, const wchar_t* text) {
  throw misc::krException(
      0, misc::krstring(L"cadcam::kr2dMultipleClosedPolyLine<double>::") + function + L": " + text);
}

}  // namespace

kr2dMultipleClosedPolyLine<double>::kr2dMultipleClosedPolyLine(std::vector<PolyLine> contours,
                                                               std::vector<size_t> inclusionNumbers)
    : contours_(std::move(contours)), inclusionNumbers_(std::move(inclusionNumbers)) {
  // The checks read the members, as the parameters have been moved from by now.
  const auto fail = [](const wchar_t* text) { Throw(L"kr2dMultipleClosedPolyLine", text); };
  if (contours_.size() != inclusionNumbers_.size()) {
    fail(L"Contour vector and inclusion number vector must have the same size.");
  }
  const auto count = std::count(inclusionNumbers_.begin(), inclusionNumbers_.end(), 0);
  if (count > 1) fail(L"Only one outer contour is allowed.");
  // Two empty vectors end up here as well; a set without polylines comes from the default
  // constructor.
  if (count == 0) fail(L"There must be one outer contour.");
}

auto kr2dMultipleClosedPolyLine<double>::GetContour(size_t index) const -> const PolyLine& {
  if (index >= contours_.size()) Throw(L"GetContour", L"Contour index is out of range.");
  return contours_[index];
}

size_t kr2dMultipleClosedPolyLine<double>::GetInclusionNumber(size_t index) const {
  if (contours_.empty()) Throw(L"GetInclusionNumber", L"No contours to calculate inclusion number.");
  if (index >= contours_.size()) Throw(L"GetInclusionNumber", L"Contour index is out of range.");
  return inclusionNumbers_[index];
}

bool kr2dMultipleClosedPolyLine<double>::IsHole(size_t index) const {
  if (index >= contours_.size()) Throw(L"IsHole", L"Contour index is out of range.");
  return inclusionNumbers_[index] % 2 == 1;
}

void kr2dMultipleClosedPolyLine<double>::UpdateInclusionNumbers() {
  // Without validation, so polylines that cross themselves or each other aren't reported here.
  inclusionNumbers_ = kr2dContourUtils::CalculateInclusionNumbers(contours_, false);
}

namespace kr2dMultipleClosedPolyLineUtils {

Sets SplitIntoGroups(std::vector<kr2dPolyLine<double>> contours, size_t period, bool validate) {
  Sets result;
  for (kr2dContourUtils::krInclusionGroup& group :
       kr2dContourUtils::CreateInclusionGroups(std::move(contours), period, validate)) {
    // Has to come before the moves below, which empty the group.
    kr2dContourUtils::OrientByInclusion(group.polylines, true, group.inclusionNumbers);
    // Each group has exactly one 0, that of its root, as the constructor demands.
    result.emplace_back(std::move(group.polylines), std::move(group.inclusionNumbers));
  }
  return result;
}

void SplitAllIntoGroups(Sets& sets, size_t period) {
  // Going on would still regroup and orient the sets anew, since period 0 only means that nesting
  // isn't cut.
  if (period == 0) return;
  Sets result;
  for (auto& set : sets) {
    // The move selects the overload that hands the polylines over without copying. Their old
    // numbers are dropped and computed again for the new groups.
    for (auto& group : SplitIntoGroups(std::move(set).GetContours(), period, false)) {
      result.push_back(std::move(group));
    }
  }
  sets = std::move(result);
}

std::vector<kr2dPolyLine<double>> CollectContours(const Sets& sets) {
  std::vector<kr2dPolyLine<double>> result;
  for (const auto& set : sets) {
    result.insert(result.end(), set.GetContours().begin(), set.GetContours().end());
  }
  return result;
}

}  // namespace kr2dMultipleClosedPolyLineUtils
}  // namespace cadcam
