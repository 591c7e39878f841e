// Writes the values of the geometry model into a binary file.
//
// The current layout is the only one that is written. The file keeps the version; records have no head of
// their own. Meshes that occur more than once in one writer's stream are written once.
#pragma once

#include <utility>

#include "cadcam/binary/krbotools.h"
#include "cadcam/geometry/krcontrolnet.h"
#include "cadcam/toolpath/krtoolpath.h"
#include "mathdef/krcoordinatesystem.h"

namespace cadcam {

class KR_EXPORT krBOCadcamTypes {
 public:
  explicit krBOCadcamTypes(misc::krBinOutputStream& stream, bool compact = false)
      : basic_(stream, compact), helper_(stream, compact), tools_(stream, compact) {}

  krBOHelper& GetHelper() { return helper_; }

  krBOCadcamTypes& operator<<(const std::pair<unsigned int, unsigned int>& values);
  krBOCadcamTypes& operator<<(const krTPoint2d<double>& point);
  krBOCadcamTypes& operator<<(const krControlPoint& point);
  krBOCadcamTypes& operator<<(const krUVControlPoint& point);
  krBOCadcamTypes& operator<<(const std::pair<krTPoint3d<double>, krTPoint3d<double>>& corners);
  krBOCadcamTypes& operator<<(const kr2dControlMatrix& matrix);
  krBOCadcamTypes& operator<<(const krUVKnotVectors& knots);
  krBOCadcamTypes& operator<<(measures::krUnitsFactory::Units units);
  // Without the marks of marked moves and without markers of type 4. Moves of no known kind raise 2637, and a
  // helix without moves raises.
  krBOCadcamTypes& operator<<(const krToolPath& toolPath);
  krBOCadcamTypes& operator<<(const krTool& tool);

 private:
  misc::krBOBasicTypes basic_;
  krBOHelper helper_;
  krBOTools tools_;
};

}  // namespace cadcam
