// Parameters that are moved into the frame of the geometry.
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <regex>
#include <set>

#include "mathdef/krmatrix.h"
#include "mathdef/tests/units.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krexistingtoolpathbasedtpcalcparams.h"
#include "params/krlink2toolpathsparams.h"
#include "params/krlinkparams.h"
#include "params/krprojectcurvesparams.h"
#include "params/krsmoothingcollparams.h"
#include "params/krswarfmillingbasedtpcalcparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtoolaxissmoothingparams.h"
#include "params/krtpcalcmethodsparams.h"
#include "params/krtrianglemeshbasedtpcalcparams.h"
#include "params/tests/everyvalue.h"
#include "shapedepot/krshapedepotint.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Matrix = cadcam::krMatrix<double, 4, 4>;
using Method = krTpCalcMethodsParams::Method;
using measures::kMetric;

// Checks how a job turns parameters given in a working coordinate system into parameters in the
// frame of the geometry. The main test fills a parameter set with random points, adjusts it, pairs
// the values of both sets by path and compares each pair with what the table of moved parameters
// predicts. A value without a row has to stay as it was, so the table also guards against moving
// too much. The smaller tests trace fixed numbers through a frame turned by 90 degrees, and cover
// the identity frame, failures and units.
kr5axParams Adjust(const kr5axParams& params) {
  krShapeDepotInt job(kMetric);
  job.params = params;
  return job.AdjustParamsForCoordinateSystem();
}

// The engine starts from a given seed, so a failing case comes back with the same numbers on the
// next run.
class Random {
 public:
  explicit Random(int seed) : engine_(seed) {}
  // Braces evaluate their elements from left to right, so x, y and z are drawn in that order. As
  // arguments of an ordinary call their order would be up to the compiler.
  Point MakePoint() { return {MakeNumber(), MakeNumber(), MakeNumber()}; }
  double MakeNumber() { return std::uniform_real_distribution(-50.0, 50.0)(engine_); }

 private:
  std::mt19937 engine_;
};

// All axes are the user's own, and every point and direction is another one.
kr5axParams MakeParams(Random& random) {
  kr5axParams params(kMetric);
  auto& methods = params.GetTpCalculationMethodsParams();
  methods.SetMethod(Method::TcmExistingToolpathBased);
  auto& existing = methods.GetExistingToolpathBasedTpCalcParams();
  existing.SetPattern(krExistingToolpathBasedTpCalcParams::Pattern::TcEtbLink2Toolpathts);
  existing.GetLink2ToolpathsParams().SetClearanceDirection(
      krLink2ToolpathsParams::ClearanceDirection::L2tpAxisCustom);
  // The swarf block gets its own axis although another method is selected, because the table
  // expects its direction to move all the same.
  methods.GetSwarfMillingBasedTpCalcParams().Set3AxTiltAxis(
      krSwarfMillingBasedTpCalcParams::extAxis::ExtUserAxis);
  // With a fixed axis the job would put its own direction in place of the stored one, as
  // ChosenAxesBecomeOnesOwn shows, and the random direction couldn't be followed.
  params.GetLinkParams().SetClearanceAxis(krLinkParams::ClearanceAxis::AxisCustom);
  params.GetLinkParams().SetIncrementalClearanceAxis(krLinkParams::IncrementalClearanceAxis::IcaAxisCustom);
  params.GetProjectCurvesParams().SetProjectionDirection(
      krProjectCurvesParams::ProjectionDirection::PcpPdLine);
  auto& tool = params.GetToolAxisControlParams();
  tool.SetToolPlaneDirTypeFor3Axis(kr5axParams::ToolPlaneDirTypeFor3Axis::TpdCustomDirection);
  tool.SetTiltAxis(kr5axParams::extAxis::ExtUserAxis);
  tool.GetToolAxisSmoothingParams().SetRotaryAxis(krToolAxisSmoothingParams::RotaryAxis::UserDefinedDir);
  for (krCollCtrlOpParams& operation : params.GetCollControl().GetCollCtrlOperations()) {
    operation.GetSmoothingParams().SetRotaryAxis(krSmoothingCollParams::RotaryAxis::ScpCustomAxis);
    operation.SetAutomaticTiltingRotaryAxis(krCollCtrlOpParams::AutomaticTiltingRotaryAxis::AtRaLine);
  }
  Point last[2];  // an axis has a base point, a direction and their sum
  everyvalue::Visit(params, [&](const std::string& path, const auto& value, void* address) {
    if (value.kind != krtpengine::krValueKind::Point3 && value.kind != krtpengine::krValueKind::Direction3)
      return;
    // The address leads into params itself, so the assignment below changes the parameter and not
    // a copy.
    auto& point = everyvalue::As<Point>(address);
    // This relies on an axis being visited as base point, direction, end point, one right after
    // the other. After base (1, 2, 3) and direction (4, 0, 0) the two remembered values give the
    // end point (5, 2, 3). A random end point would contradict the other two.
    point = path.ends_with(".EndPoint") ? last[0] + last[1] : random.MakePoint();
    last[0] = last[1];
    last[1] = point;
  });
  return params;
}

