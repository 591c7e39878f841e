/*
 * Turns a triangle mesh into STL, as 50-byte binary facets or as text. Both forms go through
 * WriteBlocks: threads format triangles into strings, which are then handed to the output in mesh
 * order. The file functions check the triangle count first, settle the header of a binary file
 * next, and then fill a replacement file that is committed at the end. The stream functions write
 * straight into what the caller passes.
 */
#include "cadcam/stl/krstlwriter.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <functional>
#include <limits>
#include <memory>

#include "cadcam/stl/krstlreader.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"
#include "misc/threads/krparallelfor.h"

namespace cadcam {

namespace {

constexpr size_t kBlock = 4000;  // facets formatted by one thread at a time

// Values beyond the range of single precision stop at 3e38; what is too small for a normal number becomes 0.
float ToFloat(double x) {
  // Converting a double beyond float's range is undefined in C++, so the limits are tested before
  // the cast: 1e39 gives 3e38 and 1e-39 gives 0. A NaN fails all three comparisons and stays a
  // NaN.
  if (x < -3e38f) return -3e38f;
  if (x > 3e38f) return 3e38f;
  return std::abs(x) < std::numeric_limits<float>::min() ? 0.0f : static_cast<float>(x);
}
float ToFloat(float x) {
  return x;
}

// Calls take(point) for the normal and the corners of a triangle.
template <class T, class Take>
void ForEachPoint(const krTMesh<T>& mesh, size_t triangle, Take take) {
  // The normal has to come first: both STL forms put it ahead of the corners, and
  // AsciiFormat::Append takes the first call for it.
  take(mesh.GetTriangles()[triangle].normal);
  for (uint32_t corner = 0; corner < 3; ++corner) take(mesh.GetTrianglePoint(triangle, corner));
}

// Formats blocks of triangles side by side and hands them over in their order.
template <class Format, class Write>
void WriteBlocks(size_t triangles, Format format, Write write) {
  constexpr size_t kAtOnce = 64;
  std::vector<std::string> blocks(kAtOnce);
  for (size_t start = 0; start < triangles; start += kAtOnce * kBlock) {
    // Rounds up to whole blocks: 10000 triangles need (10000 + 3999) / 4000 = 3, the last covering
    // 8000 to 9999. A batch stops at 64 blocks, or 256000 triangles, which bounds the memory
    // however large the mesh is.
    const size_t count = std::min(kAtOnce, (triangles - start + kBlock - 1) / kBlock);
    misc::krParallelFor({.chunkSize = 1}, 0, static_cast<int32_t>(count), [&](int32_t i) {
      const size_t first = start + static_cast<size_t>(i) * kBlock;
      // The strings are reused by the next batch; without this its text would follow that of the
      // last one.
      blocks[i].clear();
      format(blocks[i], first, std::min(first + kBlock, triangles));
    });
    for (size_t i = 0; i < count; ++i) write(blocks[i]);
  }
}

template <class T>
void CheckCount(const krTMesh<T>& mesh) {
  if (mesh.GetNumberOfTriangles() > std::numeric_limits<int32_t>::max()) throw krSTLParserException(3511);
}

struct NumberFormat {
  std::chars_format notation = std::chars_format::general;
  int precision = 6;
};

// That of the stream, but for the decimal comma of its locale.
NumberFormat GetNumberFormat(const std::wostream& stream) {
  constexpr std::streamsize kMostDigits = 40;  // more would say nothing
  const auto notation = stream.flags() & std::ios_base::floatfield;
  return {notation == std::ios_base::fixed        ? std::chars_format::fixed
          : notation == std::ios_base::scientific ? std::chars_format::scientific
                                                  : std::chars_format::general,
          static_cast<int>(std::min(stream.precision(), kMostDigits))};
}

class AsciiFormat {
 public:
  AsciiFormat(bool asFloat, const NumberFormat& numbers, std::string_view lineEnd)
      : asFloat_(asFloat), numbers_(numbers), lineEnd_(lineEnd) {}

