#include <gtest/gtest.h>

#include "misc/tests/scratchfolder.h"
#include "rigkitmachdef/krrigkitmachdef.h"
#include "shapedepot/krshapedepot.h"

namespace {

TEST(krShapeDepot, KeepsItsMachineUntilItGetsAnother) {
  const ScratchFolder folder;
  folder.Store("mill.xml", "<machine_data name='mill'/>");
  folder.Store("damaged.xml", "<machine_data");
  krShapeDepot job(measures::krUnitsFactory::Inch);
  EXPECT_FALSE(job.IsMachineDefinitionPresent());
  job.SetMachineDefinition(folder.Path("mill"));
  const auto machine = job.GetMachineDefinition();
  EXPECT_EQ(machine->GetName(), misc::krstring(L"mill"));
  EXPECT_EQ(machine->GetUnits(), measures::krUnitsFactory::Inch);
  EXPECT_TRUE(job.IsSimulationEnginePresent());

  EXPECT_THROW(job.SetMachineDefinition(folder.Path("damaged.xml")), misc::krException);
  EXPECT_EQ(job.GetMachineDefinition().Get(), machine.Get());
  const krShapeDepot copy(job);
  job.SetMachineDefinition({});
  EXPECT_FALSE(job.IsMachineDefinitionPresent());
  EXPECT_FALSE(job.IsSimulationEnginePresent());
  EXPECT_EQ(copy.GetMachineDefinition().Get(), machine.Get());
}

}  // namespace
