/*
 * Keeps cuts of layers sorted by offset, each with its distance from the cut before and the sum of
 * these from the first one. Add measures a new cut against its neighbours and sums up again. The
 * two lookups find the first record that reaches the wanted value and interpolate from the one
 * before it. Refine calls Add for layers in between where a step is too wide and the growth
 * uneven.
 */
#include "toolpathstrategies/multiblade/krstepovertable.h"

#include <algorithm>
#include <cmath>

#include "cadcam/contours/kr3ddistcalcpolylineopt.h"

namespace RotConfSpace {

namespace {

// As far as most of the curve lies from the other one.
double GetWidth(const cadcam::kr3dPolyLine<double>& a, const cadcam::kr3dPolyLine<double>& b) {
  const cadcam::kr3dDistCalcPolyLineOpt nearest(a);
  std::vector<double> distances;
  for (const auto& point : b.GetPoints()) distances.push_back(nearest.Calculate(point).distance);
  // Nine tenths of the points lie no further away than this, so a few stray ones don't count: of
  // 20 distances it takes the second largest. There must be at least one point, which Add makes
  // sure of.
  const auto wide = distances.begin() + distances.size() * 9 / 10;
  std::ranges::nth_element(distances, wide);
  return *wide;
}

// On the line through two points; where it stands upright the second one.
double Interpolate(double x0, double y0, double x1, double y1, double x) {
  return x1 > x0 ? y0 + (x - x0) / (x1 - x0) * (y1 - y0) : y1;
}

}  // namespace

double krStepoverTable::GetDistance(const Record& a, const Record& b) {
  // Widths of 4 between the centres and 1 between the contacts give 2.
  return std::sqrt(GetWidth(a.cut.centers, b.cut.centers) * GetWidth(a.cut.contacts, b.cut.contacts));
}

void krStepoverTable::Add(double offset, const Cut& cut) {
  if (cut.centers.GetPoints().empty() || cut.contacts.GetPoints().empty()) return;
  const auto [record, isNew] = records_.try_emplace(offset, Record{cut});
  if (!isNew) return;
  const auto next = std::next(record);
  // A new record splits the step of the one after it, so that step is measured again as well. The
  // first record keeps the step 0.
  if (next != records_.end()) next->second.step = GetDistance(record->second, next->second);
  if (record != records_.begin())
    record->second.step = GetDistance(std::prev(record)->second, record->second);
  double distance = 0;
  for (auto& [key, value] : records_) value.distance = distance += value.step;
}

double krStepoverTable::GetDistanceAtParameter(double offset) const {
  if (records_.empty()) return 0;
  auto record = records_.lower_bound(offset);
  // Beyond the last offset the line through the last two records is continued. A single record
  // gives its own value.
  if (record == records_.end()) --record;
  if (record == records_.begin()) return record->second.distance;
  const auto before = std::prev(record);
  return Interpolate(before->first, before->second.distance, record->first, record->second.distance, offset);
}

double krStepoverTable::GetParameterAtDistance(double distance) const {
  if (records_.empty()) return 0;
  // The map is sorted by offset, but distances never fall along it, so the first hit is the right
  // one.
  auto record = std::ranges::find_if(records_, [&](const auto& r) { return r.second.distance >= distance; });
  if (record == records_.end()) --record;
  if (record == records_.begin()) return record->first;
  const auto before = std::prev(record);
  return Interpolate(before->second.distance, before->first, record->second.distance, record->first,
                     distance);
}

// Compares the growth of distance per offset with that of the neighbouring steps, within 5
// percent: 1.04 beside 1 is even, 1.06 is not. The record mustn't be the first, which has no step.
// A lone step has nothing to compare with and counts as uneven.
bool krStepoverTable::IsEven(Records::const_iterator record) const {
  const auto getSlope = [](Records::const_iterator r) {
    return r->second.step / (r->first - std::prev(r)->first);
  };
  const auto isLike = [&](Records::const_iterator other) {
    return std::abs(getSlope(other) - getSlope(record)) < 0.05 * getSlope(record);
  };
  const bool hasBefore = std::prev(record) != records_.begin(), hasNext = std::next(record) != records_.end();
  return (hasBefore || hasNext) && (!hasBefore || isLike(std::prev(record))) &&
         (!hasNext || isLike(std::next(record)));
}

void krStepoverTable::Refine(double distance, double gap, const GetCut& getCut) {
  if (records_.empty()) return;
  for (auto record = std::next(records_.begin()); record != records_.end();) {
    const double before = std::prev(record)->first;
    const double middle = (before + record->first) / 2;
    if (record->second.step > distance && record->first - before >= gap && !IsEven(record)) {
      Add(middle, getCut(middle));
      // Add ignores a cut without points. Then there is no record at the middle, and going on to
      // the next one prevents an endless loop.
      if (std::prev(record)->first == middle) {
        --record;  // both halves are looked at again
        continue;
      }
    }
    ++record;
  }
}

}  // namespace RotConfSpace
