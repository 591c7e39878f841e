/*
 * Builds a mesh of another precision from converted copies of points, normals and triangles, then
 * hands these to the target together with the source's units. Number and order of the elements
 * stay, so the indices hold in the new mesh too.
 */
#include "cadcam/mesh/krmeshconverter.h"
#include "platform/os/largepages.h"

#include <cmath>
#include <limits>

namespace cadcam::krMeshConverter {

namespace {

template <class T>
std::vector<krTPoint3d<T>> ConvertPoints(const std::vector<krTPoint3d<double>>& points) {
  std::vector<krTPoint3d<T>> result;
  os::ReserveLarge(result, points.size());
  for (const auto& [x, y, z] : points) {
    result.push_back({static_cast<T>(x), static_cast<T>(y), static_cast<T>(z)});
  }
  return result;
}

template <class T>
krTTriangle<T> ConvertTriangle(const krTTriangle<double>& triangle) {
  // Zero passes through with its sign; other values up to the smallest normal number of T are
  // flushed, so 1e-40 becomes 0 for float.
  const auto convert = [](double c) {
    return c != 0 && std::abs(c) <= double{std::numeric_limits<T>::min()} ? T(0) : static_cast<T>(c);
  };
  const auto& [a, b, c] = triangle.vertices;
  const auto& [x, y, z] = triangle.normal;
  krTTriangle<T> result(a, b, c, {convert(x), convert(y), convert(z)});
  std::copy_n(triangle.cornerNormals, 3, result.cornerNormals);
  return result;
}

template <class T>
void Convert(const krTMesh<double>& source, krTMesh<T>& target) {
  std::vector<krTTriangle<T>> triangles;
  os::ReserveLarge(triangles, source.GetNumberOfTriangles());
  for (const auto& triangle : source.GetTriangles()) triangles.push_back(ConvertTriangle<T>(triangle));
  // Read before the target changes, as DoubleToDouble may be given the same mesh twice.
  const auto units = source.GetUnits();
  target.SetArrays(ConvertPoints<T>(source.GetPoints()), std::move(triangles),
                   ConvertPoints<T>(source.GetNormals()));
  target.ChangeUnits(units, true);
}

}  // namespace

void DoubleToFloat(const krTMesh<double>& source, krTMesh<float>& target) {
  Convert(source, target);
}
void DoubleToDouble(const krTMesh<double>& source, krTMesh<double>& target) {
  Convert(source, target);
}

}  // namespace cadcam::krMeshConverter
