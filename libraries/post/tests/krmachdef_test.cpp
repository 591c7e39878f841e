/*
 * Checks the rules a machine definition keeps when it is made and when it is changed later.
 * MakeData supplies data that are good for three to six axes, and the tests alter single fields of
 * it before they build a machine. They cover refusals, fixed axes, skew translations, the source
 * of the spindle direction and the change of units.
 */
#include "post/krmachdef.h"

#include <gtest/gtest.h>

#include <functional>

#include "misc/tests/getexception.h"

namespace post {
namespace {

using Point = krMachDef::Point;
using Matrix = krMachDef::Matrix;
using Kinds = krMachDef::NumbersOfAxes;
using Types = krMachDef::MachineDefinitionType;
using TurningTypes = krMachDef::MachineTurningType;

// The same data make a good machine of every kind.
krMachDefData MakeData(Kinds kind) {
  krMachDefData data;
  data.spindleDir = {0, 0, 1};
  data.rotationAxes[0] = {.direction = {0, 0, 1}, .point = {1, 2, 3}, .min = -90, .max = 90};
  data.rotationAxes[1] = {.direction = {1, 0, 0}};
  data.rotationAxes[2] = {.direction = {0, 1, 0}};
  // Six axes are good only as a contour machine; the row "saw for milling" shows the refusal.
  if (kind == Kinds::SixContour) data.machineDefinitionType = Types::Contour;
  return data;
}

misc::krAutoPointer<Matrix> RotateAboutX(double degrees, const Point& translation = {}) {
  Matrix matrix;
  matrix.SetRotationAroundAxis({1, 0, 0}, degrees);
  matrix.SetColumn(3, translation);
  return misc::MakeAutoPointer<Matrix>(matrix);
}

TEST(krMachDef, RefusesWhatCannotBe) {
  using Data = krMachDefData;
  // A row spoils good data in one respect, so that its code has one cause.
  const struct {
    const char* name;
    Kinds kind;
    std::function<void(Data&)> change;
    unsigned int code;
  } cases[] = {
      {"no Y", Kinds::Three, [](Data& d) { d.translationY = {}; }, 5107},
      {"translations in a plane", Kinds::Three, [](Data& d) { d.translationZ = {1, 1, 0}; }, 5080},
      {"turning without a rotation", Kinds::Three, [](Data& d) { d.machineDefinitionType = Types::Turning; },
       5114},
      {"no direction", Kinds::Four, [](Data& d) { d.rotationAxes[0].direction = {}; }, 5025},
      {"no second direction", Kinds::Five, [](Data& d) { d.rotationAxes[1].direction = {}; }, 5027},
      {"equal rotations", Kinds::Five, [](Data& d) { d.rotationAxes[1].direction = {0, 0, 1}; }, 5002},
      {"turning about the spindle", Kinds::Five, [](Data& d) { d.spindleDir = {-2, 0, 0}; }, 5045},
      {"the same from the holder", Kinds::Five,
       [](Data& d) {
         // Without a direction of its own the spindle is taken from the holder. Turned by 90
         // degrees about X it points to (0, -1, 0), which is parallel to the second rotation, as
         // in the row before, but has its own code.
         d.spindleDir = {};
         d.holderTransform = RotateAboutX(90);
         d.rotationAxes[1].direction = {0, 1, 0};
       },
       5134},
      {"flat holder", Kinds::Three,
       [](Data& d) {
         d.spindleDir = {};
         d.holderTransform = misc::MakeAutoPointer<Matrix>();
         // The third column is the spindle direction here, and at this length it counts as none.
         d.holderTransform->SetColumn(2, {1e-9, 0, 1e-9});
       },
       5024},
      {"contour on five axes", Kinds::Five, [](Data& d) { d.machineDefinitionType = Types::Contour; }, 5115},
      {"saw for milling", Kinds::SixContour, [](Data& d) { d.machineDefinitionType = Types::Milling; }, 5113},
      {"opposite rotations", Kinds::SixContour, [](Data& d) { d.rotationAxes[2].direction = {-1, 0, 0}; },
       5002},
      {"unknown kind", Kinds(7), [](Data&) {}, 5031},
  };
  for (const auto& [name, kind, change, code] : cases) {
    krMachDefData data = MakeData(kind);
    // Shows that the data are good before the change. The unknown kind is left out, as it is
    // refused with whatever data.
    if (kind <= Kinds::SixContour) {
      EXPECT_NO_THROW(krMachDefUtils::CreateMachDef(kind, data)) << name;
    }
    change(data);
    EXPECT_EQ(misc::GetExceptionCode([&] { krMachDefUtils::CreateMachDef(kind, data); }), code) << name;
  }
}

TEST(krMachDef, AFixedAxisMayLieAnywhere) {
  krMachDefData data = MakeData(Kinds::Five);
  // Parallel to the first rotation, which is refused with 5002 for an axis that turns. Equal
  // limits fix this one at 45, so it is allowed.
  data.rotationAxes[1] = {.direction = {0, 0, 1}, .min = 45, .max = 45};
  kr5axMachDef machine(data);
  EXPECT_EQ(machine.GetMachineTurningType(), TurningTypes::None);
  machine.SetMachineDefinitionType(Types::Turning);
  EXPECT_EQ(machine.GetMachineTurningType(), TurningTypes::ThreeAndOneWithTurret);
}

TEST(krMachDef, SkewTranslationsTurnCoordinatesIntoAxisValues) {
  krMachDefData data = MakeData(Kinds::Three);
  // The length 3 must not count: a move by 2 along X has to remain 2 below, not two thirds.
  data.translationX = {3, 0, 0};
  data.translationZ = {0, 1, 1};
  const kr3axMachDef machine(data);
  EXPECT_FALSE(machine.IsSystemOrthogonal());
  // 5 along the skew axis, 2 along X.
  Point values = Point(2, 0, 0) + Point(0, 1, 1).Normalized() * 5.0;
  // The point is about (2, 3.54, 3.54). The skew axis accounts for its whole y part, so Y gets 0
  // and Z gets 5.
  values.Transform(*machine.GetTransformationMatrix());
  EXPECT_LT(Distance(values, Point(2, 0, 5)), 1e-12);
}

TEST(krMachDef, TheSpindleFollowsTheHolderUntilItIsGiven) {
  krMachDefData data = MakeData(Kinds::SixContour);
  data.spindleDir = {};
  data.holderTransform = RotateAboutX(90);
  kr6axCSMachDef machine(data);
  EXPECT_LT(Distance(machine.GetSpindleDir(), Point(0, -1, 0)), 1e-12);
  // Refused as long as the holder determines the direction.
  EXPECT_EQ(misc::GetExceptionCode([&] { machine.SetSpindleDirection({0, 0, 1}); }), 5132);

  Matrix turned;
  turned.SetRotationAroundAxis({0, 0, 1}, 90);
  machine.SetHolderTransform(misc::MakeAutoPointer<Matrix>(turned), false);
  // A turn about Z leaves the third column at (0, 0, 1) and takes the first from X to Y, which is
  // now the cutting direction.
  EXPECT_LT(Distance(machine.GetSpindleDir(), Point(0, 0, 1)), 1e-12);
  EXPECT_LT(Distance(machine.GetCuttingDirection(), Point(0, 1, 0)), 1e-12);
  // Setting with false replaces one of two transforms; the one asked for with true is still that
  // of the data.
  EXPECT_EQ(*machine.GetHolderTransform(true), *data.holderTransform);

  // Has to come first, or the next call would fail with 5132. The direction is then brought to
  // length 1.
  machine.SetSpindleDefinedAsVector(true);
  machine.SetSpindleDirection({0, 0, -3});
  EXPECT_EQ(machine.GetSpindleDir(), Point(0, 0, -1));
}

TEST(krMachDef, UnitsChangeLengthsOfThisMachineOnly) {
  krMachDefData data = MakeData(Kinds::Five);
  data.units = measures::krUnitsFactory::Inch;
  data.holderTransform = RotateAboutX(30, {1, 0, 2});
  const kr5axMachDef inch(data);
  // The copy must own its holder transform, or the change of units would reach the first machine
  // too, which the last line checks.
  const misc::krAutoPointer<krMachDef> metric = inch.Clone();
  metric->ChangeUnits(measures::krUnitsFactory::Metric);
  EXPECT_EQ(metric->GetRotationAxes()[0].point, Point(1, 2, 3) * 25.4);
  EXPECT_EQ(metric->GetRotationAxes()[0].max, 90);
  // The limit from the data's defaults, 100000, times 25.4.
  EXPECT_EQ(metric->GetTransAxisMaxLimit().x, 2540000);
  EXPECT_EQ(metric->GetHolderTransform(false)->GetColumn(3), Point(25.4, 0, 50.8));
  // The inverse has to be converted along with the transform. If it still held inches, the product
  // would keep a translation.
  const Matrix product = *metric->GetHolderTransform(true) * *metric->GetHolderTransformInv();
  EXPECT_LT(product.GetColumn(3).Length(), 1e-12);
  EXPECT_EQ(inch.GetHolderTransform(true)->GetColumn(3), Point(1, 0, 2));
}

}  // namespace
}  // namespace post