// Points are turned and shifted, directions only turned, and unit directions also brought to
// length 1. A height is a single number that grows by the origin's share along the frame's z axis.
// Otherwise takes a value out of the general comparison, so that only its presence is checked
// there.
enum class Moved { No, AsPoint, AsDirection, AsUnitDirection, AsHeight, Otherwise };

// What moves, with the other axes that the job's methods read. All else stays.
const std::map<std::string, Moved> kMoved = {
    {"2dContainmentParams.ProjectionAxisDef.Direction", Moved::AsDirection},
    {"CollControl.CollCtrlOperations[].AutomaticTiltingRotaryAxisDef.BasePoint", Moved::AsPoint},
    {"CollControl.CollCtrlOperations[].AutomaticTiltingRotaryAxisDef.Direction", Moved::AsDirection},
    {"CollControl.CollCtrlOperations[].CustomSideRetractDef.Direction", Moved::AsDirection},
    {"CollControl.CollCtrlOperations[].SmoothingParams.CustomRotaryAxisDef.Direction",
     Moved::AsUnitDirection},
    {"LimitPoint1", Moved::AsPoint},
    {"LimitPoint2", Moved::AsPoint},
    {"LinkParams.ClearancePlaneHeight", Moved::Otherwise},
    {"LinkParams.CylinderThroughPoint", Moved::AsPoint},
    {"LinkParams.HomePosition", Moved::AsPoint},
    {"LinkParams.IncrementalClearanceCustomDirectionDef.Direction", Moved::AsUnitDirection},
    {"LinkParams.PlaneCustomDirectionDef.Direction", Moved::AsUnitDirection},
    {"LinkParams.SphereAroundPoint", Moved::AsPoint},
    {"every lead.StartAxisDef.BasePoint", Moved::AsPoint},
    {"every lead.StartAxisDef.Direction", Moved::AsDirection},
    {"ProjectCurvesParams.CenterPoint", Moved::AsPoint},
    {"ProjectCurvesParams.ProjectionDirectionLine.BasePoint", Moved::AsPoint},
    {"ProjectCurvesParams.ProjectionDirectionLine.Direction", Moved::AsDirection},
    {"RoughingParams.AreaRoughParams.RotaryAxisBasePoint", Moved::AsPoint},
    {"RoughingParams.AreaRoughParams.RotaryAxisDirection", Moved::AsDirection},
    {"RoughingParams.MirrorTpRoughParams.MirrorPlaneBasePoint", Moved::AsPoint},
    {"RoughingParams.MirrorTpRoughParams.MirrorPlaneNormal", Moved::AsDirection},
    {"RoughingParams.TPRotationRoughParams.RotaryAxisBasePoint", Moved::AsPoint},
    {"RoughingParams.TPRotationRoughParams.RotaryAxisDirection", Moved::AsDirection},
    {"ShallowAndSteepAreaParams.ViewAxisDirection", Moved::AsDirection},
    {"StartPosition", Moved::AsPoint},
    {"StartPositionSurfaceNormal", Moved::AsDirection},
    {"ToolAxisControlParams.Cur4AxisDef.Direction", Moved::AsDirection},
    {"ToolAxisControlParams.SideTiltUserDefDirDef.Direction", Moved::AsDirection},
    {"ToolAxisControlParams.TiltAxisDef.BasePoint", Moved::AsPoint},
    {"ToolAxisControlParams.TiltAxisDef.Direction", Moved::AsDirection},
    {"ToolAxisControlParams.TiltPoint", Moved::AsPoint},
    {"ToolAxisControlParams.ToolAxisSmoothingParams.CustomRotaryAxisDef.BasePoint", Moved::AsPoint},
    {"ToolAxisControlParams.ToolAxisSmoothingParams.CustomRotaryAxisDef.Direction", Moved::AsUnitDirection},
    {"ToolAxisControlParams.ToolPlaneCustomDirFor3AxisDef.Direction", Moved::AsDirection},
    {"Drilling.DrillDirection", Moved::AsDirection},
    {"ExistingToolpath.CurveDirection", Moved::AsDirection},
    {"ExistingToolpath.CurveStartPoint", Moved::AsPoint},
    {"ExistingToolpath.DropDirection", Moved::AsDirection},
    {"ExistingToolpath.Link2ToolpathsParams.CenterPoint", Moved::AsPoint},
    {"ExistingToolpath.Link2ToolpathsParams.ClearanceCustomDirection", Moved::AsUnitDirection},
    {"ExistingToolpath.Link2ToolpathsParams.FirstToolpathEndOrientation", Moved::AsDirection},
    {"ExistingToolpath.Link2ToolpathsParams.FirstToolpathEndPosition", Moved::AsPoint},
    {"ExistingToolpath.Link2ToolpathsParams.Height", Moved::Otherwise},
    {"ExistingToolpath.Link2ToolpathsParams.Orientation", Moved::AsDirection},
    {"ExistingToolpath.Link2ToolpathsParams.SecondToolpathStartOrientation", Moved::AsDirection},
    {"ExistingToolpath.Link2ToolpathsParams.SecondToolpathStartPosition", Moved::AsPoint},
    {"ImpellerParams.MachLayerDefParams.RotaryAxisBasePoint", Moved::AsPoint},
    {"ImpellerParams.MachLayerDefParams.RotaryAxisDirection", Moved::AsDirection},
    {"RotaryMachining.RotationAxis.BasePoint", Moved::AsPoint},
    {"RotaryMachining.RotationAxis.Direction", Moved::AsDirection},
    {"SwarfMilling.3AxisDirection", Moved::AsUnitDirection},
    {"SwarfMilling.StartPoint", Moved::AsPoint},
    {"SwarfMilling.TiltLineDef.BasePoint", Moved::AsPoint},
    {"SwarfMilling.TiltLineDef.Direction", Moved::AsDirection},
    {"TriangleMesh.FixtureCurveHeight", Moved::AsHeight},
    {"TriangleMesh.MachiningDirectionsForMesh[]", Moved::AsDirection},
    {"TriangleMesh.ProjectCurvesParams.CenterPoint", Moved::AsPoint},
    {"TriangleMesh.ProjectCurvesParams.StartPoint", Moved::AsPoint},
    {"TriangleMesh.ProjectionPatternParams.StartPoint", Moved::AsPoint},
    {"Wireframe.FixtureCurveHeight", Moved::AsHeight}};

