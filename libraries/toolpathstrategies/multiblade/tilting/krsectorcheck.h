// Whether what a tool does in one sector of a wheel serves another one.
#pragma once

#include <memory>
#include <vector>

#include "toolpathstrategies/multiblade/cuts/krslice.h"
#include "toolpathstrategies/multiblade/cuts/krtoolpositioncreator.h"
#include "toolpathstrategies/multiblade/tilting/krnewtilter.h"

namespace RotConfSpace {

// Refers to what it is given. Turns are about the part, in radians.
class krSectorCheck {
 public:
  using Slices = std::vector<std::shared_ptr<krSlice>>;
  // A place in a gap or beside it.
  using krGap = std::shared_ptr<const krToolPosition>;

  krSectorCheck(const krNewTilter& tilter, const misc::krAutoPointer<krToolPositionCreator>& creator)
      : tilter_(tilter), params_(tilter.GetParams()), creator_(creator) {}

  // Whether tools pass all these slices without touching anything, as they stand.
  bool AreFree(const Slices& slices) const;
  // The same for slices that were turned about the part, from where they are known to be free.
  bool AreFree(const Slices& slices, double turn) const;

  // How far the middles of the cuts are from clamps and the like.
  double GetRoom(const Slices& slices) const;

  // Whether slices that are turned about the part so far lie beside the same blades again, whatever else
  // stands there.
  bool MeetsSameBlades(double turn) const;
  // Whether they lie in a sector that is the same but for how it is parted into triangles.
  bool MeetsLikeSector(double turn) const;

  std::vector<krGap> FindGaps(const Slices& before, const Slices& after) const;
  // Whether tools can lean no more freely there either when the gaps are turned about the part. What stands
  // beside one channel only must not leave gaps in others.
  bool HasGaps(const std::vector<krGap>& gaps, double turn) const;

 private:
  const krNewTilter& tilter_;
  const krNewTilterParams& params_;
  const misc::krAutoPointer<krToolPositionCreator>& creator_;
};

}  // namespace RotConfSpace
