// What a host tells of milling ruled walls with the tool's side, between a lower and an upper guide curve.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "cadcam/geometry/kr3dline.h"
#include "mathdef/krtpoint.h"
#include "misc/krautopointer.h"
#include "misc/krupdatehandlerexecutant.h"
#include "params/kr5axparams.h"
#include "params/krextensionparams.h"
#include "params/krswarfmillingbasedtpcalcparams.h"
#include "platform/os/krexport.h"

// A wall, by two parameters.
class KR_EXPORT krSwarfSurfaceIf {
 public:
  using Point = cadcam::krTPoint3d<double>;
  virtual ~krSwarfSurfaceIf() = default;
  // The point comes first, whatever else there is.
  virtual std::vector<Point> Evaluate(const cadcam::krTPoint2d<double>& uv) const = 0;
  // Takes the first element of what Evaluate returns, so Evaluate must return at least one point
  // for each uv: front() of an empty vector is undefined. An override can spare building the
  // vector, but has to give the same point as Evaluate(uv).front(), since callers may use either.
  virtual Point EvaluatePoint(const cadcam::krTPoint2d<double>& uv) const { return Evaluate(uv).front(); }
};

// Type and name of each value; new ones are zero, off or the first of their list.
#define KR_SWARF_PARAMS(X)                         \
  X(double, CutTolerance)                          \
  X(double, AngleDeviation)                        \
  X(double, MaxDist)                               \
  X(bool, Ascending)                               \
  X(double, CenterPointAcc)                        \
  X(uint64_t, InitialLayerNumber)                  \
  X(double, CornerAngleTresholdDeg)                \
  X(double, MinCornerAngleTresholdDeg)             \
  X(double, FixedAngle)                            \
  X(bool, WithoutOverlappingPositions)             \
  X(CuttingSide, InitialCuttingSide)               \
  X(Point, MinimalAngleRefDirectionVec)            \
  X(Point, LowerStartPoint)                        \
  X(Point, UpperStartPoint)                        \
  X(uint64_t, TestingNumber)                       \
  X(double, TestingRange)                          \
  X(double, RmsdThreshold)                         \
  X(uint64_t, TestsPerPosition)                    \
  X(double, SmoothingFaktor)                       \
  X(uint64_t, TestsPerIteration)                   \
  X(double, DistBetweenTestingPoints)              \
  X(double, MaxStepSize)                           \
  X(uint64_t, NumDropColTests)                     \
  X(double, MaxAngleBetweenTPRad)                  \
  X(double, SliceDistance)                         \
  X(bool, InterpolatePolylines)                    \
  X(uint64_t, NumOfIntPolylines)                   \
  X(double, TrimScratchDist)                       \
  X(double, SlotScratchDist)                       \
  X(double, AxialFrom)                             \
  X(double, AxialTo)                               \
  X(uint64_t, SliceNumber)                         \
  X(bool, StartSliceFromTop)                       \
  X(SlicesPatternType, SlicePatternType)           \
  X(uint64_t, InitialNumberOfSlices)               \
  X(SlicesDirectionType, SlicesDirectionType)      \
  X(bool, ColFreePos)                              \
  X(bool, ColFreePosFromAdditionalSurface)         \
  X(bool, ColCheckFlute)                           \
  X(bool, ColCheckShaft)                           \
  X(bool, ColCheckArbor)                           \
  X(bool, ColCheckHolder)                          \
  X(double, GougeTolerance)                        \
  X(bool, WritePolylinesIntoToolpath)              \
  X(bool, UseHintLines)                            \
  X(double, InfiniteExtenderHeight)                \
  X(Direction, MachDirForOneWay)                   \
  X(Direction, InitMachDirForOneWay)               \
  X(bool, DistanceFlagIsSet)                       \
  X(double, InitialDistance)                       \
  X(Units, Units)                                  \
  X(MachType, CurMachType)                         \
  X(double, StockRemain)                           \
  X(double, AdditionalSurfaceClearance)            \
  X(bool, CheckTipRadiusFlg)                       \
  X(SwarfingMode, SwarfingMode)                    \
  X(SortingMode, SortingMode)                      \
  X(MachiningAreaMode, MachiningAreaMode)          \
  X(SlicesCreationMode, SliceCreationMode)         \
  X(ShiftType, ShiftType)                          \
  X(bool, CreateStripes)                           \
  X(bool, AutomaticCurveDetectionFlg)              \
  X(bool, UseLineForBoundaryCreation)              \
  X(double, TopologyToleranceForBoundaryDetection) \
  X(StartPointMode, StartPointMode)                \
  X(bool, CompensateToFloorSurfsFlg)               \
  X(bool, UseFloorSurfForLowerCurveDet)            \
  X(double, DropToFloorTol)                        \
  X(double, FloorClearance)                        \
  X(bool, OnlyRetractByDropOnSurface)              \
  X(bool, AvoidCAxChange)                          \
  X(double, AngleForTangentDeviation)              \
  X(double, MaxAngleForTangentJumpsRad)            \
  X(bool, FlipLowerAndUpperCurve)                  \
  X(double, FanningDistance)                       \
  X(bool, UseAutomaticFanningDist)                 \
  X(uint64_t, NearestPointTiltLineSteps)           \
  X(OutsideCornersHandling, OutsideCornerHandling) \
  X(double, EdgeDetectionAngle)                    \
  X(double, OutsideCornerLoopRad)                  \
  X(bool, AddSpike)                                \
  X(double, SpikeDistance)                         \
  X(InsideCornersHandling, InnerCornerHandling)    \
  X(double, RoundConerRadius)                      \
  X(double, InnerCornerAngleThreshold)             \
  X(double, RelieveGrooveLength)                   \
  X(double, TiltLineDistFactor)                    \
  X(bool, UseSmoothing)                            \
  X(bool, AddPoints)                               \
  X(bool, DeletePoints)                            \
  X(bool, DampToolpath)                            \
  X(double, MaxDampVal)                            \
  X(bool, SplitMesh)                               \
  X(krPolylineExtentionType, ExtType)              \
  X(double, ExtendPolylineLengthAtFront)           \
  X(double, ExtendPolylineLengthAtEnd)             \
  X(double, ExtendAngle)                           \
  X(double, ExtendAngleAtEnd)                      \
  X(bool, LowerCurveGuides)                        \
  X(bool, ChangeToolHeight)                        \
  X(double, TrimOverCutLen)                        \
  X(double, SlotOverCutLen)                        \
  X(bool, AllowMaxToolpathKnikAngle)               \
  X(double, MaxToolpathKnikAngleRad)               \
  X(bool, Laser)                                   \
  X(bool, SwarfSurfacesActive)                     \
  X(bool, ChangeAxisDir)                           \
  X(bool, UseCoverPlanesForSideDetection)          \
  X(bool, AdjustFeedrateByUpperCenterPoints)       \
  X(bool, AdjustFeedrateByCorners)                 \
  X(bool, AdjustFeedrateByCuttingDepth)            \
  X(double, MinFeedrate)                           \
  X(double, MaxFeedrate)                           \
  X(double, RefFeedDepthHeight)                    \
  X(double, MaxFeedChange)                         \
  X(double, FeedFactor)                            \
  X(double, MinErrorValueForUnswarfableAreas)      \
  X(bool, UseNewBestFit)                           \
  X(bool, Balance)                                 \
  X(bool, BalanceWithinTol)                        \
  X(double, BalanceMaxRestMat)                     \
  X(double, BalanceMaxUndercut)                    \
  X(double, ResidualAllowance)                     \
  X(double, UndercutAllowance)                     \
  X(double, AllowanceFactor)                       \
  X(bool, UseAllowanceWithinSmoothing)             \
  X(bool, AddToolPositionAtStartOfExtension)       \
  X(bool, DebugSwarfVisualizationControl)          \
  X(krSwarfTiltingType, SwarfTiltingType)          \
  X(Point, 3axDirection)                           \
  X(double, 4axTiltAngleRad)                       \
  X(bool, 4axTiltActive)                           \
  X(bool, 4axPointToRotary)                        \
  X(bool, 4axOptimizeContact)                      \
  X(bool, ActivateSmoothingPrototype)              \
  X(bool, SmartSwarfSurfaceDetection)              \
  X(bool, ActivateSpiralizer)                      \
  X(bool, ConnectSpiralWithTopAndBottom)           \
  X(int32_t, CAxisPoleAvoidanceMode)               \
  X(double, MaxCIncline)                           \
  X(double, AcceptableCAxSmoothingError)           \
  X(bool, WallMachining)

