/*
 * Keeps the same cuts in two forms: rest_ gives a distance to what stands, and cut_ tells which
 * stop took a point. The constructor hands both of them one list from FindStops, so a stop's
 * number is its time and its index alike. TakeOut only appends to cut_, which keeps these numbers
 * good.
 */
#include "engine/link/krshrinkingstock.h"

#include "engine/link/collectplaces.h"

using Place = krSweptVolume::Place;

std::vector<krShrinkingStock::Stop> krShrinkingStock::FindStops(const krToolOutline& tool,
                                                                std::span<const CContour* const> cuts) {
  auto all = CollectPlaces<Stop>(cuts, [&](const CContour& contour, size_t cut, std::vector<Stop>& stops) {
    for (const Place& place :
         krSweptVolume::FindPlacesAtFeed(contour.points, tool.GetToolRadius(), tool.GetFluteLength()))
      stops.push_back({place, cut, place.time});
  });
  // Stop i gets time i, so a question after 5 stops sees stops 0 to 4; the number of the contour's
  // point stays in the stop's own field.
  for (size_t i = 0; i < all.size(); ++i) all[i].time = i;
  return all;
}

krShrinkingStock::krShrinkingStock(const krBlankMap& blank, const krToolOutline& tool,
                                   std::span<const CContour* const> cuts)
    : blank_(&blank), tool_(&tool), rest_(blank) {
  if (blank.IsEmpty() || tool.GetFluteLength() <= 0) return;
  stops_ = FindStops(tool, cuts);
  std::vector<Place> places;
  os::ReserveLarge(places, stops_.size());
  places.insert(places.end(), stops_.begin(), stops_.end());
  rest_ = {blank, tool, places};
  cut_ = {tool, tool.GetFluteLength(), std::move(places)};
}

size_t krShrinkingStock::GetFirstStop(size_t cut) const {
  return static_cast<size_t>(std::ranges::lower_bound(stops_, cut, {}, &Stop::cut) - stops_.begin());
}

void krShrinkingStock::TakeOut(const std::vector<CIntersectionPoint>& way) {
  auto places = krSweptVolume::FindPlaces(way, tool_->GetToolRadius(), tool_->GetFluteLength());
  // Time 0 lets these places count from the first stop done.
  for (Place& place : places) place.time = 0;
  cut_.Add(places);
}
