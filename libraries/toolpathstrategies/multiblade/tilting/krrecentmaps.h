// The maps of free directions that were made last. Cuts that are torn or turn sharply are tilted again in
// other ways, and mostly ask for the same ones.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "collision/collmap/krtiltrotarymapcreator.h"

namespace RotConfSpace {

// Threads share it, and so do the layers of a job.
class krRecentMaps {
 public:
  using Creator = misc::krAutoPointer<const collMap::krTiltRotaryMapCreator>;

  // Holds at least so many maps for each worker, and at most twice as many.
  explicit krRecentMaps(size_t count = 300);

  // The numbers are all that the map depends on beside its creator.
  collMap::krSweepPolySet Get(const Creator& creator, std::vector<double> numbers,
                              const std::function<collMap::krSweepPolySet()>& make);

 private:
  using Key = std::pair<const collMap::krTiltRotaryMapCreator*, std::vector<double>>;
  struct Entry {
    Creator creator;  // so that no other one gets its address
    std::shared_ptr<const collMap::krSweepPolySet> map;
  };
  Entry Find(const Key& key);
  void Keep(Key key, Entry entry);

  size_t count_;
  std::mutex mutex_;
  std::map<Key, Entry> newer_, older_;
};

}  // namespace RotConfSpace
