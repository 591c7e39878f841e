// Writes triangle meshes as STL files, binary and ASCII, in the mesh's own units.
#pragma once

#include <ostream>

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/stl/krstlheader.h"
#include "misc/streams/krbinstream.h"

namespace cadcam {

struct krSTLWriteOptions {
  bool binary = true;
  bool keepHeader = true;  // an existing binary file keeps its 80 header bytes, and with them its colour
  bool asFloat = true;     // ASCII numbers are rounded to single precision first
};

// The face normals are written as the mesh stores them. Files are replaced only when the new one is complete.
// One that can't be opened raises "Can not use ... to write an STL file."; a full disk raises 2149.
class KR_EXPORT krSTLWriter {
 public:
  krSTLWriter() = delete;

  // More than 2^31 - 1 triangles raise 3511 before the file is opened.
  template <class T>
  static void WriteFile(const misc::krstring& path, const krTMesh<T>& mesh,
                        const krSTLWriteOptions& options = {});
  static void WriteBinaryFileFloat(const misc::krstring& path, const krTMesh<float>& mesh,
                                   const krSTLHeaderData& header);

  // The facet count and the facets, without a header.
  template <class T>
  static void WriteBinary(misc::krBinOutputStream& stream, const krTMesh<T>& mesh);
  // Header, facet count and facets.
  static void WriteBinaryHeader(misc::krBinOutputStream& stream, const krTMesh<float>& mesh,
                                const krSTLHeaderData& header);
  // Numbers have the stream's precision.
  template <class T>
  static void WriteAscii(std::wostream& stream, const krTMesh<T>& mesh, bool asFloat);
};

}  // namespace cadcam
