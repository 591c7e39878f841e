// What the stock round a toolpath is made of: places along its cuts.
#pragma once

#include <span>
#include <vector>

#include "engine/cuts/tpcuts.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

// All cuts in their order, also empty ones.
inline std::vector<CContour*> GetContours(const TPCuts& cuts) {
  std::vector<CContour*> contours;
  ForEachContour(cuts, [&](CContour& contour) { contours.push_back(&contour); });
  return contours;
}

// Calls addPlaces(contour, its number, places) for each cut, from several threads at once, and returns all
// places in the order of the cuts.
template <class Place, class AddPlaces>
std::vector<Place> CollectPlaces(std::span<const CContour* const> contours, const AddPlaces& addPlaces) {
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