  template <class T>
  void Append(std::string& text, const krTMesh<T>& mesh, size_t triangle) const {
    constexpr std::string_view kVertex = "      vertex";
    std::string_view start = "  facet normal";
    // The variable start carries the state between calls: the first, for the normal, writes "facet
    // normal" and opens the loop, and from then on lines begin with "vertex".
    ForEachPoint(mesh, triangle, [&](const krTPoint3d<T>& p) {
      text += start;
      for (const T value : {p.x, p.y, p.z}) AppendNumber(text, value);
      text += lineEnd_;
      if (start != kVertex) AppendLine(text, "    outer loop");
      start = kVertex;
    });
    AppendLine(text, "    endloop");
    AppendLine(text, "  endfacet");
  }
  void AppendLine(std::string& text, std::string_view line) const { (text += line) += lineEnd_; }

 private:
  template <class T>
  void AppendNumber(std::string& text, T value) const {
    // A sign, 309 digits, the point and at most 40 decimals make 351 characters. The error code of
    // to_chars isn't looked at, so whoever raises kMostDigits must check this size too.
    char digits[400];  // 1e308 has 309 in front of its point
    const auto format = [&](auto number) {
      return std::to_chars(digits, digits + sizeof digits, number, numbers_.notation, numbers_.precision).ptr;
    };
    text += ' ';
    text.append(digits, asFloat_ ? format(ToFloat(value)) : format(value));
  }

