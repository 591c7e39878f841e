/*
 * Fits a smooth surface to scattered points by treating them as heights above a plane. FitSurface
 * gets one direction from the normals, and LayDown moves the points into a frame along it with a
 * small rectangle around them. A HeightField over that rectangle is fitted by least squares; while
 * a point stays too far away, its cells are halved and the next fit goes on from the heights
 * already found. The heights become control points only at the end.
 */
#include "nurbs/kit/kitfitsurface.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "nurbs/kit/kitconics.h"

namespace kit {
namespace {

// The direction that the normals share, or a zero vector when some of them are too far from it.
Point GetCommonDirection(std::span<const Point> normals) {
  // The first normal only sets the starting side. Each round flips the normals that point against
  // the current direction before adding them, so (0, 0, 1) and (0, 0, -1) give (0, 0, 2) and don't
  // cancel out.
  Point direction = normals[0];
  for (int i = 0; i < 10; ++i) {
    Point sum;
    for (const Point& normal : normals) sum += normal.Dot(direction) < 0 ? -normal : normal;
    if (sum.Length() == 0) return {};
    direction = sum.Normalized();
  }
  // The cosine has to be above 0.2, so a normal may lean up to about 78 degrees from the
  // direction. A normal of length zero fails too, since 0 > 0 is false.
  const bool isSeen = std::all_of(normals.begin(), normals.end(), [&](const Point& normal) {
    return std::abs(normal.Dot(direction)) > 0.2 * normal.Length();
  });
  return isSeen ? direction : Point();
}

// Points in a frame whose z is the direction, with the smallest rectangle around them from (0, 0) to `size`.
struct Laid {
  Frame frame;
  Point z, size;
  std::vector<Point> points;
};
Laid LayDown(std::span<const Point> points, const Point& direction) {
  // The axis crossed with the direction must not be parallel to it, or x would have no length.
  const Point side = std::abs(direction.x) < 0.6 ? Point(1, 0, 0) : Point(0, 1, 0);
  const Point x = side.Cross(direction).Normalized(), y = direction.Cross(x);
  const auto turn = [&](double angle) {
    Laid laid{{{}, std::cos(angle) * x + std::sin(angle) * y, std::cos(angle) * y - std::sin(angle) * x},
              direction,
              {},
              {}};
    Point low(INFINITY, INFINITY, 0), high = -low;
    for (const Point& p : points) {
      const double along = (p - points[0]).Dot(laid.frame.x), across = (p - points[0]).Dot(laid.frame.y);
      low = {std::min(low.x, along), std::min(low.y, across), 0};
      high = {std::max(high.x, along), std::max(high.y, across), 0};
    }
    laid.frame.origin = points[0] + low.x * laid.frame.x + low.y * laid.frame.y;
    laid.size = high - low;
    return laid;
  };
  constexpr int kSteps = 20;
  double angle = 0;
  Laid best = turn(0);
  // A rectangle repeats after a quarter turn, so an eighth of a turn to either side covers all
  // angles. Each round tries 41 of them, and the next round searches one step to either side of
  // the best: pi / 4, then pi / 80, four rounds in all.
  for (double range = std::numbers::pi / 4; range > 1e-5; range /= kSteps) {
    const double middle = angle;
    for (int i = -kSteps; i <= kSteps; ++i) {
      Laid laid = turn(middle + range * i / kSteps);
      if (!(laid.size.x * laid.size.y < best.size.x * best.size.y)) continue;
      angle = middle + range * i / kSteps;
      best = std::move(laid);
    }
  }
  for (const Point& p : points) {
    // Heights are measured from the plane through points[0], so they can be negative, while x and
    // y start at the low corner.
    const Point offset = p - best.frame.origin;
    best.points.push_back({offset.Dot(best.frame.x), offset.Dot(best.frame.y), offset.Dot(direction)});
  }
  return best;
}

// Heights over equal cells: a bicubic function with one coefficient more at each side than it has corners.
class HeightField {
 public:
  HeightField(std::span<const Point> points, const Point& size, size_t cellsX, size_t cellsY)
      : points_(points), size_(size), cells_{cellsX, cellsY}, heights_((cellsX + 3) * (cellsY + 3), 0) {}