// Copies share the surfaces and the progress. Impeller blades are cut with the tolerance, the stock to leave
// and the extensions; the other values are kept for the host.
class KR_EXPORT krSwarfParams {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Line = cadcam::kr3dLine<double>;
  using Units = measures::krUnitsFactory::Units;
  using Surfaces = std::vector<misc::krAutoPointer<krSwarfSurfaceIf>>;
  using Progress = misc::krAutoPointer<interact::krUpdateHandlerExecutant>;

  using CuttingSide = krSwarfMillingBasedTpCalcParams::CuttingSide;
  using SwarfingMode = krSwarfMillingBasedTpCalcParams::SwarfingMode;
  using SortingMode = krSwarfMillingBasedTpCalcParams::SortingMode;
  using SlicesCreationMode = krSwarfMillingBasedTpCalcParams::SlicesCreationMode;
  using SlicesPatternType = krSwarfMillingBasedTpCalcParams::SlicesPatternType;
  using SlicesDirectionType = krSwarfMillingBasedTpCalcParams::SlicesDirectionType;
  using ShiftType = krSwarfMillingBasedTpCalcParams::ShiftType;
  using StartPointMode = krSwarfMillingBasedTpCalcParams::StartPointMode;
  using OutsideCornersHandling = krSwarfMillingBasedTpCalcParams::OutsideCornersHandling;
  using InsideCornersHandling = krSwarfMillingBasedTpCalcParams::InsideCornersHandling;
  using Direction = kr5axParams::direction;
  using MachType = kr5axParams::machType;
  using MachiningAreaMode = kr5axParams::machiningAreaMode;
  using krPolylineExtentionType = krExtensionParams::ExtensionType;
  // FiveAxes is 0 and so what valueSwarfTiltingType holds before a host sets it. Another
  // enumerator put in front would change that start and the numbers behind it: FourAxes is 1 and
  // ThreeAxes 2.
  enum class krSwarfTiltingType : int { FiveAxes, FourAxes, ThreeAxes };
  // Nine words of 64 bits, 72 bytes in all, that begin at zero. krSwarfParams stores and returns
  // them as a block and reads no meaning into a single word, so whoever fills them and whoever
  // reads them must agree on the layout.
  struct MachineDefinition {
    uint64_t words[9] = {};
  };

// Turns an entry of the list into a getter and a setter: X(double, CutTolerance) gives
// GetCutTolerance() and SetCutTolerance(double), both on valueCutTolerance. As the name is pasted
// behind a prefix, an entry may begin with a digit, as 3axDirection does in Get3axDirection, or be
// called like its own type, as Units in GetUnits and valueUnits. A type with a comma outside
// parentheses would be split into two macro arguments; it needs an alias first.
#define KR_VALUE(Type, Name)                     \
  Type Get##Name() const { return value##Name; } \
  void Set##Name(Type newValue) { value##Name = newValue; }
  // The types in the list are looked up in this class, so the aliases and krSwarfTiltingType have
  // to be declared above this line. The setters take whatever they are given: no range is checked
  // and no value adjusts another, so MinFeedrate may end up above MaxFeedrate. Getters return
  // copies.
  KR_SWARF_PARAMS(KR_VALUE)
#undef KR_VALUE

