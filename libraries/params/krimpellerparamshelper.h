// Questions about an impeller job: which of its calculations the parameters select.
//
// Some have no parameter yet: research switches answer them.
#pragma once

#include "platform/os/krexport.h"

class kr5axParams;
class krImpellerBlendFinishParams;
class krImpellerParams;

namespace RotConfSpace {

enum class krHelicalMode { None = 0, BetweenLayers = 1, AlongBlendFinish = 2 };

// Layers are also made for a ball that stands for the tool that cut before.
enum class krReferenceTool { None = 0, OnHub = 1, OnBlade = 2 };

struct KR_EXPORT krImpellerParamsHelper {
  static const krImpellerParams& GetImpellerParams(const kr5axParams& params);
  static const krImpellerBlendFinishParams& GetBlendFinishParams(const kr5axParams& params);

  // What is cut
  static bool IsRoughing(const kr5axParams& params);
  static bool IsBladeFinish(const kr5axParams& params);
  static bool IsHubFinish(const kr5axParams& params);
  static bool IsBlendFinish(const kr5axParams& params);
  static bool IsNewBlendFinish(const kr5axParams& params);  // along geodesic lines
  static bool IsAdaptive(const kr5axParams& params);
  static bool IsAdaptivePreFinish(const kr5axParams& params);
  // Channels, beside blades: for roughing and finishing the hub.
  static bool NeedRoughAreas(const kr5axParams& params);

  // How layers lie between hub and shroud
  static bool IsOffsetFromHub(const kr5axParams& params);
  static bool IsBlendBetweenHubAndShroud(const kr5axParams& params);
  static bool IsOffsetFromShroud(const kr5axParams& params);
  static bool IsContactBasedSlicing(const kr5axParams& params);

  // Where cuts begin, and which way they run
  static bool IsZig(const kr5axParams& params);  // all cuts the same way
  static bool IsHelical(const kr5axParams& params);
  static krHelicalMode GetHelicalMode(const kr5axParams& params);
  static bool IsStartFromLeadingEdge(const kr5axParams& params);
  static bool IsStartFromTrailingEdge(const kr5axParams& params);
  // Round the blades. Zigzag turns every second cut round.
  static bool IsCounterClockwise(const kr5axParams& params, bool isSecondCut);
  // Blades that aren't cut all round.
  static bool IsOpenAtTrailingEdge(const kr5axParams& params);
  static bool IsOpenAtLeadingEdge(const kr5axParams& params);
  // The system point of the blade where cuts begin.
  static int GetStartPoint(const kr5axParams& params);
  static bool GetConnectByShortestDistanceFlag(const kr5axParams& params);

  // Whether cuts round the blades are trimmed where these have edges.
  static bool IsTrimmedAtEdges(const kr5axParams& params);

  // Final cuts along the walls of channels.
  enum Walls { BothWalls, LeftWall, RightWall };
  enum FinalCutOutput { AllCuts, FinalCutsOnly, OtherCutsOnly };
  static bool IsFinalCutAlongWall(const kr5axParams& params);
  static int GetFinalCutNum(const kr5axParams& params);
  static double GetFinalCutWidth(const kr5axParams& params);  // of all final cuts at one wall
  static int GetFinalCutShiftedLevels(const kr5axParams& params);
  static double GetFinalCutHeightOffset(const kr5axParams& params);
  static double GetFinalCutFeedratePercentage(const kr5axParams& params);
  static int GetFinalCutSide(const kr5axParams& params);
  static int GetFinalCutOutputSide(const kr5axParams& params);
  static int GetFinalCutOutputType(const kr5axParams& params);

  // How tools are tilted
  static bool IsSwarfTilt(const kr5axParams& params);        // the tool's side cuts the blades
  static bool IsOutputSwarfPass(const kr5axParams& params);  // and that way itself is the result
  static bool IsKRStyleSwarf(const kr5axParams& params);
  static bool IsSecondStyleSwarf(const kr5axParams& params);
  static bool IsNewTilt(const kr5axParams& params);
  static bool IsTiltLater(const kr5axParams& params);  // when all layers are there
  static bool IsSkipTilt(const kr5axParams& params);

  // The radius of the ball that stands for this tool.
  static double GetRefToolRadius(const kr5axParams& params, krReferenceTool tool);
};

}  // namespace RotConfSpace