  bool asFloat_;
  NumberFormat numbers_;
  // Not owned: the characters must outlive the formatter. The callers here pass literals.
  std::string_view lineEnd_;
};

template <class T>
void WriteAsciiText(const krTMesh<T>& mesh, const AsciiFormat& format,
                    const std::function<void(const std::string&)>& write) {
  std::string line;
  format.AppendLine(line, "solid ascii");
  write(line);
  WriteBlocks(
      mesh.GetNumberOfTriangles(),
      [&](std::string& text, size_t first, size_t last) {
        for (size_t i = first; i < last; ++i) format.Append(text, mesh, i);
      },
      write);
  line.clear();
  format.AppendLine(line, "endsolid");
  write(line);
}

// The header of a binary file that is replaced, else a plain one.
krSTLHeaderData::Header ChooseHeader(const misc::krstring& path, bool keepHeader) {
  // 84 bytes are the 80 of the header and the 4 of the facet count, the least a binary file has.
  if (keepHeader && misc::krFileUtils::GetFileSize64(path) >= 84) {
    try {
      if (krSTLReader::IsBinaryFile(path, true)) {
        krSTLHeaderData::Header header;
        misc::krStdInputStream stream(path);
        if (stream.ReadCount(header.data(), header.size()) == header.size()) return header;
      }
    } catch (const krSTLParserException&) {
      // Whatever the file was, it had no STL header.
    }
  }
  return krSTLHeaderData().Write();
}

std::unique_ptr<misc::krStdOutputStream> Open(const misc::krstring& path, const misc::krstring& newPath) {
  const misc::krstring text = L"Can not use " + path + L" to write an STL file.";
  // A file that may not be changed could still be replaced.
  if (misc::krFileUtils::FileExists(path) && !misc::krFileUtils::IsFileWritable(path)) {
    throw misc::krException(0, text);
  }
  try {
    return std::make_unique<misc::krStdOutputStream>(newPath);
  } catch (const misc::krException& earlier) {
    throw misc::krException(0, text, &earlier);
  }
}

void WriteNewFile(const misc::krstring& path, const std::function<void(misc::krStdOutputStream&)>& write) {
  misc::krFileReplacement file(path);
  // An exception from opening, writing or closing skips Commit, so the order of these steps
  // matters. The stream is declared after the replacement and is therefore destroyed before it.
  const auto stream = Open(path, file.GetPath());
  write(*stream);
  stream->Close();
  file.Commit();
}

}  // namespace

template <class T>
void krSTLWriter::WriteBinary(misc::krBinOutputStream& stream, const krTMesh<T>& mesh) {
  CheckCount(mesh);
  const auto count = static_cast<uint32_t>(mesh.GetNumberOfTriangles());
  stream.Write(&count, sizeof count);
  WriteBlocks(
      count,
      [&](std::string& block, size_t first, size_t last) {
        // A facet takes 4 points of 12 bytes and 2 zero bytes, 50 together; kSTLFacetSize must
        // agree, or position runs past the block.
        block.resize((last - first) * kSTLFacetSize);
        char* position = block.data();
        for (size_t i = first; i < last; ++i) {
          ForEachPoint(mesh, i, [&](const krTPoint3d<T>& p) {
            const float values[] = {ToFloat(p.x), ToFloat(p.y), ToFloat(p.z)};
            // With 50 bytes to a facet, floats land on addresses that aren't multiples of 4, hence
            // a copy of bytes instead of a float pointer.
            std::memcpy(position, values, sizeof values);
            position += sizeof values;
          });
          position = std::fill_n(position, 2, '\0');
        }
      },
      [&](const std::string& block) { stream.Write(block.data(), block.size()); });
}

template <class T>
void krSTLWriter::WriteAscii(std::wostream& stream, const krTMesh<T>& mesh, bool asFloat) {
  WriteAsciiText(mesh, AsciiFormat(asFloat, GetNumberFormat(stream), "\n"),
                 [&](const std::string& text) { stream << std::wstring(text.begin(), text.end()); });
}

template <class T>
void krSTLWriter::WriteFile(const misc::krstring& path, const krTMesh<T>& mesh,
                            const krSTLWriteOptions& options) {
  CheckCount(mesh);
  if (!options.binary) {
    WriteNewFile(path, [&](misc::krStdOutputStream& stream) {
      // The empty braces choose general notation with 6 digits: 1234.567 is written as 1234.57.
      // keepHeader has no effect on text.
      WriteAsciiText(mesh, AsciiFormat(options.asFloat, {}, "\r\n"),
                     [&](const std::string& text) { stream.Write(text.data(), text.size()); });
    });
    return;
  }
  // Read before the new file is committed; afterwards the old header would be gone.
  const krSTLHeaderData::Header header = ChooseHeader(path, options.keepHeader);
  WriteNewFile(path, [&](misc::krStdOutputStream& stream) {
    stream.Write(header.data(), header.size());
    WriteBinary(stream, mesh);
  });
}

void krSTLWriter::WriteBinaryHeader(misc::krBinOutputStream& stream, const krTMesh<float>& mesh,
                                    const krSTLHeaderData& header) {
  const krSTLHeaderData::Header bytes = header.Write();
  stream.Write(bytes.data(), bytes.size());
  WriteBinary(stream, mesh);
}

void krSTLWriter::WriteBinaryFileFloat(const misc::krstring& path, const krTMesh<float>& mesh,
                                       const krSTLHeaderData& header) {
  // WriteBinary checks again, but by then the file would already be open.
  CheckCount(mesh);
  WriteNewFile(path, [&](misc::krStdOutputStream& stream) { WriteBinaryHeader(stream, mesh, header); });
}

// The template bodies are here and not in the header, so a further element type needs its own line
// below to link.
#define KR_INSTANTIATE(T)                                                                        \
  template KR_EXPORT void krSTLWriter::WriteBinary(misc::krBinOutputStream&, const krTMesh<T>&); \
  template KR_EXPORT void krSTLWriter::WriteAscii(std::wostream&, const krTMesh<T>&, bool);      \
  template KR_EXPORT void krSTLWriter::WriteFile(const misc::krstring&, const krTMesh<T>&,       \
                                                 const krSTLWriteOptions&);
KR_INSTANTIATE(double)
KR_INSTANTIATE(float)
#undef KR_INSTANTIATE

}  // namespace cadcam
