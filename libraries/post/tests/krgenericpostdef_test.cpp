/*
 * Checks the hand-written post definition: which sets of axes ValidateAxes accepts, how
 * ChangeUnits converts lengths but leaves angles and times, and which pole tolerances krORXParam
 * takes. The axes come from MakeAxis, and refusals are told apart by their error codes.
 */
#include "post/krgenericpostdef.h"

#include <gtest/gtest.h>

#include "misc/tests/getexception.h"

namespace {

using Type = GenericAxis::Type;

// The order counts within a type, so X and A can both have 0.
GenericAxis MakeAxis(const wchar_t* name, Type type, int order) {
  GenericAxis axis;
  axis.name = name;
  axis.type = type;
  axis.order = order;
  return axis;
}

TEST(krGenericPostDef, AxesMustBeComplete) {
  // secondX clashes with x by its name, u with x by its order.
  const GenericAxis x = MakeAxis(L"X", Type::Translation, 0), y = MakeAxis(L"Y", Type::Translation, 1),
                    z = MakeAxis(L"Z", Type::Translation, 2), a = MakeAxis(L"A", Type::Rotation, 0),
                    b = MakeAxis(L"B", Type::Rotation, 1), secondX = MakeAxis(L"X", Type::Rotation, 0),
                    u = MakeAxis(L"U", Type::Translation, 0);
  // Too few and too many axes share 5065. B alone gets 5066, since its order is 1 and no rotation
  // has 0.
  const struct {
    std::vector<GenericAxis> axes;
    unsigned int code;
  } cases[] = {
      {{}, 5065},
      {{x, y}, 5065},
      {{x, y, z, a, b, u, secondX}, 5065},
      {{x, y, z, secondX}, 5122},
      {{x, y, z, u}, 5036},
      {{x, y, b}, 5037},
      {{x, y, z, b}, 5066},
  };
  krGenericPostDef definition;
  for (const auto& [axes, code] : cases) {
    definition.axes = axes;
    EXPECT_EQ(misc::GetExceptionCode([&] { definition.ValidateAxes(); }), code) << axes.size();
  }
  // The place in the list doesn't matter, as name, type and order say enough.
  definition.axes = {b, z, y, x, a};
  EXPECT_NO_THROW(definition.ValidateAxes());
}

TEST(krGenericPostDef, UnitsChangeLengths) {
  krGenericPostDef definition;
  // Comes before the values, so that those below count as inches and are scaled once.
  definition.ChangeUnits(measures::krUnitsFactory::Inch, true);
  definition.axes = {MakeAxis(L"X", Type::Translation, 0), MakeAxis(L"A", Type::Rotation, 0)};
  for (GenericAxis& axis : definition.axes) {
    // Both axes get 10, a length for X, which becomes 254, and an angle for A, which stays.
    axis.maximum = 10;
    axis.rotationPoint = {1, 0, 0};
  }
  definition.transforms[L"tool"].SetColumn(3, {0, 2, 0});
  definition.dynamics.emplace(measures::krUnitsFactory::Inch, 100, 200, 7);
  definition.settings.emplace(measures::krUnitsFactory::Inch);
  definition.ChangeUnits(measures::krUnitsFactory::Metric);
  EXPECT_EQ(definition.axes[0].maximum, 254);
  EXPECT_EQ(definition.axes[1].maximum, 10);
  EXPECT_EQ(definition.axes[1].rotationPoint.x, 25.4);
  EXPECT_EQ(definition.transforms[L"tool"].GetColumn(3).y, 50.8);
  EXPECT_EQ(definition.dynamics->feedRate, 2540);
  EXPECT_EQ(definition.dynamics->toolChangeTime, 7);
  // The settings were made with their values for inches: 4 times 25.4 is 101.6.
  EXPECT_EQ(definition.settings->retractDistForLargeAngleChange, 101.6);
  EXPECT_EQ(definition.settings->toolpathTolerance, 1e-10);
}

TEST(krORXParam, KeepsThePoleToleranceInItsLimits) {
  post::krORXParam settings(measures::krUnitsFactory::Metric);
  settings.SetPoleAngleTolerance(10);
  // NaN fails every comparison, so a check that just looks for values below or above the limits
  // would let it pass.
  for (const double bad : {0.0005, 10.5, std::nan("")}) {
    EXPECT_EQ(misc::GetExceptionCode([&] { settings.SetPoleAngleTolerance(bad); }), 5009);
  }
  // A refused value must leave the former one in place.
  EXPECT_EQ(settings.GetPoleAngleTolerance(), 10);
}

}  // namespace