  // The same heights with cells of half the size.
  void Refine() {
    const size_t rows = cells_[0] + 3, columns = cells_[1] + 3;
    // Halve exchanges rows and columns, so the second call works in the other direction and
    // restores the order. For 4 by 2 cells, 7 by 5 heights become 5 by 11 and then 11 by 7, which
    // suits 8 by 4 cells.
    heights_ = Halve(Halve(heights_, rows, columns), columns, 2 * cells_[0] + 3);
    cells_ = {2 * cells_[0], 2 * cells_[1]};
  }

  // Brings the heights to those of the points, with as few bends as that leaves open, and returns the largest
  // distance that remains.
  double Fit() {
    // Places depend on the cells, so they have to be found again after each Refine.
    Locate();
    std::vector<double> residual(heights_.size(), 0), heights = heights_;
    for (size_t i = 0; i < points_.size(); ++i) Spread(places_[i], points_[i].z, residual);
    const std::vector<double> applied = Apply(heights);
    for (size_t i = 0; i < residual.size(); ++i) residual[i] -= applied[i];
    // Conjugate gradients.
    constexpr int kMostSteps = 400;
    std::vector<double> way = residual;
    const double first = Dot(residual, residual);
    double last = first;
    // Both values are squares, so this stops when the residual is down to 1e-12 of its first
    // length. A residual of zero never enters the loop, which would divide by zero.
    for (int step = 0; step < kMostSteps && last > 1e-24 * first; ++step) {
      const std::vector<double> image = Apply(way);
      const double length = last / Dot(way, image);
      for (size_t i = 0; i < way.size(); ++i) {
        heights[i] += length * way[i];
        residual[i] -= length * image[i];
      }
      const double next = Dot(residual, residual);
      for (size_t i = 0; i < way.size(); ++i) way[i] = residual[i] + next / last * way[i];
      last = next;
    }
    heights_ = std::move(heights);
    double largest = 0;
    for (size_t i = 0; i < points_.size(); ++i)
      largest = std::max(largest, std::abs(GetHeight(places_[i], heights_) - points_[i].z));
    return largest;
  }

  Surface MakeSurface(const Laid& laid) const {
    Surface surface{3, 3, cells_[0] + 3, cells_[1] + 3, {}, {}, {}};
    // Coefficient i stands at (i - 1) cells, the first one a cell outside the rectangle. With the
    // equal knots below, this makes the parameters lengths: 4 cells of size 5 have knots from -15
    // to 35, and the domain between knots 3 and 7 is 0 to 20.
    const Point cell(size_.x / static_cast<double>(cells_[0]), size_.y / static_cast<double>(cells_[1]), 0);
    for (size_t i = 0; i < surface.rows; ++i) {
      for (size_t j = 0; j < surface.columns; ++j) {
        surface.net.push_back(ToControlPoint(laid.frame.origin +
                                             (static_cast<double>(i) - 1) * cell.x * laid.frame.x +
                                             (static_cast<double>(j) - 1) * cell.y * laid.frame.y +
                                             heights_[i * surface.columns + j] * laid.z));
      }
    }
    for (size_t i = 0; i < surface.rows + 4; ++i)
      surface.knotsU.push_back((static_cast<double>(i) - 3) * cell.x);
    for (size_t i = 0; i < surface.columns + 4; ++i)
      surface.knotsV.push_back((static_cast<double>(i) - 3) * cell.y);
    return surface;
  }

 private:
  struct Place {
    size_t first;  // of the 16 heights that count
    std::array<double, 4> x, y;
  };

  // Halves the cells along the rows, and returns the result with rows and columns exchanged.
  static std::vector<double> Halve(const std::vector<double>& source, size_t rows, size_t columns) {
    // New coefficient i stands at (i - 1) / 2 old cells. An even one falls between two old ones
    // and takes their mean; an odd one falls on an old one and mixes it with its neighbours. The
    // function itself stays the same.
    const size_t count = 2 * rows - 3;
    std::vector<double> result(columns * count);
    for (size_t j = 0; j < columns; ++j) {
      const auto get = [&](size_t i) { return source[i * columns + j]; };
      for (size_t i = 0; i < count; ++i) {
        const size_t k = i / 2;
        result[j * count + i] =
            i % 2 == 0 ? 0.5 * (get(k) + get(k + 1)) : (get(k) + 6 * get(k + 1) + get(k + 2)) / 8;
      }
    }
    return result;
  }

