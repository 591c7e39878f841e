// Between hub and tips stands the blank, as long as no cut has taken it.
#pragma once

#include "trials/pointcloud.h"

namespace trials {

// Counts the edges that a ray towards larger x crosses; an odd number means inside. In a square
// from 0 to 2, the ray from (1, 1) meets only the side at x = 2. Comparing both ends with p.y in
// the same way counts a shared corner once, and leaves out level edges, which would divide by
// zero.
inline bool IsInside(const std::vector<PlanePoint>& outline, const PlanePoint& p) {
  bool isInside = false;
  for (size_t i = 0; i < outline.size(); ++i) {
    const PlanePoint &a = outline[i], &b = outline[(i + 1) % outline.size()];
    if ((a.y > p.y) != (b.y > p.y) && p.x < a.x + (b.x - a.x) * (p.y - a.y) / (b.y - a.y))
      isInside = !isInside;
  }
  return isInside;
}

// Of a bar or a casting, all that stands above the hub.
inline Cloud MakeBlank(const std::vector<PlanePoint>& outline, const std::optional<RealHub>& realHub) {
  constexpr double kStep = 2;
  Cloud stock;
  PlanePoint low(1e308, 1e308), high(-1e308, -1e308);
  for (const PlanePoint& p : outline) {
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  // Rings start half a step from the axis, so the division by p.x below stays finite.
  for (PlanePoint p(kStep / 2, 0); p.x < high.x; p.x += kStep) {
    for (p.y = low.y + kStep / 2; p.y < high.y; p.y += kStep) {
      // Without a real hub the height is the same all round, so one test settles the whole ring. A
      // real hub is asked for each point further down.
      if (!IsInside(outline, p) || (!realHub && Wheel::GetWayFromHub({p.x, 0, p.y}).first < kStep / 2))
        continue;
      // The angle shrinks with the radius to keep points about kStep apart: at radius 20 it is
      // 0.1, which makes 63 points.
      for (double angle = 0; angle < 2 * std::numbers::pi; angle += kStep / p.x) {
        const Point place(p.x * std::cos(angle), p.x * std::sin(angle), p.y);
        if (!realHub || !realHub->IsInside(place, kStep / 2)) stock.Add(place);
      }
    }
  }
  stock.Sort();
  return stock;
}

inline Cloud MakeBlank(const Wheel& wheel) {
  Cloud stock;
  for (double degrees = wheel.from; degrees < wheel.to; degrees += 1.5) {
    const PlanePoint hub = Wheel::GetHub(degrees), way = Wheel::GetTip(degrees) - hub;
    // Heights are shares of the way from hub to tip. A way of 13 gives steps of 0.1, from 0.05 to
    // 0.95.
    const double step = 1.3 / way.Length();
    for (double height = step / 2; height < 0.99; height += step) {
      const PlanePoint p = hub + way * height;
      for (double angle = 0; angle < 2 * std::numbers::pi; angle += 1.5 / p.x)
        stock.Add({p.x * std::cos(angle), p.x * std::sin(angle), p.y});
    }
  }
  stock.Sort();
  return stock;
}

// Starts from the outline of the stock if there is one, otherwise from the space between hub and
// tips, and keeps only what lies lower than restHeight above the hub.
inline Cloud MakeBlank(const RandomJob& job) {
  const Cloud blank = job.stock.empty() ? MakeBlank(job.wheel) : MakeBlank(job.stock, job.realHub);
  Cloud stock;
  for (const Point& p : blank.points) {
    if (Wheel::GetWayFromHub(p).first < job.restHeight) stock.Add(p);
  }
  stock.Sort();
  return stock;
}

// Calls take(point) for each point.
template <class Take>
void CutStock(const Tool& tool, const Pose& pose, Cloud& stock, const Take& take) {
  // Returning false takes the point out of the stock, so what the cutter has taken isn't passed to
  // take again for the upper flutes. A distance of 0 counts as cut.
  for (const Body* body : {&tool.cutter, &tool.upperFlutes}) {
    stock.VisitNear(pose, *body, 0, [&](uint32_t k) {
      if (body->GetDistance(pose, stock.points[k]) > 0) return true;
      take(stock.points[k]);
      return false;
    });
  }
}
inline void CutStock(const Tool& tool, const Pose& pose, Cloud& stock) {
  CutStock(tool, pose, stock, [](const Point&) {});
}

}  // namespace trials
