// All research switches (krresearchproject.h): name in the job, default, and what it does.
//
// An override has no default: without it the parameter or value in its comment counts. Lengths are in the
// job's units, angles in degrees.
#pragma once

#include "params/krresearchproject.h"

namespace research {

using Flag = krResearchSwitch<bool>;
using Count = krResearchSwitch<int>;  // also for kinds
using Number = krResearchSwitch<double>;
using Text = krResearchText;
using FlagOverride = krResearchOverride<bool>;
using NumberOverride = krResearchOverride<double>;

// Impellers: the wheel
constexpr Flag kNonRotary{L"NonRotary", false};  // the hub needn't be a surface of revolution
// How the hub's profile runs. The flag counts only where the mode isn't 2, which finds it out.
constexpr Count kReverseImpellerMode{L"ReverseImpeller", 2};
constexpr Flag kReverseImpeller{L"ReverseImpeller", false};        // from the upper end to the lower one
constexpr Text kStockOutputFileName{L"stockOutputFileName", L""};  // STL: the body that blades sweep
constexpr Number kStockOutputMeshTolerance{L"stockOutputMeshTolerance", 0.1};

// Impellers: the calculation
constexpr Flag kAdaptive{L"Adaptive", false};              // channels are roughed in arcs
constexpr Flag kAdaptiveX{L"AdaptiveX", false};            // the same
constexpr Flag kSpiral{L"spiral", false};                  // cuts are helical, whatever their direction
constexpr Flag kNewBlendFinish{L"NewBlendFinish", false};  // blends are cut along geodesic lines
constexpr Flag kContactBasedSlicing{L"ContactBasedSlicing", false};  // by contacts with the blades
constexpr Flag kGenericSlicing{L"GenericSlicing", false};            // layers are only sliced
constexpr Count kMultibladeDebugVisualization{L"MultibladeDebugVisualization", 0};  // stages, a bit each

// Impellers: places. Round a blade u runs from 0 to 4, across the layers v from 0 to 1.
constexpr Flag kKeepOldParameterDirection{L"KeepOldParameterDirection", false};  // v from the hub
constexpr Flag kNewUParametrization{L"NewUParametrization", false};  // u by the shape of the edges
constexpr Number kShiftSpiralPoints{L"ShiftSpiralPoints", 0.1};      // where helices go on: u from the edge
constexpr Text kVariableOffsets{L"VariableOffsets", L"qwa"};         // a file; the default is none

// Impellers: the part of the blades that is cut
constexpr Flag kStripe{L"Stripe", false};                    // what lies between two v
constexpr NumberOverride kStripeTop{L"StripeTop"};           // v at the shroud
constexpr NumberOverride kStripeBottom{L"StripeBottom"};     // v at the hub
constexpr Flag kStripeFinishTop{L"StripeFinishTop", false};  // helices go on to their own end
constexpr Flag kStripeFinishBottom{L"StripeFinishBottom", false};
constexpr Flag kSideEntry{L"SideEntry", false};  // what lies between these v and u
constexpr Number kCoverMinV{L"CoverMinV", 0};
constexpr Number kCoverMaxV{L"CoverMaxV", 1};
constexpr Number kCoverMinVMinU{L"CoverMinVMinU", 0};
constexpr Number kCoverMinVMaxU{L"CoverMinVMaxU", 1};
constexpr Number kCoverMaxVMinU{L"CoverMaxVMinU", 0};
constexpr Number kCoverMaxVMaxU{L"CoverMaxVMaxU", 1};

// Impellers: cuts
constexpr Flag kSmartEdgeRoll{L"SmartEdgeRoll", false};   // are trimmed where blades have edges
constexpr Flag kPointDistByTol{L"PointDistByTol", true};  // points lie as close as the tolerance needs
constexpr Flag kSkipOffsettedToolSmoothing{L"SkipOffsettedToolSmoothing", false};
constexpr Flag kRemoveCutsBasedOnNormals{L"RemoveCutsBasedOnNormals", false};  // those behind material
constexpr Flag kRemoveUnreachableAreas{L"RemoveUnreachableAreas", true};       // of channels
// Of the tool that cut before: the layer's offset, and how far it went
constexpr NumberOverride kRefHubOffsetOnBlade{L"RefHubOffsetOnBlade"};
constexpr Number kRefEndPercentOnBlade{L"RefEndPercentOnBlade", 100};
constexpr Number kRefBladeOffsetOnHub{L"RefBladeOffsetOnHub", 0};

// Impellers: channels. Levels are shifted where they lie between two layers.
constexpr Count kCutsOnShiftedLevels{L"MultiBladeCutsOnShiftedLevels", 1};
constexpr Flag kAlternateBetweenShiftedLevels{L"MultiBladeAlternateBetweenShiftedLevels", false};
constexpr Flag kUseOffsetBetweenLevels{L"MultiBladeUseOffsetBetweenLevels", false};
constexpr Number kOffsetBetweenLevels{L"MultiBladeOffsetBetweenLevels", 0};        // in distances of cuts
constexpr Number kSlotCutWidthMultiplier{L"MultiBladeSlotCutWidthMultiplier", 1};  // of these distances
constexpr Flag kFinalCutAlongWall{L"FinalCutAlongWall", false};       // the walls get levels of their own
constexpr Count kFinalCutShiftedLevels{L"FinalCutShiftedLevels", 1};  // so many a layer
constexpr Number kFinalCutHeightOffset{L"FinalCutHeightOffset", 0};
constexpr Count kFinalCutSide{L"FinalCutSide", 0};              // 0 both, 1 the left wall, 2 the right one
constexpr Count kFinalCutOutputSide{L"FinalCutOutputSide", 0};  // the same
constexpr Count kFinalCutOutputType{L"FinalCutOutputType", 0};  // 0 all cuts, 1 final ones, 2 the others
constexpr Flag kRotatePattern{L"RotatePattern", false};         // one slice serves all; needs SkipTilt
constexpr Number kGuideCurveParam{L"GuideCurveParam", 0.5};     // its place from wall to wall
constexpr Number kFlareDistance{L"FlareDistance", 0};           // from walls, where the tool rises
constexpr Number kFlareOffset{L"FlareOffset", 0};               // by so much

// Impellers: adaptive roughing
constexpr NumberOverride kCutRad{L"CutRad"};          // CutRadius
constexpr NumberOverride kLinkRad{L"LinkRad"};        // StepRadius
constexpr NumberOverride kLiftHeight{L"LiftHeight"};  // StepLiftHeight
constexpr NumberOverride kLiftLen{L"LiftLen"};        // StepLiftLength
constexpr NumberOverride kOfs{L"Ofs"};                // Offset
constexpr NumberOverride kApfshift{L"apfshift"};      // PreFinishLift
constexpr FlagOverride k4plus1{L"4plus1"};            // AdaptiveTiltingMode

// Impellers: how tools lean
constexpr Flag kSkipTilt{L"SkipTilt", false};                      // not at all
constexpr Flag kSkipCollCheck{L"SkipCollCheck", false};            // no last check of tilted cuts
constexpr Flag kOldTilt{L"OldTilt", false};                        // the lead stays
constexpr Flag kSkipTiltAway{L"SkipTiltAway", false};              // then given lines count as they are
constexpr Flag kSeparateTilting{L"SeparateTilting", false};        // closed cuts needn't end as they begin
constexpr Flag kClampTiltDirection{L"ClampTiltDirection", true};   // no twist at the ends of channels
constexpr Flag kNewInterpolateMode{L"NewInterpolateMode", false};  // proposed lines come from tilted cuts
constexpr Count kSmoothMethod{L"SmoothMethod", 0};    // a krTiltSmoothing; of rails 3 spline, 5 blend
constexpr Number kMinAxisLimit{L"MinAxisLimit", -1};  // win over the job's limits where above 0
constexpr Number kMaxAxisLimit{L"MaxAxisLimit", -1};
constexpr Flag kTiltLater{L"TiltLater", false};  // all layers at once, as these four say (krSliceSampler)
constexpr Number kTiltRangeStart{L"TiltRangeStart", 0};
constexpr Number kTiltRangeEnd{L"TiltRangeEnd", 0};
constexpr Count kIntermediate{L"Intermediate", 0};
constexpr Number kAdditionalClearance{L"AdditionalClearance", 0};
constexpr Flag kKRStyleSwarf{L"KRStyleSwarf", false};
constexpr Flag kSecondStyleSwarf{L"SecondStyleSwarf", false};  // other lengths and clearances
constexpr Flag kSwarfCalcLowestSphereContactPath{L"SwarfCalcLowestSphereContactPath", false};

// Impellers: links and output
constexpr Flag kSurfBasedLinks{L"SurfBasedLinks", false};      // the job's links stay as they are
constexpr Flag kCustomClearance{L"CustomClearance", false};    // the job's clearance does
constexpr Flag kFirstEntryLeadIn{L"FirstEntryLeadIn", false};  // these have leads on arcs
constexpr Flag kLastExitLeadOut{L"LastExitLeadOut", false};
constexpr Flag kLeadInForSlices{L"LeadInForSlices", false};
constexpr Flag kLeadInForPasses{L"LeadInForPasses", false};
constexpr Count kArcType{L"ArcType", 0};                 // 0 upright, else tangential
constexpr Number kRadiusOverDia{L"RadiusOverDia", 100};  // percent of the tool's diameter
constexpr Number kArcSweep{L"ArcSweep", 90};
constexpr Number kNCFeed{L"NCFeed", 0};           // of moves that don't cut; 0 the job's
constexpr Count kContactInfo{L"ContactInfo", 0};  // 1 where tools touch, 2 where they were meant to

// Rotary machining
constexpr Text kRotaryLog{L"log", L""};         // a file that gets the durations of its stages
constexpr Count kRotaryDebug{L"debug", 0};      // drawings of its stages: 1 or 2
constexpr Count kRotaryPattern{L"pattern", 0};  // 0 rings along walls, 1 lines round the axis, 2 along it
constexpr Count kTopLevelOrdering{L"topLevelOrdering", 0};  // 1 goes down in one pocket after another
// The least length of helices in tool diameters, plus one
constexpr Number kUseHelixCuts{L"UseHelixCuts", 1};
constexpr Number kSubdivideFactor{L"subdivide_factor", 1};    // of the tolerance of refined meshes
constexpr Number kOffAxisOffset{L"offAxisOffset", 0};         // of the tool, to either side of the axis
constexpr Count kOffAxisOffsetMode{L"offAxisOffsetMode", 0};  // 1 or -1 keeps cuts that turn that way
constexpr Number kConeAngle{L"coneAngle", 0};                 // of the layers
constexpr Count kIslicesEnabled{L"rot_islices_enabled", 0};   // 1 for more layers between those
constexpr Count kIslicesMode{L"rot_islices_depth_step_calculation_mode", 0};  // 1 by number, else by depth
constexpr Count kIslicesCount{L"rot_islices_number_of_slices", 0};
constexpr Number kIslicesDepthStep{L"rot_islices_constant_depth_step", 0};
// Where the parameters of the same purpose are off
constexpr Number kSmallGapLength{L"smallGapLength", 0};    // AllowSmallGapSize
constexpr Number kSmallPathLength{L"smallPathLength", 0};  // IgnoredSmallContoursSize
constexpr Count kTrimOnlyFull{L"trimOnlyFull", 0};         // TrimOnlyFullContoursFlg

// Turn-milling
constexpr Flag kUseRampDownAngle{L"turnMillUseRampDownAngle", true};  // else these two, in a turn of the part
constexpr NumberOverride kSpiralStepdown{L"turnMillSpiralStepdown"};  // 10 mm
constexpr NumberOverride kSpiralStepup{L"turnMillSpiralStepup"};      // 50 mm
constexpr NumberOverride kFastStepover{L"turnMillFastStepover"};      // 400 mm, in a turn, of links
constexpr NumberOverride kTransitionRadius{L"turnMillTransitionRadius"};  // the tool's; of the arc to a helix
constexpr Flag kPreventExitChattering{L"turnMillPreventExitChattering", true};  // cuts end before walls
constexpr Flag kSlicesWholeMeshes{L"turnMillDisablePerformanceOptimizations", false};
constexpr Flag kOnlySlicerOutput{L"turnMillOnlySlicerOutput", false};    // the way along the part
constexpr Flag kTopPolylineOutput{L"turnMillTopPolylineOutput", false};  // the part's outline
constexpr Flag kDoFinishing{L"turnMillDoFinishing", false};
constexpr Number kTurnMillTiltingAngle{L"turnMillTiltingAngle", 0};

// Other methods, and old files
constexpr Flag kValidateMachiningDirection{L"ValidateMachiningDirection", false};
constexpr Flag kUseNurbsSlicing{L"UseNURBSSlicing", false};
constexpr Text kPocketPattern{L"Pattern", L""};            // "parallel" cuts walls along the floor
constexpr Number kMinRemeshLength{L"minRemeshLength", 0};  // any other leaves long edges in drive surfaces
constexpr Flag kSmallStepOver{L"smallStepOverPrivateFlag", false};       // does, too
constexpr Flag kPopulateVertexNormals{L"PopulateVertexNormals", false};  // of drive surfaces
constexpr Text kOutFile{L"OutFile", L""};  // gets the mesh of the drive surfaces
constexpr Number kBarrelTaperFlatnessDiameter{L"BarrelTaperFlatnessDiameter", 0};  // of tools up to 2030

}  // namespace research