  void Locate() {
    places_.clear();
    for (const Point& p : points_) {
      Place place{};
      for (int k = 0; k < 2; ++k) {
        const double t = p[k] / size_[k] * static_cast<double>(cells_[k]);
        // A point on the far edge belongs to the last cell with s = 1, as there are no heights for
        // a cell beyond it.
        const double cell = std::clamp(std::floor(t), 0.0, static_cast<double>(cells_[k] - 1));
        const double s = t - cell, r = 1 - s;
        (k == 0 ? place.x : place.y) = {r * r * r / 6, (3 * s * s * s - 6 * s * s + 4) / 6,
                                        (3 * r * r * r - 6 * r * r + 4) / 6, s * s * s / 6};
        // With 4 by 4 cells a row has 7 heights, so a point in cell 2 along x and cell 1 along y
        // starts at 2 * 7 + 1 = 15.
        place.first += static_cast<size_t>(cell) * (k == 0 ? cells_[1] + 3 : 1);
      }
      places_.push_back(place);
    }
  }

  double GetHeight(const Place& place, const std::vector<double>& heights) const {
    double sum = 0;
    for (size_t i = 0; i < 4; ++i) {
      const double* row = &heights[place.first + i * (cells_[1] + 3)];
      for (size_t j = 0; j < 4; ++j) sum += place.x[i] * place.y[j] * row[j];
    }
    return sum;
  }
  // The transpose of GetHeight, with the same 16 products. Conjugate gradients need symmetric
  // equations, so the two must change together.
  void Spread(const Place& place, double value, std::vector<double>& sums) const {
    for (size_t i = 0; i < 4; ++i) {
      double* row = &sums[place.first + i * (cells_[1] + 3)];
      for (size_t j = 0; j < 4; ++j) row[j] += value * place.x[i] * place.y[j];
    }
  }

  // The equations of the smallest sum of squares: of the distances, and a little of the bends.
  std::vector<double> Apply(const std::vector<double>& heights) const {
    std::vector<double> result(heights.size(), 0);
    for (const Place& place : places_) Spread(place, GetHeight(place, heights), result);
    const size_t rows = cells_[0] + 3, columns = cells_[1] + 3;
    // In proportion to the points per height, so that the balance with the distances doesn't
    // depend on how many points there are: 4900 points on 49 heights give 0.001.
    const double share = 1e-5 * static_cast<double>(points_.size()) / static_cast<double>(heights.size());
    const auto addBend = [&](size_t middle, size_t step) {
      const double bend = share * (heights[middle - step] - 2 * heights[middle] + heights[middle + step]);
      result[middle - step] += bend;
      result[middle] -= 2 * bend;
      result[middle + step] += bend;
    };
    for (size_t i = 0; i < rows; ++i) {
      for (size_t j = 0; j < columns; ++j) {
        if (i > 0 && i + 1 < rows) addBend(i * columns + j, columns);
        if (j > 0 && j + 1 < columns) addBend(i * columns + j, 1);
      }
    }
    return result;
  }

  static double Dot(const std::vector<double>& a, const std::vector<double>& b) {
    double sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += a[i] * b[i];
    return sum;
  }

  // Not copied, so the points must outlive the field.
  std::span<const Point> points_;
  Point size_;
  std::array<size_t, 2> cells_;
  std::vector<double> heights_;
  std::vector<Place> places_;
};

}  // namespace

Result<Surface> FitSurface(std::span<const Point> points, std::span<const Point> normals, double tolerance) {
  if (points.empty() || normals.size() != points.size() || !(tolerance > 0))
    return {{}, Status::InvalidInput};
  const Point direction = GetCommonDirection(normals);
  if (direction.Length() == 0) return {{}, Status::NotWithinTolerance};
  const Laid laid = LayDown(points, direction);
  const double longer = std::max(laid.size.x, laid.size.y);
  // Points on one line or all in one place stop here; the sizes are divisors later on.
  if (!(std::min(laid.size.x, laid.size.y) > 1e-4 * longer)) return {{}, Status::InvalidInput};

  constexpr double kFirstCells = 4, kMostCells = 256;
  const auto getCells = [&](double size) {
    return static_cast<size_t>(std::max(std::round(kFirstCells * size / longer), 1.0));
  };
  // The longer side gets 4 cells and the shorter its proportion, but at least one: 10 by 6 gives 4
  // by 2, as 2.4 is rounded.
  HeightField field(laid.points, laid.size, getCells(laid.size.x), getCells(laid.size.y));
  for (double cells = kFirstCells; cells <= kMostCells; cells *= 2, field.Refine()) {
    if (field.Fit() <= tolerance) return MakeSurface(field.MakeSurface(laid));
  }
  return {{}, Status::NotWithinTolerance};
}

}  // namespace kit
