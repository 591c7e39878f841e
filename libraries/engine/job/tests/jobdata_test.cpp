// The small classes that hold tools and side results.
#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/krwiretool.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "cadcam/toolshape/tests/makebyoutline.h"
#include "engine/job/c5axistool.h"
#include "engine/job/kr5axgeoset.h"
#include "engine/job/krcachinginfo.h"
#include "engine/job/kronthefly5axdata.h"
#include "mathdef/tests/units.h"
#include "misc/tests/getexception.h"
#include "params/krtpengineex.h"

namespace {

using Mesh = cadcam::krTMesh<double>;
using measures::kInch;

// The numbers and the tool object must be the mill's own. For a wire, which doesn't revolve, and
// for no tool at all, an exception is due by the time the diameter is asked for; whether the
// constructor or the getter raises it is left open.
TEST(C5AxisTool, MeasuresToolsThatRevolve) {
  const auto mill = misc::MakeAutoPointer<cadcam::krBullMill>();
  const C5AxisTool tool(mill);
  EXPECT_EQ(mill->GetToolDiameter(), tool.GetDiameter());
  EXPECT_EQ(mill->GetCornerRadius(), tool.GetCornerRadius());
  EXPECT_EQ(mill->GetOverallLength(), tool.GetOverallLength());
  EXPECT_EQ(mill.Get(), tool.GetTool().Get());

  EXPECT_THROW(C5AxisTool(misc::MakeAutoPointer<cadcam::krWireTool>(0.25, 100, kInch, true)).GetDiameter(),
               misc::krException);
  EXPECT_THROW(C5AxisTool({}).GetDiameter(), misc::krException);
}

// Ridges and room beside walls depend on it, so neither the class nor the accuracy of a drawing may count.
TEST(C5AxisTool, FindsTheFlatEndOfAnyMill) {
  const auto size = cadcam::test::MakeDimensions();  // a radius of 5
  using Taper = cadcam::krTaperedTool::Taper;
  // The flat is what the corner leaves of the radius: 5 - 1.3 = 3.7 for the bull nose, and 5 - 5 =
  // 0 with a full radius.
  const struct {
    const char* name;
    misc::krAutoPointer<cadcam::krTool> mill;
    double flat;
  } cases[] = {{"end mill", cadcam::krEndMill(size).Clone(), 5},
               {"bull nose", cadcam::krBullMill(size, 1.3).Clone(), 3.7},
               {"bull nose, full radius", cadcam::krBullMill(size, 5).Clone(), 0},
               {"ball", cadcam::krSpherMill(size).Clone(), 0},
               {"lollipop", cadcam::krLolMill(size, 6).Clone(), 0},
               {"taper", cadcam::krTaperMill(size, Taper{.angle = 4, .cornerRadius = 1}).Clone(), 4},
               {"dove", cadcam::krDoveMill(size, Taper{.angle = 4}).Clone(), 5},
               {"convex tip", cadcam::krConvexTipMill(size, {1, 30, 2}).Clone(), 2}};
  for (const auto& [name, mill, flat] : cases) {
    SCOPED_TRACE(name);
    EXPECT_NEAR(C5AxisTool(mill).GetFlatRadius(), flat, 1e-9);
    // The same mill again, built from its outline, so that its class can't give the answer. The
    // cast raises std::bad_cast if someone adds a case that doesn't revolve.
    const auto drawn =
        cadcam::test::MakeByOutline(dynamic_cast<const cadcam::krRevolvedTool&>(*mill)).Clone();
    const C5AxisTool tool(drawn);
    EXPECT_NEAR(tool.GetFlatRadius(), flat, 1e-9);
    // For a drawn tool the corner radius is taken as all that lies beside the flat, whatever its
    // true shape: for the bull nose 5 - 3.7 = 1.3 again.
    EXPECT_NEAR(tool.GetCornerRadius(), tool.GetDiameter() / 2 - flat, 1e-9);
  }

  // As drawings with 4 decimals have them, which may begin at any height.
  for (const double end : {0.0, 0.5}) {
    // The end rises by only 0.0001 on its way out to 3.9999 and then at about 45 degrees to the
    // full radius of 5. The first stretch must count as flat in spite of its slope, the second
    // must not, which makes the flat 4 within 0.001.
    const cadcam::krRevolvedSolidDefinition body(
        cadcam::kr2dPolyLine<double>({{0, end}, {3.9999, end + 0.0001}, {5, end + 1}, {5, 20}}), size.units);
    const C5AxisTool drawn(
        cadcam::krGenericRevolvedTool({cadcam::krCuttingPartDefinition(body).ClonePart()}, size.units)
            .Clone());
    EXPECT_NEAR(drawn.GetFlatRadius(), 4, 0.001) << end;
  }
}

TEST(kr5axGeoSet, FindsWhetherAMeshHasTriangles) {
  // Goes from no list to an empty one, then to one with a null mesh and a mesh without triangles;
  // none of these count. The torus comes last, so the search has to get past the null entry and
  // the empty mesh to find it.
  const auto list = misc::MakeAutoPointer<std::vector<misc::krAutoPointer<Mesh>>>();
  EXPECT_FALSE(HasNonEmptyGeometry({}));
  EXPECT_FALSE(HasNonEmptyGeometry(list));
  list->push_back({});
  list->push_back(misc::MakeAutoPointer<Mesh>(kInch));
  EXPECT_FALSE(HasNonEmptyGeometry(list));
  list->push_back(misc::MakeAutoPointer<Mesh>(cadcam::test::MakeTorus(4, 4)));
  EXPECT_TRUE(HasNonEmptyGeometry(list));
}

TEST(krOnTheFly5axData, CopiesShareMeshesAndKeepTheirOwnLists) {
  // New data has an empty stock mesh in its own units from the start, but no offset mesh.
  krOnTheFly5axData data(kInch);
  EXPECT_EQ(kInch, data.GetStockMesh()->GetUnits());
  EXPECT_FALSE(data.GetOffsetMesh());
  EXPECT_TRUE(data.GetRoughingTiltLines().GetSnapToPercentage());
  data.SetFilletPoints({{1, 2, 3}});

  const krOnTheFly5axData copy = data;
  // Emptied after the copy was made: the copy must still have its one point, while both go on
  // pointing to the same stock mesh.
  data.SetFilletPoints({});
  std::vector<cadcam::krTPoint3d<double>> points;
  copy.GetFilletPoints(points);
  EXPECT_EQ(1u, points.size());
  EXPECT_EQ(data.GetStockMesh().Get(), copy.GetStockMesh().Get());

  // A refused mesh must leave the old one in place. The copy still refers to that one and serves
  // for the comparison.
  const auto failure = misc::GetException([&] { data.SetStockMesh({}); });
  EXPECT_EQ("mesh pointer mustn't be null!", misc::ToNarrowString(failure.GetMessage()));
  EXPECT_EQ(copy.GetStockMesh().Get(), data.GetStockMesh().Get());
}

TEST(krCachedOperationInfo, RefusesValuesOutOfRange) {
  using Info = krCachedOperationInfo;
  Info info;
  // 14 and 5 are the last values accepted; 15 and 6 are refused below, each setter with an error
  // code of its own.
  info.SetType(Info::Type(14));
  info.SetCacheFileAction(Info::CacheFileAction(5));
  EXPECT_EQ(30200u, misc::GetExceptionCode([&] { info.SetType(Info::Type(15)); }));
  EXPECT_EQ(30202u, misc::GetExceptionCode([&] { info.SetRunIndex(0); }));
  EXPECT_EQ(30204u, misc::GetExceptionCode([&] { info.SetCacheFileAction(Info::CacheFileAction(6)); }));
  // After the refusals the earlier values stand. No run index was ever accepted here, so the 1 is
  // the initial value, and 0 lies just below the range.
  EXPECT_EQ(Info::Type(14), info.GetType());
  EXPECT_EQ(1, info.GetRunIndex());

  krCachingInfo infos;
  EXPECT_FALSE(infos.HasOperationsWithCacheFileAction(Info::CacheFileAction(5)));
  infos.push_back(info);
  EXPECT_TRUE(infos.HasOperationsWithCacheFileAction(Info::CacheFileAction(5)));
}

}  // namespace
