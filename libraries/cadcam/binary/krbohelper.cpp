/*
 * Writes points, curves and meshes, and remembers the meshes it has written so that a repeated one
 * costs a number alone. A new mesh goes out as its number, units, points, triangles and normals.
 * Numbers count up within one helper, so meshes that shall share their numbering have to go
 * through the same one.
 */
#include "cadcam/binary/krbohelper.h"

#include <algorithm>
#include <cstring>

#include "cadcam/mesh/pointbits.h"
#include "cadcam/toolparts/krmeshsoliddefinition.h"

namespace cadcam {

namespace {

// A triangle as it stands in the file.
constexpr size_t kWrittenTriangleSize = 3 * 8 + 3 * 8 + 3 * 4;

// Copies field by field, which widens the vertices to 64 bits and keeps padding out. The 24 + 24 +
// 12 bytes must stay equal to kWrittenTriangleSize, by which the caller sizes its block. Returns
// the place for the next triangle.
char* Pack(const krTTriangle<double>& triangle, char* position) {
  const auto put = [&](const auto& value) {
    std::memcpy(position, &value, sizeof value);
    position += sizeof value;
  };
  for (const uint32_t vertex : triangle.vertices) put(uint64_t{vertex});
  put(triangle.normal);
  put(triangle.cornerNormals);
  return position;
}

// The same for equal meshes, and hardly ever for others.
uint64_t GetDigest(const krTMesh<double>& mesh) {
  // Covers the number of triangles and the points in their order, but neither corners nor normals.
  // Equal digests therefore just narrow the search, and IsSameMesh decides.
  uint64_t digest = mesh.GetNumberOfTriangles();
  for (const krTPoint3d<double>& point : mesh.GetPoints()) digest = digest * 31 + HashPoint(point);
  return digest;
}

}  // namespace

krBOHelper::krBOHelper(misc::krBinOutputStream& stream, bool compact)
    : basic_(stream, compact), geometry_(stream), compact_(compact) {}

krBOHelper& krBOHelper::operator<<(uint32_t value) {
  basic_.Write(value);
  return *this;
}

krBOHelper& krBOHelper::operator<<(const krTPoint3d<double>& point) {
  basic_.WriteTPoint3d(point);
  return *this;
}

krBOHelper& krBOHelper::operator<<(const std::vector<krTPoint3d<double>>& points) {
  basic_.Write<uint64_t>(points.size());
  basic_.WriteArray<double>(points.data(), points.size());
  return *this;
}

krBOHelper& krBOHelper::operator<<(const kr2dGeometry<double>& geometry) {
  geometry_ << geometry;
  return *this;
}

krBOHelper& krBOHelper::operator<<(const misc::krAutoPointer<const krTMesh<double>>& mesh) {
  if (!mesh) {
    basic_.Write<uint64_t>(0);
    return *this;
  }
  // The check runs before the number is written, so a mesh refused by it leaves no half record.
  const krTMesh<double>& source = *mesh;
  // Nobody could read it again.
  for (const auto& triangle : source.GetTriangles())
    RequireCorners(triangle.vertices, source.GetPoints().size());
  // Numbers start at 1 because 0 stands for an empty pointer. After two meshes, a repeat of the
  // first writes 1 and ends, while a new one writes 3 and its body.
  const uint64_t digest = GetDigest(source), next = written_.size() + 1;
  const auto [begin, end] = written_.equal_range(digest);
  const auto same = std::find_if(begin, end, [&](const auto& entry) {
    return krMeshSolidDefinition::IsSameMesh(source, entry.second.mesh);
  });
  basic_.Write(same != end ? same->second.number : next);
  if (same != end) return *this;
  written_.emplace(digest, WrittenMesh{next, source});
  *this << static_cast<uint32_t>(source.GetUnits()) << source.GetPoints();
  WriteTriangles(source.GetTriangles());
  return *this << source.GetNormals();
}

void krBOHelper::WriteTriangles(const std::vector<krTTriangle<double>>& triangles) {
  constexpr size_t kBlock = 1024;
  basic_.Write<uint64_t>(triangles.size());
  // Compact files need basic_ for each value, since the packed blocks below go straight to the
  // stream at full width.
  if (compact_) {
    for (const auto& triangle : triangles) {
      for (const uint32_t vertex : triangle.vertices) basic_.Write<uint64_t>(vertex);
      basic_.WriteTPoint3d(triangle.normal);
      // Readers take numbers of 16 bits for none where the first bit is set.
      for (const uint32_t normal : triangle.cornerNormals)
        basic_.Write(normal > INT16_MAX ? kNoNormal : normal);
    }
    return;
  }
  // Holds at most 1024 triangles, or 61440 bytes. For 2500 triangles the loop writes blocks of
  // 1024, 1024 and 452.
  std::vector<char> block(std::min(triangles.size(), kBlock) * kWrittenTriangleSize);
  for (size_t start = 0; start < triangles.size(); start += kBlock) {
    const size_t end = std::min(start + kBlock, triangles.size());
    char* position = block.data();
    for (size_t i = start; i < end; ++i) position = Pack(triangles[i], position);
    basic_.GetStream().Write(block.data(), static_cast<size_t>(position - block.data()));
  }
}

}  // namespace cadcam
