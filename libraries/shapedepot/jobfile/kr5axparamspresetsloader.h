// Ready-made pairs of machining parameters and tool, each stored as a job file.
#pragma once

#include <vector>

#include "cadcam/toolparts/krtool.h"
#include "misc/krstring.h"
#include "params/kr5axparams.h"

namespace kr5axParamsPresetsLoader {

using Preset = std::pair<kr5axParams, misc::krAutoPointer<cadcam::krTool>>;
using Units = measures::krUnitsFactory::Units;

struct PresetResourceInfo {
  uint16_t id;
};

// Presets in other units are left out. All that fails raises, and nothing is loaded then.
//
// From a module that was opened with dlopen: the bytes of a preset stand at the symbol kr_rcdata_<id>, and
// their number, a uint64_t, at kr_rcdata_<id>_size.
KR_EXPORT misc::krAutoPointer<std::vector<Preset>> Load(void* module, unsigned int count,
                                                        const PresetResourceInfo* resources, Units units);
// From the files "*.bin" of a folder, by name. A folder without any raises "No files are found."; a path that
// is no folder has no presets.
KR_EXPORT std::vector<Preset> Load(const misc::krstring& folder, Units units);

}  // namespace kr5axParamsPresetsLoader
