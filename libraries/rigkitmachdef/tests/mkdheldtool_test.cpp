/*
 * Builds a held tool from an inch mill and checks its mesh in metric, after a change to inches and
 * after SetMesh replaces it. The mesh is made in the tool's units and the same object is handed
 * out until one of these steps.
 */
#include "rigkitmachdef/mkdheldtool.h"

#include <gtest/gtest.h>

#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/tools/krmills.h"
#include "mathdef/tests/units.h"

namespace {

using namespace rigkit;
using measures::kInch;
using measures::kMetric;

TEST(mkdHeldTool, HasTheToolsMeshUntilItGetsAnother) {
  const cadcam::krEndMill mill({kInch, 1, 2, 3, cadcam::CreateCylindricalHolder(2, 1, kInch),
                                cadcam::CreateCylindricalArbor(1, 1, kInch)});
  mkdHeldTool tool(L"tool", mill, 0.01, L"tool.dat", {}, kMetric);
  const auto mesh = tool.GetMesh();
  EXPECT_EQ(mesh->GetUnits(), kMetric);
  // The assembly is 5 inches high, so 127 in metric.
  EXPECT_FLOAT_EQ(mesh->GetBoundingBox().max.z, 5 * 25.4f);
  EXPECT_TRUE(cadcam::test::Measure(*mesh).closed);
  EXPECT_EQ(tool.GetMesh().Get(), mesh.Get());

  tool.ChangeUnits(kInch);
  EXPECT_FLOAT_EQ(tool.GetMesh()->GetBoundingBox().max.z, 5);
  const auto plain = tool.Clone(true).DynamicCast<mkdHeldTool>();
  EXPECT_EQ(plain->GetFileName(), misc::krstring());

  const mkdGeometry::Mesh other = misc::MakeAutoPointer<const cadcam::krTMesh<float>>(kInch);
  tool.SetMesh(other);
  EXPECT_EQ(tool.GetMesh().Get(), other.Get());
  // A plain clone shares the mesh that was set.
  EXPECT_EQ(tool.Clone().DynamicCast<mkdHeldTool>()->GetMesh().Get(), other.Get());
}

}  // namespace
