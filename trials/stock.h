// Between hub and tips stands the blank, as long as no cut has taken it.
#pragma once

#include "trials/pointcloud.h"

namespace trials {

inline Cloud MakeBlank(const Wheel& wheel) {
  Cloud stock;
  for (double degrees = wheel.from; degrees < wheel.to; degrees += 1.5) {
    const PlanePoint hub = Wheel::GetHub(degrees), way = Wheel::GetTip(degrees) - hub;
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

inline void CutStock(const Tool& tool, const Pose& pose, Cloud& stock) {
  for (const Body* body : {&tool.cutter, &tool.upperFlutes})
    stock.VisitNear(pose, *body, 0, [&](uint32_t k) { return body->GetDistance(pose, stock.points[k]) > 0; });
}

}  // namespace trials