// Shorter names for the table: no indices, no block of methods, one name for the leads of ordinary links.
std::string GetKey(const std::string& path) {
  // Elements of a list share one row: "CollCtrlOperations[2]" becomes "CollCtrlOperations[]".
  std::string key = std::regex_replace(path, std::regex("\\[\\d+\\]"), "[]");
  // For example, "TpCalculationMethodsParams.SwarfMillingBasedTpCalcParams.StartPoint" becomes
  // "SwarfMilling.StartPoint".
  key = std::regex_replace(key, std::regex("^TpCalculationMethodsParams\\.|BasedTpCalcParams"), "");
  // The lookahead leaves paths under HighSpeed and Turning alone. They keep their full names, find
  // no row in the table and are therefore expected to stay unchanged.
  return std::regex_replace(key, std::regex("^LinkParams\\.(?!HighSpeed|Turning).*\\.StartAxisDef"),
                            "every lead.StartAxisDef");
}

// One value in both parameter sets. The pointers own nothing and lead into the sets, so both sets
// must outlive the change.
struct Change {
  krtpengine::krValueKind kind;
  const void *before, *after;
};

// Both sets must yield the same paths. A side that isn't visited keeps a null pointer, while the
// comparison reads both sides.
std::map<std::string, Change> GetPointsAndNumbers(kr5axParams& before, kr5axParams& after) {
  std::map<std::string, Change> changes;
  // The pointer to member selects the side to fill, so one visitor serves both sets.
  const auto collect = [&](const void* Change::* side) {
    return [&changes, side](const std::string& path, const auto& value, void* address) {
      // Single numbers and triples are kept, and other kinds are dropped. End points are left out
      // because they follow from base point and direction and have no rows of their own.
      const size_t doubles = krtpengine::GetNumberOfDoubles(value.kind);
      if ((doubles != 1 && doubles != 3) || path.ends_with(".EndPoint")) return;
      changes[path].kind = value.kind;
      changes[path].*side = address;
    };
  };
  everyvalue::Visit(before, collect(&Change::before));
  everyvalue::Visit(after, collect(&Change::after));
  return changes;
}

