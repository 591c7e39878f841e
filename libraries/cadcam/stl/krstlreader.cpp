/*
 * Decides whether an STL file is binary or text and reads it into a mesh. Binary data passes
 * through a pipeline of three batches: one is read, one decoded in pieces by several threads, and
 * one joined to the result. Text goes to ParseAsciiSTL, which fills the same kind of gatherer.
 * Both ways touch the mesh only in Finish, after reading has succeeded, and then merge points if
 * the options ask for it.
 */
#include "cadcam/stl/krstlreader.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "cadcam/mesh/mergemeshpoints.h"
#include "cadcam/stl/parseasciistl.h"
#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/kruserbreak.h"
#include "misc/streams/krbufferedbinaryifstream.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"
#include "platform/os/messagebox.h"

namespace cadcam {

namespace {

// 80 header bytes and the 4 bytes of the facet count.
constexpr size_t kFrameSize = 84;

using Handler = misc::krAutoPointer<interact::krUpdateHandlerBase>;

// Cancelling takes effect here, by an exception, so a reading can be stopped only where progress
// is reported.
void Report(interact::krUpdateHandlerBase& handler, double fraction) {
  if (handler.IsCancelled()) throw krmiscException(interact::kUserBreak);
  handler.SetProgress(fraction);
}

// The steps of one reading on the caller's scale.
class Progress {
 public:
  // Callers may leave the handler out; an empty one stands in, so that no later step has to ask.
  // The member handler_ must be declared before root_, which is built from it.
  explicit Progress(const Handler& handler)
      : handler_(handler ? handler : misc::MakeAutoPointer<interact::krUpdateHandlerEmpty>()),
        root_(handler_) {}

  void Report(double fraction) { cadcam::Report(*handler_, fraction); }
  Handler CreateStep(const wchar_t* name, double start, double end) {
    return misc::MakeAutoPointer<interact::ForwardToExecutant>(
        root_.GetExecutant()->CreateChild(name, 0, start, end));
  }

 private:
  Handler handler_;
  interact::ForwardToBase root_;
};

// Reads blocks from either kind of stream; a short one raises.
template <class Stream>
void ReadAll(Stream& stream, void* buffer, size_t count) {
  size_t done = 0;
  if constexpr (std::is_same_v<Stream, misc::krBufferedBinaryIFStream>) {
    done = stream.Read(buffer, count);
  } else {
    try {
      while (done < count) {
        // One call may deliver less than was asked for, so this goes on until the block is full or
        // nothing more comes.
        const size_t more = stream.ReadCount(static_cast<char*>(buffer) + done, count - done);
        if (more == 0) break;
        done += more;
      }
    } catch (const misc::krException& earlier) {
      throw krSTLParserException(2148, &earlier);
    }
  }
  if (done < count) throw krSTLParserException(2148);
}

template <class T>
krFacet<T> DecodeFacet(const char* record) {
  float values[12];
  // Records are 50 bytes apart, so their floats aren't always aligned and have to be copied out.
  // The 12 floats take 48 bytes; the last two are the attribute.
  std::memcpy(values, record, sizeof values);
  for (float& value : values) {
    if (std::fpclassify(value) == FP_SUBNORMAL) value = 0;
  }
  krFacet<T> facet;
  const auto point = [&](int i) { return krTPoint3d<T>(values[i], values[i + 1], values[i + 2]); };
  facet.normal = point(0);
  for (int corner = 0; corner < 3; ++corner) facet.corners[corner] = point(3 * corner + 3);
  return facet;
}

// Facets decoded by one thread. Attributes go to meshes that keep them, by the index that the facet got.
template <class T>
struct Piece {
  krFacetGatherer<T> gatherer;
  bool keepsAttributes;
  std::vector<uint16_t> attributes{};

  void Decode(const char* records, size_t count) {
    // Pieces are used again for batch after batch, so what the last one left has to go first.
    gatherer.Clear();
    gatherer.Reserve(count);
    attributes.clear();
    for (const char* record = records; record != records + count * kSTLFacetSize; record += kSTLFacetSize) {
      // Only facets that were taken get an attribute. So entry i belongs to triangle i even when
      // facets before it were dropped.
      if (gatherer.Add(DecodeFacet<T>(record)) && keepsAttributes)
        std::memcpy(&attributes.emplace_back(), record + 48, 2);
    }
  }
};

// A stretch of the file, cut into pieces that are decoded side by side.
template <class T>
struct Batch {
  // With 8 workers a batch has 32 pieces, that is 131072 facets or 6553600 bytes.
  static constexpr size_t kPieceSize = 4096, kPiecesPerThread = 4;

  std::vector<Piece<T>> pieces;
  std::vector<char> records{};
  size_t count = 0;  // of facets

  explicit Batch(const Piece<T>& empty)
      : pieces(kPiecesPerThread * krOpenMPParams::GetWorkerCount(), empty) {}

