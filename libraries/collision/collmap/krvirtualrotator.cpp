/*
 * Sets up the frame about the origin from the normalized axis.
 */
#include "collision/collmap/krvirtualrotator.h"

namespace collMap {

krVirtualRotator::krVirtualRotator(const Point& axis) : space_({}, axis.Normalized()) {}

}  // namespace collMap