TEST(AdjustParams, MovesWhatTheFrameIsFor) {
  for (int seed = 0; seed < 5; ++seed) {
    Random random(seed);
    kr5axParams params = MakeParams(random);
    Matrix matrix;
    // A rotation keeps the axes perpendicular and of length 1. The columns 0 to 2 are then the
    // axes of the frame and column 3 is its origin, so this matrix predicts what the job has to do
    // with the same frame.
    matrix.SetRotationAroundAxis(random.MakePoint().Normalized(), random.MakePoint(), random.MakeNumber());
    const Point origin = matrix.GetColumn(3), up = matrix.GetColumn(2);
    params.SetWorkingCoordinateSystem({origin, matrix.GetColumn(0), matrix.GetColumn(1), up});
    kr5axParams adjusted = Adjust(params);

    std::set<std::string> found;
    for (const auto& [path, change] : GetPointsAndNumbers(params, adjusted)) {
      const std::string key = GetKey(path);
      const auto row = kMoved.find(key);
      const Moved moved = row == kMoved.end() ? Moved::No : row->second;
      // Several paths can lead to the same key. The set is compared with the table after the loop.
      found.insert(key);
      // The height of the clearance plane gets its own check below, since it goes along the
      // plane's direction and not along the frame's z axis.
      if (moved == Moved::Otherwise) continue;
      if (krtpengine::GetNumberOfDoubles(change.kind) == 1) {
        // A height of 5 in a frame with origin (1, 2, 10) and z axis (0, 0, 1) becomes 5 + 10 =
        // 15. Other numbers, such as lengths and angles, get 0 added and must not change.
        const double expected =
            *static_cast<const double*>(change.before) + (moved == Moved::AsHeight ? origin.Dot(up) : 0);
        EXPECT_NEAR(expected, *static_cast<const double*>(change.after), 1e-10) << path;
        continue;
      }
      Point expected = *static_cast<const Point*>(change.before);
      // The second argument is true for the directions, which must not take the shift of the frame
      // with them.
      if (moved != Moved::No) expected.Transform(matrix, moved != Moved::AsPoint);
      if (moved == Moved::AsUnitDirection) expected = expected.Normalized();
      EXPECT_NEAR(0, (expected - *static_cast<const Point*>(change.after)).Length(), 1e-10) << path;
    }
    // A row whose parameter has been renamed or removed would otherwise go unnoticed, as nothing
    // would look it up any more.
    for (const auto& [key, moved] : kMoved) EXPECT_TRUE(found.contains(key)) << key;

    const krLinkParams& links = adjusted.GetLinkParams();
    // The adjusted direction is used because it is already in the geometry's frame and of unit
    // length, so the product is the origin's distance along it.
    EXPECT_NEAR(
        params.GetLinkParams().GetClearancePlaneHeight() + origin.Dot(links.GetPlaneCustomDirection()),
        links.GetClearancePlaneHeight(), 1e-10);
  }
}

// Turned about z by 90 degrees, then moved.
const krCoordinateSystem kTurned({1, 2, 10}, {0, 1, 0}, {-1, 0, 0}, {0, 0, 1});

// An axis named X means the frame's X, which the geometry's frame can't express by name. The job
// therefore switches the choice to a custom axis and stores the turned direction.
TEST(AdjustParams, ChosenAxesBecomeOnesOwn) {
  kr5axParams params(kMetric);
  params.SetWorkingCoordinateSystem(kTurned);
  params.GetLinkParams().SetClearanceAxis(krLinkParams::ClearanceAxis::AxisX);
  params.GetLinkParams().SetClearancePlaneHeight(100);
  params.GetToolAxisControlParams().SetTiltAxis(kr5axParams::extAxis::ExtAxisX);
  const kr5axParams adjusted = Adjust(params);

  EXPECT_EQ(krLinkParams::ClearanceAxis::AxisCustom, adjusted.GetLinkParams().GetClearanceAxis());
  EXPECT_EQ(Point(0, 1, 0), adjusted.GetLinkParams().GetPlaneCustomDirection());
  // The origin (1, 2, 10) reaches 2 along the turned axis (0, 1, 0), hence 100 + 2.
  EXPECT_EQ(102, adjusted.GetLinkParams().GetClearancePlaneHeight());
  const krToolAxisControlParams& tool = adjusted.GetToolAxisControlParams();
  EXPECT_EQ(kr5axParams::extAxis::ExtUserAxis, tool.GetTiltAxis());
  // The tilt axis runs through the frame's origin, and its end is that origin plus the turned X
  // axis: (1, 2, 10) + (0, 1, 0).
  EXPECT_EQ(Point(1, 2, 10), tool.GetTiltAxisStart());
  EXPECT_EQ(Point(1, 3, 10), tool.GetTiltAxisEnd());
}

