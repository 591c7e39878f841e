// What a job was to take of its blank, to be compared with what it takes once its cuts were shortened or left
// out.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "engine/link/krshrinkingstock.h"
#include "misc/krupdatehandlerexecutant.h"

class krPlannedStock {
 public:
  using Point = CIntersectionPoint::Point;

  // The tool must outlive the object.
  krPlannedStock(const krToolOutline& tool, std::vector<krShrinkingStock::Stop> planned)
      : tool_(tool), planned_(std::move(planned)) {}

  // Whether other cuts leave some of it, on more than a tool's radius of a planned one. Ridges between cuts
  // don't count: what is left there has to reach deeper into the tool than a quarter of its radius, or a
  // third with flat tips. Then the place is a point of it.
  bool IsLeftBy(const krShrinkingStock& cuts, interact::krUpdateHandlerExecutant& progress,
                std::optional<Point>* place = nullptr) const;

  // A point in the blank, with the volume round it for which it stands.
  struct Sample {
    Point point;
    double volume;
  };
  // How much of the samples' stock cuts leave standing where the tool has room. The place is that of a sample
  // among others that stand.
  static double MeasureLeft(const std::vector<Sample>& samples, const krShrinkingStock& cuts,
                            const std::function<bool(const Point&)>& hasRoom,
                            interact::krUpdateHandlerExecutant& progress,
                            std::optional<Point>* place = nullptr);

 private:
  const krToolOutline& tool_;
  std::vector<krShrinkingStock::Stop> planned_;
};
