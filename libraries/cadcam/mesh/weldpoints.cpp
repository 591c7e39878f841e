/*
 * Makes nearby points one, within one list or across several sorted lists, and records for each
 * given point its place in the result. Within a list, equal points are first reduced to one index
 * each; these are sorted with a tolerance, and one pass joins each to the last point kept if it is
 * near enough. Merging takes the least points off a heap of lists, where the number of places
 * recorded for a list is also its read position.
 */
#include "cadcam/mesh/weldpoints.h"

#include "cadcam/mesh/findequalpoints.h"
#include "misc/threads/krparallelfor.h"
#include "misc/threads/krparallelsort.h"
#include "platform/os/largepages.h"

namespace cadcam {

namespace {

// Sorts point indices so that every pair compares as IsLessWithTolerance says, but for chains of points:
// those have an order here too. The points are sorted by x and cut into clusters where a gap exceeds the
// tolerance; each cluster is sorted by y and cut in the same way, and then by z.
template <class T>
class ClusterSort {
 public:
  ClusterSort(const std::vector<krTPoint3d<T>>& points, T tolerance)
      : points_(points), tolerance_(tolerance) {}

  void Sort(std::vector<uint32_t>& indices) {
    os::ReserveLarge(entries_, indices.size());
    entries_.resize(indices.size());
    for (size_t i = 0; i < indices.size(); ++i) entries_[i].index = indices[i];
    clusters_ = {{0, indices.size()}};
    // Sorting by the next axis moves points only inside their cluster. With tolerance 1, (0, 5),
    // (0.5, 2) and (3, 0) are first cut between 0.5 and 3 by x; then y puts the second before the
    // first, so the indices end up as 1, 0, 2.
    for (int axis = 0; axis < 3; ++axis) {
      ForEachCluster([&](const Cluster& cluster) { SortByAxis(cluster, axis); });
      CutAtGaps();
    }
    ForEachCluster([&](const Cluster& cluster) { SortExactly(cluster); });
    for (size_t i = 0; i < indices.size(); ++i) indices[i] = entries_[i].index;
  }

 private:
  struct Entry {
    T key;
    uint32_t index;
  };
  struct Cluster {
    size_t begin, end;
  };

