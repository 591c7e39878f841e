/*
 * Measures how much of each slice runs on the surface and keeps the longest left, right and
 * all-round one. Do splits clones of the blades by t direction and passes each piece on with
 * currentSlice_ set, which the call operator stores. CreateRoughingArea then pairs the winning
 * sides, splitting the all-round slice first where that promises more.
 */
#include "toolpathstrategies/multiblade/finishing/krfindlongestonsurfaceslices.h"

#include "toolpathstrategies/multiblade/finishing/krpartitionbladeintoslices.h"

namespace RotConfSpace {
namespace {

// A step counts when the position it starts from is on the surface. Heights 0, 2 and 5 that are
// on, off and on, in a slice of length 6, give 2 + 1 = 3.
double GetOnSurfaceLength(const krSlice& slice) {
  double length = 0, start = 0;
  bool isOnSurface = false;
  for (const auto& cut : slice) {
    for (const auto& position : *cut) {
      const double height = cut->GetHeight() + position->GetHeight();
      if (isOnSurface) length += height - start;
      isOnSurface = position->IsOnSurface();
      start = height;
    }
  }
  return isOnSurface ? length + slice.GetLength() - start : length;
}

std::shared_ptr<krSlice> TowardsLeadingEdge(const krSlice& slice) {
  return slice.IsTrailingToLeading() ? slice.Clone() : slice.Reverse();
}

}  // namespace

void krFindLongestOnSurfaceSlices::Do(krBlades& blades) {
  for (const auto& blade : blades) {
    const auto copy = blade->Clone();
    krPartitionBladeIntoSlices::SplitSlicesByTDirection(*copy);
    for (const auto& slice : *copy) {
      currentSlice_ = slice;
      (*this)(*slice);
    }
  }
  currentSlice_.reset();
}

void krFindLongestOnSurfaceSlices::operator()(krSlice& slice) {
  slice.SetHeights();
  const double length = GetOnSurfaceLength(slice);
  Longest& longest = slice.IsLeft() ? left_ : slice.IsRight() ? right_ : allAround_;
  // The first slice is taken even with length 0; of equal ones the earlier stays.
  if (!longest.slice || length > longest.length) longest = {length, currentSlice_};
}

// Whether it gave both sides of a blade.
bool krFindLongestOnSurfaceSlices::SplitAllAround() {
  krBlade blade;
  blade.push_back(allAround_.slice->Clone());
  krPartitionBladeIntoSlices::SplitSlicesByTDirection(blade);
  if (blade.size() != 2) return false;
  for (const auto& slice : blade) (slice->IsLeft() ? left_ : right_).slice = slice;
  return true;
}

std::shared_ptr<krDirRoughingArea> krFindLongestOnSurfaceSlices::CreateRoughingArea(krImpellerLayer& layer) {
  layer.GetBlades().Filter();
  layer.GetRoughAreas().Filter();
  krFindLongestOnSurfaceSlices finder;
  finder.Do(layer);
  // These are references, so the sides that SplitAllAround fills in are seen in the check below.
  const Longest &left = finder.left_, &right = finder.right_, &allAround = finder.allAround_;
  // An all-round length of 10 beats sides of 4 and 5, but not 6 and 5.
  const bool needsSplit =
      allAround.slice && (!left.slice || !right.slice || allAround.length > left.length + right.length);
  if ((needsSplit && !finder.SplitAllAround()) || !left.slice || !right.slice) return {};

  auto area = std::make_shared<krDirRoughingArea>();
  (*area)[0] = TowardsLeadingEdge(*right.slice);
  (*area)[1] = TowardsLeadingEdge(*left.slice);
  area->Filter();
  return area->empty() ? nullptr : area;
}

}  // namespace RotConfSpace
