// Takes machining parameters over from text files and jobs.
#pragma once

#include <istream>

#include "misc/files/krfilename.h"

class kr5axParams;

struct KR_EXPORT kr5axParamsImporter {
  // Each line has a name and a value between blanks, such as "FeedRate 1200"; a value with blanks stands in
  // quotes. Later lines win. Flags are 1 or 0, and choices the numbers of their enumerators. These are the
  // names, with what they set where that isn't the same:
  //
  //   FeedRate, PlungeFeedRate, RetractFeedRate, RapidFeedRate
  //   UseRapidFeedRate                             RapidFeedFlg
  //   CutTolerance, StockRemain
  //   MaximumDistance, MaximumStepover             Distance, MaxStepoverDistance
  //   MachiningAngleInXY, MachiningAngleFromZ      ParallelMachAngleInYX, ParallelMachAngleFromZ
  //   CutType, MachiningType, CuttingAreaType      CurCutType, CurMachType, CuttingAreaType
  //   FlipStepOver                                 ReverseCutsFlg
  //   UseStartPoint, StartPointSelectionType       StartPosFlag, StartPointSelectionType
  //   StartPointX, StartPointY, StartPointZ        StartPosition
  //   LimitPoint1X, LimitPoint1Y, LimitPoint1Z     LimitPoint1
  //   LimitPoint2X, LimitPoint2Y, LimitPoint2Z     LimitPoint2
  //   ClearanceType, ClearanceAxis                 those of krLinkParams
  //   ClearanceHeight                              ClearancePlaneHeight of krLinkParams
  //   FirstEntryType                               Type of krFirstEntry
  //   CurOutputType                                that of krToolAxisControlParams
  //   2dContainmentParamsIsUsedFlg                 IsUsedFlg of kr2dContainmentParams
  //
  // Raises misc::krException for a missing file, an unknown name and a line of another form, and 2579 where a
  // number is missing: the lines before have taken effect then.
  static void ImportFromTXT(kr5axParams& params, const misc::krFileName& file);
  // Replaces all parameters, and their units, by those of a job file. On failure they stay.
  static void ImportFromBinFile(kr5axParams& params, const misc::krFileName& file);
  static void ImportFromBinFile(kr5axParams& params, std::istream& stream);
};
