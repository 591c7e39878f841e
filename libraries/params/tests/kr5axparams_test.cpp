/*
 * Tests the parameter classes: conversion of units, comparison, copies and moves, shared and
 * derived values, and what raises. The tests of conversion and comparison name hardly any values
 * but walk the tables with everyvalue::Visit. For conversion, GetAllDoubles flattens a set into a
 * map by path, and ExpectScaled compares two such maps entry by entry. The other tests go through
 * the setters and getters of single classes, with numbers chosen so that the result can be worked
 * out by hand.
 */
#include "params/kr5axparams.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>
#include <string_view>

#include "mathdef/tests/units.h"
#include "params/kraxisdefinition.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krextensionparams.h"
#include "params/krlinkparams.h"
#include "params/krpercentorvalueparameter.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krswarfmillingbasedtpcalcparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/tests/everyvalue.h"

namespace {

using everyvalue::As;
using krtpengine::krParamsValue;
using krtpengine::krValueKind;
using Point3 = cadcam::krTPoint3d<double>;
using measures::kInch;
using measures::kMetric;

// The doubles of a value, by the power of the factor with which a change of units converts them.
std::multimap<int, double> GetDoubles(const krParamsValue& value, void* address) {
  // A power of 1 is for lengths, 2 for areas and 0 for what has no unit of length. With the factor
  // 1 / 25.4, a length of 25.4 becomes 1 and an area of 645.16 becomes 1.
  switch (value.kind) {
    case krValueKind::Length:
    case krValueKind::Feed:
      return {{1, As<double>(address)}};
    case krValueKind::Area:
      return {{2, As<double>(address)}};
    case krValueKind::Angle:
    case krValueKind::Number:
      return {{0, As<double>(address)}};
    case krValueKind::Point2:
      return {{1, As<cadcam::krTPoint2d<double>>(address).x}, {1, As<cadcam::krTPoint2d<double>>(address).y}};
    case krValueKind::Point3:
      return {{1, As<Point3>(address).x}, {1, As<Point3>(address).y}, {1, As<Point3>(address).z}};
    case krValueKind::Direction3:
      return {{0, As<Point3>(address).x}, {0, As<Point3>(address).y}, {0, As<Point3>(address).z}};
    case krValueKind::Box2: {
      const auto& box = As<cadcam::kr2dBoundingBox<double>>(address);
      // The corners of an uninitialized box are no lengths, so they are expected to stay as they
      // are.
      const int power = box.IsInitialized() ? 1 : 0;
      return {{power, box.min.x}, {power, box.min.y}, {power, box.max.x}, {power, box.max.y}};
    }
    case krValueKind::Matrix: {
      const auto& matrix = As<cadcam::krMatrix<double, 4, 4>>(address);
      // Five of the sixteen entries serve as a sample. The translation in the last column is in
      // lengths; the other entries have no unit.
      return {{0, matrix(0, 0)}, {0, matrix(1, 2)}, {0, matrix(3, 3)}, {1, matrix(0, 3)}, {1, matrix(2, 3)}};
    }
    case krValueKind::Frame: {
      const auto& frame = As<krCoordinateSystem>(address);
      return {{0, frame.GetXAxis().y}, {1, frame.GetOrigin().x}, {1, frame.GetOrigin().z}};
    }
    default:
      // Kinds without doubles add nothing. A list ends up here as well, but Visit reports its
      // elements one by one.
      return {};
  }
}

std::multimap<std::string, std::pair<int, double>> GetAllDoubles(kr5axParams& params) {
  // A point has several doubles under one path, hence the multimap. It keeps entries with equal
  // keys in the order of insertion, so x is compared with x and y with y.
  std::multimap<std::string, std::pair<int, double>> doubles;
  everyvalue::Visit(params, [&](const std::string& path, const krParamsValue& value, void* address) {
    for (const auto& entry : GetDoubles(value, address)) doubles.emplace(path, entry);
  });
  return doubles;
}

void ExpectScaled(kr5axParams& before, kr5axParams& after, double factor) {
  const auto expected = GetAllDoubles(before), found = GetAllDoubles(after);
  // The loop below moves both iterators but checks only one for the end, so different sizes have
  // to stop here.
  ASSERT_EQ(found.size(), expected.size());
  for (auto a = expected.begin(), b = found.begin(); a != expected.end(); ++a, ++b) {
    const double value = a->second.second * std::pow(factor, a->second.first);
    // The tolerance is relative to the expected value. Where that is 0, the found one has to be
    // exactly 0.
    EXPECT_NEAR(b->second.second, value, 1e-12 * std::abs(value)) << a->first;
  }
}

TEST(kr5axParams, ConvertsEveryValueThereAndBack) {
  kr5axParams params = everyvalue::MakeChanged(kMetric), inch = params;
  // Without this, a visit that finds next to nothing would let the comparisons below pass.
  EXPECT_GT(GetAllDoubles(params).size(), 2000u);
  inch.ChangeUnits(kInch);
  ExpectScaled(params, inch, 1 / 25.4);
  inch.ChangeUnits(kMetric);
  ExpectScaled(params, inch, 1);
  // With true only the units are switched and the numbers stay, so the expected factor is 1 in
  // spite of the change to inches.
  inch.ChangeUnits(kInch, true);
  ExpectScaled(params, inch, 1);
}

TEST(kr5axParams, HasTheSameDefaultsInBothUnits) {
  kr5axParams metric(kMetric), inch(kInch);
  // Defaults are the same lengths in both units, not the same numbers: 100 mm has to be about
  // 3.937 in a set made in inches.
  ExpectScaled(metric, inch, 1 / 25.4);
}

TEST(kr5axParams, ComparesEveryValue) {
  const kr5axParams original = everyvalue::MakeChanged(kMetric);
  kr5axParams params = original;
  ASSERT_TRUE(params == original);
  std::set<const krParamsValue*> seen;
  everyvalue::Visit(params, [&](const std::string& path, const krParamsValue& value, void* address) {
    // A row of a table comes up again for further list elements and for other objects of the same
    // class. One check a row is enough, and it saves copying the whole set each time.
    if (!seen.insert(&value).second) return;
    if (value.kind == krValueKind::List) return;  // a change would move the elements that come next
    // Changes add up in params, so after the first one it differs from the original anyway. The
    // copy is taken just before the change and differs in this value alone, which shows whether
    // the comparison looks at it.
    kr5axParams copy = params;
    everyvalue::Change(value, address, 7, kMetric);
    EXPECT_FALSE(params == original) << path;
    EXPECT_FALSE(params == copy) << path;
  });
  kr5axParams longer = original;
  // Lists were passed over above, so a different number of elements is tried here.
  longer.GetCollControl().GetCollCtrlOperations().pop_back();
  EXPECT_FALSE(longer == original);
  kr5axParams inch = original;
  inch.ChangeUnits(kInch, true);
  // Equal numbers in different units must not count as equal.
  EXPECT_FALSE(inch == original);
}

TEST(kr5axParams, CopiesAreIndependent) {
  kr5axParams a(kMetric), b(a);
  b.GetLinkParams().SetClearancePlaneHeight(7);
  // 100 is the default, so the change to b hasn't reached a. The same is tried below after an
  // assignment.
  EXPECT_EQ(a.GetLinkParams().GetClearancePlaneHeight(), 100);
  a = b;
  b.GetLinkParams().SetClearancePlaneHeight(8);
  EXPECT_EQ(a.GetLinkParams().GetClearancePlaneHeight(), 7);
}

// Hosts keep references into a job's parameters.
TEST(kr5axParams, NestedObjectsStayWhereTheyAreWhenOthersAreAssigned) {
  kr5axParams params(kMetric), preset(kMetric);
  // This reference is taken before the assignments and used after them. It holds only if
  // assignment writes into the existing nested object instead of putting another in its place.
  krAxisDefinition& axis =
      params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams().GetRotationAxis();
  krAxisDefinition& presetAxis =
      preset.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams().GetRotationAxis();
  presetAxis.SetBasePointAndDirection({1, 2, 3}, {1, 0, 0});
  params = preset;
  EXPECT_EQ(axis.GetBasePoint(), Point3(1, 2, 3));
  // A write through the old reference has to reach params, but not the set that was assigned from.
  axis.SetBasePointAndDirection({4, 5, 6}, {1, 0, 0});
  EXPECT_EQ(params.GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams().GetRotationAxis(),
            axis);
  EXPECT_EQ(presetAxis.GetBasePoint(), Point3(1, 2, 3));

  // Takes over the base point (1, 2, 3), while params now has (4, 5, 6). So the move assignment
  // below has something to change.
  kr5axParams moved(std::move(preset));
  preset = params;  // what was moved from can be used again
  EXPECT_EQ(preset, params);
  // Moving must keep the nested objects in place, too. If it merely exchanged pointers to them,
  // axis would no longer belong to params.
  params = std::move(moved);
  EXPECT_EQ(axis.GetBasePoint(), Point3(1, 2, 3));
}

TEST(kr5axParams, StoresSharedValuesOnce) {
  kr5axParams params(kMetric);
  // The same value can be reached through the set and through a nested object. It is written on
  // one side and read on the other, in both directions, so a second copy that falls behind would
  // show.
  params.SetTiltAngle(12);
  EXPECT_EQ(params.GetToolAxisControlParams().GetTiltAngle(), 12);
  params.GetToolAxisControlParams().SetCur4Axis({0, 1, 0});
  EXPECT_EQ(params.GetCur4Axis(), Point3(0, 1, 0));
  krSwarfMillingBasedTpCalcParams swarf(kMetric);
  swarf.SetExtensionAtEnd(3);
  EXPECT_EQ(swarf.GetExtensionParams().GetExtensionAtEnd(), 3);
}

TEST(kr5axParams, NestedObjectsTakeOverItsUnits) {
  krLinkParams link(kMetric);
  // 50.8 mm are 2 inches. The set has to convert the number when it takes the object over, not
  // just relabel it.
  link.SetClearanceRadius(50.8);
  kr5axParams params(kInch);
  params.SetLinkParams(link);
  EXPECT_EQ(params.GetLinkParams().GetUnits(), kInch);
  EXPECT_NEAR(params.GetLinkParams().GetClearanceRadius(), 2, 1e-12);
  krCollCtrlOpParams operation(kMetric);
  operation.SetStockToLeaveXY(25.4);
  // Objects in a list are converted on the way in as well: 25.4 mm become 1 inch.
  params.GetCollControl().SetCollCtrlOperations({operation});
  EXPECT_NEAR(params.GetCollControl().GetCollCtrlOperations()[0].GetStockToLeaveXY(), 1, 1e-12);
}

TEST(kr5axParams, RaisesForAMissingMachine) {
  // A new set has no machine, and the getter raises instead of returning something empty.
  EXPECT_THROW(kr5axParams(kMetric).GetMachDef(), misc::krException);
}

TEST(krAxisDefinition, KeepsItsPartsInStep) {
  krRotaryMachiningBasedTpCalcParams rotary(kMetric);
  rotary.SetRotationAxisDirection({0, 2, 0});
  rotary.SetRotationAxisBasePoint({1, 2, 3});
  EXPECT_EQ(rotary.GetRotationAxis().GetSyncronizedDirection(), Point3(0, 2, 0));
  // The end point is the base point plus the direction, (1, 2, 3) + (0, 2, 0). The direction keeps
  // its length of 2; scaled to 1 it would give (1, 3, 3).
  EXPECT_EQ(rotary.GetRotationAxis().GetEndPoint(), Point3(1, 4, 3));
  krToolAxisControlParams control(kMetric);
  control.SetTiltAxisStart({1, 1, 1});
  control.SetTiltAxisEnd({1, 1, 5});
  EXPECT_EQ(control.GetTiltAxisStart(), Point3(1, 1, 1));
  // The direction follows from the two points: (1, 1, 5) - (1, 1, 1).
  EXPECT_EQ(control.GetTiltAxisDef().GetSyncronizedDirection(), Point3(0, 0, 4));
  // Files store either the end point or the direction, as the selection says.
  using Selection = krAxisDefinition::SelectionType;
  EXPECT_EQ(control.GetTiltAxisDef().GetSelectionType(), Selection::StartAndEndPoints);
  // The setter that was used last decides the selection, so this call switches it back from the
  // two points.
  control.GetTiltAxisDef().SetBasePointAndDirection({}, {1, 0, 0});
  EXPECT_EQ(control.GetTiltAxisDef().GetSelectionType(), Selection::BasePointAndDirection);
  krAxisDefinition axis(kMetric);
  // A new axis passes, as an exception here would fail the test. With a direction of zero length
  // there is no line, and the check raises.
  axis.ValidateLine();
  axis.SetBasePointAndDirection({1, 2, 3}, {});
  EXPECT_THROW(axis.ValidateLine(), misc::krException);
}

TEST(krCollCtrlParams, AnswersForItsOperations) {
  krCollCtrlParams control(kMetric);
  EXPECT_FALSE(control.GetStatus());
  auto& operations = control.GetCollCtrlOperations();
  operations.back().SetStrategy(collStrategy::CsReportCollisions);
  // The strategy alone isn't enough: an operation counts only once its status is on.
  EXPECT_FALSE(control.HasReportCollisionOps());
  operations.back().SetStatus(true);
  EXPECT_TRUE(control.GetStatus());
  EXPECT_TRUE(control.HasReportCollisionOps());
  operations.front().SetExtendToolToInfinityFlg(true);
  EXPECT_TRUE(control.GetExtendToolToInfinityFlg());
  operations.clear();
  // Without operations the status is simply false, but the flag has no operation to be taken from
  // and raises.
  EXPECT_FALSE(control.GetStatus());
  EXPECT_THROW(control.GetExtendToolToInfinityFlg(), misc::krException);
}

// Hosts keep the places of values to write there later.
TEST(krParamsValue, GivesNoPlaceForWhatFollowsFromOthers) {
  kr5axParams params(kMetric);
  krCollCtrlParams& control = params.GetCollControl();
  // The string_view makes this a comparison of texts; two const char pointers would be compared by
  // address. The key has to be in the object's table, as the result is used at once.
  const auto find = [](krParamsBase& object, std::string_view key) {
    return std::ranges::find(object.GetTable().values, key, &krParamsValue::key)->FindStored(&object);
  };
  // These are worked out from the operations, so a host must get an exception rather than an
  // address where writing has no effect.
  for (const char* key : {"ExtendToolToInfinityFlg", "HasReportCollisionOps", "Status"})
    EXPECT_THROW(find(control, key), misc::krException) << key;
  for (const char* key : {"AdditionalStockToLeaveXyVsZ", "StockToLeave"})
    EXPECT_THROW(find(control.GetCollCtrlOperations()[0], key), misc::krException) << key;
  EXPECT_THROW(find(params, "FixtureStockRemainParamsCount"), misc::krException);
  // Others are stored in a nested object.
  As<double>(find(params, "TiltAngleFixed")) = 12;
  // What was written through the address shows in the getter, so both use the same storage.
  EXPECT_EQ(params.GetTiltAngleFixed(), 12);
}

TEST(krStockToLeaveParams, HasACommonValueOnlyWhenBothAreEqual) {
  krCollCtrlOpParams operation(kMetric);
  operation.SetStockToLeaveXY(0.5);
  operation.SetStockToLeaveZ(0.5);
  EXPECT_EQ(operation.GetCommonStockToLeave(), 0.5);
  operation.SetStockToLeaveZ(0.3);
  // With 0.5 and 0.3 there is no single answer, and the getter raises instead of picking one.
  EXPECT_THROW(operation.GetCommonStockToLeave(), misc::krException);
}

TEST(krPercentOrValueParameter, TakesPercentOfTheReference) {
  krPercentOrValueParameter parameter(kMetric);
  parameter.SetPercent(50);
  parameter.SetValue(3);
  // Percentage and value are kept side by side, and the flag picks one. While it is off, the
  // reference of 10 doesn't matter and the result is 3; once it is on, 50 percent of 10 gives 5.
  EXPECT_EQ(parameter.GetSyncronizedValue(10), 3);
  parameter.SetIsPercent(true);
  EXPECT_EQ(parameter.GetSyncronizedValue(10), 5);
}

}  // namespace
