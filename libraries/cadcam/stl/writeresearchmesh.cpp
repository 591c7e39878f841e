/*
 * Writes a mesh as binary STL behind a header that starts with a fixed mark, and replaces an
 * existing file only if its whole header, the zeros after the mark included, is the same.
 */
#include "cadcam/stl/writeresearchmesh.h"

#include <algorithm>
#include <string_view>

#include "cadcam/stl/krstlwriter.h"
#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"

namespace cadcam {

void WriteResearchMesh(const misc::krstring& path, const krTMesh<double>& mesh) {
  constexpr std::string_view kMark = "Written for a research setting";
  krSTLHeaderData::Header header{}, old{};
  std::ranges::copy(kMark, header.begin());
  if (misc::krFileName(path, true).GetExtension() != misc::krstring(L"stl"))
    throw misc::krException(0, path + L" doesn't end in .stl");
  if (misc::krFileUtils::FileExists(path)) {
    if (misc::krFileUtils::IsOrdinaryFile(path))
      misc::krStdInputStream(path).ReadCount(old.data(), old.size());
    // What isn't an ordinary file is never read: its old header stays zero, differs from the mark
    // and raises.
    if (old != header)
      throw misc::krException(0, path + L" exists and wasn't written for a research setting");
  }
  misc::ReplaceFile<misc::krStdOutputStream>(path, [&](auto& stream) {
    stream.Write(header.data(), header.size());
    krSTLWriter::WriteBinary(stream, mesh);
  });
}

}  // namespace cadcam
