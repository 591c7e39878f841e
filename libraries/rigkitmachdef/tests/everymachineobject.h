// A machine with every kind of object, and the files that it names.
#pragma once

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/stl/krstlwriter.h"
#include "misc/tests/scratchfolder.h"

// Files have equal names in two folders, and some are only for the simulation.
inline const char* const kEveryMachineObject = R"(<?xml version="1.0" encoding="UTF-8" ?>
<machine_definition>
  <machine_data name="M&#xFC;hle" version="1.7" units="inch" controller="C1">
    <view_transform initialvalue="0,-1,0,5,1,0,0,6,0,0,1,7,0,0,0,1"/>
  </machine_data>
  <preprocessor fileName="feeds.src" instance="feeds" type="inserter"/>
  <geometry name="bed" geo="left\base.stl" clrr="0.25" clrg="0.5" clrb="1" alpha="0.25" objtype="geometry"/>
  <geometry name="column" geo="right/BASE.stl" clrr="1" clrg="1" clrb="1" reflectivity="0.5"
            reflectivityBitmapFileName="left\sky.bmp" objtype="geometry"/>
  <axis id="Z,1" type="translation" x="0" y="0" z="1" minvalue="-inf" maxvalue="9.5" show_slider="false">
    <axis id="C" type="rotation" x="0" y="0" z="1" rzx="1" rzy="2" rzz="3" valuetype="discrete_stepped" step="2.5"/>
    <axis id="B" type="rotation" x="0" y="1" z="0" rzx="0" rzy="0" rzz="0" valuetype="0,90">
      <transform id="adapter" initialvalue="1,0,0,5,0,1,0,6,0,0,1,7,0,0,0,1">
        <geometry name="tool" geo="left\tool.dat" cuttr="0" cuttg="1" cuttb="0" alpha="0.5"/>
      </transform>
      <transform id="empty adapter" initialvalue="1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1"/>
    </axis>
  </axis>
  <revolving_set id="spindle" objtype="workpiece_spindle" reverse_workpiece_spindle_orientation="true">
    <geometry name="part" geo="left\base.stl" clrr="1" clrg="1" clrb="1" objtype="workpiece"/>
    <geometry name="blank" geo="left\blank.wp" clrr="1" clrg="1" clrb="1" objtype="stock"/>
    <geometry name="vice" geo="vice.stl" clrr="1" clrg="1" clrb="1" objtype="fixture"/>
    <geometry name="tail" geo="" clrr="1" clrg="1" clrb="1" objtype="tailstock"/>
    <geometry name="path" geo="left\path.asc" clrr="1" clrg="1" clrb="1" objtype="toolpath"/>
    <geometry name="wire" geo="vice.stl" clrr="1" clrg="1" clrb="1" objtype="wireedmhead" associatedheadname="H"/>
  </revolving_set>
  <collcheck id="pair" group1="&quot;Z,1&quot;,bed" group2="column"/>
  <magazine>
    <head name="rack">
      <transform id="holder" initialvalue="1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1">
        <geometry name="rack tool" objtype="tool"/>
        <geometry name="rack part" objtype="workpiece" clrr="1" clrg="1" clrb="1"/>
      </transform>
    </head>
    <head name="shelf"/>
  </magazine>
  <post_definition>
    <post_settings id="saws">
      <post_data detection_mode="manual_mode" machine_type="laser"/>
      <axis id="tool" type="spindle" x="0" y="0" z="1" dx="1" dy="0" dz="0"/>
      <axis id="X" type="translation" order="first" pos="table" x="1" y="0" z="0" minvalue="-inf" maxvalue="5"/>
      <axis id="Y" type="translation" order="second" pos="head" x="0" y="1" z="0" minvalue="-6" maxvalue="6"/>
      <axis id="Z" type="translation" order="third" pos="head" x="0" y="0" z="1" minvalue="-7" maxvalue="7"/>
      <use tool_name="tool" workpiece="spindle"/>
      <dynamic_direction x="0" y="0" z="-1"/>
    </post_settings>
    <post_data version="1.0"/>
    <post_settings id="mills" detection_mode="autodetect_semiautomatic" machine_type="mill">
      <machine_dynamics feed_rate="100" rapid_rate="200" tool_change_time="3"/>
      <transform id="tool" initialvalue="1,0,0,5,0,1,0,6,0,0,1,7,0,0,0,1"/>
      <axis id="B" type="rotation" order="first"/>
      <additional_axis id="C" value="2.5"/>
      <use tool_name="tool" workpiece_name="part"/>
      <orxParam><param rot_axis_1_output_format_angle_type="custom_values" min="-90" max="270"/></orxParam>
    </post_settings>
  </post_definition>
</machine_definition>
)";

// Lays the files down where the definition looks for them, with mill.xml beside the folders left
// and right. The XML writes some names with backslashes or capitals, such as right/BASE.stl, while
// the files here have lower-case names, so a loader has to bridge both on a file system that tells
// them apart. The geometry tail has an empty geo, and rack tool and rack part have none, so
// nothing is stored for these.
inline void StoreEveryMachineObject(const ScratchFolder& folder) {
  for (const char* name : {"left/base.stl", "right/base.stl", "vice.stl"}) {
    // The writer below gets a bare path, so the folder has to exist first. For vice.stl this is
    // the scratch folder itself, and creating a folder that exists does no harm.
    std::filesystem::create_directories(folder.At(name).parent_path());
    // The first letter picks the size: left/base.stl gets 10, right/base.stl 20 and vice.stl 30.
    // The two files called base.stl thus hold different meshes, and a mix-up of bed and column
    // shows in their geometry.
    const float radius = name[0] == 'l' ? 10 : name[0] == 'r' ? 20 : 30;
    cadcam::krSTLHeaderData header;
    // Of the three meshes just left/base.stl is marked as coloured. The others get the same four
    // values, but with the flag off.
    header.hasColor = name[0] == 'l';
    header.color = {1, 2, 3, 4};
    cadcam::krSTLWriter::WriteBinaryFileFloat(folder.Path(name), cadcam::test::MakeTorus<float>(8, 6, radius),
                                              header);
  }
  // From here on the contents are plain words, not the formats that the extensions promise. They
  // serve code that carries the bytes along, and each word differs, so that swapped files can be
  // told apart.
  folder.Store("feeds.src", "source");
  folder.Store("left/sky.bmp", "sky");
  // The definition doesn't name this one. It lies beside sky.bmp, the reflection image of column,
  // and is missed by a loader that gathers nothing but the names in the XML.
  folder.Store("left/posx.bmp", "face");
  folder.Store("left/tool.dat", "tool");
  folder.Store("left/blank.wp", "wp");
  folder.Store("left/path.asc", "path");
  folder.Store("mill.xml", kEveryMachineObject);
}
