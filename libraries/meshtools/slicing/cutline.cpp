/*
 * Closes cut lines and tells which way their two ends point. Both directions come from one
 * template, which walks forwards from the start or, with reverse iterators, backwards from the
 * end.
 */
#include "meshtools/slicing/cutline.h"

namespace meshtools {
namespace {

// Looks three different points into the line, so that one short segment doesn't turn the direction.
template <class Iterator>
cadcam::krTPoint3d<double> GetOutwardDirection(Iterator at, Iterator end) {
  if (end - at < 2) return {};
  const cadcam::krTPoint3d<double> first = at->position;
  cadcam::krTPoint3d<double> inner = first;
  ++at;
  // Positions A, A, B, C, D give A - D: the inner loop passes over copies of the first point
  // without counting them.
  for (int i = 0; i < 3 && at != end; ++i) {
    do inner = (at++)->position;
    while (inner == first && at != end);
  }
  return first - inner;
}

}  // namespace

bool IsClosed(const CutLine& line) {
  return !line.empty() && line.front().position == line.back().position;
}

void Close(CutLine& line) {
  if (line.empty() || IsClosed(line)) return;
  const CutLinePoint first = line.front();
  while (line.size() > 1 && SquaredDistance(line.back().position, first.position) <= 1e-24) line.pop_back();
  // The copy makes the ends exactly equal, which is what IsClosed compares.
  line.push_back(first);
}

cadcam::krTPoint3d<double> GetStartDirection(const CutLine& line) {
  return GetOutwardDirection(line.begin(), line.end());
}

cadcam::krTPoint3d<double> GetEndDirection(const CutLine& line) {
  return GetOutwardDirection(line.rbegin(), line.rend());
}

}  // namespace meshtools
