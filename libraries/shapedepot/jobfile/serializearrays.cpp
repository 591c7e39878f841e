/*
 * Writes a list of curves or surfaces with one Code call on a krBinOutput and reads it back with
 * one on a krBinInput. Both readers go through the same template, so they differ only in the type
 * of the list.
 */
#include "shapedepot/jobfile/serializearrays.h"

#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"

namespace serialization {
namespace {

// Such streams have no checksum.
template <class T>
misc::krAutoPointer<const T> Read(misc::krBinInputStream& stream) {
  // krBinInput needs a place for its records of lost data, but they end with this call, so a
  // caller gets only the geometry.
  std::vector<misc::krBILostData> lostData;
  T geometry;
  krBinInput(stream, lostData, true).Code(geometry);
  return misc::MakeAutoPointer<const T>(geometry);
}

}  // namespace

void SerializeCurvArray(misc::krBinOutputStream& stream, const krCurvArray& curves) {
  krBinOutput(stream).Code(curves);
}

void SerializeSurfaceArray(misc::krBinOutputStream& stream, const krSurfArray& surfaces) {
  krBinOutput(stream).Code(surfaces);
}

misc::krAutoPointer<const krCurvArray> DeserializeCurvArray(misc::krBinInputStream& stream) {
  return Read<krCurvArray>(stream);
}

misc::krAutoPointer<const krSurfArray> DeserializeSurfaceArray(misc::krBinInputStream& stream) {
  return Read<krSurfArray>(stream);
}

}  // namespace serialization
