/*
 * Builds shape records byte by byte in memory, reads them in double and float precision, and
 * checks volume, top and that the record is used up to its last byte. A record is the type code,
 * then the values, then a face count for the types that have one.
 */
#include "cadcam/binary/krbi3dshape.h"

#include <gtest/gtest.h>

#include <numbers>

namespace {

using namespace cadcam;
constexpr double kPi = std::numbers::pi;

// The volume tells the radii apart, the box the centres.
template <class T>
void ExpectShape(int32_t type, std::initializer_list<T> values, bool hasFaces, double volume, double top) {
  SCOPED_TRACE(type);
  misc::krMemoryIOStream stream;
  stream.Write(&type, sizeof type);
  stream.Write(values.begin(), values.size() * sizeof(T));
  const int32_t faces = 3;
  if (hasFaces) stream.Write(&faces, sizeof faces);
  stream.SetReadPosition(0);
  const auto shape = krBI3dShape<T>(stream, {}).Read();
  EXPECT_EQ(stream.GetReadPosition(), stream.GetSize());
  EXPECT_NEAR(shape->GetVolume(), volume, 1e-3);
  EXPECT_NEAR(shape->GetBoundingBox().max.z, top, 1e-4);
  const auto line = shape.template DynamicCast<krCenterlineShape<T>>();
  // A shape without a centre line has no face count to compare, so 3 is put in and the check
  // passes.
  EXPECT_EQ(line.IsSet() ? line->GetFaces() : 3, 3);
}

template <class T>
void ExpectAllShapes() {
  // The volume is 4 * 5 * 6 = 120. The third value is the height of the centre, so the top is at 3
  // + 6 / 2 = 6.
  ExpectShape<T>(0, {1, 2, 3, 4, 5, 6, 0, 0, 1, 0}, false, 120, 6);
  ExpectShape<T>(1, {1, 2, 3, 4}, false, kPi * 256 / 3, 7);
  ExpectShape<T>(2, {0, 0, 1, 0, 0, 4, 2}, true, kPi * 12, 4);
  ExpectShape<T>(3, {0, 0, 1, 2, 0, 0, 4}, true, kPi * 4, 4);
  // Radii 2 and 1 over a height of 4 - 1 = 3 give pi * 3 / 3 * (4 + 2 + 1) = 7 pi.
  ExpectShape<T>(4, {0, 0, 1, 0, 0, 4, 2, 1}, true, kPi * 7, 4);
}

TEST(krBI3dShape, ReadsAllKindsInBothPrecisions) {
  ExpectAllShapes<double>();
  ExpectAllShapes<float>();
  misc::krMemoryIOStream stream;
  const int32_t unknown = 6;
  stream.Write(&unknown, sizeof unknown);
  stream.SetReadPosition(0);
  EXPECT_THROW(krBI3dShape<double>(stream, {}).Read(), misc::krException);
}

}  // namespace