TEST(AdjustParams, HeightsOfMeshMethodsFollowTheMachiningDirection) {
  kr5axParams params(kMetric);
  params.SetWorkingCoordinateSystem(kTurned);
  params.GetTpCalculationMethodsParams().SetMethod(Method::TcmTriangleMeshBased);
  krTriangleMeshBasedTpCalcParams& meshBased =
      params.GetTpCalculationMethodsParams().GetTriangleMeshBasedTpCalcParams();
  meshBased.SetFixtureCurveHeight(5);
  // The same params serve each call, and only the directions are replaced. The height starts from
  // 5 again because Adjust works on a copy.
  const auto getHeight = [&](const std::vector<Point>& directions) {
    meshBased.SetMachiningDirectionsForMesh(directions);
    return Adjust(params)
        .GetTpCalculationMethodsParams()
        .GetTriangleMeshBasedTpCalcParams()
        .GetFixtureCurveHeight();
  };
  // A single direction counts by its unit vector: (3, 0, 0) is turned into (0, 1, 0), along which
  // the origin reaches 2, so 5 + 2 = 7. Without the normalizing it would be 11.
  EXPECT_EQ(7, getHeight({{3, 0, 0}}));
  // Here and for an empty list the height follows the z axis, along which the origin reaches 10,
  // so 5 + 10 = 15.
  EXPECT_EQ(15, getHeight({{0, 0, 1}, {1, 0, 0}}));
  EXPECT_EQ(15, getHeight({}));
}

TEST(AdjustParams, FrameOfTheGeometryChangesNothing) {
  kr5axParams params(kMetric);
  EXPECT_EQ(params, Adjust(params));
  // Axes of other lengths still point along those of the geometry. The frame counts as the same
  // one, and even the stored lengths come back untouched.
  params.SetWorkingCoordinateSystem({{}, {2, 0, 0}, {0, 5, 0}, {0, 0, 0.5}});
  EXPECT_EQ(params, Adjust(params));
}

TEST(AdjustParams, RaisesForWhatHasNoDirection) {
  // The result is the error code, a space and the message. Without an exception it is an empty
  // string, which matches none of the expectations below.
  const auto getCode = [](const std::function<void(kr5axParams&)>& change) {
    kr5axParams params(kMetric);
    params.SetWorkingCoordinateSystem(kTurned);
    // The change comes after the frame is set, so that a case can also replace the frame, as the
    // one with the null Y axis does.
    change(params);
    try {
      Adjust(params);
    } catch (const misc::krException& failure) {
      return misc::ToString(failure.GetErrorCode()) + L" " + failure.GetMessage();
    }
    return misc::krstring();
  };
  EXPECT_EQ(L"2189 Can't normalize null vector.", getCode([](kr5axParams& params) {
              params.SetWorkingCoordinateSystem({{}, {1, 0, 0}, {}, {0, 0, 1}});
            }));
  EXPECT_EQ(L"0 Can`t use zero length Tilt Axis vector", getCode([](kr5axParams& params) {
              params.GetLinkParams().SetClearanceAxis(krLinkParams::ClearanceAxis::RotaryAxis);
            }));
  EXPECT_EQ(L"0 krShapeDepotInt::AdjustParamsForCoordinateSystem: Unknown parameter in 3 axis direction",
            getCode([](kr5axParams& params) {
              params.GetTpCalculationMethodsParams().GetSwarfMillingBasedTpCalcParams().Set3AxTiltAxis(
                  krSwarfMillingBasedTpCalcParams::extAxis::ExtMachiningDirection);
            }));
}

TEST(AdjustParams, NestedParametersGetTheUnitsOfTheJob) {
  kr5axParams params(kMetric);
  krLinkParams inches(measures::krUnitsFactory::Inch);
  inches.SetClearanceRadius(2);
  // The assignment brings a block in inches into metric parameters. Adjusting has to convert it to
  // the units of the job: 2 inches are 50.8 millimeters.
  params.GetLinkParams() = inches;
  EXPECT_NEAR(Adjust(params).GetLinkParams().GetClearanceRadius(), 50.8, 1e-12);
}

}  // namespace
