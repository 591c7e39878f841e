// A machine whose definition needs files of all kinds, two of them with one name, one with a name that not
// every system allows.
#pragma once

#include <cstring>

#include "cadcam/stl/krstlwriter.h"
#include "misc/tests/scratchfolder.h"
#include "shapedepot/jobfile/tests/fulljob.h"

namespace test {

inline constexpr const char* kMachine = R"(<machine_definition>
  <machine_data name="Mill 50/60" version="1.8" units="inch"/>
  <preprocessor fileName="feeds.src" instance="feeds"/>
  <geometry name="bed" geo="left/base.stl" clrr="1" clrg="1" clrb="1" objtype="geometry"
            reflectivity="0.5" reflectivityBitmapFileName="sky.bmp"/>
  <geometry name="column" geo="right/base.stl" clrr="1" clrg="1" clrb="1" objtype="geometry"/>
  <geometry name="blank" geo="blank: 1?.wp" clrr="1" clrg="1" clrb="1" objtype="stock"/>
  <post_definition>
    <post_data version="1.0"/>
    <post_settings id="post" detection_mode="autodetect_full" machine_type="mill"/>
  </post_definition>
</machine_definition>)";

// As machine/mill.xml, with its files beside it.
inline void StoreMachine(const ScratchFolder& folder) {
  folder.Store("machine/mill.xml", kMachine);
  folder.Store("machine/feeds.src", "source");
  folder.Store("machine/sky.bmp", "sky");
  folder.Store("machine/blank: 1?.wp", "blank");
  for (const std::string side : {"left", "right"}) {
    std::filesystem::create_directories(folder.At("machine/" + side));
    cadcam::krSTLWriter::WriteFile(folder.Path("machine/" + side + "/base.stl"),
                                   MakeMesh(double(side.size()), measures::krUnitsFactory::Inch));
  }
}

}  // namespace test