  template <class Stream>
  void Read(Stream& stream, size_t mostFacets) {
    count = std::min(pieces.size() * kPieceSize, mostFacets);
    os::ReserveLarge(records, count * kSTLFacetSize);
    records.resize(count * kSTLFacetSize);
    ReadAll(stream, records.data(), records.size());
  }
  // Rounds up: 10000 facets make 3 pieces, the last one with 10000 - 8192 = 1808. Decode relies on
  // i being below this number, else its subtraction would wrap around.
  size_t GetPieceCount() const { return (count + kPieceSize - 1) / kPieceSize; }
  void Decode(size_t i) {
    pieces[i].Decode(&records[i * kPieceSize * kSTLFacetSize], std::min(kPieceSize, count - i * kPieceSize));
  }
  // Two jobs that can be done side by side. The triangles need to know where the points will begin.
  void AppendPointsTo(krFacetGatherer<T>& facets) const {
    for (size_t i = 0; i < GetPieceCount(); ++i) facets.AppendPoints(pieces[i].gatherer);
  }
  void AppendTrianglesTo(krFacetGatherer<T>& facets, size_t firstPoint,
                         std::vector<uint16_t>& attributes) const {
    for (size_t i = 0; i < GetPieceCount(); ++i) {
      facets.AppendTriangles(pieces[i].gatherer, firstPoint);
      // Goes through the pieces in the same order as AppendPointsTo, so that each piece's offset
      // is where its points end up.
      firstPoint += pieces[i].gatherer.GetPointCount();
      attributes.insert(attributes.end(), pieces[i].attributes.begin(), pieces[i].attributes.end());
    }
  }
};

size_t GetSize(const misc::krBufferedBinaryIFStream& stream) {
  return stream.GetFileSize();
}
size_t GetSize(misc::krBinInputStream& stream) {
  return stream.GetSize();
}

// Raises when bytes follow the last facet.
void RequireEnd(misc::krBinInputStream& stream) {
  char next;
  size_t more = 0;
  try {
    more = stream.ReadCount(&next, 1);
  } catch (const misc::krException&) {
    // Some streams report their end so.
  }
  if (more != 0) throw krSTLParserException(3501);
}

template <class T, class Stream, class CheckEnd>
krSTLHeaderData ReadBinary(Stream& stream, krTMesh<T>& mesh, const krSTLReadOptions& options,
                           CheckEnd checkEnd) {
  Progress progress(options.handler);
  progress.Report(0);
  krSTLHeaderData::Header header;
  ReadAll(stream, header.data(), header.size());
  progress.Report(0.05);
  uint32_t count;
  ReadAll(stream, &count, sizeof count);
  progress.Report(0.1);

  const krFacetGatherer<T> empty(mesh.GetPrecision(), {options.useFileNormals, options.mergePoints});
  // Tolerance and options are the same here as in the pieces, which are copies of the same empty
  // gatherer.
  krFacetGatherer<T> all = empty;
  // The count comes from outside: no more room is taken than there can be facets.
  all.Reserve(std::min<size_t>(count, GetSize(stream) / kSTLFacetSize));
  std::vector<uint16_t> attributes;
  const Handler reading = progress.CreateStep(L"read triangle data", 0.1, 0.75);
  // While one batch is read, the one before is decoded, and the one before that is joined by two threads.
  Batch<T> next({empty, mesh.HasTriangleAdditionalData()}), decoded = next, joined = next;
  // A file that fits into one batch takes three rounds: it is read in the first, decoded in the
  // second and joined in the third. The batches that are still empty have no pieces, so their jobs
  // do nothing.
  size_t done = 0;
  do {
    Report(*reading, static_cast<double>(done) / std::max(1u, count));
    // This has to be taken before the jobs start, because job 2 adds points while job 1 uses the
    // number. Those two share the gatherer, but one changes only its triangles and the other only
    // its points and box.
    const size_t firstPoint = all.GetPointCount();
    const auto pieces = static_cast<int32_t>(decoded.GetPieceCount());
    misc::krParallelFor({.chunkSize = 1}, 0, pieces + 3, [&](int32_t i) {
      if (i == 0) return next.Read(stream, count - done);
      if (i == 1) return joined.AppendTrianglesTo(all, firstPoint, attributes);
      if (i == 2) return joined.AppendPointsTo(all);
      decoded.Decode(i - 3);
    });
    done += next.count;
    // The batches move on by one stage, and the one just joined becomes the next to be read into,
    // so its memory is used again.
    std::swap(joined, decoded);
    std::swap(decoded, next);
  } while (decoded.count + joined.count > 0);
  // Comes before Finish, so that a file refused here leaves the mesh as it was.
  checkEnd();
  all.Finish(mesh);
  for (size_t i = 0; i < attributes.size(); ++i) mesh.SetTriangleAdditionalData(i, attributes[i]);
  if (options.mergePoints) {
    MergeMeshPoints(mesh, mesh.GetPrecision(), progress.CreateStep(L"finish mesh", 0.75, 1.0));
  }
  progress.Report(1.0);
  return krSTLHeaderData::Read(header);
}

// What is there of it looks like a whole part, and what is missing would be milled away.
void WarnOfMissingEnd(const misc::krstring& path) {
  const misc::krstring name = misc::krFileName(path).GetFileName();
  os::ShowWarning((name + L" was cut off: triangles may be missing").Wide());
}

template <class T>
void ReadAscii(const misc::krstring& path, krTMesh<T>& mesh, const krSTLReadOptions& options) {
  Progress progress(options.handler);
  progress.Report(0);
  krFacetGatherer<T> gatherer(mesh.GetPrecision(), {options.useFileNormals, options.mergePoints});
  const bool complete = ParseAsciiSTL(path, gatherer, *progress.CreateStep(L"read triangle data", 0.1, 0.75));
  // Text that broke off without a single valid facet is taken for no STL file at all; with at
  // least one, the mesh is filled and the user warned.
  if (!complete && gatherer.GetCount() == 0) throw krSTLParserException(3501);
  gatherer.Finish(mesh);
  if (options.mergePoints) {
    MergeMeshPoints(mesh, mesh.GetPrecision(), progress.CreateStep(L"finish mesh", 0.75, 1.0));
  }
  if (!complete) WarnOfMissingEnd(path);
  progress.Report(1.0);
}

// Whether the text holds one of the words before its first byte 0, in any case.
bool ContainsWord(misc::krBufferedBinaryIFStream& stream, std::initializer_list<std::string_view> words) {
  constexpr size_t kLongestWord = 8;
  std::string text;
  for (std::string_view block = stream.ReadBlock(); !block.empty(); block = stream.ReadBlock()) {
    const size_t end = std::min(block.find('\0'), block.size());
    text.append(block.substr(0, end));
    for (char& c : text) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
    for (const std::string_view word : words)
      if (text.find(word) != text.npos) return true;
    // A zero byte ends the text, so words in binary data behind it don't count.
    if (end < block.size()) return false;
    // Keeps the last 8 characters, so that a word cut by the end of a block is found: "ver" stays
    // and meets the "tex" of the next one.
    if (text.size() > kLongestWord) text.erase(0, text.size() - kLongestWord);
  }
  return false;
}

}  // namespace

bool krSTLReader::IsBinaryFile(const misc::krstring& path, bool checkSize) {
  const int64_t size = misc::krFileUtils::GetFileSize64(path);
  misc::krBufferedBinaryIFStream stream(path, kSTLPageSize, kSTLPageSize);
  if (size >= static_cast<int64_t>(kFrameSize)) {
    char frame[kFrameSize];
    uint32_t count;
    stream.Read(frame, 80);
    stream.Read(&count, sizeof count);
    // A size that fits the count decides at once, even if the header starts with "solid". For 12
    // facets it is 84 + 12 * 50 = 684 bytes.
    if (size == static_cast<int64_t>(kFrameSize + kSTLFacetSize * count)) return true;
  }
  // A binary header may hold any words, so from 160 bytes on the first 80 are skipped and any
  // keyword behind them means text. Shorter files are searched from their start, for "solid"
  // alone.
  const bool isShort = size < 160;
  misc::krBufferedBinaryIFStream text(path, kSTLPageSize, kSTLPageSize);
  char header[80];
  if (!isShort) text.Read(header, sizeof header);
  if (isShort ? ContainsWord(text, {"solid"})
              : ContainsWord(text, {"solid", "facet", "normal", "outer", "loop", "vertex"}))
    return false;
  if (size < static_cast<int64_t>(kFrameSize) || (!isShort && checkSize)) throw krSTLParserException(3501);
  return true;
}

template <class T>
krSTLHeaderData krSTLReader::ReadFile(const misc::krstring& path, krTMesh<T>& mesh,
                                      const krSTLReadOptions& options) {
  if (!misc::krFileUtils::FileExists(path)) throw krSTLParserException(2255);
  if (misc::krFileUtils::GetFileSize64(path) == 0) return {};
  if (!IsBinaryFile(path, true)) {
    ReadAscii(path, mesh, options);
    return {};
  }
  misc::krBufferedBinaryIFStream stream(path, kSTLBufferSize, kSTLPageSize);
  // No check of the end is needed for files from 160 bytes on: IsBinaryFile has already matched
  // their size with the count.
  return ReadBinary(stream, mesh, options, [] {});
}

// Asks for no byte behind the last facet, so whatever follows in the stream is left to the caller.
krSTLHeaderData krSTLReader::ReadBinaryStream(misc::krBinInputStream& stream, krTMesh<float>& mesh) {
  return ReadBinary(stream, mesh, {}, [] {});
}

krSTLHeaderData krSTLReader::ReadBinaryStreamStrict(misc::krBinInputStream& stream, krTMesh<float>& mesh) {
  return ReadBinary(stream, mesh, {}, [&] { RequireEnd(stream); });
}

// The template's body is only in this file, so other files can link just the types that are
// instantiated here.
template KR_EXPORT krSTLHeaderData krSTLReader::ReadFile(const misc::krstring&, krTMesh<double>&,
                                                         const krSTLReadOptions&);
template KR_EXPORT krSTLHeaderData krSTLReader::ReadFile(const misc::krstring&, krTMesh<float>&,
                                                         const krSTLReadOptions&);

}  // namespace cadcam
