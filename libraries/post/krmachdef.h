// A machine tool as a post-processor sees it: its spindle, its translation axes and its transforms.
#pragma once

#include "mathdef/krmatrix.h"
#include "mathdef/krunits.h"

namespace post {

class krMachDef : public measures::krMeasurable {
 public:
  enum class MachineDefinitionType : int { Milling, Turning, Contour, Laser, KnifeGrinding };
  // Translations and rotations of a turning machine.
  enum class MachineTurningType : int { None, ThreeAndOne, ThreeAndTwo, ThreeAndOneWithTurret };
  enum class NumbersOfAxes : int { Three, Four, Five, Six, SixContour };
  using Point = cadcam::krTPoint3d<double>;
  using MatrixPointer = misc::krAutoPointer<cadcam::krMatrix<double, 4, 4>>;

  using krMeasurable::krMeasurable;

  virtual MachineTurningType GetMachineTurningType() const = 0;

  MachineDefinitionType GetMachineDefinitionType() const { return machineDefinitionType_; }
  NumbersOfAxes GetNumberOfAxes() const { return numberOfAxes_; }
  // The given transform, or the one in use now. Empty where there is none.
  const MatrixPointer& GetHolderTransform(bool constructed) const {
    return constructed ? holderTransform_ : currentHolderTransform_;
  }
  const MatrixPointer& GetHolderTransformInv() const { return holderTransformInv_; }
  // Turns coordinates into translation axis values.
  const MatrixPointer& GetTransformationMatrix() const { return transformationMatrix_; }
  // False when the spindle direction comes from the holder's transform.
  bool IsSpindleDefinedAsVector() const { return isSpindleDefinedAsVector_; }
  // True when the translation axes are X, Y and Z.
  bool IsSystemOrthogonal() const { return isSystemOrthogonal_; }
  const Point& GetSpindleDir() const { return spindleDir_; }
  const Point& GetTransAxisMinLimit() const { return transAxisMinLimit_; }
  const Point& GetTransAxisMaxLimit() const { return transAxisMaxLimit_; }
  const Point& GetTranslationX() const { return translationX_; }
  const Point& GetTranslationY() const { return translationY_; }
  const Point& GetTranslationZ() const { return translationZ_; }
  // The direction that moves with the machine; empty where there is none.
  const misc::krAutoPointer<Point>& GetArrowDirectionPtr() const { return arrowDirection_; }
  // True when the machine checks itself.
  bool GetValidations() const { return validations_; }

 protected:
  Point spindleDir_{0, 0, 1};
  NumbersOfAxes numberOfAxes_ = NumbersOfAxes::Three;
  Point transAxisMinLimit_{-100000, -100000, -100000};
  Point transAxisMaxLimit_{100000, 100000, 100000};
  Point translationX_{1, 0, 0};
  Point translationY_{0, 1, 0};
  Point translationZ_{0, 0, 1};
  MatrixPointer transformationMatrix_;
  MatrixPointer holderTransform_, currentHolderTransform_, holderTransformInv_;
  misc::krAutoPointer<Point> arrowDirection_;
  MachineDefinitionType machineDefinitionType_ = MachineDefinitionType::Milling;
  bool isSystemOrthogonal_ = true;
  bool isSpindleDefinedAsVector_ = true;
  bool validations_ = true;
};

}  // namespace post
