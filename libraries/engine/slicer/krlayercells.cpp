#include "engine/slicer/krlayercells.h"

#include <cmath>

namespace RotConfSpace {

namespace {

// As parts of the ball's height. How far it can move within a cell before places are asked one by one; within
// the largest cells that are looked at; and what rounding may do.
constexpr double kSmallest = 0.2, kLargest = 4, kRounding = 1e-6;
constexpr int kDeepest = 40;  // where the profile has a corner, cells hardly get smaller

}  // namespace

std::unique_ptr<krLayerCells> krLayerCells::Create(const misc::krAutoPointer<krLayerDefinition>& layer,
                                                   const cc::krCollOpMeshSet& meshes) {
  const std::optional<double> height = meshes.GetBallHeight();
  if (!layer || !height || !(*height > 0)) return {};
  const krLayerRange range{layer->GetUMin(), layer->GetUMax(), layer->GetVMin(), layer->GetVMax()};
  if (!std::isfinite(layer->GetSpread(range, *height))) return {};
  return std::unique_ptr<krLayerCells>(new krLayerCells(layer, meshes, *height));
}

krLayerCells::krLayerCells(const misc::krAutoPointer<krLayerDefinition>& layer,
                           const cc::krCollOpMeshSet& meshes, double height)
    : layer_(layer),
      meshes_(meshes),
      height_(height),
      range_{layer->GetUMin(), layer->GetUMax(), layer->GetVMin(), layer->GetVMax()} {
  Fill(whole_, range_);
}

void krLayerCells::Fill(Cell& cell, const krLayerRange& range) const {
  const double u = range.GetMiddleU(), v = range.GetMiddleV();
  cell.isLong = layer_->GetUDistance(range.uMin, range.uMax, v) > range.vMax - range.vMin;
  const double spread = layer_->GetSpread(range, height_) + kRounding * height_;
  cell.isSmall = spread < kSmallest * height_;
  if (!(spread < kLargest * height_)) return;
  const cadcam::krFrame3d frame = layer_->GetFrame(u, v);
  cell.touch = meshes_.CheckBall(frame.GetOrigin() + frame.GetMainAxis() * height_, spread);
}

std::optional<krCollCheck2Manifold::krStretch> krLayerCells::Find(double u, double v) {
  krLayerRange range = range_;
  if (!(range.uMin <= u && u <= range.uMax && range.vMin <= v && v <= range.vMax)) return {};
  Cell* cell = &whole_;
  for (int depth = 0; depth < kDeepest; ++depth) {
    if (cell->touch != Touch::Unknown) return {{cell->touch == Touch::Everywhere, range.uMax}};
    if (cell->isSmall) return {};
    const double middle = cell->isLong ? range.GetMiddleU() : range.GetMiddleV();
    const bool isUpper = (cell->isLong ? u : v) > middle;
    (cell->isLong ? isUpper ? range.uMin : range.uMax : isUpper ? range.vMin : range.vMax) = middle;
    std::atomic<Cell*>& half = cell->halves[isUpper];
    Cell* next = half.load();
    if (!next) {
      auto made = std::make_unique<Cell>();
      Fill(*made, range);
      // Another thread may have been faster.
      if (half.compare_exchange_strong(next, made.get())) next = made.release();
    }
    cell = next;
  }
  return {};
}

}  // namespace RotConfSpace
