// What jobs need when they are opened: methods have come to ask for other tools and settings, and values have
// changed their meaning. The version is that of the file.
#pragma once

#include "cadcam/toolparts/krtool.h"
#include "misc/streams/krbasictypes.h"

class kr5axParams;
struct krShapeDepotInt;

using krLostData = std::vector<misc::krBILostData>;

// The tool that the job gets for the one in its file. The list says what was replaced.
misc::krAutoPointer<cadcam::krTool> ConvertOldTool(const misc::krAutoPointer<cadcam::krTool>& tool,
                                                   const kr5axParams& params, uint32_t version,
                                                   krLostData& lostData);
// Changes parameters and geometry. The tool is that of the file, or empty.
void FixUpOldJob(krShapeDepotInt& job, const misc::krAutoPointer<cadcam::krTool>& tool, uint32_t version,
                 krLostData& lostData);
// Parameters that earlier versions took from the original toolpath. One without moves raises.
void ConvertOriginalToolPath(krShapeDepotInt& job, uint32_t version);
