/*
 * Reads points, curves and triangle meshes in the layouts of old and new files. From version 789
 * on a mesh is first looked up by its number in the map for its precision, and only a new one has
 * its body read: units, then either triangles with points of their own or a list of points and
 * triangles that index it. Curves go to geometry_ and floatGeometry_, which work on the same
 * stream as basic_, so calls must follow the order of the file. The maps live as long as the
 * reader, so one reader has to serve all records that share mesh numbers.
 */
#include "cadcam/binary/krbihelper.h"

#include <algorithm>
#include <cstring>

#include "cadcam/mesh/krtrianglecollector.h"
#include "platform/os/largepages.h"

namespace cadcam {

namespace {

// Files up to this version hold each triangle with its own three points.
constexpr uint32_t kFirstIndexed = 101, kFirstWithCornerNormals = 961;

// A triangle as it stands in today's files.
template <class T>
constexpr size_t kTriangleSize = 3 * 8 + 3 * sizeof(T) + 3 * 4;

// Refuses an index past the points before narrowing it, since the cut to 32 bits could make a
// wrong one look right: 4294967297 would become 1.
void SetVertex(uint32_t& vertex, uint64_t stored, size_t points) {
  if (stored >= points) throw krcadcamException(2052);
  vertex = static_cast<uint32_t>(stored);
}

// Takes one triangle out of a block and returns the place of the next. With double precision a
// triangle fills 60 bytes, so the 8-byte indices of the second one start off an 8-byte boundary;
// memcpy copes with that where a cast pointer would not.
template <class T>
const char* Unpack(const char* position, size_t points, krTTriangle<T>& triangle) {
  const auto get = [&](auto& value) {
    std::memcpy(&value, position, sizeof value);
    position += sizeof value;
  };
  for (uint32_t& vertex : triangle.vertices) {
    uint64_t stored;
    get(stored);
    SetVertex(vertex, stored, points);
  }
  get(triangle.normal);
  get(triangle.cornerNormals);
  return position;
}

}  // namespace

krBIHelper::krBIHelper(misc::krBinInputStream& stream, const krBinaryFormat& format)
    : basic_(stream, format.widths),
      format_(format),
      geometry_(stream, format),
      floatGeometry_(stream, format) {}

krBIHelper& krBIHelper::operator>>(int32_t& value) {
  basic_.Read(value);
  return *this;
}

krBIHelper& krBIHelper::operator>>(krTPoint3d<double>& point) {
  for (int i = 0; i < 3; ++i) basic_.Read(point[i]);
  return *this;
}

krBIHelper& krBIHelper::operator>>(std::vector<krTPoint3d<double>>& points) {
  points = ReadPoints<double>();
  return *this;
}

krBIHelper& krBIHelper::operator>>(misc::krAutoPointer<kr2dGeometry<double>>& geometry) {
  geometry = geometry_.Read();
  return *this;
}

krBIHelper& krBIHelper::operator>>(kr2dContour<double>& contour) {
  contour = geometry_.ReadContour();
  return *this;
}

krBIHelper& krBIHelper::operator>>(kr2dContour<float>& contour) {
  contour = floatGeometry_.ReadContour();
  return *this;
}

krBIHelper& krBIHelper::operator>>(kr2dPolyLine<double>& polyline) {
  if (format_.version >= 49) {
    polyline = geometry_.ReadPolyLine();
    return *this;
  }
  kr2dPolyLine<double> read;
  for (auto count = basic_.Read<uint32_t>(); count > 0; --count) read.AddPoint(geometry_.ReadRawPoint());
  polyline = read;
  return *this;
}

template <class T>
std::vector<krTPoint3d<T>> krBIHelper::ReadPoints() {
  std::vector<krTPoint3d<T>> points;
  basic_.ReadArray<T>(points, basic_.ReadSize());
  return points;
}

template <class T>
krBIHelper& krBIHelper::ReadMesh(misc::krAutoPointer<krTMesh<T>>& mesh, MeshMap<T>& known) {
  int64_t id = 0;
  if (format_.IsFrom(789)) {
    basic_.Read(id);
    if (id == 0) {
      mesh = {};
      return *this;
    }
    if (const auto found = known.find(id); found != known.end()) {
      mesh = found->second;
      return *this;
    }
  }
  auto read = misc::MakeAutoPointer<krTMesh<T>>(measures::krUnitsFactory::Metric);
  ReadBody(*read);
  // Entered only once the body is complete, so a read that fails leaves no half mesh to be found
  // under the number.
  if (id != 0) known.emplace(id, read);
  mesh = read;
  return *this;
}

template <class T>
void krBIHelper::ReadBody(krTMesh<T>& mesh) {
  if (format_.version >= kFirstWithMeshUnits) {
    mesh.ChangeUnits(static_cast<measures::krUnitsFactory::Units>(basic_.Read<int32_t>()));
  }
  format_.version < kFirstIndexed ? ReadSeparateTriangles(mesh) : ReadIndexedTriangles(mesh);
}

template <class T>
void krBIHelper::ReadSeparateTriangles(krTMesh<T>& mesh) {
  // Before version 10 there is a 32-bit count and no normal, so the normal is worked out from the
  // three corners.
  const bool hasNormals = format_.version >= 10;
  krTriangleCollector<T> triangles(kDefaultPrecision<T>);
  for (uint64_t count = hasNormals ? basic_.ReadSize() : basic_.Read<uint32_t>(); count > 0; --count) {
    krTPoint3d<T> p[4];
    for (int i = 0; i < (hasNormals ? 4 : 3); ++i) {
      for (int axis = 0; axis < 3; ++axis) basic_.Read(p[i][axis]);
    }
    triangles.AddTriangle(p[0], p[1], p[2], hasNormals ? p[3] : GetFaceNormal(p[0], p[1], p[2]));
  }
  if constexpr (std::is_same_v<T, double>) {
    mesh.Assign(triangles);
  } else {
    mesh.SetArrays(*triangles.GetPoints(), *triangles.GetTriangles(), {});
  }
}

template <class T>
void krBIHelper::ReadIndexedTriangles(krTMesh<T>& mesh) {
  constexpr uint64_t kBlock = 4096;
  std::vector<krTPoint3d<T>> points = ReadPoints<T>(), normals;
  const uint64_t count = basic_.ReadSize();
  const bool hasCornerNormals = format_.version >= kFirstWithCornerNormals;
  // Only when numbers aren't shortened and sizes take eight bytes does a triangle fill exactly
  // kTriangleSize bytes, 48 for float and 60 for double. Such files are read in blocks, others
  // field by field.
  const bool isCurrent = hasCornerNormals && !format_.widths.compact && format_.widths.eightByteSizes;

  std::vector<krTTriangle<T>> triangles;
  // Asking a file for its size costs more than reading a small mesh.
  if (count > kBlock)
    os::ReserveLarge(triangles,
                     std::min<uint64_t>(count, basic_.GetStream().GetSizeToReserve() / kTriangleSize<T>));
  std::vector<char> block;
  // Growing by at most 4096 triangles a round keeps a wrong count from claiming memory far beyond
  // the data: the read fails in the round where they end.
  while (triangles.size() < count) {
    const uint64_t more = std::min(kBlock, count - triangles.size());
    const size_t done = triangles.size();
    if (isCurrent) {
      block.resize(more * kTriangleSize<T>);
      basic_.ReadBytes(block.data(), block.size());
    }
    triangles.resize(done + more);
    const char* position = block.data();
    for (size_t i = done; i < triangles.size(); ++i) {
      krTTriangle<T>& triangle = triangles[i];
      if (isCurrent) {
        position = Unpack(position, points.size(), triangle);
        continue;
      }
      for (uint32_t& vertex : triangle.vertices) SetVertex(vertex, basic_.ReadSize(), points.size());
      for (int axis = 0; axis < 3; ++axis) basic_.Read(triangle.normal[axis]);
      if (!hasCornerNormals) continue;
      // A stored -1 becomes 4294967295 here, which the check after the loop turns into kNoNormal.
      for (uint32_t& normal : triangle.cornerNormals) normal = static_cast<uint32_t>(basic_.Read<int32_t>());
    }
  }
  if (hasCornerNormals) normals = ReadPoints<T>();
  // Joined meshes were once written with normal indices that led nowhere.
  for (krTTriangle<T>& triangle : triangles) {
    // Files before 961 bring no list of normals, so for them every index is out of range and
    // becomes kNoNormal.
    for (uint32_t& normal : triangle.cornerNormals)
      if (normal >= normals.size()) normal = kNoNormal;
  }
  mesh.SetArrays(std::move(points), std::move(triangles), std::move(normals));
}

// The header only declares the template, so the two precisions that its operators call are
// instantiated here.
template krBIHelper& krBIHelper::ReadMesh(misc::krAutoPointer<krTMesh<double>>&, MeshMap<double>&);
template krBIHelper& krBIHelper::ReadMesh(misc::krAutoPointer<krTMesh<float>>&, MeshMap<float>&);

}  // namespace cadcam
