/*
 * Gathers meshes into one and writes it as a single STL document when the logger is destroyed, in
 * binary or ASCII form. The operators for arrays and surfaces end in the one for a single mesh,
 * which appends to mesh_. In a binary document WideStream widens each byte to a character, and
 * ByteCodecvt narrows it again when the target is a file stream, so the bytes reach the file
 * unchanged.
 */
#include "shapedepot/dump/krstllogger.h"

#include <locale>

#include "cadcam/stl/krstlwriter.h"

namespace {

// Lets the characters of a standard file stream through as bytes; others it would refuse above 127.
class ByteCodecvt final : public std::codecvt<wchar_t, char, std::mbstate_t> {
 protected:
  result do_out(std::mbstate_t&, const wchar_t* from, const wchar_t* fromEnd, const wchar_t*& fromNext,
                char* to, char* toEnd, char*& toNext) const override {
    while (from != fromEnd && to != toEnd) *to++ = static_cast<char>(*from++);
    fromNext = from;
    toNext = to;
    // partial tells the caller that characters are left because the target is full; it goes on
    // from fromNext.
    return from == fromEnd ? ok : partial;
  }
  int do_encoding() const noexcept override { return 1; }
  int do_max_length() const noexcept override { return 1; }
  bool do_always_noconv() const noexcept override { return false; }
};

// Each byte becomes a character.
class WideStream final : public misc::krBinOutputStream {
 public:
  explicit WideStream(std::wostream& stream) : stream_(stream) {}
  void Write(const void* data, size_t count) override {
    const auto* bytes = static_cast<const unsigned char*>(data);
    // Reading through unsigned char keeps byte 200 at 200; a signed char would widen to a negative
    // value.
    const std::wstring text(bytes, bytes + count);
    stream_.write(text.data(), static_cast<std::streamsize>(count));
  }

 private:
  std::wostream& stream_;
};

void WriteBinary(std::wostream& stream, const cadcam::krTMesh<double>& mesh) {
  const std::locale before = stream.imbue(std::locale(stream.getloc(), new ByteCodecvt));
  WideStream bytes(stream);
  std::string header = "STL File";
  header.resize(80, ' ');
  bytes.Write(header.data(), header.size());
  cadcam::krSTLWriter::WriteBinary(bytes, mesh);
  // Buffered characters are converted on flushing, so this must happen while ByteCodecvt is still
  // in place.
  stream.flush();
  stream.imbue(before);
}

}  // namespace

krSTLLogger::~krSTLLogger() {
  if (!mesh_) return;
  try {
    isBinary_ ? WriteBinary(stream_, *mesh_) : cadcam::krSTLWriter::WriteAscii(stream_, *mesh_, true);
  } catch (...) {
    // No exception may leave the destructor, so a failed write is recorded in the stream.
    stream_.setstate(std::ios_base::failbit);
  }
}

krSTLLogger& krSTLLogger::operator<<(const cadcam::krTMesh<double>& mesh) {
  try {
    if (!mesh_) mesh_.emplace(mesh.GetUnits());
    // A job takes lengths as they are, whatever units and precision its meshes are marked with. STL files
    // have no corner normals.
    mesh_->Append(cadcam::krTMesh<double>(mesh.GetPoints(), mesh.GetTriangles(), mesh_->GetUnits()));
    return *this;
  } catch (const misc::krException& exception) {
    throw misc::krException(0, L"STLLogger", &exception);
  }
}

krSTLLogger& krSTLLogger::operator<<(const krMeshArray& meshes) {
  for (const auto& mesh : meshes) *this << *mesh;
  return *this;
}

krSTLLogger& krSTLLogger::operator<<(const krSurface& surface) {
  if (!surface.HasMesh()) throw misc::krException(0, L"STLLogger...found surface without mesh");
  return *this << surface.GetMesh();
}

krSTLLogger& krSTLLogger::operator<<(const krSurfArray& surfaces) {
  // Surfaces added before one that raises stay in mesh_ and are still written.
  for (size_t i = 0; i < surfaces.Size(); ++i) *this << surfaces.GetSurface(i);
  return *this;
}
