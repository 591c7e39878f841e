/*
 * Applies an affine map to a mesh in three passes: points, corner normals, then face normals. Both
 * public overloads hand their linear part and a function that moves one point to a shared helper,
 * which derives the matrix for normals itself. Each pass cuts its array into blocks that threads
 * can work on separately.
 */
#include "cadcam/mesh/transformmesh.h"

#include "misc/threads/krparallelfor.h"

namespace cadcam {
namespace {

// Calls change(element) for all elements, on several threads where there are many.
template <class Element, class Function>
void ForEach(std::vector<Element>& elements, Function change) {
  constexpr size_t kBlock = 1 << 16;
  // Rounds up: 65537 elements make two blocks, the second with one element, and an empty vector
  // makes none.
  const size_t blocks = (elements.size() + kBlock - 1) / kBlock;
  misc::krParallelFor({}, 0, static_cast<int32_t>(blocks), [&](int32_t block) {
    const size_t begin = block * kBlock, end = std::min(elements.size(), begin + kBlock);
    for (size_t i = begin; i < end; ++i) change(elements[i]);
  });
}

template <class T>
krMatrix<T, 3, 3> Transpose(const krMatrix<T, 3, 3>& matrix) {
  krMatrix<T, 3, 3> result;
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) result(i, j) = matrix(j, i);
  }
  return result;
}

// Moves the points by a function whose linear part is the matrix.
template <class T, class Function>
void Transform(krTMesh<T>& mesh, const krMatrix<T, 3, 3>& matrix, Function movePoint) {
  // Inverting comes before the first change, so a singular matrix raises while the mesh is still
  // as it was. The transposed inverse keeps normals perpendicular under uneven scaling too.
  const krMatrix<T, 3, 3> normalMatrix = Transpose(matrix.Inverse());
  mesh.ChangePoints([&](auto& points) { ForEach(points, movePoint); });
  mesh.ChangeNormals([&](auto& normals) { ForEach(normals, [&](auto& n) { n.Rotate(normalMatrix); }); });
  mesh.ChangeTriangles([&](auto& triangles) {
    ForEach(triangles, [&](auto& triangle) { triangle.normal.Rotate(normalMatrix); });
  });
}

}  // namespace

template <class T>
void TransformMesh(krTMesh<T>& mesh, const krMatrix<T, 4, 4>& matrix) {
  krMatrix<T, 3, 3> linear;
  for (int column = 0; column < 3; ++column) linear.SetColumn(column, matrix.GetColumn(column));
  Transform(mesh, linear, [&](krTPoint3d<T>& p) { p.Transform(matrix); });
}
// The template's body stands in this source file, so other sources can link only the types
// instantiated here.
template KR_EXPORT void TransformMesh(krTMesh<float>&, const krMatrix<float, 4, 4>&);
template KR_EXPORT void TransformMesh(krTMesh<double>&, const krMatrix<double, 4, 4>&);

void TransformMesh(krTMesh<double>& mesh, const krMatrix<double, 3, 3>& matrix,
                   const krTPoint3d<double>& translation) {
  Transform(mesh, matrix, [&](krTPoint3d<double>& p) { p.RotateAndTranslate(matrix, translation); });
}

}  // namespace cadcam
