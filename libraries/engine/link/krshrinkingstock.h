// What still stands of a blank at any time of a job, as the flutes take it away.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "engine/link/krblankmap.h"
#include "engine/link/krsweptvolume.h"
#include "engine/link/krturnedrest.h"
#include "misc/krupdatehandlerexecutant.h"
#include "misc/threads/krparallelfor.h"

class krShrinkingStock {
 public:
  using Point = CIntersectionPoint::Point;
  using Taker = krSweptVolume::Taker;
  // Where the tool stands on its way to a point of a cut.
  struct Stop : krSweptVolume::Place {  // its time is its number
    size_t cut, point;
  };

  static std::vector<Stop> FindStops(const krToolOutline& tool, std::span<const CContour* const> cuts);

  // Who looks for stock in a tool looks at points so far from each other, and so deep in the tool. Both in
  // radii of the tool.
  static constexpr double kSpacing = 0.5, kDepth = 0.04;

  // The cuts are in the job's coordinates, and take something at feed only. Blank and tool must outlive the
  // stock.
  krShrinkingStock(const krBlankMap& blank, const krToolOutline& tool, std::span<const CContour* const> cuts);

  const std::vector<Stop>& GetStops() const { return stops_; }
  // The first stop on that cut or a later one.
  size_t GetFirstStop(size_t cut) const;
  // Calls look(first, end) for parts of such a range, from several threads.
  template <class Look>
  static void ForEachStretch(size_t begin, size_t end, interact::krUpdateHandlerExecutant& progress,
                             const Look& look) {
    constexpr size_t kStretch = 64;  // stops that a thread takes at once
    const auto count = static_cast<int32_t>((end - begin + kStretch - 1) / kStretch);
    misc::krParallelFor({.chunkSize = 1}, 0, count, [&](int32_t number) {
      progress.CheckAbort();
      const size_t first = begin + static_cast<size_t>(number) * kStretch;
      look(first, std::min(first + kStretch, end));
    });
  }

  // At least so far from the point nothing stands after so many stops.
  double GetDistance(const Point& p, size_t stopsDone) const { return rest_.GetDistance(p, stopsDone); }
  // Whether the point stands after so many stops. What took a point nearby mostly takes this one, too.
  bool IsStanding(const Point& p, size_t stopsDone, Taker& nearby) const {
    return GetDistance(p, stopsDone) <= 0 && !cut_.Contains(p, stopsDone, nearby) && blank_->IsInside(p);
  }
  // Asks for that taker only.
  bool IsTakenBy(Taker taker, const Point& p, size_t stopsDone) const {
    return cut_.IsTakenBy(taker, p, stopsDone);
  }

  // On a way that comes before all that is still asked for.
  void TakeOut(const std::vector<CIntersectionPoint>& way);
  // The tool never gets to that stop.
  void LeaveOut(size_t stop) {
    cut_.LeaveOut(stop);
    rest_.LeaveOut(stop);
  }

 private:
  const krBlankMap* blank_;
  const krToolOutline* tool_;
  std::vector<Stop> stops_;
  krTurnedRest rest_;
  krSweptVolume cut_;
};
