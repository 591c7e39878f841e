/*
 * Carries a machine definition through a job as the files that an XML writer makes of it. Writing
 * exports them to a fresh temporary folder and codes a flag, the main file, then the number of
 * side files and those files. Reading rebuilds them in a folder of its own and sets the machine
 * from the main one. The folder is deleted when either function ends, also by an exception.
 */
#include "shapedepot/jobfile/codemachinedefinition.h"

#include <unistd.h>

#include <algorithm>

#include "misc/files/krfileutils.h"
#include "misc/settings/krlibrarysettings.h"
#include "rigkitmachdef/files/krv2xmlwriter.h"
#include "shapedepot/jobfile/krbininput.h"
#include "shapedepot/jobfile/krbinoutput.h"
#include "shapedepot/krshapedepotint.h"

using misc::krFileUtils;
using misc::krstring;

namespace {

// The files' own folder, which goes with this object.
class Folder {
 public:
  explicit Folder(const wchar_t* failure) {
    misc::krLibrarySettings settings(L"krShapeDepot", L"BIN");
    const krstring parent = settings.Get(L"Bin_IO_tmp_path", krFileUtils::GetTempFolder());
    krFileUtils::CreateFolders(parent);
    path_ = krFileUtils::CreateUniqueFolder(
        parent, L"KR_BINIO_MACHINE_DEF_" + misc::ToString(getpid()) + L"_" + misc::ToString(gettid()) + L"_");
    // An exception from here means that the destructor doesn't run, so it never sees an empty
    // path.
    if (path_.IsEmpty()) throw misc::krException(0, failure);
  }
  // A copy would delete the folder while the other object still uses it.
  Folder(const Folder&) = delete;
  Folder& operator=(const Folder&) = delete;
  ~Folder() { krFileUtils::DeleteFolder(path_); }

  const krstring& GetPath() const { return path_; }
  // No separator is added, so the path has to end with one.
  misc::krFile At(const krstring& name) const { return misc::krFile(path_ + name); }

 private:
  krstring path_;
};

constexpr const wchar_t* kReadFailure = L"Cannot read machine definition";

krstring ReadFile(krBinInput& file, const Folder& folder) {
  krstring name;
  file.Code(name);
  // The check comes before the content is read, so a refused name leaves no file behind.
  if (name.IsEmpty() || name == L"." || name == L".." || krFileUtils::MakeFileName(name) != name)
    throw misc::krException(0, kReadFailure);
  file.Code(folder.At(name));
  return name;
}

}  // namespace

void CodeMachineDefinition(krBinOutput& file, const krShapeDepotInt& job) {
  file.Code(job.machineDefinition.IsSet());
  if (!job.machineDefinition) return;
  const Folder folder(L"Cannot write machine definition");
  krstring name = krFileUtils::MakeFileName(job.machineDefinition->GetName());
  // The reader refuses an empty name.
  if (name.IsEmpty()) name = L"machine";
  // The definition's own file comes first.
  auto names = rigkit::krV2XMLWriter::Write(folder.GetPath() + name + L".xml", *job.machineDefinition);
  // Sorting makes the order of the side files independent of the XML writer, while the main file
  // stays in front.
  std::sort(names.begin() + 1, names.end());
  file.CodeAll(names[0], folder.At(names[0]));
  names.erase(names.begin());
  file.List(names, [&](const krstring& side) { file.CodeAll(side, folder.At(side)); });
}

void CodeMachineDefinition(krBinInput& file, krShapeDepotInt& job) {
  bool isPresent;
  file.Code(isPresent);
  if (!isPresent) return;
  const Folder folder(kReadFailure);
  const krstring name = ReadFile(file, folder);
  uint64_t count;
  for (file.CodeSize(count); count > 0; --count) ReadFile(file, folder);
  // The side files are in place by now, beside the main one.
  job.SetMachineDefinition(folder.GetPath() + name, true);
}
