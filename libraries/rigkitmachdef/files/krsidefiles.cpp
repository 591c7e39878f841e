#include "rigkitmachdef/files/krsidefiles.h"

#include <filesystem>

#include "cadcam/stl/krstlwriter.h"
#include "misc/files/krfilename.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"
#include "misc/streams/krxmlfile.h"
#include "platform/os/debugoutput.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"
#include "rigkitmachdef/files/krv2xmlreader.h"
#include "rigkitmachdef/krimachinestream.h"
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

std::set<krstring> GetNamesIn(const krstring& folder) {
  std::set<krstring> names;
  std::error_code error;
  for (fs::directory_iterator i(Native(folder + L"."), error), end; !error && i != end; i.increment(error))
    names.insert(ToLower(i->path().filename().native()));
  return names;
}

bool AreInOneFolder(const krstring& a, const krstring& b) {
  std::error_code error;
  return fs::equivalent(Native(misc::krFileName(a).GetFolder() + L"."),
                        Native(misc::krFileName(b).GetFolder() + L"."), error);
}

// In lower case and without extension: where a "wp" stock is missing, readers take an "stl" file.
krstring GetStem(const krstring& path) {
  return ToLower(misc::krFileName(path).GetName());
}

// Adds those of these files that a definition names in its own folder.
void AddShared(const std::set<krstring>& stems, const krIMachineStream& definition, const TiXmlNode& parent,
               std::set<krstring>& shared) {
  for (auto element = parent.FirstChildElement(); element; element = element->NextSiblingElement()) {
    for (const wchar_t* attribute : {L"geo", L"fileName", L"reflectivityBitmapFileName"}) {
      const krstring name = xml::Get(*element, attribute), stem = GetStem(name);
      // To look for a file that isn't there takes time by the size of its folder.
      if (stems.contains(stem) && AreInOneFolder(definition.FindFile(name, L"stl"), definition.GetFullName()))
        shared.insert(stem);
    }
    AddShared(stems, definition, *element, shared);
  }
}

// Those of these files that other definitions in the folder name, too.
std::set<krstring> GetShared(const std::set<krstring>& stems, const krstring& definition) {
  constexpr uintmax_t kLargest = 10 << 20;  // meshes stand in files of their own
  std::set<krstring> shared;
  std::error_code error;
  for (fs::directory_iterator i(Native(misc::krFileName(definition).GetFolder() + L"."), error), end;
       !error && i != end; i.increment(error)) {
    std::error_code problem;
    if (ToLower(i->path().extension().native()) != krstring(L".xml") || !i->is_regular_file(problem) ||
        i->file_size(problem) > kLargest || fs::equivalent(i->path(), Native(definition), problem))
      continue;
    const krstring other = os::FromNativePath(i->path().native());
    try {
      TiXmlDocument document;
      misc::LoadXmlFile(other, document);
      AddShared(stems, krIMachineStream(other), document, shared);
    } catch (const misc::krException&) {  // nor can it be a machine
    }
  }
  return shared;
}

