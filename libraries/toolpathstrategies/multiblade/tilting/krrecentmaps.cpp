/*
 * Keeps finished maps in two generations. Get looks in both, makes a map only if neither has it,
 * and keeps what it returns in the newer one, so maps in use outlive the next change of
 * generations.
 */
#include "toolpathstrategies/multiblade/tilting/krrecentmaps.h"

#include <utility>

#include "misc/threads/kropenmpparams.h"

namespace RotConfSpace {

krRecentMaps::krRecentMaps(size_t count) : count_(count * krOpenMPParams::GetWorkerCount()) {}

collMap::krSweepPolySet krRecentMaps::Get(const Creator& creator, std::vector<double> numbers,
                                          const std::function<collMap::krSweepPolySet()>& make) {
  Key key(creator.Get(), std::move(numbers));
  Entry entry = Find(key);
  // Made without the lock, so others can go on. Two threads may make the same map; try_emplace
  // then keeps the first one.
  if (!entry.map) entry = {creator, std::make_shared<const collMap::krSweepPolySet>(make())};
  Keep(std::move(key), entry);
  return *entry.map;
}

krRecentMaps::Entry krRecentMaps::Find(const Key& key) {
  const std::lock_guard lock(mutex_);
  for (const auto* entries : {&newer_, &older_}) {
    if (const auto found = entries->find(key); found != entries->end()) return found->second;
  }
  return {};
}

void krRecentMaps::Keep(Key key, Entry entry) {
  std::map<Key, Entry> forgotten;  // goes when others needn't wait any more
  const std::lock_guard lock(mutex_);
  if (newer_.size() >= count_) forgotten = std::exchange(older_, std::exchange(newer_, {}));
  newer_.try_emplace(std::move(key), std::move(entry));
}

}  // namespace RotConfSpace
