#include "mathdef/lengthtext.h"

#include <gtest/gtest.h>

namespace {

using measures::krUnitsFactory;

TEST(LengthText, TellsPlacesInTheUnitsOfTheJob) {
  const cadcam::krTPoint3d<double> place(4.118, -0.00004, -30.5);
  EXPECT_EQ(measures::GetPlaceText(place, krUnitsFactory::Metric).Wide(),
            L" One such place is at x 4.12 mm, y 0.00 mm, z -30.50 mm.");
  EXPECT_EQ(measures::GetPlaceText(place, krUnitsFactory::Inch).Wide(),
            L" One such place is at x 4.1180 inch, y 0.0000 inch, z -30.5000 inch.");
}

}  // namespace
