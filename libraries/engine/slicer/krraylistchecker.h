// Whether places on a layer collide, by the rays that were made for it.
#pragma once

#include <vector>

#include "engine/slicer/krrotaryconfigurationspace.h"

namespace RotConfSpace {

class KR_EXPORT krRayListChecker {
 public:
  // The rays stand in rising v and don't change any more.
  krRayListChecker(const misc::krAutoPointer<std::list<krRay>>& rays, bool isPeriodic);

  // Between two rays the ends of intervals run straight along their links, as the outlines do: with stairs
  // for walls there would be free pockets between the two. Where none leads upwards, the ray below the place
  // decides. At and below the first ray and above the last one all is free. Any number of threads may ask at
  // once.
  bool Check(double u, double v) const;

 private:
  misc::krAutoPointer<std::list<krRay>> rays_;
  std::vector<const krRay*> order_;
  bool isPeriodic_;
};

}  // namespace RotConfSpace
