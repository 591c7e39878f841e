#include "engine/link/krblankmap.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr size_t kCells = 128;  // along each side of the table

}  // namespace

krBlankMap::krBlankMap(krTurnedBlank blank, WasCutBefore wasCutBefore)
    : blank_(std::move(blank)), wasCutBefore_(std::move(wasCutBefore)) {
  if (blank_.outline.GetPoints().size() < 4) return;
  for (const auto& p : blank_.outline.GetPoints()) box_.Extend(p);
  cell_ = std::max(box_.GetSizeX(), box_.GetSizeY()) / (kCells - 1);
  for (size_t i = 0; i < kCells * kCells; ++i) {
    const cadcam::krTPoint2d<double> place(static_cast<double>(i / kCells), static_cast<double>(i % kCells));
    distances_.push_back(blank_.GetDistance(box_.min + place * cell_) - cell_ * std::sqrt(0.5));
  }
}

double krBlankMap::GetDistance(const Point& p) const {
  const auto [radius, height] = blank_.space.ToProfile(p);
  const double x = std::clamp(radius, box_.min.x, box_.max.x), y = std::clamp(height, box_.min.y, box_.max.y);
  const auto getCell = [&](double way) { return static_cast<size_t>(way / cell_ + 0.5); };
  return std::max({distances_[getCell(x - box_.min.x) * kCells + getCell(y - box_.min.y)],
                   std::abs(radius - x), std::abs(height - y)});
}
