// Reads cutting tools of every class from a binary file of any version.
#pragma once

#include "cadcam/binary/krbihelper.h"
#include "cadcam/tools/krtool.h"

namespace cadcam {

class KR_EXPORT krBITools {
 public:
  using Units = measures::krUnitsFactory::Units;

  // Helper and list must outlive the reader. The units serve files that store none; the list receives a
  // record for each value that an old file lacks or that had to be changed.
  krBITools(krBIHelper& helper, Units defaultUnits, std::vector<misc::krBILostData>& lostData)
      : helper_(helper), defaultUnits_(defaultUnits), lostData_(lostData) {}

  // Old files may hold a record for no tool; the pointer stays as it is then, and so it does when the record
  // raises. Unknown tools raise 2339, and values that can't be raise what the tool's constructor does.
  krBITools& operator>>(misc::krAutoPointer<krTool>& tool);

 private:
  krBIHelper& helper_;
  Units defaultUnits_;
  std::vector<misc::krBILostData>& lostData_;
};

}  // namespace cadcam
