// A contour that is known by how it's made from others: offset, between two, or the higher of two. It's made
// when it is asked for, as exactly as it is asked for.
//
// Contours never change, and any number of threads may ask them. Offsets are put together as far as possible:
// only real contours are offset, and each once.
#pragma once

#include "misc/krautopointer.h"

namespace RotConfSpace {

class krContour;

class KR_EXPORT krVirtualContour {
 public:
  using Contour = misc::krAutoPointer<krContour>;
  using VirtualContour = misc::krAutoPointer<krVirtualContour>;

  virtual ~krVirtualContour() = default;

  // A new contour, or none where an offset leaves nothing.
  virtual Contour GetContour(double tolerance) const = 0;
  // The largest number of offsets one after the other. Each may use up the tolerance.
  virtual int GetOffsetDepth() const = 0;
  // This contour moved on by the distance.
  virtual VirtualContour Offset(double distance) const = 0;

  static VirtualContour CreateReal(const Contour& contour);
  // No distance gives the source itself.
  static VirtualContour CreateOffset(const VirtualContour& source, double distance);
  // The weight runs from 0, the first, to 1, the second.
  static VirtualContour CreateMorph(const VirtualContour& first, const VirtualContour& second, double weight);
  static VirtualContour CreateTop(const VirtualContour& first, const VirtualContour& second);
};

}  // namespace RotConfSpace
