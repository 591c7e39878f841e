#include "rigkitmachdef/files/krsidefiles.h"

#include <filesystem>

#include "cadcam/stl/krstlwriter.h"
#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"
#include "platform/os/debugoutput.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"
#include "rigkitmachdef/files/krv2xmlreader.h"
#include "rigkitmachdef/krrigkitmachdefexception.h"
#include "rigkitmachdef/machinexml.h"

namespace rigkit {

using misc::krstring;
using xml::ToLower;
namespace fs = std::filesystem;

namespace {

bool AreEqual(const cadcam::krTMesh<float>& a, const cadcam::krTMesh<float>& b) {
  return &a == &b || (a.GetNumberOfTriangles() == b.GetNumberOfTriangles() && a.GetPoints() == b.GetPoints());
}

// That the file can't be accessed for writing, in the words of the host's texts.
void RequireWritable(const krstring& path) {
  if (misc::krFileUtils::FileExists(path) && !misc::krFileUtils::IsFileWritable(path))
    throw krRigKitMachDefException({{62, {}}, {0, path}, {63, {}}, {65, {}}});
}

fs::path Native(const krstring& path) {
  return os::ToNativePath(path.Wide());
}

bool IsLink(const krstring& path) {
  std::error_code error;
  return fs::is_symlink(Native(path), error);
}

bool LiesIn(const krstring& folder, const krstring& path) {
  std::error_code error;
  return fs::equivalent(Native(folder + L"."), Native(misc::krFileName(path).GetFolder() + L"."), error);
}

std::set<krstring> GetNamesIn(const krstring& folder) {
  std::set<krstring> names;
  std::error_code error;
  for (fs::directory_iterator i(Native(folder + L"."), error), end; !error && i != end; i.increment(error))
    names.insert(ToLower(i->path().filename().native()));
  return names;
}

// Of all files in the folder that the machine came from, in lower case.
std::set<krstring> GetNamesIn(const krstring& folder, const krRigkitMachDef& machine) {
  std::set<krstring> names;
  const auto add = [&](const krstring& path) {
    if (LiesIn(folder, path)) names.insert(ToLower(misc::krFileName(path).GetFileName()));
  };
  for (const auto& [path, bytes] : machine.GetReferencedFiles()) add(path);
  krRigkitMachDef::Names trees = machine.GetMagazineNames();
  trees.push_back({});
  for (const krstring& tree : trees) {
    for (const auto& [name, entry] : machine.GetObjectMap(tree)) {
      if (const auto body = entry.position->object.DynamicCast<mkdGeometry>()) add(body->GetFileName());
    }
  }
  return names;
}

// The same for the definition that lies at the path now; none for one that can't be read.
std::set<krstring> GetNamesOfDefinition(const krstring& path) try {
  std::error_code error;
  if (!fs::is_regular_file(Native(path), error)) return {};
  const krMachineReadOptions options{.defaultUnits = measures::krUnitsFactory::Metric,
                                     .loadMeshes = false,
                                     .attachTree = false,
                                     .readCollisionGroups = false,
                                     .addMissingStocks = false,
                                     .warnUser = false};
  return GetNamesIn(misc::krFileName(path).GetFolder(), *krV2XMLReader::Read(path, options));
} catch (const misc::krException&) {
  return {};
}

bool HasBytes(const krstring& path, const std::string& bytes) {
  std::error_code error;
  return fs::is_regular_file(Native(path), error) && fs::file_size(Native(path), error) == bytes.size() &&
         os::ReadFile(path.Wide()) == bytes;
}

void WriteFile(const krstring& path, const std::string& bytes) {
  misc::ReplaceFile<misc::krStdOutputStream>(path,
                                             [&](auto& stream) { stream.Write(bytes.data(), bytes.size()); });
}

// Calls write(path), but for a link, which is replaced by the new file.
template <class Write>
void Replace(const krstring& path, const Write& write) {
  if (!IsLink(path)) {
    RequireWritable(path);
    return write(path);
  }
  const krstring newPath =
      misc::krFileUtils::GetUniqueTempFileName(misc::krFileName(path).GetFolder(), L"tmp", L".kr");
  write(newPath);
  std::error_code error;
  fs::rename(Native(newPath), Native(path), error);
  if (!error) return;
  misc::krFileUtils::DeleteFile(newPath);
  throw misc::krException(0, L"File: " + path + L" couldn't be replaced.");
}

}  // namespace

bool krSideFiles::Contents::operator==(const Contents& other) const {
  if (bytes.IsSet() != other.bytes.IsSet() || mesh.IsSet() != other.mesh.IsSet()) return false;
  return (!bytes || *bytes == *other.bytes) && (!mesh || AreEqual(*mesh, *other.mesh));
}

krSideFiles::krSideFiles(const krRigkitMachDef& machine, const krstring& definition)
    : machine_(machine),
      folder_(misc::krFileName(definition).GetFolder()),
      takenNames_(GetNamesIn(folder_)),
      oldNames_(GetNamesOfDefinition(definition)),
      sources_(GetNamesIn(folder_, machine)) {
  const krstring name = misc::krFileName(definition).GetFileName();
  files_[ToLower(name)] = {name, {}};
}

// Many bodies may name one file.
krSideFiles::Contents krSideFiles::GetBytes(const krstring& path) {
  const auto [place, isNew] = sourceBytes_.try_emplace(path);
  if (isNew) place->second = machine_.GetFileBytes(path);
  return {place->second};
}

krstring krSideFiles::AddFile(const krstring& path) {
  return path.IsEmpty() ? path : Add(misc::krFileName(path).GetFileName(), path, GetBytes(path));
}

krstring krSideFiles::AddBody(const mkdGeometry& body) {
  const krstring& path = body.GetFileName();
  const krObjType type = krObjGetType::GetType(body);
  misc::krFileName file(path);
  const krstring extension = ToLower(file.GetExtension());
  const bool isSimulated = (type == StockGeometry || type == InitialStock) && extension == krstring(L"wp");
  const auto* polygonal = type == HeldTool ? nullptr : dynamic_cast<const mkdPolygonalGeometry*>(&body);
  const mkdGeometry::Mesh mesh = polygonal ? polygonal->GetMesh() : mkdGeometry::Mesh();
  if (mesh && mesh->GetNumberOfTriangles() > 0) {
    if (file.GetName().IsEmpty()) file.SetName(misc::krFileUtils::MakeFileName(body.GetName()));
    // Whatever the file was, such as a drawing or a "wp" stock: it holds a mesh now.
    if (extension != krstring(L"stl")) file.SetExtension(L"stl");
    return Add(file.GetFileName(), path, {{}, mesh, polygonal->GetHeaderData()});
  }
  // The old file would bring back a mesh that was taken away.
  if (polygonal && !isSimulated) return Add(file.GetFileName(), path, {});
  return AddFile(path);
}

// Of what the old definition had, a file that the machine came from is only replaced by what came from it.
bool krSideFiles::CanTake(const krstring& name, const krstring& source, const Contents& contents) const {
  const krstring path = folder_ + name, key = ToLower(name);
  std::error_code error;
  if (!takenNames_.contains(key) && !fs::exists(fs::symlink_status(Native(path), error))) return true;
  if (contents.bytes && HasBytes(path, *contents.bytes)) return true;
  if (fs::exists(Native(path), error) && !fs::is_regular_file(Native(path), error)) return false;
  return oldNames_.contains(key) &&
         (!sources_.contains(key) ||
          (LiesIn(folder_, source) && ToLower(misc::krFileName(source).GetFileName()) == key));
}

krstring krSideFiles::Add(const krstring& name, const krstring& source, const Contents& contents) {
  const bool isWritten = contents.mesh || contents.bytes;
  const krstring prefix = isWritten && name.Wide().starts_with(L'.') ? L"_" : L"";
  misc::krFileName file(misc::krFileUtils::MakeFileName(prefix + name));
  const krstring baseName = file.GetName();
  for (int i = 1;; ++i) {
    const krstring chosen = file.GetFileName(), key = ToLower(chosen);
    const auto found = files_.find(key);
    if (found == files_.end() && (!isWritten || CanTake(chosen, source, contents))) {
      files_[key] = {chosen, contents};
      return chosen;
    }
    if (found != files_.end() && found->second.contents == contents) return found->second.name;
    file.SetName(baseName + L"-" + misc::ToString(i));
  }
}

krstring krSideFiles::AddReflectionImage(const krstring& path) {
  if (path.IsEmpty()) return {};
  for (const wchar_t* face : mmedia::krTextureMap::kFaceNames) {
    const krstring source = misc::krFileName(path).GetFolder() + face;
    const Contents contents = GetBytes(source);
    if (!contents.bytes) continue;
    // Their names are fixed, so a folder has room for one cube.
    const auto found = files_.find(face);
    if (found == files_.end() && CanTake(face, source, contents))
      files_[face] = {face, contents};
    else if (found == files_.end() || !(found->second.contents == contents))
      os::WriteDebugOutput(L"Left out a second " + std::wstring(face) + L", of " + path.Wide() + L"\n");
  }
  return AddFile(path);
}

krRigkitMachDef::Names krSideFiles::Write() const {
  krRigkitMachDef::Names names;
  for (const auto& [key, file] : files_) {
    const Contents& contents = file.contents;
    if (!contents.mesh && !contents.bytes) continue;
    names.push_back(file.name);
    const krstring path = folder_ + file.name;
    if (contents.mesh) {
      Replace(path, [&](const krstring& target) {
        cadcam::krSTLWriter::WriteBinaryFileFloat(target, *contents.mesh, contents.headerData);
      });
    } else if (IsLink(path) || !HasBytes(path, *contents.bytes)) {
      Replace(path, [&](const krstring& target) { WriteFile(target, *contents.bytes); });
    }
  }
  return names;
}

}  // namespace rigkit
