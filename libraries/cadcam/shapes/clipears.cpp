#include "cadcam/shapes/clipears.h"

#include <optional>

#include "cadcam/spatial/krboundingboxestree.h"
#include "cadcam/spatial/sideofline.h"

namespace cadcam {
namespace {

using Point = krTPoint2d<double>;
using Box = kr2dBoundingBox<double>;

// Whether some of the box may lie to the left of the line from a to b or on it.
bool ReachesLeftOf(const Point& a, const Point& b, const Box& box) {
  const Point direction = b - a;
  const Point farthest(direction.y > 0 ? box.min.x : box.max.x, direction.x > 0 ? box.max.y : box.min.y);
  const double left = direction.x * (farthest.y - a.y), right = direction.y * (farthest.x - a.x);
  return left - right >= -1e-15 * (std::abs(left) + std::abs(right));
}

// Always cuts off the first ear of a ring of them: a convex corner in whose triangle no other corner lies.
class EarClipper {
 public:
  EarClipper(std::span<const Point> points, const std::vector<uint32_t>& loop)
      : points_(points), corners_(loop.size()) {
    const auto size = static_cast<uint32_t>(loop.size());
    for (uint32_t i = 0; i < size; ++i) corners_[i] = {loop[i], (i + size - 1) % size, (i + 1) % size};
    for (uint32_t i = 0; i < size; ++i) {
      corners_[i].isReflex = !IsConvex(i);
      reflexCount_ += corners_[i].isReflex;
    }
  }

  bool Run(std::vector<std::array<uint32_t, 3>>& triangles) {
    const auto add = [&](uint32_t a, uint32_t b, uint32_t c) {
      triangles.push_back({corners_[a].point, corners_[b].point, corners_[c].point});
    };
    const auto size = static_cast<uint32_t>(corners_.size());
    if (reflexCount_ == 0) {
      for (uint32_t i = 2; i < size; ++i) add(0, i - 1, i);
      return true;
    }
    for (uint32_t i = 0; i < size; ++i) {
      if (!corners_[i].isReflex && IsEar(i)) InsertEar(i, firstEar_);
    }
    for (uint32_t left = size; firstEar_ != kNone; --left) {
      const auto [previous, next] = corners_[firstEar_].neighbours;
      add(previous, firstEar_, next);
      if (left == 3) return true;
      corners_[previous].neighbours[1] = next;
      corners_[next].neighbours[0] = previous;
      // The last triangle needs no test.
      if (left > 4) {
        Update(previous, firstEar_);
        Update(next, corners_[firstEar_].ears[1]);
      }
      RemoveEar(firstEar_);
    }
    return false;
  }

 private:
  static constexpr uint32_t kNone = 0xFFFFFFFF;
  struct Corner {
    uint32_t point = 0;
    std::array<uint32_t, 2> neighbours{};        // the one before and the next
    std::array<uint32_t, 2> ears{kNone, kNone};  // the same in the ring of ears, for an ear
    bool isReflex = false;                       // or straight

    Corner() = default;
    Corner(uint32_t number, uint32_t previous, uint32_t next) : point(number), neighbours{previous, next} {}
  };

  const Point& GetPoint(uint32_t corner) const { return points_[corners_[corner].point]; }
  bool IsConvex(uint32_t i) const {
    const auto [previous, next] = corners_[i].neighbours;
    return GetSideOfLine(GetPoint(previous), GetPoint(i), GetPoint(next)) > 0;
  }

  // For convex corners. Only reflex ones can lie in their triangles.
  bool IsEar(uint32_t i) {
    if (reflexCount_ == 0) return true;
    if (!tree_ || 2 * reflexCount_ < treeCorners_.size()) BuildTree();
    const auto [previous, next] = corners_[i].neighbours;
    const Point &a = GetPoint(previous), &b = GetPoint(i), &c = GetPoint(next);
    Box triangle(a, a);
    triangle.Extend(b);
    triangle.Extend(c);
    const auto isNear = [&](const Box& box) {
      return kr2dBoundingBoxesOverlap(triangle, box) && ReachesLeftOf(a, b, box) &&
             ReachesLeftOf(b, c, box) && ReachesLeftOf(c, a, box);
    };
    bool isEar = true;
    tree_->TraverseIf(isNear, [&](size_t k) {
      const Point& p = GetPoint(treeCorners_[k]);
      // Bridges pass some points twice.
      if (!corners_[treeCorners_[k]].isReflex || p == a || p == b || p == c) return false;
      isEar = GetSideOfLine(a, b, p) < 0 || GetSideOfLine(b, c, p) < 0 || GetSideOfLine(c, a, p) < 0;
      return !isEar;
    });
    return isEar;
  }
  // Of the reflex corners. Others drop out as the polygon shrinks.
  void BuildTree() {
    treeCorners_.clear();
    std::vector<Box> boxes;
    for (uint32_t i = 0; i < corners_.size(); ++i) {
      if (!corners_[i].isReflex) continue;
      treeCorners_.push_back(i);
      boxes.emplace_back(GetPoint(i), GetPoint(i));
    }
    tree_.emplace(boxes);
  }

  // Tests a corner anew that has got another neighbour. A new ear goes before the given one.
  void Update(uint32_t i, uint32_t place) {
    Corner& corner = corners_[i];
    const bool wasEar = corner.ears[0] != kNone;
    if (corner.isReflex && IsConvex(i)) {
      corner.isReflex = false;
      --reflexCount_;
    }
    const bool isEar = !corner.isReflex && IsEar(i);
    if (isEar && !wasEar) InsertEar(i, place);
    if (!isEar && wasEar) RemoveEar(i);
  }
  void InsertEar(uint32_t i, uint32_t next) {
    if (next == kNone) {
      corners_[i].ears = {i, i};
      firstEar_ = i;
      return;
    }
    const uint32_t previous = corners_[next].ears[0];
    corners_[i].ears = {previous, next};
    corners_[previous].ears[1] = corners_[next].ears[0] = i;
  }
  void RemoveEar(uint32_t i) {
    const auto [previous, next] = std::exchange(corners_[i].ears, {kNone, kNone});
    corners_[previous].ears[1] = next;
    corners_[next].ears[0] = previous;
    if (i == firstEar_) firstEar_ = next == i ? kNone : next;
  }

  const std::span<const Point> points_;
  std::vector<Corner> corners_;
  size_t reflexCount_ = 0;
  uint32_t firstEar_ = kNone;
  std::vector<uint32_t> treeCorners_;
  std::optional<krBoundingBoxesTree> tree_;
};

}  // namespace

bool ClipEars(std::span<const Point> points, const std::vector<uint32_t>& loop,
              std::vector<std::array<uint32_t, 3>>& triangles) {
  return EarClipper(points, loop).Run(triangles);
}

}  // namespace cadcam
