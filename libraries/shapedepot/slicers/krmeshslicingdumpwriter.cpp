/*
 * Gathers the dump as text in memory and sends it in blocks through a chain of stages, which may
 * compress it and which ends at the file. Elements go through WriteLine into one buffer in Output,
 * and the mesh writer fills the same buffer through a wide stream, so the text keeps its order.
 * The constructor opens the root element. Close ends it, empties the buffer and finishes the
 * stages from the first to the file. A tool goes past this chain into a file of its own, without
 * compression.
 */
#include "shapedepot/slicers/krmeshslicingdumpwriter.h"

#include <zlib.h>

#include <charconv>

#include "cadcam/binary/krtoolfile.h"
#include "cadcam/stl/krstlwriter.h"
#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"

namespace {

// Bytes on their way to the file.
class Stage {
 public:
  virtual ~Stage() = default;
  virtual void Write(const char* data, size_t count) = 0;
  virtual void Finish() = 0;
};

class FileStage : public Stage {
 public:
  explicit FileStage(const misc::krstring& path) : file_(path), stream_(file_.GetPath()) {}
  void Write(const char* data, size_t count) override { stream_.Write(data, count); }
  // The stream closes before the commit, so that its last bytes are in the file that takes the
  // place of the old one.
  void Finish() override {
    stream_.Close();
    file_.Commit();
  }

 private:
  // Has to stand before the stream, which takes its path from it and is destroyed first.
  misc::krFileReplacement file_;
  misc::krStdOutputStream stream_;
};

class DeflateStage : public Stage {
 public:
  // zlib adds 16 to the window bits for a gzip header.
  DeflateStage(std::unique_ptr<Stage> next, bool isGzip) : next_(std::move(next)) {
    constexpr int kMemoryLevel = 8, kWindowBits = 15;
    if (deflateInit2(&state_, Z_DEFAULT_COMPRESSION, Z_DEFLATED, kWindowBits + (isGzip ? 16 : 0),
                     kMemoryLevel, Z_DEFAULT_STRATEGY) != Z_OK)
      throw misc::krException(0, L"krMeshSlicingDumpWriter: no memory to compress");
  }
  ~DeflateStage() override { deflateEnd(&state_); }

  void Write(const char* data, size_t count) override { Compress(data, count, Z_NO_FLUSH); }
  // Z_FINISH makes zlib give out what it still holds, and the trailer. The next stage can finish
  // only after that, as it gets those bytes through Write.
  void Finish() override {
    Compress(nullptr, 0, Z_FINISH);
    next_->Finish();
  }

 private:
  void Compress(const char* data, size_t count, int flush) {
    state_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(data));
    state_.avail_in = static_cast<uInt>(count);
    // A full block may mean that more output waits, so the loop goes on until a block has room
    // left. By then zlib has taken the whole input, so the caller's data needn't outlive the call.
    do {
      char block[4096];
      state_.next_out = reinterpret_cast<Bytef*>(block);
      state_.avail_out = sizeof block;
      deflate(&state_, flush);
      next_->Write(block, sizeof block - state_.avail_out);
    } while (state_.avail_out == 0);
  }

  std::unique_ptr<Stage> next_;
  z_stream state_{};
};

// With six decimals, the same whatever the host's locale is.
std::string Format(double value, std::chars_format format = std::chars_format::fixed) {
  // The longest double in fixed form has a sign, 309 digits, a point and six decimals. That makes
  // 317 characters, so 400 are enough.
  char text[400];
  return {text, std::to_chars(text, text + sizeof text, value, format, 6).ptr};
}

// Looks at each character once, so an ampersand that it adds isn't escaped again. The result fits
// an attribute in double quotes, so single quotes can stay.
std::string Escape(const std::string& text) {
  std::string escaped;
  for (const char c : text) {
    if (c == '&')
      escaped += "&amp;";
    else if (c == '<')
      escaped += "&lt;";
    else if (c == '"')
      escaped += "&quot;";
    else
      escaped += c;
  }
  return escaped;
}

const char* GetUnitsName(measures::krUnitsFactory::Units units) {
  switch (units) {
    case measures::krUnitsFactory::Metric:
      return "metric";
    case measures::krUnitsFactory::Inch:
      return "inch";
    default:
      return "error";
  }
}

}  // namespace

// Also takes wide text, all of it ASCII.
class krMeshSlicingDumpWriter::Output : public std::wstreambuf {
 public:
  Output(const misc::krstring& path, unsigned int flags) : stage_(std::make_unique<FileStage>(path)) {
    // The stage put on last gets the text first. With both flags the text goes through zlib, then
    // through gzip, then to the file.
    if (flags & kGzip) stage_ = std::make_unique<DeflateStage>(std::move(stage_), true);
    if (flags & kZlib) stage_ = std::make_unique<DeflateStage>(std::move(stage_), false);
  }

