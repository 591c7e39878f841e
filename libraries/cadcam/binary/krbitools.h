// Reads cutting tools of every class from a binary file of any version.
#pragma once

#include "cadcam/binary/krbihelper.h"
#include "cadcam/toolparts/krtool.h"

namespace cadcam {

class KR_EXPORT krBITools {
 public:
  using Units = measures::krUnitsFactory::Units;

  // The list must outlive the reader; it receives a record for each value that an old file lacks or that had
  // to be changed. Versions that krBICadcamTypes2 refuses raise here too.
  krBITools(misc::krBinInputStream& stream, const krBinaryFormat& format,
            std::vector<misc::krBILostData>& lostData);

  // For files that store no units.
  void SetDefaultUnits(Units units) { defaultUnits_ = units; }

  // Old files may hold a record for no tool; the pointer stays as it is then, and so it does when the record
  // raises. Unknown tools raise 2339, and values that can't be raise what the tool's constructor does.
  krBITools& operator>>(misc::krAutoPointer<krTool>& tool);

 private:
  krBIHelper helper_;  // tools number their meshes apart from the file's other meshes
  Units defaultUnits_ = measures::krUnitsFactory::Metric;
  std::vector<misc::krBILostData>& lostData_;
};

}  // namespace cadcam
