// Reads triangle meshes from STL files, binary and ASCII.
//
// Files have no units: the mesh keeps its own. Facets without an area are dropped. When reading fails the
// mesh stays as it was; only one that is cancelled while points are made one has the new triangles already.
#pragma once

#include <istream>

#include "cadcam/mesh/krtmesh.h"
#include "cadcam/stl/krstlheader.h"
#include "misc/krupdatehandlerbase.h"
#include "misc/streams/krbinstream.h"

namespace cadcam {

struct krSTLReadOptions {
  // The normals of the file where they aren't zero; else all are computed from the corners.
  bool useFileNormals = true;
  // Makes points one that are equal within the mesh's precision; else each triangle has its own three.
  bool mergePoints = true;
  misc::krAutoPointer<interact::krUpdateHandlerBase> handler{};
};

class KR_EXPORT krSTLReader {
 public:
  krSTLReader() = delete;

  // Returns the colour and material of a binary file. An empty file changes nothing. Raises 2255 for a
  // missing file, 3501 for one that is no STL file, 3514 for coordinates beyond the range, and code 0 with
  // line and column for wrong ASCII text. ASCII text that ends early gives the facets that it has, with a
  // warning for the user.
  template <class T>
  static krSTLHeaderData ReadFile(const misc::krstring& path, krTMesh<T>& mesh,
                                  const krSTLReadOptions& options = {});

  // Reads a binary STL that stands in another file.
  static krSTLHeaderData ReadBinaryStream(misc::krBinInputStream& stream, krTMesh<float>& mesh);
  // Raises 3501 when bytes follow the last facet.
  static krSTLHeaderData ReadBinaryStreamStrict(misc::krBinInputStream& stream, krTMesh<float>& mesh);

  // Reads ASCII text that stands in another file, line by line: keywords in any case, lines that start with
  // "(" are skipped. Raises krSTLParserException for wrong lines.
  static void ReadTextStream(std::wistream& stream, krTMesh<double>& mesh);

  // Raises 3501 when the file can be neither; for a large file without checkSize it counts as binary.
  static bool IsBinaryFile(const misc::krstring& path, bool checkSize);
};

}  // namespace cadcam
