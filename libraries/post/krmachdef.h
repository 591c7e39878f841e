// A machine tool as a post-processor sees it: its spindle, its axes and its transforms.
//
// Rotation axes are numbered from 0 in post order. Directions are in machine coordinates; only those of
// translations always have length 1. Limits of translations are lengths, those of rotations degrees.
#pragma once

#include "mathdef/krmatrix.h"
#include "mathdef/krunits.h"
#include "post/krpostexception.h"

namespace post {

struct krMachDefData;

class KR_EXPORT krMachDef : public measures::krMeasurable {
 public:
  enum class MachineDefinitionType : int { Milling, Turning, Contour, Laser, KnifeGrinding };
  // Translations and rotations of a turning machine.
  enum class MachineTurningType : int { None, ThreeAndOne, ThreeAndTwo, ThreeAndOneWithTurret };
  enum class NumbersOfAxes : int { Three, Four, Five, Six, SixContour };
  using Point = cadcam::krTPoint3d<double>;
  using Matrix = cadcam::krMatrix<double, 4, 4>;
  using MatrixPointer = misc::krAutoPointer<Matrix>;

  static constexpr double DefaultRotaryLimit = 100000;
  static constexpr Point DefaultTranslationLimits{100000, 100000, 100000};

  // Axes with equal limits are fixed.
  struct RotationAxis {
    Point direction{};
    Point point{};
    double min = -DefaultRotaryLimit, max = DefaultRotaryLimit;
    // Otherwise it turns the head. With four and five axes GetFourAxisPosition and GetFiveAxisType tell that
    // instead.
    bool isOnTable = true;

    bool IsFixed() const { return min == max; }
  };

  virtual misc::krAutoPointer<krMachDef> Clone() const = 0;
  virtual MachineTurningType GetMachineTurningType() const = 0;
  // Raises krPostException for a machine that can't be. From then on it checks itself.
  virtual void Validate();
  void Scale(measures::krUnitsFactory::Units units, const double& factor) override;

  MachineDefinitionType GetMachineDefinitionType() const { return machineDefinitionType_; }
  // A type that this kind of machine can't have raises 5113 to 5115, 5139 or 5140.
  void SetMachineDefinitionType(MachineDefinitionType type);
  NumbersOfAxes GetNumberOfAxes() const { return numberOfAxes_; }
  const std::vector<RotationAxis>& GetRotationAxes() const { return rotationAxes_; }

  // The given transform, or the one in use now. Empty where there is none.
  const MatrixPointer& GetHolderTransform(bool constructed) const {
    return constructed ? holderTransform_ : currentHolderTransform_;
  }
  const MatrixPointer& GetWorkpieceTransform(bool constructed) const {
    return constructed ? workpieceTransform_ : currentWorkpieceTransform_;
  }
  // Store a copy as the transform in use now, and with setBoth also as the given one.
  void SetHolderTransform(const MatrixPointer& transform, bool setBoth);
  void SetWorkpieceTransform(const MatrixPointer& transform, bool setBoth);
  const MatrixPointer& GetHolderTransformInv() const { return holderTransformInv_; }  // of the given one

  // Turns coordinates into translation axis values.
  const MatrixPointer& GetTransformationMatrix() const { return transformationMatrix_; }
  // True when the translation axes are X, Y and Z.
  bool IsSystemOrthogonal() const { return isSystemOrthogonal_; }

  // False when the spindle direction is the z axis of the holder's transform.
  bool IsSpindleDefinedAsVector() const { return isSpindleDefinedAsVector_; }
  void SetSpindleDefinedAsVector(bool isVector);
  const Point& GetSpindleDir() const { return spindleDir_; }
  // Raises 5132 when the direction comes from the holder.
  void SetSpindleDirection(const Point& direction);

  const Point& GetTransAxisMinLimit() const { return transAxisMinLimit_; }
  const Point& GetTransAxisMaxLimit() const { return transAxisMaxLimit_; }
  const Point& GetTranslationX() const { return translationX_; }
  const Point& GetTranslationY() const { return translationY_; }
  const Point& GetTranslationZ() const { return translationZ_; }
  // The direction that moves with the machine; empty where there is none. Copies of the machine share it.
  const misc::krAutoPointer<Point>& GetArrowDirectionPtr() const { return arrowDirection_; }
  void SetArrowDirection(const misc::krAutoPointer<Point>& direction) { arrowDirection_ = direction; }
  // True when the machine checks itself.
  bool GetValidations() const { return validations_; }

  const misc::krstring& GetMachineName() const { return machineName_; }
  const misc::krstring& GetPostDefinitionId() const { return postDefinitionId_; }
  void SetNames(const misc::krstring& machineName, const misc::krstring& postDefinitionId);

 protected:
  krMachDef(const krMachDefData& data, NumbersOfAxes numberOfAxes, size_t rotationAxes);
  krMachDef(const krMachDef&) = default;

  virtual bool IsPossible(MachineDefinitionType type) const = 0;
  virtual void NormalizeDirections();
  // Takes the tool's directions from the holder's transform.
  virtual void FollowHolder(const Matrix& transform);

  void CheckType(MachineDefinitionType type) const;
  void CheckRotationAxes() const;  // none may be zero

