/*
 * Splices detours into a cut by gathering a second list of points, which replaces the cut's own in
 * Finish.
 */
#include "engine/link/krdetouredcut.h"

void krDetouredCut::Add(size_t point, const CContour& detour) {
  if (collisions_.IsCollide(detour)) return;
  stock_.TakeOut(detour.points);
  for (; passed_ <= point; ++passed_) all_.push_back(points_[passed_]);
  // Its first point repeats the cut's.
  all_.insert(all_.end(), detour.points.begin() + 1, detour.points.end());
}

void krDetouredCut::Finish() {
  if (passed_ == 0) return;
  all_.insert(all_.end(), points_.begin() + static_cast<std::ptrdiff_t>(passed_), points_.end());
  points_ = std::move(all_);
}
