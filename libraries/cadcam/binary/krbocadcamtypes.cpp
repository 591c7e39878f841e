/*
 * Passes the values of the geometry model on to three writers that share one stream: arrays and
 * counts to basic_, corners and units to helper_, tools to tools_. Records follow each other in
 * the order of the calls. The tool writer is built from the stream and not from helper_, so it
 * numbers its meshes by itself.
 */
#include "cadcam/binary/krbocadcamtypes.h"

#include "cadcam/binary/krbotoolpath.h"

namespace cadcam {

krBOCadcamTypes& krBOCadcamTypes::operator<<(const std::pair<unsigned int, unsigned int>& values) {
  // Full width in compact files too.
  basic_.GetStream().Write(&values.first, sizeof values.first);
  basic_.GetStream().Write(&values.second, sizeof values.second);
  return *this;
}

krBOCadcamTypes& krBOCadcamTypes::operator<<(const krTPoint2d<double>& point) {
  // The count is in elements, not in doubles, so it is 1 for a point whatever number of
  // coordinates it has.
  basic_.WriteArray<double>(&point, 1);
  return *this;
}

krBOCadcamTypes& krBOCadcamTypes::operator<<(const krControlPoint& point) {
  basic_.WriteArray<double>(&point, 1);
  return *this;
}

krBOCadcamTypes& krBOCadcamTypes::operator<<(const krUVControlPoint& point) {
  basic_.WriteArray<double>(&point, 1);
  return *this;
}

krBOCadcamTypes& krBOCadcamTypes::operator<<(
    const std::pair<krTPoint3d<double>, krTPoint3d<double>>& corners) {
  helper_ << corners.first << corners.second;
  return *this;
}

krBOCadcamTypes& krBOCadcamTypes::operator<<(const kr2dControlMatrix& matrix) {
  // Rows carry no length of their own: a matrix of 2 rows and 3 columns gives 2, 3 and then six
  // elements, row by row.
  basic_.Write<uint64_t>(matrix.GetRowCount());
  basic_.Write<uint64_t>(matrix.GetColumnCount());
  for (size_t row = 0; row < matrix.GetRowCount(); ++row) {
    basic_.WriteArray<double>(matrix[row].data(), matrix[row].size());
  }
  return *this;
}

krBOCadcamTypes& krBOCadcamTypes::operator<<(const krUVKnotVectors& knots) {
  const std::vector<double> u = knots.GetUKnots(), v = knots.GetVKnots();
  // Both counts stand before both lists, so 4 and 6 knots give 4, 6, the four of u and the six of
  // v.
  basic_.Write<uint64_t>(u.size());
  basic_.Write<uint64_t>(v.size());
  basic_.WriteArray<double>(u.data(), u.size());
  basic_.WriteArray<double>(v.data(), v.size());
  return *this;
}

krBOCadcamTypes& krBOCadcamTypes::operator<<(measures::krUnitsFactory::Units units) {
  helper_ << static_cast<uint32_t>(units);
  return *this;
}

krBOCadcamTypes& krBOCadcamTypes::operator<<(const krToolPath& toolPath) {
  WriteToolPath(basic_, toolPath);
  return *this;
}

krBOCadcamTypes& krBOCadcamTypes::operator<<(const krTool& tool) {
  tools_ << tool;
  return *this;
}

}  // namespace cadcam
