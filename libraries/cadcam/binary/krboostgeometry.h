// Saves and loads float contours and boxes in the library's Boost archives.
//
// Elements may be contours; whoever saves others gives their classes a serialize function and registers them
// with the archive. Contours that nest more than 200 deep are refused.
#pragma once

#include <boost/serialization/assume_abstract.hpp>
#include <boost/serialization/tracking.hpp>

#include "cadcam/geometry/kr2dcontour.h"
#include "misc/streams/krboostarchive.h"

namespace cadcam {

KR_EXPORT misc::krBOBoostArchive& SavePoint2d(misc::krBOBoostArchive& archive,
                                              const krTPoint2d<float>& point);
// An archive of a version that can't be read raises 2335.
KR_EXPORT misc::krBIBoostArchive& LoadPoint2d(misc::krBIBoostArchive& archive, krTPoint2d<float>& point);

template <class Archive>
void serialize(Archive&, kr2dGeometry<float>&, unsigned int) {}

KR_EXPORT void serialize(misc::krBOBoostArchive& archive, kr2dBoundingBox<float>& box, unsigned int);
KR_EXPORT void serialize(misc::krBIBoostArchive& archive, kr2dBoundingBox<float>& box, unsigned int);
KR_EXPORT void serialize(misc::krBOBoostArchive& archive, kr2dContour<float>& contour, unsigned int);
KR_EXPORT void serialize(misc::krBIBoostArchive& archive, kr2dContour<float>& contour, unsigned int version);

}  // namespace cadcam

BOOST_SERIALIZATION_ASSUME_ABSTRACT(cadcam::kr2dGeometry<float>)
BOOST_CLASS_VERSION(cadcam::kr2dContour<float>, 1)
BOOST_CLASS_VERSION(misc::krAutoPointer<cadcam::kr2dGeometry<float>>, 1)
BOOST_CLASS_TRACKING(misc::krAutoPointer<cadcam::kr2dGeometry<float>>, boost::serialization::track_never)