// Whether one name is the other one with numbers behind it, as copies get them.
bool AreCopies(const std::wstring& a, const std::wstring& b) {
  const auto& [shorter, longer] =
      std::minmax(a, b, [](const auto& x, const auto& y) { return x.size() < y.size(); });
  return longer.starts_with(shorter + L"-") &&
         longer.find_first_not_of(L"-0123456789", shorter.size()) == longer.npos;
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

// Calls write(path) for a new file that takes the place of a link.
template <class Write>
void ReplaceLink(const krstring& path, const Write& write) {
  const krstring newPath =
      misc::krFileUtils::GetUniqueTempFileName(misc::krFileName(path).GetFolder(), L"new", L".kr");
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
      definition_(definition),
      folder_(misc::krFileName(definition).GetFolder()),
      takenNames_(GetNamesIn(folder_)),
      oldFiles_(GetOldFiles(definition)) {
  std::set<krstring> stems;
  for (const auto& [owner, file] : oldFiles_) stems.insert(GetStem(file));
  if (!stems.empty()) sharedStems_ = GetShared(stems, definition);
  const krstring name = misc::krFileName(definition).GetFileName();
  files_[ToLower(name)] = {name, {}};
}

// None of a definition that can't be read.
std::map<krSideFiles::Owner, krstring> krSideFiles::GetOldFiles(const krstring& definition) try {
  std::error_code error;
  if (!fs::is_regular_file(Native(definition), error)) return {};
  const auto machine = krV2XMLReader::Read(definition, {.defaultUnits = measures::krUnitsFactory::Metric,
                                                        .loadMeshes = false,
                                                        .attachTree = false,
                                                        .readCollisionGroups = false,
                                                        .addMissingStocks = false,
                                                        .warnUser = false});
  std::map<Owner, krstring> files;
  const auto add = [&](const Owner& owner, const krstring& path) {
    if (AreInOneFolder(path, definition)) files[owner] = misc::krFileName(path).GetFileName();
  };
  for (const krRigKitPreprocessor& preprocessor : machine->GetPreprocessors())
    add({Owner::Kind::Preprocessor, {}, preprocessor.instance}, preprocessor.fileName);
  krRigkitMachDef::Names trees = machine->GetMagazineNames();
  trees.push_back({});
  for (const krstring& tree : trees) {
    for (const auto& [name, entry] : machine->GetObjectMap(tree)) {
      const auto body = entry.position->object.DynamicCast<mkdGeometry>();
      if (!body) continue;
      add({Owner::Kind::Body, tree, name}, body->GetFileName());
      add({Owner::Kind::Image, tree, name}, body->GetDefinedAppearance().GetReflectionImageFile());
    }
  }
  return files;
} catch (const misc::krException&) {
  return {};
}

// Many bodies may name one file.
krSideFiles::Contents krSideFiles::GetBytes(const krstring& path) {
  const auto [place, isNew] = sourceBytes_.try_emplace(path);
  if (isNew) place->second = machine_.GetFileBytes(path);
  return {place->second};
}

krstring krSideFiles::AddPreprocessor(const krRigKitPreprocessor& preprocessor) {
  return Add(misc::krFileName(preprocessor.fileName).GetFileName(), GetBytes(preprocessor.fileName),
             {Owner::Kind::Preprocessor, {}, preprocessor.instance});
}

krstring krSideFiles::AddBody(const mkdGeometry& body, const krstring& magazine) {
  const Owner owner{Owner::Kind::Body, magazine, body.GetName()};
  const krObjType type = krObjGetType::GetType(body);
  misc::krFileName file(body.GetFileName());
  const krstring extension = ToLower(file.GetExtension());
  const auto* polygonal = type == HeldTool ? nullptr : dynamic_cast<const mkdPolygonalGeometry*>(&body);
  const mkdGeometry::Mesh mesh = polygonal ? polygonal->GetMesh() : mkdGeometry::Mesh();
  if (mesh && mesh->GetNumberOfTriangles() > 0) {
    if (file.GetName().IsEmpty()) file.SetName(misc::krFileUtils::MakeFileName(body.GetName()));
    // Whatever the file was, such as a drawing or a "wp" stock: it holds a mesh now.
    if (extension != krstring(L"stl")) file.SetExtension(L"stl");
    return Add(file.GetFileName(), {{}, mesh, polygonal->GetHeaderData()}, owner);
  }
  // The old file of any other body would bring back a mesh that was taken away.
  const bool isSimulated = (type == StockGeometry || type == InitialStock) && extension == krstring(L"wp");
  const bool hasFile = !polygonal || isSimulated;
  return hasFile ? AddFile(body.GetFileName(), owner) : Add(file.GetFileName(), {}, owner);
}

krstring krSideFiles::AddReflectionImage(const krstring& path, const mkdGeometry& body,
                                         const krstring& magazine) {
  if (path.IsEmpty()) return {};
  const misc::krFileName file(path);
  for (const wchar_t* face : mmedia::krTextureMap::kFaceNames) {
    const Contents contents = GetBytes(file.GetFolder() + face);
    if (!contents.bytes) continue;
    // Their names are fixed, so a folder has room for one cube, whichever machine it belongs to.
    const auto found = files_.find(face);
    if (found == files_.end() && IsFree(face, contents, true))
      files_[face] = {face, contents};
    else if (found == files_.end() || !(found->second.contents == contents))
      os::WriteDebugOutput(L"Left out a second " + std::wstring(face) + L", of " + path.Wide() + L"\n");
  }
  return AddFile(path, {Owner::Kind::Image, magazine, body.GetName()});
}

// Where one is missing, the definition doesn't name another one of the user either: its bytes would come with
// the machine from now on.
krstring krSideFiles::AddFile(const krstring& path, const Owner& owner) {
  const krstring name = misc::krFileName(path).GetFileName();
  const Contents contents = GetBytes(path);
  const bool isMissing = !contents.bytes;
  return isMissing && takenNames_.contains(ToLower(name)) && !IsOwn(name, owner) ? krstring()
                                                                                 : Add(name, contents, owner);
}

krstring krSideFiles::Add(const krstring& name, const Contents& contents, const Owner& owner) {
  const bool isWritten = contents.mesh || contents.bytes;
  const krstring prefix = isWritten && name.Wide().starts_with(L'.') ? L"_" : L"";
  misc::krFileName file(misc::krFileUtils::MakeFileName(prefix + name));
  if (isWritten) file.SetName(misc::krFileUtils::Shorten(file.GetName()));
  const krstring baseName = file.GetName();
  const misc::krFileName old(GetOldCopy(file, owner));
  for (int i = old.GetName().IsEmpty() ? 1 : 0;; ++i) {
    const krstring chosen = file.GetFileName(), key = ToLower(chosen);
    const auto found = files_.find(key);
    if (found == files_.end() &&
        (!isWritten || IsFree(chosen, contents, owner.kind != Owner::Kind::Body) || IsOwn(chosen, owner))) {
      files_[key] = {chosen, contents};
      return chosen;
    }
    if (found != files_.end() && found->second.contents == contents) return found->second.name;
    file.SetName(i == 0 ? old.GetName() : baseName + L"-" + misc::ToString(i));
  }
}

bool krSideFiles::IsFree(const krstring& name, const Contents& contents, bool isShared) const {
  const krstring path = folder_ + name;
  std::error_code error;
  if (!takenNames_.contains(ToLower(name)) && !fs::exists(fs::symlink_status(Native(path), error)))
    return true;
  return isShared && contents.bytes && !IsStrayLink(path) && HasBytes(path, *contents.bytes);
}

// What the owner had until now, if it only has another number: definitions that are saved over each other in
// turn get no more files each time.
krstring krSideFiles::GetOldCopy(const misc::krFileName& file, const Owner& owner) const {
  const auto old = oldFiles_.find(owner);
  if (old == oldFiles_.end()) return {};
  const misc::krFileName name(old->second);
  return name.GetExtension() == file.GetExtension() && AreCopies(name.GetName().Wide(), file.GetName().Wide())
             ? old->second
             : krstring();
}

// Not what another definition shares: it would find a table in inches there.
bool krSideFiles::IsOwn(const krstring& name, const Owner& owner) const {
  const auto old = oldFiles_.find(owner);
  if (old == oldFiles_.end() || old->second != name || sharedStems_.contains(GetStem(name))) return false;
  const fs::path path = Native(folder_ + name);
  std::error_code error;
  return fs::is_regular_file(path, error) || !fs::exists(path, error);
}

// Where the definition is a link, too, others may lead to the files beside it: they must change with it.
bool krSideFiles::IsStrayLink(const krstring& path) const {
  std::error_code error;
  if (!fs::is_symlink(Native(path), error)) return false;
  const fs::path file = fs::canonical(Native(path), error),
                 definition = fs::canonical(Native(definition_), error);
  return error || file != definition.parent_path() / Native(path).filename();
}

krRigkitMachDef::Names krSideFiles::Write() {
  RequireWritable(definition_);
  krRigkitMachDef::Names names;
  for (const auto& [key, file] : files_) {
    const Contents& contents = file.contents;
    if (!contents.mesh && !contents.bytes) continue;
    names.push_back(file.name);
    const krstring path = folder_ + file.name;
    const auto write = [&](const krstring& target) {
      if (contents.mesh)
        cadcam::krSTLWriter::WriteBinaryFileFloat(target, *contents.mesh, contents.headerData);
      else
        WriteFile(target, *contents.bytes);
    };
    if (IsStrayLink(path)) {
      ReplaceLink(path, write);
    } else if (contents.mesh || !HasBytes(path, *contents.bytes)) {
      RequireWritable(path);
      replacements_.push_back(std::make_unique<misc::krFileReplacement>(path));
      write(replacements_.back()->GetPath());
    }
  }
  return names;
}

void krSideFiles::Commit() {
  for (const auto& file : replacements_) file->Commit();
}

}  // namespace rigkit
