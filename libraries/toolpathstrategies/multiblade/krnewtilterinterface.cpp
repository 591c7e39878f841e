#include "toolpathstrategies/multiblade/krnewtilterinterface.h"

#include <set>
#include <vector>

#include "misc/krparallelfor.h"
#include "platform/tpengine/impeller/krforeachslice.h"

namespace RotConfSpace {
namespace {

// Areas may share their slices with blades, and with each other.
class SliceCollector : public krForEachSlice {
 public:
  void operator()(krSlice& slice) override {
    if (seen_.insert(&slice).second) slices.push_back(&slice);
  }

  std::vector<krSlice*> slices;

 private:
  std::set<krSlice*> seen_;
};

}  // namespace

void krNewTilterInterface::Do(krImpellerLayer& layer) const {
  SliceCollector collector;
  collector.Do(layer);
  const std::vector<krSlice*>& slices = collector.slices;
  misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(slices.size()),
                      [&](int32_t i) { (*this)(*slices[static_cast<size_t>(i)]); });
}

void krNewTilterInterface::TiltSliceKeepingEnds(krSlice& slice, bool keepEnds, double clearance) const {
  TiltCuts(slice, {.keepMarks = keepEnds, .clearance = clearance});
}

bool krNewTilterInterface::TestSlice(krSlice& slice) const {
  return TiltCuts(slice, {.checkFirst = true});
}

void krNewTilterInterface::SetProgress(const Progress& progress) {
  krNewTilterParams params = tilter_.GetParams();
  params.progress = progress;
  tilter_ = krNewTilter(params);
}

bool krNewTilterInterface::TiltCuts(krSlice& slice, const krNewTilter::krRun& run) const {
  bool areFree = true;
  for (auto cut = slice.begin(); cut != slice.end(); ++cut) areFree &= tilter_.TiltCut(slice, cut, run);
  return areFree;
}

}  // namespace RotConfSpace
