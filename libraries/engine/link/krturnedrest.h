// What a blank has lost for certain, at any time of a job, where the tool went all the way round it.
//
// Bars are milled down in rounds before their channels are cleared. From then on nothing has to be searched
// for up there, where shanks and holders are on most of their way.
#pragma once

#include <span>
#include <vector>

#include "engine/link/krblankmap.h"
#include "engine/link/krsweptvolume.h"
#include "engine/link/krtooloutline.h"

class krTurnedRest {
 public:
  using Point = CIntersectionPoint::Point;

  explicit krTurnedRest(const krBlankMap& blank) : blank_(&blank) {}
  // Places of a job in their order, at feed. The blank must outlive the object.
  krTurnedRest(const krBlankMap& blank, const krToolOutline& tool,
               std::span<const krSweptVolume::Place> places);

  // At least so far from the point nothing stands after so many places.
  double GetDistance(const Point& p, size_t placesDone) const { return GetMap(placesDone).GetDistance(p); }
  // Forgets what it knows of the time from that place on: the tool doesn't get there.
  void LeaveOut(size_t place) {
    while (!rests_.empty() && rests_.back().time > place) rests_.pop_back();
  }

 private:
  // Since that many places were done.
  struct Rest {
    size_t time;
    krBlankMap map;
  };
  const krBlankMap& GetMap(size_t placesDone) const {
    for (auto rest = rests_.rbegin(); rest != rests_.rend(); ++rest) {
      if (rest->time <= placesDone) return rest->map;
    }
    return *blank_;
  }

  const krBlankMap* blank_;
  std::vector<Rest> rests_;  // by time
};
