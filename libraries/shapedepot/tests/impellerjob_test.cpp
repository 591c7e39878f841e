// Whole impeller jobs, from the meshes of a wheel to the toolpath.
#include "shapedepot/tests/impellerjob.h"

#include <gtest/gtest.h>

namespace {

using namespace impellerjob;

TEST(ImpellerJob, FinishesBladesWithoutGouges) {
  Job job;
  krShapeDepot::krCollisionsReport report;
  const cadcam::krToolPath& path = job.CalcToolPath(report);
  EXPECT_EQ(7, path.GetPassesCount());
  for (const auto& pass : path.GetChildren()) {
    EXPECT_EQ(5, pass->GetChildren().size());  // one slice for each blade
  }
  EXPECT_LT(MeasureGouges(job, path).first, job.GetMachParam().GetCutTolerance());
}

}  // namespace
