// Lists of curves and surfaces in streams of their own, with the head of a job file.
#pragma once

#include "misc/streams/krbinstream.h"
#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"

namespace serialization {

KR_EXPORT void SerializeCurvArray(misc::krBinOutputStream& stream, const krCurvArray& curves);
KR_EXPORT void SerializeSurfaceArray(misc::krBinOutputStream& stream, const krSurfArray& surfaces);
// A stream without such a head raises krKRShapeDepotException 2013, one of a later version 2335, one that
// ends early 2018.
KR_EXPORT misc::krAutoPointer<const krCurvArray> DeserializeCurvArray(misc::krBinInputStream& stream);
KR_EXPORT misc::krAutoPointer<const krSurfArray> DeserializeSurfaceArray(misc::krBinInputStream& stream);

}  // namespace serialization
