/*
 * Keeps layer cuts ordered by offset, each with the step from its predecessor and the sum of steps
 * up to it. Measure fills these steps from the cuts' polylines, or Append takes them ready-made,
 * and SetDistances must follow each change, because the lookups read only the sums. The lookups
 * interpolate between two neighbouring records, while GetParameterBeyond works on the steps
 * themselves, and Refine puts in more records through Add.
 */
#include "toolpathstrategies/multiblade/blend/krstepovertable.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/kr3ddistcalcpolylineopt.h"

namespace RotConfSpace {

namespace {

// On the line through two points; where it stands upright the second one.
double Interpolate(double x0, double y0, double x1, double y1, double x) {
  return x1 > x0 ? y0 + (x - x0) / (x1 - x0) * (y1 - y0) : y1;
}

}  // namespace

// Where the next cut lies farthest from the one before.
krStepoverTable::Ways krStepoverTable::Measure(const Cut& before, const Cut& next) {
  const cadcam::kr3dDistCalcPolyLineOpt centers(before.centers), contacts(before.contacts);
  const cadcam::kr3dDistCalcPolyLineOpt nextContacts(next.contacts), nextFeet(next.feet);
  Ways widest;
  for (const auto& center : next.centers.GetPoints()) {
    const auto nearest = nextContacts.Calculate(center);
    const auto& contact = nearest.closest;
    // Contacts nearer to the feet than half the way from centre to contact don't count. If this
    // leaves none, the step stays zero.
    if (!next.feet.GetPoints().empty() && nextFeet.Calculate(contact).distance < nearest.distance / 2)
      continue;
    const Ways ways = {centers.Calculate(center).distance, contacts.Calculate(contact).distance};
    if (ways.GetDistance() > widest.GetDistance()) widest = ways;
  }
  return widest;
}

void krStepoverTable::Add(double offset, const Cut& cut) {
  if (cut.centers.GetPoints().empty() || cut.contacts.GetPoints().empty()) return;
  const auto [record, isNew] = records_.try_emplace(offset, Record{cut});
  if (!isNew) return;
  const auto next = std::next(record);
  // The following step was measured from the former neighbour, so it is measured anew from the cut
  // put in between.
  if (next != records_.end()) next->second.step = Measure(cut, next->second.cut);
  if (record != records_.begin()) record->second.step = Measure(std::prev(record)->second.cut, cut);
  SetDistances();
}

void krStepoverTable::Append(double offset, const Ways& step, const Cut& cut) {
  records_[offset] = {cut, step};
  SetDistances();
}

void krStepoverTable::SetDistances() {
  double distance = 0;
  // The first record's own step counts too; it is zero unless Append gave one.
  for (auto& [offset, record] : records_) record.distance = distance += record.step.GetDistance();
}

double krStepoverTable::GetDistanceAtParameter(double offset) const {
  if (records_.empty()) return 0;
  auto record = records_.lower_bound(offset);
  // Beyond the last record its line is prolonged: with distances 2 and 6 at offsets 1 and 3,
  // offset 4 gives 2 + 3 / 2 * 4 = 8.
  if (record == records_.end()) --record;
  if (record == records_.begin()) return record->second.distance;
  const auto before = std::prev(record);
  return Interpolate(before->first, before->second.distance, record->first, record->second.distance, offset);
}

double krStepoverTable::GetParameterAtDistance(double distance) const {
  if (records_.empty()) return 0;
  auto record = std::ranges::find_if(records_, [&](const auto& r) { return r.second.distance >= distance; });
  if (record == records_.end()) --record;
  if (record == records_.begin()) return record->first;
  const auto before = std::prev(record);
  return Interpolate(before->second.distance, before->first, record->second.distance, record->first,
                     distance);
}

double krStepoverTable::GetParameterBeyond(double offset, double distance) const {
  if (records_.size() < 2) return offset;
  auto record = records_.upper_bound(offset);
  if (record == records_.end()) --record;
  if (record == records_.begin()) ++record;
  // Centres and contacts are summed separately, and the mean is taken only of the sums: steps of
  // (4, 1) and (1, 4) are 2 each, but 5 together.
  for (Ways way;; ++record) {
    const double width = record->first - std::prev(record)->first;
    const Ways growth = {record->second.step.centers / width, record->second.step.contacts / width};
    const auto getWay = [&](double farther) {
      return Ways{way.centers + growth.centers * farther, way.contacts + growth.contacts * farther};
    };
    const Ways end = getWay(record->first - offset);
    if (end.GetDistance() >= distance || std::next(record) == records_.end()) {
      // Both ways multiplied are the distance's square.
      const double a = growth.centers * growth.contacts;
      const double b = way.centers * growth.contacts + way.contacts * growth.centers;
      const double c = distance * distance - way.centers * way.contacts;
      // The positive root of a * x * x + b * x = c, in a form that also holds for a = 0. From way
      // zero with growths 2 and 0.5, distance 3 gives a = 1, b = 0, c = 9 and x = 18 / 6 = 3.
      return offset + 2 * c / (b + std::sqrt(b * b + 4 * a * c));
    }
    way = end;
    offset = record->first;
  }
}

// The record must not be the first. With only two records there is no slope to compare with, so
// the result is false.
bool krStepoverTable::IsEven(Records::const_iterator record) const {
  const auto getSlope = [](Records::const_iterator r) {
    return r->second.step.GetDistance() / (r->first - std::prev(r)->first);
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
    const bool isMeasured = !std::prev(record)->second.cut.centers.GetPoints().empty();
    if (isMeasured && record->second.step.GetDistance() > distance && record->first - before >= gap &&
        !IsEven(record)) {
      Add(middle, getCut(middle));
      // Add refuses an empty cut; then the loop must go on, or it would ask for the same middle
      // forever. Map iterators stay valid when a record is put in.
      if (std::prev(record)->first == middle) {
        --record;  // both halves are looked at again
        continue;
      }
    }
    ++record;
  }
}

}  // namespace RotConfSpace
