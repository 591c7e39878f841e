// Points that tools are kept clear of, in a tree of balls. Copies share it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "mathdef/krboundingbox.h"
#include "misc/krexception.h"

namespace collMap {

class KR_EXPORT krObstacles {
 public:
  using Point = cadcam::krTPoint3d<double>;

  krObstacles(std::vector<Point> points = {});

  const std::vector<Point>& GetPoints() const { return tree_->points; }

  struct krBall {
    Point center;
    double radius = 0;
    uint32_t first = 0, last = 0;  // of its points
    uint32_t halves = 0;           // the first of two balls that share them; 0 for none
  };
  // The first one holds all points; none without any.
  const std::vector<krBall>& GetBalls() const { return tree_->balls; }

 private:
  struct Tree {
    std::vector<Point> points;
    std::vector<krBall> balls;
  };
  std::shared_ptr<const Tree> tree_;
};

}  // namespace collMap