  // Large clusters are sorted by all threads, one after the other, the small ones side by side.
  template <class Function>
  void ForEachCluster(const Function& function) {
    // Clusters may change places here, since each has its own range of entries; the small ones can
    // therefore run side by side without a lock.
    const auto small = std::partition(clusters_.begin(), clusters_.end(), IsLarge);
    std::for_each(clusters_.begin(), small, function);
    misc::krParallelFor({}, 0, static_cast<int32_t>(clusters_.end() - small),
                        [&](int32_t i) { function(small[i]); });
  }
  static bool IsLarge(const Cluster& cluster) { return cluster.end - cluster.begin > 100'000; }

  void SortByAxis(const Cluster& cluster, int axis) {
    const auto begin = entries_.begin() + cluster.begin, end = entries_.begin() + cluster.end;
    for (auto entry = begin; entry != end; ++entry) entry->key = points_[entry->index][axis];
    // With equal keys the index decides, so both sorts below give the same order.
    const auto isLess = [](const Entry& a, const Entry& b) {
      return a.key != b.key ? a.key < b.key : a.index < b.index;
    };
    if (IsLarge(cluster)) {
      misc::ParallelSort(std::span(begin, end), isLess);
    } else {
      std::sort(begin, end, isLess);
    }
  }

  // Clusters of one point are done and drop out.
  void CutAtGaps() {
    std::vector<Cluster> clusters;
    for (const auto& [begin, end] : clusters_) {
      // Reads the keys that SortByAxis has just left. Keys 0, 1, 2, 5 with tolerance 1 give the
      // cluster from 0 to 3; the 5 stands alone and is dropped.
      for (size_t first = begin, next = begin + 1; next <= end; ++next) {
        if (next < end && entries_[next].key - entries_[next - 1].key <= tolerance_) continue;
        if (next - first > 1) clusters.push_back({first, next});
        first = next;
      }
    }
    clusters_.swap(clusters);
  }

  void SortExactly(const Cluster& cluster) {
    std::sort(entries_.begin() + cluster.begin, entries_.begin() + cluster.end,
              [&](const Entry& a, const Entry& b) { return points_[a.index] < points_[b.index]; });
  }

  const std::vector<krTPoint3d<T>>& points_;
  const T tolerance_;
  std::vector<Entry> entries_;
  std::vector<Cluster> clusters_;
};

template <class T>
bool AgreeWithin(const krTPoint3d<T>& a, const krTPoint3d<T>& b, T tolerance) {
  return std::abs(a.x - b.x) <= tolerance && std::abs(a.y - b.y) <= tolerance &&
         std::abs(a.z - b.z) <= tolerance;
}

}  // namespace

template <class T>
krWeldedPoints<T> WeldPoints(const std::vector<krTPoint3d<T>>& points, T sortTolerance, T weldTolerance) {
  std::vector<uint32_t> first = FindEqualPoints(points, T(0));
  std::vector<uint32_t> order;
  for (uint32_t i = 0; i < first.size(); ++i) {
    if (first[i] == i) order.push_back(i);
  }
  ClusterSort(points, sortTolerance).Sort(order);

  krWeldedPoints<T> result{{}, std::vector<uint32_t>(points.size())};
  os::ReserveLarge(result.points, order.size());
  for (const uint32_t index : order) {
    // Compares with the first point of the group, not the latest, so chains don't drift: with weld
    // tolerance 1, points at x = 0, 0.8 and 1.6 give two, 0 and 1.6.
    if (result.points.empty() || !AgreeWithin(points[index], result.points.back(), weldTolerance)) {
      result.points.push_back(points[index]);
    }
    result.indices[index] = static_cast<uint32_t>(result.points.size() - 1);
  }
  // Equal points were left out of the sorting and take the place of the one that stands for them.
  for (uint32_t i = 0; i < first.size(); ++i) result.indices[i] = result.indices[first[i]];
  return result;
}

template <class T>
krMergedPoints<T> MergePoints(const std::vector<const std::vector<krTPoint3d<T>>*>& lists, T tolerance) {
  krMergedPoints<T> result;
  result.indices.resize(lists.size());
  const auto next = [&](size_t list) { return (*lists[list])[result.indices[list].size()]; };
  // Turned round, because the standard heap keeps the greatest element in front.
  const auto isLater = [&](size_t a, size_t b) { return IsLessWithTolerance(next(b), next(a), tolerance); };

  // A heap of the lists that still have points, the one with the least point first.
  std::vector<size_t> open, group;
  size_t total = 0;
  const auto advance = [&](size_t list) {
    if (result.indices[list].size() == lists[list]->size()) {
      result.finished.push_back(list);
    } else {
      open.push_back(list);
      std::push_heap(open.begin(), open.end(), isLater);
    }
  };
  for (size_t list = 0; list < lists.size(); ++list) {
    total += lists[list]->size();
    os::ReserveLarge(result.indices[list], lists[list]->size());
    advance(list);
  }
  if (total > kMaxPoints) throw std::length_error("too many points");
  os::ReserveLarge(result.points, total);
  while (!open.empty()) {
    group.clear();
    // A list gives at most one point to a group, as it returns to the heap only after its place is
    // recorded; points of the same list thus never become one.
    do {
      std::pop_heap(open.begin(), open.end(), isLater);
      group.push_back(open.back());
      open.pop_back();
    } while (!open.empty() && !isLater(open.front(), group.front()));
    // Descending, so that the lowest list number stands at the back and gives the coordinates.
    // They are read before any place is recorded, since that moves the list on.
    std::sort(group.begin(), group.end(), std::greater());
    const auto index = static_cast<uint32_t>(result.points.size());
    result.points.push_back(next(group.back()));
    for (const size_t list : group) {
      result.indices[list].push_back(index);
      advance(list);
    }
  }
  return result;
}

template krWeldedPoints<double> WeldPoints(const std::vector<krTPoint3d<double>>&, double, double);
template krWeldedPoints<float> WeldPoints(const std::vector<krTPoint3d<float>>&, float, float);
template krMergedPoints<double> MergePoints(const std::vector<const std::vector<krTPoint3d<double>>*>&,
                                            double);
template krMergedPoints<float> MergePoints(const std::vector<const std::vector<krTPoint3d<float>>*>&, float);

}  // namespace cadcam
