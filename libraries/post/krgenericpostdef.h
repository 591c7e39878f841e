// A post-processor definition as the file of a machine holds it.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "mathdef/krmatrix.h"
#include "post/krorxparam.h"

namespace post {

class KR_EXPORT krMachDynamics : public measures::krMeasurable {
 public:
  using Units = measures::krUnitsFactory::Units;

  explicit krMachDynamics(Units units = Units::Metric, double feed = 5000, double rapid = 10000,
                          double changeTime = 5)
      : krMeasurable(units), feedRate(feed), rapidRate(rapid), toolChangeTime(changeTime) {}
  void Scale(Units units, const double& factor) override;

  double feedRate, rapidRate;  // lengths in a minute
  double toolChangeTime;
};

// The directions of a tool: where its shaft points and, for a saw, where it cuts.
struct krSpindle {
  cadcam::krTPoint3d<double> direction;
  std::optional<cadcam::krTPoint3d<double>> cuttingDirection;
};

}  // namespace post

// A machine axis that the post-processor drives.
struct GenericAxis {
  enum class Type : int { Translation = 1, Rotation };
  enum class Position : int { Head, Table };  // what it moves

  Type type = Type::Translation;
  int order = 0;  // 0 to 2 among the axes of its type
  Position position = Position::Head;
  misc::krstring name;
  cadcam::krTPoint3d<double> direction;
  double minimum = 0, maximum = 0;           // lengths or degrees
  bool hasLimits = true;                     // otherwise the file names none
  cadcam::krTPoint3d<double> rotationPoint;  // of a rotation

  bool IsFixed() const { return hasLimits && minimum == maximum; }
};

// Copies share nothing.
class KR_EXPORT krGenericPostDef : public measures::krMeasurable {
 public:
  using Point = cadcam::krTPoint3d<double>;
  using Matrix = cadcam::krMatrix<double, 4, 4>;
  using krstring = misc::krstring;

  // How the post-processor gets its machine: from the kinematics alone, from the kinematics and the names of
  // the axes, or from the axes given here.
  enum class DetectionMode : int { AutodetectFull, AutodetectSemiautomatic, Manual, NotSet };
  enum class MachineType : int { NotSet, Mill, Turn, Contour, Laser, KnifeGrinding };

  krGenericPostDef() : krMeasurable(measures::krUnitsFactory::Metric) {}
  void Scale(measures::krUnitsFactory::Units units, const double& factor) override;

  // Raises krPostException unless there are the three translations and none to three rotations, without gaps
  // and with different names.
  void ValidateAxes() const;

  krstring id;
  krstring machineName;
  float machineDataVersion = 0;
  float postDataVersion = 0;  // 0: the tools' directions stand in the spindle map, else in the transforms
  DetectionMode detectionMode = DetectionMode::NotSet;
  MachineType machineType = MachineType::NotSet;

  std::vector<GenericAxis> axes;
  std::vector<krstring> axisNames;                          // in post order: X, Y, Z, then the rotations
  std::vector<std::pair<krstring, double>> additionalAxes;  // other axes, which stand at these values
  std::optional<post::krMachDynamics> dynamics;

  krstring toolName, workpieceName;              // of the objects in use
  krstring workpiece;                            // an object above the workpiece, where that has no name
  Point spindleDirection{0, 0, 1};               // of the tool in use
  std::map<krstring, post::krSpindle> spindles;  // by tool
  std::map<krstring, Matrix> transforms;         // by object
  std::optional<Point> dynamicDirection;

  std::optional<post::krORXParam> settings;
  post::kr5axControlDef outputFormats;
};