  std::vector<RotationAxis> rotationAxes_;

 private:
  void SetTranslationSystem();
  void StoreHolderTransform(const MatrixPointer& transform, bool setBoth);

  Point spindleDir_;
  NumbersOfAxes numberOfAxes_;
  Point transAxisMinLimit_, transAxisMaxLimit_;
  Point translationX_, translationY_, translationZ_;
  // Matrices are never changed, only replaced: copies of the machine share them.
  MatrixPointer transformationMatrix_;
  MatrixPointer workpieceTransform_, currentWorkpieceTransform_;
  MatrixPointer holderTransform_, currentHolderTransform_, holderTransformInv_;
  misc::krAutoPointer<Point> arrowDirection_;
  MachineDefinitionType machineDefinitionType_;
  bool isSystemOrthogonal_ = true;
  bool isSpindleDefinedAsVector_;
  bool validations_;
  misc::krstring machineName_, postDefinitionId_;
};

// What a machine is made from. Each kind takes the rotation axes that it has.
struct krMachDefData {
  using Point = krMachDef::Point;

  measures::krUnitsFactory::Units units = measures::krUnitsFactory::Metric;
  Point spindleDir{};  // zero: the z axis of the holder's transform
  Point transAxisMinLimit = -krMachDef::DefaultTranslationLimits;
  Point transAxisMaxLimit = krMachDef::DefaultTranslationLimits;
  Point translationX{1, 0, 0}, translationY{0, 1, 0}, translationZ{0, 0, 1};
  krMachDef::RotationAxis rotationAxes[3] = {};
  krMachDef::MatrixPointer workpieceTransform{}, holderTransform{};
  bool validations = true;  // the machine checks itself
  krMachDef::MachineDefinitionType machineDefinitionType = krMachDef::MachineDefinitionType::Milling;
  int fourAxisPosition = 0;  // 0: the rotation axis turns the head, 1: the table
  int fiveAxisType = 2;  // 1: both axes turn the head, 2: one the head and one the table, 3: both the table
  Point cuttingDirection{1, 0, 0};  // of a saw; without a spindle direction it follows the holder, too
};

class KR_EXPORT kr3axMachDef : public krMachDef {
 public:
  explicit kr3axMachDef(const krMachDefData& data);
  misc::krAutoPointer<krMachDef> Clone() const override;
  void Validate() override;
  MachineTurningType GetMachineTurningType() const override { return MachineTurningType::None; }

 private:
  bool IsPossible(MachineDefinitionType type) const override;
};

class KR_EXPORT kr4axMachDef : public krMachDef {
 public:
  explicit kr4axMachDef(const krMachDefData& data);
  misc::krAutoPointer<krMachDef> Clone() const override;
  void Validate() override;
  MachineTurningType GetMachineTurningType() const override;
  int GetFourAxisPosition() const { return fourAxisPosition_; }

 private:
  bool IsPossible(MachineDefinitionType type) const override;

  int fourAxisPosition_;
};

class KR_EXPORT kr5axMachDef : public krMachDef {
 public:
  // Without data: a head that turns about -z on a table that turns about -y.
  kr5axMachDef();
  explicit kr5axMachDef(const krMachDefData& data);
  misc::krAutoPointer<krMachDef> Clone() const override;
  void Validate() override;
  MachineTurningType GetMachineTurningType() const override;
  int GetFiveAxisType() const { return fiveAxisType_; }

 private:
  bool IsPossible(MachineDefinitionType type) const override;

  int fiveAxisType_;
};

// The third rotation axis stands at a fixed angle: the upper limit in the data.
class KR_EXPORT kr6axMachDef : public krMachDef {
 public:
  explicit kr6axMachDef(const krMachDefData& data);
  misc::krAutoPointer<krMachDef> Clone() const override;
  void Validate() override;
  MachineTurningType GetMachineTurningType() const override { return MachineTurningType::None; }
  double GetThirdAngle() const { return rotationAxes_[2].max; }
  void SetThirdAngle(double angle);

 private:
  bool IsPossible(MachineDefinitionType type) const override;
};

// A chain saw.
class KR_EXPORT kr6axCSMachDef : public krMachDef {
 public:
  explicit kr6axCSMachDef(const krMachDefData& data);
  misc::krAutoPointer<krMachDef> Clone() const override;
  void Validate() override;
  MachineTurningType GetMachineTurningType() const override { return MachineTurningType::None; }
  const Point& GetCuttingDirection() const { return cuttingDirection_; }

 private:
  bool IsPossible(MachineDefinitionType type) const override;
  void NormalizeDirections() override;
  void FollowHolder(const Matrix& transform) override;

  Point cuttingDirection_;
};

namespace krMachDefUtils {

// Another kind raises 5031.
KR_EXPORT misc::krAutoPointer<krMachDef> CreateMachDef(krMachDef::NumbersOfAxes kind,
                                                       const krMachDefData& data);
// The machine as one of six axes with a fixed third rotation; another kind raises 5043.
KR_EXPORT kr6axMachDef& Check6axMachDef(krMachDef& machine);

}  // namespace krMachDefUtils

}  // namespace post
