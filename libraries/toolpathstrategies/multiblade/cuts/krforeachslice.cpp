/*
 * Leads a subclass's work from a layer down to single slices and cuts. Do splits what it is given
 * until it reaches the call operator. The pointers to the current slice, blade and area are set
 * before the work and emptied after the walk, so they keep nothing alive later.
 */
#include "toolpathstrategies/multiblade/cuts/krforeachslice.h"

#include <iterator>

namespace RotConfSpace {

void krForEachSlice::Do(krDirRoughingArea& area) {
  for (const auto& [place, slice] : area) {
    currentSlice_ = slice;
    (*this)(*slice);
  }
  currentSlice_.reset();
}

void krForEachSlice::Do(krRoughingArea& area) {
  for (const auto& part : {area.first, area.second}) {
    if (part) Do(*part);
  }
}

void krForEachSlice::Do(krRoughingAreas& areas) {
  for (const auto& area : areas) {
    currentArea_ = area;
    Do(*area);
  }
  currentArea_.reset();
}

void krForEachSlice::Do(krBlades& blades) {
  for (const auto& blade : blades) {
    currentBlade_ = blade;
    for (const auto& slice : *blade) {
      currentSlice_ = slice;
      (*this)(*slice);
    }
  }
  currentBlade_.reset();
  currentSlice_.reset();
}

void krForEachSlice::Do(krImpellerLayer& layer) {
  Do(layer.GetBlades());
  Do(layer.GetRoughAreas());
}

void krForEachSliceAndCut::operator()(krSlice& slice) {
  // The cursor is a member, so work that inserts parts can move it onto the last of them and the
  // walk goes on behind.
  for (currentCut_ = slice.begin(); currentCut_ != slice.end(); ++currentCut_) {
    const auto cut = *currentCut_;  // the work may take it out of the slice
    (*this)(slice, *cut);
  }
}

}  // namespace RotConfSpace
