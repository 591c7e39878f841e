/*
 * Puts items into order though some pairs have no known order. A matrix takes the answers of the
 * comparison, and the constructor fills in what follows from them through other items. Run then
 * splits the items again and again: those with a known place among all others divide the rest, and
 * what remains is sorted group by group. Results are appended to sorted_ from first to last, so
 * the order of the recursive calls is the order of the result.
 */
#include "toolpathstrategies/multiblade/roughing/krpartiallyunknownsorter.h"

#include <algorithm>

namespace RotConfSpace {
namespace {

using Items = std::vector<size_t>;

class Sorter {
 public:
  Sorter(size_t count, const krPartiallyUnknownSorter::Compare& compare)
      : orders_(count, std::vector<krKnownOrder>(count)) {
    // The comparison is asked once for each pair, with the smaller number first; Set derives the
    // opposite answer.
    for (size_t i = 0; i < count; ++i) {
      for (size_t j = i + 1; j < count; ++j) Set(i, j, compare(i, j));
    }
    // Repeated because a pair found late in one pass can settle a pair that was looked at earlier.
    // It ends, as each further pass needs at least one unknown pair to have become known.
    while (Complete()) {
    }
  }

  Items Run() {
    Items all(orders_.size());
    for (size_t i = 0; i < all.size(); ++i) all[i] = i;
    Sort(all);
    // Gives the result away, so a Sorter can run once.
    return std::move(sorted_);
  }

 private:
  void Set(size_t a, size_t b, krKnownOrder order) {
    orders_[a][b] = order;
    orders_[b][a] = order == krKnownOrder::Before  ? krKnownOrder::After
                    : order == krKnownOrder::After ? krKnownOrder::Before
                                                   : krKnownOrder::Unknown;
  }
  bool IsKnown(size_t a, size_t b) const { return orders_[a][b] != krKnownOrder::Unknown; }
  bool IsBefore(size_t a, size_t b) const { return orders_[a][b] == krKnownOrder::Before; }

  // Orders pairs that have another item between them. False when there was nothing left to do.
  bool Complete() {
    bool hasChanged = false;
    for (size_t i = 0; i < orders_.size(); ++i) {
      for (size_t j = i + 1; j < orders_.size(); ++j) {
        for (size_t k = 0; k < orders_.size() && !IsKnown(i, j); ++k) {
          // Two equal answers in a row carry over: if 0 is before 1 and 1 before 2, then 0 is
          // before 2. Known pairs are left alone, even if others contradict them.
          if (k == i || k == j || !IsKnown(i, k) || orders_[i][k] != orders_[k][j]) continue;
          Set(i, j, orders_[i][k]);
          hasChanged = true;
        }
      }
    }
    return hasChanged;
  }

  // With 0 and 1 both before 2, 2 before 3, and nothing known between 0 and 1, the items 2 and 3
  // are decided. 0 and 1 are taken out as earlier than 2, form two groups, and the result is 0, 1,
  // 2, 3.
  void Sort(const Items& items) {
    Items decided, undecided;  // whether it's known where they belong among all others
    for (const size_t a : items) {
      const bool isDecided =
          std::all_of(items.begin(), items.end(), [&](size_t b) { return a == b || IsKnown(a, b); });
      (isDecided ? decided : undecided).push_back(a);
    }
    while (!decided.empty()) {
      const size_t first = *std::min_element(decided.begin(), decided.end(),
                                             [this](size_t a, size_t b) { return IsBefore(a, b); });
      Items earlier;
      std::erase_if(undecided, [&](size_t a) {
        if (IsBefore(a, first)) earlier.push_back(a);
        return IsBefore(a, first);
      });
      SortGroups(earlier);
      sorted_.push_back(first);
      std::erase(decided, first);
    }
    // What is left comes after all decided items. If none was decided, sorting the same items
    // again would never end, hence the other way.
    undecided.size() == items.size() ? SortGroupsOrChain(undecided) : SortGroups(undecided);
  }

  // Items that are related, be it through others. A group stands where its first item came.
  std::vector<Items> FindGroups(const Items& items) const {
    std::vector<Items> groups;
    for (const size_t a : items) {
      const auto isRelated = [&](const Items& group) {
        return std::any_of(group.begin(), group.end(), [&](size_t b) { return IsKnown(a, b); });
      };
      const auto home = std::find_if(groups.begin(), groups.end(), isRelated);
      if (home == groups.end()) {
        groups.push_back({a});
        continue;
      }
      home->push_back(a);
      const size_t homeIndex = home - groups.begin();
      // The new item can link groups that were separate so far; they're merged into the foremost
      // one.
      for (size_t i = homeIndex + 1; i < groups.size();) {
        if (!isRelated(groups[i])) {
          ++i;
          continue;
        }
        groups[homeIndex].insert(groups[homeIndex].end(), groups[i].begin(), groups[i].end());
        groups.erase(groups.begin() + i);
      }
    }
    return groups;
  }

  void SortGroups(const Items& items) {
    for (const Items& group : FindGroups(items)) Sort(group);
  }

  // Where only neighbours can be compared, all form one group and no place is decided.
  void SortGroupsOrChain(Items items) {
    if (FindGroups(items).size() > 1) {
      SortGroups(items);
      return;
    }
    // Takes the first item that no remaining one precedes. If 0 and 1 are before 2, and 1 is also
    // before 3, this gives 0, 1, 2, 3.
    while (!items.empty()) {
      const auto isFirst = [&](size_t a) {
        return std::none_of(items.begin(), items.end(), [&](size_t b) { return IsBefore(b, a); });
      };
      auto first = std::find_if(items.begin(), items.end(), isFirst);
      if (first == items.end()) first = items.begin();  // they contradict each other
      sorted_.push_back(*first);
      items.erase(first);
    }
  }

  std::vector<std::vector<krKnownOrder>> orders_;
  Items sorted_;
};

}  // namespace

std::vector<size_t> krPartiallyUnknownSorter::Sort(size_t count, const Compare& compare) {
  return Sorter(count, compare).Run();
}

}  // namespace RotConfSpace
