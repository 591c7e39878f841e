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
  for (const pass& p : cuts.GetPassList()) {
    for (const slice& s : p.GetSliceList()) {
      for (const auto& contour : s.GetContList()) contours.push_back(contour.Get());
    }
  }
  return contours;
}

// Calls addPlaces(contour, its number, places) for each cut, from several threads at once, and returns all
// places in the order of the cuts.
template <class Place, class AddPlaces>
std::vector<Place> CollectPlaces(std::span<const CContour* const> contours, const AddPlaces& addPlaces) {
  std::vector<std::vector<Place>> places(contours.size());
  misc::krParallelFor({}, 0, static_cast<int32_t>(contours.size()), [&](int32_t i) {
    const auto number = static_cast<size_t>(i);
    addPlaces(*contours[number], number, places[number]);
  });
  size_t count = 0;
  for (const auto& part : places) count += part.size();
  std::vector<Place> all;
  os::ReserveLarge(all, count);
  for (const auto& part : places) all.insert(all.end(), part.begin(), part.end());
  return all;
}
