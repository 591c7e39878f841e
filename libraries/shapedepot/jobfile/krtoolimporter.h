// Makes a cutting tool from a file, for hosts that have none of their own.
#pragma once

#include <istream>

#include "cadcam/toolparts/krtool.h"
#include "misc/files/krfilename.h"

struct KR_EXPORT krToolImporter {
  using Tool = misc::krAutoPointer<cadcam::krTool>;
  using Units = measures::krUnitsFactory::Units;

  // An end mill, slot mill or spherical mill. The first line is "ToolType EndMill", "ToolType SlotMill" or
  // "ToolType SpherMill"; each of the others names a dimension and its value, such as "ToolDiameter 10". What
  // is missing counts as -1, which few tools accept. Raises misc::krException for a missing or empty file and
  // for lines of another form, and what the tool raises for its dimensions.
  static Tool ImportFromTXT(const misc::krFileName& file);
  // The tool of a job file; a job without one raises. The units serve files that say none.
  static Tool ImportFromBinFile(Units units, const misc::krFileName& file);
  static Tool ImportFromBinFile(Units units, std::istream& stream);
};
