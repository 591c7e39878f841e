#include "engine/link/krblankmap.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr size_t kCells = 128;  // along each side of the table

// From the middle of each cell of the table to the middle of the nearest one that holds something, in cells.
// Along the columns first, and from there across them.
std::vector<double> FindDistances(const std::vector<char>& holds) {
  constexpr double kFar = 1e9;
  std::vector<double> alongColumn(holds.size(), kFar), distances(holds.size());
  for (size_t column = 0; column < holds.size(); column += kCells) {
    double up = kFar, down = kFar;
    for (size_t i = 0; i < kCells; ++i) {
      const size_t low = column + i, high = column + kCells - 1 - i;
      up = holds[low] ? 0 : up + 1;
      down = holds[high] ? 0 : down + 1;
      alongColumn[low] = std::min(alongColumn[low], up);
      alongColumn[high] = std::min(alongColumn[high], down);
    }
  }
  for (size_t cell = 0; cell < holds.size(); ++cell) {
    double nearest = kFar;
    for (size_t other = cell % kCells; other < holds.size(); other += kCells) {
      const double across = (static_cast<double>(other) - static_cast<double>(cell)) / kCells;
      nearest = std::min(nearest, std::hypot(across, alongColumn[other]));
    }
    distances[cell] = nearest;
  }
  return distances;
}

}  // namespace

krBlankMap::krBlankMap(krTurnedBlank blank, WasCutBefore wasCutBefore, const GetHeightAboveRest& getHeight)
    : blank_(std::move(blank)), wasCutBefore_(std::move(wasCutBefore)) {
  if (blank_.outline.GetPoints().size() < 4) return;
  for (const auto& p : blank_.outline.GetPoints()) box_.Extend(p);
  cell_ = std::max(box_.GetSizeX(), box_.GetSizeY()) / (kCells - 1);
  const double reach = cell_ * std::sqrt(0.5);  // of a cell from its middle
  std::vector<char> holds;                      // what was left before
  for (size_t i = 0; i < kCells * kCells; ++i) {
    const cadcam::krTPoint2d<double> place =
        box_.min +
        cadcam::krTPoint2d<double>(static_cast<double>(i / kCells), static_cast<double>(i % kCells)) * cell_;
    const double distance = blank_.GetDistance(place) - reach;
    distances_.push_back(distance);
    holds.push_back(getHeight && distance <= 0 && getHeight(place) <= 2 * reach);
  }
  if (!getHeight) return;
  const std::vector<double> toRest = FindDistances(holds);
  for (size_t i = 0; i < toRest.size(); ++i)
    distances_[i] = std::max(distances_[i], toRest[i] * cell_ - 2 * reach);
}

double krBlankMap::GetDistance(const Point& p) const {
  const auto [radius, height] = blank_.space.ToProfile(p);
  const double x = std::clamp(radius, box_.min.x, box_.max.x), y = std::clamp(height, box_.min.y, box_.max.y);
  const auto getCell = [&](double way) { return static_cast<size_t>(way / cell_ + 0.5); };
  return std::max({distances_[getCell(x - box_.min.x) * kCells + getCell(y - box_.min.y)],
                   std::abs(radius - x), std::abs(height - y)});
}
