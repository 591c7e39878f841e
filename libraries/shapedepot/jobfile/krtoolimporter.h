// Makes a cutting tool from a file, for hosts that have none of their own.
#pragma once

#include <istream>

#include "cadcam/toolparts/krtool.h"
#include "misc/files/krfilename.h"

struct KR_EXPORT krToolImporter {
  using Tool = misc::krAutoPointer<cadcam::krTool>;
  using Units = measures::krUnitsFactory::Units;

  // The names in text files, for hosts that write them.
  static constexpr wchar_t KR_PARAM_NAME_TOOL_TYPE[] = L"ToolType";
  static constexpr wchar_t KR_END_MILL[] = L"EndMill";
  static constexpr wchar_t KR_SLOT_MILL[] = L"SlotMill";
  static constexpr wchar_t KR_SPHER_MILL[] = L"SpherMill";
  static constexpr wchar_t KR_PARAM_NAME_UNITS[] = L"Units";
  static constexpr wchar_t KR_PARAM_NAME_TOOL_DIAMETER[] = L"ToolDiameter";
  static constexpr wchar_t KR_PARAM_NAME_FLUTE_LENGTH[] = L"FluteLength";
  static constexpr wchar_t KR_PARAM_NAME_SHOULDER_LENGTH[] = L"ShoulderLen";
  static constexpr wchar_t KR_PARAM_NAME_CORNER_RADIUS[] = L"CornerRadius";
  static constexpr wchar_t KR_PARAM_NAME_CORNER_RADIUSTYPE[] = L"CornerRadiusType";
  static constexpr wchar_t KR_PARAM_NAME_ARBOR_DIAMETER[] = L"ArborDiameter";
  static constexpr wchar_t KR_PARAM_NAME_ARBOR_HEIGHT[] = L"ArborHeight";
  static constexpr wchar_t KR_PARAM_NAME_HOLDER_DIAMETER[] = L"HolderDiameter";
  static constexpr wchar_t KR_PARAM_NAME_HOLDER_HEIGHT[] = L"HolderHeight";

  // An end mill, slot mill or spherical mill. The first line is "ToolType EndMill", "ToolType SlotMill" or
  // "ToolType SpherMill"; each of the others has a name and a value, such as "ToolDiameter 10":
  //
  //   Units                            1: mm, 2: inches
  //   ToolDiameter, FluteLength
  //   ShoulderLen                      from the tip to the end of the shank; slot mills have none
  //   CornerRadius, CornerRadiusType   slot mills only; the type is a cadcam::krCornerRadiusType
  //   ArborDiameter, ArborHeight       between shank and holder
  //   HolderDiameter, HolderHeight
  //
  // A tool without the dimensions of its arbor or holder has none. Raises misc::krException for a missing or
  // empty file and for lines of another form, and what the tool raises for wrong dimensions and for others
  // that are missing.
  static Tool ImportFromTXT(const misc::krFileName& file);
  // The tool of a job file; a job without one raises. The units serve files that say none.
  static Tool ImportFromBinFile(Units units, const misc::krFileName& file);
  static Tool ImportFromBinFile(Units units, std::istream& stream);
};
