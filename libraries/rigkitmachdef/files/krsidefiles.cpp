#include "rigkitmachdef/files/krsidefiles.h"

#include "cadcam/stl/krstlwriter.h"
#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"
#include "platform/os/debugoutput.h"
#include "rigkitmachdef/krrigkitmachdefexception.h"
#include "rigkitmachdef/machinexml.h"

namespace rigkit {

using misc::krstring;
using xml::ToLower;

namespace {

bool AreEqual(const cadcam::krTMesh<float>& a, const cadcam::krTMesh<float>& b) {
  return &a == &b || (a.GetNumberOfTriangles() == b.GetNumberOfTriangles() && a.GetPoints() == b.GetPoints());
}

// That the file can't be accessed for writing, in the words of the host's texts.
void RequireWritable(const krstring& path) {
  if (misc::krFileUtils::FileExists(path) && !misc::krFileUtils::IsFileWritable(path))
    throw krRigKitMachDefException({{62, {}}, {0, path}, {63, {}}, {65, {}}});
}

void WriteBytes(const krstring& path, const std::string& bytes) {
  misc::ReplaceFile<misc::krStdOutputStream>(path,
                                             [&](auto& stream) { stream.Write(bytes.data(), bytes.size()); });
}

}  // namespace

bool krSideFiles::Contents::operator==(const Contents& other) const {
  if (bytes.IsSet() != other.bytes.IsSet() || mesh.IsSet() != other.mesh.IsSet()) return false;
  return (!bytes || *bytes == *other.bytes) && (!mesh || AreEqual(*mesh, *other.mesh));
}

krSideFiles::krSideFiles(const krRigkitMachDef& machine, const krstring& definitionName) : machine_(machine) {
  files_[ToLower(definitionName)] = {definitionName, {}};
}

krSideFiles::Contents krSideFiles::GetBytes(const krstring& path) const {
  const auto& kept = machine_.GetReferencedFiles();
  const auto found = kept.find(path);
  return found == kept.end() ? Contents() : Contents{found->second};
}

krstring krSideFiles::AddFile(const krstring& path) {
  return Add(path, GetBytes(path));
}

krstring krSideFiles::AddBody(const mkdGeometry& body) {
  const auto* polygonal = dynamic_cast<const mkdPolygonalGeometry*>(&body);
  const bool isMade = polygonal && krObjGetType::GetType(body) != HeldTool;
  const mkdGeometry::Mesh mesh = isMade ? polygonal->GetMesh() : mkdGeometry::Mesh();
  if (!mesh || mesh->GetNumberOfTriangles() == 0) return AddFile(body.GetFileName());
  misc::krFileName file(body.GetFileName());
  if (file.GetName().IsEmpty()) file.SetName(misc::krFileUtils::MakeFileName(body.GetName()));
  // Even if it was a "wp" stock it holds a mesh now.
  const krstring extension = ToLower(file.GetExtension());
  if (extension.IsEmpty() || extension == krstring(L"wp")) file.SetExtension(L"stl");
  return Add(file.GetFullName(), {{}, mesh, polygonal->GetHeaderData()});
}

krstring krSideFiles::Add(const krstring& path, const Contents& contents) {
  misc::krFileName file(path);
  file.SetFileName(misc::krFileUtils::MakeFileName(file.GetFileName()));
  const krstring baseName = file.GetName();
  for (int i = 1; !path.IsEmpty(); ++i) {
    const auto [place, isNew] = files_.try_emplace(ToLower(file.GetFileName()), file.GetFileName(), contents);
    if (isNew || place->second.contents == contents) return place->second.name;
    file.SetName(baseName + L"-" + misc::ToString(i));
  }
  return {};
}

krstring krSideFiles::AddReflectionImage(const krstring& path) {
  for (const wchar_t* face : mmedia::krTextureMap::kFaceNames) {
    const Contents contents = GetBytes(misc::krFileName(path).GetFolder() + face);
    if (!contents.bytes) continue;
    // Their names are fixed, so a definition has room for one cube.
    if (!(files_.try_emplace(face, face, contents).first->second.contents == contents))
      os::WriteDebugOutput(L"Left out a second " + std::wstring(face) + L", of " + path.Wide() + L"\n");
  }
  return AddFile(path);
}

krRigkitMachDef::Names krSideFiles::Write(const krstring& folder) const {
  krRigkitMachDef::Names names;
  for (const auto& [key, file] : files_) {
    const krstring path = folder + file.name;
    const Contents& contents = file.contents;
    if (!contents.mesh && !contents.bytes) continue;
    RequireWritable(path);
    if (contents.mesh)
      cadcam::krSTLWriter::WriteBinaryFileFloat(path, *contents.mesh, contents.headerData);
    else
      WriteBytes(path, *contents.bytes);
    names.push_back(file.name);
  }
  return names;
}

}  // namespace rigkit
