/*
 * Round-trips small cadcam values through one in-memory stream and compares what comes back. The
 * first test writes with krBOCadcamTypes, adds some records by hand and rereads them all with
 * krBICadcamTypes2, so reading must follow the order of writing. The second test feeds refused
 * versions and net sizes to the reader.
 */
#include <gtest/gtest.h>

#include "cadcam/binary/krbicadcamtypes.h"
#include "cadcam/binary/krbocadcamtypes.h"

namespace {

using namespace cadcam;
using Point = krTPoint3d<double>;

TEST(krCadcamTypes, SmallValuesComeBack) {
  kr2dControlMatrix matrix(2, 3);
  for (int i = 0; i < 6; ++i) matrix[i / 3][i % 3] = {i + .1, i + .2, i + .3, i + .4};
  krUVKnotVectors knots(2, 3);
  knots.SetUKnot(1, 0.5);
  knots.SetVKnot(2, 0.75);
  misc::krMemoryIOStream stream;
  krBOCadcamTypes writer(stream);
  writer << matrix;
  // Two 8-byte dimensions make 16 bytes, and each of the 6 control points takes four 8-byte
  // doubles, 32 bytes.
  EXPECT_EQ(stream.GetSize(), 16 + 6 * 32);
  writer << knots << std::pair(Point(4, 1, 6), Point(1, 5, 3)) << measures::krUnitsFactory::Inch
         << krTPoint2d<double>(8, 9);
  // The repeated point is written on purpose: three go in, but only two come back.
  writer.GetHelper() << std::vector<Point>{{1, 2, 3}, {1, 2, 3}, {4, 5, 6}};

  // Nothing writes these: a frame, and nets of one row and two columns.
  const krCoordinateSystem frame({1, 2, 3}, {0, 4, 0}, {5, 0, 0}, {0, 0, 6});
  for (const Point& p : {frame.GetOrigin(), frame.GetXAxis(), frame.GetYAxis(), frame.GetZAxis()})
    writer.GetHelper() << p;
  const uint64_t size[] = {1, 2};
  const double weights[] = {0.5, 0.25};
  stream.Write(size, sizeof size);
  stream.Write(weights, sizeof weights);
  // The same pair of sizes heads the net of points, whose two points the pair below writes bare,
  // without a count.
  stream.Write(size, sizeof size);
  writer << std::pair(Point(1, 2, 3), Point(4, 5, 6));

  stream.SetReadPosition(0);
  std::vector<misc::krBILostData> lostData;
  krBICadcamTypes2 reader(stream, {}, lostData);
  kr2dControlMatrix readMatrix(1, 1);
  krUVKnotVectors readKnots(1, 1);
  kr3dBoundingBox<double> box;
  measures::krUnitsFactory::Units units;
  krTPoint2d<double> point;
  std::vector<Point> points;
  krCoordinateSystem readFrame;
  kr2dWeightMatrix readWeights(1, 1);
  kr2dPoint3dMatrix readPoints(1, 1);
  reader >> readMatrix >> readKnots >> box >> units >> point >> points;
  reader >> readFrame >> readWeights >> readPoints;
  EXPECT_EQ(readFrame, frame);
  EXPECT_EQ(readWeights[0], (std::vector<double>{0.5, 0.25}));
  EXPECT_EQ(readPoints[0], (std::vector<Point>{{1, 2, 3}, {4, 5, 6}}));
  EXPECT_EQ(readMatrix, matrix);
  EXPECT_EQ(readKnots.GetUKnots(), knots.GetUKnots());
  EXPECT_EQ(readKnots.GetVKnots(), knots.GetVKnots());
  EXPECT_EQ(box, kr3dBoundingBox<double>({1, 1, 3}, {4, 5, 6}));
  EXPECT_EQ(units, measures::krUnitsFactory::Inch);
  EXPECT_EQ(point, krTPoint2d<double>(8, 9));
  EXPECT_EQ(points, (std::vector<Point>{{1, 2, 3}, {4, 5, 6}}));
  EXPECT_EQ(stream.GetReadPosition(), stream.GetSize());
}

TEST(krCadcamTypes, RefusesVersionsAndCounts) {
  std::vector<misc::krBILostData> lostData;
  misc::krMemoryIOStream stream;
  for (const uint32_t version : {2u, 2243u}) {
    EXPECT_THROW(krBICadcamTypes2(stream, {.version = version}, lostData), krcadcamException);
  }
  EXPECT_NO_THROW(krBICadcamTypes2(stream, {.version = 3}, lostData));
  // Two pairs of row and column counts: 1 by 2^64 - 1, and from byte 16 on 0 by 5. They raise
  // different exception types, and the matrix must keep its one row.
  const uint64_t counts[] = {1, ~uint64_t{0}, 0, 5};
  stream.Write(counts, sizeof counts);
  stream.SetReadPosition(0);
  krBICadcamTypes2 reader(stream, {}, lostData);
  kr2dPoint3dMatrix matrix(1, 1);
  EXPECT_THROW(reader >> matrix, krmiscException);
  stream.SetReadPosition(16);
  EXPECT_THROW(reader >> matrix, krcadcamException);
  EXPECT_EQ(matrix.GetRowCount(), 1);
}

}  // namespace