  double GetInitialLayerDistance() const { return initialLayerDistance_; }
  // Sets what GetInitialLayerDistance returns. The words of the two names differ in order, which
  // KR_VALUE can't produce from a single entry, so this pair is written out and has its own field.
  void SetLayerInitialDistance(double distance) { initialLayerDistance_ = distance; }
  Point Get4axRotaryAxis() const { return rotaryAxis_; }
  // The counterpart of Get4axRotaryAxis, although the two names are spelled differently. The axis
  // is kept in the length given, as neither function normalizes it.
  void Set4axRoteryAxis(Point axis) { rotaryAxis_ = axis; }
  // Empty until a direction is set, which differs from a direction of zero length; test it before
  // reading the point.
  std::optional<Point> Get5axMachiningDirection() const { return machiningDirection_; }
  // An empty optional takes back a direction set earlier.
  void Set5axMachiningDirection(std::optional<Point> direction) { machiningDirection_ = direction; }
  // Refers to the field itself: the reference shows later calls of SetPartSize and must not
  // outlive this object.
  const double& GetPartSize() const { return partSize_; }
  void SetPartSize(const double& size) { partSize_ = size; }
  Line GetBoundaryCreationLine() const { return boundaryCreationLine_; }
  void SetBoundaryCreationLine(const Line& line) { boundaryCreationLine_ = line; }
  const MachineDefinition& GetMachineDefinition() const { return machineDefinition_; }
  void SetMachineDefinition(const MachineDefinition& definition) { machineDefinition_ = definition; }
  // Gives the list itself, so a host can add or remove surfaces in place. A copy of the params has
  // its own list: an entry added here doesn't appear there. Adding may move the entries, so
  // references to them don't last.
  Surfaces& GetSurfaceArray() { return surfaces_; }
  const Surfaces& GetSurfaceArray() const { return surfaces_; }
  // Replaces the whole list; to keep the entries it holds, add to what GetSurfaceArray returns.
  void SetSurfaceArray(const Surfaces& surfaces) { surfaces_ = surfaces; }
  Progress& GetUpdateHandlerRootExecutant() { return progress_; }
  void SetUpdateHandlerRootExecutant(const Progress& progress) { progress_ = progress; }

 private:
// The same macro name serves a second time, now for the fields, which is why it is undefined in
// between. The empty braces matter: without them numbers, flags and enums could hold indeterminate
// values. With them X(bool, Ascending) becomes a valueAscending that starts as false.
#define KR_VALUE(Type, Name) Type value##Name = {};
  // CutTolerance and StockRemain start at 0 as well. krSwarfFlank copies both in its constructor,
  // so set them before; later changes reach only flanks built afterwards. The fields follow the
  // list's order, so a new entry in the middle shifts those behind it, and all code built with
  // this header has to be compiled again.
  KR_SWARF_PARAMS(KR_VALUE)
#undef KR_VALUE
  double initialLayerDistance_ = 0, partSize_ = 0;
  Point rotaryAxis_;
  // Tells by itself whether a direction was given, so no flag beside it has to be kept in step.
  std::optional<Point> machiningDirection_;
  Line boundaryCreationLine_;
  MachineDefinition machineDefinition_;
  // Handles, not the surfaces themselves: a surface changed through one copy of the params is
  // changed for the others.
  Surfaces surfaces_;
  Progress progress_;
};
