// What a user's settings can ask for around a calculation: another program that makes the toolpath, and a
// copy of each calculated job.
#include <cerrno>
#include <fstream>

#include "cadcam/binary/readbinarytoolpath.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"
#include "platform/os/codepage.h"
#include "platform/os/files.h"
#include "platform/os/paths.h"
#include "platform/os/process.h"
#include "shapedepot/krpatchdescription.h"
#include "shapedepot/krregistrysettings.h"
#include "shapedepot/krshapedepotint.h"

using misc::krFileUtils;
using misc::krstring;

namespace {

const krstring kProgram = L"krPatch";

// Why the program couldn't be started; empty for causes that have no text.
krstring GetReason(int error, const krstring& path) {
  switch (error) {
    case ENOENT:
      return path + L" -> file was not found.";
    case ENOTDIR:
      return path + L" -> path was not found.";
    case EACCES:
      return L"Access to the specified file is denied.";
    case ENOMEM:
      return L"There is not enough memory to perform the specified action.";
    case ETXTBSY:
      return L"A sharing violation occurred.";
    case ENOEXEC:
      return L"There is no application associated with the specified file name extension.";
    default:
      return {};
  }
}

void RunProgram(const krstring& folder, const krstring& job) {
  const krstring program = folder + kProgram;
  const int error = os::RunProgram({os::ToNativePath(program.Wide()), os::ToNativePath(job.Wide()),
                                    os::ToNativePath(os::GetLibraryFolder())},
                                   std::chrono::hours(1));
  if (!error) return;
  const krstring reason = GetReason(error, program);
  if (reason.IsEmpty()) throw krKRShapeDepotException(2001);
  throw misc::krException(0, L"Error running " + kProgram + L" App: " + reason);
}

// Three lines: version, system and hardware.
krShapeDepot::krCalculatedToolpathHostInfo ReadHostInfo(const krstring& path) {
  std::ifstream file;
  os::OpenInput(*file.rdbuf(), path.Wide());
  krstring texts[3];
  for (krstring& text : texts) {
    std::string line;
    std::getline(file, line);
    if (line.ends_with('\r')) line.pop_back();
    text = os::FromAnsi(line);
  }
  return {texts[0], texts[1], texts[2], true};
}

}  // namespace

bool krShapeDepot::RunPatch() {
  if (!krRegistrySettings::IsKeyPresent()) return false;
  const krPatchDescription patch(os::GetLibraryFolder());
  if (!patch.IsPatchActive()) return false;

  const krstring folder = patch.GetPatchFolder();
  const krstring job = folder + L"patch.bin", result = folder + L"patch.toolpath",
                 host = folder + L"patch.calctphostinfo";
  // A run that failed may have left its own.
  for (const krstring& file : {result, host}) krFileUtils::DeleteFile(file);
  Serialize(job);
  RunProgram(folder, job);
  if (!krFileUtils::FileExists(result)) throw krKRShapeDepotException(1999);
  cadcam::krToolPath toolPath(GetUnits());
  {
    misc::krStdInputStream stream(result);
    cadcam::ReadBinaryToolPath(stream, toolPath, true);
  }
  *impl_->toolPath = std::move(toolPath);
  impl_->calculatedVersionInfo = impl_->versionInfo;
  if (krFileUtils::FileExists(host)) impl_->toolPathHostInfo = ReadHostInfo(host);
  for (const krstring& file : {result, host}) krFileUtils::DeleteFile(file);
  return true;
}

void krShapeDepot::SaveToRegistry() {
  if (!krRegistrySettings::IsKeyPresent()) return;
  const bool isWanted = krRegistrySettings::ReadBool(L"Save_KernRise_binary_files");
  const krstring path = krRegistrySettings::ReadStringOrDefault(L"Path_to_save_KernRise_binary_files");
  if (!isWanted || path.IsEmpty()) return;
  if (krFileUtils::FileExists(path)) krFileUtils::MoveFile(path, path + L".BAK");
  Serialize(path);
}
