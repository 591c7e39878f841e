/*
 * Rasters the profile of a turned blank, radius against height, into a square table that tells how
 * far a point is at least from what is left of it. The constructor marks the cells that hold
 * something, LeaveOut clears more of them, and both have the distances worked out anew.
 * GetDistance then only looks up one cell, so its answer is rough by about a cell.
 */
#include "engine/link/krblankmap.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr size_t kCells = 128;  // along each side of the table

}  // namespace

krBlankMap::krBlankMap(krTurnedBlank blank, WasCutBefore wasCutBefore, const GetHeightAboveRest& getHeight)
    : blank_(std::move(blank)), wasCutBefore_(std::move(wasCutBefore)) {
  if (blank_.outline.GetPoints().size() < 4) return;
  for (const auto& p : blank_.outline.GetPoints()) box_.Extend(p);
  // The middles of the outer cells lie on the edges of the box, so 128 cells span the longer side
  // with 127 gaps.
  cell_ = std::max(box_.GetSizeX(), box_.GetSizeY()) / (kCells - 1);
  const double reach = cell_ * std::sqrt(0.5);  // of a cell from its middle
  for (size_t i = 0; i < kCells * kCells; ++i) {
    const cadcam::krTPoint2d<double> place = GetMiddle(i);
    distances_.push_back(blank_.GetDistance(place) - reach);
    holds_.push_back(distances_.back() <= 0 && (!getHeight || getHeight(place) <= 2 * reach));
  }
  if (getHeight) UpdateDistances();
}

cadcam::krTPoint2d<double> krBlankMap::GetMiddle(size_t cell) const {
  const cadcam::krTPoint2d<double> place(static_cast<double>(cell / kCells),
                                         static_cast<double>(cell % kCells));
  return box_.min + place * cell_;
}

void krBlankMap::LeaveOut(
    const std::function<bool(const cadcam::krTPoint2d<double>& place, double reach)>& isGone) {
  for (size_t i = 0; i < holds_.size(); ++i) {
    if (holds_[i]) holds_[i] = !isGone(GetMiddle(i), cell_ / 2);
  }
  UpdateDistances();
}

// To the middle of the nearest cell that holds something: along the columns first, and from there across
// them.
void krBlankMap::UpdateDistances() {
  constexpr double kFar = 1e9;
  std::vector<double> alongColumn(holds_.size(), kFar);
  for (size_t column = 0; column < holds_.size(); column += kCells) {
    double up = kFar, down = kFar;
    for (size_t i = 0; i < kCells; ++i) {
      const size_t low = column + i, high = column + kCells - 1 - i;
      up = holds_[low] ? 0 : up + 1;
      down = holds_[high] ? 0 : down + 1;
      alongColumn[low] = std::min(alongColumn[low], up);
      alongColumn[high] = std::min(alongColumn[high], down);
    }
  }
  for (size_t cell = 0; cell < holds_.size(); ++cell) {
    double nearest = alongColumn[cell] * alongColumn[cell];
    const auto look = [&](size_t other, double across) {
      nearest = std::min(nearest, across * across + alongColumn[other] * alongColumn[other]);
    };
    const size_t column = cell / kCells;
    // A column i away can't be nearer than i cells: with 9 as the square so far, only columns 1
    // and 2 are looked at.
    for (size_t i = 1; i < kCells && static_cast<double>(i * i) < nearest; ++i) {
      if (i <= column) look(cell - i * kCells, static_cast<double>(i));
      if (column + i < kCells) look(cell + i * kCells, static_cast<double>(i));
    }
    // Both points may lie half a diagonal off their middles, together the root of 2: a cell 3
    // across and 4 along gives 5 - 1.41 = 3.59 cells. Cells are only ever cleared, so the older,
    // larger bound still holds.
    distances_[cell] = std::max(distances_[cell], (std::sqrt(nearest) - std::numbers::sqrt2) * cell_);
  }
}

double krBlankMap::GetDistance(const Point& p) const {
  if (IsEmpty()) return 1e308;
  const auto [radius, height] = blank_.space.ToProfile(p);
  const double x = std::clamp(radius, box_.min.x, box_.max.x), y = std::clamp(height, box_.min.y, box_.max.y);
  // Rounds to the nearest middle; the clamping above keeps the index within 0 to 127.
  const auto getCell = [&](double way) { return static_cast<size_t>(way / cell_ + 0.5); };
  return std::max({distances_[getCell(x - box_.min.x) * kCells + getCell(y - box_.min.y)],
                   std::abs(radius - x), std::abs(height - y)});
}
