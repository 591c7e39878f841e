// What jobs need when they are opened: some methods have come to ask for other tools and settings.
#pragma once

#include "cadcam/tools/krtool.h"
#include "misc/krbasictypes.h"

class kr5axParams;
struct krShapeDepotInt;

using krLostData = std::vector<misc::krBILostData>;

// The tool that the job gets for the one in its file. The list says what was replaced.
misc::krAutoPointer<cadcam::krTool> ConvertOldTool(const misc::krAutoPointer<cadcam::krTool>& tool,
                                                   const kr5axParams& params, krLostData& lostData);
// Changes what the method doesn't support. The tool is that of the file, or empty.
void FixUpOldJob(krShapeDepotInt& job, const misc::krAutoPointer<cadcam::krTool>& tool, krLostData& lostData);
