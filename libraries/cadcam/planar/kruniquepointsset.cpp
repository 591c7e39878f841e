/*
 * Records points under ids, then snaps their coordinates to shared values and tells which merged
 * point each became. Insert only collects; Finalize merges x and y separately, builds the sorted
 * list of distinct points and packs the indices of each id into one flat array. Find snaps its
 * argument in the same way and searches that list, so both must agree on tolerance and order. Find
 * and GetPoints raise before Finalize, Insert after it.
 */
#include "cadcam/planar/kruniquepointsset.h"

#include <algorithm>
#include <bit>
#include <boost/sort/spreadsort/spreadsort.hpp>
#include <numeric>
#include <tuple>

#include "misc/krexception.h"

namespace cadcam {
namespace {

namespace spreadsort = boost::sort::spreadsort;
using Point = krTPoint2d<double>;

[[noreturn]] void Throw(const wchar_t* function, const wchar_t* text) {
  throw misc::krException(0,
                          misc::krstring(L"cadcam::krUniquePointsSet<double>::") + function + L": " + text);
}

// What is sorted by its first number, with the index of its point.
using Key = std::pair<uint64_t, uint32_t>;

// Keys with equal first numbers may come out in any order. Both callers give such keys the same
// result.
void Sort(std::vector<Key>& keys) {
  spreadsort::integer_sort(
      keys.begin(), keys.end(), [](const Key& key, unsigned bits) { return key.first >> bits; },
      [](const Key& a, const Key& b) { return a.first < b.first; });
}

constexpr uint64_t kSign = uint64_t{1} << 63;

// An integer that grows with the number. Both zeros have the same.
uint64_t GetOrder(double value) {
  // Adding 0.0 turns -0.0 into 0.0.
  const auto bits = std::bit_cast<uint64_t>(value + 0.0);
  // Bits of negative numbers grow away from zero, so they are flipped; the others get the top bit
  // to lie above them. Thus -1 gives 0x400FFFFFFFFFFFFF, 0 gives 0x8000000000000000 and 1 gives
  // 0xBFF0000000000000.
  return (bits & kSign) != 0 ? ~bits : bits | kSign;
}
double GetValue(uint64_t order) {
  return std::bit_cast<double>((order & kSign) != 0 ? order ^ kSign : ~order);
}

// The values that others merge into, ascending; ranks receives the position of each point's value in them.
std::vector<double> MergeValues(const std::vector<Point>& points, double Point::* axis, double tolerance,
                                std::vector<uint32_t>& ranks) {
  std::vector<Key> sorted(points.size());
  for (uint32_t i = 0; i < points.size(); ++i) sorted[i] = {GetOrder(points[i].*axis), i};
  Sort(sorted);
  std::vector<double> values;
  ranks.resize(points.size());
  for (const auto& [order, i] : sorted) {
    const double value = GetValue(order);
    // Values are compared with the lowest of the group, not with the one before, so a chain of
    // close values can't stretch a group. With tolerance 0.1, the values 0, 0.08 and 0.15 give the
    // groups 0 and 0.15.
    if (values.empty() || value - values.back() > tolerance) values.push_back(value);
    ranks[i] = static_cast<uint32_t>(values.size() - 1);
  }
  return values;
}

// Must match the order of the cells in MergePoints, or the binary search in Find fails.
bool IsBefore(const Point& a, const Point& b) {
  return std::tie(a.y, a.x) < std::tie(b.y, b.x);
}

}  // namespace

void krUniquePointsSet::Insert(const Point& p, size_t id) {
  if (isFinalized_) Throw(L"Insert", L"The set is already finalized and you can't add any more points.");
  // Only a direct repeat is shared; the entry is still added, so that a second id gets the point
  // too.
  if (points_.empty() || points_.back() != p) points_.push_back(p);
  entries_.push_back({id, static_cast<uint32_t>(points_.size() - 1)});
}

void krUniquePointsSet::Finalize() {
  if (!points_.empty()) CollectPointsById(MergePoints());
  isFinalized_ = true;
}

// Returns the merged point of each inserted one.
std::vector<uint32_t> krUniquePointsSet::MergePoints() {
  std::vector<uint32_t> columns, rows, merged(points_.size());
  xs_ = MergeValues(points_, &Point::x, tolerance_, columns);
  ys_ = MergeValues(points_, &Point::y, tolerance_, rows);
  std::vector<Key> cells(points_.size());
  // The row fills the upper half, so cells sort by y, then x: row 2, column 5 comes before row 3,
  // column 0.
  for (uint32_t i = 0; i < cells.size(); ++i) cells[i] = {uint64_t{rows[i]} << 32 | columns[i], i};
  Sort(cells);
  for (size_t k = 0; k < cells.size(); ++k) {
    const auto [cell, i] = cells[k];
    if (k == 0 || cell != cells[k - 1].first) uniquePoints_.emplace_back(xs_[columns[i]], ys_[rows[i]]);
    merged[i] = static_cast<uint32_t>(uniquePoints_.size() - 1);
  }
  return merged;
}

// A counting sort by id. Ids 0, 2, 0 give the counts 2, 0, 1, 0 and the sums 2, 2, 3, 3; filling
// each range from its end leaves the starts 0, 2, 2, 3.
void krUniquePointsSet::CollectPointsById(const std::vector<uint32_t>& merged) {
  size_t count = 0;
  for (const Entry& entry : entries_) count = std::max(count, entry.id + 1);
  firstById_.assign(count + 1, 0);
  for (const Entry& entry : entries_) ++firstById_[entry.id];
  std::partial_sum(firstById_.begin(), firstById_.end(), firstById_.begin());
  pointsById_.resize(entries_.size());
  for (const Entry& entry : entries_) pointsById_[--firstById_[entry.id]] = merged[entry.point];
  // Each id keeps its points once, in order.
  auto kept = pointsById_.begin();
  for (size_t id = 0; id < count; ++id) {
    const auto first = pointsById_.begin() + firstById_[id], last = pointsById_.begin() + firstById_[id + 1];
    std::sort(first, last);
    // The start of the next id is still the old one here, as the loop needs it to find the range.
    firstById_[id] = static_cast<uint32_t>(kept - pointsById_.begin());
    kept = std::unique_copy(first, last, kept);
  }
  firstById_[count] = static_cast<uint32_t>(kept - pointsById_.begin());
  pointsById_.erase(kept, pointsById_.end());
}

void krUniquePointsSet::ValidateFinalization() const {
  if (isFinalized_) return;
  Throw(L"ValidateFinalization", L"The set isn't finalized. You can't use find before finalizing");
}

// Groups start at their lowest value, so the last value not above the given one is its group. With
// 0 and 0.15 and tolerance 0.1, 0.08 gives index 0, while 0.12 and -0.01 raise.
size_t krUniquePointsSet::UnifyValue(double value, const std::vector<double>& sortedValues) const {
  const auto next = std::upper_bound(sortedValues.begin(), sortedValues.end(), value);
  if (next == sortedValues.begin() || value - next[-1] > tolerance_) {
    Throw(L"UnifyValue", L"not existing value in unique array");
  }
  return static_cast<size_t>(next - sortedValues.begin()) - 1;
}

size_t krUniquePointsSet::Find(const Point& p) const {
  ValidateFinalization();
  const Point merged(xs_[UnifyValue(p.x, xs_)], ys_[UnifyValue(p.y, ys_)]);
  const auto found = std::lower_bound(uniquePoints_.begin(), uniquePoints_.end(), merged, IsBefore);
  // Both coordinates can exist without their combination: after inserting (0, 0) and (5, 5), the
  // point (0, 5) gets this far and raises.
  if (found == uniquePoints_.end() || *found != merged) {
    Throw(L"Find", L"a point near the provided point doesn't appear in the set.");
  }
  return static_cast<size_t>(found - uniquePoints_.begin());
}

std::span<const uint32_t> krUniquePointsSet::GetPoints(size_t id) const {
  ValidateFinalization();
  // The extra last entry of firstById_ ends the range of the largest id. An unused id below that
  // has an empty range.
  return std::span(pointsById_).subspan(firstById_[id], firstById_[id + 1] - firstById_[id]);
}

}  // namespace cadcam
