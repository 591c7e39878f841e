#include "shapedepot/jobfile/kr5axparamspresetsloader.h"

#include <dlfcn.h>

#include "misc/files/krfilefinder.h"
#include "misc/files/krfileutils.h"
#include "misc/streams/krstdstream.h"
#include "platform/os/files.h"
#include "shapedepot/jobfile/jobfile.h"
#include "shapedepot/krshapedepotint.h"

namespace kr5axParamsPresetsLoader {
namespace {

[[noreturn]] void Fail(const misc::krstring& text) {
  throw misc::krException(0, L"kr5axParamsPresetsLoader::Load: " + text);
}

void AddPreset(std::istream& stream, Units units, std::vector<Preset>& presets) {
  krShapeDepotInt job(units);
  ReadShapeDepotFromStream(stream, job);
  if (job.params.GetUnits() != units) return;
  presets.emplace_back(job.params, misc::krAutoPointer<cadcam::krTool>(job.tool->Clone()));
}

}  // namespace

misc::krAutoPointer<std::vector<Preset>> Load(void* module, unsigned int count,
                                              const PresetResourceInfo* resources, Units units) {
  const auto presets = misc::MakeAutoPointer<std::vector<Preset>>();
  for (unsigned int i = 0; i < count; ++i) {
    const std::string name = "kr_rcdata_" + std::to_string(resources[i].id);
    const auto* bytes = static_cast<const char*>(dlsym(module, name.c_str()));
    const auto* size = static_cast<const uint64_t*>(dlsym(module, (name + "_size").c_str()));
    if (!bytes || !size) Fail(L"Resource not found in the library");
    misc::krStdMemoryInputStream stream(bytes, *size);
    AddPreset(stream, units, *presets);
  }
  return presets;
}

std::vector<Preset> Load(const misc::krstring& folder, Units units) {
  std::vector<Preset> presets;
  if (!misc::krFileUtils::FolderExists(folder)) return presets;
  misc::krFileFinder finder(folder, L"*.bin");
  if (!finder.FindFiles(false)) Fail(L"No files are found.");
  for (const misc::krstring& path : finder.GetFiles()) {
    std::ifstream file;
    if (!os::OpenInput(*file.rdbuf(), path.Wide())) Fail(L"Bin file is not found.");
    AddPreset(file, units, presets);
  }
  return presets;
}

}  // namespace kr5axParamsPresetsLoader
