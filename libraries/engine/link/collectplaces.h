// What the stock round a toolpath is made of: places along its cuts.
#pragma once

#include <vector>

#include "engine/cuts/tpcuts.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

// Calls addPlaces(contour, its number, places) for each cut, from several threads at once, and returns all
// places in the order of the cuts.
template <class Place, class AddPlaces>
std::vector<Place> CollectPlaces(const TPCuts& cuts, const AddPlaces& addPlaces) {
  std::vector<const CContour*> contours;
  ForEachContour(cuts, [&](const CContour& contour) { contours.push_back(&contour); });
  std::vector<std::vector<Place>> places(contours.size());
  misc::krParallelForEach({}, contours,
                          [&](const auto& contour, size_t i) { addPlaces(*contour, i, places[i]); });
  size_t count = 0;
  for (const auto& part : places) count += part.size();
  std::vector<Place> all;
  os::ReserveLarge(all, count);
  for (const auto& part : places) all.insert(all.end(), part.begin(), part.end());
  return all;
}
