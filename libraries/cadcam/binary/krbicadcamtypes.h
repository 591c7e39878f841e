// Reads the values of the geometry model from a binary file of any version.
#pragma once

#include "cadcam/binary/krbihelper.h"
#include "cadcam/binary/krbitools.h"
#include "cadcam/binary/krtoolmeshset.h"
#include "cadcam/geometry/krcontrolnet.h"
#include "cadcam/toolpath/kraxisposition.h"
#include "cadcam/toolpath/krtoolpath.h"
#include "mathdef/krcoordinatesystem.h"

namespace cadcam {

// Every operation raises 2018 when the data ends early.
class KR_EXPORT krBICadcamTypes2 {
 public:
  static constexpr uint32_t kOldestVersion = 3;

  // Values that an old file lacks are added to the list, which must outlive the reader. A version outside
  // 3 to the current one raises 2335.
  krBICadcamTypes2(misc::krBinInputStream& stream, const krBinaryFormat& format,
                   std::vector<misc::krBILostData>& lostData);
  // Raises 2335 with both versions in its text.
  static void CheckVersion(uint32_t version);

  krBIHelper& GetHelper() { return helper_; }

  krBICadcamTypes2& operator>>(int32_t& value);
  krBICadcamTypes2& operator>>(krTPoint2d<double>& point);
  krBICadcamTypes2& operator>>(krTPoint3d<double>& point);
  krBICadcamTypes2& operator>>(krControlPoint& point);
  krBICadcamTypes2& operator>>(kr2dControlMatrix& matrix);
  krBICadcamTypes2& operator>>(kr2dWeightMatrix& matrix);
  krBICadcamTypes2& operator>>(kr2dPoint3dMatrix& matrix);
  krBICadcamTypes2& operator>>(krUVKnotVectors& knots);
  // Any two opposite corners.
  krBICadcamTypes2& operator>>(kr3dBoundingBox<double>& box);
  // Points that repeat the one before are dropped.
  krBICadcamTypes2& operator>>(std::vector<krTPoint3d<double>>& points);
  krBICadcamTypes2& operator>>(krCoordinateSystem& frame);
  krBICadcamTypes2& operator>>(measures::krUnitsFactory::Units& units);
  // Replaces the toolpath, or leaves it as it is when the data are damaged. Its units stay where an old file
  // has none.
  krBICadcamTypes2& operator>>(krToolPath& toolPath);
  // The units serve files that store none.
  krBICadcamTypes2& ReadTool(misc::krAutoPointer<krTool>& tool, measures::krUnitsFactory::Units defaultUnits);
  krBICadcamTypes2& operator>>(krToolMeshSet& set);
  // Appends to the positions. One with another number of axes than the first raises 2156.
  krBICadcamTypes2& operator>>(std::vector<krAxisPosition>& positions);

 protected:
  template <class Net, class Element>
  krBICadcamTypes2& ReadNet(Net& net);

  misc::krBIBasicTypes basic_;
  krBIHelper helper_;
  krBITools tools_;  // checks the version
};

}  // namespace cadcam
