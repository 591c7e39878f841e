// The settings of a post-processor: which of the possible axis values it takes, and how it gets from one
// position to the next.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "mathdef/krtpoint.h"
#include "mathdef/krunits.h"

namespace post {

// Angles are degrees. Only the members marked as lengths change with the units.
class KR_EXPORT krORXParam : public measures::krMeasurable {
 public:
  using Point = cadcam::krTPoint3d<double>;
  static constexpr double NoLimit = 1e308;

  enum class MachineLimits : int { None, Translational, Rotational, All };
  enum class StartAngle : int { BetweenTwoSolutions, First, Second, ProvideTranslation, Third };
  enum class StartAngleSolution : int { First, Second };
  enum class PoleHandling : int {
    FreezeAngle,
    UseRotationAngle,
    LinearInterpolation,
    SmoothInterpolation,
    ForceHeadAndTableRotation
  };
  enum class Interpolation : int { Vectors, Angles, Axis };
  enum class StartTranslation : int { XPlus, XMinus, YPlus, YMinus, ZPlus, ZMinus, Custom };

  explicit krORXParam(measures::krUnitsFactory::Units units);

  // Of a job: what it says about the solution that the post-processor starts with.
  struct JobOptions {
    MachineLimits machineLimits = MachineLimits::All;
    bool filterDuplicateMoves = false;
    std::optional<bool> preferFirstSolution{};
    std::optional<std::array<double, 2>> startAngles{};  // of the rotations; they count before a preference
    std::optional<double> startRotationAngle{};          // counts together with a preference
  };
  // The settings of definitions that a job reads with its machine, where their file doesn't say otherwise.
  static krORXParam MakeJobDefaults(measures::krUnitsFactory::Units units, const JobOptions& options);

  void Scale(measures::krUnitsFactory::Units units, const double& factor) override;

  bool autoAnglePair = true;
  bool angleSelectOtherPair = false;
  double angleChangeLimit = 120;

  double interpolationStep = 3;
  double interpolationRapidRateStep = 10;
  double interpolationDist;           // length
  double interpolationRapidRateDist;  // length
  bool interpolationRapidRateDistEnable = true;
  bool interpolationDistEnable = true;
  bool interpolationRapidRateStepEnable = false;
  bool interpolationStepEnable = true;
  Interpolation interpolationType = Interpolation::Vectors;

  // From 0.001 to 10; other values raise 5009.
  double GetPoleAngleTolerance() const { return poleAngleTolerance_; }
  void SetPoleAngleTolerance(double degrees);
  PoleHandling poleHandling = PoleHandling::SmoothInterpolation;

  MachineLimits machineLimits = MachineLimits::None;  // which are checked
  double angleToleranceForMachineLimits = 0.0001;
  bool limitLinearAxisTravel = true;

  StartAngle startAngleType = StartAngle::BetweenTwoSolutions;
  StartAngleSolution solutionForStartAngleType = StartAngleSolution::First;
  double preferredStartAngle = 0;
  bool startRotationAngleEnable = false;  // preferredStartAngle counts
  bool firstSolutionCloseTo0Enable = true;
  StartTranslation solutionForStartTranslation = StartTranslation::XPlus;
  Point customStartTranslation{1, 0, 0};

  bool toolpathAlignmentEnable = false;
  double toolpathTolerance = 1e-10;
  bool filterDuplicateMoves = true;
  bool valuesOfToolTipInFixedWorkpieceCS = false;

  bool retractAndRewindEnable = true;
  bool retractToolAtMaxEnable = false;
  bool retractAndRewindAngleEnable = true;
  double retractAndRewindAngleStep = 10;
  double retractDistForLargeAngleChange;  // length
  bool additionalRetractEnable = false;
  bool additionalRetractToolAtMaxEnable = true;
  double additionalRetractDistForLargeAngleChange;  // length
  Point additionalRetractDirection{1, 0, 0};
  bool allowSolutionChangeForMinRetractsAndRewinds = false;

  bool enableFilterArcsAndHelices = false;
  double filterMaxSweepAngle = 0;  // or NoLimit
  bool filterHelices = true;
  bool filterArcs = true;
  bool filterWithMaxSplitSweepAngle = false;
  bool filterUsingArcPlanes = false;
  std::vector<Point> filterArcPlaneNormals;

 private:
  double poleAngleTolerance_ = 0.01;
};

// How the values of the first, second and third rotation axis are written.
struct kr5axControlDef {
  enum class Format : int {
    None,
    Between0And350,
    BetweenMinus180And180,
    BasedOnMachineLimits,
    CustomValues  // within min and max
  };
  struct Axis {
    Format format = Format::None;
    double min = 0, max = 0;

    bool operator==(const Axis&) const = default;
  };
  Axis axes[3];

  bool operator==(const kr5axControlDef&) const = default;
};

}  // namespace post