  void Write(const std::string& text) {
    pending_ += text;
    if (pending_.size() > kBlock) Flush();
  }
  void Finish() {
    Flush();
    stage_->Finish();
  }

 protected:
  int_type overflow(int_type character) override {
    Write(std::string(1, static_cast<char>(character)));
    return character;
  }
  std::streamsize xsputn(const wchar_t* text, std::streamsize count) override {
    Write(std::string(text, text + count));
    return count;
  }

 private:
  static constexpr size_t kBlock = 1 << 16;

  void Flush() {
    stage_->Write(pending_.data(), pending_.size());
    pending_.clear();
  }

  std::unique_ptr<Stage> stage_;
  std::string pending_;
};

krMeshSlicingDumpWriter::krMeshSlicingDumpWriter(const misc::krstring& path, unsigned int flags)
    : path_(path), flags_(flags), output_(std::make_unique<Output>(path, flags)) {
  WriteLine("<?xml version=\"1.0\" encoding=\"utf-8\" ?>");
  WriteLine("<krMeshSlicingDump version=\"0\">");
}

krMeshSlicingDumpWriter::~krMeshSlicingDumpWriter() = default;

void krMeshSlicingDumpWriter::Close() {
  CloseElement("krMeshSlicingDump");
  output_->Finish();
}

void krMeshSlicingDumpWriter::WriteLine(const std::string& line) {
  output_->Write(line + "\n");
}

void krMeshSlicingDumpWriter::WriteValue(const char* name, double value) {
  WriteLine(std::string("<") + name + " double=\"" + Format(value) + "\" />");
}

void krMeshSlicingDumpWriter::WriteScientific(const char* name, double value) {
  WriteLine(std::string("<") + name + " double=\"" + Format(value, std::chars_format::scientific) + "\" />");
}

void krMeshSlicingDumpWriter::WriteValue(const char* name, int value) {
  WriteLine(std::string("<") + name + " integer=\"" + std::to_string(value) + "\" />");
}

void krMeshSlicingDumpWriter::WriteValue(const char* name, bool value) {
  WriteLine(std::string("<") + name + " boolean=\"" + (value ? "true" : "false") + "\" />");
}

void krMeshSlicingDumpWriter::WritePoint(const char* name, const Point& point) {
  WriteLine(std::string("<") + name + " x=\"" + Format(point.x) + "\" y=\"" + Format(point.y) + "\" z=\"" +
            Format(point.z) + "\" />");
}

void krMeshSlicingDumpWriter::WriteMeshes(const char* name, const Meshes& meshes) {
  Open(name);
  // The element stays and holds a mark, so that a reader can tell meshes left out from an empty
  // list.
  if (flags_ & kOmitMeshes) {
    WriteLine("<omitted />");
  } else {
    for (const auto& mesh : meshes) {
      WriteLine(std::string("<mesh units=\"") + GetUnitsName(mesh->GetUnits()) + "\">");
      WriteLine("<![CDATA[");
      std::wostream stream(output_.get());
      cadcam::krSTLWriter::WriteAscii(stream, *mesh, true);
      WriteLine("]]>");
      CloseElement("mesh");
    }
  }
  CloseElement(name);
}

void krMeshSlicingDumpWriter::WriteTool(const misc::krAutoPointer<cadcam::krTool>& tool) {
  // For a dump at job.xml the tool goes to job_tool.bin. The attribute holds the name without the
  // folder, so the two files can move together.
  misc::krFileName name(path_);
  name.AppendToName(L"_tool");
  name.SetExtension(L"bin");
  WriteLine("<tool binfile=\"" + Escape(misc::ToNarrowString(name.GetName() + L"." + name.GetExtension())) +
            "\" />");
  // Taking the tool out here makes a missing one raise before the replacement of its file begins.
  const cadcam::krTool& checked = *tool;
  misc::ReplaceFile<misc::krStdOutputStream>(
      name.GetFullName(), [&](auto& stream) { cadcam::WriteToolFile(stream, checked, "KRTL"); });
}

void krMeshSlicingDumpWriter::WriteSlices(const Slices& slices) {
  Open("result");
  for (const auto& slice : slices) {
    Open("part");
    for (const auto& [a, t] : slice) {
      std::string line = "<position";
      for (const auto& [name, value] :
           {std::pair("ax", a.x), {"ay", a.y}, {"az", a.z}, {"tx", t.x}, {"ty", t.y}, {"tz", t.z}})
        line += std::string(" ") + name + "=\"" + Format(value) + "\"";
      WriteLine(line + " />");
    }
    CloseElement("part");
  }
  CloseElement("result");
}
